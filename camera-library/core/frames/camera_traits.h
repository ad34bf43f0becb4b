#pragma once

#include <algorithm>
#include <iterator>
#include <optional>
#include <type_traits>

// What distinguishes the devices, in one row for each hardware revision.
//
// To add a camera:
// 1. Give it a row below, with a device type of its own. What it doesn't name is usual.
// 2. Derive its class from the model that it resembles most, in devices/models (USB) or
//    devices/ethernet, and override what it does in its own way.
// 3. Enter the class in devices/device_classes.cpp.
// 4. A USB camera also needs a line in devices/usb/usb_ids.h.
// To simulate and test it, give it a row in tools/simulated-cameras/usb/usb_model.cpp and one in
// tests/usb/road/revisions_test.cpp, too.
namespace Vistrel {

struct CameraTraits {
  int revision = 0;
  // By which the input managers tell the camera manager what they have found.
  int device_type = 0;
  bool is_ethernet = false;

  // ---- Device objects ----
  bool stands_alone = true;    // CameraManager::CameraFactory makes it without a device
  int decoding_revision = 0;   // whose class reads its recordings; 0: its own
  int alternate_revision = 0;  // what it becomes with the alternate firmware; 0: nothing else
  int storage_reply = 0;       // bytes that answer every reading of its storage; 0: those asked for
  struct Configuration {
    int width = 640;   // pixels
    int height = 480;  // pixels
    int frame_rate = 100;
  } when_virtual = {};

  // ---- Frames ----
  // A recording with images of this size, in pixels, is taken to be from this revision.
  struct Size {
    int width = 0;
    int height = 0;
    bool operator==(const Size&) const = default;
  } typical_size = {};
  bool has_four_jpeg_qualities = false;  // else two
  bool has_fixed_frame_rates = false;    // and exposures that go with all of them
  bool counts_frames_sent = false;       // not the pulses of its imager
  bool sets_hub_timing = false;          // synchronisation hubs go by its frame rate

  // ---- Settings ----
  bool has_automatic_control = true;  // of gain and exposure
  bool has_gain_steps = false;

  // ---- Calibration with the wand ----
  bool wands_in_precision_mode = false;  // but tracks best in object mode
  // Among which the calibration finds the lens to begin with.
  enum class Lenses { kEarlier, kLater, kOwn } lenses = Lenses::kLater;
  // The one that it is sold with. The focal length is in pixels.
  struct Lens {
    double focal, k1, k2, k3;
  };
  std::optional<Lens> standard_lens = {};
};

inline constexpr CameraTraits kCameraTraits[] = {
    // A device that hasn't told its revision.
    {.revision = 0, .stands_alone = false, .lenses = CameraTraits::Lenses::kEarlier},
    {.revision = 4, .device_type = 1, .lenses = CameraTraits::Lenses::kEarlier},
    {.revision = 5, .device_type = 2, .lenses = CameraTraits::Lenses::kEarlier},
    {.revision = 6, .device_type = 3, .lenses = CameraTraits::Lenses::kEarlier},
    {.revision = 7,
     .device_type = 4,
     .has_fixed_frame_rates = true,
     .lenses = CameraTraits::Lenses::kEarlier},
    {.revision = 8, .device_type = 5, .lenses = CameraTraits::Lenses::kEarlier},
    {.revision = 9, .device_type = 6, .lenses = CameraTraits::Lenses::kEarlier},
    {.revision = 11,
     .device_type = 8,
     .is_ethernet = true,
     .when_virtual = {832, 832, 250},
     .typical_size = {832, 832},
     .has_four_jpeg_qualities = true,
     .has_automatic_control = false,
     .lenses = CameraTraits::Lenses::kOwn,
     .standard_lens = {{776, 0.12066932, -0.15053783, 0.0049657}}},
    {.revision = 12,
     .device_type = 9,
     .alternate_revision = 15,
     .typical_size = {640, 480},
     .has_fixed_frame_rates = true},
    {.revision = 13, .device_type = 10, .stands_alone = false},
    {.revision = 14, .device_type = 11},
    {.revision = 15, .device_type = 12},
    {.revision = 16, .device_type = 13},
    {.revision = 17, .device_type = 14},
    {.revision = 18, .device_type = 15},
    {.revision = 21,
     .device_type = 16,
     .typical_size = {1280, 1024},
     .has_four_jpeg_qualities = true,
     .counts_frames_sent = true,
     .sets_hub_timing = true,
     .has_gain_steps = true,
     .wands_in_precision_mode = true,
     .standard_lens = {{1206, 0.148853, -0.247609, 0.105524}}},
    // An Ethernet device for which the program that uses the library has a class.
    {.revision = 22, .device_type = 17, .is_ethernet = true, .storage_reply = 128},
    {.revision = 23, .device_type = 18, .is_ethernet = true, .has_automatic_control = false},
    {.revision = 24, .device_type = 19, .stands_alone = false},
    {.revision = 25, .device_type = 20, .stands_alone = false, .decoding_revision = 12},
    {.revision = 26,
     .device_type = 21,
     .is_ethernet = true,
     .typical_size = {2048, 2048},
     .has_automatic_control = false},
    {.revision = 27,
     .device_type = 22,
     .stands_alone = false,
     .decoding_revision = 21,
     .counts_frames_sent = true},
};

// Null when no device has this value.
template <typename Value>
constexpr const CameraTraits* FindCameraTraits(Value CameraTraits::*trait,
                                               const std::type_identity_t<Value>& value) {
  const auto found = std::ranges::find(kCameraTraits, value, trait);
  return found != std::end(kCameraTraits) ? found : nullptr;
}

inline constexpr CameraTraits kUsualTraits;

// The usual ones for an unknown revision.
constexpr const CameraTraits& TraitsOf(int revision) {
  const CameraTraits* const found = FindCameraTraits(&CameraTraits::revision, revision);
  return found != nullptr ? *found : kUsualTraits;
}

}  // namespace Vistrel
