#!/usr/bin/env bash
# Builds and runs the README's program with the README's own lines, in a folder that looks as after ./dev example.
#   readme.sh SOURCE BUILD WORK
set -euxo pipefail
source=$1 build=$2 work=$3

rm -rf "$work"
mkdir -p "$work/build/sample"
cd "$work"
ln -s "$source/examples" examples
ln -s "$build" build/release
cp "$source/tests/data/variant1.zelk" build/sample/clip.zelk

block() { awk -v start="\`\`\`$1" '/^```/ { inside = $0 == start; next } inside' "$source/README.md"; }
block cpp >first.cpp
block sh >lines.sh
bash -e lines.sh >output
grep '^352 x 184, first pixel' output

# Ends with the status 1, not by a signal, and says why.
refuses() {
    local status=0
    ./first "${@:2}" 2>errors || status=$?
    [ $status = 1 ] && grep "$1" errors
}
refuses Usage
refuses missing.zelk missing.zelk
