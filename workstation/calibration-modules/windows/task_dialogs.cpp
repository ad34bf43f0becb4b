/*
 * Keeps the texts, icons and buttons of the wand module's questions and warnings in one table,
 * keyed by name. Constructing a dialog copies the entry of that name, so a caller can change the
 * texts of its copy and then run it without touching the table. An entry that lists no buttons
 * gets a lone OK while it is constructed. GetNames gives the keys, for callers that want to go
 * through the whole set.
 */
#include "workstation/calibration-modules/windows/task_dialogs.h"

#include <map>

namespace {

// The table is built on the first call and then lives until the program ends, so other static
// objects may ask for it while they are being set up. Its keys are views of string literals, which
// stay valid just as long.
const std::map<std::string_view, TaskDialog>& WandTaskDialogs() {
  using enum TaskDialog::Icon;
  using Ids = CDwenTaskDialog;
  // Shared by the two warnings about the camera mode, PrecisionMode and ObjectMode, so that their
  // advice stays the same.
  constexpr const char* kModeFooter =
      "If you have one or more cameras in a non-tracking mode, it is recommended you switch all "
      "cameras temporarily to Precision Mode while performing camera calibration.";
  // Designated initializers must follow the order of the fields in TaskDialog, and a field left
  // out keeps its default. Button ids are unique within one dialog only: 100 is Block Markers,
  // Switch to Object Mode or Apply and Refine, so a result means something only together with the
  // name of its dialog.
  static const std::map<std::string_view, TaskDialog> dialogs = {
      {"WandSelection",
       {.title = "Calibration Wand Selection",
        .icon = kInformation,
        .instruction = "Choose Wand Type",
        .buttons = {{Ids::kLargeWand, "Large (500mm)",
                     "Recommended for standard, full-sized camera configurations."},
                    {Ids::kMediumWand, "Quellin (400mm)"},
                    {Ids::kSmallWand, "Small (250mm)",
                     "Ideal for calibrating smaller camera configurations in facial and desktop "
                     "capture applications."},
                    {Ids::kCustomWand, "Custom Wand",
                     "After selecting a custom wand, you'll need to enter the wand measurements "
                     "before starting a calibration."}},
        .command_links = true,
        .default_button = Ids::kLargeWand}},
      {"ExtraMarkers",
       {.title = "Calibration Volume Warning",
        .icon = kWarning,
        .instruction = "Extraneous visible markers in view",
        .content = "Remove unneeded reflective objects from scene, adjust cameras settings, and "
                   "block remaining visible markers.",
        .buttons = {{Ids::kBlockMarkers, "&Block Markers"},
                    {Ids::kCameraSettings, "&Camera Settings"},
                    {Ids::kContinue, "&Continue"},
                    {Ids::kCancel, "Cancel"}},
        .footer = "Extraneous markers will not prevent camera calibration but it's always best to "
                  "prepare the capture volume before wanding to ensure the best results."}},
      {"HideWand",
       {.title = "Block Markers",
        .icon = kInformation,
        .instruction = "Take the wand out of view",
        .content =
            "The pictures stand still meanwhile. All that the cameras see when you press Block "
            "Markers will be blocked, and nothing can be seen in those places any more. The "
            "wanding goes on when the wand comes back.",
        .buttons = {{Ids::kBlockMarkers, "&Block Markers"}, {Ids::kCancel, "Cancel"}},
        .default_button = Ids::kBlockMarkers}},
      {"PrecisionMode",
       {.title = "Camera Mode Warning",
        .icon = kWarning,
        .instruction = "Non-Precision Mode Camera(s)",
        .content = "Precision Mode is the recommended camera mode during calibration.",
        .footer = kModeFooter}},
      {"ObjectMode",
       {.title = "Camera Mode Warning",
        .icon = kWarning,
        .instruction = "Non-Object Mode Camera(s)",
        .content = "Object Mode is the recommended camera mode during calibration.",
        .footer = kModeFooter}},
      {"ObjectTrackingMode",
       {.title = "Camera Mode",
        .icon = kWarning,
        .instruction = "Recommended Tracking Mode",
        .content = "Object Mode is recommended for tracking.",
        .buttons = {{Ids::kSwitchToObjectMode, "Switch to Object Mode"}},
        .default_button = Ids::kSwitchToObjectMode}},
      // Its texts come from DescribeWandResult.
      {"Report",
       {.title = "Calibration Result Report",
        .icon = kWarning,
        .buttons = {{Ids::kApplyAndRefine, "&Apply and Refine"},
                    {Ids::kApply, "&Apply"},
                    {Ids::kCancel, "Cancel"}},
        .default_button = Ids::kCancel,
        .verification = "Apply Suggested Residual",
        .verified = true}},
      {"SetCorvGroundPlaneError",
       {.title = "Set Ground Plane",
        .icon = kError,
        .instruction = "Unable To Set Ground Plane",
        .content = "Please ensure there are exactly 3 markers in view.  To avoid issues with "
                   "spurious markers, select the 3 ground plane markers manually before setting "
                   "the ground plane."}},
      {"SetCorvTranslateError",
       {.title = "Set Ground Plane",
        .icon = kError,
        .instruction = "Unable To Translate Capture Volume",
        .content = "Please complete the calibration process or disable Continuous Apply option "
                   "before attempting to translate ground plane."}},
  };
  return dialogs;
}

}  // namespace

std::vector<std::string_view> CDwenTaskDialog::GetNames() {
  std::vector<std::string_view> names;
  // The map is sorted, so the names come in alphabetical order, starting with ExtraMarkers, and
  // not in the order of the table.
  for (const auto& [name, dialog] : WandTaskDialogs()) names.push_back(name);
  return names;
}

// at() finds the entry without ever adding one, and the base class is copied from it.
CDwenTaskDialog::CDwenTaskDialog(std::string_view name) : TaskDialog(WandTaskDialogs().at(name)) {
  // An entry with buttons is complete as it stands, and its default button, set or not, is left
  // alone.
  if (!buttons.empty()) return;
  // Reached by the plain notices, such as PrecisionMode or SetCorvTranslateError. The default is
  // set along with the button, so that it names one that exists.
  buttons = {{kOk, "OK"}};
  default_button = kOk;
}
