/*
 * Gives the tests of the 3D tools a user with a mouse. A pane with a scene is set up, and
 * synthetic mouse events go through Qt to its window 0, so a test exercises the path from event to
 * tool to model. World points become pixels through the window's current view, which ties the
 * results to the fixed window size and view. A second fixture joins this to a document, puts
 * models into both document and scene, and hands out references to their bones and markers. Tools,
 * gizmo space and selection are shared by the whole program, so what a test changes there must be
 * put back.
 */
#pragma once

#include <gmock/gmock.h>

#include "workstation/tracking/files/skeleton_template.h"
#include "workstation/tracking/model/skeleton.h"
#include "workstation/ui/testing/user_for_tests.h"
#include "workstation/view3d/models/model_scene.h"
#include "workstation/view3d/models/skeleton_object.h"
#include "workstation/view3d/pane/pane.h"
#include "workstation/view3d/selection/select_list.h"
#include "workstation/view3d/testing/objects_for_tests.h"
#include "workstation/view3d/tools/mouse_tools.h"

MATCHER_P2(IsPointNear, point, metres, "") {
  *result_listener << "it is at " << arg.x << ", " << arg.y << ", " << arg.z;
  return Distance(arg, point) <= metres;
}

// A user before the pane, which shows one Front view of 800 x 600: a metre has 300 pixels, and
// (0, 0.8, 0) is in the middle. The selection tool is chosen.
class UserAtPane {
 protected:
  UserAtPane() {
    pane_.CreateScene();
    pane_.ShowStatusDialog(false);
    pane_.resize(802, 602);
    pane_.show();
    pane_.SetLayout(ScenePane::Layout::kOne);
    window_.resize(800, 600);
    pane_.RunViewCommand(Command::kViewFront);
    ChooseMouseTool(Command::kSelectTool);
  }
  // These are globals that outlive the pane. A test that leaves a tool or the world space chosen
  // would otherwise change the start of the next one.
  ~UserAtPane() {
    ActivateMouseTool(NavigationTool);
    CoordinateSpace = GizmoSpace::kLocal;
    SelectionBlinkColour = 22;
    ResidualOption = 0;
  }

  QImage DrawFrame() {
    // The steps depend on one another and stop at the first that fails. The failure is reported,
    // but the test goes on and gets whatever picture the window holds.
    EXPECT_TRUE(pane_.RestoreDevice() && pane_.UpdateFrame(0, true) && pane_.RenderWindows());
    return window_.GetPicture().image;
  }
  std::vector<std::string> DrawnTexts() {
    DrawFrame();
    std::vector<std::string> texts;
    for (const gfx::Text& text : window_.GetPicture().texts) {
      texts.push_back(text.text.toStdString());
    }
    return texts;
  }
  QPoint At(const CVector3& point) const {
    // Throws when the view can't project the point. Rounding to whole pixels costs up to half a
    // pixel, about 1.7 mm at 300 pixels a metre, so distances in tests are best multiples of 1/300
    // m.
    return window_.GetCurrentView()->Project(point).value().toPoint();
  }

  void Mouse(QEvent::Type type, QPoint at, Qt::KeyboardModifiers keys = {},
             Qt::MouseButton button = Qt::LeftButton) {
    // As in Qt, a move names no button of its own but lists the held one, and a release names its
    // button but no longer lists it as held.
    QMouseEvent event(type, at, window_.mapToGlobal(at),
                      type == QEvent::MouseMove ? Qt::NoButton : button,
                      type == QEvent::MouseButtonRelease ? Qt::NoButton : button, keys);
    QApplication::sendEvent(&window_, &event);
  }
  void Hover(QPoint at) { Mouse(QEvent::MouseMove, at, {}, Qt::NoButton); }
  void Click(QPoint at, Qt::KeyboardModifiers keys = {}, Qt::MouseButton button = Qt::LeftButton) {
    Hover(at);
    Mouse(QEvent::MouseButtonPress, at, keys, button);
    Mouse(QEvent::MouseButtonRelease, at, keys, button);
  }
  void Drag(QPoint from, QPoint to, Qt::KeyboardModifiers keys = {}) {
    Hover(from);
    Mouse(QEvent::MouseButtonPress, from, keys);
    // A stop halfway lets the tool handle more than one move, so errors that add up from step to
    // step would show.
    Mouse(QEvent::MouseMove, (from + to) / 2, keys);
    Mouse(QEvent::MouseMove, to, keys);
    Mouse(QEvent::MouseButtonRelease, to, keys);
  }

  std::vector<int32_t> SelectedIds() const {
    std::vector<int32_t> ids;
    for (const CSelectList::Entry& entry : selection_.GetAll()) ids.push_back(entry->GetId());
    return ids;
  }

  C3DPane pane_;
  // Refers into pane_ and must stay declared after it.
  C3DWnd& window_ = pane_.GetWindow(0);
  CSelectList& selection_ = GetSelectList();
};

// The same with a document whose models stand in the scene.
class ToolsTest : public RenderObjectsTest, public UserAtPane {
 protected:
  void ClearSelection() override { selection_.RemoveAll(); }
  void RemoveModelFromScene(const CSkeleton2& model) override { RemoveModelObject(model); }

  // Only the document and the scene hold it.
  CSkeleton2& AddModel(std::shared_ptr<CSkeleton2> model, const std::string& name, float x = 0) {
    model->SetName(name);
    CBone2& root = *model->GetRootBone();
    // x is a shift from where the template has its root, so two people with different x stand side
    // by side.
    root.SetPosePosition(root.GetPosition() + CVector3{x, 0, 0});
    DocAddSkeleton(model);
    AddModelObject(model);
    DrawFrame();
    return *model;
  }
  CSkeleton2& AddPerson(const std::string& name = "Ada", float x = 0) {
    return AddModel(LoadSkeletonTemplate(SkeletonTemplate::kSkeleton), name, x);
  }
  static CBone2& BoneOf(CSkeleton2& model, SegmentCode code) {
    return *model.GetBones().FindByCode(code);
  }
  static CVector3 MiddleOf(const CBone2& bone) {
    // The bone must have a child, as its far end is the child's joint.
    return Lerp(bone.GetWorldPosition(), bone.GetFirstChild()->GetWorldPosition(), 0.5f);
  }
  static CBoneMarker& AddBoneMarker(CBone2& bone, const CVector3& offset) {
    // The offset is in the bone's own space, and the marker is owned by the bone's model.
    return *bone.GetOwner()->AddMarker(std::make_shared<CBoneMarker>("Spot", &bone, offset), &bone);
  }
};
