#pragma once

#include <optional>
#include <string>

#include "workstation/gfx/texture.h"
#include "workstation/ui/file_request.h"
#include "workstation/view3d/objects/render_object.h"

// What lies behind everything else: a gradient from a lighter shade at the top down to the
// background colour, or an image. The gradient wins where a window has both. The object's own
// colour is the background colour of the whole program.
class CROBackGround : public CRenderObject {
 public:
  static constexpr RenderType kType = RenderType::kBackground;
  static constexpr char kGradientItem[] = "Gradient";
  static constexpr char kImageItem[] = "Image";

  CROBackGround();

  void Draw(gfx::Canvas& canvas, const C3DView& view) override;
  bool UsesOverlaySpace(const C3DView&) const override { return true; }

  TreeItems AddTreeItems(int window) const override;
  // Checking the image asks for its file.
  void SetItemChecked(int window, std::string_view item, bool checked) override;
  bool OwnsItem(std::string_view item) const override { return item == GetName(); }
  gfx::PackedColour GetItemColour(std::string_view item) const override;
  void SetItemColour(std::string_view item, gfx::PackedColour colour) override;

  void SetGradientColour(gfx::PackedColour colour);
  // When the file can't be read it tells the user, and there is no image.
  bool LoadImage(const std::string& path, ImageDisplayMode mode);
  // Keeps its name and mode, and shows no image.
  void NoteImage(const std::string& path, ImageDisplayMode mode);
  const std::string& GetImagePath() const { return image_path_; }
  ImageDisplayMode GetImageMode() const { return image_mode_; }

  WindowMask gradient_mask = 0;
  WindowMask image_mask = 0;

 private:
  void ChooseImage(int window);
  // For a window of this size: tiles have the image's own size in each.
  void SetImageCoordinates(int width, int height);

  gfx::Mesh gradient_quad_;
  gfx::Mesh image_quad_;
  std::optional<gfx::Texture> texture_;
  std::string image_path_;
  ImageDisplayMode image_mode_ = ImageDisplayMode::kStretchFit;
};
