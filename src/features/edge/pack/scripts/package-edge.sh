#!/usr/bin/env bash
# Packs this project into one archive, without what is secret or can be installed again.
set -euo pipefail
called_from="$PWD"
cd "$(dirname "$0")/.."
pack="$PWD"
parent="$(dirname "$pack")"
name="$(basename "$pack")"
archive="${1:-$parent/$name-edge-pack.zip}"
case "$archive" in
  /* | ?:*) ;;
  *) archive="$called_from/$archive" ;;
esac

# Until the new archive is whole, the one before it stays. A gateway that runs meanwhile writes files under names that end
# with ".new" and go again: zip would fail for want of them.
fresh="$(mktemp -d "$archive.XXXXXX")"
trap 'rm -rf "$fresh"' EXIT
cd "$parent"
zip -q -r "$fresh/pack.zip" "./$name" \
  -x '*/node_modules/*' '*/.git/*' '*/.env*' './*/edge/*' '*.[0-9]*.new'
# Beside the examples lie passwords, also in copies of any name. Without examples it ends with 12.
zip -q "$fresh/pack.zip" "./$name/edge/"*.example.json || [ $? = 12 ]
mv -f "$fresh/pack.zip" "$archive"
echo "Wrote $archive"

cd "$pack"
if command -v node > /dev/null && [ -f lib/edge-deploy.js ]; then
  node -e "require('./lib/edge-deploy.js').snapshotRelease(process.cwd(), 'package zip')" 2> /dev/null || true
fi
