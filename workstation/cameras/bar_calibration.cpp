/*
 * Reads the calibration stored on a camera bar and applies it to those of its imagers that have
 * none. Imager 0 stands for its bar, so the storage is read once per bar, and the others are
 * matched to it by device path. An ArchiveError ends in a warning for that bar, and the loop goes
 * on to the next.
 */
#include "workstation/cameras/bar_calibration.h"

#include <cstdint>
#include <string>
#include <vector>

#include "camera-library/core/toolkit/serializer.h"
#include "camera-library/devices/camera.h"
#include "workstation/base/archive.h"
#include "workstation/base/log.h"
#include "workstation/cameras/camera_profile.h"
#include "workstation/cameras/lumora_camera.h"

namespace {

constexpr const char* kFactoryCalibrationFile = "calibration.cal";

// Throws an ArchiveError when there is none to be had.
CalibrationProfile ReadFactoryCalibration(Vistrel::Camera& bar) {
  Core::cSerializer file;
  std::vector<uint8_t> bytes(bar.LoadFile(kFactoryCalibrationFile, file));
  file.ReadData(bytes.data(), bytes.size());
  // The archive gets a view, so the bytes have to stay alive until the profile is loaded.
  CArchive archive(std::span<const uint8_t>(bytes), kFactoryCalibrationFile);
  auto profile = LoadCalibrationProfile(archive);
  if (!profile) throw ArchiveDataError("The file is missing, or the storage can't be read.");
  return *std::move(profile);
}

void CalibrateImagers(Vistrel::Camera& bar, CameraList imagers) {
  try {
    ApplyCalibrationProfile(ReadFactoryCalibration(bar), imagers, ProfileUse::kCalibrationOnly);
  } catch (const ArchiveError& error) {
    LogWarning("\"%s\" of %s can't be used: %s", kFactoryCalibrationFile, bar.Name().c_str(),
               error.what());
    // Without a profile the loop below would warn again about each imager.
    return;
  }
  for (const auto& imager : imagers) {
    if (imager->calibrated) continue;
    LogWarning("\"%s\" holds no calibration for %s.", kFactoryCalibrationFile,
               imager->name.c_str());
  }
}

}  // namespace

void UseBarCalibrations(std::span<const std::shared_ptr<CLumoraCam>> cameras) {
  for (const auto& camera : cameras) {
    const auto bar = camera->GetDevice();
    if (bar == nullptr || !bar->IsTBar() || bar->ImagerIndex() != 0) continue;
    std::vector<std::shared_ptr<CCameraBase>> imagers;
    for (const auto& other : cameras) {
      const auto device = other->GetDevice();
      // An imager that is already calibrated keeps what it has.
      if (!other->calibrated && device != nullptr && device->DevicePath() == bar->DevicePath()) {
        imagers.push_back(other);
      }
    }
    // A bar with nothing left to calibrate isn't read, which saves the wait for the device.
    if (!imagers.empty()) CalibrateImagers(*bar, imagers);
  }
}
