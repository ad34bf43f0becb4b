#pragma once

#include "workstation/base/math3d.h"
#include "workstation/gfx/style.h"

// What the pane, its windows, the render objects and the "Display" page share. For the user
// interface's thread.

// Raised by whatever changes what the render objects must rebuild; a frame's update clears it.
inline bool SceneDirty = true;
// The palette entry of selected items, or -1.
inline int SelectionBlinkColour = 22;
// What it is from the first pick on, whenever it isn't -1.
inline constexpr int kSelectionColour = 18;
inline void ToggleSelectionBlink() {
  SelectionBlinkColour = SelectionBlinkColour == -1 ? kSelectionColour : -1;
}

// The information that the windows write over the scene. Each is 0 or not, and kept as the project
// file has it.
struct DisplayFlags {
  int view_name = 1;
  int information = 1;
  int calibration_information = 1;
  int tracking_fps = 1;
  int time_code = 0;
  int tracked_frames = 0;
  int rigid_body_error = 0;
  int marker_offset = 0;
  int skeletons = 0;
  int other_objects = 0;
};
inline DisplayFlags SceneDisplay;

// A key light from above, a head light along each window's view, and ambient light.
class SceneLights {
 public:
  static constexpr int kDirectionCount = 9;

  // Percent.
  struct Levels {
    int key = 50;
    int head = 70;
    int ambient = 20;
  };

  const Levels& GetLevels() const { return levels_; }
  void SetLightLevels(const Levels& levels) { levels_ = levels; }
  // 1 to 8 go round the room; with any other the key light shines straight down.
  void SetLightDirection(int direction) { direction_ = direction; }
  int GetLightDirection() const { return direction_; }

  // For a window that looks along this direction.
  gfx::Lights SetupLights(const CVector3& viewing_direction) const;
  // Flattens things onto the floor along the key light.
  CMatrix4 GetShadowMatrix() const;

 private:
  Levels levels_;
  int direction_ = 0;
};
SceneLights& GetSceneLights();
