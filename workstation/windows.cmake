# The program with its windows. Each folder is a static library that knows those before it.
set(window_folders ui gfx cameras/windows reconstruction/windows tracking/windows
    calibration-modules/windows reference-video/windows streaming/windows view3d shell wizards editing program)

find_package(Qt6 6.4 REQUIRED COMPONENTS Widgets OpenGL Svg Network Test GLOBAL)
# Without the macros "signals", "slots" and "emit", which are ordinary names in the core.
target_compile_definitions(Qt6::Core INTERFACE QT_NO_KEYWORDS)
set(qt Qt6::Widgets Qt6::OpenGL Qt6::Svg Qt6::Network)
set(qt_headers <QAction> <QApplication> <QBoxLayout> <QLabel> <QPainter> <QPointer> <QTimer> <QWidget>)
kinetra_shared_headers(window-headers
  HEADERS ${KINETRA_STANDARD_HEADERS} ${qt_headers}
  LIBRARIES ${qt})
kinetra_shared_headers(window-test-headers
  HEADERS ${KINETRA_STANDARD_HEADERS} ${qt_headers} <QTest> <gtest/gtest.h> <gmock/gmock.h>
  OPTIONS ${KINETRA_TEST_OPTIONS}
  LIBRARIES ${qt} Qt6::Test GTest::gmock)

set(below workstation-core ${qt})
foreach(folder ${window_folders})
  kinetra_sources(sources ${folder})
  if(NOT sources)
    continue()
  endif()
  string(REPLACE /windows "" room ${folder})
  set(library workstation-${room}-windows)
  add_library(${library} STATIC ${sources})
  target_link_libraries(${library} PUBLIC ${below})
  target_precompile_headers(${library} REUSE_FROM window-headers)
  kinetra_unite(${library} ${sources})
  set_target_properties(${library} PROPERTIES AUTOMOC ON)
  kinetra_tests(workstation-${room}-window-tests WINDOWS ROOM ${room} FOLDERS ${folder} LIBRARIES ${library})
  set(below ${library})
endforeach()

target_link_libraries(workstation-gfx-windows PRIVATE PkgConfig::AVCODEC)  # codecs of textures
find_package(X11 REQUIRED)
target_link_libraries(workstation-shell-windows PRIVATE X11::X11)

# The icons are part of the program: our own, and the family that the distribution installs.
find_path(BOOTSTRAP_ICONS folder2-open.svg PATH_SUFFIXES share/bootstrap-icons/svg REQUIRED)
file(GLOB bootstrap_icons ${BOOTSTRAP_ICONS}/*.svg)
file(GLOB own_icons CONFIGURE_DEPENDS ui/icons/*.svg)
foreach(family own bootstrap)
  set(entries)
  foreach(icon ${${family}_icons})
    get_filename_component(name ${icon} NAME)
    string(APPEND entries "<file alias=\"${name}\">${icon}</file>\n")
  endforeach()
  set(list ${CMAKE_CURRENT_BINARY_DIR}/${family}_icons.qrc)
  file(CONFIGURE OUTPUT ${list} CONTENT "<RCC><qresource prefix=\"icons/${family}\">\n${entries}</qresource></RCC>\n")
  add_custom_command(OUTPUT ${family}_icons.cpp
    COMMAND Qt6::rcc --name ${family}_icons --output ${family}_icons.cpp ${list}
    DEPENDS ${list} ${${family}_icons})
  target_sources(workstation-ui-windows PRIVATE ${CMAKE_CURRENT_BINARY_DIR}/${family}_icons.cpp)
  set_source_files_properties(${CMAKE_CURRENT_BINARY_DIR}/${family}_icons.cpp
    PROPERTIES SKIP_AUTOMOC ON SKIP_PRECOMPILE_HEADERS ON)
endforeach()

add_library(window-tests-main OBJECT ui/testing/main.cpp)
target_compile_options(window-tests-main PRIVATE ${KINETRA_TEST_OPTIONS})
target_link_libraries(window-tests-main PUBLIC workstation-core ${qt} Qt6::Test GTest::gmock)
target_precompile_headers(window-tests-main REUSE_FROM window-test-headers)

add_executable(kinetra program/main.cpp)
target_link_libraries(kinetra PRIVATE workstation-program-windows)
target_precompile_headers(kinetra REUSE_FROM window-headers)
