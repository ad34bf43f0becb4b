/*
 * Keeps what one camera contributes to a wand calibration, from its frames to its errors. While
 * the wand is waved, each frame is reduced to candidate markers, these to at most one wand, and
 * that to a sample with a rough pose from this camera alone. For solving, the selected samples get
 * corrected points and rays, then reprojection errors, and from the spread of these the outliers.
 * The lens is shared by nearly all steps, so results computed with an earlier lens must be
 * computed again after it changes.
 */
#include "workstation/calibration-modules/wand-engine/camera_record.h"

#include <algorithm>
#include <cmath>

#include "camera-library/core/math/distortion_model.h"
#include "camera-library/devices/camera.h"
#include "workstation/calibration-modules/modules/module_interface.h"

namespace {

constexpr int kMarkersOfWand = 3;

void TakeIntrinsics(const Core::DistortionModel& model, WandLens& lens) {
  lens.cx = model.cx;
  lens.cy = model.cy;
  // Only the size of a focal length is kept, so -776 becomes 776.
  lens.fx = std::abs(model.fx);
  lens.fy = std::abs(model.fy);
  lens.k1 = model.k1;
  lens.k2 = model.k2;
  lens.k3 = model.k3;
}

bool CouldBeWandMarker(Vistrel::cObject& object, const WandLens& lens,
                       const CWandCalibrationSettings& settings) {
  // The border is left out on all four sides: with a border of 5 and a width of 832, x must lie
  // between 5 and 827, both excluded. The area limits are excluded too, but the least roundness
  // itself passes.
  const double border = settings.imagerBorder, area = object.Area();
  return border < object.X() && object.X() < lens.imageWidth - border && border < object.Y() &&
         object.Y() < lens.imageHeight - border && settings.minObjectSize < area &&
         area < settings.maxObjectSize && object.Roundness() >= settings.minRoundness;
}

double SquaredReprojectionError(const SelectedWandSample& sample, int end) {
  const double x = sample.corrected[end].x - sample.projections[end].x;
  const double y = sample.corrected[end].y - sample.projections[end].y;
  return x * x + y * y;
}

}  // namespace

CWandCameraRecord::CWandCameraRecord(Vistrel::Camera& device,
                                     const CWandCalibrationSettings& settings)
    : camera(device), serial(device.Serial()), cameraId(device.CameraID()) {
  // Holds the device for as long as the record lives; the destructor gives this reference back.
  camera.AddRef();
  lens.imagerWidth = camera.ImagerWidth() / 1000.0;
  lens.imagerHeight = camera.ImagerHeight() / 1000.0;
  lens.imageWidth = camera.PhysicalPixelWidth();
  lens.imageHeight = camera.PhysicalPixelHeight();
  const bool keeps_lens = settings.lensOption == CWandCalibrationSettings::kStoredLens ||
                          settings.calibrationType != CWandCalibrationSettings::kFull;
  // The stored calibration is loaded first in every case, because it also sets the pose and the
  // calibrated flag. When the lens isn't to be kept, only the intrinsics are then replaced by the
  // nominal ones.
  if (!LoadCalibration() || !keeps_lens) {
    Core::DistortionModel nominal;
    camera.GetDistortionModel(nominal);
    TakeIntrinsics(nominal, lens);
  }
  initialLens = lens;
}

CWandCameraRecord::~CWandCameraRecord() { camera.Release(); }

bool CWandCameraRecord::LoadCalibration() {
  Core::DistortionModel stored;
  std::array<double, 3> position;
  std::array<double, 9> orientation;
  isCalibrated = GetModuleHost().GetCameraCalibration(&camera, stored, position, orientation);
  // Without a stored calibration, lens and pose stay as they were.
  if (!isCalibrated) return false;
  TakeIntrinsics(stored, lens);
  pose = {{position[0], position[1], position[2]}, orientation};
  return true;
}

// --- Wanding ---

void CWandCameraRecord::FindCandidates(Vistrel::Frame& frame,
                                       const CWandCalibrationSettings& settings) {
  // The blocker must have the points of the whole frame and have processed them before it is asked
  // about one, hence a separate pass over the objects.
  const bool blocks = settings.stationaryMarkers == 1;
  if (blocks) {
    blocker_.BeginFrame(frame.TimeStamp());
    for (int i = 0; i < frame.ObjectCount(); ++i) {
      blocker_.AddPoint(frame.Object(i)->X(), frame.Object(i)->Y());
    }
    blocker_.Process();
  }

  candidates_.clear();
  objectCount = 0;
  for (int i = 0; i < frame.ObjectCount(); ++i) {
    Vistrel::cObject& object = *frame.Object(i);
    if (blocks && blocker_.IsBlocked(object.X(), object.Y())) continue;
    // Counts what isn't blocked, including objects that the next test rejects as markers.
    ++objectCount;
    if (!CouldBeWandMarker(object, lens, settings)) continue;
    const auto marker = Core::MakeTracker2DMarker(object.X(), object.Y(), object.Area(),
                                                  object.Width(), object.Height());
    if (marker) candidates_.push_back(*marker);
  }
}

std::optional<CWandCameraRecord::WandImage> CWandCameraRecord::FindWand(
    const CWandCalibrationSettings& settings) {
  // Among more, some three often look like a wand by chance, and the frame thread can't wait.
  constexpr size_t kMostCandidates = 10;
  // Ten candidates already give 120 threes to try. With fewer than three the innermost body never
  // runs and the result is empty.
  const size_t count = candidates_.size();
  if (count > kMostCandidates) return {};
  selector_.SetWandLength(static_cast<float>(settings.wandLength));
  selector_.SetWandCenterOffset(static_cast<float>(settings.GetNearerOffset()));
  selector_.SetMinimumFeatureSize(static_cast<float>(settings.minFeatureSize));
  std::optional<WandImage> wand;
  Core::cTracker2DFrame three;
  for (size_t i = 0; i < count; ++i) {
    for (size_t j = i + 1; j < count; ++j) {
      for (size_t k = j + 1; k < count; ++k) {
        three.Clear();
        for (const size_t chosen : {i, j, k}) three.Add(candidates_[chosen]);
        selector_.Process(three);
        if (selector_.GetSelectionCount() < kMarkersOfWand) continue;
        // A second matching three makes the frame ambiguous, so neither is used. That is why the
        // search goes on after the first match.
        if (wand) {
          ++doubleCount;
          return {};
        }
        wand.emplace();
        for (int marker = 0; marker < kMarkersOfWand; ++marker) {
          const Core::cTracker2DMarker& selected = *selector_.GetSelection(marker);
          (*wand)[marker] = {selected.x, selected.y};
        }
      }
    }
  }
  return wand;
}

// The candidates must be found before the wand, which is searched among them. Without a wand the
// sample still carries its group, frame and time, so that the list keeps an entry for this frame.
CWandSample CWandCameraRecord::DetectWand(Vistrel::Frame& frame, int32_t group_index,
                                          double time_stamp,
                                          const CWandCalibrationSettings& settings) {
  CWandSample sample;
  sample.groupIndex = group_index;
  sample.frameId = frame.FrameID();
  sample.timeStamp = time_stamp;
  FindCandidates(frame, settings);
  const auto wand = FindWand(settings);
  if (!wand) return sample;

  sample.ends = {(*wand)[0], (*wand)[2]};
  sample.middle = (*wand)[1];
  // A wand that is too near keeps its ends and pose in the sample but doesn't count as found.
  const bool is_too_near =
      ComputeSamplePose(sample, settings) < settings.minCameraDistance / 1000.0;
  sample.found = !is_too_near;
  return sample;
}

// Solves the wand's position from its three corrected points and returns the size of their mean
// depth: 2.0, 2.1 and 2.2 give 2.1. The pose is marked invalid when the angle is too steep or a
// point isn't finite; nothing here marks it valid again.
double CWandCameraRecord::ComputeSamplePose(CWandSample& sample,
                                            const CWandCalibrationSettings& settings) {
  single_wand_.SetWandLength(settings.GetNearerOffset(), settings.wandLength);
  single_wand_.SetCameraProperties(lens.imagerWidth, lens.imagerHeight, lens.fx, lens.fy,
                                   lens.imageWidth, lens.imageHeight, lens.cx, lens.cy);
  const WandPixel a = CorrectLens(sample.ends[kEndA]), middle = CorrectLens(sample.middle),
                  b = CorrectLens(sample.ends[kEndB]);
  // The centre offset counts from the first point, so that is the nearer end.
  single_wand_.Calculate(b.x, b.y, middle.x, middle.y, a.x, a.y);
  double x[3], y[3], z[3];  // end A, end B, middle
  single_wand_.GetSolution(x[kEndB], y[kEndB], z[kEndB], x[2], y[2], z[2], x[kEndA], y[kEndA],
                           z[kEndA]);
  if (std::abs(single_wand_.AngleOfIncidence()) > settings.maxIncidenceAngle) {
    sample.singlePoseValid = false;
  }
  for (const int end : {kEndA, kEndB}) {
    // The solver's z is negated before the point goes from the camera to the world.
    const Core::Vector point = CameraToWorld({x[end], y[end], -z[end]});
    if (!IsFinite(point)) sample.singlePoseValid = false;
    sample.singleCamera[end] = MarkerAt(point);
  }
  return std::abs(z[0] + z[1] + z[2]) / kMarkersOfWand;
}

void CWandCameraRecord::ComputeSamplePoses(const CWandCalibrationSettings& settings) {
  const auto compute = [&](auto& list) {
    for (CWandSample& sample : list) {
      if (sample.found && sample.singlePoseValid) ComputeSamplePose(sample, settings);
    }
  };
  // Once samples are selected, only those are computed again.
  selected.empty() ? compute(samples) : compute(selected);
}

void CWandCameraRecord::AppendSample(const CWandSample& sample, int max_samples) {
  samples.push_back(sample);
  foundCount += sample.found;
  // The count of found samples must change with every sample that enters or leaves. A negative
  // limit is taken as 0, which drops even the new sample and ends the loop at an empty list.
  while (std::ssize(samples) > std::max(max_samples, 0)) {
    foundCount -= samples.front().found;
    samples.pop_front();
  }
}

// Estimates from the spread of end A how much of the image the wand has covered, from 0 to 1. One
// point has no spread, so fewer than two give 0.
float CWandCameraRecord::GetCoverage() const {
  if (foundCount < 2) return 0;
  WandPixel sum, squares;
  for (const CWandSample& sample : samples) {
    if (!sample.found) continue;
    const WandPixel& point = sample.ends[kEndA];
    sum = {sum.x + point.x, sum.y + point.y};
    squares = {squares.x + point.x * point.x, squares.y + point.y * point.y};
  }
  const double x = SampleDeviation(foundCount, sum.x, squares.x);
  const double y = SampleDeviation(foundCount, sum.y, squares.y);
  // The root lifts small vertical spreads most. In an image of 832 x 832, deviations of 83.2 in x
  // and 100 in y give 0.1 + (100 + 120) / 832, about 0.36.
  return static_cast<float>(
      std::min(1.0, x / lens.imageWidth + (y + 12 * std::sqrt(y)) / lens.imageHeight));
}

// --- Solving ---

void CWandCameraRecord::UpdateRays() {
  // The corrected points written here are what the reprojection errors are measured against.
  for (SelectedWandSample& sample : selected) {
    if (!sample.found) continue;
    for (const int end : {kEndA, kEndB}) {
      sample.corrected[end] = CorrectLens(sample.ends[end]);
      sample.rayPoints[end] = RayPointOfIdeal(sample.corrected[end]);
    }
  }
}

// Both ends of a sample count separately. Distances of 5 and 1 pixels give a mean of 3 and a mean
// square of 13; without measured samples both are 0.
void CWandCameraRecord::UpdateReprojectionErrors() {
  int count = 0;
  double sum = 0, squares = 0;
  for (const SelectedWandSample& sample : selected) {
    if (!sample.IsMeasured()) continue;
    for (const int end : {kEndA, kEndB}) {
      const double square = SquaredReprojectionError(sample, end);
      sum += std::sqrt(square);
      squares += square;
      ++count;
    }
  }
  meanReprojectionError = count > 0 ? sum / count : 0;
  meanSquareReprojectionError = count > 0 ? squares / count : 0;
  reprojectionDeviation = SampleDeviation(count, sum, squares);
}

// Needs the deviation from UpdateReprojectionErrors. The worse end decides, and its error counts
// from zero, not from the mean: a deviation of 0.2 makes the limit 1 pixel. The pointers lead into
// the selected samples and are added to whatever the list already holds.
void CWandCameraRecord::FindOutliers(std::vector<SelectedWandSample*>& outliers) {
  const double limit = 5 * reprojectionDeviation;
  for (SelectedWandSample& sample : selected) {
    if (!sample.IsMeasured()) continue;
    const double worse =
        std::max(SquaredReprojectionError(sample, kEndA), SquaredReprojectionError(sample, kEndB));
    if (worse > limit * limit) outliers.push_back(&sample);
  }
}
