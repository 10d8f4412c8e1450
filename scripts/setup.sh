#!/usr/bin/env bash
# Brings a fresh machine to where the application can run; does nothing when nothing has changed.
# With "--tests" also what only the tests need, with "--server" no browser.
set -euo pipefail
cd "$(dirname "$0")/.."

say() { printf '%s\n' "$*" >&2; }

needed="Tarnwick needs Node.js 20.19, 22.12 or later with npm"
if ! command -v node >/dev/null || ! command -v npm >/dev/null; then
  say "$needed. Install it from your system's package manager or https://nodejs.org and run this again."
  exit 1
fi

has_browser() {
  [ -n "${TARNWICK_CHROMIUM:-}" ] && return 0
  local name
  for name in chromium chromium-browser google-chrome google-chrome-stable microsoft-edge; do
    command -v "$name" >/dev/null && return 0
  done
  [ -d "/Applications/Google Chrome.app" ] || [ -d "/Applications/Chromium.app" ] ||
    [ -d "/Applications/Microsoft Edge.app" ]
}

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
    if command -v apt-get >/dev/null; then command="sudo apt-get install -y ${packages[*]}"
    elif command -v dnf >/dev/null; then command="sudo dnf install -y ${packages[*]}"
    elif command -v pacman >/dev/null; then command="sudo pacman -S ${packages[*]}"
    elif command -v zypper >/dev/null; then command="sudo zypper install ${packages[*]}"
    elif command -v brew >/dev/null; then command="brew install ${packages[*]}"
    else command="install: ${packages[*]}"; fi
    say "These are missing: ${packages[*]}. Run this once, then start again:"
    say "  $command"
    exit 1
  fi
fi

stamp=$(cksum package.json package-lock.json)
if [ ! -x node_modules/.bin/node ] || [ "$(cat .cache/installed 2>/dev/null)" != "$stamp" ]; then
  if ! [ -w . ]; then
    say "Libraries have to be installed, but you may not write to $PWD. Start Tarnwick from a copy of your own."
    exit 1
  fi
  # For older ones npm leaves out parts of the libraries, without a word.
  IFS=. read -r major minor _ <<< "$(node -p process.versions.node)"
  if ((major < 20 || major == 21 || (major == 20 && minor < 19) || (major == 22 && minor < 12))); then
    say "$needed; here is $(node --version). Get a newer one from https://nodejs.org and run this again."
    exit 1
  fi
  # Without a network npm tries for minutes before it says so.
  offline=""
  npm view npm version --fetch-retries=0 --fetch-timeout=15000 >/dev/null 2>&1 || offline=--offline
  say "Installing libraries: about 1 GB, one to two minutes …"
  if ! npm ci $offline --no-audit --no-fund --no-update-notifier --loglevel=error >&2; then
    [ -z "$offline" ] || say "$(npm config get registry) can't be reached from here."
    say "The libraries could not be installed. That takes a network and about 1 GB of free space; $PWD has $(df -h . | awk 'END { print $(NF-2) }')."
    exit 1
  fi
  # Closes off the programs of cloud runs. Everything else works without it.
  if [ "$(uname)" = Linux ] && [ "$(id -u)" = 0 ] && ! command -v bwrap >/dev/null; then
    install_packages bubblewrap || say "Could not install bubblewrap. Cloud runs need it."
  fi
  mkdir -p .cache
  printf '%s' "$stamp" > .cache/installed
fi
