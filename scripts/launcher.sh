#!/bin/sh
# Starts the installed version of Tarnwick, or the one before it where that doesn't come up.
home=$(dirname "$(readlink -f "$0")")

if [ "${1:-}" = --uninstall ]; then
  rm -f "$HOME/.local/bin/tarnwick" "${XDG_DATA_HOME:-$HOME/.local/share}/applications/tarnwick.desktop"
  rm -rf "$home"
  if [ "$(uname)" = Darwin ]; then data="$HOME/Library/Application Support/Tarnwick"
  else data=${XDG_CONFIG_HOME:-$HOME/.config}/Tarnwick; fi
  rm -rf "$data/updates"
  echo "Tarnwick is removed. Your conversations and settings stay in $data and $HOME/.tarnwick"
  exit
fi

version=$(readlink "$home/current")
start() {
  export TARNWICK_PROGRAMS="$home/$version/.cache/application"
  # Companies have certificate authorities of their own, which only the system knows.
  exec "$home/$version/node_modules/node/bin/node" --use-system-ca "$home/$version/desktop/main.js" "$@"
}
# The application notes there that its window has stood.
if [ -e "$home/$version/came-up" ] || ! [ -e "$home/former/came-up" ]; then start "$@"; fi
(start "$@")
status=$?
if [ $status = 0 ] || [ -e "$home/$version/came-up" ]; then exit $status; fi
export TARNWICK_UPDATE_TROUBLE="Tarnwick $version doesn't start here. The version before it takes over."
echo "$TARNWICK_UPDATE_TROUBLE" >&2
touch "$home/$version.failed"
version=$(readlink "$home/former")
ln -sfn "$version" "$home/current"
start "$@"
