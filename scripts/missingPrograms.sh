# shellcheck shell=sh
# Read by whatever installs Tarnwick: what it needs of the system, and how one gets it there.
has_browser() {
  if [ -n "${TARNWICK_CHROMIUM:-}" ]; then return 0; fi
  for browser in chromium chromium-browser google-chrome google-chrome-stable microsoft-edge; do
    if command -v "$browser" >/dev/null; then return 0; fi
  done
  [ -d "/Applications/Google Chrome.app" ] || [ -d "/Applications/Chromium.app" ] ||
    [ -d "/Applications/Microsoft Edge.app" ]
}

# $*: packages.
command_for() {
  if command -v apt-get >/dev/null; then echo "sudo apt-get install -y $*"
  elif command -v dnf >/dev/null; then echo "sudo dnf install -y $*"
  elif command -v pacman >/dev/null; then echo "sudo pacman -S $*"
  elif command -v zypper >/dev/null; then echo "sudo zypper install $*"
  elif command -v brew >/dev/null; then echo "brew install $*"
  else echo "install: $*"; fi
}
