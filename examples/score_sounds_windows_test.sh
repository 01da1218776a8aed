#!/usr/bin/env bash
# score_sounds_windows_test.sh RUN SCORE_SOUNDS_EXE: the example prints the same scores as a Windows
# program, started with RUN, as it does here.
set -euo pipefail
run=$1 program=$2
cd "$(dirname "$0")/.."
cmake --preset dev >/dev/null
cmake --build --preset dev --target make_sound_model score_sounds
native=$PWD/build/dev/examples

folder=$(mktemp -d)
trap 'rm -r "$folder"' EXIT
cd "$folder"  # Windows programs know no absolute paths of ours
export LC_ALL=C.UTF-8  # by which Wine knows how names are written here
"$native/make_sound_model" światło sounds
"$native/score_sounds" światło sounds >native.txt
"$run" "$program" światło sounds | tr -d '\r' >windows.txt
diff native.txt windows.txt
