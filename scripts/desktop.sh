#!/usr/bin/env bash
# Runs Tarnwick on a real X11 desktop without a screen: window manager with four workspaces, panel with a tray,
# notifications and an unlocked keyring, all of them its own. For trying by hand what a test without a display can't see.
#
#   scripts/desktop.sh [folder]     runs until Ctrl+C; what it stores stays in the folder
#   . <folder>/session.env          then xdotool, wmctrl, xclip and `import -window root picture.png` act on it;
#                                   ./tarnwick starts the application again after it was closed
#
# Debian: xvfb openbox xfce4-panel dunst gnome-keyring dbus-x11 zenity xdotool wmctrl xclip imagemagick
set -euo pipefail

root=$(cd "$(dirname "$0")/.." && pwd)
folder=$(realpath -m "${1:-${TMPDIR:-/tmp}/tarnwick-desktop}")
mkdir -p "$folder"/{home,data,run}
chmod 700 "$folder/run"

if [ -z "${TARNWICK_DESKTOP_INSIDE:-}" ]; then
  export TARNWICK_DESKTOP_INSIDE=1 HOME="$folder/home" XDG_RUNTIME_DIR="$folder/run" XDG_CURRENT_DESKTOP=XFCE
  unset WAYLAND_DISPLAY XDG_SESSION_TYPE XDG_CONFIG_HOME XDG_DATA_HOME XDG_CACHE_HOME
  exec dbus-run-session -- "$0" "$folder"
fi

trap 'kill $(jobs -p) 2>/dev/null || true' EXIT
exec 3>"$folder/display"
Xvfb -displayfd 3 -screen 0 1600x1000x24 -nolisten tcp >/dev/null 2>&1 &
exec 3>&-
until [ -s "$folder/display" ]; do sleep 0.1; done
DISPLAY=:$(cat "$folder/display")
export DISPLAY TARNWICK_USER_DATA="$folder/data"
{
  for name in DISPLAY HOME XDG_RUNTIME_DIR XDG_CURRENT_DESKTOP DBUS_SESSION_BUS_ADDRESS TARNWICK_USER_DATA; do
    printf 'export %s=%q\n' "$name" "${!name}"
  done
} >"$folder/session.env"

# The keyring asks for its password ("desktop") in a window, too.
dbus-update-activation-environment DISPLAY
printf 'desktop' | gnome-keyring-daemon --unlock --components=secrets >/dev/null
openbox >"$folder/openbox.log" 2>&1 &
desktop=$!
dunst >"$folder/dunst.log" 2>&1 &
XFCE_PANEL_MIGRATE_DEFAULT=1 xfce4-panel >"$folder/panel.log" 2>&1 &
until wmctrl -m >/dev/null 2>&1; do sleep 0.1; done
wmctrl -n 4

echo "Desktop on $DISPLAY; its session: $folder/session.env"
"$root/tarnwick" &
wait "$desktop"
