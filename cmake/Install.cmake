# `cmake --install` gives what an app needs that uses the shared library: that, its headers, and how CMake and
# pkg-config find them. The programs come too.
include(CMakePackageConfigHelpers)

install(TARGETS lumora EXPORT lumora LIBRARY DESTINATION ${CMAKE_INSTALL_LIBDIR} FILE_SET HEADERS)
install(TARGETS lumora_program lumora_app RUNTIME DESTINATION ${CMAKE_INSTALL_BINDIR})
install(FILES NOTICES.md DESTINATION ${CMAKE_INSTALL_DOCDIR})

set(package_folder ${CMAKE_INSTALL_LIBDIR}/cmake/lumora)
install(EXPORT lumora NAMESPACE lumora:: FILE lumoraConfig.cmake DESTINATION ${package_folder})
# Headers and library must come from one version.
write_basic_package_version_file(lumoraConfigVersion.cmake COMPATIBILITY ExactVersion)
install(FILES ${PROJECT_BINARY_DIR}/lumoraConfigVersion.cmake DESTINATION ${package_folder})

# The folder that the file lies in tells where the rest is, so the installation can be moved.
cmake_path(RELATIVE_PATH CMAKE_INSTALL_PREFIX BASE_DIRECTORY ${CMAKE_INSTALL_FULL_LIBDIR}/pkgconfig
  OUTPUT_VARIABLE prefix_from_package)
file(CONFIGURE OUTPUT lumora.pc @ONLY CONTENT [[
prefix=${pcfiledir}/@prefix_from_package@
libdir=${prefix}/@CMAKE_INSTALL_LIBDIR@
includedir=${prefix}/@CMAKE_INSTALL_INCLUDEDIR@

Name: lumora
Description: Opens, edits, draws, searches, signs, converts and shows PDF documents
Version: @PROJECT_VERSION@
Cflags: -std=c++20 -I${includedir}
Libs: -L${libdir} -llumora
]])
install(FILES ${PROJECT_BINARY_DIR}/lumora.pc DESTINATION ${CMAKE_INSTALL_LIBDIR}/pkgconfig)
