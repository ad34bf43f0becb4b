# Compiler settings and the few functions that every folder's CMakeLists.txt uses.

option(KINETRA_WARNINGS_AS_ERRORS "Treat compiler warnings as errors" OFF)
option(KINETRA_UNITY "Compile the files of a folder together" ON)
set(KINETRA_SANITIZE "" CACHE STRING "Sanitizers to build with, for example address,undefined")

find_program(CCACHE_PROGRAM ccache)
if(CCACHE_PROGRAM AND NOT CMAKE_CXX_COMPILER_LAUNCHER)
  # Without a run of the preprocessor of its own; the sloppiness lets it work with precompiled headers.
  set(CMAKE_CXX_COMPILER_LAUNCHER env CCACHE_DEPEND=1 CCACHE_INODECACHE=1
      CCACHE_SLOPPINESS=pch_defines,time_macros
      ${CCACHE_PROGRAM})
  set(CMAKE_C_COMPILER_LAUNCHER ${CCACHE_PROGRAM})
endif()
find_program(MOLD_PROGRAM mold)
if(MOLD_PROGRAM)
  # With segments that share pages, mold 1.10 can put thread-local variables into the gap behind
  # the code, and then the program doesn't load.
  add_link_options(-fuse-ld=mold LINKER:-z,separate-loadable-segments)
endif()

# Contraction off: stored results must not depend on whether the machine has fused multiply-add.
add_compile_options(-Wall -Wextra -ffp-contract=off)
add_compile_options($<$<COMPILE_LANGUAGE:CXX>:-Wnon-virtual-dtor>)
# Programs and libraries are compiled alike, so that they can share precompiled headers. A library
# calls its own copy of a function, never the unoptimised one that a test brings along.
add_compile_options(-fPIC -fno-semantic-interposition)
string(APPEND CMAKE_SHARED_LINKER_FLAGS " -Wl,-Bsymbolic-functions")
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
include_directories(${CMAKE_SOURCE_DIR})

# Tests spend their time in the product; optimising them would only cost. Some need a library that
# wants -pthread, and the headers that they share must be compiled alike. GCC 14 takes a reference
# that a function returns for one to its argument.
set(KINETRA_TEST_OPTIONS -O0 -pthread -Wno-dangling-reference)

# Headers that are compiled once, for all targets that name them in target_precompile_headers().
function(kinetra_shared_headers name)
  cmake_parse_arguments(ARG "" "" "HEADERS;OPTIONS;LIBRARIES" ${ARGN})
  file(CONFIGURE OUTPUT ${CMAKE_BINARY_DIR}/empty.cpp CONTENT "")
  add_library(${name} OBJECT EXCLUDE_FROM_ALL ${CMAKE_BINARY_DIR}/empty.cpp)
  target_precompile_headers(${name} PRIVATE ${ARG_HEADERS})
  target_compile_options(${name} PRIVATE ${ARG_OPTIONS})
  target_link_libraries(${name} PRIVATE ${ARG_LIBRARIES})
endfunction()

set(KINETRA_STANDARD_HEADERS
    <algorithm> <array> <atomic> <chrono> <cmath> <condition_variable> <deque> <filesystem>
    <functional> <map> <memory> <mutex> <optional> <span> <string> <thread> <vector>)
kinetra_shared_headers(standard-headers HEADERS ${KINETRA_STANDARD_HEADERS})
kinetra_shared_headers(test-headers
  HEADERS ${KINETRA_STANDARD_HEADERS} <fstream> <random> <gtest/gtest.h> <gmock/gmock.h>
  OPTIONS ${KINETRA_TEST_OPTIONS}
  LIBRARIES GTest::gmock)

# The files of some folders and their wings. Those in a wing "windows" count only when it is named.
function(_kinetra_files result pattern)
  set(found)
  foreach(folder ${ARGN})
    file(GLOB_RECURSE files CONFIGURE_DEPENDS RELATIVE ${CMAKE_CURRENT_SOURCE_DIR} ${folder}/${pattern})
    if(NOT folder MATCHES "(^|/)windows$")
      list(FILTER files EXCLUDE REGEX "(^|/)windows/")
    endif()
    list(APPEND found ${files})
  endforeach()
  set(${result} ${found} PARENT_SCOPE)
endfunction()

# Sources by the project's naming habit: everything but tests, what only serves them, and a
# program's main.cpp.
function(kinetra_sources result)
  _kinetra_files(files *.cpp ${ARGN})
  list(FILTER files EXCLUDE REGEX "_test\\.cpp$|(^|/)testing/|(^|/)main\\.cpp$")
  set(${result} ${files} PARENT_SCOPE)
endfunction()

# Compiles these files of a target folder by folder, so that the templates which they share are
# instantiated once. Their file-local names must differ.
function(kinetra_unite target)
  foreach(file ${ARGN})
    get_filename_component(folder ${file} DIRECTORY)
    string(MAKE_C_IDENTIFIER "in/${folder}" group)
    set_source_files_properties(${file} PROPERTIES UNITY_GROUP ${group})
  endforeach()
  set_target_properties(${target} PROPERTIES UNITY_BUILD ${KINETRA_UNITY} UNITY_BUILD_MODE GROUP)
endfunction()

add_custom_target(concurrency-tests)

# One test program from the *_test.cpp files of some folders, which ctest runs under the label of its
# ROOM; the target ROOM-all-tests builds what "./test ROOM" runs.
# Files named *_concurrency_test.cpp go into a program of their own, labelled "concurrency", which
# is what the thread sanitizer runs. With WINDOWS the tests get a display and Qt's application.
# PROCESSORS is how many each test keeps busy, so that those that mustn't fall behind aren't held up.
function(kinetra_tests name)
  cmake_parse_arguments(ARG "WINDOWS" "ROOM;PROCESSORS" "FOLDERS;LIBRARIES" ${ARGN})
  if(NOT ARG_ROOM)
    get_filename_component(ARG_ROOM ${CMAKE_CURRENT_SOURCE_DIR} NAME)
  endif()
  if(NOT ARG_PROCESSORS)
    set(ARG_PROCESSORS 1)
  endif()
  if(NOT TARGET ${ARG_ROOM}-all-tests)
    add_custom_target(${ARG_ROOM}-all-tests)
  endif()
  _kinetra_files(tests *_test.cpp ${ARG_FOLDERS})
  set(concurrency ${tests})
  list(FILTER concurrency INCLUDE REGEX "_concurrency_test\\.cpp$")
  list(FILTER tests EXCLUDE REGEX "_concurrency_test\\.cpp$")
  if(tests)
    _kinetra_test_program(${name} unit ${tests})
  endif()
  if(concurrency)
    _kinetra_test_program(${name}-concurrency concurrency ${concurrency})
    add_dependencies(concurrency-tests ${name}-concurrency)
  endif()
endfunction()

function(_kinetra_test_program name kind)
  add_executable(${name} ${ARGN})
  add_dependencies(${ARG_ROOM}-all-tests ${name})
  kinetra_unite(${name} ${ARGN})
  target_compile_options(${name} PRIVATE ${KINETRA_TEST_OPTIONS})
  target_link_libraries(${name} PRIVATE ${ARG_LIBRARIES} GTest::gmock)
  set(runner ${CMAKE_SOURCE_DIR}/tools/build/in-test-folder ${CMAKE_CROSSCOMPILING_EMULATOR})
  if(ARG_WINDOWS)
    target_link_libraries(${name} PRIVATE window-tests-main)
    target_precompile_headers(${name} REUSE_FROM window-test-headers)
    list(APPEND runner ${CMAKE_SOURCE_DIR}/tools/build/on-test-display)
  else()
    target_link_libraries(${name} PRIVATE GTest::gtest_main)
    target_precompile_headers(${name} REUSE_FROM test-headers)
  endif()
  set_target_properties(${name} PROPERTIES CROSSCOMPILING_EMULATOR "${runner}")
  # Many calibrations in a row take too long under the sanitizers.
  set(filter *)
  if(KINETRA_SANITIZE)
    set(filter -*OverManySeeds*)
  endif()
  set(properties LABELS ${ARG_ROOM}:${kind} TIMEOUT 900 PROCESSORS ${ARG_PROCESSORS})
  if(kind STREQUAL "concurrency")  # what threads do first, they do once in a process
    gtest_discover_tests(${name} TEST_FILTER ${filter} DISCOVERY_MODE PRE_TEST DISCOVERY_TIMEOUT 60
      PROPERTIES ${properties})
    return()
  endif()
  # Most tests take less time than the start of their program, so they share eight of them.
  foreach(share RANGE 7)
    add_test(NAME ${name}-${share}
      COMMAND ${runner} $<TARGET_FILE:${name}> --gtest_filter=${filter})
    set_tests_properties(${name}-${share} PROPERTIES ${properties}
      ENVIRONMENT "GTEST_TOTAL_SHARDS=8;GTEST_SHARD_INDEX=${share}")
  endforeach()
endfunction()
