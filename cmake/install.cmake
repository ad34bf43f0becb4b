# What "cmake --install" installs.

# The program lies in a folder of its own, with the help pages beside it.
set(folder lib/kinetra)
install(TARGETS kinetra mesh-reader DESTINATION ${folder})
set_target_properties(kinetra mesh-reader PROPERTIES INSTALL_RPATH $ORIGIN/..)
install(DIRECTORY ${CMAKE_RUNTIME_OUTPUT_DIRECTORY}/Help DESTINATION ${folder})
set(link ${CMAKE_BINARY_DIR}/installed/kinetra)
file(MAKE_DIRECTORY ${CMAKE_BINARY_DIR}/installed)
file(CREATE_LINK ../${folder}/kinetra ${link} SYMBOLIC)
install(FILES ${link} DESTINATION bin)

install(FILES workstation/program/kinetra.desktop DESTINATION share/applications)
install(FILES workstation/ui/icons/program.svg DESTINATION share/icons/hicolor/scalable/apps RENAME kinetra.svg)
install(FILES ${CMAKE_BINARY_DIR}/70-kinetra.rules DESTINATION lib/udev/rules.d)

# The libraries, with the headers that outside programs may include, and those that these include. Such a
# program calls find_package(kinetra) and links kinetra::Vistrel, for example. It needs no other package,
# so the libraries mark those of their public ones as BUILD_INTERFACE; cmake/kinetra-config.cmake adds the one that
# only some programs need.
function(_kinetra_install_library library)
  file(GLOB_RECURSE waiting CONFIGURE_DEPENDS ${ARGN})
  list(FILTER waiting EXCLUDE REGEX /testing/)
  set(headers)
  while(waiting)
    list(POP_FRONT waiting header)
    list(APPEND headers ${header})
    file(STRINGS ${header} included REGEX "^#include \"")
    list(TRANSFORM included REPLACE "^#include \"(.*)\".*" "${CMAKE_SOURCE_DIR}/\\1")
    list(APPEND waiting ${included})
    list(REMOVE_DUPLICATES waiting)
    list(REMOVE_ITEM waiting ${headers})
  endwhile()
  target_sources(${library} INTERFACE FILE_SET HEADERS BASE_DIRS ${CMAKE_SOURCE_DIR} FILES ${headers})
  target_compile_features(${library} INTERFACE cxx_std_20)
  set_target_properties(${library} PROPERTIES INSTALL_RPATH $ORIGIN)
  install(TARGETS ${library} EXPORT kinetra DESTINATION lib FILE_SET HEADERS DESTINATION include/kinetra)
endfunction()
_kinetra_install_library(Vistrel camera-library/*.h)
_kinetra_install_library(Mediaweave av-library/av_device.h av-library/api/*.h)
_kinetra_install_library(workstation-core
  workstation/calibration-engine/calibration.h workstation/calibration-engine/files/calibration_file.h
  workstation/calibration-engine/files/calibration_profile.h workstation/calibration-engine/files/result_cipher.h
  workstation/streaming/server/skyvel_*.h workstation/streaming/server/socket_errors.h)
install(EXPORT kinetra NAMESPACE kinetra:: FILE kinetra-targets.cmake DESTINATION lib/cmake/kinetra)
include(CMakePackageConfigHelpers)
set(version ${CMAKE_BINARY_DIR}/installed/kinetra-config-version.cmake)
write_basic_package_version_file(${version} COMPATIBILITY SameMajorVersion)
install(FILES cmake/kinetra-config.cmake ${version} DESTINATION lib/cmake/kinetra)
