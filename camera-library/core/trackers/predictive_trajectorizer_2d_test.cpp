/*
 * Leads a single marker through the trajectorizer and checks how its identity, predicted place and
 * presence bits come through misses and changes of speed. See and Miss each run a whole frame and
 * advance the frame id, so the order of the calls is the marker's history.
 */
#include "camera-library/core/trackers/predictive_trajectorizer_2d.h"

#include <gtest/gtest.h>

namespace Predictive {
namespace {

// One marker, seen or not, in the frames that follow each other.
class OneMarker {
 public:
  void See(float x, float y) {
    trajectorizer_.BeginFrame(frame_id_++);
    trajectorizer_.AddPoint(x, y, 20, 7);
    trajectorizer_.Process();
  }
  void Miss() {
    trajectorizer_.BeginFrame(frame_id_++);
    trajectorizer_.Process();
  }
  int Count() const { return trajectorizer_.GetMarkerCount(); }
  const cTrajectorizer2DMarker& Get() const { return trajectorizer_.GetMarker(0); }

 private:
  cTrajectorizer2D trajectorizer_{1024};
  int frame_id_ = 5;
};

TEST(PredictiveTrajectorizer2D, MissingMarkerIsCarriedForTwoFrames) {
  for (const int missing : {1, 2, 3}) {
    OneMarker marker;
    marker.See(100, 50);
    marker.See(102, 50);
    marker.See(104, 50);
    EXPECT_EQ(marker.Get().id, 1024);
    // The first step was a start from rest, so the prediction has the speed settled by now.
    for (int i = 1; i <= missing; ++i) {
      marker.Miss();
      // The third miss finds a marker that has already been dark for two frames and drops it,
      // which leaves the frame empty.
      ASSERT_EQ(marker.Count(), i <= 2) << i;
      if (i > 2) continue;
      EXPECT_EQ(marker.Get().id, 1024);
      EXPECT_EQ(marker.Get().user_value, -1);
      EXPECT_EQ(marker.Get().x, 104 + 2 * i);
    }
    // Goes on at 2 pixels per frame: after two misses the marker has been carried to 108 and is
    // seen at 110.
    marker.See(106 + 2 * missing, 50);
    ASSERT_EQ(marker.Count(), 1);
    EXPECT_EQ(marker.Get().id, missing <= 2 ? 1024 : 1025);
    EXPECT_EQ(marker.Get().user_value, 7);
  }
}

TEST(PredictiveTrajectorizer2D, PresenceHoldsTheLastEightFrames) {
  OneMarker marker;
  // Frames 5 to 12. A new marker starts with no bit set, so bit 5 stays clear until frame 13 uses
  // it again.
  for (int i = 0; i < 8; ++i) marker.See(100, 50);
  EXPECT_NE(marker.Get().presence, 255) << "the first frame doesn't count";
  marker.See(100, 50);
  EXPECT_EQ(marker.Get().presence, 255);
  marker.Miss();  // frame 5 + 9
  EXPECT_EQ(marker.Get().presence, 255 - (1 << 6));
  // Frames 15 to 21 use every bit but 6, which has to wait for frame 22.
  for (int i = 0; i < 7; ++i) marker.See(100, 50);
  EXPECT_EQ(marker.Get().presence, 255 - (1 << 6));
  marker.See(100, 50);
  EXPECT_EQ(marker.Get().presence, 255);
}

TEST(PredictiveTrajectorizer2D, FollowsFastMarkersInEveryDirection) {
  for (const float direction : {1.0f, -1.0f}) {
    OneMarker marker;
    float position = 300;
    marker.See(position, position);
    // Each speed differs from the one before by less than the gate of 5, though the steps
    // themselves grow to 10.
    for (const float step : {4, 8, 10, 10, 10}) {
      position += direction * step;
      marker.See(position, position);
      EXPECT_EQ(marker.Get().id, 1024) << direction * step;
    }
  }
}

}  // namespace
}  // namespace Predictive
