#!/usr/bin/env bash
# Outside `platform/` the standard library must not judge paths: on Windows it takes `\\server\share` for a
# folder of the local drive. It also gives up at once when a virus scanner reads what is to be renamed, and
# takes for a copy what a full disk has cut short. Nor does anybody there ask which system it is on.
cd "$(dirname "$0")/../../../src" || exit 1
! grep -rnE '\.is_absolute\(\)|(filesystem|\bfs)::(absolute|canonical|weakly_canonical|relative|rename|copy|copy_file)\(|ifn?def _WIN32|include <unistd' \
    --include=*.cpp --include=*.h . | grep -v '^\./platform/'
