# src/ui/symbols.txt says which drawing stands behind which name. A missing drawing stops the build.
set(SYMBOL_FOLDER ${CMAKE_BINARY_DIR}/symbols)
set_property(DIRECTORY APPEND PROPERTY CMAKE_CONFIGURE_DEPENDS src/ui/symbols.txt)

macro(add_symbol NAME DRAWING)
    configure_file(${NPM_PACKAGES}/${DRAWING}.svg ${SYMBOL_FOLDER}/${NAME}.svg COPYONLY)
    list(APPEND SYMBOL_FILES ${SYMBOL_FOLDER}/${NAME}.svg)
endmacro()

file(STRINGS src/ui/symbols.txt SYMBOLS REGEX "^[^#]")
foreach(LINE ${SYMBOLS})
    string(REPLACE " " ";" WORDS ${LINE})
    list(POP_FRONT WORDS NAME DRAWING KIND)
    if(KIND)
        string(APPEND NAME .${KIND})
    endif()
    add_symbol(${NAME} lucide-static/icons/${DRAWING})
endforeach()
foreach(LOGO postgresql mysql sqlite mongodb)
    add_symbol(DatabaseIcons/${LOGO} simple-icons/icons/${LOGO})
endforeach()

list(REMOVE_DUPLICATES SYMBOL_FILES)
qt_add_resources(ui symbols PREFIX /symbols BASE ${SYMBOL_FOLDER} FILES ${SYMBOL_FILES})
