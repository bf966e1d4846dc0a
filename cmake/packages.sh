# Sourced by `quickstart` and `test`. install_missing installs those of the named packages that are not there so far.

boost=libboost-dev
! grep -q bookworm /etc/os-release || boost=libboost1.81-dev  # the other is too old there
build_packages=(g++ cmake ninja-build ccache pkg-config ca-certificates python3
  libssl-dev libsqlite3-dev liblz4-dev zlib1g-dev libcurl4-openssl-dev $boost nlohmann-json3-dev
  libfmt-dev libacl1-dev libblkid-dev libicu-dev libpcre2-dev libssh2-1-dev libpugixml-dev libgtest-dev libgmock-dev libbenchmark-dev)

install_missing() {
  local package missing=() root=()
  for package; do
    dpkg-query -W -f='${Status}' "$package" 2>/dev/null | grep -q 'ok installed' || missing+=("$package")
  done
  ((${#missing[@]})) || return 0
  ((EUID == 0)) || root=(sudo)
  echo "Installing packages. A new machine first finishes the updates that it makes by itself."
  root+=(flock -o /var/lib/apt/daily_lock)  # which those updates hold
  "${root[@]}" apt-get update -q
  "${root[@]}" env DEBIAN_FRONTEND=noninteractive apt-get install -y -q --no-install-recommends "${missing[@]}"
}
