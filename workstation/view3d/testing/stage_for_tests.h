#pragma once

#include "camera-library/core/math/distortion_model.h"
#include "workstation/data/scene/camera_base.h"
#include "workstation/view3d/selection/select_list.h"
#include "workstation/view3d/testing/objects_for_tests.h"

// But for which pixel a line falls on.
MATCHER_P(IsNear, area, "") {
  return std::abs(arg.left() - area.left()) <= 1 && std::abs(arg.top() - area.top()) <= 1 &&
         std::abs(arg.right() - area.right()) <= 1 && std::abs(arg.bottom() - area.bottom()) <= 1;
}

// A scene that shows nothing at first.
class StageTest : public RenderObjectsTest {
 protected:
  // Of cameras with 640 x 480 pixels and 44 degrees from top to bottom.
  static constexpr float kFocalLength = 594.0208f;

  StageTest() { HideAll(); }
  ~StageTest() override { GetSelectList().RemoveAll(); }

  static void HideAll() {
    while (const CRenderObject* object = GetActiveRenderObject(0)) {
      ShowRenderObjectType(object->GetType(), false);
    }
  }
  template <typename Object>
  static Object& Show() {
    ShowRenderObjectType(Object::kType, true);
    return *GetRenderObject<Object>();
  }

  // It looks along +z, and has its id for its number.
  static void Calibrate(CCameraBase& camera, const CVector3& position,
                        QPointF principal_point = {320, 240}) {
    Core::DistortionModel lens;
    lens.fx = lens.fy = kFocalLength;
    lens.cx = principal_point.x();
    lens.cy = principal_point.y();
    lens.k1 = lens.k2 = lens.k3 = 0;
    camera.SetCalibrationFromParts(640, 480, lens, position, {-1, 0, 0, 0, 1, 0, 0, 0, -1});
    camera.number = camera.GetId();
  }
  static std::shared_ptr<CCameraBase> AddCamera(int32_t id, const CVector3& position,
                                                QPointF principal_point = {320, 240}) {
    auto camera = std::make_shared<CCameraBase>(id);
    Calibrate(*camera, position, principal_point);
    DocAddCamera(camera);
    return camera;
  }
};
