/*
 * Checks the curves and the range of the selection with short tracks made from lists of heights.
 * The range is read back after each kind of change, so the steps of the second test build on each
 * other and their order matters.
 */
#include "workstation/data/trajectories/graph_lines.h"

#include <gtest/gtest.h>

#include <optional>
#include <stdexcept>
#include <utility>
#include <vector>

#include "workstation/data/trajectories/track_stream.h"

namespace {

// A trajectory with these heights; nothing where the marker wasn't seen.
C3DTrackStream TrackOf(const std::vector<std::optional<float>>& heights) {
  // Only y varies. The 50 and -50 on the other axes would show up in the values if the wrong
  // coordinate were read.
  C3DTrackStream track;
  track.SetCount(static_cast<int>(heights.size()));
  for (int i = 0; i < track.GetCount(); ++i) {
    if (heights[i]) track.ReplaceAt(i, C3DTrack(0, CVector3{50, *heights[i], -50}));
  }
  // Comes after the last sample is set, as a line copies the track's segments when it is added.
  track.RebuildSegments();
  return track;
}

std::pair<float, float> RangeOf(const CV2LineArray& lines) {
  std::pair<float, float> range;
  lines.GetValueRange(range.first, range.second);
  return range;
}

TEST(GraphLines, HoldTheLastValueThroughGaps) {
  CV2LineArray lines(Axis::kY);
  EXPECT_EQ(lines.AddLine(TrackOf({{}, 3, 4, {}, {}, 2.5F})), 1);
  const GraphLine* line = lines.GetLine(0);
  ASSERT_NE(line, nullptr);
  std::vector<float> values;
  for (const auto& point : line->points) {
    // The number of values gathered so far is the frame that the point should have.
    EXPECT_EQ(point.frame, static_cast<float>(values.size()));
    values.push_back(point.value);
  }
  EXPECT_EQ(values, (std::vector<float>{0, 3, 4, 4, 4, 2.5F}));
  EXPECT_EQ(line->least_value, 2.5F) << "the start without samples doesn't count";
  EXPECT_EQ(line->greatest_value, 4);
  // Start and length: frame 0 alone, then frames 3 and 4.
  EXPECT_EQ(*lines.GetIndexList(0), (std::vector<TrackGap>{{0, 1}, {3, 2}}));
  EXPECT_EQ(lines.GetIndexList(lines.GetCount()), nullptr);
  EXPECT_EQ(lines.GetLine(1), nullptr);
}

TEST(GraphLines, ShowTheRangeOfWhatIsSelected) {
  using Range = std::pair<float, float>;
  CV2LineArray lines(Axis::kY);
  lines.AddLine(TrackOf({2, 2, 2}));
  lines.AddLine(TrackOf({-3, 5}));
  lines.AddLine(TrackOf({4, 9}));
  EXPECT_EQ(RangeOf(lines), Range(-1, 1));

  EXPECT_EQ(lines.SelectLine(0, true), 1);
  // All heights of this line are 2, so its range is widened to 0.01 around that.
  EXPECT_FLOAT_EQ(RangeOf(lines).first, 1.995F);
  EXPECT_FLOAT_EQ(RangeOf(lines).second, 2.005F);
  EXPECT_EQ(lines.SelectLine(2, true), 2);
  EXPECT_EQ(lines.SelectLine(2, true), 2) << "already selected";
  EXPECT_EQ(RangeOf(lines), Range(2, 9));
  EXPECT_EQ(lines.GetSelectedId(1), 2);
  EXPECT_EQ(lines.GetSelectedId(2), -1);

  lines.ReplaceLine(2, TrackOf({3, 6}));
  EXPECT_EQ(RangeOf(lines), Range(2, 6));
  EXPECT_THROW(lines.ReplaceLine(3, C3DTrackStream()), std::out_of_range);
  EXPECT_EQ(lines.SelectLine(1, false), 2) << "wasn't selected";
  EXPECT_EQ(lines.SelectLine(0, false), 1);
  EXPECT_EQ(RangeOf(lines), Range(3, 6));
  EXPECT_EQ(lines.SelectLine(2, false), 0);
  EXPECT_EQ(RangeOf(lines), Range(-1, 1));

  // Gives RemoveAll a selection and a range of -3 to 5 to reset.
  lines.SelectLine(1, true);
  lines.RemoveAll();
  EXPECT_EQ(lines.GetCount() + lines.GetSelectedCount(), 0);
  EXPECT_EQ(RangeOf(lines), Range(-1, 1));
}

}  // namespace
