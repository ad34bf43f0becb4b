/*
 * Prepares what follows the markers: models, tracker and stream. UseModels comes before
 * StartFollowing, which decides by the number of skeletons in the document whether bones are
 * wanted. WaitForBones then serves live frames, while CopyModels is for solving frames apart from
 * the tracker.
 */
#include "tools/monitor/following.h"

#include <chrono>
#include <cstdio>
#include <string>

#include "tools/common/models.h"
#include "tools/monitor/frame_markers.h"
#include "tools/monitor/options.h"
#include "workstation/doors/doc.h"
#include "workstation/streaming/streaming.h"
#include "workstation/tracking/model/skeleton.h"
#include "workstation/tracking/tracker.h"

void UseModels(CMoCapDoc& document, const Options& options) {
  // Models named in the options take the place of the scene's; the two aren't mixed.
  if (options.models.empty() && !options.scene.empty()) AddSceneModels(options.scene);
  LoadModels(document, options.models);
}

bool StartFollowing(const Options& options) {
  // A temporary FrameMarkers reads the active cameras at this moment, so a calibration must be in
  // use by now.
  if ((!options.models.empty() || options.stream) && !FrameMarkers().AreThereAny()) {
    std::fputs(
        "Nothing can be followed or streamed without a calibration; name one with --calibration.\n",
        stderr);
    return false;
  }
  // A played take needs no live bones, so the tracker runs for it only when it is streamed.
  const bool shows_live_bones = options.play.empty() && DocGetSkeletonCount() > 0;
  GetTracker().KeepPoses(shows_live_bones);
  if (shows_live_bones || options.stream) {
    GetTracker().Start();
  } else {
    GetTracker().Stop();
  }
  if (!options.stream) return true;

  const std::string problem = StartLocalStream(
      *options.stream == "unicast" ? SkyvelServer::kUnicast : SkyvelServer::kMulticast,
      {.pause_when_markers_missing = options.pause_markers,
       .pause_when_rigid_body_fails = options.pause_bodies});
  if (!problem.empty()) {
    std::fprintf(stderr, "%s\n", problem.c_str());
    return false;
  }
  std::fprintf(stderr, "Streaming by %s; clients connect to 127.0.0.1.\n", options.stream->c_str());
  return true;
}

std::vector<TrackedBone> WaitForBones(double time) {
  // The tracker always goes on to the newest frame, so only a stalled machine takes this long.
  constexpr std::chrono::milliseconds kPatience{500};
  auto bones = GetTracker().WaitForPoses(time, kPatience);
  // A timeout and a frame without bones look the same to the caller: an empty list.
  return bones ? *std::move(bones) : std::vector<TrackedBone>();
}

std::vector<std::shared_ptr<CSkeleton2>> CopyModels() {
  std::vector<std::shared_ptr<CSkeleton2>> models = DocHoldSkeletons();
  // Replaces the pointers in the local list; the document keeps its own models.
  for (auto& model : models) model = model->Clone();
  return models;
}
