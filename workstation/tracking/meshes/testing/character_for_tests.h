#pragma once

#include <gtest/gtest.h>

#include <cstdlib>
#include <string>

#include "workstation/base/text.h"

// Has tests/write_character.py write its figure into the folder, with the bone names of the scheme
// 0, 1 or 2. Returns the path of the ".x" file.
inline std::string WriteCharacter(const std::string& folder, int scheme = 0) {
  const std::string command =
      Format("'%s' %d '%s'", KINETRA_CHARACTER_SCRIPT, scheme, folder.c_str());
  EXPECT_EQ(std::system(command.c_str()), 0) << "needs the package \"python3-numpy\"";
  return folder + "/Hero.x";
}

// The text of a file with one triangle in a frame, whose corners are at y = 0, 0 and 1.
inline std::string TriangleFile(bool with_normals = true) {
  return std::string("xof 0303txt 0032\nFrame Only {\nMesh { 3; 0.0;0.0;0.0;, 0.0;1.0;0.0;, ") +
         "1.0;0.0;0.0;; 1; 3;0,1,2;;\n" +
         (with_normals ? "MeshNormals { 1; 0.0;0.0;-1.0;; 1; 3;0,0,0;; }\n" : "") + "}\n}\n";
}
