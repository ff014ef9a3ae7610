#!/usr/bin/env bash
# headers.sh BUILD_FOLDER: each header compiles alone, in the sources as C11 and as it is installed also as C++11; and
# each name that the layer or the front exports is spelled out in a prototype of the installed ones.
set -euo pipefail
build=$1
root=$(cd "$(dirname "$0")/../.." && pwd)
strict=(-fsyntax-only -Wall -Wextra -Wpedantic -Werror)

# alone FOLDER COMPILER...: compiles for each header there a source that holds nothing else
alone() {
  find "$1" -name '*.h' -print0 |
    xargs -0 -P "$(nproc)" -I '{}' "${@:2}" "${strict[@]}" -I "$1" -include '{}' /dev/null
}
alone "$root/include" cc -x c -std=c11
alone "$build/include" cc -x c -std=c11
alone "$build/include" c++ -x c++ -std=c++11

exported=$(nm -D --defined-only "$build/liborvo_tavrin_thread.so" "$build/liborvo.so" | awk 'NF == 3 { print $3 }' | sort -u)
spelled_out=$(grep -rhoE '\borvo_\w+\(' "$build/include" | tr -d '(' | sort -u)
missing=$(comm -23 <(echo "$exported") <(echo "$spelled_out"))
if [ -n "$missing" ]; then
  printf 'exported, but in no header:\n%s\n' "$missing" >&2
  exit 1
fi
{  # and not in a comment only
  find "$build/include" -name '*.h' -printf '#include "%p"\n'
  echo 'void all(void) {'
  sed 's/.*/(void)&;/' <<<"$exported"
  echo '}'
} | cc -x c -std=c11 -fsyntax-only -I "$build/include" -
