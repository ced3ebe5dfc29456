#!/usr/bin/env bash
# Builds everything and runs all tests; needs no display. Arguments go to ctest: ./test.sh -R sales
source "$(dirname "$0")/tools/prepare.sh"
install_missing "${packages[@]}" poppler-utils zbar-tools googletest g++-mingw-w64-x86-64-posix gcc-mingw-w64-x86-64-posix wine64
build ${CI:+-DORVEDO_WERROR=ON}
ctest --test-dir build --output-on-failure -j "$(nproc)" "$@"
