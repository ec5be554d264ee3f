#!/usr/bin/env bash
# Checks that this project is whole and packs it for the plant's machine.
set -euo pipefail
cd "$(dirname "$0")/.."

echo "== validate =="
test -f server.js
test -f index.html
if [ ! -f data/result.json ]; then
  echo "(warn) data/result.json missing — run Analyze / Create edge pack from QAV"
fi
port="${PORT:-3860}"
echo "Plant gateway expected on 127.0.0.1:$port"
if [ -f edge/config.json ]; then
  echo "Found edge/config.json (will NOT be included in zip)"
else
  echo "No edge/config.json yet — copy from edge/config.example.json on the plant PC"
fi

echo "== package =="
bash scripts/package-edge.sh

echo "== next =="
echo "1. Start: npm start, or Start gateway in the QAV panel"
echo "2. Look: http://127.0.0.1:$port/api/health and http://127.0.0.1:$port/api/telemetry"
echo "3. Plant PC: copy the zip there, set PLANT_WEBHOOK_URL, npm start"
