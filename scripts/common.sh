# Shared by the scripts of this folder: installs what is missing, configures
# and builds. Sourced, not run.
set -euo pipefail
trap 'exit 130' INT # also after a program that ends in its own way then
ROOT=$(cd "$(dirname "${BASH_SOURCE[0]}")/.." && pwd)
BUILD=${KCLC_BUILD_DIR:-$ROOT/build}
CMAKE_OPTIONS=()

say() { printf '%s\n' "$*" >&2; }
fail() { say "error: $*"; exit 1; }

source "$ROOT/scripts/packages.sh"

# require_file NAME: before anybody has waited for a build.
require_file() { [ -e "$1" ] && [ ! -d "$1" ] || fail "there is no file $1"; }

# require_chip NAME: likewise. Numbers are known to the compiler alone.
require_chip() {
  [[ $1 =~ ^(0[xX][[:xdigit:]]+|[0-9]+)$ ]] || grep -qF "| $1 |" "$ROOT/tables/chips.txt" ||
    fail "unknown chip '$1'; $ROOT/tables/chips.txt lists all"
}

# lock FOLDER: waits until no other script works there. Both would write to the same files,
# and ninja builds everything anew when its notes are damaged. The lock lasts until unlock,
# the next lock, or the end of the script. Programs don't get it: what they leave running,
# such as a compiler's cache, would keep it.
lock() {
  { mkdir -p "$1" && [ -w "$1" ] && exec 9>"$1/lock"; } 2>/dev/null ||
    fail "$1, where the build belongs, is no folder to write to; KCLC_BUILD_DIR can name another"
  flock -n 9 && return
  say "Waiting for another script that works in $1"
  flock 9 || true # not every file system has locks
}
unlock() { exec 9>&-; }

# run_ninja FOLDER TARGETS...: prints what read_messages leaves.
run_ninja() { ninja -C "$@" 2>&1 9>&- | read_messages "$1/build.log"; }

# read_messages LOG: copies the output of ninja to LOG, prints what it says beside its
# progress, and tells after each tenth of a long build.
read_messages() {
  trap '' INT HUP TERM # ninja still writes after a signal: the lock lasts as long
  local line tenths=0
  while IFS= read -r line; do
    printf '%s\n' "$line" >&3 2>/dev/null # the disk may be full
    if [[ $line =~ ^\[([0-9]+)/([0-9]+)\] ]]; then
      local built=${BASH_REMATCH[1]} all=${BASH_REMATCH[2]}
      if ((all > 100 && 10 * built / all > tenths)); then
        tenths=$((10 * built / all))
        say "  $tenths of 10 parts built"
      fi
    elif [[ $line != "ninja: Entering"* ]]; then
      printf '%s\n' "$line"
    fi
  done 3>"$1"
}

# fail_build FOLDER REASON: without space for a file, that is the reason.
fail_build() {
  local reason=$2
  head -c 1M /dev/zero >"$1/trial" 2>/dev/null || reason="the disk is full: no space is left for $1"
  rm -f "$1/trial"
  fail "$reason"
}

# configure SOURCE FOLDER OPTIONS...: prepares a build in FOLDER, once.
configure() {
  local source=$1 folder=$2
  shift 2
  [ ! -f "$folder/build.ninja" ] || return 0
  mkdir -p "$folder"
  say "Configuring the build in $folder"
  cmake -S "$source" -B "$folder" -G Ninja "$@" >"$folder/cmake.log" 2>&1 9>&- && return
  # The first error goes up to the next line that isn't indented.
  sed -n '/^CMake Error/{:next /./p;n;/^[^ ]/q;b next}' "$folder/cmake.log" >&2
  fail_build "$folder" "cmake failed; its output is in $folder/cmake.log. Mend the cause, delete $folder/CMakeCache.txt and try again."
}

# compile FOLDER TARGETS...: everything without targets.
compile() {
  local messages
  messages=$(run_ninja "$@") && return
  # Headers that an update of the system brings are older than the build: ninja keeps
  # the precompiled ones, which the compiler then refuses.
  if [[ $messages == *"since the precompiled header"* ]]; then
    say "Headers of this system have changed: building anew"
    find "$1" -name cmake_pch.hxx.pch -delete
    messages=$(run_ninja "$@") && return
  fi
  say "$messages"
  [[ $messages != *"No space left on device"* ]] || fail "the disk is full: no space is left for $1"
  fail_build "$1" "the build failed; the first message above names the file to mend."
}

# build TARGETS...: of this project.
build() {
  install_packages
  lock "$BUILD"
  configure "$ROOT" "$BUILD" "${CMAKE_OPTIONS[@]}"
  [ -e "$BUILD/build.log" ] || say "Building, which takes minutes on many cores and half an hour on two; details are in $BUILD/build.log"
  compile "$BUILD" "$@"
  unlock
}

# build_for MACHINE: lets build work for another machine, in a folder of its own
# that also holds the packages for it.
build_for() {
  [ "$1" = arm64 ] || fail "there are no tests for '$1', only for arm64"
  [ "$(uname -m)" != aarch64 ] || fail "this machine is an arm64 itself; leave out its name"
  require_debian
  build build-library # runs here, and makes a table for the library
  local tools=$BUILD/lib/Builtins/cl packages
  BUILD=$(realpath -m "$BUILD-$1")
  lock "$BUILD"
  mapfile -t packages < <(grep -e '-dev$' "$ROOT/scripts/packages.txt")
  unpack_packages "$1" "$BUILD/packages" libstdc++-12-dev "${packages[@]}"
  CMAKE_OPTIONS=(-DCMAKE_TOOLCHAIN_FILE="$ROOT/cmake/$1.cmake" -DCMAKE_SYSROOT="$BUILD/packages" -DKCLC_HOST_TOOLS="$tools")
}
