# What the scripts of tools/artwork need: KINETRA_RUN_ARTWORK runs one, and what they make depends on
# KINETRA_ARTWORK_SCRIPTS.
include_guard(GLOBAL)

# The first Python on the path needn't be the one for which the distribution installs modules.
function(_kinetra_has_artwork_modules result python)
  execute_process(COMMAND ${python} -c "import numpy, PIL" RESULT_VARIABLE failed ERROR_QUIET)
  if(failed)
    set(${result} FALSE PARENT_SCOPE)
  endif()
endfunction()
find_program(KINETRA_ARTWORK_PYTHON python3 VALIDATOR _kinetra_has_artwork_modules REQUIRED
  DOC "A Python with NumPy and Pillow")

file(GLOB scripts CONFIGURE_DEPENDS ${CMAKE_SOURCE_DIR}/tools/artwork/*.py)
set(KINETRA_ARTWORK_SCRIPTS ${scripts} CACHE INTERNAL "")
# Their matrices are too small for threads, which would only take processors from the compiler.
set(KINETRA_RUN_ARTWORK env OPENBLAS_NUM_THREADS=1 ${KINETRA_ARTWORK_PYTHON} -B CACHE INTERNAL "")
