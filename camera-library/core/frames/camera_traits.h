#pragma once

#include <algorithm>
#include <iterator>
#include <optional>

// What distinguishes the devices, in one row for each hardware revision.
//
// To add a camera:
// 1. Give it a row below, with a device type of its own. What the row doesn't name is usual.
// 2. Derive its class from the model that it resembles most, in devices/models (USB) or
//    devices/ethernet, and override what it does in its own way.
// 3. Enter the class in devices/device_classes.cpp.
// 4. Enter the ids of a USB camera in devices/usb/usb_ids.h.
// 5. If it loads an image, name that in docs/real-cameras.md.
// To simulate a USB camera and to test it, give it a row in
// tools/simulated-cameras/usb/usb_model.cpp and one in tests/usb/road/revisions_test.cpp.
namespace Vistrel {

struct CameraTraits {
  int revision = 0;
  // By which the input managers tell the camera manager what they have found.
  int device_type = 0;
  bool is_ethernet = false;

  // ---- Imager and lens ----
  struct Imager {
    int width = 0;           // pixels
    int height = 0;          // pixels
    float across = 0;        // millimetres
    float down = 0;          // millimetres
    float focal_length = 0;  // millimetres
  } imager = {};
  // As it is sold, about the centre of the imager.
  struct Lens {
    double fx = 0;  // pixels
    double fy = 0;  // pixels
    double k1 = 0, k2 = 0, k3 = 0;
  };
  std::optional<Lens> lens = {};

  // ---- Frames ----
  struct FrameRates {  // frames per second
    int imager = 0;
    int lowest = 25;
    int highest = 100;
  } frame_rates = {};
  bool has_fixed_frame_rates = false;    // and exposures that go with all of them
  bool counts_frames_sent = false;       // not the pulses of its imager
  bool sets_hub_timing = false;          // synchronisation hubs go by its frame rate
  bool has_four_jpeg_qualities = false;  // else two

  // ---- Settings ----
  bool has_automatic_control = true;  // of gain and exposure
  bool has_gain_steps = false;

  // ---- Device objects and recordings ----
  bool stands_alone = true;        // CameraManager::CameraFactory makes it without a device
  bool keeps_size_alone = false;   // else it has 640 x 480 pixels then
  int alternate_revision = 0;      // what it becomes with the alternate firmware; 0: nothing else
  int decoding_revision = 0;       // whose class reads its recordings; 0: its own
  bool is_taken_for_size = false;  // recordings of its image size are taken to be from it
  int storage_reply = 0;  // bytes that answer every reading of its storage; 0: those asked for

  // ---- Calibration with the wand ----
  bool wands_in_precision_mode = false;  // but tracks best in object mode
  // Among which the calibration finds the lens to begin with; a lens in the row goes before them.
  enum class WandLenses { kEarlier, kLater, kNone } wand_lenses = WandLenses::kLater;
  std::optional<Lens> wand_lens = {};
};

// What several rows have in common.
inline constexpr CameraTraits::Lens kKestrelR2Lens{740, 740, 0.1429f, -0.1577f, 0};
inline constexpr CameraTraits::Lens kNodwiseLens{630, 630, 0.06148224f, -0.6844258f, 0.01431334f};
inline constexpr CameraTraits::Lens kHarrierLens{776, 776, 0.12066932022571564,
                                                 -0.15053783357143402, 0.004965700209140778};

// clang-format off
inline constexpr CameraTraits kCameraTraits[] = {
    // A device that hasn't told its revision.
    {.revision = 0, .stands_alone = false, .wand_lenses = CameraTraits::WandLenses::kEarlier},
    {.revision = 4, .device_type = 1,
     .imager = {353, 288, 2.2f, 1.8f, 3.7f}, .lens = {{585, 585, 0.30230388f, -0.83249468f, 0}},
     .frame_rates = {.imager = 100}, .wand_lenses = CameraTraits::WandLenses::kEarlier},
    {.revision = 5, .device_type = 2,
     .imager = {353, 288, 2.2f, 1.8f, 2.1f}, .lens = {{425, 426, -0.37392101f, 0.41904700f, 0}},
     .frame_rates = {.imager = 120}, .wand_lenses = CameraTraits::WandLenses::kEarlier},
    {.revision = 6, .device_type = 3,
     .imager = {353, 288, 2.2f, 1.8f, 2.6f},
     .frame_rates = {.imager = 120}, .wand_lenses = CameraTraits::WandLenses::kEarlier},
    {.revision = 7, .device_type = 4,
     .imager = {640, 480, 3.84f, 2.88f, 4.615f}, .lens = {{759, 759, 0.0424f, 0.08109f, 0}},
     .frame_rates = {.imager = 100}, .has_fixed_frame_rates = true,
     .wand_lenses = CameraTraits::WandLenses::kEarlier},
    {.revision = 8, .device_type = 5,
     .imager = {640, 480, 3.84f, 2.88f, 4.9f}, .lens = {{759, 759, 0.0424f, 0.08109f, 0}},
     .frame_rates = {.imager = 100}, .wand_lenses = CameraTraits::WandLenses::kEarlier},
    {.revision = 9, .device_type = 6,
     .imager = {640, 480, 3.84f, 2.88f, 3.99f}, .lens = kNodwiseLens,
     .frame_rates = {.imager = 120}, .wand_lenses = CameraTraits::WandLenses::kEarlier},
    {.revision = 11, .device_type = 8, .is_ethernet = true,
     .imager = {832, 832, 6.1568f, 6.1568f}, .lens = kHarrierLens,
     .frame_rates = {250, 30, 250}, .has_four_jpeg_qualities = true,
     .has_automatic_control = false, .keeps_size_alone = true, .is_taken_for_size = true,
     .wand_lenses = CameraTraits::WandLenses::kNone,
     .wand_lens = {{776, 776, 0.12066932, -0.15053783, 0.0049657}}},
    {.revision = 12, .device_type = 9,
     .imager = {640, 480, 3.84f, 2.88f, 4.615f}, .lens = kKestrelR2Lens,
     .frame_rates = {.imager = 100}, .has_fixed_frame_rates = true,
     .alternate_revision = 15, .is_taken_for_size = true},
    {.revision = 13, .device_type = 10, .stands_alone = false},
    {.revision = 14, .device_type = 11,
     .imager = {640, 480, 3.84f, 2.88f, 4.615f}, .lens = kKestrelR2Lens,
     .frame_rates = {.imager = 120}},
    {.revision = 15, .device_type = 12,
     .imager = {640, 480, 3.84f, 2.88f, 4.615f}, .lens = kKestrelR2Lens,
     .frame_rates = {.imager = 120}},
    {.revision = 16, .device_type = 13,
     .imager = {640, 480, 3.84f, 2.88f, 4.615f}, .lens = kKestrelR2Lens,
     .frame_rates = {.imager = 120}},
    {.revision = 17, .device_type = 14,
     .imager = {640, 480, 3.84f, 2.88f, 4.615f}, .lens = kKestrelR2Lens,
     .frame_rates = {.imager = 120}},
    {.revision = 18, .device_type = 15,
     .imager = {640, 480, 3.84f, 2.88f, 3.99f}, .lens = kNodwiseLens,
     .frame_rates = {.imager = 120}},
    {.revision = 21, .device_type = 16,
     .imager = {1280, 1024, 6.144f, 4.9152f, 4.615f}, .lens = kKestrelR2Lens,
     .frame_rates = {120, 30, 120}, .counts_frames_sent = true, .sets_hub_timing = true,
     .has_four_jpeg_qualities = true, .has_gain_steps = true, .is_taken_for_size = true,
     .wands_in_precision_mode = true,
     .wand_lens = {{1206, 1206, 0.148853, -0.247609, 0.105524}}},
    // An Ethernet device for which the program that uses the library has a class.
    {.revision = 22, .device_type = 17, .is_ethernet = true, .stands_alone = false,
     .storage_reply = 128},
    // The synchronisation device, which is a camera of revision 11 without an imager.
    {.revision = 23, .device_type = 18, .is_ethernet = true,
     .imager = {832, 832, 6.1568f, 6.1568f}, .lens = kHarrierLens,
     .frame_rates = {250, 30, 250}, .has_automatic_control = false},
    {.revision = 24, .device_type = 19, .stands_alone = false},
    {.revision = 25, .device_type = 20,
     .imager = {640, 480, 3.84f, 2.88f, 4.615f}, .lens = kKestrelR2Lens,
     .frame_rates = {.imager = 120}, .stands_alone = false, .decoding_revision = 12},
    // Its lens is taken to see as much as that of revision 11.
    {.revision = 26, .device_type = 21, .is_ethernet = true,
     .imager = {2048, 2048, 6.1568f, 6.1568f},
     .lens = {{1910, 1910, kHarrierLens.k1, kHarrierLens.k2, kHarrierLens.k3}},
     .frame_rates = {250, 30, 250}, .has_automatic_control = false, .is_taken_for_size = true},
    {.revision = 27, .device_type = 22,
     .imager = {1280, 1024, 6.144f, 4.9152f, 4.615f}, .lens = kKestrelR2Lens,
     .frame_rates = {120, 30, 120}, .counts_frames_sent = true,
     .stands_alone = false, .decoding_revision = 21},
};
// clang-format on

inline constexpr CameraTraits kUsualTraits;

// The usual ones for an unknown revision.
constexpr const CameraTraits& TraitsOf(int revision) {
  const auto found = std::ranges::find(kCameraTraits, revision, &CameraTraits::revision);
  return found != std::end(kCameraTraits) ? *found : kUsualTraits;
}

}  // namespace Vistrel
