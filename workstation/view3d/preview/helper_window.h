#pragma once

#include <memory>
#include <optional>

#include "workstation/tracking/files/skeleton_template.h"
#include "workstation/view3d/pane/window.h"

class CROSkeleton;

// The small 3D window beside a wizard's page that tells where markers go: a template on the floor,
// whose markers blink while the window is shown, and an eye that flies round the part in question.
//
//   preview.LoadTemplate(SkeletonTemplate::kBody34Markers);
//   preview.SetPageView(page);  // these three in this order
//   preview.SetPagePose(page);
//   preview.SetPageHighlight(page);
//   ...
//   preview.Update(time);  // every frame
//   if (preview.Render()) preview.Present();
class C3DHelperWnd : public C3DWnd {
 public:
  C3DHelperWnd();
  ~C3DHelperWnd() override;

  // With a number that no template has, only the floor is left.
  void LoadTemplate(SkeletonTemplate id);
  // The one that was loaded last; nothing before the first.
  std::optional<SkeletonTemplate> GetTemplate() const { return template_; }
  // The wizard's marker layout, which says where the right leg is among the bones.
  void SetTemplateSetting(int layout) { template_setting_ = layout; }
  // Null without a template.
  CROSkeleton* GetTemplateObject() const { return object_.get(); }

  // By the number of the wizard's page.
  void SetPageView(int page);
  void SetPagePose(int page);
  void SetPageHighlight(int page);

  // Seconds.
  void Update(float time);
  // False when the device can't draw.
  bool Render();

 protected:
  void showEvent(QShowEvent* event) override;
  void hideEvent(QHideEvent* event) override;
  // Nothing is selected here.
  void mousePressEvent(QMouseEvent* event) override;
  void mouseMoveEvent(QMouseEvent* event) override;
  void mouseReleaseEvent(QMouseEvent* event) override;

 private:
  std::unique_ptr<CROSkeleton> object_;  // it holds the template
  std::optional<SkeletonTemplate> template_;
  int template_setting_ = 0;
  QTimer blink_timer_;
};
