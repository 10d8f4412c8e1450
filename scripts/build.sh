#!/usr/bin/env bash
# Builds the UI beside the present bundle and swaps it in, so that a running application never loses files.
# With "--if-changed" only when something that the bundle is made of is newer.
set -euo pipefail
cd "$(dirname "$0")/.."

if [ "${1:-}" = "--if-changed" ] && [ -f dist/index.html ]; then
  newer=$(find src public scripts vite.config.ts package-lock.json -type f -newer dist/index.html | head -n 1 || true)
  [ -n "$newer" ] || exit 0
fi
. scripts/demandWritable.sh "The window has to be built"
mkdir -p .cache
exec 9>.cache/build.lock
if command -v flock >/dev/null; then flock 9; fi
echo "Building …" >&2
rm -rf .cache/dist-new
node_modules/.bin/vite build --outDir ../.cache/dist-new --logLevel warn
mkdir -p .cache/former
[ -d dist ] && mv dist ".cache/former/$(date +%s%N)"
mv .cache/dist-new dist
# A window fetches parts of its bundle when they are first needed. Each application notes itself in the one it began with.
for former in .cache/former/*; do
  in_use=
  for user in "$former"/users/*; do
    if kill -0 "$(basename "$user")" 2>/dev/null; then in_use=1; fi
  done
  [ -n "$in_use" ] || rm -rf "$former"
done
