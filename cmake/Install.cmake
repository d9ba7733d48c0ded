# What `make install` copies; `make uninstall` names the same places. The programs lie in one folder with the shared
# libraries that we build ourselves, and look for them there.
set(PROGRAM_FOLDER lib/brindle)

get_property(PROGRAMS GLOBAL PROPERTY BRINDLE_PROGRAMS)
set_target_properties(${PROGRAMS} PROPERTIES INSTALL_RPATH $ORIGIN BUILD_WITH_INSTALL_RPATH ON)
install(TARGETS ${PROGRAMS} DESTINATION ${PROGRAM_FOLDER})

file(GLOB OWN_LIBRARIES ${BRINDLE_CACHE}/lib/*.so.*)
install(FILES ${OWN_LIBRARIES} DESTINATION ${PROGRAM_FOLDER})
# The same in the build folder. A search path that CMake rewrites when installing would include the current folder.
foreach(LIBRARY ${OWN_LIBRARIES})
    get_filename_component(NAME ${LIBRARY} NAME)
    file(CREATE_LINK ${LIBRARY} ${CMAKE_BINARY_DIR}/${NAME} SYMBOLIC)
endforeach()
install(FILES packaging/brindle.svg DESTINATION share/icons/hicolor/scalable/apps)

# The prefix is known only when installing.
string(CONFIGURE [[
    set(ROOT "$ENV{DESTDIR}${CMAKE_INSTALL_PREFIX}")
    file(GLOB LIBRARIES "${ROOT}/@PROGRAM_FOLDER@/*.so.*.*")
    foreach(LIBRARY ${LIBRARIES})
        file(RPATH_SET FILE "${LIBRARY}" NEW_RPATH "$ORIGIN")
    endforeach()
    file(MAKE_DIRECTORY "${ROOT}/bin")
    file(CREATE_LINK ../@PROGRAM_FOLDER@/Brindle "${ROOT}/bin/Brindle" SYMBOLIC)
    configure_file("@CMAKE_SOURCE_DIR@/packaging/brindle.desktop.in" "${ROOT}/share/applications/brindle.desktop"
        NO_SOURCE_PERMISSIONS)
]] FINISH @ONLY)
install(CODE "${FINISH}")
