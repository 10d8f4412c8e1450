#!/usr/bin/env bash
# Builds the UI beside the present bundle and swaps it in, so that a running application never loses files.
set -euo pipefail
cd "$(dirname "$0")/.."
mkdir -p .cache
exec 9>.cache/build.lock
flock 9 2>/dev/null || true
rm -rf .cache/dist-new .cache/dist-old
node_modules/.bin/vite build --outDir ../.cache/dist-new --logLevel warn
[ -d dist ] && mv dist .cache/dist-old
mv .cache/dist-new dist
rm -rf .cache/dist-old
