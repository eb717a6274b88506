# Shared by the scripts of this folder: installs what is missing, configures
# and builds. Sourced, not run.
set -euo pipefail
ROOT=$(cd "$(dirname "${BASH_SOURCE[0]}")/.." && pwd)
BUILD=${KCLC_BUILD_DIR:-$ROOT/build}
CMAKE_OPTIONS=()

say() { printf '%s\n' "$*" >&2; }
fail() { say "error: $*"; exit 1; }

source "$ROOT/scripts/packages.sh"

# Copies the output of ninja, and tells after each tenth of a long build.
report_progress() {
  local line tenths=0
  while IFS= read -r line; do
    printf '%s\n' "$line"
    if [[ $line =~ ^\[([0-9]+)/([0-9]+)\] ]]; then
      local built=${BASH_REMATCH[1]} all=${BASH_REMATCH[2]}
      if ((all > 100 && 10 * built / all > tenths)); then
        tenths=$((10 * built / all))
        say "  $tenths of 10 parts built"
      fi
    fi
  done
}

# build TARGETS...: everything without targets.
build() {
  install_packages
  { mkdir -p "$BUILD" && [ -w "$BUILD" ]; } 2>/dev/null ||
    fail "$BUILD, where the build belongs, is no folder to write to; KCLC_BUILD_DIR can name another"
  [ -f "$BUILD/build.ninja" ] || {
    say "Configuring the build in $BUILD"
    cmake -S "$ROOT" -B "$BUILD" -G Ninja "${CMAKE_OPTIONS[@]}" >"$BUILD/cmake.log" 2>&1 ||
      fail "cmake failed; its output is in $BUILD/cmake.log. Mend the cause, delete $BUILD/CMakeCache.txt and try again."
  }
  [ -e "$BUILD/libkclc.so" ] || say "Building, which takes minutes on many cores and half an hour on two; details are in $BUILD/build.log"
  ninja -C "$BUILD" "$@" 2>&1 | report_progress >"$BUILD/build.log" || {
    sed -E '/^(\[[0-9]+\/|ninja: Entering)/d' "$BUILD/build.log" >&2 # without its progress
    fail "the build failed; the first message above names the file to mend."
  }
}

# build_for MACHINE: lets build work for another machine, in a folder of its own
# that also holds the packages for it.
build_for() {
  [ "$1" = arm64 ] || fail "there is no build for '$1', only one for arm64"
  [ "$(uname -m)" != aarch64 ] || fail "this machine is an arm64 itself; leave out its name"
  build build-library # runs here, and makes a table for the library
  local tools=$BUILD/lib/Builtins/cl packages
  BUILD=$(realpath -m "$BUILD-$1")
  mapfile -t packages < <(grep -e '-dev$' "$ROOT/scripts/packages.txt")
  unpack_packages "$1" "$BUILD/packages" libstdc++-12-dev "${packages[@]}"
  CMAKE_OPTIONS=(-DCMAKE_TOOLCHAIN_FILE="$ROOT/cmake/$1.cmake" -DCMAKE_SYSROOT="$BUILD/packages" -DKCLC_HOST_TOOLS="$tools")
}
