#!/usr/bin/env bash
# Builds and runs the README's programs with the README's own lines, in a folder that looks as after ./dev example.
#   readme.sh SOURCE BUILD WORK
set -euxo pipefail
source=$1 build=$2 work=$3

rm -rf "$work" "$build/install_manifest.txt" # the manifest may be root's
mkdir -p "$work/build/sample"
cd "$work"
ln -s "$source/examples" examples
ln -s "$build" build/release
cp "$source/tests/data/variant1.zelk" build/sample/clip.zelk

# Prints a code block of the README, given its language and its number among the blocks of that language.
block() {
    awk -v start="\`\`\`$1" -v place="$2" \
        '/^```/ { inside = $0 == start && ++count == place; next } inside' "$source/README.md"
}
block cpp 1 >first.cpp
block sh 1 >lines.sh
bash -e lines.sh >output
grep '^352 x 184, first pixel' output

# Checks that the program ends with status 1, not by a signal, and says why.
refuses() {
    local status=0
    ./first "${@:2}" 2>errors || status=$?
    [ $status = 1 ] && grep "$1" errors
}
refuses Usage
refuses missing.zelk missing.zelk

# Lets the program read a second frame. When that succeeds, the failure of the first must not be forgotten.
sed -i 's/check(job->Submit(), "Submit");/& check(clip->CreateReadJob(1, into(job)), "CreateReadJob"); &/' first.cpp
bash -e lines.sh >output
[ "$(grep -c '^352 x 184' output)" = 2 ]
cp build/sample/clip.zelk damaged.zelk
dd if=/dev/zero of=damaged.zelk bs=4096 seek=2 count=1 conv=notrunc # the first frame's header
refuses 'The first frame' damaged.zelk

# The second block shows lines of an example. Build and run that example in the same way.
block cpp 2 >quoted
[ -s quoted ]
sed 's/^ *//' examples/measure_frame.cpp >first.cpp
[ -z "$(grep -vxFf first.cpp quoted)" ]
bash -e lines.sh >output
grep '^loudest sample: 12.5 %' output
