/*
 * Gives a test a scratch directory on the real file system, and helpers that read and write whole
 * files byte for byte.
 */
#pragma once

#include <stdlib.h>

#include <filesystem>
#include <fstream>
#include <iterator>
#include <stdexcept>
#include <string>

// A folder of its own for a test, gone with all its contents at the end.
class TestFolder {
 public:
  TestFolder() {
    std::string path = (std::filesystem::temp_directory_path() / "kinetra-test-XXXXXX").string();
    // mkdtemp replaces the X's in place, so it needs a buffer that it may write to.
    if (!mkdtemp(path.data())) throw std::runtime_error("no folder for the test");
    path_ = path;
  }
  ~TestFolder() {
    // With an error code remove_all reports a failure here instead of throwing out of the
    // destructor.
    std::error_code error;
    std::filesystem::remove_all(path_, error);
  }
  TestFolder(const TestFolder&) = delete;
  TestFolder& operator=(const TestFolder&) = delete;

  const std::string& path() const { return path_; }
  std::string operator/(const std::string& name) const { return path_ + "/" + name; }

  // Counts direct entries, folders among them, but not what lies deeper.
  size_t CountFiles() const {
    return static_cast<size_t>(std::distance(std::filesystem::directory_iterator(path_), {}));
  }

 private:
  std::string path_;
};

inline std::string ContentOf(const std::string& path) {
  std::ifstream file(path, std::ios::binary);
  return {std::istreambuf_iterator<char>(file), {}};
}

inline void WriteContent(const std::string& path, const std::string& content) {
  std::ofstream(path, std::ios::binary) << content;
}
