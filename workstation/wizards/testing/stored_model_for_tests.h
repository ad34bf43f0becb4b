#pragma once

#include <filesystem>
#include <map>
#include <sstream>
#include <string>

#include "workstation/base/math3d.h"
#include "workstation/data/testing/command_output_for_tests.h"

// What tests/file_reader.py finds in a model's file. It knows nothing but docs/file-formats.md.
struct StoredModel {
  struct Part {
    CVector3 offset;  // on the bone above
    CVector3 place;   // in the world
  };

  explicit StoredModel(const std::string& path) {
    const std::filesystem::path script =
        std::filesystem::path(__FILE__).parent_path() / "../../../tests/file_reader.py";
    std::istringstream lines(CommandOutput("python3 -B '" + script.string() + "' '" + path + "'"));
    lines >> face_kind;
    Part part;
    std::string name;
    while (lines >> part.offset.x >> part.offset.y >> part.offset.z >> part.place.x >>
           part.place.y >> part.place.z >> name) {
      parts[name] = part;
    }
  }

  int face_kind = -1;
  std::map<std::string, Part> parts;  // bones and markers by their names
};
