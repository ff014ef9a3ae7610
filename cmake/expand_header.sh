#!/usr/bin/env bash
# expand_header.sh CC SOURCE TARGET: a public header as it is installed. In the sources each routine is declared once, by
# a macro over the table of types; a user wants to find orvo_blas_daxpy by its name. So the preprocessor expands these
# macros, and leaves the comments, the other directives and the constants as they are. Only comments with //
# go too: they are about the macros.
set -euo pipefail
cc=$1 source=$2 target=$3
root=$(cd "$(dirname "$0")/.." && pwd)
mkdir -p "$(dirname "$target")"
if ! grep -q '^[^#]*ORVO_API \|^#define.*(.*ORVO_API ' "$source"; then  # it declares nothing
  # The tables of types have done their work, and so have the comments on them: /* X(letter, type) ... */
  awk '
    /^\/\* X\(/ { on_table = 1 }
    /^#define [A-Z_]+\(/ { table = 1 }
    !on_table && !table
    /\*\/$/ { on_table = 0 }
    !/\\$/ { table = 0 }' "$source" | cat -s >"$target"
  exit
fi

constant='^#define +[A-Za-z0-9_]+( +[(]?-?[0-9].*| *)$'  # also an include guard
{
  # the macros of the headers that it includes
  "$cc" -E -dM -I "$root/include" -x c "$source" | grep '^#define ORVO_' | grep -vE "$constant" |
    grep -v '^#define ORVO_API ' | grep -vFf <(sed -nE 's/^(#define ORVO_\w+[( ]).*/\1/p' "$source"; echo '#none')
  # what the preprocessor must not see goes behind a mark
  awk -v constant="$constant" '
    /^\/\// { next }
    { sub("orvo/spblas_forms.h", "orvo/types.h") }  # that has only macros, and is not installed
    !continued && (/^$/ || $0 ~ constant || /^#/ && !/^#(define|undef) /) { print "@" $0; next }
    { print; continued = /\\$/ }' "$source"
} | "$cc" -E -P -C -undef -nostdinc -ffreestanding -x c - | sed -e '/^ *$/d' -e 's/^@//' -e 's/; *ORVO_API /;\nORVO_API /g' |
  if command -v clang-format >/dev/null; then clang-format --assume-filename="$source"; else cat; fi >"$target"
