#!/usr/bin/env bash
# Packs the gateway into one archive for a plant, without what is secret or can be installed again.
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

# All else that lies here is not for the plant: offers, notes, keys, and what an agent keeps in mind of the customer.
own=()
left=''
for file in .gitignore *; do
  case "$file" in
    *.js | *.css | index.html | package*.json | README.md | DEPLOY.md | .gitignore) own+=("./$name/$file") ;;
    lib | scripts | tools | data | assets | releases) own+=("./$name/$file") ;;
    edge | node_modules) ;;
    *) left="$left, $file" ;;
  esac
done

# Until the new archive is whole, the one before it stays. A gateway that runs meanwhile writes files under names that end
# with ".new" and go again: zip would fail for want of them.
fresh="$(mktemp -d "$archive.XXXXXX")"
trap 'rm -rf "$fresh"' EXIT
cd "$parent"
zip -q -r "$fresh/pack.zip" "${own[@]}" -x '*/node_modules/*' '*/.env*' '*.[0-9]*.new'
# Beside the examples lie passwords, also in copies of any name. Without examples it ends with 12.
zip -q "$fresh/pack.zip" "./$name/edge/"*.example.json || [ $? = 12 ]
mv -f "$fresh/pack.zip" "$archive"
[ -z "$left" ] || echo "Left out, as the gateway does not need it: ${left#, }"
echo "Wrote $archive"

cd "$pack"
if command -v node > /dev/null && [ -f lib/edge-deploy.js ]; then
  node -e "require('./lib/edge-deploy.js').snapshotRelease(process.cwd(), 'package zip')" 2> /dev/null || true
fi
