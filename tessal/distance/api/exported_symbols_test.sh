#!/usr/bin/env bash
# exported_symbols_test.sh TOOL LIBRARY: succeeds when the library exports the C interface and
# nothing else. TOOL is nm for a .so and objdump for a .dll.
set -euo pipefail
tool=$1 library=$2
expected="distance_computation_close
distance_computation_computescores
distance_computation_create1
distance_computation_create2
distance_computation_fillscores
distance_computation_setfeature
distance_computation_setfeaturematrix"
case $library in
  *.dll) found=$("$tool" -p "$library" | awk '/^\[Ordinal\/Name Pointer\]/ {on = 1; next}
                                              !NF {on = 0}
                                              on && $1 ~ /^\[/ {print $NF}' | LC_ALL=C sort) ;;
  *) found=$("$tool" -D --defined-only "$library" | awk '{print $NF}' | LC_ALL=C sort) ;;
esac
diff <(echo "$expected") <(echo "$found") && exit
echo "$library: exports differ (< expected, > found)" >&2
exit 1
