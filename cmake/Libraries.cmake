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
pkg_check_modules(mongoc REQUIRED IMPORTED_TARGET libmongoc-1.0>=1.30)
pkg_check_modules(secret REQUIRED IMPORTED_TARGET libsecret-1)
pkg_check_modules(yaml REQUIRED IMPORTED_TARGET yaml-cpp)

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
