# What find_package(kinetra) reads.
include(${CMAKE_CURRENT_LIST_DIR}/kinetra-targets.cmake)

# Only av-library/api/ks_property_set.h needs GStreamer, so other programs can do without.
find_package(PkgConfig QUIET)
if(PkgConfig_FOUND)
  pkg_check_modules(kinetra_gstreamer QUIET IMPORTED_TARGET gstreamer-1.0)
  if(kinetra_gstreamer_FOUND)
    target_link_libraries(kinetra::Mediaweave INTERFACE PkgConfig::kinetra_gstreamer)
  endif()
endif()
