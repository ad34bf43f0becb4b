#pragma once

#include <optional>

// The numbers of everything that a menu, a tool bar or a key can ask for. Other subsystems pass
// them around as ints.
enum class Command : int {
  // Projects and data.
  kNewProject = 57600,
  kOpenProject = 57601,
  kSaveProject = 57603,
  kSaveProjectAs = 57604,
  kRecentFile1 = 57616,
  kRecentFile2 = 57617,
  kRecentFile3 = 57618,
  kRecentFile4 = 57619,
  kExit = 57665,
  kOpenData = 32893,
  kSaveData = 32894,
  kExport = 32895,
  kTrajectorize = 32907,
  kRefreshTakes = 32908,
  kDelete3DData = 32921,
  kUndo = 57643,

  // Cameras and playback.
  kSelectCameras = 32771,
  kStartCameras = 32781,
  kRecord = 33025,
  kSynchronization = 33208,
  kCalibrate = 32780,
  kCalibrationMerge = 33103,
  kPlayForward = 33249,
  kPlayBackward = 33250,

  // 3D windows.
  kOneView = 32775,
  kTwoHorizontalViews = 32776,
  kFourViews = 32777,
  kTwoVerticalViews = 32778,
  kViewFront = 32837,
  kViewBack = 32838,
  kViewLeft = 32839,
  kViewRight = 32840,
  kViewTop = 32841,
  kViewBottom = 32842,
  kViewUser = 32843,
  kPerspective = 32844,
  kAddView = 32845,
  kRotateClockwise = 32861,
  kRotateCounterClockwise = 32862,
  kResetView = 33067,
  kFollow = 33085,
  kDetachView = 33190,
  kFirstListedView = 50700,  // custom views, by their place in the menu
  kLastListedView = 50800,

  // Skeletons.
  kResetPose = 32882,
  kResetPoseOfChildren = 33127,
  kSetTPose = 33091,
  kHideSelected = 33223,
  kHideUnselected = 33224,
  kHideAll = 33225,
  kUnhideAll = 33226,

  // Wizards, in the menu and in the tool bar.
  kCalibrationWizard = 32871,
  kSkeletonWizard = 32872,
  kRigidBodyWizard = 32880,
  kFaceWizard = 33093,
  kCalibrationWizardButton = 33095,
  kSkeletonWizardButton = 33096,
  kRigidBodyWizardButton = 33097,
  kFaceWizardButton = 33105,

  // Mode and volume.
  kCaptureMode = 32825,
  kEditMode = 32826,
  kFullBodySpace = 33131,
  kFacialSpace = 33132,

  // Bars and panes.
  kAssetsPane = 33033,
  kSettingsPane = 32773,
  kModeBar = 32774,
  kStatusText = 32868,
  kToolBar = 32835,
  kStatusBar = 33027,
  kFpsBar = 33144,
  kDVCameraWindow = 33121,
  kShowVideoProperties = 33122,
  kShowAllBars = 33145,
  kHideAllBars = 33146,
  kSetLayoutAsDefault = 33148,

  // Help.
  kNews = 33081,
  kNewsCheckOnStartup = 33088,
  kUpdatesCheckOnStartup = 33178,
  kCheckForUpdates = 33080,
  kAbout = 33024,

  // What the right mouse button does in a 3D window.
  kRotateView = 32818,
  kPanView = 32819,
  kZoomView = 32820,
  kFieldOfView = 32821,
  kRollView = 32823,

  // What the left one does.
  kSelectTool = 32822,
  kSelectMarkersTool = 33247,
  kMoveTool = 32815,
  kRotateTool = 32816,
  kScaleTool = 32817,
  kAssignTool = 32827,
  kMeasureTool = 32828,
  kTargetTool = 32879,
  kCoordinateSpace = 32814,

  // The track editor's tool bar.
  kPanTimeline = 32897,
  kZoomTimeline = 32896,
  kShowXTracks = 32900,
  kShowYTracks = 32901,
  kShowZTracks = 32903,
  kMoveTracks = 33082,
  kFixSwaps = 33084,
  kFillGaps = 32914,
  kSmoothTracks = 32917,
  kLabelTracks = 33149,
  kDrawTracks = 33171,
};

// How a command shows itself. What it hasn't is null.
struct CommandLook {
  Command command;
  const char* text;  // in a menu
  const char* shortcut = nullptr;
  const char* icon = nullptr;      // see ThemeIcon
  const char* tool_tip = nullptr;  // where it differs from the text
};

std::optional<CommandLook> FindCommandLook(Command command);
