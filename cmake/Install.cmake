# The library, its headers, the pages that those point to, and what find_package(Tavrik) reads.
include(GNUInstallDirs)
include(CMakePackageConfigHelpers)

set(package ${CMAKE_INSTALL_LIBDIR}/cmake/Tavrik)
set(version ${PROJECT_BINARY_DIR}/TavrikConfigVersion.cmake)
write_basic_package_version_file(${version} COMPATIBILITY SameMajorVersion)

install(TARGETS tavrik EXPORT Tavrik)
install(DIRECTORY src/public/tavrik DESTINATION ${CMAKE_INSTALL_INCLUDEDIR})
install(DIRECTORY docs DESTINATION ${CMAKE_INSTALL_DOCDIR})
install(EXPORT Tavrik NAMESPACE Tavrik:: FILE TavrikConfig.cmake DESTINATION ${package})
install(FILES ${version} DESTINATION ${package})
