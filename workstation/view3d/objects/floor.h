#pragma once

#include <optional>
#include <string>
#include <vector>

#include "workstation/gfx/texture.h"
#include "workstation/ui/file_request.h"
#include "workstation/view3d/objects/render_object.h"

// A picture that lies on the floor.
struct FloorImage {
  std::string path;  // empty for none
  ImageDisplayMode mode{};
  int tiles_across = 1;  // they don't count when it is stretched
  int tiles_down = 1;
};

// A grid of 5 x 5 m, tiles that fade out towards their edge, and an image. In the four views from
// the sides, grid and tiles stand upright behind the scene and give it a scale.
class CROFloor : public CRenderObject {
 public:
  static constexpr RenderType kType = RenderType::kFloor;
  static constexpr char kGridItem[] = "Grid";
  static constexpr char kTilesItem[] = "Tiles";
  static constexpr char kImageItem[] = "Image";

  struct Masks {
    WindowMask grid = -1;
    WindowMask tiles = 0;
    WindowMask image = 0;
  };

  CROFloor();

  // Not one that shows a camera's picture.
  bool SuitsView(const C3DView& view) const override;
  void Draw(gfx::Canvas& canvas, const C3DView& view) override;

  TreeItems AddTreeItems(int window) const override;
  // Checking the image asks for its file.
  void SetItemChecked(int window, std::string_view item, bool checked) override;
  bool OwnsItem(std::string_view item) const override {
    return item == kGridItem || item == kTilesItem;
  }
  gfx::PackedColour GetItemColour(std::string_view item) const override;
  void SetItemColour(std::string_view item, gfx::PackedColour colour) override;
  // A white or black grid becomes whichever of the two shows; any other colour stays.
  void OnBackgroundColour(gfx::PackedColour background) override;

  // When the file can't be read it tells the user, and the floor has no image.
  bool LoadImage(const FloorImage& image);
  // Keeps its name and options, and shows no image.
  void NoteImage(const FloorImage& image);
  const FloorImage& GetImage() const { return image_; }

  Masks masks;

 private:
  struct GridLines {
    std::vector<gfx::Vertex> ends;
    float alpha = 1;
  };

  void ChooseImage();
  void ForgetImage();

  GridLines grid_[3];  // minor lines, major lines, axes
  gfx::Mesh tiles_;
  gfx::PackedColour grid_colour_ = 0xFFFFFF;
  gfx::PackedColour tiles_colour_ = 0xFFFFFF;
  FloorImage image_;
  gfx::Mesh image_square_;
  std::optional<gfx::Texture> texture_;
};
