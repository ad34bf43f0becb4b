#pragma once

#include <string>

// Which files something went wrong with, one in each line. However many there are, a message with
// them fits on the screen.
class FileList {
 public:
  void Add(const std::string& line) {
    if (++count_ <= kMostLines) lines_ += "\n" + line;
  }
  bool IsEmpty() const { return count_ == 0; }
  // Each line begins with a line break.
  std::string GetLines() const {
    const int more = count_ - kMostLines;
    return more <= 0 ? lines_ : lines_ + "\nand " + std::to_string(more) + " more";
  }

 private:
  static constexpr int kMostLines = 8;

  std::string lines_;
  int count_ = 0;
};
