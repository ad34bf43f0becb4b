/*
 * Builds and draws what lies at height zero under the scene: grid lines, a field of tiles and a
 * picture, each with its own mask of windows. The constructor makes the grid and tile geometry
 * once; Draw then picks by window what to show, and turns grid and tiles upright for the side
 * views. A picture comes in through SetItemChecked, which asks for a file, or directly through
 * LoadImage, and Draw needs texture_ as well as the mask to show it. When the last window lets go
 * of the picture, its texture and path are dropped.
 */
#include "workstation/view3d/objects/floor.h"

#include <algorithm>
#include <array>
#include <numbers>

#include "workstation/base/text.h"
#include "workstation/ui/main_window.h"
#include "workstation/view3d/objects/scene_image.h"
#include "workstation/view3d/views/view.h"

namespace {

constexpr float kGridReach = 2.5f;  // metres from the origin

// Where a row of tiles begins or ends, along x or z.
struct TileEdge {
  float place;  // metres
  float slope;  // of the normals: the field is shaded like a shallow dome
  float alpha;
};

// The row's edge towards the centre, then its other one.
std::array<TileEdge, 2> TileEdgesOf(int row) {
  // Each edge takes up slope and alpha where the next tile inwards left them, so shading and
  // fading run on across the 0.06 m joints. Row 7 is ring 2 on the positive side: its centre is at
  // 3.0 m, its edges at 2.43 and 3.57 m with slopes 0.2 and 0.4. Row 2 mirrors it. Fading begins
  // within ring 3, and the field ends at 5.97 m with alpha 0.
  constexpr float kPitch = 1.2f;
  constexpr float kHalfWidth = 0.57f;
  constexpr float kFading = 76 / 255.0f;
  const float side = row < 5 ? -1 : 1;
  const int ring = row < 5 ? 4 - row : row - 5;
  const float centre = (ring + 0.5f) * kPitch;
  return {
      {{side * (centre - kHalfWidth), side * 0.2f * std::max(ring - 1, 0), ring == 4 ? kFading : 1},
       {side * (centre + kHalfWidth), side * 0.2f * ring,
        ring == 4 ? 0 : (ring == 3 ? kFading : 1)}}};
}

// As two triangles that share the first corner and face this way.
void AddTileFace(std::vector<gfx::Vertex>& vertices, std::array<gfx::Vertex, 4> corners,
                 const CVector3& facing) {
  const CVector3 first = corners[0].position;
  // Rows on the negative side are mirrored, which reverses the order of their corners. Swapping
  // the second and fourth turns it round again and keeps the diagonal, so that culling doesn't
  // remove the face.
  if (Dot(Cross(corners[1].position - first, corners[2].position - first), facing) < 0) {
    std::swap(corners[1], corners[3]);
  }
  for (const int i : {0, 1, 2, 0, 2, 3}) vertices.push_back(corners[i]);
}

void AddTile(std::vector<gfx::Vertex>& vertices, int row_x, int row_z) {
  constexpr float kThickness = 0.012f;
  constexpr float kGrey = 127 / 255.0f;
  const auto corner = [](const TileEdge& x, const TileEdge& z) {
    // The lower alpha counts, so a tile fades as far as the outer of its two rows asks.
    return gfx::Vertex{{x.place, 0, z.place},
                       Normalized({x.slope, 1, z.slope}),
                       {kGrey, kGrey, kGrey, std::min(x.alpha, z.alpha)}};
  };
  const auto [inner_x, outer_x] = TileEdgesOf(row_x);
  const auto [inner_z, outer_z] = TileEdgesOf(row_z);
  const std::array top = {corner(inner_x, inner_z), corner(outer_x, inner_z),
                          corner(outer_x, outer_z), corner(inner_x, outer_z)};
  AddTileFace(vertices, top, {0, 1, 0});

  const CVector3 centre = Lerp(top[0].position, top[2].position, 0.5f);
  for (int i = 0; i < 4; ++i) {
    // A side wall begins as copies of two top corners and so inherits their colour and alpha. Then
    // the second pair is lowered, and the wall's own normal replaces those of the dome, which
    // gives the tile a sharp rim.
    std::array side = {top[i], top[(i + 1) % 4], top[(i + 1) % 4], top[i]};
    const CVector3 outwards = Normalized(Lerp(side[0].position, side[1].position, 0.5f) - centre);
    side[2].position.y = side[3].position.y = -kThickness;
    for (gfx::Vertex& vertex : side) vertex.normal = outwards;
    AddTileFace(vertices, side, outwards);
  }
}

gfx::Mesh MakeFloorTiles() {
  constexpr int kRows = 10;
  // 100 tiles with a top and four walls, six vertices a face, make 3000 vertices. There is no
  // bottom face.
  std::vector<gfx::Vertex> vertices;
  for (int row_x = 0; row_x < kRows; ++row_x) {
    for (int row_z = 0; row_z < kRows; ++row_z) AddTile(vertices, row_x, row_z);
  }
  std::vector<std::uint32_t> indices;
  gfx::AppendTriangles(indices, 0, std::ssize(vertices));
  gfx::Mesh tiles(std::move(vertices));
  tiles.AddSubset(indices);
  return tiles;
}

gfx::Mesh MakeFloorSquare(float across, float down) {
  // u grows along x and v towards negative z, up to the number of repeats: with 2 across, u is 1
  // at x = 0, where one picture ends and the next begins.
  gfx::Mesh square({{.position = {-kGridReach, 0, kGridReach}},
                    {.position = {kGridReach, 0, kGridReach}, .u = across},
                    {.position = {kGridReach, 0, -kGridReach}, .u = across, .v = down},
                    {.position = {-kGridReach, 0, -kGridReach}, .v = down}});
  square.AddSubset(std::vector<std::uint32_t>{0, 1, 2, 0, 2, 3});
  return square;
}

// Nothing for a view in which the floor lies flat.
std::optional<CMatrix4> UprightFloorFor(const C3DView& view) {
  constexpr float kQuarterTurn = std::numbers::pi_v<float> / 2;
  // The turn about x brings the flat floor into the xy plane, the one about z into the yz plane.
  switch (view.GetId()) {
    case C3DView::kFront:
    case C3DView::kBack:
      return CMatrix4::RotationX(kQuarterTurn);
    case C3DView::kLeft:
    case C3DView::kRight:
      return CMatrix4::RotationZ(kQuarterTurn);
    default:
      return {};
  }
}

bool IsGridItem(std::string_view item) {
  // The first four letters decide, in any case, so "grid lines" counts as the grid too.
  return CaselessStringEqual(item.substr(0, 4), CROFloor::kGridItem);
}

}  // namespace

CROFloor::CROFloor()
    : CRenderObject(kType, "Floor", Layer::kFloor),
      grid_{{{}, 0.1f}, {{}, 0.2f}, {{}, 0.3f}},
      tiles_(MakeFloorTiles()) {
  // Whole decimetres keep the choice of group exact: 0 goes to the axes, -15 (1.5 m) to the major
  // lines, 7 to the minor ones. Each step adds one line along x and one along z.
  for (int decimetres = -25; decimetres <= 25; ++decimetres) {
    const float at = decimetres / 10.0f;
    auto& ends = grid_[decimetres == 0 ? 2 : (decimetres % 5 == 0 ? 1 : 0)].ends;
    ends.insert(ends.end(), {{{kGridReach, 0, at}},
                             {{-kGridReach, 0, at}},
                             {{at, 0, kGridReach}},
                             {{at, 0, -kGridReach}}});
  }
  // The grid is still white by default here, so a bright background can turn it black.
  CROFloor::OnBackgroundColour(PackColour(GetBackgroundColour()));
}

bool CROFloor::SuitsView(const C3DView& view) const { return !view.ShowsVideo(); }

void CROFloor::Draw(gfx::Canvas& canvas, const C3DView& view) {
  const WindowMask window = MaskOf(view.GetWindowIndex());
  const std::optional<CMatrix4> upright = UprightFloorFor(view);
  const CMatrix4 world = upright.value_or(CMatrix4{});
  // From the bottom up: all lie at the same height, and nothing else has been drawn yet that could
  // hide them.
  const bool has_tiles = (masks.tiles & window) != 0;
  if (has_tiles) {
    // Upright tiles leave depth alone, so bodies drawn later show in front of them wherever they
    // stand.
    canvas.Draw(tiles_, 0,
                {.material = gfx::InitMaterial(gfx::Unpack(tiles_colour_)),
                 .vertex_colours = true,
                 .depth = !upright,
                 .cull = !upright},  // two of the four views look at their underside
                world);
  }
  // The picture gets no world matrix and stays flat in the side views too. Over tiles at the same
  // height a depth test would make the two fight for pixels, so it goes without.
  if ((masks.image & window) && texture_) {
    canvas.Draw(
        image_square_, 0,
        {.flat = gfx::Colour{1, 1, 1}, .texture = &*texture_, .depth = !upright && !has_tiles});
  }
  if (masks.grid & window) {
    for (const GridLines& lines : grid_) {
      const gfx::Material material = gfx::InitMaterial(gfx::Unpack(grid_colour_, lines.alpha));
      canvas.DrawLines(lines.ends, {.material = material, .depth = false}, world);
    }
  }
}

TreeItems CROFloor::AddTreeItems(int window) const {
  return {GetName(),
          {{kGridItem, HasWindow(masks.grid, window)},
           {kTilesItem, HasWindow(masks.tiles, window)},
           {kImageItem, HasWindow(masks.image, window)}}};
}

void CROFloor::SetItemChecked(int window, std::string_view item, bool checked) {
  if (item == kGridItem) masks.grid = WithWindow(masks.grid, window, checked);
  if (item == kTilesItem) masks.tiles = WithWindow(masks.tiles, window, checked);
  if (item != kImageItem) return;
  masks.image = WithWindow(masks.image, window, checked);
  if (checked) ChooseImage();
  // After a cancelled choice an earlier picture is still there and the window shows it. Without a
  // texture the window's bit is taken back, so that the tree has no tick for a missing picture.
  if (!texture_) masks.image = WithWindow(masks.image, window, false);
  if (IsInNoWindow(masks.image)) ForgetImage();
}

gfx::PackedColour CROFloor::GetItemColour(std::string_view item) const {
  if (item == kTilesItem) return tiles_colour_;
  return IsGridItem(item) ? grid_colour_ : 0xFFFFFF;
}

void CROFloor::SetItemColour(std::string_view item, gfx::PackedColour colour) {
  if (item == kTilesItem) tiles_colour_ = colour & 0xFFFFFF;
  // The top byte goes, because OnBackgroundColour compares with plain white and black.
  if (IsGridItem(item)) grid_colour_ = colour & 0xFFFFFF;
}

void CROFloor::OnBackgroundColour(gfx::PackedColour background) {
  if (grid_colour_ != 0xFFFFFF && grid_colour_ != 0) return;
  constexpr int kBrightestDark = 50;
  // The value is the largest of the three components: 0x323232 has 50 and keeps a white grid,
  // 0x003300 has 51 and gets a black one.
  grid_colour_ = UnpackColour(background).value() > kBrightestDark ? 0 : 0xFFFFFF;
}

void CROFloor::ChooseImage() {
  const std::optional<FileRequest> chosen = ChooseSceneImage(FilePanel::kFloorImage);
  if (!chosen) return;
  const FileOptions& options = chosen->options;
  LoadImage({chosen->path, options.display_mode, options.tiles_across, options.tiles_down});
}

bool CROFloor::LoadImage(const FloorImage& image) {
  texture_ = LoadSceneImage(image.path, "the floor");
  // The earlier texture is already overwritten at this point, so its path has to go as well.
  if (!texture_) {
    ForgetImage();
    return false;
  }
  image_ = image;
  image_square_ = image.mode == ImageDisplayMode::kStretchFit
                      ? MakeFloorSquare(1, 1)
                      : MakeFloorSquare(image.tiles_across, image.tiles_down);
  return true;
}

void CROFloor::NoteImage(const FloorImage& image) {
  image_ = image;
  texture_.reset();
}

void CROFloor::ForgetImage() {
  // Mode and tile counts stay; the empty path alone says that there is no picture.
  image_.path.clear();
  texture_.reset();
}
