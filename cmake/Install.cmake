# Installs the library, its headers, a file for pkg-config, and the licences of
# third-party software in the library.
file(STRINGS lib/Support/Version.h KCLC_VERSION REGEX CompilerVersion)
string(REGEX REPLACE ".*\"(.*)\".*" "\\1" KCLC_VERSION "${KCLC_VERSION}")
configure_file(cmake/kclc.pc.in kclc.pc @ONLY)
install(TARGETS kclc LIBRARY DESTINATION lib)
install(DIRECTORY include/kclc DESTINATION include)
install(FILES ${PROJECT_BINARY_DIR}/kclc.pc DESTINATION lib/pkgconfig)
install(FILES THIRD-PARTY.md DESTINATION share/doc/kclc)
