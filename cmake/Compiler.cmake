# Flags, the compiler's cache and precompiled headers, all made so that a second work tree builds from the cache.

set(CMAKE_CXX_STANDARD 20)
set(CMAKE_CXX_STANDARD_REQUIRED ON)
set(CMAKE_CXX_EXTENSIONS OFF)
set(CMAKE_CXX_SCAN_FOR_MODULES OFF)
set(CMAKE_EXPORT_COMPILE_COMMANDS ON)
set(CMAKE_AUTOMOC ON)

set(CMAKE_CXX_FLAGS_RELEASE "")
if(BRINDLE_TESTS)
    set(CODE_FLAGS -O0 -gline-tables-only -fsanitize=address,undefined -fno-sanitize-recover=undefined
        -DQT_FORCE_ASSERTS -D_GLIBCXX_ASSERTIONS)
    add_link_options(-fsanitize=address,undefined)
else()
    set(CODE_FLAGS -O2 -DNDEBUG -ffunction-sections)
    add_link_options(-Wl,--gc-sections -Wl,--icf=safe -Wl,-z,pack-relative-relocs)
endif()
list(APPEND CODE_FLAGS -fPIC -pthread)
add_compile_options(${CODE_FLAGS} -Wall -Wextra -Werror -Wno-missing-field-initializers -Wno-deprecated-declarations)
add_link_options(-fuse-ld=lld-19 -Wl,--as-needed)

set(CMAKE_CXX_COMPILER_LAUNCHER env CCACHE_DIR=${BRINDLE_CACHE}/ccache CCACHE_MAXSIZE=10G CCACHE_DEPEND=1
    CCACHE_BASEDIR=${CMAKE_SOURCE_DIR} CCACHE_NOHASHDIR=1 CCACHE_PCH_EXTSUM=1
    CCACHE_SLOPPINESS=pch_defines,time_macros ccache)

# A precompiled header holds other people's headers only, so it is renewed when their packages or the flags change.
execute_process(COMMAND dpkg-query -W clang-19 libc6-dev linux-libc-dev libstdc++-*-dev qt6-base-dev qcoro-qt6-dev
    nlohmann-json3-dev libgtest-dev OUTPUT_VARIABLE HEADER_VERSIONS ERROR_QUIET)

# brindle_use_precompiled_header(TARGET core|widgets|tests)
function(brindle_use_precompiled_header TARGET KIND)
    set(HEADERS QtCore QCoroTask QCoroFuture nlohmann/json.hpp chrono functional memory optional span stop_token thread variant)
    if(NOT KIND STREQUAL core)
        list(APPEND HEADERS QtWidgets)
    endif()
    if(KIND STREQUAL tests)
        list(APPEND HEADERS QTest QSignalSpy gtest/gtest.h gmock/gmock.h)
    endif()
    string(SHA1 KEY "${HEADERS} ${CODE_FLAGS} ${HEADER_VERSIONS}")
    set(BASE ${BRINDLE_CACHE}/precompiled/${KIND}-${KEY})

    file(LOCK ${BASE}.lock GUARD FUNCTION)
    if(NOT EXISTS ${BASE}.pch.sum)
        message(STATUS "Precompiling the headers for ${KIND}")
        list(TRANSFORM HEADERS REPLACE ".+" "#include <\\0>\n")
        file(WRITE ${BASE}.h ${HEADERS})
        foreach(LIBRARY Qt6::Core Qt6::Gui Qt6::Widgets Qt6::Test QCoro6::Coro QCoro6::Core)
            get_target_property(FOLDERS ${LIBRARY} INTERFACE_INCLUDE_DIRECTORIES)
            list(FILTER FOLDERS INCLUDE REGEX "^/.*/include/.")
            list(TRANSFORM FOLDERS PREPEND -isystem)
            list(APPEND INCLUDES ${FOLDERS})
        endforeach()
        execute_process(COMMAND ${CMAKE_CXX_COMPILER} -std=c++20 ${CODE_FLAGS} ${INCLUDES} -DQT_NO_DEBUG -DQT_GUI_LIB
            -DQT_WIDGETS_LIB -DGTEST_HAS_PTHREAD=1 -fpch-instantiate-templates -Xclang -fno-pch-timestamp -x c++-header ${BASE}.h -o ${BASE}.pch
            COMMAND_ERROR_IS_FATAL ANY)
        file(WRITE ${BASE}.pch.sum ${KEY})
    endif()
    target_compile_options(${TARGET} PRIVATE -DQT_NO_DEBUG "SHELL:-Xclang -include-pch -Xclang ${BASE}.pch")
endfunction()
