# Installs packages on this system, and unpacks packages for other machines. Sourced by
# common.sh.

# debian_12_source KIND: prints a source line for apt with the packages (deb) or source
# packages (deb-src) of Debian 12, on the server that this system uses.
debian_12_source() {
  local release uri
  release=$(. /etc/os-release && echo "${VERSION_CODENAME:-}")
  read -r uri < <(apt-get indextargets -o APT::Get::IndexTargets::ReleaseInfo=false --format '$(REPO_URI)' \
    "Created-By: Packages" "Release: $release" "Component: main" 2>/dev/null) ||
    fail "packages of Debian 12 are needed, but this system has no package source for $release to find them with"
  echo "$1 [signed-by=/usr/share/keyrings/debian-archive-keyring.gpg] $uri bookworm main"
}

# Prints the first error among apt's messages in a file.
apt_error() { sed -n '/^E: /{s///p;q}' "$1"; }

# run_apt LOG ARGUMENTS...: runs apt-get, after waiting for other installations. New systems
# often run one automatically.
run_apt() {
  local log=$1 is_told=
  shift
  until LC_ALL=C apt-get -qq "$@" >"$log" 2>&1; do
    [[ $(apt_error "$log") == "Could not get lock"* ]] || return
    [ "$is_told" ] || say "Waiting for another installation of packages: $(apt_error "$log")"
    is_told=1
    sleep 2
  done
}

# apt_install PACKAGE...: installs packages. Those that this system's release doesn't have are
# installed from Debian 12, which is a package source only during this call.
apt_install() (
  folder=$(mktemp -d) || exit
  log=$folder/log options=() unknown=()
  trap 'rm -rf "$folder"' EXIT
  trap 'exit 130' INT # subshells don't inherit traps
  run_apt "$log" update || fail "apt can't read the package sources of this system: $(apt_error "$log")"
  known=$(apt-cache madison "$@")
  for package; do [[ $known == *"$package |"* ]] || unknown+=("$package"); done
  if [ ${#unknown[@]} -gt 0 ]; then
    chmod 755 "$folder" && mkdir "$folder"/{lists,cache} && cp -r /etc/apt "$folder/etc"
    debian_12_source deb >"$folder/etc/sources.list.d/debian-12.list"
    printf '%s\n' "Package: *" "Pin: release n=bookworm" "Pin-Priority: 100" >"$folder/etc/preferences.d/debian-12"
    options+=(-o "Dir::Etc=$folder/etc" -o "Dir::State::lists=$folder/lists" -o "Dir::Cache=$folder/cache")
    run_apt "$log" "${options[@]}" update --error-on=any || {
      # Of a server without Debian 12, apt says that it has no release file.
      [[ $(apt_error "$log") != "Failed to fetch"* ]] || fail "the packages could not be downloaded: $(apt_error "$log")"
      fail "the package sources of this system don't have ${unknown[*]}, and their server doesn't have Debian 12: $(apt_error "$log") On Ubuntu, the component universe may have them."
    }
  fi
  DEBIAN_FRONTEND=noninteractive run_apt "$log" "${options[@]}" install -y --no-install-recommends "$@" ||
    fail "the packages could not be installed: $(apt_error "$log")"
)

# Fails on systems that unpack_packages doesn't support. To be called before the build.
require_debian() {
  [[ $(. /etc/os-release && echo "${ID:-} ${ID_LIKE:-}") != *ubuntu* ]] ||
    fail "this build needs packages of Debian 12, which the package sources of Ubuntu don't have: run it on Debian 12 or 13"
}

# Installs the missing packages of packages.txt.
install_packages() {
  local package wanted missing=()
  mapfile -t wanted < <(grep -v '^#' "$ROOT/scripts/packages.txt")
  for package in "${wanted[@]}"; do
    [ "$(dpkg-query -W -f '${db:Status-Status}' "$package" 2>/dev/null)" = installed ] || missing+=("$package")
  done
  [ ${#missing[@]} -eq 0 ] && return
  command -v apt-get >/dev/null || fail "packages are missing, and this system has no apt-get to install them: ${missing[*]}"
  if [ "$(id -u)" -eq 0 ]; then
    say "Installing packages, which may take a few minutes: ${missing[*]}"
    apt_install "${missing[@]}" || exit 2 # sudo itself fails with 1
    return
  fi
  local status=1
  if command -v sudo >/dev/null; then
    sudo -p "Packages are missing. To install them, enter the password of %p: " "$ROOT/scripts/install-packages" && return
    status=$?
  fi
  [ $status -ne 1 ] || fail "packages are missing; as root, run $(printf %q "$ROOT/scripts/install-packages")"
  exit $status
}

# start_apt KIND FOLDER: prepares FOLDER for debian_12_apt, with packages (deb) or source
# packages (deb-src).
start_apt() {
  { rm -rf "$2" && mkdir -p "$2"/{etc/apt/preferences.d,var/lib/apt,var/cache/apt} && : >"$2/status"; } 2>/dev/null ||
    fail "the folder $2 for packages of Debian 12 isn't writable"
  debian_12_source "$1" >"$2/etc/apt/sources.list"
}

# debian_12_apt ARCHITECTURE FOLDER ARGUMENTS...: runs apt-get with Debian 12 as the only
# package source, and as if no package was installed.
debian_12_apt() {
  local architecture=$1 folder=$2
  shift 2
  apt-get -qq -o "Dir=$folder" -o "Dir::State::status=$folder/status" -o APT::Default-Release= \
    -o "APT::Architecture=$architecture" -o "APT::Architectures=$architecture" "$@"
}

# unpack_packages ARCHITECTURE FOLDER PACKAGE...: unpacks packages of Debian 12 for another
# machine, such as arm64, with their dependencies, in FOLDER. Doesn't need root or change the
# system.
unpack_packages() {
  local architecture=$1 folder apt log package link
  folder=$(realpath -m "$2") apt=$folder/apt log=$folder/apt/log
  shift 2
  [ "$(cat "$folder/unpacked" 2>/dev/null)" = "$architecture $*" ] && return
  command -v apt-get >/dev/null || fail "packages for $architecture are missing, and this system has no apt-get to download them"
  start_apt deb "$apt"
  say "Downloading packages for $architecture, which may take a few minutes: $*"
  { debian_12_apt "$architecture" "$apt" update --error-on=any &&
    debian_12_apt "$architecture" "$apt" install -y --download-only --no-install-recommends "$@"; } >"$log" 2>&1 ||
    fail "the packages for $architecture can't be downloaded from Debian 12: $(apt_error "$log")"
  for package in "$apt"/var/cache/apt/archives/*.deb; do
    dpkg-deb -x "$package" "$folder" 2>"$log" || fail "$package can't be unpacked: $(tail -n 1 "$log")"
  done
  # Makes absolute links relative, since they refer to the root of the unpacked system.
  find "$folder" -type l -lname '/*' -print0 | while IFS= read -r -d '' link; do
    ln -sfnr "$folder$(readlink "$link")" "$link"
  done
  rm -r "$apt"
  echo "$architecture $*" >"$folder/unpacked"
}

# unpack_source PACKAGE FOLDER PART...: unpacks these folders of a source package of Debian 12,
# without tests and documentation.
unpack_source() {
  local package=$1 folder=$2 apt=$2/apt log=$2/apt/log
  shift 2
  [ ! -e "$folder/unpacked" ] || return 0
  command -v apt-get >/dev/null || fail "the source of $package is missing, and this system has no apt-get to download it"
  start_apt deb-src "$apt"
  say "Downloading the source of $package"
  { debian_12_apt "$(dpkg --print-architecture)" "$apt" update --error-on=any &&
    (cd "$apt" && debian_12_apt "$(dpkg --print-architecture)" . source --download-only "$package"); } >"$log" 2>&1 ||
    fail "the source of $package can't be downloaded from Debian 12: $(apt_error "$log")"
  tar -xf "$apt/$package"_*.orig.tar.xz -C "$folder" --strip-components=1 --exclude={docs,test,unittests} \
    --wildcards --no-wildcards-match-slash "${@/#/*/}" 2>"$log" || fail "the source of $package can't be unpacked: $(tail -n 1 "$log")"
  rm -r "$apt"
  touch "$folder/unpacked"
}
