#pragma once

#include <string>
#include <vector>

#include "av-library/api/av_window.h"

// For a video that works while nobody looks at it.
class UnseenWindow : public AVWindow {
 public:
  uintptr_t GetNativeHandle() override { return 0; }
  AVRect GetClientRect() override { return {}; }
  void PostMessage(AVMessage) override {}
  void ShowPropertyPages(const std::string&, std::vector<AVProperty>) override {}
};
