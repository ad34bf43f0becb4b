/*
 * Show takes one group at a time, finds its markers and bones, and prints them as JSON or adds
 * them to the figures. Refresh, called in between, rewrites the figures about once a second and
 * looks for changed cameras four times a second. Both ways of writing share lines_: the next
 * report moves up by that many lines, and ReportChanges and FollowScene set it to 0 after text of
 * their own, which would otherwise be overwritten.
 */
#include "tools/monitor/display.h"

#include <algorithm>
#include <cstdio>
#include <string>

#include "tools/common/scene_file.h"
#include "tools/monitor/following.h"
#include "tools/monitor/json_line.h"
#include "tools/monitor/seen_group.h"
#include "tools/simulated-cameras/order_box.h"
#include "workstation/base/archive.h"
#include "workstation/cameras/capture_watch.h"
#include "workstation/doors/doc.h"

Display::Display(const Options& options)
    : options_(options),
      figures_(options.scene.empty() ? std::nullopt : std::optional(ReadSceneFile(options.scene))) {
}

void Display::Show(const SeenGroup& group) {
  // The time limit counts from the first group, not from the start of the cameras.
  if (first_) since_first_.CatchUp();
  first_ = false;
  FrameMarkers::Answer answer;
  if (markers_.AreThereAny()) answer = markers_.Of(group.frame.get());
  if (!options_.json) figures_.Add(group, answer);
  FrameBones bones;
  if (answer.markers != nullptr && DocGetSkeletonCount() > 0) {
    // Markers that were found anew never went through the document, so waiting for their bones
    // would only cost the timeout. They get an empty list, which prints as "bodies": [], whereas
    // no value leaves the key out.
    const bool reaches_tracker = answer.published || group.frame == nullptr;
    bones = reaches_tracker ? WaitForBones(group.time) : std::vector<TrackedBone>();
  }
  if (options_.json) {
    std::printf("%s\n", GroupAsJson(group, answer.markers.get(), bones).c_str());
    std::fflush(stdout);
  } else if (bones) {
    figures_.AddBones(*bones);
  }
}

void Display::Refresh() {
  if (!options_.json && since_refresh_.Elapsed() >= 1) RefreshFigures();
  WatchCapture();
  if (since_look_.Elapsed() >= 0.25) ReportChanges();
}

void Display::RefreshFigures() {
  if (!options_.scene.empty()) FollowScene();
  const std::string report = figures_.Report(since_refresh_.Elapsed());
  since_refresh_.CatchUp();
  constexpr const char* kEraseBelow = "\033[J";
  if (lines_ > 0) std::printf("\033[%dA%s", lines_, kEraseBelow);
  std::fputs(report.c_str(), stdout);
  std::fflush(stdout);
  lines_ = static_cast<int>(std::count(report.begin(), report.end(), '\n'));
}

void Display::FollowScene() {
  const std::string file =
      simulated_cameras::SendOrder(simulated_cameras::kWhichScene).value_or("");
  // Remembered before it is read, so a file that fails is reported once and not every second.
  if (file.empty() || file == ordered_scene_) return;
  ordered_scene_ = file;
  try {
    figures_.ChangeScene(ReadSceneFile(file));
  } catch (const ArchiveError& error) {  // no reason to end a take
    std::fprintf(stderr, "%s\n", error.what());
    lines_ = 0;
  }
}

void Display::ReportChanges() {
  since_look_.CatchUp();
  const std::string changes = camera_watch_.Changes();
  if (changes.empty()) return;
  std::fputs(changes.c_str(), stderr);
  lines_ = 0;  // the next figures go below
}

bool Display::IsOver() const {
  if (std::ferror(stdout) != 0) return true;
  return options_.seconds > 0 && !first_ && since_first_.Elapsed() >= options_.seconds;
}
