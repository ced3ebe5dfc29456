#!/usr/bin/env bash
# Builds the program and starts it.
source "$(dirname "$0")/tools/prepare.sh"
install_missing "${packages[@]}"
build

if [ -z "${DISPLAY:-}${WAYLAND_DISPLAY:-}" ]; then
    echo "There is no display. On a desktop start this from a terminal window; over ssh use 'ssh -X';"
    echo "to try it without a screen: apt-get install xvfb xauth && xvfb-run ./run.sh"
    exit 1
fi
exec build/orvedo "$@"
