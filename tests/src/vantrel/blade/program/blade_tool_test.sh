#!/bin/sh
# blade_tool_test.sh TOOL ARRAY: the tool reads what it has trained, and says what is wrong with other files.
set -e
tool=$1
array=$2

fails_with() {
    message=$1
    shift
    if output=$("$tool" "$@"); then echo "No failure: $*"; exit 1; fi
    [ "$output" = "$message" ] || { echo "$*: $output"; exit 1; }
}

"$tool" --report-array "$array" | grep -q "Total number of filters: 24576"
fails_with "ERROR: File read error: Not a blade FilterBank." --report-bank "$array"
fails_with "File not found: $array.missing" --report-checkpoint "$array.missing"
fails_with "ERROR: File read error: Not a BLADE checkpoint." --train "$array.unused" --checkpoint "$array"
fails_with "Training needs a scene and a thread." --train "$array.unused" --scenes 0
