#pragma once

#include <filesystem>
#include <string>

#include "workstation/base/testing/test_folder.h"
#include "workstation/data/testing/command_output_for_tests.h"

// Has tests/fbx_reader.py read the file, and returns what Python statements print that know it as
// `fbx`. Throws when the reader refuses the file.
inline std::string AskFbxReader(const std::string& path, const std::string& statements) {
  const auto tests = std::filesystem::path(__FILE__).parent_path() / "../../../tests";
  const TestFolder folder;
  WriteContent(folder / "ask.py",
               "import sys\nfrom fbx_reader import *\nfbx = Fbx.read(sys.argv[1])\n" + statements);
  return CommandOutput("PYTHONUTF8=1 PYTHONPATH='" + tests.string() + "' python3 -B '" +
                       (folder / "ask.py") + "' '" + path + "' 2>&1");
}
