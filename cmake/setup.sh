# Sourced by ./run and ./test: installs what is missing and builds. $preset names the configuration (CMakePresets.json).

preset=${preset:-release}
packages=(g++ cmake ninja-build libopenblas64-serial-dev libopenblas64-0-openmp gfortran libgtest-dev libbenchmark-dev)
[ "$preset" = tsan ] && packages+=(clang-19 libclang-rt-19-dev libomp-19-dev)
build_folder=build; [ "$preset" = release ] || build_folder+=-$preset

missing=()
for package in "${packages[@]}"; do
  dpkg-query -W -f '${db:Status-Status}' "$package" 2>/dev/null | grep -qx installed || missing+=("$package")
done
if (( ${#missing[@]} )); then
  echo "installing ${missing[*]}"
  root=(); [ "$(id -u)" = 0 ] || root=(sudo)
  "${root[@]}" apt-get update -qq
  DEBIAN_FRONTEND=noninteractive "${root[@]}" apt-get install -y -qq --no-install-recommends "${missing[@]}" >/dev/null
fi

# build TARGET: configures once, then builds what has changed; quiet unless something fails
build() {
  local log=$build_folder/build.log
  mkdir -p "$build_folder"
  { [ -f "$build_folder/build.ninja" ] || cmake --preset "$preset"; } >"$log" 2>&1 || { cat "$log"; return 1; }
  echo "building $1"
  ninja -C "$build_folder" "$1" >"$log" 2>&1 || { grep -vE '^\[[0-9]+/[0-9]+\]' "$log" | tail -n 60; return 1; }
}
