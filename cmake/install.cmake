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

# The libraries, with the headers that are meant for outside programs or included by those. Such a
# program calls find_package(kinetra) and links kinetra::Vistrel, for example. It needs no other package,
# so the libraries mark those of their public ones as BUILD_INTERFACE.
function(_kinetra_install_library library)
  file(GLOB headers CONFIGURE_DEPENDS ${ARGN})
  list(FILTER headers EXCLUDE REGEX /testing/)
  target_sources(${library} INTERFACE FILE_SET HEADERS BASE_DIRS ${CMAKE_SOURCE_DIR} FILES ${headers})
  target_compile_features(${library} INTERFACE cxx_std_20)
  set_target_properties(${library} PROPERTIES INSTALL_RPATH $ORIGIN)
  install(TARGETS ${library} EXPORT kinetra DESTINATION lib FILE_SET HEADERS DESTINATION include/kinetra)
endfunction()
set(devices camera-library/devices)
_kinetra_install_library(Vistrel camera-library/core/*/*.h
  ${devices}/blocking_mask.h ${devices}/camera.h ${devices}/camera_list.h ${devices}/camera_listener.h
  ${devices}/camera_manager.h ${devices}/data_storage.h ${devices}/device_images.h ${devices}/input.h
  ${devices}/startup_settings.h ${devices}/sync_settings.h ${devices}/usb/usb_ids.h)
_kinetra_install_library(Mediaweave av-library/av_device.h av-library/api/*.h)
set(engine workstation/calibration-engine)
set(server workstation/streaming/server)
_kinetra_install_library(workstation-core
  ${engine}/calibration.h ${engine}/run/calibration_records.h ${engine}/run/engine_output.h
  ${engine}/files/block_cipher.h ${engine}/files/result_block.h ${engine}/files/result_cipher.h
  ${server}/records.h ${server}/skyvel_helper.h ${server}/skyvel_server.h ${server}/socket_errors.h)
install(EXPORT kinetra NAMESPACE kinetra:: FILE kinetra-config.cmake DESTINATION lib/cmake/kinetra)
