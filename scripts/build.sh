#!/usr/bin/env bash
# Builds the UI into "dist", and packs the application's programs into ".cache/application". A running application never
# loses files. With "--if-changed" only what is older than its sources.
set -euo pipefail
cd "$(dirname "$0")/.."
# The bundler looks for Node.js there.
PATH="$PWD/node_modules/.bin:$PATH"

[ "${1:-}" = "--if-changed" ] && always="" || always=1
# $1: as old as the beginning of its build, the rest: what it is made of.
is_due() { [ -n "$always" ] || ! [ -f "$1" ] || read -r _ < <(find "${@:2}" -type f -newer "$1"); }
is_ui_due() { is_due dist/index.html src public scripts vite.config.ts package-lock.json; }
are_programs_due() {
  is_due .cache/application/begun \
    desktop system src/lib tarnwick-orchestrator tarnwick-control-plane scripts package-lock.json
}
is_ui_due || are_programs_due || exit 0

. scripts/demandWritable.sh "Tarnwick has to be built"
mkdir -p .cache/former
exec 9>.cache/build.lock
bundler=(node_modules/.bin/vite build)
if command -v flock >/dev/null; then
  flock 9
  # Unlike this lock, the bundler's own may outlive a build that was killed.
  bundler+=(--bypass-lock)
fi
# Another start may have built it meanwhile.
is_ui_due || are_programs_due || exit 0
echo "Building …" >&2

# Each application notes itself in the UI that it began with. It fetches parts of that, and of its programs, when they
# are first needed.
is_used() {
  local user
  for user in "$1"/users/*; do
    if kill -0 "$(basename "$user")" 2>/dev/null; then return 0; fi
  done
  return 1
}

# The system ends what takes the last memory, without a word to whoever started it.
demand_memory() {
  local code=0
  { "$@" 2>&3 || code=$?; } 3>&2 2>/dev/null
  case $code in
    134 | 137)
      echo "Tarnwick can't be built: this computer has run out of memory. Close other programs, then start it again." >&2
      exit 1
      ;;
  esac
  return $code
}

if are_programs_due; then
  touch .cache/begun
  demand_memory node_modules/.bin/node scripts/packApplication.ts .cache/application
  # The parts of earlier builds lie beside the new ones, as their names tell their contents.
  used=""
  for ui in dist .cache/former/*; do if is_used "$ui"; then used=1; fi; done
  [ -n "$used" ] || find .cache/application -type f ! -newer .cache/begun -exec rm {} +
  mv .cache/begun .cache/application/begun
fi
if is_ui_due; then
  touch .cache/begun
  rm -rf .cache/dist-new
  demand_memory "${bundler[@]}" --outDir ../.cache/dist-new --logLevel warn
  touch -r .cache/begun .cache/dist-new/index.html
  [ -d dist ] && mv dist ".cache/former/$(date +%s%N)"
  mv .cache/dist-new dist
  for ui in .cache/former/*; do is_used "$ui" || rm -rf "$ui"; done
fi
