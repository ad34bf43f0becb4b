#pragma once

#include <map>
#include <sstream>
#include <string>

#include "workstation/base/math3d.h"
#include "workstation/data/testing/scripts_for_tests.h"

// What tests/file_reader.py finds in a model's file. It knows nothing but docs/file-formats.md.
struct StoredModel {
  struct Part {
    CVector3 offset;  // on the bone above
    CVector3 place;   // in the world
  };

  explicit StoredModel(const std::string& path) {
    std::istringstream lines(AskReaderOfThePage("'" + path + "'"));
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
