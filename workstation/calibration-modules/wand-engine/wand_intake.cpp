/*
 * Takes frame groups into a running wanding. Each group passes a chain of checks (state and
 * channel, video mode, replay, equal frame IDs, sampling rate); then its cameras are admitted, the
 * wand is looked for in each frame, and one sample per camera is stored if enough of them found
 * it. Last, coverage and grade are published for the display under the engine lock. The steps
 * share the session's camera list and the group counters, and their order matters: sampling relies
 * on the list that admission has just completed and sorted.
 */
#include <algorithm>

#include "camera-library/devices/camera.h"
#include "workstation/calibration-modules/modules/module_interface.h"
#include "workstation/calibration-modules/wand-engine/initial_estimate.h"
#include "workstation/calibration-modules/wand-engine/wand_engine.h"
#include "workstation/calibration-modules/wand-engine/wand_session.h"

// How the engine takes frame groups in while it is wanding.

namespace {

// Cameras start one after the other, and until all have, or after one was held up, their frames are
// grouped by arrival. Only what outlasts so many groups is a fault of their synchronisation.
constexpr int kGroupsToSettle = 200;

// Null for a frame that doesn't come from a device.
Vistrel::Camera* DeviceOfFrame(const Vistrel::Frame* frame) {
  return dynamic_cast<Vistrel::Camera*>(frame->GetCamera());
}

// Works on a sorted copy, where equal numbers are neighbours; the records keep their order.
bool HaveEqualNumbers(const WandCameras& cameras) {
  std::vector<int> numbers;
  for (const auto& record : cameras) numbers.push_back(record->camera.CameraID());
  std::ranges::sort(numbers);
  return std::ranges::adjacent_find(numbers) != numbers.end();
}

// The camera with the fewest finds decides, so the list must not be empty. Integer division turns
// 99 finds into 0 - 1 = -1 and 100 into 0; 520 would give 4 and is cut to kVeryHigh.
int GradeOfWanding(const WandCameras& cameras) {
  constexpr int kSamplesPerLevel = 100;
  const int fewest =
      (*std::ranges::min_element(cameras, {}, &CWandCameraRecord::foundCount))->foundCount;
  if (fewest == 0) return kGradeBeginWanding;
  return std::min<int>(fewest / kSamplesPerLevel - 1, CWandCalibrationSettings::kVeryHigh);
}

}  // namespace

void CWandCalibrationEngine::AddFrames(int channel, int count, Vistrel::Frame* const* frame_array,
                                       double time_stamp) {
  // One copy serves the whole group, so a change made meanwhile takes effect with the next group.
  const CWandCalibrationSettings settings = session_->settings.Get();
  if (GetState() != WandState::kWanding || channel != settings.frameChannel || count <= 0) return;
  const Frames frames(frame_array, count);
  if (!std::ranges::all_of(frames, DeviceOfFrame)) return;
  // Groups dropped here are not counted in groups_seen_, so neither a wrong mode nor a replay uses
  // up the settling period.
  if (RefuseWrongMode(frames) || IsPlayedAgain(frames, time_stamp)) return;

  GetModuleHost().WandFramesAccepted(time_stamp, channel, count, frame_array);
  if (++groups_seen_ == 1) {
    manyObjectsAtStart =
        std::ranges::any_of(frames, [](Vistrel::Frame* frame) { return frame->ObjectCount() > 3; });
  }
  if (SkipGroupOutOfStep(frames)) return;
  // A speed of 100 gives 11 - 10 = 1, which is every group; 80 gives 3 and 0 gives 11. The speed
  // must be below 110 here, or the divisor reaches zero.
  if (groups_seen_ % (11 - settings.samplingSpeed / 10) != 0) return;

  const WandError error = AdmitCameras(frames, settings);
  if (error != WandError::kNone) return session_->Fail(error);
  TakeSamples(frames, time_stamp, settings);
  PublishWanding(settings);
}

bool CWandCalibrationEngine::RefuseWrongMode(Frames frames) {
  const auto is_precise = [](const Vistrel::Frame* frame) {
    return DeviceOfFrame(frame)->VideoType() == eVideoMode::kPrecision;
  };
  if (modeCheckDone || std::ranges::all_of(frames, is_precise) ||
      GetModuleHost().IsAdvancedMode()) {
    return false;
  }
  requestedVideoMode = eVideoMode::kPrecision;
  refused = true;
  return true;
}

// A group newer than the last accepted one needs no search. At an equal time only the frame ID
// decides, so two groups with one time stamp but different IDs both pass.
bool CWandCalibrationEngine::IsPlayedAgain(Frames frames, double time_stamp) const {
  if (!last_accepted_time_ || time_stamp > *last_accepted_time_) return false;
  const bool is_earlier = time_stamp < *last_accepted_time_;
  // All cameras have a sample of every group, so one can answer for them.
  return std::ranges::any_of(session_->cameras[0]->samples, [&](const CWandSample& sample) {
    return sample.frameId == frames[0]->FrameID() || (is_earlier && sample.timeStamp == time_stamp);
  });
}

bool CWandCalibrationEngine::SkipGroupOutOfStep(Frames frames) {
  const bool is_in_step = std::ranges::all_of(frames, [&](const Vistrel::Frame* frame) {
    return frame->FrameID() == frames[0]->FrameID();
  });
  // The 201st group out of step since the last reset ends the wanding.
  if (!is_in_step && ++groups_out_of_step_ > kGroupsToSettle) {
    session_->Fail(WandError::kNotSynchronised);
  }
  // A group that lacks a camera says nothing about that one.
  if (is_in_step && frames.size() >= std::max<size_t>(session_->cameras.size(), 2)) {
    // A single frame always agrees with itself, hence the minimum of two frames for clearing the
    // count.
    groups_out_of_step_ = 0;
  }
  return !is_in_step;
}

// The lists of samples stay in step only when all cameras begin them together.
void CWandCalibrationEngine::BeginAnewForLateCamera(Frames frames) {
  const auto is_known = [this](const Vistrel::Frame* frame) {
    return FindCamera(frame->GetCamera()->Serial()) != nullptr;
  };
  if (groups_seen_ > kGroupsToSettle || std::ranges::all_of(frames, is_known)) return;
  // With an empty list, AdmitCameras treats this group as the first. The accepted time goes
  // together with the samples it came from, while groups_seen_ runs on, so restarts cannot prolong
  // the settling period.
  session_->cameras.clear();
  last_accepted_time_.reset();
  groups_accepted_ = display_updates_ = 0;
  next_displayed_camera_ = 0;
}

WandError CWandCalibrationEngine::AdmitCameras(Frames frames,
                                               const CWandCalibrationSettings& settings) {
  BeginAnewForLateCamera(frames);
  WandCameras& cameras = session_->cameras;
  const bool is_first_group = cameras.empty();
  bool has_new_camera = false;
  for (const Vistrel::Frame* frame : frames) {
    if (FindCamera(frame->GetCamera()->Serial()) != nullptr) continue;
    AddCamera(*frame, settings);
    has_new_camera = true;
  }
  if (has_new_camera && HaveEqualNumbers(cameras)) return WandError::kDuplicateCameraId;
  for (const Vistrel::Frame* frame : frames) {
    if (DeviceOfFrame(frame)->IsTBar()) return WandError::kCameraBar;
  }
  // Cameras join all together, each with one frame.
  if (is_first_group ? cameras.size() != frames.size() : has_new_camera) {
    // In a first group the sizes differ when two frames share a camera or when AddCamera left some
    // out at kMaxCameras. Later any newcomer is an error, because its list would lack the samples
    // the others already have.
    return WandError::kNotSynchronised;
  }
  // Once one is lost, the library numbers the others anew.
  const auto has_its_number = [](const auto& record) {
    return record->cameraId == record->camera.CameraID();
  };
  const auto is_lost = [](const auto& record) { return record->camera.IsDisconnected(); };
  if (!std::ranges::all_of(cameras, has_its_number) && std::ranges::none_of(cameras, is_lost)) {
    return WandError::kCameraIdChanged;
  }
  // Sorted before the first sample is stored; from then on an index stands for the same camera,
  // and the display follows the camera numbers.
  if (is_first_group) std::ranges::sort(cameras, {}, &CWandCameraRecord::cameraId);
  return WandError::kNone;
}

void CWandCalibrationEngine::AddCamera(const Vistrel::Frame& frame,
                                       const CWandCalibrationSettings& settings) {
  WandCameras& cameras = session_->cameras;
  if (cameras.size() == kMaxCameras) return;
  cameras.push_back(std::make_unique<CWandCameraRecord>(*DeviceOfFrame(&frame), settings));
  if (settings.calibrationType == CWandCalibrationSettings::kFull) {
    SetInitialIntrinsics(cameras, 0, CWandCalibrationSettings::kNormalLens, settings);
  }
}

void CWandCalibrationEngine::TakeSamples(Frames frames, double time_stamp,
                                         const CWandCalibrationSettings& settings) {
  const WandCameras& cameras = session_->cameras;
  // What a camera gets whose frame is missing, so that the lists stay in step.
  CWandSample not_found;
  not_found.groupIndex = groups_seen_;
  not_found.frameId = frames[0]->FrameID();
  not_found.timeStamp = time_stamp;
  std::vector<CWandSample> samples(cameras.size(), not_found);
  int finders = 0, singles = 0, threes = 0;
  for (size_t i = 0; i < cameras.size(); ++i) {
    CWandCameraRecord& record = *cameras[i];
    const auto frame = std::ranges::find(frames, record.serial, [](const Vistrel::Frame* frame) {
      return frame->GetCamera()->Serial();
    });
    if (frame == frames.end()) continue;
    samples[i] = record.DetectWand(**frame, groups_seen_, time_stamp, settings);
    finders += samples[i].found;
    singles += record.objectCount == 1;
    threes += record.objectCount == 3;
  }
  const auto count = static_cast<int>(cameras.size());
  // Half is rounded down, so two of five cameras are enough. For a lone camera half is 0, and only
  // the test for singles > 0 keeps the flag off when it sees no single object.
  mostCamerasSeeOneObject = singles > 0 && singles >= count / 2;
  mostCamerasSeeAnotherWand =
      groups_accepted_ == 0 && groups_seen_ > kGroupsToSettle && 2 * threes > count;
  // A camera without a frame counts as one that found nothing. With ten cameras and a minimum of
  // 20, two finders give 200, which is not below 200, and the group is accepted.
  if (100 * finders < settings.minCameraCoverage * count) return;

  for (int i = 0; i < count; ++i) cameras[i]->AppendSample(samples[i], settings.maxSamples);
  // An earlier group that is not among the stored samples can still be accepted; the maximum keeps
  // the time from going back.
  last_accepted_time_ = std::max(time_stamp, last_accepted_time_.value_or(time_stamp));
  ++groups_accepted_;
}

// Refreshes one camera per call, in turn. With four cameras that happens for every group until 500
// are accepted, then on every fourth call.
void CWandCalibrationEngine::PublishWanding(const CWandCalibrationSettings& settings) {
  const WandCameras& cameras = session_->cameras;
  const auto count = static_cast<int>(cameras.size());
  if (display_updates_++ == 0) {
    for (int i = 0; i < count; ++i) ShowCoverage(i);
  }
  // A camera's figures take longer with every sample, so they come less often later on.
  if (groups_accepted_ < 2000 / count || display_updates_ % 4 == 0) {
    cameras[next_displayed_camera_]->ComputeSamplePoses(settings);
    ShowCoverage(next_displayed_camera_);
    next_displayed_camera_ = (next_displayed_camera_ + 1) % count;
  }
  const double now = session_->clock->Now();
  if (now - grade_time_ <= 1) return;
  grade_time_ = now;
  std::lock_guard guard(session_->engineLock);
  session_->published.grade = GradeOfWanding(cameras);
}

void CWandCalibrationEngine::ShowCoverage(size_t camera) {
  const CWandCameraRecord& record = *session_->cameras[camera];
  // Computed before the lock is taken, which is then held only for the copying.
  const float coverage = record.GetCoverage();
  std::lock_guard guard(session_->engineLock);
  session_->published.cameras.resize(session_->cameras.size());
  CWandCameraDisplay& display = session_->published.cameras[camera];
  display.serial = record.serial;
  display.cameraId = record.cameraId;
  display.sampleCount = record.foundCount;
  display.coverage = coverage;
  display.doubleCount = record.doubleCount;
  display.colour = CoverageColour(1, kInnerShade);
}
