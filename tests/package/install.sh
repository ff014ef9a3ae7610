#!/usr/bin/env bash
# install.sh BUILD_FOLDER: the README's programs, built against an installed library by pkg-config and by CMake.
set -euo pipefail
build=$1
root=$(cd "$(dirname "$0")/../.." && pwd)
work=$(mktemp -d)
trap 'rm -rf "$work"' EXIT
cd "$work"
fail() {
  echo "$1" >&2
  exit 1
}

if readelf -d "$build"/*.so | grep -E 'PATH.*(\[:|::|:\])'; then
  fail "an empty entry in a run path has the loader look into the working directory"
fi
if readelf -V "$build"/*.so | grep -E ' OMP_5\.(0\.|[1-9])'; then
  fail "LLVM's OpenMP runtime, which some environments have in the place of GCC's, lacks such functions"
fi

cmake --install "$build" --prefix "$work/installed" >/dev/null
mv installed prefix  # nothing may remember where it was put
if grep -rlF -e "$build" -e "$root" --include='*.cmake' --include='*.pc' --include='*.h' prefix; then
  fail "installed files name the source or the build folder"
fi

# check PROGRAM EXPECTED: it runs on the installed libraries alone, and prints that line
check() {
  local libraries
  libraries=$(ldd "$1" | grep liborvo)
  if grep -v "\.so\.1 => $work/prefix/" <<<"$libraries"; then fail "$1 takes a library from elsewhere"; fi
  "$1" >output
  grep -qxF "$2" output || fail "$1 printed: $(cat output)"
}
# in_readme FILE: the README shows this very program
in_readme() { [[ $(cat "$root/README.md") == *"$(cat "$1")"* ]] || fail "the README differs from $1"; }

PKG_CONFIG_PATH=$(dirname "$(find "$work/prefix" -name orvo.pc)")
export PKG_CONFIG_PATH
if ldd "$PKG_CONFIG_PATH"/../liborvo{,_core,_metis}.so | grep 'not found'; then
  fail "an installed library doesn't find what it needs"
fi
read -ra flags <<<"$(pkg-config --cflags --libs orvo)"
cc -Wall -Werror "$root/examples/first/first.c" "${flags[@]}" -o first
check ./first 'C = [19 22; 43 50]'
in_readme "$root/examples/first/first.c"
cc -Wall -Werror "$root/examples/first/sparse.c" "${flags[@]}" -o sparse
check ./sparse 'x = [1 2 3]'
in_readme "$root/examples/first/sparse.c"

cmake -G Ninja -S "$root/tests/package/user" -B user -DCMAKE_PREFIX_PATH="$work/prefix" >/dev/null
cmake --build user >/dev/null
check user/first 'C = [19 22; 43 50]'
