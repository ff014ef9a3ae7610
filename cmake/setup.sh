# Sourced by ./run, ./test and bench/run: installs what is missing and builds. $purpose says for which of them, $preset
# names the configuration (CMakePresets.json).

library_packages=(g++ cmake ninja-build clang-format pkg-config gfortran libopenblas64-serial-dev libmetis-dev
                  libsuitesparse-dev libopenmpi-dev openmpi-bin libfftw3-dev)
test_packages=(libgtest-dev)
bench_packages=(libbenchmark-dev libopenblas64-0-openmp libmumps-seq-dev libopenblas0-pthread libgraphblas-dev
                libmumps-dev libeigen3-dev)

preset=${preset:-release}
packages=("${library_packages[@]}")
[ "$purpose" = test ] && packages+=("${test_packages[@]}")
[ "$purpose" = bench ] && packages+=("${bench_packages[@]}")
[ "$preset" = tsan ] && packages+=(clang-19 llvm-19 libclang-rt-19-dev libomp-19-dev)
build_folder=build; [ "$preset" = release ] || build_folder+=-$preset

installed() { dpkg-query -W -f '${db:Status-Status}' "$1" 2>/dev/null | grep -qx installed; }
find_missing() {
  missing=()
  for package in "${packages[@]}"; do installed "$package" || missing+=("$package"); done
}
root=(); [ "$(id -u)" = 0 ] || root=(sudo)
may_install() { (( ${#root[@]} == 0 )) || command -v sudo >/dev/null; }
apt() { "${root[@]}" env DEBIAN_FRONTEND=noninteractive apt-get -qq "$@" >/dev/null; }

if command -v apt-get >/dev/null; then
  find_missing
  if (( ${#missing[@]} )) && may_install; then
    echo "installing these packages with apt-get: ${missing[*]}"
    # Together, or one by one where some can't be had
    apt update && { apt install -y --no-install-recommends "${missing[@]}" ||
      for package in "${missing[@]}"; do apt install -y --no-install-recommends "$package" || true; done; } || true
    find_missing
  fi
  (( ${#missing[@]} == 0 )) || echo "going on without these packages, which couldn't be installed: ${missing[*]}"
else
  echo "no apt-get here: what these Debian packages hold must be installed: ${packages[*]}"
fi

mkdir -p "$build_folder"
log=$build_folder/build.log
made=$build_folder/.ninja_log
[ -e "$made" ] || made=$build_folder
[ -w "$made" ] || { echo "$PWD/$build_folder was made by $(stat -c %U "$made"): remove or rename it first"; exit 1; }
cache=$build_folder/CMakeCache.txt
made_in=$(sed -n 's/^CMAKE_CACHEFILE_DIR:INTERNAL=//p' "$cache" 2>/dev/null || true)
[ "$made_in" -ef "$build_folder" ] || rm -f "$cache"  # it was moved or copied here
cmake --preset "$preset" >"$log" 2>&1 || { cat "$log"; exit 1; }  # each time: it may find more than before

# build TARGET...: builds what has changed, and shows how far it is: "10% 20% ..."
build() {
  echo "building $*"
  ninja -C "$build_folder" "$@" 2>&1 | tee "$log" | awk -F '[][/]' '
    /^\[/ && int(10 * $2 / $3) > tenths { tenths = int(10 * $2 / $3); printf "%d%% ", 10 * tenths; fflush() }
    END { if (tenths) print "" }' && return
  grep -vE '^\[[0-9]+/[0-9]+\]' "$log" | tail -n 60
  return 1
}
