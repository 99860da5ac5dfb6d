# Puts the libraries and headers where find_package(dod_corvane_thread) and pkg-config find them.
include(CMakePackageConfigHelpers)
install(TARGETS dod_core dod_corvane_thread EXPORT dod_corvane_thread
  LIBRARY DESTINATION ${CMAKE_INSTALL_LIBDIR})
install(TARGETS dod_metis LIBRARY DESTINATION ${CMAKE_INSTALL_LIBDIR} NAMELINK_SKIP)
if(MPI_C_FOUND)
  install(TARGETS dod_mpi LIBRARY DESTINATION ${CMAKE_INSTALL_LIBDIR} NAMELINK_SKIP)
endif()
install(DIRECTORY include/dod DESTINATION ${CMAKE_INSTALL_INCLUDEDIR} PATTERN core EXCLUDE)

set(package_dir ${CMAKE_INSTALL_LIBDIR}/cmake/dod_corvane_thread)
install(EXPORT dod_corvane_thread FILE dod_corvane_threadConfig.cmake NAMESPACE dod::
  DESTINATION ${package_dir})
write_basic_package_version_file(dod_corvane_threadConfigVersion.cmake
  COMPATIBILITY SameMajorVersion)
install(FILES ${PROJECT_BINARY_DIR}/dod_corvane_threadConfigVersion.cmake
  DESTINATION ${package_dir})

# pkg-config's file finds the prefix from where it lies itself.
file(RELATIVE_PATH prefix_from_pc /${CMAKE_INSTALL_LIBDIR}/pkgconfig /)
configure_file(cmake/dod_corvane_thread.pc.in dod_corvane_thread.pc @ONLY)
install(FILES ${PROJECT_BINARY_DIR}/dod_corvane_thread.pc
  DESTINATION ${CMAKE_INSTALL_LIBDIR}/pkgconfig)
