#pragma once

#include <array>
#include <string>
#include <vector>

#include "workstation/view3d/objects/floor.h"
#include "workstation/view3d/objects/scene_state.h"

class CMoCapArchive;
class StoredSettings;

// What a project file keeps of the "Display" page. It is made with the values of a reset. What is
// "shown" is so in the upper left window when it is stored, and in all four when it is loaded.
struct DisplayBlock {
  struct Background {
    gfx::PackedColour colour = 0;
    WindowMask gradient = 0;
    WindowMask image = 0;
    std::string image_path;
    ImageDisplayMode image_mode = ImageDisplayMode::kStretchFit;
  };
  struct Logo {
    int shown = 0;
    WindowMask first = -1;
    WindowMask second = 0;
  };
  struct Floor {
    int shown = 1;
    gfx::PackedColour grid_colour = 0x9B9B9B;
    gfx::PackedColour tiles_colour = 0xFFFFFF;
    CROFloor::Masks masks;
    FloorImage image;
  };
  struct Markers {
    int shown = 1;
    gfx::PackedColour colour = 0xFFFFFF;
  };
  struct Rays {
    int shown = 0;
    gfx::PackedColour selected_colour = 0x00FF00;
    gfx::PackedColour untracked_colour = 0x0000FF;
    WindowMask selected = 0;
    WindowMask untracked = 0;
  };
  struct CaptureVolume {
    int shown = 0;
    // Limit, preview, field of view.
    std::array<WindowMask, 3> masks{};
    std::array<gfx::PackedColour, 3> colours{0xFFFF00, 0xFF6400, 0x64C8C8};
  };
  struct Skeleton {
    std::string name;                            // of its model
    std::array<gfx::PackedColour, 6> colours{};  // bones, origin, marker set, mesh, lines, label
    std::array<WindowMask, 5> masks{};           // bones, markers, mesh, lines, shadow
  };

  // Loading throws an ArchiveError and leaves it half read. Files before version 7 have no logo.
  void Serialize(CMoCapArchive& archive);

  SceneLights::Levels levels;
  int light_direction = 0;
  DisplayFlags flags;  // but the time code's, which is one of the additions
  int residual = 0;
  Background background;
  Logo logo;
  Floor floor;
  Markers markers;
  Rays rays;
  int frustums_shown = 1;
  CaptureVolume capture_volume;
  std::vector<Skeleton> skeletons;
};

// What came too late for that block. Made like it, and "shown" means the same.
struct DisplayAdditions {
  // Of the model whose record has the same place there.
  struct Model {
    std::string name;
    WindowMask shown = -1;
    WindowMask label = -1;
    int tracked = 1;
  };

  void Serialize(StoredSettings& fields);

  int time_code = 0;
  int marker_labels = 0;
  int background_shown = 1;
  std::vector<Model> models{};
};
