#pragma once

#include <string_view>
#include <vector>

#include "workstation/ui/prompt.h"

// One of the wand module's questions and warnings. Its texts can be changed before it is shown.
class CDwenTaskDialog : public TaskDialog {
 public:
  // The ids of the buttons besides OK and Cancel.
  enum WandSelection { kLargeWand = 10, kMediumWand = 11, kSmallWand = 12, kCustomWand = 13 };
  enum ExtraMarkers { kBlockMarkers = 100, kCameraSettings = 101, kContinue = 102 };
  enum ObjectTrackingMode { kSwitchToObjectMode = 100 };
  enum Report { kApplyAndRefine = 100, kApply = 101 };

  static std::vector<std::string_view> GetNames();
  // Throws for any other name.
  explicit CDwenTaskDialog(std::string_view name);

  // The id of the button that was pressed.
  int DoModal() { return GetPrompt().RunTaskDialog(*this); }
};
