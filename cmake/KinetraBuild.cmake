# Compiler settings and the few functions that every folder's CMakeLists.txt uses.

option(KINETRA_WARNINGS_AS_ERRORS "Treat compiler warnings as errors" OFF)
set(KINETRA_SANITIZE "" CACHE STRING "Sanitizers to build with, for example address,undefined")

find_program(CCACHE_PROGRAM ccache)
if(CCACHE_PROGRAM AND NOT CMAKE_CXX_COMPILER_LAUNCHER)
  # The sloppiness lets ccache work together with precompiled headers.
  set(CMAKE_CXX_COMPILER_LAUNCHER ${CMAKE_COMMAND} -E env
      CCACHE_SLOPPINESS=pch_defines,time_macros,include_file_mtime,include_file_ctime
      ${CCACHE_PROGRAM})
  set(CMAKE_C_COMPILER_LAUNCHER ${CCACHE_PROGRAM})
endif()

# Contraction off: stored results must not depend on whether the machine has fused multiply-add.
add_compile_options(-Wall -Wextra -ffp-contract=off)
add_compile_options($<$<COMPILE_LANGUAGE:CXX>:-Wnon-virtual-dtor>)
if(KINETRA_WARNINGS_AS_ERRORS)
  add_compile_options(-Werror)
endif()
if(KINETRA_SANITIZE)
  add_compile_options(-fsanitize=${KINETRA_SANITIZE} -fno-omit-frame-pointer)
  add_link_options(-fsanitize=${KINETRA_SANITIZE})
  if(KINETRA_SANITIZE MATCHES undefined)
    add_compile_options(-fno-sanitize-recover=undefined)
  endif()
endif()

find_package(Threads REQUIRED)
find_package(GTest REQUIRED)
include(GoogleTest)

# Sources of a folder and its wings by the project's naming habit: everything but tests, what only
# serves them, and benchmarks.
function(kinetra_sources result)
  set(found)
  foreach(folder ${ARGN})
    file(GLOB_RECURSE files CONFIGURE_DEPENDS ${folder}/*.cpp ${folder}/*.c)
    list(FILTER files EXCLUDE REGEX "_(test|benchmark)\\.cpp$|/testing/[^/]*$")
    list(APPEND found ${files})
  endforeach()
  set(${result} ${found} PARENT_SCOPE)
endfunction()

add_custom_target(concurrency-tests)

# One test program from the *_test.cpp files of some folders, every test listed in ctest.
# Files named *_concurrency_test.cpp go into a program of their own, labelled "concurrency", which
# is what the thread sanitizer runs.
function(kinetra_tests name)
  cmake_parse_arguments(ARG "" "" "FOLDERS;LIBRARIES" ${ARGN})
  set(tests)
  foreach(folder ${ARG_FOLDERS})
    file(GLOB_RECURSE files CONFIGURE_DEPENDS ${folder}/*_test.cpp)
    list(APPEND tests ${files})
  endforeach()
  set(concurrency ${tests})
  list(FILTER concurrency INCLUDE REGEX "_concurrency_test\\.cpp$")
  list(FILTER tests EXCLUDE REGEX "_concurrency_test\\.cpp$")
  if(tests)
    _kinetra_test_program(${name} "unit" "${tests}" "${ARG_LIBRARIES}")
  endif()
  if(concurrency)
    _kinetra_test_program(${name}-concurrency "concurrency" "${concurrency}" "${ARG_LIBRARIES}")
    add_dependencies(concurrency-tests ${name}-concurrency)
  endif()
endfunction()

function(_kinetra_test_program name label sources libraries)
  add_executable(${name} ${sources})
  target_link_libraries(${name} PRIVATE ${libraries} GTest::gmock GTest::gtest_main)
  target_precompile_headers(${name} PRIVATE <gtest/gtest.h> <gmock/gmock.h>)
  # Disabled tests are long runs to be started by hand.
  gtest_discover_tests(${name} TEST_FILTER -*.DISABLED_* PROPERTIES LABELS ${label} TIMEOUT 120 DISCOVERY_TIMEOUT 60)
endfunction()
