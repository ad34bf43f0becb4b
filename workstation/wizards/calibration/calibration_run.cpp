/*
 * Keeps the choices of one calibration (source, wand size, cameras) together with its take, and
 * tracks whether a result still fits them. A changed source or set of cameras drops the samples
 * and the wand module's engine.
 */
#include "workstation/wizards/calibration/calibration_run.h"

#include <algorithm>
#include <utility>

#include "workstation/base/settings.h"
#include "workstation/calibration-modules/wand/wand_module.h"
#include "workstation/doors/doc.h"

namespace {

constexpr char kWandSizeSetting[] = "WandSize";

// By the wand module's type.
constexpr int kWandSizesOfTypes[] = {500, 400, 250, CalibrationRun::kCustomWand};

}  // namespace

void CalibrationRun::SetSource(Source source) {
  if (std::exchange(source_, source) != source) DropSamples();
}

int CalibrationRun::GetWandSize() const {
  // Until a size from the list has been set in this run, the stored setting counts, not the
  // module's type.
  if (!has_set_wand_) return GetSettings().GetInt(kWandSizeSetting, 0);
  const int type = DocGetWandModule()->GetSettings().wandType;
  return type >= 0 && type < std::ssize(kWandSizesOfTypes) ? kWandSizesOfTypes[type] : 0;
}

void CalibrationRun::SetWandSize(int millimetres) {
  GetSettings().SetInt(kWandSizeSetting, millimetres);
  const auto* const type = std::ranges::find(kWandSizesOfTypes, millimetres);
  // Any other size is stored as a setting but leaves the module as it is. 400 has index 1 and
  // becomes type 1.
  if (type == std::end(kWandSizesOfTypes)) return;
  CWandCalibrationSettings settings = DocGetWandModule()->GetSettings();
  // Who calibrates again has mostly moved cameras, so "Refine" is only for the run it is chosen in.
  if (!std::exchange(has_set_wand_, true)) settings.calibrationType = settings.kFull;
  settings.wandType = static_cast<int>(type - kWandSizesOfTypes);
  DocGetWandModule()->SetSettings(settings);
}

void CalibrationRun::SetCameras(const Cameras& cameras) {
  if (std::exchange(cameras_, cameras) != cameras) DropSamples();
}

void CalibrationRun::SetTake(WandTake take) {
  // Also when they are dropped: what was calculated from them no longer fits.
  awaits_calculation_ |= take_.body.GetFrameCount() > 0 || take.body.GetFrameCount() > 0;
  take_ = std::move(take);
}

void CalibrationRun::NoteWandResult() {
  const LockedWandEngine engine = DocGetWandModule()->GetEngine();
  // Once set here, it is not cleared by a later result that keeps the world.
  lacks_floor_ |= engine && engine->IsAccepted() && !engine->GetDisplay().KeepsWorld();
}

void CalibrationRun::DropSamples() {
  SetTake({});
  DocGetWandModule()->DiscardEngine();
}

bool CalibrationRun::IsCalibrated() const {
  // Only three markers ask the module. For the rest a take that awaits its calculation decides.
  return source_ == Source::kThreeMarkers ? DocGetWandModule()->IsResultApplied()
                                          : !awaits_calculation_;
}
