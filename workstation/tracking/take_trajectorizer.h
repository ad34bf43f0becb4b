#pragma once

#include <deque>
#include <memory>
#include <utility>
#include <vector>

#include "workstation/reconstruction/point_cloud_engine.h"
#include "workstation/tracking/model_tracker.h"
#include "workstation/tracking/trajectorize_options.h"

class C2DPointSetArray;
class C3DMarkerSet;
class C3DTrackStream;
class CSkeleton2;
struct C2DTakeBody;

// Makes the trajectories of one 2D take, step by step, so that its caller can tell how far it has
// got and stop at any time.
//
//   TakeTrajectorizer work(take, engine, takes, options);  // on the user interface's thread
//   takes.ProcessTake(true, work.GetStartTime(), work.GetFrameCount());
//   for (int i = 0; i < work.GetStepCount(); ++i) work.Step(i);  // on any
//   takes.ProcessTake(false);
//
// It follows the models that the document has when it is made; nobody else may meanwhile.
class TakeTrajectorizer {
 public:
  // The take has at least one frame, and the engine its cameras.
  TakeTrajectorizer(const C2DTakeBody& take, PointCloudEngine engine, C3DTrackStreamArray& takes,
                    const TrajectorizeOptions& options);

  // Of the 3D take.
  float GetStartTime() const { return start_time_; }  // seconds
  int GetFrameCount() const { return frame_count_; }

  // One for each 2D frame, one that tidies up, one for each trajectory whose gaps are filled, and
  // one that brings them to their rate.
  int GetStepCount() const;
  void Step(int step);

 private:
  struct Frame {
    std::shared_ptr<const C2DPointSetArray> points;
    int number = -1;  // in the 3D take, at the 2D one's rate; -1 when it is tracked only
  };

  void NumberFrames(const C2DTakeBody& take);
  void TrackFrame(const Frame& frame);
  void LabelFramesBefore(CSkeleton2& model);
  void TidyUp();
  void FillGaps(C3DTrackStream& track) const;
  void BringToRate();

  C3DTrackStreamArray& takes_;
  TrajectorizeOptions options_;  // with lengths in frames of the 2D take
  PointCloudEngine engine_;
  const std::vector<std::shared_ptr<CSkeleton2>> models_;
  ModelTracker tracker_;

  const int take_rate_;     // frames per second of the 2D take
  const int rate_;          // of the 3D take
  const float start_time_;  // seconds
  std::vector<Frame> frames_;
  int frame_count_ = 0;

  int frames_since_recorded_ = 0;  // with the frame at hand
  // What no model took in the latest recorded frames, by their numbers.
  std::deque<std::pair<int, std::shared_ptr<const C3DMarkerSet>>> unlabeled_;
};
