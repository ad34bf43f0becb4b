/*
 * Builds one arrow along the x axis and draws it three times, turned and coloured, as a small
 * triad in the lower left corner of a view. The arrow and the looks are also available to other
 * code. The triad turns with the view but keeps its place.
 */
#include "workstation/view3d/objects/axis.h"

#include <cmath>
#include <numbers>

#include "workstation/view3d/objects/palette.h"
#include "workstation/view3d/views/view.h"

namespace {

gfx::Mesh MakeAxisArrow() {
  constexpr int kSides = 6;
  constexpr float kTail = -0.0025f;
  constexpr float kNeck = 0.1f;
  constexpr float kShaftRadius = 0.005f;
  constexpr float kHeadRadius = 0.01f;
  const auto corner = [](float x, float radius, int side) {
    // Half a side back puts the corners at -30, 30, 90 degrees and so on.
    const float angle = (side - 0.5f) * 2 * std::numbers::pi_v<float> / kSides;
    return gfx::Vertex{{x, radius * std::cos(angle), radius * std::sin(angle)}};
  };

  std::vector<gfx::Vertex> vertices;
  std::vector<std::uint32_t> indices;
  for (int side = 0; side < kSides; ++side) {
    // The fan starts at the current vertex count, so it must be added before its vertices.
    gfx::AppendFan(indices, std::ssize(vertices), 4);
    vertices.insert(vertices.end(),
                    {corner(kTail, kShaftRadius, side), corner(kTail, kShaftRadius, side + 1),
                     corner(kNeck, kShaftRadius, side + 1), corner(kNeck, kShaftRadius, side)});
  }
  // First the cone, then the disc that closes it. Counting the sides backwards turns the disc's
  // face the other way. Seven corners, the last equal to the first, and the centre make kSides +
  // 2.
  for (const bool underside : {false, true}) {
    gfx::AppendFan(indices, std::ssize(vertices), kSides + 2);
    vertices.push_back({{underside ? kNeck : kAxisArrowLength, 0, 0}});
    for (int side = 0; side <= kSides; ++side) {
      vertices.push_back(corner(kNeck, kHeadRadius, underside ? -side : side));
    }
  }
  gfx::Mesh arrow(std::move(vertices));
  arrow.AddSubset(indices);
  return arrow;
}

}  // namespace

const gfx::Mesh& GetAxisArrow() {
  static const gfx::Mesh kArrow = MakeAxisArrow();
  return kArrow;
}

std::array<AxisLook, 3> GetAxisLooks() {
  constexpr float kQuarterTurn = std::numbers::pi_v<float> / 2;
  // The turns take x to y and x to z.
  return {{{kGlowingRed, {}},
           {kGlowingGreen, CMatrix4::RotationZ(kQuarterTurn)},
           {kGlowingBlue, CMatrix4::RotationY(-kQuarterTurn)}}};
}

bool CROAxis::SuitsView(const C3DView& view) const { return !view.ShowsVideo(); }

void CROAxis::Draw(gfx::Canvas& canvas, const C3DView& view) {
  // The height is a divisor below.
  if (view.GetHeight() <= 0) return;
  constexpr float kFromEdges = 0.2f;
  constexpr float kBeforeScene = -100;  // at 0 the floor would hide it in the view from the top
  const float aspect = static_cast<float>(view.GetWidth()) / view.GetHeight();
  // Turning comes first; after the shift it would swing the triad out of its corner. For 800 by
  // 600 pixels the place is (-1.13, -0.8), in half heights from the middle.
  const CMatrix4 triad = view.GetViewOrientation().Inverse() *
                         CMatrix4::Translation({kFromEdges - aspect, kFromEdges - 1, kBeforeScene});
  for (const auto& [colour, turn] : GetAxisLooks()) {
    canvas.Draw(GetAxisArrow(), 0, {.material = GetPaletteMaterial(colour)}, turn * triad);
  }
}
