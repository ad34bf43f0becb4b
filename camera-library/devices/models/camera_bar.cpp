/*
 * Turns the settings of two or three imagers into register writes and messages for the one device
 * they share. A BarImager setter, run on the bar or on a child, gets the device's owner from
 * Bar(), notes the value there and writes the imager's own bits or registers. Exposure, intensity,
 * filter, running state and continuous light meet in UpdateSharedSettings, which works out the
 * common light under settings_mutex_ and sends what has changed. Once the bar is gone, Bar() gives
 * a child null and its setters send nothing.
 */
#include "camera-library/devices/models/camera_bar.h"

#include <algorithm>
#include <cmath>
#include <string>
#include <utility>

#include "camera-library/devices/camera_command.h"
#include "camera-library/devices/models/model_values.h"
#include "camera-library/devices/models/sync_registers.h"

namespace Vistrel {
namespace {

// Where the device keeps what each imager has of its own.
struct BarImagerPlaces {
  int address;      // on the serial bus
  int field_shift;  // of its three bits in the shared registers
  int threshold_register;
  int mask_register;
};
// Indexed by imager number. A two-imager bar uses the first and last rows.
constexpr BarImagerPlaces kBarImagers[] = {{0xB0, 4, 6, 30}, {0x90, 8, 5, 38}, {0xB8, 0, 13, 21}};

enum BarRegister : int {
  kBarOptions = 2,
  kBarVideoType = 3,
  kBarLight = 4,
  kBarRun = 16,
  kBarGrayscaleDecimation = 24,
  kBarSyncSource = 27,
  kBarSyncOutput = 28,
  kBarSyncPeriod = 33,
  kBarSyncOffset = 34,
};
enum BarOption : int { kFirstOption = 1, kHighQuality = 2, kFilterIn = 4, kThirdImager = 8 };
enum BarLightSwitch : int { kLightsOn = 0x00F, kContinuousLight = 0x080, kVisibleImager = 0x400 };

// Each row holds a goggle type, half the video frame rate and a sync offset in ticks. Type 2 at
// 240 frames a second finds the row for 120, with 1067.
constexpr GoggleTiming kBarGoggleTimings[] = {
    {1, 85, 4474},  {1, 90, 3816},  {1, 96, 3100}, {1, 100, 2686}, {1, 105, 2259}, {1, 120, 1067},
    {1, 166, 4776}, {1, 200, 2729}, {2, 60, 9345}, {2, 85, 4453},  {2, 90, 3787},  {2, 96, 3087},
    {2, 100, 2669}, {2, 120, 1067}, {3, 90, 3839}, {3, 96, 3135},  {3, 100, 2716}, {3, 120, 1107},
};

// Holds a value at the ends of the sixteen-bit range instead of letting it wrap: 78375 becomes
// 65535, where its low sixteen bits alone would be 12839.
int SaturatedWord(double value) { return std::clamp(RegisterValue(value), 0, 0xFFFF); }

}  // namespace

// ---- Any imager ----

// Imagers that send compressed images take turns.
int BarImager::FrameIDStep() const {
  const auto bar = Bar();
  if (!bar || bar->imagers_[ImagerIndex()].video_type != eVideoMode::kMJPEG) return 1;
  // The mode may change between the check above and the count, which could then be 0, so the step
  // is held at 1 or more.
  return std::max(bar->MJPEGImagerCount(), 1);
}

// The mask covers just this imager's bits, so its neighbours keep theirs. Starting imager 0 writes
// 0x0010 under mask 0x0070; stopping imager 1 writes 0 under mask 0x0700.
void BarImager::WriteField(CameraRev16& bar, int reg, int value) const {
  const int shift = kBarImagers[ImagerIndex()].field_shift;
  bar.FPGAMaskedRegWrite(reg, 7 << shift, (value & 7) << shift);
}

void BarImager::InitializeImager() {
  // Set before the call below, because the bar's Internal_SetIRFilter ignores its argument and
  // reads the stored state.
  ir_filter_ = true;
  exposure_ = 50;
  Internal_SetIRFilter(true);
  Internal_SetGrayscaleDecimation(0);
}

void BarImager::SetRunning(bool running) {
  running_ = running;
  const auto bar = Bar();
  if (!bar) return;
  // Noted before UpdateSharedSettings, which lights the scene only while some imager runs.
  bar->imagers_[ImagerIndex()].running = running;
  WriteField(*bar, kBarRun, running);
  bar->UpdateSharedSettings();
}

void BarImager::Internal_SetExposure(int value) {
  exposure_ = value;
  const auto bar = Bar();
  if (!bar) return;
  bar->imagers_[ImagerIndex()].exposure = value;
  bar->UpdateSharedSettings();
}

void BarImager::Internal_SetThreshold(int value) {
  threshold_ = value;
  if (const auto bar = Bar()) {
    bar->WriteRegister(kBarImagers[ImagerIndex()].threshold_register, 16, value);
  }
}

void BarImager::Internal_SetIntensity(int value) {
  intensity_ = value;
  const auto bar = Bar();
  if (!bar) return;
  // The bar's copy drives the light, so the last imager to set it decides for the whole bar. The
  // child's own copy is what Intensity() falls back on without a bar.
  bar->intensity_ = value;
  bar->UpdateSharedSettings();
}

void BarImager::Internal_SetContinuousIR(bool on) {
  const auto bar = Bar();
  if (!bar) return;
  bar->continuous_ir_ = on;
  bar->UpdateSharedSettings();
}

void BarImager::Internal_SetMJPEGQuality(int quality) {
  const auto bar = Bar();
  if (!bar) return;
  bar->mjpeg_quality_ = quality;
  // One bit serves the whole bar: 51 sets it, 50 clears it.
  bar->FPGAMaskedRegWrite(kBarOptions, kHighQuality, quality > 50 ? kHighQuality : 0);
}

void BarImager::Internal_SetAGC(bool on) {
  agc_ = on;
  const auto bar = Bar();
  if (!bar) return;
  std::lock_guard guard(bar->settings_mutex_);  // or another imager might end the access early
  // UpdateSharedSettings sends exposures under the same mutex, so none of them can fall between
  // begin and end.
  bar->BeginImagerWrites();
  bar->WriteWordAt(kBarImagers[ImagerIndex()].address, kImagerGainControl, on ? 2 : 0);
  bar->EndImagerWrites();
}

void BarImager::Internal_SetVideoType(eVideoMode /*mode*/) {
  // The argument is ignored because the bar's override may have stored another mode. Callers must
  // have set video_type_ before.
  const eVideoMode mode = video_type_;
  if (const auto bar = Bar()) {
    bar->imagers_[ImagerIndex()].video_type = mode;
    WriteField(*bar, kBarVideoType, static_cast<int>(mode));
  }
  UpdateImageWindow();
}

void BarImager::Internal_SetGrayscaleDecimation(int value) {
  grayscale_decimation_ = value;
  if (const auto bar = Bar()) WriteField(*bar, kBarGrayscaleDecimation, value);
  UpdateImageWindow();
}

void BarImager::WriteMaskRegister(int offset, int value) {
  if (const auto bar = Bar()) {
    // The offset counts from the imager's first mask register, so offset 2 of imager 1 is register
    // 40.
    bar->WriteRegister(kBarImagers[ImagerIndex()].mask_register + offset, 16, value);
  }
}

// ---- The bar ----

CameraRev16::CameraRev16(int class_revision) : BarImager(class_revision) {
  // The filter step of InitializeImager already runs UpdateSharedSettings, before
  // Internal_SetExposure(50), and would otherwise find 0 here.
  imagers_[0].exposure = Exposure();
}

void CameraRev16::EndCalls() {
  // Cut first, so that the children's Bar() gives null before the bar is taken down any further.
  tether_.Cut();
  BarImager::EndCalls();
}

// Whoever calls the bar itself keeps it alive.
std::shared_ptr<CameraRev16> CameraRev16::Bar() const {
  // The owner is empty, so this pointer counts no reference and holding it does not keep the bar
  // alive.
  return {std::shared_ptr<void>(), const_cast<CameraRev16*>(this)};
}

// The serial number sent here is just the imager's number, until Internal_PopulateKnownConfigInfo
// derives one from the bar's. The receiver is registered last, so that no frame reaches a child
// that lacks its size or its bar. The input must outlive the child, whose EndCalls uses it again.
void CameraRev16::AddChild(CameraRev16Child& child, int imager, cInputBase& input) {
  imagers_.at(imager).child = child.tether_.Weak();
  child.bar_ = tether_.Weak();
  child.imager_ = imager;
  child.shared_input_ = &input;
  child.KeepInput(input);
  child.SendVirtualConfigurationData({.name = FamilyName(),
                                      .width = traits_.imager.width,
                                      .height = traits_.imager.height,
                                      .frameRate = 100,
                                      .revision = 16,
                                      .serial = imager});
  input.SetImagerReceiver(imager, &child);
}

// The lock keeps a child alive during its visit. Imager 0 and freed children have empty pointers
// and are skipped.
template <typename Visit>
void CameraRev16::ForEachChild(Visit&& visit) {
  for (const Imager& imager : imagers_) {
    if (const auto child = imager.child.lock()) visit(*child);
  }
}

std::string CameraRev16::ImagerName(int imager) const {
  // Letters follow the imagers present: imager 2 is c on a three-imager bar but b on a two-imager
  // one.
  const char letter = HasThirdImager() || imager == 0 ? "abc"[imager] : 'b';
  return std::string(FamilyName()) + ' ' + std::to_string(Serial()) + letter;
}

int CameraRev16::MJPEGImagerCount() const {
  return static_cast<int>(std::ranges::count_if(
      imagers_, [](const Imager& imager) { return imager.video_type == eVideoMode::kMJPEG; }));
}

void CameraRev16::IncomingDisconnect() {
  BarImager::IncomingDisconnect();
  ForEachChild([](CameraRev16Child& child) { child.IncomingDisconnect(); });
}

void CameraRev16::Internal_Shutdown() {
  BarImager::Internal_Shutdown();
  IncomingDisconnect();  // the children get no frames any more
}

void CameraRev16::Internal_PopulateKnownConfigInfo() {
  SetImagerSize(traits_.imager.width, traits_.imager.height);
  SetName(ImagerName(0));
  // The children build their names and serial numbers from the bar's serial number, which must be
  // known by now.
  ForEachChild([](CameraRev16Child& child) { child.Internal_PopulateKnownConfigInfo(); });
}

// A child that somebody holds keeps its threshold and running state when the device is initialised
// again; one without references starts afresh. The bar's own imager comes first, since its filter
// step moves the filter that a held child then puts back. Intensity belongs to the whole bar and
// returns to 15 either way.
void CameraRev16::Internal_InitializeCamera() {
  BarImager::Internal_InitializeCamera();
  FPGAMaskedRegWrite(kBarOptions, kThirdImager, HasThirdImager() ? kThirdImager : 0);
  FPGAMaskedRegWrite(kBarOptions, kFirstOption, 0);
  InitializeImager();
  SetState(eCameraState::kInitialized);
  ForEachChild([](CameraRev16Child& child) {
    if (child.RefCount() == 0) {
      child.Internal_InitializeCamera();
    } else {
      child.Internal_SetIRFilter(child.IRFilter());  // which the bar has just moved
    }
  });
  Internal_SetIntensity(15);
  Internal_SetExposure(50);
  ApplyManagerSyncSettings();
}

void CameraRev16::Internal_SetVideoType(eVideoMode mode) {
  video_type_ = mode == eVideoMode::kObject ? eVideoMode::kPrecision : mode;
  BarImager::Internal_SetVideoType(mode);
}

void CameraRev16::Internal_SetIRFilter(bool /*on*/) { WriteFilter(IRFilter()); }

// UpdateSharedSettings does not see the argument but asks imager 1 for IRFilter(), so the child
// must have stored its new state before this call.
void CameraRev16::WriteFilter(bool on) {
  if (IsFilterSwitchEnabled()) FPGAMaskedRegWrite(kBarOptions, kFilterIn, on ? kFilterIn : 0);
  UpdateSharedSettings();
}

// ---- Exposures and light ----

void CameraRev16::UpdateSharedSettings() {
  constexpr int kContinuousExposure = 490;
  // Without its filter imager 1 films the visible scene, and has no use for the light.
  const auto middle = imagers_[1].child.lock();
  // Taken after the child was locked, so the mutex is free again before the reference to the child
  // is dropped.
  std::lock_guard guard(settings_mutex_);
  const bool visible = middle != nullptr && !middle->IRFilter();

  int lit_exposure = imagers_[0].exposure;
  bool any_running = false;
  for (int i = 0; i < std::ssize(imagers_); ++i) {
    if (!HasImager(i)) continue;
    Imager& imager = imagers_[i];
    const int exposure = imager.exposure;
    // The noted value starts at -1, so the first update sends the exposure of each imager present,
    // and later ones just the changes.
    if (std::exchange(imager.sent_exposure, exposure) != exposure) {
      WriteMessage({0x26, kBarImagers[i].address, kImagerExposure, exposure >> 8, exposure});
    }
    // With exposures 50, 100 and 50 the light is set for 100. Once imager 1 loses its filter, it
    // is set for 50.
    if (i != 1 || !visible) lit_exposure = std::max(lit_exposure, exposure);
    any_running = any_running || imager.running;
  }

  const bool continuous = continuous_ir_;
  const int intensity = intensity_;
  // The light goes out until the driver has the lower level that continuous light needs.
  if (continuous && !(sent_light_switches_ & kContinuousLight)) WriteRegister(kBarLight, 16, 0);
  WriteLightLevels(continuous ? kContinuousExposure : lit_exposure, intensity);

  const int switches = (visible ? kVisibleImager : 0) | (continuous ? kContinuousLight : 0) |
                       (any_running && intensity != 0 ? kLightsOn : 0);
  // The zero that may have been written above is not noted, but the new switches then hold
  // kContinuousLight, which the noted ones lack, so they are sure to be sent.
  if (std::exchange(sent_light_switches_, switches) != switches) {
    WriteRegister(kBarLight, 16, switches);
  }
}

// The longer the light is on, the less current it may have.
void CameraRev16::WriteLightLevels(int exposure, int intensity) {
  const auto strength = static_cast<float>(intensity);
  // For exposure 100 and intensity 15 the power is about 0.0402 and the drive 22.8, sent as 22;
  // the other level is 186.7 - 20.5, sent as 166. Below 50 the exposure no longer counts.
  const float drive = exposure >= 50
                          ? std::pow(static_cast<float>(exposure), -0.698f) * strength * 37.88f
                          : strength * 2.543f;
  const auto level = [](float value) { return std::clamp(RegisterValue(value), 0, 255); };
  const std::array levels{level(186.7f - 0.8987f * drive), level(drive)};
  if (std::exchange(sent_light_levels_, levels) == levels) return;
  WriteMessage({0x23, 0x50, 0x00, levels[0]});
  WriteMessage({0x23, 0x50, 0x10, levels[1]});
}

// ---- Synchronisation ----

cSyncFeatures CameraRev16::SyncFeatures() const { return UsbSyncFeatures(); }

void CameraRev16::Internal_ApplySyncSettings(const sSyncSettings& settings,
                                             const sSyncSettings& /*previous*/) {
  constexpr int kSyncIn = 2;
  constexpr double kClock = 627000;  // Hz of the period register
  constexpr double kTick = 0.997;    // microseconds of the offset register
  if (settings.mode == eSyncMode::kDefault) {
    WriteRegister(kBarSyncSource, 16, 5);
    WriteRegister(kBarSyncOutput, 16, 4);
    WriteRegister(kBarSyncPeriod, 16, 5225);
    WriteRegister(kBarSyncOffset, 16, 0);
  } else if (settings.mode == eSyncMode::kCustom) {
    // Zero can't be divided by, so a frequency that isn't positive stands for 120 Hz, which gives
    // the default period of 5225.
    const double rate = settings.internalSyncFrequency > 0 ? settings.internalSyncFrequency : 120;
    // The divider sits above four trigger bits: divider 2 with trigger 3 gives 0x23.
    WriteRegister(kBarSyncSource, 16,
                  settings.inputSource == kSyncIn
                      ? settings.inputDivider << 4 | settings.inputTrigger
                      : settings.inputSource);
    WriteRegister(kBarSyncOutput, 16, SyncOutputBits(settings));
    WriteRegister(kBarSyncPeriod, 16, SaturatedWord(kClock / rate));
    WriteRegister(kBarSyncOffset, 16, SaturatedWord(settings.globalSyncOffset / kTick));
  } else if (settings.mode == eSyncMode::kGoggles) {
    ApplyGoggleMode(settings);
  }
}

void CameraRev16::ApplyGoggleMode(const sSyncSettings& settings) {
  const double rate = settings.videoFrameRate, half = rate / 2;
  // Looked up before the first write, so an exception from here leaves the registers as they were.
  double offset = GoggleOffset(settings, settings.videoFrameRate / 2, kBarGoggleTimings);
  IncomingDebugMsg("\r\n");
  IncomingDebugMsg(GoggleStepText(1, offset));
  // Each unit of exposure below 48 takes about 17.1 ticks off: 1067 at exposure 28 becomes about
  // 725.
  offset -= (48.0 - settings.cameraExposure) * 1.704e-05 / 9.97e-07;
  IncomingDebugMsg(GoggleStepText(2, offset));
  if (offset < 0) {
    // Moves a negative offset on by one period, as SaturatedWord would make it 0. At 240 frames a
    // second the period is that of 120 Hz, 8325 ticks, so -100 becomes 8225.
    offset += 1 / (rate <= 120.5 ? rate : half) / 1.001e-06;
    IncomingDebugMsg(GoggleStepText(4, offset));
  }
  WriteRegister(kBarSyncOffset, 16, SaturatedWord(offset));
  WriteRegister(kBarSyncOutput, 16, 1);
  if (half >= 120.5) RefuseVideoFrequency();
  WriteRegister(kBarSyncSource, 16, half <= 60.25 ? 18 : 20);
}

// ---- A child ----

void CameraRev16Child::EndCalls() {
  // Frames are stopped before the tether is cut and the base ends its calls. The input must still
  // exist here.
  if (shared_input_ != nullptr) shared_input_->SetImagerReceiver(imager_, nullptr);
  tether_.Cut();
  BarImager::EndCalls();
}

std::string CameraRev16Child::DevicePath() const {
  const auto bar = Bar();
  return bar ? bar->DevicePath() : std::string();
}

int CameraRev16Child::ConnectionType() const {
  const auto bar = Bar();
  return bar ? bar->ConnectionType() : InputManager::kNone;
}

int CameraRev16Child::FrameDecimation() const {
  const auto bar = Bar();
  return bar ? bar->FrameDecimation() : BarImager::FrameDecimation();
}

int CameraRev16Child::Intensity() const {
  const auto bar = Bar();
  return bar ? bar->Intensity() : BarImager::Intensity();
}

int CameraRev16Child::MJPEGQuality() const {
  const auto bar = Bar();
  return bar ? bar->MJPEGQuality() : BarImager::MJPEGQuality();
}

bool CameraRev16Child::ContinuousIR() const {
  const auto bar = Bar();
  return bar && bar->ContinuousIR();
}

void CameraRev16Child::SetFrameDecimation(int value) {
  // Without a bar the value is dropped, and FrameDecimation goes on giving the child's own.
  if (const auto bar = Bar()) bar->SetFrameDecimation(value);
}

void CameraRev16Child::SetIntensity(int value) {
  if (const auto bar = Bar()) bar->SetIntensity(value);
}

void CameraRev16Child::SetContinuousIR(bool on) {
  if (const auto bar = Bar()) bar->SetContinuousIR(on);
}

void CameraRev16Child::Internal_SetIRFilter(bool on) {
  const auto bar = Bar();
  // Imager 2 has no filter switch, so the call from InitializeImager does nothing for it.
  if (bar && IsFilterSwitchAvailable()) bar->WriteFilter(on);
}

// Bit 31 or 30 tells the imager's serial number from the bar's.
void CameraRev16Child::Internal_PopulateKnownConfigInfo() {
  const auto bar = Bar();
  if (!bar) return;
  SetImagerSize(traits_.imager.width, traits_.imager.height);
  SetName(bar->ImagerName(imager_));
  // For a bar numbered 77, or 0x4D, imager 1 gets 0x8000004D, which is negative as an int, and
  // imager 2 gets 0x4000004D.
  serial_ = bar->Serial() | 1 << (32 - imager_);
}

void CameraRev16Child::Internal_InitializeCamera() {
  BarImager::Internal_InitializeCamera();
  InitializeImager();
  Internal_SetIntensity(15);
  Internal_SetExposure(50);
  Internal_Stop(true);
  // The child was built with revision 16, whichever bar it belongs to.
  if (const auto bar = Bar()) revision_ = bar->Revision();
  SetState(eCameraState::kInitialized);
}

void CameraRev16Child::PutToRest() {
  // The device belongs to the bar, so a child that is let go returns to its starting settings
  // while the other imagers carry on.
  if (!IsDisconnected()) Reinitialize();
}

}  // namespace Vistrel
