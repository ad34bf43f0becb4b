/*
 * Draws a gradient or an image behind the scene, as two window masks decide. The tree items change
 * the masks, and checking the image item also asks for a file, whose texture all windows share.
 * The gradient's colours are stored in the vertices of its quad, so a new colour has to be written
 * into the mesh, while the image's quad is made again at each draw.
 */
#include "workstation/view3d/stage/background.h"

#include <algorithm>

#include "workstation/ui/main_window.h"
#include "workstation/view3d/objects/scene_image.h"
#include "workstation/view3d/views/view.h"

CROBackGround::CROBackGround()
    : CRenderObject(kType, "Background", Layer::kBackground), gradient_quad_(MakeUprightQuad()) {
  SetGradientColour(PackColour(GetBackgroundColour()));
}

void CROBackGround::Draw(gfx::Canvas& canvas, const C3DView& view) {
  const int window = view.GetWindowIndex();
  const float height = view.GetHeight();
  // A window without height would make the divisions below fail.
  if (view.GetWidth() <= 0 || height <= 0) return;
  constexpr gfx::Colour kWhite{1, 1, 1};
  // Overlay units are half the window's height: an 800 x 600 window reaches 1.333 to each side and
  // 1 up and down.
  CVector3 reach{view.GetWidth() / height, 1, 1};
  if (HasWindow(gradient_mask, window)) {
    canvas.Draw(gradient_quad_, 0, {.flat = kWhite, .vertex_colours = true, .depth = false},
                CMatrix4::Scaling(reach));
  } else if (HasWindow(image_mask, window) && texture_) {
    // Keeps the image at its size in pixels: 300 x 150 in a window 600 high gives 0.5 and 0.25.
    if (image_mode_ == ImageDisplayMode::kCenter) {
      reach = {texture_->GetSize().width() / height, texture_->GetSize().height() / height, 1};
    }
    // Windows of different sizes share this one quad, so it must be fitted to the present window
    // before it is drawn.
    SetImageCoordinates(view.GetWidth(), view.GetHeight());
    canvas.Draw(image_quad_, 0, {.flat = kWhite, .texture = &*texture_, .depth = false},
                CMatrix4::Scaling(reach));
  }
}

void CROBackGround::SetImageCoordinates(int width, int height) {
  const QSizeF image = texture_->GetSize();
  // A 200 x 150 image in an 800 x 600 window is repeated 4 times each way. The other modes show it
  // once.
  image_quad_ = image_mode_ == ImageDisplayMode::kTile
                    ? MakeUprightQuad(width / image.width(), height / image.height())
                    : MakeUprightQuad();
}

void CROBackGround::SetGradientColour(gfx::PackedColour colour) {
  // Adds 80 of 255 steps and stops at full brightness: 0.5 becomes about 0.81, and 0.9 becomes 1.
  const auto lighter = [](float channel) { return std::min(channel + 80 / 255.0f, 1.0f); };
  const gfx::Colour bottom = gfx::Unpack(colour);
  const gfx::Colour top{lighter(bottom.r), lighter(bottom.g), lighter(bottom.b)};
  std::vector<gfx::Vertex> corners = gradient_quad_.GetVertices();
  for (gfx::Vertex& corner : corners) corner.colour = corner.position.y > 0 ? top : bottom;
  gradient_quad_.ReplaceVertices(corners);
}

TreeItems CROBackGround::AddTreeItems(int window) const {
  return {GetName(),
          {{kGradientItem, HasWindow(gradient_mask, window)},
           {kImageItem, HasWindow(image_mask, window)}}};
}

// The bit is set before the file is asked for, because ChooseImage takes it back when there is
// still no texture. Once no window shows the image, texture and path are dropped, but the mode
// stays.
void CROBackGround::SetItemChecked(int window, std::string_view item, bool checked) {
  if (item == kGradientItem) gradient_mask = WithWindow(gradient_mask, window, checked);
  if (item != kImageItem) return;
  image_mask = WithWindow(image_mask, window, checked);
  if (checked) ChooseImage(window);
  if (IsInNoWindow(image_mask)) NoteImage({}, image_mode_);
}

// Without an image the window isn't said to show one.
void CROBackGround::ChooseImage(int window) {
  // Cancelling keeps a texture that is already loaded, and the window then shows that one.
  if (const auto chosen = ChooseSceneImage(FilePanel::kBackgroundImage)) {
    LoadImage(chosen->path, chosen->options.display_mode);
  }
  if (!texture_) image_mask = WithWindow(image_mask, window, false);
}

gfx::PackedColour CROBackGround::GetItemColour(std::string_view item) const {
  return OwnsItem(item) ? PackColour(GetBackgroundColour()) : 0xFFFFFF;
}

// Both calls are needed: the first changes the program's colour, the second the colours in the
// gradient's mesh.
void CROBackGround::SetItemColour(std::string_view item, gfx::PackedColour colour) {
  if (!OwnsItem(item)) return;
  SetBackgroundColour(UnpackColour(colour));
  SetGradientColour(colour);
}

// A failed load also drops the previous image and its path, but leaves the mode as it was.
bool CROBackGround::LoadImage(const std::string& path, ImageDisplayMode mode) {
  texture_ = LoadSceneImage(path, "the background");
  image_path_ = texture_ ? path : std::string();
  if (texture_) image_mode_ = mode;
  return texture_.has_value();
}

void CROBackGround::NoteImage(const std::string& path, ImageDisplayMode mode) {
  image_path_ = path;
  image_mode_ = mode;
  texture_.reset();
}
