/*
 * Turns cameras into the records of a calibration profile and puts such records back onto the
 * cameras with the same ids. The storing functions all go through Store and MakeRecord and differ
 * in whose calibration they take and whether masks and waiting records go along. Loading reads the
 * whole profile first and then applies it record by record: the calibration, and with kEverything
 * the settings and masks too. A camera that isn't a CLumoraCam keeps its record in waiting_record,
 * and MakeRecord starts from that, so storing again doesn't lose settings that the camera has no
 * place for.
 */
#include "workstation/cameras/camera_profile.h"

#include <algorithm>
#include <bit>
#include <utility>

#include "camera-library/core/math/distortion_model.h"
#include "camera-library/devices/camera.h"
#include "workstation/base/archive.h"
#include "workstation/base/log.h"
#include "workstation/calibration-engine/files/calibration_file.h"
#include "workstation/cameras/camera_controls.h"
#include "workstation/cameras/lumora_camera.h"
#include "workstation/data/scene/camera_base.h"

namespace {

// Stored orientations have the camera's axes left, up and backward, poses right, up and forward.
constexpr float kAxisSign[3] = {-1, 1, -1};

// With the camera's present value as the fallback, a property that the file lacks changes nothing;
// missing distortion falls back to 0.
template <typename T>
T ValueOr(const Property<T>& property, T fallback) {
  return property.IsSet() ? property.Get() : fallback;
}

// ---- Storing ----

void RecordParts(const CCameraBase& camera, CameraRecord& record) {
  record.focal_length_x.Set(camera.lens.m[0][0]);
  record.focal_length_y.Set(camera.lens.m[1][1]);
  record.principal_point_x.Set(camera.lens.m[0][2]);
  record.principal_point_y.Set(camera.lens.m[1][2]);
  // The radial coefficients travel in the fourth row of the lens matrix, below the focal lengths
  // and the principal point.
  for (int i = 0; i < 3; ++i) record.radial_distortion[i].Set(camera.lens.m[3][i]);
  for (int i = 0; i < 2; ++i) record.tangential_distortion[i].Set(camera.tangential[i]);
  record.position[0].Set(camera.position.x);
  record.position[1].Set(camera.position.y);
  record.position[2].Set(camera.position.z);
  for (int column = 0; column < 3; ++column) {
    for (int row = 0; row < 3; ++row) {
      // Goes column by column: row 2 of column 1 lands in orientation[5] with its sign turned, row
      // 1 of it in orientation[4] as it is.
      record.orientation[3 * column + row].Set(kAxisSign[row] * camera.pose.m[row][column]);
    }
  }
}

void RecordSettings(const CLumoraCam& camera, CameraRecord& record) {
  const CameraSettings& settings = camera.GetMarkerSettings();
  record.exposure.Set(settings.exposure);
  record.threshold.Set(settings.threshold);
  record.intensity.Set(settings.intensity);
  // The record holds the opposite of strobed; ApplyCameraSettings turns it round again.
  record.continuous_illumination.Set(!settings.leds_strobed);
  record.video_type.Set(settings.video_type);
  record.frame_rate.Set(camera.GetFrameRate());
  record.ir_filter.Set(settings.ir_filter);
  record.automatic_gain.Set(settings.agc);
  record.automatic_exposure.Set(settings.aec);
  record.high_power.Set(settings.high_power);
  const auto device = camera.GetDevice();
  // Only the device knows what follows. Without one, the record keeps what a waiting record
  // brought, or leaves it unset.
  if (device == nullptr) return;
  record.revision.Set(device->Revision());
  record.model.Set(device->Model());
  record.fan_off_while_recording.Set(device->QuietMode());
}

// An empty mask isn't worth its size.
void RecordMask(const CLumoraCam& camera, CameraRecord& record) {
  const auto device = camera.GetDevice();
  if (device == nullptr) return;
  CameraRecord::Mask mask{device->BlockingMaskWidth(),
                          device->BlockingMaskHeight(),
                          device->BlockingGrid(),
                          device->BlockingGrid(),
                          {}};
  // GetBlockingMask fills a buffer of the caller's, so it needs its full size beforehand. Both
  // factors are widened first, so the product isn't formed as an int.
  mask.cells.resize(static_cast<size_t>(mask.width) * static_cast<size_t>(mask.height));
  device->GetBlockingMask(mask.cells);
  if (std::ranges::any_of(mask.cells, [](uint8_t cell) { return cell != 0; })) {
    record.blocking_mask.Set(std::move(mask));
  }
}

// The calibration may be that of the take that is shown.
CameraRecord MakeRecord(const CCameraBase& camera, const CCameraBase& calibration, ProfileUse use) {
  CameraRecord record;
  // Comes before everything else, because what the camera knows itself has to overwrite what
  // waits. For a take nothing waiting is copied, as only the calibration counts there.
  if (use == ProfileUse::kEverything && camera.waiting_record) record = *camera.waiting_record;
  record.id.Set(camera.GetId());
  record.reserved_1.Set(0);
  // A size of 0 means that it isn't known. It stays out of the record, so that it can't pass for a
  // real size when the cameras are compared on loading.
  if (calibration.image_width > 0 && calibration.image_height > 0) {
    record.width.Set(calibration.image_width);
    record.height.Set(calibration.image_height);
  }
  if (const auto* const bound = dynamic_cast<const CLumoraCam*>(&camera)) {
    RecordSettings(*bound, record);
    if (use == ProfileUse::kEverything) RecordMask(*bound, record);
  }
  // Both flags are needed: a camera that isn't calibrated is stored in the other form, with its
  // calib_result as it stands.
  const bool from_parts = calibration.calibrated && calibration.calibrated_from_parts;
  record.calibration_form.Set(from_parts ? CameraRecord::kFromParts : CameraRecord::kFromResult);
  if (from_parts) {
    RecordParts(calibration, record);
  } else {
    record.calibration.Set(std::bit_cast<StoredCalibration>(calibration.calib_result));
  }
  // The waiting record may have brought the same rectangles that KeepSettingsForDevice gave to the
  // camera. Without clearing, each of them would be stored twice.
  record.blocking_rectangles.clear();
  for (const BlockingRectangle& r : camera.blocking_rectangles) {
    record.blocking_rectangles.push_back({r.left, r.top, r.right, r.bottom});
  }
  return record;
}

void Store(CArchive& archive, CameraList cameras, const SettingsRecord& settings, ProfileUse use,
           std::vector<int32_t> left_out = {}, bool as_shown = false) {
  // Checked before anything is written, so the archive is untouched when this throws.
  if (cameras.empty())
    throw ArchiveDataError("There are no cameras whose calibration can be saved.");
  CalibrationProfile profile;
  profile.left_out = std::move(left_out);
  for (const auto& camera : cameras) {
    // With as_shown only the calibration and the image size come from what is shown; the id,
    // settings and rectangles are still those of the camera itself.
    profile.cameras.push_back(MakeRecord(*camera, as_shown ? camera->Shown() : *camera, use));
  }
  profile.settings.push_back(settings);
  WriteCalibration(archive, profile);
}

}  // namespace

void StoreCalibrationFile(CArchive& archive, CameraList cameras, const SettingsRecord& settings,
                          std::vector<int32_t> left_out) {
  Store(archive, cameras, settings, ProfileUse::kEverything, std::move(left_out));
}

void StoreShownCalibration(CArchive& archive, CameraList cameras, const SettingsRecord& settings) {
  Store(archive, cameras, settings, ProfileUse::kEverything, {}, true);
}

void StoreTakeCameras(CArchive& archive, CameraList cameras, const SettingsRecord& settings) {
  // A take without cameras gets no block at all, which LoadCalibrationProfile later reports as
  // nothing rather than as an error.
  if (!cameras.empty()) Store(archive, cameras, settings, ProfileUse::kCalibrationOnly);
}

// ---- Loading ----

std::optional<CalibrationProfile> LoadCalibrationProfile(CArchive& archive) {
  if (archive.BytesLeft() == 0) return std::nullopt;
  CalibrationProfile profile;
  ReadCalibration(archive, profile);
  return profile;
}

namespace {

// Has to hold before ApplyParts, which takes these values without asking whether they are set.
// Distortion and image size may be missing, as they have fallbacks there. An unset focal length
// counts as 0 and so fails the same test as one that is 0 or negative.
bool HasParts(const CameraRecord& record) {
  const auto is_set = [](const auto& property) { return property.IsSet(); };
  return ValueOr(record.focal_length_x, 0.0) > 0 && ValueOr(record.focal_length_y, 0.0) > 0 &&
         is_set(record.principal_point_x) && is_set(record.principal_point_y) &&
         std::ranges::all_of(record.position, is_set) &&
         std::ranges::all_of(record.orientation, is_set);
}

void ApplyParts(const CameraRecord& record, CCameraBase& camera) {
  Core::DistortionModel lens;
  lens.enabled = true;
  lens.fx = record.focal_length_x.Get();
  lens.fy = record.focal_length_y.Get();
  lens.cx = record.principal_point_x.Get();
  lens.cy = record.principal_point_y.Get();
  lens.k1 = ValueOr(record.radial_distortion[0], 0.0);
  lens.k2 = ValueOr(record.radial_distortion[1], 0.0);
  lens.k3 = ValueOr(record.radial_distortion[2], 0.0);
  lens.p1 = ValueOr(record.tangential_distortion[0], 0.0);
  lens.p2 = ValueOr(record.tangential_distortion[1], 0.0);
  const auto coordinate = [&](int i) { return static_cast<float>(record.position[i].Get()); };
  std::array<float, 9> orientation;
  // The values stay in the axes of the file: SetCalibrationFromParts expects them so, and the
  // signs that RecordParts has turned must not be turned back here.
  std::ranges::transform(record.orientation, orientation.begin(),
                         [](const auto& value) { return static_cast<float>(value.Get()); });
  camera.SetCalibrationFromParts(ValueOr(record.width, camera.image_width),
                                 ValueOr(record.height, camera.image_height), lens,
                                 {coordinate(0), coordinate(1), coordinate(2)}, orientation);
}

// A record that names no form is taken as a result. Where the data for its form are incomplete,
// the camera keeps the calibration it had.
void ApplyCalibration(const CameraRecord& record, CCameraBase& camera) {
  if (ValueOr<int32_t>(record.calibration_form, CameraRecord::kFromResult) ==
      CameraRecord::kFromParts) {
    if (HasParts(record)) ApplyParts(record, camera);
  } else if (record.calibration.IsSet()) {
    // The cast compiles only while both types have the same size and can be copied bytewise, so a
    // change to one of them has to be made to the other.
    auto result = std::bit_cast<StoredCalibResult>(record.calibration.Get());
    result.slots.back() = 0;  // files don't keep it
    camera.ApplyCalibResult(result);
  }
}

std::vector<BlockingRectangle> RectanglesOf(const CameraRecord& record) {
  std::vector<BlockingRectangle> rectangles;
  for (const auto& r : record.blocking_rectangles) {
    rectangles.push_back({r.left, r.top, r.right, r.bottom});
  }
  return rectangles;
}

// The camera that is connected under this id later takes them over.
void KeepSettingsForDevice(const CameraRecord& record, CCameraBase& camera) {
  // The frame rate and the rectangles have a place in the camera even without a device; the other
  // settings are only in the waiting record.
  camera.SetFrameRate(ValueOr(record.frame_rate, camera.GetFrameRate()));
  camera.blocking_rectangles = RectanglesOf(record);
  // This is a copy, because the device may come long after the profile is gone.
  camera.waiting_record = std::make_shared<const CameraRecord>(record);
}

void ApplyBlocking(const CameraRecord& record, CLumoraCam& camera) {
  // Replaces instead of adding: a record without rectangles leaves the camera with none.
  camera.ClearBlocking();
  camera.AddBlockingRectangles(RectanglesOf(record));
  const auto device = camera.GetDevice();
  if (device == nullptr || !record.blocking_mask.IsSet()) return;
  const CameraRecord::Mask& mask = record.blocking_mask.Get();
  // The cells are laid out for one width and height, so a mask of another size can't be used. The
  // rectangles from above still apply.
  if (mask.width != device->BlockingMaskWidth() || mask.height != device->BlockingMaskHeight())
    return;
  device->SetBlockingMask(mask.cells);
  device->UpdateBlockingMask();
}

// A side that doesn't know its size fits everything: a camera with width 0 takes any record, and a
// record without a width suits any camera. One known dimension that differs is enough to refuse,
// as with a camera of 640 by 640 and a record of 832 by 800.
bool HasOtherImages(const CameraRecord& record, const CCameraBase& camera) {
  return (camera.image_width > 0 &&
          ValueOr(record.width, camera.image_width) != camera.image_width) ||
         (camera.image_height > 0 &&
          ValueOr(record.height, camera.image_height) != camera.image_height);
}

}  // namespace

void ApplyCameraSettings(const CameraRecord& record, CLumoraCam& camera) {
  // First, because the settings from before come back to a camera that shows its image.
  if (record.video_type.IsSet()) camera.SetVideoType(record.video_type.Get());
  // Read only after the video type is set, as that can bring earlier settings back. The fallbacks
  // below would otherwise be those of the image mode.
  const CameraSettings now = camera.GetSettings();
  camera.SetFrameRate(ValueOr(record.frame_rate, now.frame_rate));
  camera.SetExposure(ValueOr(record.exposure, now.exposure));
  camera.SetThreshold(ValueOr(record.threshold, now.threshold));
  camera.SetIntensity(ValueOr(record.intensity, now.intensity));
  // Two negations, since the record speaks of continuous light and the camera of strobed: true in
  // the record gives false here, and an unset value gives leds_strobed as it was. Whether the LEDs
  // are on isn't stored and stays.
  camera.SetLEDMode(now.leds_on, !ValueOr(record.continuous_illumination, !now.leds_strobed));
  camera.SetIRFilter(ValueOr(record.ir_filter, now.ir_filter));
  camera.SetHighPower(ValueOr(record.high_power, now.high_power));
  const auto device = camera.GetDevice();
  if (device != nullptr && record.fan_off_while_recording.IsSet()) {
    device->SetQuietMode(record.fan_off_while_recording.Get());
  }
  ApplyBlocking(record, camera);
}

bool ApplyCalibrationProfile(const CalibrationProfile& profile, CameraList cameras,
                             ProfileUse use) {
  bool calibrated = false;
  // Taken from the first record that has one, even if its camera isn't present or is skipped
  // further down.
  std::optional<int32_t> frame_rate;
  bool has_settings = false;
  for (const CameraRecord& record : profile.cameras) {
    // Those that were in use come first.
    if (!frame_rate && record.frame_rate.IsSet()) frame_rate = record.frame_rate.Get();
    const auto found = std::ranges::find_if(cameras, [&](const auto& camera) {
      return record.id.IsSet() && camera->GetId() == record.id.Get();
    });
    if (found == cameras.end()) continue;
    CCameraBase& camera = **found;
    if (HasOtherImages(record, camera)) {
      LogWarning("The calibration of camera %d is for images of another size.", camera.GetId());
      continue;
    }
    ApplyCalibration(record, camera);
    calibrated |= camera.calibrated;
    auto* const bound = dynamic_cast<CLumoraCam*>(&camera);
    // Leaves has_settings false as well, so a take that is played doesn't change the frame rate at
    // the end either.
    if (use == ProfileUse::kCalibrationOnly) continue;
    if (bound == nullptr) {
      KeepSettingsForDevice(record, camera);
      continue;
    }
    if (bound->IsVirtual()) {  // The settings are for markers, and it films the scene now.
      ApplyBlocking(record, *bound);
      continue;
    }
    ApplyCameraSettings(record, *bound);
    has_settings = true;
  }
  // Needs a physical camera that has taken its settings; a profile that fits only virtual or
  // absent cameras changes nobody's pace. A file with one camera at 60 also brings a second one,
  // which it doesn't know, from 100 to 60.
  if (has_settings && frame_rate) ApplyFrameRate(*frame_rate, true);  // also to all that it lacks
  return calibrated;
}

bool ReadCameraIdsFromProfile(CArchive& archive, std::vector<int32_t>& ids) {
  ids.clear();
  try {
    const auto profile = LoadCalibrationProfile(archive);
    if (!profile) return false;
    for (const CameraRecord& record : profile->cameras) {
      if (record.id.IsSet()) ids.push_back(record.id.Get());
    }
    // The profile has records of the left out cameras too, so their ids are taken out again: 101
    // and 102 with 101 left out give 102.
    std::erase_if(ids, [&](int32_t id) { return std::ranges::count(profile->left_out, id) > 0; });
  } catch (const ArchiveError& error) {
    // Reading fails before the first id is added, so the list is empty here and the result is
    // false.
    LogWarning("%s", error.what());
  }
  return !ids.empty();
}
