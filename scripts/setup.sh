#!/usr/bin/env bash
# Brings a fresh machine to where the application can run; does nothing when nothing has changed.
# With "--tests" also what only the tests need, with "--server" no browser.
set -euo pipefail
cd "$(dirname "$0")/.."

say() { printf '%s\n' "$*" >&2; }

stamp=$(cksum package.json package-lock.json)
is_installed() { [ -x node_modules/.bin/node ] && [ "$(cat .cache/installed 2>/dev/null)" = "$stamp" ]; }

# The libraries bring the Node.js that everything runs in, so a service or another shell needs none later.
if ! is_installed; then
  needed="Tarnwick needs Node.js 20.19, 22.12 or later with npm"
  if ! command -v node >/dev/null || ! command -v npm >/dev/null; then
    say "$needed. Install it from your system's package manager or https://nodejs.org and run this again."
    exit 1
  fi
  # For older ones npm leaves out parts of the libraries, without a word.
  IFS=. read -r major minor _ <<< "$(node -p process.versions.node)"
  if ((major < 20 || major == 21 || (major == 20 && minor < 19) || (major == 22 && minor < 12))); then
    say "$needed; here is $(node --version). Get a newer one from https://nodejs.org and run this again."
    exit 1
  fi
fi

. scripts/missingPrograms.sh
packages=()
if [ "${1:-}" != "--server" ] && ! has_browser; then
  packages+=(chromium)
  # Debian's browser only recommends fonts: a machine without any would show empty boxes.
  if command -v apt-get >/dev/null; then packages+=(fonts-liberation); fi
fi
command -v git >/dev/null || packages+=(git)
if [ "${1:-}" = "--tests" ] && command -v dpkg-query >/dev/null; then
  while read -r package; do
    [ -z "$package" ] && continue
    dpkg-query -W -f='${Status}' "$package" 2>/dev/null | grep -q 'ok installed' || packages+=("$package")
  done < scripts/test-packages.txt
fi

install_packages() {
  if command -v apt-get >/dev/null; then
    apt-get update -qq && DEBIAN_FRONTEND=noninteractive apt-get install -y -qq --no-install-recommends "$@" >/dev/null
  elif command -v dnf >/dev/null; then dnf install -y "$@"
  elif command -v pacman >/dev/null; then pacman -Sy --noconfirm "$@"
  elif command -v zypper >/dev/null; then zypper --non-interactive install "$@"
  else return 1; fi
}

if [ ${#packages[@]} -gt 0 ]; then
  if [ "$(id -u)" = 0 ]; then
    say "Installing ${packages[*]} …"
    install_packages "${packages[@]}" || { say "Could not install ${packages[*]}. Install them and run this again."; exit 1; }
  else
    say "These are missing: ${packages[*]}. Run this once, then start again:"
    say "  $(command_for "${packages[@]}")"
    exit 1
  fi
fi

if is_installed; then exit; fi
. scripts/demandWritable.sh "Libraries have to be installed"
mkdir -p .cache
exec 8>.cache/setup.lock
if command -v flock >/dev/null && ! flock -n 8; then
  say "Another start installs libraries already. Waiting for it …"
  flock 8
  if is_installed; then exit; fi
fi

# Companies have certificate authorities of their own, which only the system knows. Older versions ignore this.
export NODE_USE_SYSTEM_CA=1
# Without a network npm tries for minutes before it says so. Whoever refuses this question does answer.
offline=""
if ! trouble=$(npm ping --fetch-retries=0 --fetch-timeout=15000 2>&1) && [[ $trouble != *"code E"[0-9]* ]]; then
  offline=--offline
fi
# Files that don't fit on the disk are no failure to npm: it warns, and leaves them empty.
demand_whole_files() { awk '/TAR_ENTRY_ERROR/ { print; exit 1 } !/^npm warn/'; }
say "Installing libraries: about 1 GB, one to two minutes …"
rm -f .cache/installed
quietly="--no-audit --no-fund --no-update-notifier --loglevel=error"
# Whatever the user's settings leave out elsewhere: the window is built here, and one library's script brings the
# Node.js in which everything runs.
if ! npm ci $offline $quietly --include=dev --include=optional --loglevel=warn 2>&1 | demand_whole_files >&2 ||
  ! { [ -x node_modules/.bin/node ] || npm rebuild node $offline $quietly --ignore-scripts=false >&2; }; then
  rm -rf node_modules # Half of them only take room.
  if [ -n "$offline" ]; then
    reason=${trouble##*reason: }
    say "$(npm config get registry) can't be reached from here: ${reason%%$'\n'*}"
    if [[ $reason = *certificate* ]]; then
      say "Tell npm the certificate of your network's own authority: npm config set cafile <file>"
    fi
  fi
  say "The libraries could not be installed. That takes a network and about 1 GB of free space; $PWD has $(df -h . | awk 'END { print $(NF-2) }')."
  exit 1
fi
# Closes off the programs of cloud runs. Everything else works without it.
if [ "$(uname)" = Linux ] && [ "$(id -u)" = 0 ] && ! command -v bwrap >/dev/null; then
  install_packages bubblewrap || say "Could not install bubblewrap. Cloud runs need it."
fi
printf '%s' "$stamp" > .cache/installed
