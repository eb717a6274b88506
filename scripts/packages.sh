# Packages of this system, and of other machines. Sourced by common.sh.

install_packages() {
  local wanted missing=() root=()
  mapfile -t wanted < <(grep -v '^#' "$ROOT/scripts/packages.txt")
  for package in "${wanted[@]}"; do
    [ "$(dpkg-query -W -f '${db:Status-Status}' "$package" 2>/dev/null)" = installed ] || missing+=("$package")
  done
  [ ${#missing[@]} -eq 0 ] && return
  if [ "$(id -u)" -ne 0 ]; then
    command -v sudo >/dev/null || fail "packages are missing; as root, run: apt-get install ${missing[*]}"
    root=(sudo)
  fi
  say "Installing packages, which may take a few minutes: ${missing[*]}"
  "${root[@]}" apt-get update -qq &&
    DEBIAN_FRONTEND=noninteractive "${root[@]}" apt-get install -y -qq --no-install-recommends "${missing[@]}" >/dev/null ||
    fail "the packages could not be installed; check the network, and on Ubuntu that its component universe is enabled; then run: apt-get install ${missing[*]}"
}

# Prints Debian 12 as a source for apt, from where this system gets its own
# packages.
debian_12_source() {
  local release uri
  release=$(. /etc/os-release && echo "${VERSION_CODENAME:-}")
  read -r uri < <(apt-get indextargets -o APT::Get::IndexTargets::ReleaseInfo=false --format '$(REPO_URI)' \
    "Created-By: Packages" "Release: $release" "Component: main" 2>/dev/null) || return
  echo "deb [signed-by=/usr/share/keyrings/debian-archive-keyring.gpg] $uri bookworm main"
}

# unpack_packages ARCHITECTURE FOLDER PACKAGE...: unpacks packages of Debian 12
# for another machine, such as arm64, and all that they need, in FOLDER. Needs
# no rights on this system, and changes nothing else of it.
unpack_packages() {
  local architecture=$1 folder apt log package link
  folder=$(realpath -m "$2") apt=$folder/apt log=$folder/apt/log
  shift 2
  [ "$(cat "$folder/unpacked" 2>/dev/null)" = "$architecture $*" ] && return
  command -v apt-get >/dev/null || fail "packages for $architecture are missing, and this system has no apt-get to fetch them"
  { rm -rf "$apt" && mkdir -p "$apt"/{etc/apt/preferences.d,var/lib/apt,var/cache/apt} && : >"$apt/status"; } 2>/dev/null ||
    fail "no right to write to $folder, where packages for $architecture belong"
  debian_12_source >"$apt/etc/apt/sources.list" ||
    fail "packages for $architecture are missing, and this system's package sources don't tell where Debian 12 has them"
  local options=(-qq -o "Dir=$apt" -o "Dir::State::status=$apt/status" -o "APT::Architecture=$architecture" -o "APT::Architectures=$architecture")
  say "Fetching packages for $architecture, which may take a few minutes: $*"
  { apt-get "${options[@]}" update --error-on=any && apt-get "${options[@]}" install -y --download-only --no-install-recommends "$@"; } >"$log" 2>&1 ||
    fail "the packages for $architecture can't be fetched from Debian 12: $(sed -n '/^E: /{s///p;q}' "$log")"
  for package in "$apt"/var/cache/apt/archives/*.deb; do
    dpkg-deb -x "$package" "$folder" 2>"$log" || fail "$package can't be unpacked: $(tail -n 1 "$log")"
  done
  # Links to places of the whole system lead into this one.
  find "$folder" -type l -lname '/*' -print0 | while IFS= read -r -d '' link; do
    ln -sfnr "$folder$(readlink "$link")" "$link"
  done
  rm -r "$apt"
  echo "$architecture $*" >"$folder/unpacked"
}
