/*
 * Supplies the wand settings' defaults and keeps the copy that several threads share. Readers get
 * a snapshot made under the lock, so a later change doesn't reach them until they ask again.
 * Assign corrects what it stores, so the range and the lengths needn't be checked by readers.
 */
#include "workstation/calibration-modules/wand-engine/wand_settings.h"

#include <algorithm>
#include <iterator>
#include <utility>

#include "workstation/calibration-modules/modules/module_interface.h"

namespace {

struct StandardWand {
  double length;  // metres
  double center_offset;
};
// By wand type.
constexpr StandardWand kStandardWands[] = {{0.5, 0.175}, {0.4, 0.14}, {0.25, 0.0875}};

}  // namespace

void CWandCalibrationSettings::SetDefaults() {
  *this = {};
  cModuleInterface& host = GetModuleHost();
  host.GetSetting("QuellinType", &wandType);
  host.GetSetting("QuellinLength", &wandLength);
  host.GetSetting("QuellinCenterOffset", &wandCenterOffset);
}

double CWandCalibrationSettings::GetNearerOffset() const {
  // A middle marker at 0.325 of 0.5 gives 0.175. An offset at or beyond the length is returned
  // unchanged, as the minimum would be zero or negative.
  const double from_other_end = wandLength - wandCenterOffset;
  return from_other_end > 0 ? std::min(wandCenterOffset, from_other_end) : wandCenterOffset;
}

SharedWandSettings::SharedWandSettings() {
  CWandCalibrationSettings defaults;
  defaults.SetDefaults();
  Assign(defaults);
}

CWandCalibrationSettings SharedWandSettings::Get() const {
  std::lock_guard guard(lock_);
  return settings_;
}

void SharedWandSettings::Assign(const CWandCalibrationSettings& settings) {
  std::lock_guard guard(lock_);
  settings_ = settings;
  settings_.samplingSpeed = std::clamp(settings.samplingSpeed, 0, 100);
  // Types 3 and 4 have no entry and keep the lengths given.
  if (settings.wandType >= 0 && settings.wandType < std::ssize(kStandardWands)) {
    settings_.wandLength = kStandardWands[settings.wandType].length;
    settings_.wandCenterOffset = kStandardWands[settings.wandType].center_offset;
  }
}

bool SharedWandSettings::TakeRequest(bool CWandCalibrationSettings::*request) {
  std::lock_guard guard(lock_);
  // Reading and clearing share one lock, so no request set in between is lost.
  return std::exchange(settings_.*request, false);
}
