/*
 * Gives trajectories distinct names in a file: NameTrajectories encodes a model's name once for
 * its run of tracks and puts it before each marker's, and ExportNames::Add cuts names and numbers
 * repeats.
 */
#include "workstation/data/trajectories/export_names.h"

#include <algorithm>

#include "workstation/base/text.h"
#include "workstation/data/trajectories/track_stream_array.h"

std::string ExportNames::Add(std::string name) {
  if (name.size() > longest_) name.resize(longest_);
  std::string result = name;
  for (int number = 2; !taken_.insert(result).second; ++number) {
    const std::string end = Format("_%d", number);
    // The base gives way to the number: with a longest of 5, a second "Helga" becomes "Hel_2".
    result = name.substr(0, longest_ - std::min(longest_, end.size())) + end;
  }
  if (result != name && remark_.empty()) {
    remark_ = "Names that came out alike in the file got numbers, as in \"" +
              Windows1252ToUtf8(result) + "\".";
  }
  return result;
}

std::vector<TrajectoryName> NameTrajectories(const C3DTrackStreamArray& takes,
                                             std::string (*encode)(std::string_view),
                                             ExportNames& models, ExportNames& trajectories) {
  std::vector<TrajectoryName> names;
  std::string model;
  const C3DTrackStream* previous = nullptr;
  for (int i = 0; const C3DTrackStream* const track = takes.GetTrackStream(i); ++i) {
    // Only neighbours are compared, so a model's tracks must stand together to share one name.
    const bool same_model = previous != nullptr && previous->GetModelId() == track->GetModelId() &&
                            previous->GetModelName() == track->GetModelName();
    if (!same_model) model = models.Add(encode(track->GetModelName()));
    names.push_back({model, trajectories.Add(model + "_" + encode(track->GetMarkerName()))});
    previous = track;
  }
  return names;
}
