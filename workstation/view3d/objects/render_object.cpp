/*
 * Gives render objects their common means of drawing lines and labels, and packs colours. A
 * label's point in the scene is first turned into window pixels, and nothing is drawn if that
 * yields no place. Text is written at those pixels, while the filled shapes behind it are
 * converted to the overlay space and need the overlay camera to be set.
 */
#include "workstation/view3d/objects/render_object.h"

#include <algorithm>
#include <optional>

#include "workstation/view3d/objects/palette.h"
#include "workstation/view3d/views/view.h"

namespace {

constexpr int kLongestLabel = 12;

std::optional<QPointF> PlaceInWindow(const C3DView& view, const CVector3& point) {
  // Besides having no place for a label, a window without height would make FillPixels divide by
  // zero.
  if (view.GetWidth() <= 0 || view.GetHeight() <= 0) return {};
  return view.Project(point);
}

// In the overlay space, which is 2 high and has its origin in the middle.
void FillPixels(gfx::Canvas& canvas, const C3DView& view, const QRectF& pixels,
                const gfx::Material& material) {
  // Built once and shared by all calls. The square runs right and down from its top left corner,
  // so placing that corner places the whole.
  static const gfx::Mesh kSquare = [] {
    const CVector3 away{0, 0, 1};
    gfx::Mesh square(
        {{{0, 0, 0}, away}, {{1, 0, 0}, away}, {{1, -1, 0}, away}, {{0, -1, 0}, away}});
    square.AddSubset(std::vector<std::uint32_t>{0, 1, 2, 0, 2, 3});
    return square;
  }();
  // In a window 600 high a pixel is 1/300 of a unit. Pixel (400, 299) of an 800 by 600 window
  // becomes left 0 and top 1, as y is turned upwards, and then (0, 1/300).
  const float unit = 2.0f / view.GetHeight();
  const float left = pixels.left() - view.GetWidth() / 2.0;
  const float top = view.GetHeight() / 2.0 - pixels.top();
  const CVector3 size{static_cast<float>(pixels.width()), static_cast<float>(pixels.height()), 1};
  canvas.Draw(kSquare, 0, {.material = material, .depth = false},
              CMatrix4::Scaling(size) * CMatrix4::Translation({left, top, 0}) *
                  CMatrix4::Scaling({unit, unit, 1}));
}

}  // namespace

bool PickVolume::Contains(const CVector3& point) const {
  return std::ranges::all_of(planes, [&point](const CPlane& plane) {
    // A point exactly on a plane counts as inside.
    return Dot({plane.a, plane.b, plane.c}, point) + plane.d >= 0;
  });
}

void CRenderObject::DrawLine(gfx::Canvas& canvas, const gfx::Style& style, const CVector3& from,
                             const CVector3& to) {
  const CVector3 along = to - from;
  // Ends less than about 0.003 apart are skipped, since the difference also serves as the
  // direction given to both vertices.
  if (along.SquaredLength() < 0.00001f) return;
  const gfx::Vertex ends[] = {{from, along}, {to, along}};
  canvas.DrawLines(ends, style);
}

void CRenderObject::DrawText3D(gfx::Canvas& canvas, const C3DView& view, const CVector3& point,
                               int indent, gfx::Text text) {
  const std::optional<QPointF> place = PlaceInWindow(view, point);
  if (!place) return;
  // The tiny box is only an anchor: the text starts at its left edge and is centred on the point's
  // height.
  text.box = QRectF(place->x() + indent, place->y() - 1, 1, 2);
  text.alignment = Qt::AlignLeft | Qt::AlignVCenter;
  canvas.Write(std::move(text));
}

void CRenderObject::DrawBoxedLabel(gfx::Canvas& canvas, const C3DView& view, const CVector3& point,
                                   const QString& text) const {
  const std::optional<QPointF> place = PlaceInWindow(view, point);
  if (!place) return;
  QRectF box = QRectF(-50, -30, 100, 20).translated(*place);
  // Whole also for a head at the window's edge.
  const QRectF window(0, 0, view.GetWidth(), view.GetHeight());
  // The clamp needs a window wider than the box, or its limits would cross. In one 800 wide, a
  // left edge of -30 becomes 0 and one of 750 becomes 700. The bottom needs no check, as the box
  // lies above its point.
  if (window.contains(*place) && window.width() > box.width()) {
    box.moveLeft(std::clamp(box.left(), 0.0, window.right() - box.width()));
    box.moveTop(std::max(box.top(), 0.0));
  }
  // The overlay camera must already be set, as DrawRenderObjects does before it asks for labels.
  FillPixels(canvas, view, box, material_);
  // The material lets white bodies shine through, and a label behind this one has its text on top.
  const gfx::Colour& colour = material_.diffuse;
  const auto channel = [&colour](float value) { return qRound(255 * value * colour.a); };
  canvas.Write({.box = box,
                .shaded = true,
                .patch = QColor(channel(colour.r), channel(colour.g), channel(colour.b), 200)});
  canvas.Write({.text = text.left(kLongestLabel),
                .box = box,
                .alignment = Qt::AlignCenter,
                .colour = QColor::fromRgba(0xCCFFFFFF)});
}

void CRenderObject::DrawTaggedLabel(gfx::Canvas& canvas, const C3DView& view, const CVector3& point,
                                    const QString& text) {
  const std::optional<QPointF> place = PlaceInWindow(view, point);
  if (!place) return;
  canvas.SetCamera(view.GetOverlayView(), view.GetOverlayProjection());
  FillPixels(canvas, view, QRectF(0, -1, 60, 2).translated(*place),
             GetPaletteMaterial(kGlowingCyan));
  // This is called while the scene is being drawn, so the view's camera is put back for whatever
  // the caller draws next.
  canvas.SetCamera(view.GetViewMatrix(), view.GetProjection());
  // Shaded, since it may stand before a white body.
  canvas.Write({.text = text.left(kLongestLabel),
                .size = gfx::TextSize::k15,
                .box = QRectF(0, -7, 60, 2).translated(*place),
                .alignment = Qt::AlignRight | Qt::AlignVCenter,
                .colour = Qt::cyan,
                .shaded = true});
}

gfx::PackedColour PackColour(const QColor& colour) {
  // Red is in the lowest byte, so 0x0000FF is pure red. Alpha is lost, and unpacking gives an
  // opaque colour.
  return colour.red() | colour.green() << 8 | colour.blue() << 16;
}

QColor UnpackColour(gfx::PackedColour colour) {
  return QColor(colour & 0xFF, (colour >> 8) & 0xFF, (colour >> 16) & 0xFF);
}
