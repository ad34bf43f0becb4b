/*
 * Helps objects that show a picture: one function asks for the file, one loads it and reports a
 * failure, and one makes the quad to put it on.
 */
#include "workstation/view3d/objects/scene_image.h"

#include "workstation/ui/prompt.h"

std::optional<FileRequest> ChooseSceneImage(FilePanel panel) {
  FileRequest request{
      .filters = {{"Image File (*.bmp,*.jpg,*.jpeg,*.png)", {".bmp", ".jpg", ".jpeg", ".png"}}},
      .panel = panel};
  if (!GetPrompt().ChooseFile(request)) return {};
  return request;
}

std::optional<gfx::Texture> LoadSceneImage(const std::string& path, const std::string& place) {
  std::optional<gfx::Texture> texture = gfx::Texture::FromFile(path);
  // The caller still gets the empty result after the message and must draw without a texture.
  if (!texture) {
    GetPrompt().Tell("The image \"" + path + "\" can't be read, so " + place +
                     " is shown without it.");
  }
  return texture;
}

gfx::Mesh MakeUprightQuad(float across, float down) {
  gfx::Mesh quad({{.position = {-1, 1, 0}},
                  {.position = {1, 1, 0}, .u = across},
                  {.position = {1, -1, 0}, .u = across, .v = down},
                  {.position = {-1, -1, 0}, .v = down}});
  // Two clockwise triangles that share the diagonal from the upper left corner.
  quad.AddSubset(std::vector<std::uint32_t>{0, 1, 2, 0, 2, 3});
  return quad;
}
