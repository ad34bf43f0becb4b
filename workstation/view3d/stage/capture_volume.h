#pragma once

#include <array>
#include <map>

#include "workstation/base/bounded.h"
#include "workstation/ui/form.h"
#include "workstation/view3d/objects/render_object.h"

// What is shown of the capture volume. It outlives the render object, and the calibration wizard
// sets it, too. For the user interface's thread.
struct CaptureVolumeDisplay {
  // The cameras or the capture space have changed.
  void RequestRebuild() { rebuild_coverage = rebuild_pyramids = true; }

  WindowMask limit_mask = 0;
  WindowMask preview_mask = 0;
  WindowMask fov_mask = 0;
  // A place is covered when at least so many cameras see it.
  Bounded<0, 100> coverage_camera_count = 3;
  // The object's next update does it.
  bool rebuild_coverage = false;
  bool rebuild_pyramids = false;
};
inline CaptureVolumeDisplay VolumeDisplay;

class CCaptureVolumeFOVDlg : public Form {
 public:
  static constexpr int kCameraCountField = 1307;

  CCaptureVolumeFOVDlg() : Form(393, "Capture Volume") {}

 private:
  void Build(FormRows& rows) override;
};

// Where the system can see markers, in three translucent parts that nothing hides: the limits of
// the reconstruction, the region that enough cameras cover, and what the selected cameras see.
class CROCaptureVolume : public CRenderObject {
 public:
  static constexpr RenderType kType = RenderType::kCaptureVolume;
  static constexpr std::array<const char*, 3> kItems = {"Limit", "Preview", "FOV"};

  CROCaptureVolume();

  bool Update() override;
  void Draw(gfx::Canvas& canvas, const C3DView& view) override;

  TreeItems AddTreeItems(int window) const override;
  void SetItemChecked(int window, std::string_view item, bool checked) override;
  bool OwnsItem(std::string_view item) const override { return item != GetName(); }
  gfx::PackedColour GetItemColour(std::string_view item) const override;
  void SetItemColour(std::string_view item, gfx::PackedColour colour) override;
  void OpenProperties(std::string_view item, QWidget* parent) override;

  // In the order of kItems.
  static std::array<WindowMask*, 3> GetMasks();

 private:
  enum Part { kLimit, kPreview, kFieldOfView };

  void RebuildCoverage();
  void RebuildPyramids();
  gfx::Style StyleOf(Part part) const;
  void DrawLimits(gfx::Canvas& canvas) const;
  void DrawPyramids(gfx::Canvas& canvas) const;

  std::array<gfx::PackedColour, 3> colours_{0xFFFF00, 0xFF6400, 0x64C8C8};
  gfx::Mesh box_;
  gfx::Mesh coverage_;
  CMatrix4 world_from_grid_;
  std::map<int32_t, gfx::Mesh> pyramids_;  // of the calibrated cameras, by their ids
  CCaptureVolumeFOVDlg dialog_;
};
