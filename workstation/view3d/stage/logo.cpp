/*
 * Draws up to two word marks at the lower right of a view, rendered from SVG at the pixel height
 * they are shown at. Draw chooses the marks by the window masks and stacks them, DrawMark sizes
 * each one, and GetTexture keeps the pictures by height. GetPlace works out the height and
 * position of the same stack in the window's coordinates, so a change to the layout in Draw has to
 * be made there, too.
 */
#include "workstation/view3d/stage/logo.h"

#include <QPainter>
#include <QSvgRenderer>

#include "workstation/base/resources.h"
#include "workstation/view3d/objects/scene_image.h"
#include "workstation/view3d/views/view.h"

namespace {

constexpr float kLogoHeight = 0.2f;  // in the overlay space, which is 2 high

}  // namespace

CROLogo::CROLogo()
    : CRenderObject(kType, "Logo"),
      family_{FindResource("logos/lumora.svg")},
      program_{FindResource("logos/kinetra.svg")},
      quad_(MakeUprightQuad()) {}

// Without a picture when the drawing can't be read.
const gfx::Texture& CROLogo::WordMark::GetTexture(int height) {
  // The reference lasts until a later call clears the map, so it has to be used at once.
  if (const auto known = by_height.find(height); known != by_height.end()) return known->second;
  // While windows are resized, every size is needed only once.
  if (std::ssize(by_height) > 2 * kSceneWindowCount) by_height.clear();
  QSvgRenderer drawing(QByteArray::fromRawData(svg.data(), std::ssize(svg)));
  const QSizeF shape = drawing.viewBoxF().size();
  // Keeps an empty texture for this height, so a failed drawing isn't parsed again while the entry
  // lasts. An empty shape would also mean a division by zero below.
  if (!drawing.isValid() || shape.isEmpty()) return by_height[height];
  QImage image(qRound(height * shape.width() / shape.height()), height,
               QImage::Format_ARGB32_Premultiplied);
  // A new QImage holds undefined pixels.
  image.fill(Qt::transparent);
  QPainter painter(&image);
  drawing.render(&painter);
  painter.end();
  return by_height[height] = gfx::Texture(image);
}

void CROLogo::Draw(gfx::Canvas& canvas, const C3DView& view) {
  if (view.GetWidth() <= 0 || view.GetHeight() <= 0) return;
  // In a window of 1600 x 800 the centre is (1.5, -0.8), and the mark reaches from -0.9 to -0.7 in
  // height.
  const CVector3 corner{static_cast<float>(view.GetWidth()) / view.GetHeight() - 0.5f, -0.8f, 0};
  const bool shows_program = HasWindow(program_mask, view.GetWindowIndex());
  if (HasWindow(family_mask, view.GetWindowIndex())) {
    DrawMark(canvas, family_, corner + CVector3{0, shows_program ? kLogoHeight : 0, 0});
  }
  if (shows_program) DrawMark(canvas, program_, corner);
}

QRect CROLogo::GetPlace(int window, QSize size) const {
  const int marks = HasWindow(family_mask, window) + HasWindow(program_mask, window);
  if (marks == 0) return {};
  // The lowest stands half its height above the window's edge.
  const float height = size.height() * kLogoHeight / 2;
  // A window 500 high with both marks gives a height of 50 and a top of 375; the stack ends at
  // 475, 25 above the edge.
  const int top = static_cast<int>(size.height() - (marks + 0.5f) * height);
  return {size.width() / 2, top, size.width() / 2, static_cast<int>(marks * height) + 1};
}

void CROLogo::DrawMark(gfx::Canvas& canvas, WordMark& mark, const CVector3& centre) {
  const int pixels = qRound(canvas.GetSize().height() * canvas.GetPixelRatio() * kLogoHeight / 2);
  const gfx::Texture& texture = mark.GetTexture(std::max(pixels, 1));
  const QSize size = texture.GetSize();
  // Empty when the drawing couldn't be read; the next line divides by the height.
  if (size.isEmpty()) return;
  const CVector3 reach{kLogoHeight / 2 * size.width() / size.height(), kLogoHeight / 2, 1};
  canvas.Draw(quad_, 0, {.flat = gfx::Colour{1, 1, 1}, .texture = &texture, .depth = false},
              CMatrix4::Scaling(reach) * CMatrix4::Translation(centre));
}

TreeItems CROLogo::AddTreeItems(int window) const {
  return {.name = GetName(),
          .parts = {{kFamilyItem, HasWindow(family_mask, window)},
                    {kProgramItem, HasWindow(program_mask, window)}},
          .expanded = false};
}

void CROLogo::SetItemChecked(int window, std::string_view item, bool checked) {
  if (item == kFamilyItem) family_mask = WithWindow(family_mask, window, checked);
  if (item == kProgramItem) program_mask = WithWindow(program_mask, window, checked);
}
