# cmake -D SOURCE=FILE -D FOLDERS=LIST -P write_resource_table.cmake: a source file that holds every
# file of the folders, in the table that workstation/base/resources.cpp searches.
cmake_minimum_required(VERSION 3.25)

set(index 0)
foreach(folder ${FOLDERS})
  file(GLOB_RECURSE names RELATIVE ${folder} ${folder}/*)
  foreach(name ${names})
    set(begin resource_${index})
    string(APPEND contents
      "asm(R\"(.pushsection .rodata\n${begin}: .incbin \"${folder}/${name}\"\n${begin}_end: .popsection)\");\n"
      "extern \"C\" [[gnu::visibility(\"hidden\")]] const char ${begin}[], ${begin}_end[];\n")
    string(APPEND rows "      {\"${name}\", {${begin}, ${begin}_end}},\n")
    # ccache doesn't look into what the assembler includes.
    file(SHA1 ${folder}/${name} checksum)
    string(APPEND contents "static_assert(true, \"${checksum}\");\n")
    math(EXPR index "${index} + 1")
  endforeach()
endforeach()
file(CONFIGURE OUTPUT ${SOURCE} @ONLY CONTENT [[
#include <vector>

#include "workstation/base/resources.h"

@contents@
std::span<const Resource> AllResources() {
  static const std::vector<Resource> resources = {
@rows@  };
  return resources;
}
]])
