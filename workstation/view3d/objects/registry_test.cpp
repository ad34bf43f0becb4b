/*
 * Checks which objects each window lists, what a guest pane shares with the main one, and when
 * objects are updated, drawn and destroyed. Skeletons that write down each call make the order
 * visible, and rendered images show where labels and axes end up. The last test needs no scene and
 * covers the lights alone.
 */
#include "workstation/view3d/objects/registry.h"

#include "workstation/view3d/testing/objects_for_tests.h"

namespace {

using testing::ElementsAre;

// Notes what is done to it.
class NotingSkeleton : public CRenderObject {
 public:
  NotingSkeleton(std::string name, std::vector<std::string>& notes)
      : CRenderObject(RenderType::kSkeleton, std::move(name)), notes_(notes) {}
  ~NotingSkeleton() override { notes_.push_back("end " + GetName()); }

  bool Update() override {
    notes_.push_back("update " + GetName());
    return true;
  }
  void Draw(gfx::Canvas&, const C3DView&) override { notes_.push_back("draw " + GetName()); }

 private:
  // The list belongs to the test, so the tests that use it destroy the objects before it goes out
  // of scope: the destructor still writes to it.
  std::vector<std::string>& notes_;
};

class LabelledSkeleton : public CRenderObject {
 public:
  LabelledSkeleton() : CRenderObject(RenderType::kSkeleton, "Labelled") {
    overlay_labels_ = true;
    // An alpha of 0.4 turns full red into 255 * 0.4 = 102, the colour that the test looks for.
    material_ = gfx::InitMaterial({1, 0, 0, 0.4f}, gfx::Glow::kFull);
  }

  void Draw(gfx::Canvas& canvas, const C3DView& view) override {
    DrawTaggedLabel(canvas, view, {0, 0.8f, 0}, "Tag");
    // Drawn after the tag to show that the view's camera is back. The extra 0.001 puts the line at
    // 149.7 pixels, inside row 149 rather than on its edge.
    DrawLine(canvas, {.flat = gfx::Colour{1, 1, 0}}, {-1, 1.301f, 0}, {-0.5f, 1.301f, 0});
  }
  void DrawLabels(gfx::Canvas& canvas, const C3DView& view) override {
    DrawBoxedLabel(canvas, view, {0.5f, 1.3f, 0}, "Thirteen long");
  }
};

struct IndexedWindow : SceneWindow {
  int GetWindowIndex() const override { return 0; }
  const C3DView* GetCurrentView() const override { return nullptr; }
  bool IsDrawable() const override { return true; }
};

std::vector<std::string> NamesInWindow(int window) {
  std::vector<std::string> names;
  // The number of names so far is the next index, and the null past the end stops the loop.
  while (auto* object = GetDrawListItem(window, std::ssize(names))) {
    names.push_back(object->GetName());
  }
  return names;
}

using RegistryTest = RenderObjectsTest;

TEST_F(RegistryTest, ShowsAndHidesInOneWindowOrAll) {
  EXPECT_THAT(NamesInWindow(3), ElementsAre("Background", "Floor", "3D Markers", "Camera", "Axis"));
  // Of the five types, four are shared and count once, while the other has an object for each
  // window.
  EXPECT_EQ(GetActiveRenderObjectCount(), 4 + kSceneWindowCount);

  ShowRenderObjectType(RenderType::kFloor, false, 1);
  EXPECT_FALSE(IsRenderObjectTypeInWindow(1, RenderType::kFloor));
  EXPECT_TRUE(IsRenderObjectTypeInWindow(kAllWindows, RenderType::kFloor));
  // Three windows still show the floor and must not list it twice; window 1 gets it back in its
  // old place.
  ShowRenderObjectType(RenderType::kFloor, true);
  ShowRenderObjectType(RenderType{2}, true);  // there is none
  ShowRenderObjectType(RenderType::kVideo, true, 0);
  // Shown again, the background has to return to the front of the list, not to its end.
  for (const bool show : {false, true}) ShowRenderObjectType(RenderType::kBackground, show, 1);
  ShowRenderObjectType(RenderType::kFloor, false, 7);
  EXPECT_THAT(NamesInWindow(0),
              ElementsAre("Background", "Scene Video", "Floor", "3D Markers", "Camera", "Axis"));
  EXPECT_THAT(NamesInWindow(1), ElementsAre("Background", "Floor", "3D Markers", "Camera", "Axis"));

  CreateRenderObjects(false);
  EXPECT_EQ(GetActiveRenderObject(0), nullptr);
  EXPECT_EQ(GetRenderObject(RenderType::kFloor), nullptr);
  EXPECT_EQ(GetDrawListItem(-1, 0), nullptr);
}

TEST_F(RegistryTest, AGuestBeginsWithWhatThePaneShowsAndLeavesThatAlone) {
  const IndexedWindow own, other;
  CreateRenderObjects(true, {&own});
  std::vector<std::string> notes;
  AddSkeletonRenderObject(std::make_unique<NotingSkeleton>("Ann", notes), true);
  // The main pane is first made to differ from a new set, so that the guest can be seen to copy
  // what is shown.
  ShowRenderObjectType(RenderType::kVideo, true, 0);
  ShowRenderObjectType(RenderType::kFloor, false);
  const std::vector<std::string> before = NamesInWindow(0);

  BeginGuestPane({&other});
  EXPECT_EQ(NamesInWindow(0), before);
  // The lookup is made in the drawn pane, and so finds the guest's own object.
  EXPECT_EQ(GetRenderObject(RenderType::kVideo)->GetOwningWindow(), &other);
  ShowRenderObjectType(RenderType::kVideo, false, 0);
  ShowRenderObjectType(RenderType::kSkeleton, false);
  // Showing it everywhere reaches the main pane as well, where Bo is found once the guest has
  // ended.
  AddSkeletonRenderObject(std::make_unique<NotingSkeleton>("Bo", notes), true);
  EXPECT_THAT(NamesInWindow(0), ElementsAre("Background", "3D Markers", "Camera", "Axis", "Bo"));
  ForEveryPane([] { ShowRenderObjectType(RenderType::kAxis, false); });
  ForMainPane([] { EXPECT_TRUE(IsRenderObjectTypeInWindow(0, RenderType::kVideo)); });

  EndGuestPane();
  // Hiding the video and Ann touched the guest alone, whereas the axes were hidden in both panes.
  EXPECT_THAT(NamesInWindow(0),
              ElementsAre("Background", "Scene Video", "3D Markers", "Camera", "Ann", "Bo"));
  EXPECT_EQ(GetRenderObject(RenderType::kVideo)->GetOwningWindow(), &own);
  CreateRenderObjects(false);
}

TEST_F(RegistryTest, UpdatesWhatIsShownOnceAndDrawsItOnlyWhereItIsShown) {
  std::vector<std::string> notes;
  AddSkeletonRenderObject(std::make_unique<NotingSkeleton>("Ann", notes), true);
  EXPECT_EQ(AddSkeletonRenderObject(std::make_unique<NotingSkeleton>("Bo", notes), false), 1);
  Render();
  // Bo exists but no window lists it, so it is not even updated. The exchange empties the notes
  // for the next part.
  EXPECT_THAT(std::exchange(notes, {}), ElementsAre("update Ann", "draw Ann"));

  ShowSkeletonRenderObject(FindSkeletonRenderObject("bO"), true, 2);
  // Both skeletons are in window 2, and the lookup gives the first listed, which is Ann.
  RemoveSkeletonRenderObject(GetRenderObject(RenderType::kSkeleton, true, 2));
  Render(C3DView::kFront, 0);
  Render(C3DView::kFront, 2);
  // Bo is updated for both renderings, since some window shows it, but drawn only for window 2.
  EXPECT_THAT(notes, ElementsAre("end Ann", "update Bo", "update Bo", "draw Bo"));
  CreateRenderObjects(false);
}

TEST_F(RegistryTest, LabelsStandAtTheirPoints) {
  ShowRenderObjectType(RenderType::kFloor, false);
  AddSkeletonRenderObject(std::make_unique<LabelledSkeleton>(), true);
  const QImage image = Render();
  // The point lies at pixel (400, 300), and the rule is 60 wide and reaches one pixel to either
  // side of that height.
  EXPECT_EQ(AreaOf(image, Qt::cyan), QRect(400, 299, 60, 2));
  EXPECT_EQ(AreaOf(image, Qt::yellow), QRect(100, 149, 150, 1));  // in the view's camera again
  // From the point at (550, 150) the box starts 50 to the left and 30 above.
  EXPECT_EQ(AreaOf(image, QColor(102, 0, 0)), QRect(500, 120, 100, 20));
  EXPECT_EQ(canvas_.GetPicture().texts.back().text, "Thirteen lon");
}

TEST_F(RegistryTest, TheAxesTurnWithTheView) {
  const auto expect_arrow = [](const QImage& image, const QColor& colour, QPoint direction) {
    // Pixels count downwards, so a direction of -1 in y points up in the image.
    const QPoint middle = QPoint(60, 540) + direction * 22;  // an arrow is 45 pixels long
    EXPECT_LE((AreaOf(image, colour).center() - middle).manhattanLength(), 4)
        << colour.name().toStdString();
  };
  const QImage front = Render(C3DView::kFront);
  expect_arrow(front, Qt::red, {1, 0});
  expect_arrow(front, Qt::green, {0, -1});
  const QImage top = Render(C3DView::kTop);
  expect_arrow(top, Qt::red, {1, 0});
  expect_arrow(top, Qt::blue, {0, -1});
}

TEST(SceneLights, ShadowsFallAlongTheKeyLightAndAmbientIsClamped) {
  SceneLights lights;
  lights.SetLightDirection(6);
  lights.SetLightLevels({0, 0, 200});
  EXPECT_EQ(lights.SetupLights({}).key_direction, (CVector3{1, -1, 1}));
  EXPECT_EQ(lights.SetupLights({}).ambient, 1);
  // The point is 2 above where its shadow lies, and the shadow lands 1 aside in both x and z.
  EXPECT_LT(Distance(ProjectPoint({0, 2.001f, 0}, lights.GetShadowMatrix()), {1, 0.001f, 1}), 1e-5);
  lights.SetLightLevels({0, 0, 0});
  EXPECT_FALSE(lights.SetupLights({}).on);
}

}  // namespace
