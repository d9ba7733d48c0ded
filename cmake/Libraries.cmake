# Other people's libraries; dependencies/ says where each comes from.

list(PREPEND CMAKE_PREFIX_PATH ${BRINDLE_CACHE})
set(NPM_PACKAGES ${BRINDLE_CACHE}/npm/node_modules)

find_package(Qt6 6.4 REQUIRED COMPONENTS Core Gui Widgets Network Svg DBus Test WebEngineCore)
find_package(QCoro6 REQUIRED COMPONENTS Core)
find_package(nlohmann_json REQUIRED)
find_package(ICU REQUIRED COMPONENTS i18n uc)
find_package(OpenSSL REQUIRED)
find_package(ZLIB REQUIRED)
find_package(GTest CONFIG QUIET)

find_package(PkgConfig REQUIRED)
pkg_check_modules(pq REQUIRED IMPORTED_TARGET libpq)
pkg_check_modules(mariadb REQUIRED IMPORTED_TARGET libmariadb)
execute_process(COMMAND mariadb_config --plugindir OUTPUT_VARIABLE MARIADB_PLUGINS OUTPUT_STRIP_TRAILING_WHITESPACE
    COMMAND_ERROR_IS_FATAL ANY)
pkg_check_modules(mongoc REQUIRED IMPORTED_TARGET libmongoc-1.0>=1.30)
pkg_check_modules(secret REQUIRED IMPORTED_TARGET libsecret-1)
pkg_check_modules(yaml REQUIRED IMPORTED_TARGET yaml-cpp)

# brindle_load_at_first_use(NAME...)
#
# Makes a target NAME that stands in for the C library of that name: the first call of one of its functions loads it.
function(brindle_load_at_first_use)
    foreach(NAME ${ARGN})
        find_library(LIBRARY_${NAME} ${NAME} REQUIRED)
        add_custom_command(OUTPUT ${NAME}-stubs.o DEPENDS cmake/write-stubs ${LIBRARY_${NAME}} VERBATIM
            COMMAND ${CMAKE_SOURCE_DIR}/cmake/write-stubs ${LIBRARY_${NAME}} > ${NAME}-stubs.ll
            COMMAND ${CMAKE_CXX_COMPILER} -O1 -fPIC -ffunction-sections -fdata-sections -Wno-override-module
                -c ${NAME}-stubs.ll -o ${NAME}-stubs.o)
        add_library(${NAME} STATIC ${NAME}-stubs.o)
        set_target_properties(${NAME} PROPERTIES LINKER_LANGUAGE CXX AUTOMOC OFF OUTPUT_NAME ${NAME}-stubs)
    endforeach()
endfunction()

# Not libcrypto and ICU: the local store and Qt need them from the start.
brindle_load_at_first_use(pq mariadb ssl mongoc-1.0 bson-1.0 cmark-gfm cmark-gfm-extensions pam secret-1 gio-2.0 gobject-2.0)
set_property(TARGET PkgConfig::pq PROPERTY INTERFACE_LINK_LIBRARIES pq)
set_property(TARGET PkgConfig::mariadb PROPERTY INTERFACE_LINK_LIBRARIES mariadb)
set_property(TARGET PkgConfig::mongoc PROPERTY INTERFACE_LINK_LIBRARIES mongoc-1.0 bson-1.0)
set_property(TARGET PkgConfig::secret PROPERTY INTERFACE_LINK_LIBRARIES secret-1 gio-2.0 gobject-2.0 glib-2.0)
# Linked into the programs: what is written in C++ cannot be loaded at first use.
set_property(TARGET PkgConfig::yaml PROPERTY INTERFACE_LINK_LIBRARIES -l:libyaml-cpp.a)
# Where tests and benchmarks find those that we build ourselves.
set(CMAKE_BUILD_RPATH ${BRINDLE_CACHE}/lib)

add_library(sqlcipher INTERFACE)
target_include_directories(sqlcipher SYSTEM INTERFACE ${BRINDLE_CACHE}/include)
target_compile_definitions(sqlcipher INTERFACE SQLITE_HAS_CODEC)
target_link_libraries(sqlcipher INTERFACE ${BRINDLE_CACHE}/lib/libsqlcipher.a OpenSSL::Crypto)

find_library(SSH2_LIBRARY ssh2 REQUIRED)
add_library(ssh2 INTERFACE)
target_include_directories(ssh2 SYSTEM INTERFACE ${BRINDLE_CACHE}/include)
target_link_libraries(ssh2 INTERFACE ${SSH2_LIBRARY} OpenSSL::Crypto ZLIB::ZLIB)

add_library(vterm INTERFACE)
target_include_directories(vterm SYSTEM INTERFACE ${BRINDLE_CACHE}/include)
target_link_libraries(vterm INTERFACE ${BRINDLE_CACHE}/lib/libvterm$<$<BOOL:${BRINDLE_TESTS}>:-checked>.a)
