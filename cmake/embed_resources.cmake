include(artwork)

# kinetra_embed_resources(RESULT FOLDER): a source file that holds, for FindResource, every file of the
# folder and those that tools/artwork makes.
function(kinetra_embed_resources result folder)
  set(made ${CMAKE_CURRENT_BINARY_DIR}/made-resources)
  add_custom_command(OUTPUT ${made}.stamp
    COMMAND ${CMAKE_COMMAND} -E rm -rf ${made}
    COMMAND ${KINETRA_RUN_ARTWORK} ${CMAKE_SOURCE_DIR}/tools/artwork/make_resources.py ${made}
    COMMAND ${CMAKE_COMMAND} -E touch ${made}.stamp
    DEPENDS ${KINETRA_ARTWORK_SCRIPTS}
    COMMENT "Making meshes, logos and pictures"
    VERBATIM)

  file(GLOB_RECURSE files CONFIGURE_DEPENDS ${folder}/*)
  # The list changes also when a file has gone.
  file(CONFIGURE OUTPUT ${CMAKE_CURRENT_BINARY_DIR}/resources.list CONTENT "${files}")
  set(script ${CMAKE_SOURCE_DIR}/cmake/write_resource_table.cmake)
  set(source ${CMAKE_CURRENT_BINARY_DIR}/resource_table.cpp)
  add_custom_command(OUTPUT ${source}
    COMMAND ${CMAKE_COMMAND} -D SOURCE=${source} -D "FOLDERS=${folder};${made}" -P ${script}
    DEPENDS ${script} ${files} ${CMAKE_CURRENT_BINARY_DIR}/resources.list ${made}.stamp
    VERBATIM)
  set(${result} ${source} PARENT_SCOPE)
endfunction()
