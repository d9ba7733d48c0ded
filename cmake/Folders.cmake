# brindle_folder(NAME [NO_WIDGETS] FLOORS folders... PUBLIC libraries... PRIVATE libraries...)
#
# Makes one library of all that lies in src/NAME. Its include path is a folder of its own that holds nothing but a
# link to src/NAME: so `#include "grid/…"` compiles only where grid is among the floors below.
function(brindle_folder NAME)
    cmake_parse_arguments(FOLDER NO_WIDGETS "" "FLOORS;PUBLIC;PRIVATE" ${ARGN})
    string(REPLACE / - TARGET ${NAME})
    list(TRANSFORM FOLDER_FLOORS REPLACE / -)
    set_property(GLOBAL APPEND PROPERTY BRINDLE_FOLDERS ${NAME})

    file(GLOB_RECURSE SOURCES CONFIGURE_DEPENDS src/${NAME}/*.cpp src/${NAME}/*.h)
    list(FILTER SOURCES EXCLUDE REGEX /main.cpp$)
    if(NOT SOURCES)
        add_library(${TARGET} INTERFACE)
        target_link_libraries(${TARGET} INTERFACE ${FOLDER_FLOORS} ${FOLDER_PUBLIC})
        return()
    endif()

    set(INCLUDE ${CMAKE_BINARY_DIR}/include/${TARGET})
    get_filename_component(PARENT ${INCLUDE}/${NAME} DIRECTORY)
    file(MAKE_DIRECTORY ${PARENT})
    file(CREATE_LINK ${CMAKE_SOURCE_DIR}/src/${NAME} ${INCLUDE}/${NAME} SYMBOLIC)

    add_library(${TARGET} STATIC ${SOURCES})
    set_target_properties(${TARGET} PROPERTIES AUTOGEN_ORIGIN_DEPENDS OFF OPTIMIZE_DEPENDENCIES ON)
    # By itself moc runs again only when a header that it knows has changed, and would miss a new one.
    if(NOT SOURCES STREQUAL "${BRINDLE_SOURCES_${TARGET}}")
        file(REMOVE ${CMAKE_BINARY_DIR}/${TARGET}_autogen/timestamp)
        set(BRINDLE_SOURCES_${TARGET} "${SOURCES}" CACHE INTERNAL "")
    endif()
    target_include_directories(${TARGET} PUBLIC ${INCLUDE})
    target_link_libraries(${TARGET} PUBLIC ${FOLDER_FLOORS} ${FOLDER_PUBLIC} PRIVATE ${FOLDER_PRIVATE})
    if(FOLDER_NO_WIDGETS)
        brindle_use_precompiled_header(${TARGET} core)
    else()
        brindle_use_precompiled_header(${TARGET} widgets)
    endif()
endfunction()

# brindle_program(NAME MAIN libraries...)
#
# One of the delivered programs; the target `programs` builds them all. Like a folder, it is empty until it has a source.
function(brindle_program NAME MAIN)
    file(GLOB SOURCE CONFIGURE_DEPENDS ${MAIN})
    if(NOT SOURCE)
        return()
    endif()
    add_executable(${NAME} ${SOURCE})
    target_link_libraries(${NAME} PRIVATE ${ARGN})
    target_compile_definitions(${NAME} PRIVATE BRINDLE_VERSION="${PROJECT_VERSION}")
    add_dependencies(programs ${NAME})
    set_property(GLOBAL APPEND PROPERTY BRINDLE_PROGRAMS ${NAME})
endfunction()
