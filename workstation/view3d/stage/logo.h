#pragma once

#include <QRect>
#include <map>

#include "workstation/gfx/texture.h"
#include "workstation/view3d/objects/render_object.h"

// The word marks of the product family and of the program in a window's lower right corner, each a
// tenth of the window's height tall. With both, the family's stands above.
class CROLogo : public CRenderObject {
 public:
  static constexpr RenderType kType = RenderType::kLogo;
  static constexpr char kFamilyItem[] = "Lumora";
  static constexpr char kProgramItem[] = "Kinetra";

  CROLogo();

  void Draw(gfx::Canvas& canvas, const C3DView& view) override;
  bool UsesOverlaySpace(const C3DView&) const override { return true; }
  // Where the marks are in a window of this size.
  QRect GetPlace(int window, QSize size) const;

  TreeItems AddTreeItems(int window) const override;
  void SetItemChecked(int window, std::string_view item, bool checked) override;

  WindowMask family_mask = -1;
  WindowMask program_mask = 0;

 private:
  // A drawing, painted anew for each size at which it is shown, so that it is always sharp.
  struct WordMark {
    std::string_view svg;
    std::map<int, gfx::Texture> by_height{};  // pixels of the device

    const gfx::Texture& GetTexture(int height);
  };

  void DrawMark(gfx::Canvas& canvas, WordMark& mark, const CVector3& centre);

  WordMark family_;
  WordMark program_;
  gfx::Mesh quad_;
};
