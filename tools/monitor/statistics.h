#pragma once

#include <map>
#include <string>

namespace Vistrel {
class FrameGroup;
}

// One frame group as a line of JSON (json_line.h), without the line's end.
std::string GroupAsJson(Vistrel::FrameGroup& group);

// Sums the groups of one period for display.
class Statistics {
 public:
  void Add(Vistrel::FrameGroup& group);
  int GroupCount() const { return groups_; }
  // A few lines that show the period of the given length, which then begins anew.
  std::string Report(double seconds);

 private:
  struct CameraFigures {
    int frames = 0;
    int objects = 0;
  };
  int groups_ = 0;
  int complete_mode_groups_ = 0;  // grouped by frame ID
  double largest_spread_ = 0;     // seconds
  std::map<std::string, CameraFigures> cameras_;
};
