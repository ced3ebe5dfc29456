# Compiler cache and linker. The cache works across checkouts: paths are hashed relative to the source.
find_program(CCACHE ccache)
if(CCACHE)
    set(CMAKE_CXX_COMPILER_LAUNCHER
        ${CMAKE_COMMAND} -E env CCACHE_BASEDIR=${CMAKE_SOURCE_DIR} CCACHE_NOHASHDIR=1 CCACHE_DEPEND=1
        "CCACHE_SLOPPINESS=time_macros,include_file_mtime,include_file_ctime" ${CCACHE})
endif()

find_program(MOLD mold)
if(MOLD AND NOT WIN32)
    add_link_options(-fuse-ld=mold)
endif()

# GCC 12 reports these three inside its own string class.
add_compile_options(-Wall -Wextra -Wpedantic -Wno-missing-field-initializers
    -Wno-stringop-overflow -Wno-restrict -Wno-array-bounds)
if(ORVEDO_WERROR)
    add_compile_options(-Werror)
endif()
