#!/usr/bin/env bash
# score_sounds_test.sh MAKE_SOUND_MODEL SCORE_SOUNDS: the example recognises its sounds.
set -euo pipefail
folder=$(mktemp -d)
trap 'rm -r "$folder"' EXIT
"$1" "$folder/model" "$folder/sounds"
"$2" "$folder/model" "$folder/sounds" | tee "$folder/output"
awk '/^The right state/ {percent = $(NF - 1)} END {exit !(percent >= 95)}' "$folder/output"

# What can't be used is told with a code.
if "$2" "$folder/sounds" "$folder/sounds"; then
  echo "a text was taken for a model" >&2
  exit 1
fi
