/*
 * Renders the objects of the stage into images of 800 x 600 pixels and compares the area or colour
 * of what is lit with values worked out by hand. A test shows one render object, switches its
 * items on for certain windows, and renders again after each change. Expected rectangles follow
 * from the fixture's scale: from the front, x metres lie at pixel 400 + 300x and y metres at 300 -
 * 300(y - 0.8). Several tests also render a second window, to prove that an item stays in the
 * windows it was checked for.
 */
#include <QPainter>
#include <QSpinBox>

#include "workstation/data/scene/camera_sight.h"
#include "workstation/data/trajectories/track_stream_array.h"
#include "workstation/doors/outside_calls.h"
#include "workstation/ui/testing/user_for_tests.h"
#include "workstation/view3d/stage/background.h"
#include "workstation/view3d/stage/coverage.h"
#include "workstation/view3d/stage/logo.h"
#include "workstation/view3d/testing/stage_for_tests.h"

namespace {

using testing::ElementsAre;

// --- The background and the logos ---

TEST_F(StageTest, TheGradientRunsFromALighterShadeDownToTheBackgroundColour) {
  auto& background = Show<CROBackGround>();
  background.SetItemChecked(1, "Gradient", true);
  background.SetItemColour("Background", PackColour({200, 40, 100}));
  EXPECT_EQ(GetBackgroundColour(), QColor(200, 40, 100));
  const QImage image = Render(C3DView::kFront, 1);
  // The top is 80 lighter in each channel and stops at 255: 200 + 80 gives 255, 40 + 80 gives 120
  // and 100 + 80 gives 180.
  EXPECT_THAT(image.pixelColor(0, 0), IsColour(255, 120, 180));
  EXPECT_THAT(image.pixelColor(799, 599), IsColour(200, 40, 100));
  EXPECT_TRUE(LitArea(Render(C3DView::kFront, 0)).isEmpty());
}

TEST_F(StageTest, TheBackgroundImageIsStretchedCentredOrTiled) {
  QImage file(400, 300, QImage::Format_RGB32);
  file.fill(Qt::blue);
  QPainter(&file).fillRect(40, 30, 80, 60, Qt::yellow);
  ASSERT_TRUE(file.save(QString::fromStdString(folder_ / "wall.png")));
  auto& background = Show<CROBackGround>();
  // The file is half as large as the window each way. Stretched, the yellow patch doubles to 160 x
  // 120 at (80, 60), less a blurred pixel on each side. Centred, it moves by (200, 150). Tiled two
  // by two, the patches reach from 40 to 440 + 80 across and from 30 to 330 + 60 down, which makes
  // 480 x 360.
  const std::pair<ImageDisplayMode, QRect> cases[] = {
      {ImageDisplayMode::kStretchFit, {81, 61, 158, 118}},  // its edges are blurred
      {ImageDisplayMode::kCenter, {240, 180, 80, 60}},
      {ImageDisplayMode::kTile, {40, 30, 480, 360}}};
  for (const auto& [mode, yellow] : cases) {
    prompt_.files = {folder_ / "wall.png"};
    prompt_.edit_file_options = [mode](FileOptions& options) { options.display_mode = mode; };
    background.SetItemChecked(0, "Image", true);
    EXPECT_EQ(AreaOf(Render(), Qt::yellow), yellow);
  }
  // The gradient covers the image without forgetting it: once it is off, the image is back without
  // another prompt.
  background.SetItemChecked(0, "Gradient", true);
  EXPECT_TRUE(AreaOf(Render(), Qt::yellow).isEmpty());
  background.SetItemChecked(0, "Gradient", false);
  EXPECT_FALSE(AreaOf(Render(), Qt::yellow).isEmpty());
  background.SetItemChecked(0, "Image", false);
  EXPECT_EQ(background.GetImagePath(), "");

  prompt_.files = {folder_ / "gone.png"};
  background.SetItemChecked(0, "Image", true);
  EXPECT_THAT(prompt_.told, ElementsAre(testing::HasSubstr("gone.png")));
  EXPECT_TRUE(LitArea(Render()).isEmpty());
}

TEST_F(StageTest, TheFamilysLogoMakesRoomForThePrograms) {
  auto& logo = Show<CROLogo>();
  const QRect alone = LitArea(Render());
  EXPECT_TRUE(QRect(529, 510, 242, 60).contains(alone) && alone.width() > 150)
      << testing::PrintToString(alone);
  logo.SetItemChecked(0, "Kinetra", true);
  // The copy ends at row 510, where the lower mark begins, so only the family's is measured. It
  // has moved up by one mark, a tenth of 600 pixels.
  EXPECT_EQ(LitArea(Render().copy(0, 0, 800, 510)), alone.translated(0, -60));
  EXPECT_EQ(LitArea(Render(C3DView::kFront, 1)), alone);
  logo.SetItemChecked(kAllWindows, "Lumora", false);
  // With the family's mark gone, the program's is expected in the bottom row, not in the one
  // above.
  const QRect program = LitArea(Render());
  EXPECT_TRUE(QRect(523, 510, 254, 60).contains(program) && program.width() > 150);
}

// --- The capture volume ---

TEST_F(StageTest, CoverageCountsTheCellsThatEnoughCamerasSee) {
  const ViewPyramid camera(*AddCamera(1, {0, 1.25f, -2.62f}));
  const struct {
    std::vector<ViewPyramid> cameras;
    // With a least of 0 every cell counts. The numbers fit a block of 40 x 20 x 40 cells: 32000 in
    // all, and 2 x (800 + 800 + 1600) = 6400 outer faces. The same camera given twice counts as
    // two, so a least of 2 then gives the result of one camera with a least of 1.
    int least, cells, faces;
  } cases[] = {{{camera}, 1, 7564, 2960},
               {{camera}, 0, 32000, 6400},
               {{camera}, 2, 0, 0},
               {{camera, camera}, 2, 7564, 2960}};
  for (const auto& c : cases) {
    const Coverage coverage(c.cameras, c.least, 4, CaptureSpace::kFullBody);
    EXPECT_EQ(coverage.GetCellCount(), c.cells);
    EXPECT_EQ(std::ssize(coverage.MakeSurface().GetVertices()), 4 * c.faces);
  }
  const Coverage face({&camera, 1}, 1, 4, CaptureSpace::kFacial);
  EXPECT_LT(Distance(TransformPoint({2.5f, 2.5f, 2.5f}, face.GetWorldFromGrid()),
                     {0.625f, 2.25f, 0.625f}),
            1e-5);
}

TEST_F(StageTest, APyramidsEdgesPassThroughTheImagesCornersAlsoOffCentre) {
  // With the principal point in the middle, a pyramid that wrongly took the field of view as
  // symmetrical would pass too. The corners are in the order of the pyramid's edges.
  const auto camera = AddCamera(1, {1, 2, 3}, {100, 400});
  const ViewPyramid pyramid(*camera);
  const QPointF corners[] = {{0, 0}, {640, 0}, {640, 480}, {0, 480}};
  for (int i = 0; i < 4; ++i) {
    const CVector3 wanted = CameraSight(*camera).DirectionOf(corners[i].x(), corners[i].y());
    EXPECT_LT(Distance(pyramid.edges[i], wanted), 1e-4) << i;
  }
}

TEST_F(StageTest, ThePreviewFollowsItsDialogAndTheLongestRay) {
  AddCamera(1, {0, 1.25f, -2.62f});
  DocAddCamera(std::make_shared<CCameraBase>(2));  // without calibration
  auto& volume = Show<CROCaptureVolume>();
  volume.SetItemChecked(0, "Preview", true);
  EXPECT_TRUE(LitArea(Render(C3DView::kLeft)).isEmpty());

  QWidget page;
  volume.OpenProperties("Preview", &page);
  EnterInto(page.findChild<QSpinBox*>("1307"), "1");
  // From the left +z points left; the last cells end 1.375 m behind the origin.
  EXPECT_EQ(LitArea(Render(C3DView::kLeft)).left(), 0);
  EXPECT_TRUE(LitArea(Render(C3DView::kLeft, 1)).isEmpty());

  const ReconstructionSettings usual = GetReconstructionSettings();
  SetReconstructionSettings({.maximum_ray_length = 262});
  // Checking the item again does not apply the new length; the area changes only after
  // RequestRebuild. The camera stands at z = -2.62, so 262 cm of ray end at z = 0, which is column
  // 400 from the left.
  volume.SetItemChecked(0, "Preview", true);
  EXPECT_EQ(LitArea(Render(C3DView::kLeft)).left(), 0);
  VolumeDisplay.RequestRebuild();
  EXPECT_EQ(LitArea(Render(C3DView::kLeft)).left(), 400);
  // The fixture's destructor does not put these settings back, so later tests would inherit the
  // short rays.
  SetReconstructionSettings(usual);
}

TEST_F(StageTest, TheLimitsAreABoxThatIsAsWideAsTheFloorWhereItHasNone) {
  Show<CROCaptureVolume>().SetItemChecked(kAllWindows, "Limit", true);
  // The limits are in centimetres, in pairs for x, y and z. From x = -50 to 100 is 1.5 m or 450
  // pixels, starting at 400 - 150 = 250; from y = 30 to 130 is 300 pixels, with the top at 300 -
  // 150 = 150. The depth does not show from the front. A pair of zeros sets no limit, and the box
  // then runs past both sides of the window.
  const std::pair<CaptureVolumeLimits, QRect> cases[] = {
      {{100, -50, 130, 30, 10, -10}, {250, 150, 450, 300}},
      {{0, 0, 130, 30, 0, 0}, {0, 150, 800, 300}},
      {{}, {}}};
  for (const auto& [limits, area] : cases) {
    SetCaptureVolumeLimits(limits);
    EXPECT_THAT(LitArea(Render()), IsNear(area));
  }
}

TEST_F(StageTest, OnlyASelectedCalibratedCameraShowsItsFieldOfView) {
  const auto camera = AddCamera(1, {0, 0.8f, -3.5f});
  const auto bare = std::make_shared<CCameraBase>(2);
  DocAddCamera(bare);
  Show<CROCaptureVolume>().SetItemChecked(0, "FOV", true);
  GetSelectList().AddNew(*bare);
  EXPECT_TRUE(LitArea(Render(C3DView::kLeft)).isEmpty());
  // An image corner is 320 and 240 pixels off the axis at a focal length of 594, so an edge is
  // 1.2056 times as long as its reach forward, and 4 / 1.2056 = 3.318. The far end is at z =
  // -0.182, near column 455.
  GetSelectList().AddNew(*camera);
  // Edges of 4 m reach 3.318 m forward.
  EXPECT_NEAR(LitArea(Render(C3DView::kLeft)).left(), 400 + 300 * (3.5 - 3.318), 2);
  EXPECT_TRUE(LitArea(Render(C3DView::kLeft, 1)).isEmpty());
}

// --- Rays ---

TEST_F(StageTest, RaysAreThoseOfSelectedMarkersAndThoseThatNoMarkerUsed) {
  const auto ray = [](int camera, CVector3 from, CVector3 to) {
    auto made = std::make_shared<CMarkerRay>(from, to - from);
    made->camera = camera;
    made->end = to;
    return made;
  };
  const auto frame = AddFrame({{0, 0.8f, 0}, {1, 1, 0}});
  frame->GetAt(0)->rays.Add(ray(1, {-1, 0.8f, 0}, {0, 0.8f, 0}));
  frame->GetAt(0)->rays.Add(ray(2, {0, 1.3f, 0}, {0, 0.8f, 0}));
  frame->GetAt(1)->rays.Add(ray(1, {1, 0, 0}, {1, 1, 0}));
  frame->SetRayList(std::make_shared<CMarkerRaySetList>());
  frame->GetRayList()->Add(std::make_shared<CMarkerRaySet>());
  frame->GetRayList()->GetAt(0)->Add(ray(1, {0, 0.3f, 0}, {0.5f, 0, 0}));

  auto& rays = Show<CRORays>();
  // Nothing is checked yet, so Update returns before it fetches. The rays must still appear once
  // the items are checked.
  Render();
  rays.SetItemChecked(2, "Selected", true);
  rays.SetItemChecked(1, "Untracked", true);
  EXPECT_TRUE(AreMarkerRaysWanted());
  EXPECT_TRUE(LitArea(Render(C3DView::kFront, 2)).isEmpty());
  GetSelectList().AddNew(*frame->GetAt(0));
  // The rays start at (-1, 0.8) and (0, 1.3) and meet at the marker in the middle, which gives
  // columns 100 to 400 and rows 150 to 300. The second marker's ray must be absent, as that marker
  // is not selected.
  EXPECT_THAT(AreaOf(Render(C3DView::kFront, 2), Qt::green), IsNear(QRect(100, 150, 300, 150)));
  const QImage untracked = Render(C3DView::kFront, 1);
  EXPECT_THAT(LitArea(untracked), IsNear(QRect(400, 450, 150, 90)));
  // The default 0x0000FF comes out red: a packed colour has red in its lowest byte.
  EXPECT_EQ(AreaOf(untracked, Qt::red), LitArea(untracked));

  AddFrame({{0, 0.8f, 0}});
  EXPECT_TRUE(LitArea(Render(C3DView::kFront, 1)).isEmpty());
}

TEST_F(StageTest, ASelectedTrajectoryHasALineToEachStoredCameraThatSawIt) {
  C3DTrackStreamArray& takes = *document_->Get3DTakes();
  const CVector3 at{0.5f, 1.3f, 0};
  for (const int marker : {1, 2}) {
    auto track = std::make_unique<C3DTrackStream>(1, "Wand", marker, "Tip");
    // The streams differ only in marker number and mask, so a mix-up of id and index would show in
    // the cameras found.
    track->SetAtGrow(0, C3DTrack(0, at, marker == 2 ? 0b101001 : 0b11));
    takes.AppendToCurrentTake(std::move(track));
  }
  for (int i = 0; i < 4; ++i) takes.SetCameraPosition(i, {1.0f * i, 2, 0});
  takes.SetCurrentFrame(0);
  DocSet3DDataActive(true);
  auto& rays = Show<CRORays>();
  rays.SetItemChecked(kAllWindows, "Selected", true);
  C3DMarker second(2, at);
  GetSelectList().AddNew(second);
  Render();
  // The take's 2D data is reconstructed meanwhile, and its markers have the same ids.
  AddFrame({at, at})->GetAt(1)->rays.Add(std::make_shared<CMarkerRay>(at, at));
  Render();
  std::vector<CVector3> ends;
  for (const gfx::Vertex& end : rays.GetSelectedRays()) ends.push_back(end.position);
  // Positions 0 to 3 are stored, so of the bits 0, 3 and 5 only the first two give a line. The new
  // frame's ray from at to at must not replace them.
  EXPECT_THAT(ends, ElementsAre(CVector3{0, 2, 0}, at, CVector3{3, 2, 0}, at));
}

}  // namespace
