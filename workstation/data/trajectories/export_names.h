#pragma once

#include <set>
#include <string>
#include <string_view>
#include <vector>

class C3DTrackStreamArray;

// Names in a file whose alphabet is smaller than ours, so that different ones can come out alike.
// All texts are Windows-1252.
class ExportNames {
 public:
  explicit ExportNames(size_t longest = std::string::npos) : longest_(longest) {}

  // Returns the name, cut to the longest; with a number behind it when another one came out alike.
  std::string Add(std::string name);

  // A sentence for the user when any name got a number, else empty.
  const std::string& GetRemark() const { return remark_; }

 private:
  size_t longest_;
  std::set<std::string> taken_;
  std::string remark_;
};

struct TrajectoryName {
  std::string model;  // another one for each model
  std::string full;   // the model's, "_" and the marker's
};

// What the current take's trajectories are called in a file.
std::vector<TrajectoryName> NameTrajectories(const C3DTrackStreamArray& takes,
                                             std::string (*encode)(std::string_view),
                                             ExportNames& models, ExportNames& trajectories);
