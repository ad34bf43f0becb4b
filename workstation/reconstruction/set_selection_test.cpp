/*
 * Runs the same five stamped sets through each way of synchronising and compares which survive,
 * written as one digit per set.
 */
#include "workstation/reconstruction/set_selection.h"

#include <gtest/gtest.h>

#include <string>
#include <vector>

#include "workstation/data/takes-2d/point_set.h"

namespace {

struct Case {
  Synchronisation by;
  std::string kept;  // which of the sets below
};

TEST(SetSelection, KeepsWhatBelongsToOneInstant) {
  struct {
    int frame_id;
    // The median time is 1.001, and the sets lie 0.001, 0, 0.015, 0.019 and 0.021 s from it, so a
    // window between 0.015 and 0.019 keeps the first three. By id, 256 + 7 has the low byte 7 and
    // joins both sevens.
    float time;
  } const stamps[] = {{7, 1.000F}, {256 + 7, 1.001F}, {6, 1.016F}, {7, 1.020F}, {5, 0.980F}};
  std::vector<CS2DPointSet> sets(std::size(stamps));
  for (size_t i = 0; i < sets.size(); ++i) {
    sets[i].frame_id = stamps[i].frame_id;
    sets[i].time_stamp = stamps[i].time;
  }
  for (const Case& wanted : {Case{Synchronisation::kTime, "11100"},
                             {Synchronisation::kFrameId, "11010"},
                             {Synchronisation::kLast, "11111"}}) {
    std::vector<const CS2DPointSet*> chosen = {nullptr};  // a camera that saw nothing
    for (const CS2DPointSet& set : sets) chosen.push_back(&set);
    PointCloudSettings settings;
    settings.synchronisation = wanted.by;
    KeepSynchronousSets(chosen, settings);
    std::string kept;
    for (size_t i = 1; i < chosen.size(); ++i) kept += chosen[i] != nullptr ? '1' : '0';
    EXPECT_EQ(kept, wanted.kept) << static_cast<int>(wanted.by);
  }
}

}  // namespace
