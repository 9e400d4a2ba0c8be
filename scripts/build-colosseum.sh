#!/bin/sh
# Builds one game of the port: build-colosseum.sh <checkout>
#
# TEKO_GAME names the game, Colosseum when it isn't set; JOBS says how many steps run at once. The port's
# own build.sh does the work, with the compilers and tools of PATH, and leaves the game in build/.
set -eu

cd "$1"
game=${TEKO_GAME:-colosseum}
if [ ! -f "deps/$game-decomp/configure.py" ]; then
  echo "error: the game's decompiled source is missing from deps/$game-decomp" >&2
  exit 1
fi

mkdir -p build
sh ./build.sh

if [ ! -f "build/$game" ] && [ ! -f "build/$game.exe" ]; then
  echo "error: the build left no game at build/$game" >&2
  exit 1
fi
