# kinetra_embed_resources(RESULT FOLDER): a source file that holds every file of the folder, in the
# table that workstation/base/resources.cpp searches.
function(kinetra_embed_resources result folder)
  file(GLOB_RECURSE names CONFIGURE_DEPENDS RELATIVE ${folder} ${folder}/*)
  set(index 0)
  foreach(name ${names})
    set(begin resource_${index})
    string(APPEND contents
      "asm(R\"(.pushsection .rodata\n${begin}: .incbin \"${folder}/${name}\"\n${begin}_end: .popsection)\");\n"
      "extern \"C\" [[gnu::visibility(\"hidden\")]] const char ${begin}[], ${begin}_end[];\n")
    string(APPEND rows "      {\"${name}\", {${begin}, ${begin}_end}},\n")
    # ccache doesn't look into what the assembler includes.
    file(SHA1 ${folder}/${name} checksum)
    string(APPEND contents "static_assert(true, \"${checksum}\");\n")
    set_property(DIRECTORY APPEND PROPERTY CMAKE_CONFIGURE_DEPENDS ${folder}/${name})
    math(EXPR index "${index} + 1")
  endforeach()
  set(source ${CMAKE_CURRENT_BINARY_DIR}/embedded_resources.cpp)
  file(CONFIGURE OUTPUT ${source} @ONLY CONTENT [[
#include <vector>

#include "workstation/base/resources.h"

@contents@
std::span<const Resource> AllResources() {
  static const std::vector<Resource> resources = {
@rows@  };
  return resources;
}
]])
  set(${result} ${source} PARENT_SCOPE)
endfunction()
