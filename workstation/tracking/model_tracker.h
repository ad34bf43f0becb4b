#pragma once

#include <memory>
#include <span>
#include <string>
#include <vector>

#include "workstation/base/math3d.h"

class C3DMarkerSet;
class C3DTrackStreamArray;
class CSkeleton2;

// A bone in the world.
struct TrackedBone {
  std::string model;
  std::string bone;
  bool tracked = false;  // else it stands where it was seen last
  CVector3 position;     // metres
  CQuaternion rotation;
};

// Follows models through 3D frames, one after the other. The live tracker has one; whoever works
// through a take has another one.
//
//   ModelTracker tracker(DocHoldSkeletons());
//   tracker.Track(*markers);
//   takes.AddFrame(frame, time, model);  // for each enabled model
//   takes.AddUnlabeledFrame(frame, time, *tracker.GetUnlabeledMarkers(), distance, false);
//
// One thread at a time, which holds no model's lock. Others may edit, disable or delete the models
// meanwhile.
class ModelTracker {
 public:
  // All models begin as lost. Each performer and each body gets the model that fits best; of those
  // that fit equally well, the one that stands later in the list, so that an edited copy wins over
  // its original. The newcomer comes last: a model that isn't the document's yet.
  explicit ModelTracker(std::vector<std::shared_ptr<CSkeleton2>> models,
                        std::shared_ptr<CSkeleton2> newcomer = nullptr);
  ~ModelTracker();

  // Gives the enabled models their markers, poses and counters, with the process-wide settings as
  // they are now. The frame's time stamp tells how far they may have moved.
  void Track(const C3DMarkerSet& frame);
  // The same from the labelled samples of the current take. A newcomer that has none is looked for
  // among all samples.
  void TrackTrajectories(const C3DTrackStreamArray& takes, int frame);

  // The markers of the last Track that no model took, with that frame's time.
  std::shared_ptr<C3DMarkerSet> GetUnlabeledMarkers() const;
  // Every bone of the enabled models as it stands now, in the order of the list.
  std::vector<TrackedBone> GetBones() const;
  // Of the last frame, end sites apart.
  int GetTrackedSegmentCount() const;
  // Whether the background still looks for models that were lost in a live frame. Whom it finds,
  // the first live frame after that gets.
  bool IsSearching() const;

 private:
  class FollowedModel;
  struct State;
  std::unique_ptr<State> state_;
};
