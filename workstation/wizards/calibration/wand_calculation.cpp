/*
 * Runs the wand engine on a worker thread, and hands its result to the document's cameras when
 * asked. The engine's messages pass through a buffer that all calculations share, which is why
 * only one may exist at a time. Results and failure may be read only after has_ended_ is true.
 */
#include "workstation/wizards/calibration/wand_calculation.h"

#include <mutex>
#include <string_view>
#include <utility>

#include "workstation/base/app_mode.h"
#include "workstation/doors/doc.h"
#include "workstation/doors/host.h"
#include "workstation/reconstruction/reconstruct_3d.h"

namespace {

std::mutex engine_output_lock;
std::string engine_output;  // under its lock

void CollectEngineOutput(int, const char* text) {
  constexpr size_t kLongestLine = 200;
  const std::string_view line = std::string_view(text).substr(0, kLongestLine);
  const std::lock_guard guard(engine_output_lock);
  engine_output += line;
  // A line of 300 characters is cut to 200 and loses its line break with the rest, so one is
  // added.
  if (line.size() == kLongestLine && !line.ends_with('\n')) engine_output += '\n';
}

// One marker gives no scale, and the engine's own suits a room.
void HalveDistances(StoredCalibResult& result) {
  constexpr int kTranslation = 22;  // three words, and then the position's three
  for (int word = kTranslation; word < kTranslation + 6; ++word) result.slots[word] /= 2;
}

}  // namespace

WandCalculation::WandCalculation(std::vector<WandCamera> samples, int minimum_cameras)
    : samples_(std::move(samples)) {
  // Set before the thread starts, so that the engine's first messages aren't missed.
  SetOutputCallback(CollectEngineOutput);
  worker_ = std::jthread([this, minimum_cameras](const std::stop_token& cancel) {
    try {
      results_ = CalibrateFromWand(samples_, minimum_cameras, {cancel, {}}, &failure_);
    } catch (const std::exception& error) {
      ReportLine("[ERROR] %s\n", error.what());
      failure_.reason = error.what();
    }
    // Must come last: this atomic store makes the results and the failure visible to the thread
    // that sees it.
    has_ended_ = true;
  });
}

WandCalculation::~WandCalculation() {
  Cancel();
  // Joined before the callback goes, as the engine may write until then. Emptying the buffer keeps
  // old messages out of the next calculation.
  worker_.join();
  SetOutputCallback(nullptr);
  TakeOutput();
}

std::string WandCalculation::TakeOutput() {
  const std::lock_guard guard(engine_output_lock);
  return std::exchange(engine_output, {});
}

bool WandCalculation::Apply() const {
  if (!has_ended_ || IsCancelled() || results_.empty()) return false;
  std::vector<int32_t> calibrated;
  for (size_t i = 0; i < results_.size(); ++i) {
    // Results and samples share their order, so samples_[i] tells whose result this is. A camera
    // that is gone is skipped.
    StoredCalibResult result = results_[i];
    if (CurrentCaptureSpace == CaptureSpace::kFacial) HalveDistances(result);
    const auto camera = DocFindCamera(static_cast<int32_t>(samples_[i].serial), false);
    if (camera == nullptr) continue;
    camera->ApplyCalibResult(result);
    calibrated.push_back(camera->GetId());
  }
  DocTakeOverCalibration(calibrated);
  GetHost().RefreshViews(CurrentAppMode);
  NoteChange(Change::kCalibrations);
  if (CReconstruct3D::IsRunning()) CReconstruct3D::ReloadCameras();
  return true;
}
