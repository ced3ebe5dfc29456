#!/usr/bin/env bash
# Usage: run.sh BUILD_FOLDER. Ends with 77 where the program cannot be built or run.
set -euo pipefail
here=$(cd "$(dirname "$0")" && pwd)
wine=$(command -v wine64 || ls /usr/lib/wine/wine64 2>/dev/null) || { echo "wine64 is not installed"; exit 77; }
command -v x86_64-w64-mingw32-g++-posix >/dev/null || { echo "MinGW is not installed"; exit 77; }
[ -d /usr/src/googletest ] || { echo "the source of GoogleTest is not installed"; exit 77; }
cmake -S "$here" -B "$1" -G Ninja -DCMAKE_BUILD_TYPE=Release -DCMAKE_TOOLCHAIN_FILE="$here/mingw.cmake" >/dev/null
cmake --build "$1"
export TMPDIR=/tmp # where a socket is made, whose path must be short
export WINEPREFIX="$1/wine" WINEDEBUG=-all DISPLAY= WINEDLLOVERRIDES="mscoree=;mshtml="
exec "$wine" "$1/platform_tests.exe"
