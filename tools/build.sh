#!/usr/bin/env bash
# build.sh [TARGET…]: builds the optimised program, or only the given targets, and configures the build first when need be.
set -euo pipefail
cd "$(dirname "$0")/.."
if [ ! build/release/build.ninja -nt CMakePresets.json ]; then
    cmake --preset release --log-level=NOTICE || { echo "CMake could not prepare the build: the reason stands above." >&2; exit 1; }
fi
[ $# -gt 0 ] || set -- all
cmake --build build/release --target "$@" || { echo "The build failed: the first error stands above." >&2; exit 1; }
