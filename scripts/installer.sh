#!/bin/sh
# shellcheck disable=SC1083 # What stands in braces is filled in when a release is made.
# Installs Tarnwick {{version}} for the user who runs it, beside the versions that are there: sh <this file>
set -eu
version={{version}}
silent="" restart=""
for option in "$@"; do
  case $option in
    --silent) silent=1 ;;
    --restart) restart=1 ;;
    *) echo "Usage: sh $0 [--silent] [--restart]" >&2; exit 2 ;;
  esac
done
say() { if [ -z "$silent" ]; then printf '%s\n' "$@"; fi; }
fail() {
  printf '%s\n' "$*" >&2
  # The application tells it when it comes back.
  export TARNWICK_UPDATE_TROUBLE="$*"
  exit 1
}

data=${XDG_DATA_HOME:-$HOME/.local/share}
home=$data/tarnwick
if [ -n "${TARNWICK_INSTALLED_AT:-}" ]; then home=$(dirname "$TARNWICK_INSTALLED_AT"); fi
new=$home/.new-$$

# The application that installs its next version is just ending.
wait_for_its_end() {
  while [ -n "${TARNWICK_PARENT_PID:-}" ] && kill -0 "$TARNWICK_PARENT_PID" 2>/dev/null; do sleep 0.2; done
}
# Whatever becomes of the installation, whoever restarts the application gets it back.
finish() {
  rm -rf "$new"
  if [ -n "$restart" ]; then
    wait_for_its_end
    nohup "$home/tarnwick" >/dev/null 2>&1 &
  fi
}
trap finish EXIT

# It didn't start here: an update by itself would only repeat that.
if [ -n "$silent" ] && [ -e "$home/$version.failed" ]; then exit; fi
# The user has removed the application while it was open.
if ! [ -e "${TARNWICK_INSTALLED_AT:-/}" ]; then exit; fi

mkdir -p "$new" || fail "Tarnwick can't be installed in $home."
say "Installing Tarnwick $version …"
tail -n +{{lines}} "$0" | tar -xzf - -C "$new" ||
  fail "This file is damaged, or there isn't enough room in $home: it takes 500 MB."
node=$new/node_modules/node/bin/node
"$node" --version >/dev/null 2>&1 || fail "This file is for another kind of computer."

wait_for_its_end
former=$(readlink "$home/current" || true)
if [ "$former" = "$version" ]; then former=$(readlink "$home/former" || true); fi
rm -rf "${home:?}/$version" "$home/$version.failed"
mv "$new" "$home/$version"
root=$home/$version
node=$root/node_modules/node/bin/node
# $1: a name in the folder, $2: where it leads from now on. At each moment it leads to one of the two.
point() {
  ln -s "$2" "$home/.link-$$"
  "$node" -e 'fs.renameSync(...process.argv.slice(1))' "$home/.link-$$" "$home/$1"
}
if [ -n "$former" ]; then point former "$former"; fi
cp "$root/scripts/launcher.sh" "$home/.launcher-$$"
chmod +x "$home/.launcher-$$"
mv -f "$home/.launcher-$$" "$home/tarnwick"
point current "$version"
for old in "$home"/[0-9]*; do
  case ${old##*/} in "$version" | "$former" | *.failed) ;; *) rm -rf "$old" ;; esac
done

mkdir -p "$HOME/.local/bin"
ln -sf "$home/tarnwick" "$HOME/.local/bin/tarnwick"
# The application completes it when it starts.
if [ "$(uname)" = Linux ] && ! [ -e "$data/applications/tarnwick.desktop" ]; then
  mkdir -p "$data/applications"
  printf '[Desktop Entry]\nType=Application\nName=Tarnwick\nExec="%s" %%U\nIcon=%s\nCategories=Development;\n' \
    "$home/tarnwick" "$home/current/public/logo.png" >"$data/applications/tarnwick.desktop"
fi

say "Tarnwick $version is installed. Start it from the menu of applications, or with $HOME/.local/bin/tarnwick"
. "$root/scripts/missingPrograms.sh"
missing=""
if ! has_browser; then missing=chromium; fi
if ! command -v git >/dev/null; then missing="$missing git"; fi
if [ -n "$missing" ]; then say "It needs what is missing here. Run this once:" "  $(command_for $missing)"; fi
exit
