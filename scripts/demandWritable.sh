# shellcheck shell=bash
# Read by the scripts that change this clone: ends them with words that help when whoever starts them may not.
# $1: what has to be done.
for place in . .cache .cache/* .cache/former/* dist node_modules; do
  if ! [ -e "$place" ] || [ -w "$place" ]; then continue; fi
  if [ "$place" = . ]; then
    echo "$1, but you may not write to $PWD. Start Tarnwick from a copy of your own." >&2
  else
    # Left by a start with sudo, for instance.
    echo "$1, but $PWD/$place belongs to $(ls -ld "$place" | awk '{ print $3 }'). Run this once, then start again:" >&2
    echo "  sudo chown -R $(id -un) $(printf %q "$PWD")" >&2
  fi
  exit 1
done
