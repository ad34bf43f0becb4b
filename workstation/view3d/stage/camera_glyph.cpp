/*
 * Builds the meshes of a camera's glyph once and draws or hit-tests them under the pose of a given
 * camera. The pyramid is one subset. The digits are twenty subsets of one mesh, ten for each
 * decimal place, so drawing a number means choosing one or two subsets. Both shapes use
 * kGlyphLength, which puts the digits in the plane of the pyramid's base.
 */
#include "workstation/view3d/stage/camera_glyph.h"

#include <string_view>

#include "workstation/view3d/objects/palette.h"

namespace {

constexpr float kGlyphLength = 0.13f;  // metres from the apex to the base

gfx::Mesh MakeGlyphPyramid() {
  const auto corner = [](float right, float up) {
    return gfx::Vertex{{0.06f * right, 0.05f * up, kGlyphLength}, {right, up, 0}};
  };
  const gfx::Vertex apex{{}, {0, 0, -1}};
  // The first corner comes again at the end to close the fan: six vertices give the four sides.
  // The base has no triangles.
  gfx::Mesh pyramid(
      {apex, corner(-1, 1), corner(1, 1), corner(1, -1), corner(-1, -1), corner(-1, 1)});
  std::vector<std::uint32_t> indices;
  gfx::AppendFan(indices, 0, 6);
  pyramid.AddSubset(indices);
  return pyramid;
}

// Between two corners of its digit, which lie -1 or 1 to the right and -1, 0 or 1 up.
struct DigitStroke {
  // The corners are multiples of a digit's half width and half height, and `lit_in` lists the
  // digits that use the stroke.
  CVector3 from;
  CVector3 to;
  std::string_view lit_in;
};
constexpr DigitStroke kDigitStrokes[] = {
    {{-1, 1}, {1, 1}, "02356789"},  {{-1, 0}, {1, 0}, "2345689"}, {{-1, -1}, {1, -1}, "0235689"},
    {{-1, 1}, {-1, 0}, "045689"},   {{1, 1}, {1, 0}, "01234789"}, {{-1, 0}, {-1, -1}, "0268"},
    {{1, 0}, {1, -1}, "013456789"},
};

// A strip that faces the apex: a bar with pointed ends.
std::vector<CVector3> OutlineOf(const DigitStroke& stroke, float digit_centre) {
  constexpr float kHalfThickness = 0.005f;
  const auto place = [digit_centre](const CVector3& corner) {
    return CVector3{digit_centre + 0.02f * corner.x, 0.035f * corner.y, kGlyphLength};
  };
  const CVector3 from = place(stroke.from), to = place(stroke.to);
  // For the top stroke `along` is (0.005, 0) and `aside` (0, 0.005). The bar is thus 0.01 thick,
  // and its tips lie exactly on the digit's corners, where neighbouring strokes meet.
  const CVector3 along = Normalized(to - from) * kHalfThickness;
  const CVector3 aside{-along.y, along.x, 0};
  return {from, from + along + aside, from + along - aside, to - along + aside, to - along - aside,
          to};
}

// Each digit has a mirror image, which faces the other way.
gfx::Mesh MakeGlyphDigits() {
  std::vector<gfx::Vertex> vertices;
  std::vector<std::vector<std::uint32_t>> digits(20);
  for (const int place : {0, 1}) {
    for (const DigitStroke& stroke : kDigitStrokes) {
      const std::vector<CVector3> outline = OutlineOf(stroke, place == 0 ? 0.03f : -0.03f);
      // Negating x turns the triangles round and also swaps the places of tens and units, so the
      // number reads correctly from behind.
      for (const float mirror : {1, -1}) {
        for (const char digit : stroke.lit_in) {
          // The indices must be appended before the outline's vertices, because the present size
          // of `vertices` is the index of the first one. Digits that share a stroke share these
          // six vertices.
          gfx::AppendStrip(digits[10 * place + digit - '0'], std::ssize(vertices),
                           std::ssize(outline));
        }
        for (const CVector3& at : outline) vertices.push_back({{mirror * at.x, at.y, at.z}});
      }
    }
  }
  gfx::Mesh mesh(std::move(vertices));
  for (const auto& indices : digits) mesh.AddSubset(indices);
  return mesh;
}

}  // namespace

CameraGlyph::CameraGlyph() : pyramid_(MakeGlyphPyramid()), digits_(MakeGlyphDigits()) {}

void CameraGlyph::DrawPyramid(gfx::Canvas& canvas, const gfx::Material& material,
                              const CMatrix4& pose) const {
  canvas.Draw(pyramid_, 0, {.material = material, .cull = false, .wire = true}, pose);
}

void CameraGlyph::DrawCameraNumber(gfx::Canvas& canvas, int number, const CMatrix4& pose) const {
  // A negative remainder would be no valid subset.
  if (number < 0) return;
  const gfx::Style style{.material = GetPaletteMaterial(kGlowingRed)};
  canvas.Draw(digits_, number % 10, style, pose);
  const int tens = number / 10;
  // 7 gets no leading zero, 34 draws subsets 4 and 13, and 105 has 10 tens, so just its 5 appears.
  if (tens >= 1 && tens <= 9) canvas.Draw(digits_, 10 + tens, style, pose);
}

// The ray is moved into the camera's space instead of moving the mesh. The direction is
// transformed without the translation and not normalized here, so the distance still counts in
// lengths of the caller's direction.
std::optional<float> CameraGlyph::Hit(const CVector3& origin, const CVector3& direction,
                                      const CMatrix4& pose) const {
  const CMatrix4 camera_from_world = pose.Inverse();
  return pyramid_.Hit(0, TransformPoint(origin, camera_from_world),
                      TransformNormal(direction, camera_from_world));
}
