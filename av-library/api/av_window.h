// The host's window, as far as the library needs it, and the plain types that go with it.
#pragma once

#include <cstdint>
#include <functional>
#include <string>
#include <vector>

// Pixels; right and bottom lie just outside.
struct AVRect {
  int32_t left = 0;
  int32_t top = 0;
  int32_t right = 0;
  int32_t bottom = 0;

  int32_t Width() const { return right - left; }
  int32_t Height() const { return bottom - top; }
  bool operator==(const AVRect&) const = default;
};

enum class AVMessageId : uint32_t {
  kGraphEvent = 32769,  // WM_APP + 1: a file has played to its end, or the stream has failed
  kLogText = 32771,     // WM_APP + 3: `text` is a line of the log
  kStepEvent = 32772,   // WM_APP + 4, while converting: an event's code, and its parameters
};

struct AVMessage {
  AVMessageId id;
  std::string text;
  std::string detail;
};

// One setting of a filter, for the host to show and edit as text.
struct AVProperty {
  std::string name;
  std::string description;
  std::string value;
  std::vector<std::string> choices;  // empty: any text
  // False when the text is no value of this setting. Valid until ShowPropertyPages returns.
  std::function<bool(const std::string& value)> set;
};

// The window that owns a device's picture. It must live, with its X11 window, until the device has
// been uninitialised, given another window or destroyed.
class AVWindow {
 public:
  virtual ~AVWindow() = default;

  // The X11 window in which the picture becomes a child; mouse events over the picture reach it.
  // With 0 the device works all the same and shows nothing.
  virtual uintptr_t GetNativeHandle() = 0;
  // In the pixels of the X11 window.
  virtual AVRect GetClientRect() = 0;
  // Called on any thread. Must neither wait nor call the device.
  virtual void PostMessage(AVMessage message) = 0;
  // Modal; called on the thread that called the device.
  virtual void ShowPropertyPages(const std::string& title, std::vector<AVProperty> properties) = 0;
};

// Shows a message to the user, on the thread that called the library.
using AVMessageBox = std::function<void(const std::string& caption, const std::string& text)>;
