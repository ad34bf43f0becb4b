/*
 * Holds the texts, keys, icons and tool tips of the commands in one constant table and looks them
 * up by command. FindCommandLook walks the table from the top and copies the matching row into an
 * optional. A command without a row, such as kRecentFile1 or kMeasureTool, yields nullopt, so a
 * caller has to test the result before reading it. The pointers in the copy lead to string
 * literals, which live as long as the program, so a look can be kept without owning anything.
 */
#include "workstation/ui/commands.h"

namespace {

using enum Command;

// Rows are filled in member order: command, text, shortcut, icon, tool tip. What a row leaves off
// at its end becomes null through the defaults in CommandLook, but a gap in the middle needs its
// nullptr written out, as for kSkeletonWizardButton, which has an icon and no shortcut. In a text,
// & marks the letter that Qt underlines as the mnemonic. No shortcut appears twice: when two
// active actions in one window share a key, Qt triggers neither.
constexpr CommandLook kCommandLooks[] = {
    {kNewProject, "&New Project", "Ctrl+N", "file-earmark", "New Project"},
    {kOpenProject, "&Open Project...", "Ctrl+O", "folder2-open", "Open Project"},
    {kSaveProject, "&Save Project", "Ctrl+S", "save", "Save Project"},
    {kSaveProjectAs, "Save Project &As..."},
    {kExit, "E&xit"},
    {kOpenData, "Open &Data..."},
    {kSaveData, "Sa&ve Data..."},
    {kExport, "&Export..."},
    {kTrajectorize, "&Trajectorize 2D Data..."},
    {kUndo, "&Undo", "Ctrl+Z"},

    {kSelectCameras, "S&elect..."},
    {kStartCameras, "&Start"},
    {kRecord, "&Record"},
    {kSynchronization, "S&ynchronization..."},
    {kCalibrate, "&Calibrate..."},
    {kPlayForward, "Play Forward", "Ctrl+F"},
    {kPlayBackward, "Play Backward", "Ctrl+B"},

    {kOneView, "&1 View"},
    {kTwoHorizontalViews, "&2 Horizontal Views"},
    {kTwoVerticalViews, "2 &Vertical Views"},
    {kFourViews, "&4 Views"},
    {kViewFront, "&Front"},
    {kViewBack, "&Back"},
    {kViewLeft, "&Left"},
    {kViewRight, "&Right"},
    {kViewTop, "&Top"},
    {kViewBottom, "Botto&m"},
    {kViewUser, "&User"},
    {kPerspective, "&Perspective"},
    {kAddView, "&Add View..."},
    {kRotateClockwise, "Rotate C&W"},
    {kRotateCounterClockwise, "Rotate &CCW"},
    {kResetView, "Re&set"},
    {kFollow, "Follo&w"},
    {kDetachView, "&Detach"},

    {kResetPose, "Reset Pose", "Ctrl+R"},
    {kResetPoseOfChildren, "Reset Pose of Children", "Ctrl+Shift+R"},
    {kSetTPose, "Set &T-Pose", "Ctrl+T"},
    {kHideSelected, "&Hide Selected"},
    {kHideUnselected, "Hide Uns&elected"},
    {kHideAll, "Hide &All"},
    {kUnhideAll, "&Unhide All"},

    {kCalibrationWizard, "&Calibration..."},
    {kSkeletonWizard, "&Skeleton..."},
    {kRigidBodyWizard, "&Rigid Body..."},
    {kFaceWizard, "&Facial Capture..."},
    {kCalibrationWizardButton, "Calibration Wizard", nullptr, "magic"},
    {kSkeletonWizardButton, "Skeleton Wizard", nullptr, "person"},
    {kRigidBodyWizardButton, "Rigid Body Wizard", nullptr, "box"},
    {kFaceWizardButton, "Facial Capture Wizard", nullptr, "emoji-neutral"},

    {kCaptureMode, "&Capture"},
    {kEditMode, "&Edit"},
    {kFullBodySpace, "&Fullbody - Large Capture Space"},
    {kFacialSpace, "F&acial - Small Capture Space"},

    {kAssetsPane, "&Assets"},
    {kSettingsPane, "&Settings"},
    {kModeBar, "&Capture and Edit"},
    {kToolBar, "&Tool Bar"},
    {kStatusBar, "Status &Bar"},
    {kFpsBar, "&FPS Bar"},
    {kDVCameraWindow, "D&V Camera Window"},
    {kShowVideoProperties, "Show Properties"},
    {kShowAllBars, "Sho&w All"},
    {kHideAllBars, "&Hide All"},
    {kSetLayoutAsDefault, "Set As &Default"},

    {kNews, "&News..."},
    {kNewsCheckOnStartup, "News Check on &Startup"},
    {kUpdatesCheckOnStartup, "Updates &Check on Startup"},
    {kCheckForUpdates, "Check For &Updates..."},
    {kAbout, "&About Lumora :: Kinetra..."},

    {kRotateView, "Rotate 3D View - Right Mouse Button", nullptr, "arrow-repeat"},
    {kPanView, "Pan 3D View - Right Mouse Button or Middle Mouse Button", nullptr, "hand-index"},
    {kZoomView, "Zoom 3D View - Right Mouse Button or Mouse Wheel", nullptr, "zoom-in"},
    {kFieldOfView, "Change 3D view FOV - Right Mouse Button", nullptr, "field-of-view"},
    {kRollView, "Roll 3D View - Right Mouse Button", nullptr, "roll-view"},

    {kSelectTool, "Select Object - Left Mouse Button", nullptr, "cursor"},
    {kSelectMarkersTool, "Select Markers Only - Left Mouse Button", nullptr, "record-circle"},
    {kMoveTool, "Move Object - Left Mouse Button", nullptr, "arrows-move"},
    {kRotateTool, "Rotate Object - Left Mouse Button", nullptr, "arrow-counterclockwise"},
    {kScaleTool, "Scale Object - Left Mouse Button", nullptr, "arrows-angle-expand"},
    {kAssignTool, "Assign Object - Left Mouse Button", nullptr, "link-45deg"},

    {kPanTimeline, "Pan timeline - Right Mouse Button", nullptr, "hand-index"},
    {kZoomTimeline, "Zoom timeline - Right Mouse Button or Middle Mouse Button", nullptr,
     "zoom-in"},
    {kShowXTracks, "Show X axis tracks", nullptr, "axis-x"},
    {kShowYTracks, "Show Y axis tracks", nullptr, "axis-y"},
    {kShowZTracks, "Show Z axis tracks", nullptr, "axis-z"},
    {kMoveTracks, "Move tracks - Left Mouse Button", nullptr, "arrows-move"},
    {kFixSwaps, "Fix swaps in tracks", nullptr, "shuffle"},
    {kFillGaps, "Fill gaps in tracks", nullptr, "fill-gap"},
    {kSmoothTracks, "Smooth tracks", nullptr, "bezier2"},
    {kLabelTracks, "Label tracks", nullptr, "tag"},
    {kDrawTracks, "Draw tracks", nullptr, "pencil"},
};

}  // namespace

// Takes any value of Command, also one made from an int that names no enumerator.
std::optional<CommandLook> FindCommandLook(Command command) {
  // The rows aren't sorted by number, so they are compared one by one: 57603 passes two rows and
  // stops at the third, "&Save Project". If a command had two rows, the upper one would win.
  for (const CommandLook& look : kCommandLooks) {
    if (look.command == command) return look;
  }
  return std::nullopt;
}
