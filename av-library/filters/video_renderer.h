// A renderer for other programs: draws pictures into an X11 window of its own and logs when each
// was drawn. Without a display it only logs.
#pragma once

#include <fstream>
#include <mutex>
#include <optional>
#include <vector>

#include "av-library/common/results.h"
#include "av-library/common/x_connection.h"
#include "av-library/filters/element.h"

namespace mediaweave {

// Any thread may call it.
class DSWindow {
 public:
  enum EventCode { kUserAbort = 2, kActivate = 0x13 };
  enum Side { kSource, kTarget };

  explicit DSWindow(std::function<void(EventCode code, int parameter)> notify)
      : notify_(std::move(notify)) {}
  ~DSWindow();

  // Takes the video's size, and resets both rectangles.
  void Activate(PictureSize video_size);
  void Deactivate();
  // Shows the window the first time, unless auto-show is off or the user has closed it.
  void Draw(GstBuffer* picture);

  uintptr_t Handle();
  void SetAutoShow(bool show);
  void HideCursor(bool hide);
  // Nothing stands for the default, the whole video. A source rectangle must lie within that.
  Result SetRect(Side side, std::optional<AVRect> rect);
  AVRect GetRect(Side side);
  AVRect GetDefaultRect();
  // The source rectangle of the current picture, packed, bottom row first; empty without one.
  std::vector<uint8_t> GetStaticImage();

 private:
  void OnEvent(const _XEvent& event);
  // These need the lock.
  void OpenWindow();
  void ApplyCursor();
  void Paint();

  std::function<void(EventCode, int)> notify_;
  std::mutex mutex_;
  std::unique_ptr<XConnection> connection_;
  uintptr_t window_ = 0;
  PictureSize video_size_;
  AVRect rects_[2];
  Ref<GstBuffer> picture_;
  std::vector<uint32_t> screen_pixels_;
  bool auto_show_ = true;
  bool cursor_hidden_ = false;
  bool was_shown_ = false;  // since the activation
};

class DSRendererFilter : public SinkFilter {
 public:
  static constexpr char kTypeName[] = "MediaweaveVideoRenderer";
  static void DescribeClass(GstElementClass* element_class);
  explicit DSRendererFilter(GstElement* element);

  DSWindow& Window() { return window_; }

 private:
  void DoRenderSample(GstBuffer* sample);

  std::ofstream log_;
  DSWindow window_;
};

}  // namespace mediaweave
