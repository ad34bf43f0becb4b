/*
 * Renders cameras, their live pictures, a video source and calibration lines, and checks the
 * result by the colour and extent of what is lit. The plain fixture draws single views of 800 x
 * 600 pixels, in which the usual front view shows 300 pixels per metre around a height of 0.8.
 * StageInPaneTest adds a real pane with several windows, and CameraPictureTest adds devices that
 * send images. SceneVideoTest is itself the source that it feeds. Several tests change global
 * settings, which have to be put back for those that follow.
 */
#include <QMenu>
#include <QTest>

#include "workstation/cameras/capture_state.h"
#include "workstation/cameras/windows/camera_window.h"
#include "workstation/data/testing/grayscale_images_for_tests.h"
#include "workstation/view3d/pane/pane.h"
#include "workstation/view3d/stage/calibration_lines.h"
#include "workstation/view3d/stage/frustums.h"
#include "workstation/view3d/stage/video.h"
#include "workstation/view3d/testing/stage_for_tests.h"
#include "workstation/view3d/views/custom_view.h"

namespace {

// --- Glyphs ---

// As a reader sees them: top, middle, bottom, upper left, upper right, lower left, lower right.
std::string ReadDigit(const QImage& image, float centre) {
  // Offsets from the digit's centre. The side strokes are probed at 17, about halfway along their
  // 35.
  constexpr QPointF kStrokes[] = {{0, 35},  {0, 0},     {0, -35}, {-20, 17},
                                  {20, 17}, {-20, -17}, {20, -17}};  // mm
  std::string lit;
  for (const QPointF stroke : kStrokes) {
    // The close view is 0.2 m high on 600 pixels, which makes 3 pixels per millimetre. Image rows
    // run down, hence the minus.
    const QPoint at(400 + (centre + stroke.x()) * 3, 300 - stroke.y() * 3);
    lit += LooksLike(image.pixelColor(at), Qt::red) ? '#' : '.';
  }
  return lit;
}

// The expected text has the tens first, then the units. A 7 lights the top and both right strokes,
// "#...#.#", with its tens blank. The numbers together use all ten digits, and 105 checks that
// three figures leave just the units. The same text is expected from the front and the back.
TEST_F(StageTest, ACamerasNumberReadsTheSameFromBothSides) {
  struct CloseView : C3DView {
    explicit CloseView(int preset) : C3DView(preset) { stance_.orthographic_height = 0.2f; }
  };
  const auto camera = AddCamera(1, {0, 0.8f, 0});
  Show<CROView>();
  const std::pair<int, std::string> cases[] = {{7, "....... #...#.#"},  {12, "....#.# ###.##."},
                                               {34, "###.#.# .#.##.#"}, {56, "####..# ####.##"},
                                               {89, "####### #####.#"}, {10, "....#.# #.#####"},
                                               {105, "....... ####..#"}};
  for (const auto& [number, strokes] : cases) {
    camera->number = number;
    for (const int preset : {C3DView::kFront, C3DView::kBack}) {
      CloseView view(preset);
      const QImage image = Render(view);
      EXPECT_EQ(ReadDigit(image, -30) + " " + ReadDigit(image, 30), strokes) << number;
    }
  }
}

TEST_F(StageTest, AVirtualCameraIsBlueAndASelectedOneBlinks) {
  const auto camera = AddCamera(1, {0, 0.8f, 0});
  camera->SetVirtual(true);
  Show<CROView>();
  // The base of the pyramid is 0.12 x 0.10 m, so it covers 36 x 30 pixels around the middle of the
  // image, (400, 300).
  const QRect glyph(382, 285, 36, 30);
  EXPECT_THAT(AreaOf(Render(), Qt::blue), IsNear(glyph));
  GetSelectList().AddNew(*camera);
  // The blink colour is a global. The usual value is kept here and restored at the end of the
  // test.
  const int usual = std::exchange(SelectionBlinkColour, 21);
  EXPECT_THAT(AreaOf(Render(), Qt::cyan), IsNear(glyph));
  SelectionBlinkColour = -1;
  EXPECT_THAT(AreaOf(Render(), Qt::blue), IsNear(glyph));
  SelectionBlinkColour = usual;
}

// Brings up a pane of four windows with all objects and labels hidden except the glyphs, so that a
// lit pixel can come from nothing else. The first two windows get different sizes, 700 x 480 and
// 400 x 240, to show that results scale with the window.
class StageInPaneTest : public StageTest {
 protected:
  StageInPaneTest() {
    pane_.CreateScene();
    HideAll();
    SceneDisplay.view_name = SceneDisplay.information = SceneDisplay.calibration_information = 0;
    Show<CROView>();
    pane_.ShowStatusDialog(false);
    pane_.resize(1400, 1000);
    pane_.show();
    pane_.SetLayout(ScenePane::Layout::kFour);
    pane_.GetWindow(0).resize(700, 480);
    pane_.GetWindow(1).resize(400, 240);
  }

  QImage DrawFrame(int window) {
    // The three steps must run in this order, and the first failure skips the rest.
    EXPECT_TRUE(pane_.RestoreDevice() && pane_.UpdateFrame(0, true) && pane_.RenderWindows());
    return pane_.GetWindow(window).grab().toImage();
  }
  void RunCommand(int window, int command) {
    pane_.GetWindow(window).GetCommands().Run(Command{command});
  }
  std::string ViewName(int window) { return pane_.GetWindow(window).GetCurrentView()->GetName(); }

  C3DPane pane_;
};

// Picks with rays parallel to the z axis and compares ids, where 0 means that nothing was hit. The
// custom view is moved after it was added, so a pick at its old place would fail.
TEST_F(StageInPaneTest, TheNearestGlyphIsPickedAndACustomViewWhereItIsNow) {
  CROView& glyphs = *GetRenderObject<CROView>();
  EXPECT_EQ(glyphs.AddTreeItems(0).name, "");
  AddCamera(1, {0, 1, 0});
  AddCamera(2, {0, 1, 1});
  pane_.RebuildCameraViews(AppMode::kCapture);
  pane_.AddCustomView("Mine");
  EXPECT_EQ(glyphs.AddTreeItems(0).name, "Camera");
  // The view added last stands at the back of the list. This reference is used again after
  // RebuildCameraViews, so that call must leave custom views alive.
  auto& mine = dynamic_cast<CCustomView&>(*pane_.GetWindow(0).GetViews().back());
  mine.SetPosition({0, 1, -1});
  const auto pick = [&](CVector3 origin, float along_z) {
    const auto picked = glyphs.PickOnRay(origin, {0, 0, along_z});
    return picked != nullptr ? picked->GetId() : 0;
  };
  // From z = 5 the ray meets camera 2 at z = 1 before camera 1 at 0. An offset of 0.02 lies within
  // the base's half width of 0.06, and 0.07 on the next line lies outside it.
  EXPECT_EQ(pick({0.02f, 1, 5}, -1), 2);
  EXPECT_EQ(pick({0.07f, 1, 5}, -1), 0);
  EXPECT_EQ(pick({0, 1, 0}, 1), 2);  // through camera 1

  DocRemoveCamera(1, false);
  pane_.RebuildCameraViews(AppMode::kCapture);
  EXPECT_EQ(pick({0.02f, 1, -5}, 1), mine.GetId());
  GetSelectList().AddNew(mine);
  // A selected custom view is passed over, and the same ray goes on to camera 2.
  EXPECT_EQ(pick({0.02f, 1, -5}, 1), 2);
}

// There is one glyph at a time, the camera's and then the custom view's, so an empty window 0
// means that this very glyph was left out. Window 1 looks from elsewhere and proves that it is
// drawn at all.
TEST_F(StageInPaneTest, AWindowDoesNotShowTheGlyphThatItLooksThrough) {
  AddCamera(1, {0, 0.8f, 9});
  pane_.RebuildCameraViews(AppMode::kCapture);
  RunCommand(0, 50600);
  EXPECT_TRUE(LitArea(DrawFrame(0)).isEmpty());
  DocRemoveCamera(1, false);
  pane_.AddCustomView("Mine");
  RunCommand(0, 50700);
  EXPECT_TRUE(LitArea(DrawFrame(0)).isEmpty());
  EXPECT_FALSE(LitArea(DrawFrame(1)).isEmpty());
}

// --- A camera's picture ---

class CameraPictureTest : public StageInPaneTest {
 protected:
  CameraPictureTest() {
    for (const int id : {1, 2}) AddDevice(id);
    DocRebuildActiveCameras();
    for (const int slot : {0, 1}) Calibrate(*DocGetCamera(slot), {0, 1, -3}, {300, 250});
    pane_.RebuildCameraViews(AppMode::kCapture);
    ShowRenderObjectType(RenderType::kFrustums, false);
    CamerasRunning = true;
  }
  ~CameraPictureTest() override { CamerasRunning = false; }

  static void SwitchToImage(int slot, bool on) {
    auto& camera = dynamic_cast<CLumoraCam&>(*DocGetCamera(slot));
    camera.SetGrayscaleMode(on ? 2 : 0);
    DocSetGrayscaleCamera(slot, camera, on);
    DocSetGrayscaleFrameDecimation(slot, 1);
  }
  // Dark, with a spot of 20 x 20 pixels where the camera sees this point. It has half the size.
  void SendImage(int slot, const CVector3& point) {
    const CVector3 seen = point - CVector3{0, 1, -3};
    const QRect spot(qRound(300 + kFocalLength * seen.x / seen.z) / 2 - 5,
                     qRound(250 - kFocalLength * seen.y / seen.z) / 2 - 5, 10, 10);
    std::vector<uint8_t> pixels;
    for (int y = 0; y < 240; ++y) {
      for (int x = 0; x < 320; ++x) pixels.push_back(spot.contains(x, y) ? kSpot.red() : 30);
    }
    Vistrel::Frame& frame = groups_.Begin(0.5).AddCamera(slot, ++frame_id_, {});
    frame.SetCamera(&device_);
    frame.SetFrameType(eVideoMode::kGrayscale);
    frame.PrepareFrameBuffer(pixels.size(), false);
    frame.FillFrameBuffer(pixels);
    document_->GetGrayscaleTakes()->AddFrameGroup(groups_.Get());
  }
  QStringList ListedAVViews() {
    C3DWnd& window = pane_.GetWindow(0);
    DrawFrame(0);
    QTest::mouseClick(&window, Qt::LeftButton, {}, {10, 10});
    QStringList names;
    for (const QMenu* menu : window.findChildren<QMenu*>()) {
      if (menu->title() != "Scene AV Views") continue;
      for (const QAction* action : menu->actions()) names << action->text();
    }
    // The open menu has to go, or the next call would find its entries again.
    delete QApplication::activePopupWidget();
    return names;
  }

  static constexpr QColor kSpot{180, 180, 180};
  ImageDevice device_{1, 320, 240};
  FrameGroupMaker groups_;
};

// Compares the spot in three ways: in the camera's own window, in two scene windows of different
// heights, and with the projected 3D point. The two points lie to the upper right and the lower
// left of the camera's axis, so a picture that is mirrored or upside down would fail.
TEST_F(CameraPictureTest, AllWindowsShowItAtOnceUprightAndInLineWithTheScene) {
  EXPECT_EQ(ListedAVViews(), QStringList());
  SwitchToImage(1, true);
  EXPECT_EQ(ListedAVViews(), QStringList{"Lumora (2)"});
  CCameraWnd camera_window(DocGetCamera(1), 1, 1, nullptr);
  camera_window.resize(640, 480);
  camera_window.show();
  ASSERT_TRUE(QTest::qWaitForWindowExposed(&camera_window));
  for (const int window : {0, 1}) RunCommand(window, 50900);

  for (const CVector3& point : {CVector3{0.8f, 1.7f, 0}, CVector3{-1, 0.3f, 0.5f}}) {
    SendImage(1, point);
    camera_window.Refresh();
    const QPointF in_image =
        QRectF(AreaOf(camera_window.grab().toImage().copy(0, 40, 640, 400), kSpot)).center() +
        QPointF(0, 40);
    for (const int window : {0, 1}) {
      const QPointF spot = QRectF(AreaOf(DrawFrame(window), kSpot)).center();
      const C3DView& view = *pane_.GetWindow(window).GetCurrentView();
      const double scale = view.GetHeight() / 480.0;
      EXPECT_LT(QLineF(spot, *view.Project(point)).length(), 3 * scale);
      // The picture fills the height and is centred across: in window 0 it begins at 350 - 320 =
      // 30, in window 1, at half the scale, at 200 - 160 = 40.
      const QPointF corner(view.GetWidth() / 2.0 - 320 * scale, 0);
      EXPECT_LT(QLineF(spot, corner + in_image * scale).length(), 1.5);
    }
  }
  EXPECT_THAT(AreaOf(DrawFrame(0), Qt::white), IsNear(QRect(30, 0, 640, 480)));
}

TEST_F(CameraPictureTest, AViewKeepsItsLastPictureAndNeverShowsAnotherCameras) {
  for (const int slot : {0, 1}) SwitchToImage(slot, true);
  DrawFrame(0);
  RunCommand(0, 50900);
  SendImage(0, {0, 1, 0});
  const QImage first = DrawFrame(0);
  EXPECT_FALSE(AreaOf(first, kSpot).isEmpty());
  RunCommand(0, 50901);
  // The second camera hasn't sent a frame yet, so its view must stay dark instead of showing the
  // first camera's picture.
  EXPECT_TRUE(LitArea(DrawFrame(0)).isEmpty());
  SendImage(1, {1, 1, 0});
  RunCommand(0, 50900);
  // The other camera's frame has arrived in between, and the first view must still match its
  // earlier image pixel for pixel.
  EXPECT_EQ(DrawFrame(0), first);

  pane_.RebuildCameraViews(AppMode::kCapture);
  EXPECT_EQ(ViewName(0), "Lumora (1)");
  SwitchToImage(0, false);
  // A frame is drawn before the name is read, so the window has had the chance to leave the view
  // whose camera no longer sends images. It moves to the other image camera, and to the user view
  // when there is none left.
  EXPECT_NE(DrawFrame(0), first);
  EXPECT_EQ(ViewName(0), "Lumora (2)");
  SwitchToImage(1, false);
  EXPECT_TRUE(LitArea(DrawFrame(0)).isEmpty());
  EXPECT_EQ(ViewName(0), "User");
}

// --- A video source ---

class SceneVideoTest : public StageTest, public SceneVideoSource {
 protected:
  struct VideoView : C3DView {
    VideoView() : C3DView(kPresetCount) {}
    SceneItemType GetTypeCode() const override { return SceneItemType::kSceneCameraView; }
  };

  SceneVideoTest() { ShowRenderObjectType(RenderType::kVideo, true); }

  std::mutex& GetLock() const override { return lock_; }
  std::pair<int, int> GetFrameSize() const override { return {size_.width(), size_.height()}; }
  uint64_t GetFrameCounter() const override { return frame_counter_; }
  double GetOpacity() const override { return opacity_; }
  std::span<const uint8_t> GetFrameBuffer() const override { return frame_; }
  Sound GetSound() const override { return {sound_, write_position_}; }

  // Its first half, the lower one, is blue.
  void SetFrame(QSize size, uint8_t red_above) {
    size_ = size;
    // A new count marks the frame as new.
    ++frame_counter_;
    frame_.clear();
    for (int pixel = 0; pixel < size.width() * size.height(); ++pixel) {
      const bool below = pixel < size.width() * size.height() / 2;
      // Three bytes per pixel in the order blue, green, red, with the lowest row first.
      frame_.insert(frame_.end(),
                    {below ? uint8_t{255} : uint8_t{0}, 0, below ? uint8_t{0} : red_above});
    }
  }
  QImage Feed() {
    // The picture is kept in the render object, so a new view for each call loses nothing.
    video_.FeedSceneVideo(this);
    VideoView view;
    return Render(view);
  }

  CROVideo& video_ = *GetRenderObject<CROVideo>();
  mutable std::mutex lock_;
  QSize size_;
  uint64_t frame_counter_ = 0;
  double opacity_ = 1;
  std::vector<uint8_t> frame_;
  std::vector<int32_t> sound_;
  int write_position_ = 0;
};

// Follows one source through missing, complete, short and held-back frames. A picture that is
// turned down must leave the earlier one untouched.
TEST_F(SceneVideoTest, ShowsEachWholeNewFrameUprightWhileThePreviewIsOn) {
  EXPECT_TRUE(LitArea(Feed()).isEmpty());
  SetFrame({50, 100}, 200);
  const QImage first = Feed();
  EXPECT_THAT(first.pixelColor(400, 150), IsColour(200, 0, 0));
  EXPECT_THAT(first.pixelColor(400, 450), IsColour(0, 0, 255));
  // A 50 x 100 frame fitted to the height of 600 is 300 wide and begins at (800 - 300) / 2 = 250.
  EXPECT_THAT(LitArea(first), IsNear(QRect(250, 0, 300, 600)));
  EXPECT_TRUE(LitArea(Render(C3DView::kUser)).isEmpty());

  SetFrame({100, 100}, 90);
  // One byte less than the 30000 of a 100 x 100 frame. The counter stays the same through the next
  // feeds, so a refused frame must not be remembered as already shown.
  frame_.pop_back();
  EXPECT_EQ(Feed(), first);
  frame_.push_back(90);
  ScenePreviewEnabled = false;
  EXPECT_EQ(Feed(), first);
  ScenePreviewEnabled = true;
  EXPECT_THAT(AreaOf(Feed(), Qt::white), IsNear(QRect(100, 0, 600, 600)));
  opacity_ = 0.5;
  // Half of 90 over black.
  EXPECT_THAT(Feed().pixelColor(400, 150), IsColour(45, 0, 0));
  video_.FeedSceneVideo(nullptr);
  VideoView view;
  EXPECT_TRUE(LitArea(Render(view)).isEmpty());
}

// The ring holds a steady level of 192 with a dip to -5000 in samples 2000 to 2999. The write
// position climbs in steps of 5, as it would while recording, and then falls back to 800.
TEST_F(SceneVideoTest, TheSoundsTraceGrowsToTheRightAndBeginsAnewWithTheRing) {
  SetFrame({100, 100}, 0);
  video_.SetItemChecked(kAllWindows, "Audio", true);
  const auto trace = [this] { return AreaOf(Feed(), QColor(61, 255, 61)); };
  sound_.assign(8000, 192);
  std::fill_n(sound_.begin() + 2000, 1000, -5000);
  for (write_position_ = 0; write_position_ < 4000; write_position_ += 5) {
    video_.FeedSceneVideo(this);
  }
  GetSceneLights().SetLightLevels({0, 0, 20});
  // At position 4000 the trace is 284 pixels wide, and the dip makes it 68 high.
  EXPECT_THAT(trace(), IsNear(QRect(115, 37, 284, 68)));
  write_position_ = 800;
  // A lower position means a new round. 800 of 4000 samples take a fifth of the width, about 56
  // pixels, and the dip isn't reached yet, so the trace is flat.
  EXPECT_THAT(trace(), IsNear(QRect(115, 37, 56, 1)));
}

// --- Calibration lines ---

TEST_F(StageTest, TheWandsPathIsOneLineOrASampleForEveryThreePoints) {
  auto& lines = Show<CROCalibLines>();
  const std::vector<CVector3> path = {{-1, 0.8f, 0},   {-1, 1.3f, 0}, {-0.5f, 1.3f, 0},
                                      {0.5f, 1.3f, 0}, {1, 1.3f, 0},  {1, 0.8f, 0},
                                      {1, 0.3f, 0},    {1, 0, 0}};
  // Nothing has room before Create.
  EXPECT_FALSE(lines.Set3DLine(0, path));
  lines.Create(70, 7);
  EXPECT_FALSE(lines.Set3DLine(70, path));
  ASSERT_TRUE(lines.Set3DLine(40, path) && lines.Set3DLine(64, path));
  // Set 0 has no line, but set 64 does. A shift by 64 that wrapped round to bit 0 would light it
  // up here.
  lines.line_3d_mask = 1;
  EXPECT_TRUE(LitArea(Render()).isEmpty());
  lines.line_3d_mask = uint64_t{1} << 40;
  // These columns cover about -0.33 to 0.33 m, where the path has just the stroke between its
  // third and fourth points, which two separate samples leave out.
  const auto middle = [this] { return LitArea(Render().copy(300, 0, 200, 600)); };
  EXPECT_THAT(AreaOf(Render(), Qt::green), IsNear(QRect(100, 150, 600, 150)));
  EXPECT_TRUE(middle().isEmpty());
  lines.wand_mode = 1;
  // As one path it reaches the seventh point, 0.3 m high at row 450. The eighth would reach row
  // 540, but Create made room for 7.
  EXPECT_THAT(AreaOf(Render(), Qt::green), IsNear(QRect(100, 150, 600, 300)));
  EXPECT_FALSE(middle().isEmpty());

  lines.scale = 0.5f;
  lines.Set3DLine(0, path);
  lines.Transform3DLine(CMatrix4::Translation({0.5f, 0.65f, 0}));
  lines.line_3d_mask = 1;
  // The scale acts first and the move second: x from -1 to 1 becomes 0 to 1, and y from 0.3 to 1.3
  // becomes 0.8 to 1.3.
  EXPECT_THAT(LitArea(Render()), IsNear(QRect(400, 150, 300, 150)));
}

// Only two sets are made for three cameras, so the second camera has lines and the third has none.
// Neither the third camera's view nor the usual view may show them.
TEST_F(StageTest, ACamerasViewShowsWhatItSawAndItsGridWithoutDistortion) {
  for (const int id : {1, 2, 3}) AddCamera(id, {0, 0, -9});
  CROCalibLines::CameraImage image{640, 480, DocGetCamera(1)->lens};
  image.lens.m[3][0] = 0.5f;
  auto& lines = Show<CROCalibLines>();
  lines.Create(2, 100);
  lines.wand_mode = 1;
  lines.show_2d_line = true;
  // The last lies 0.4 focal lengths from the centre, where the polynomial is 1.08.
  const std::vector<ImagePoint> seen = {{320, 240}, {-1, -1}, {320 + 0.4f * kFocalLength, 240}};
  CCameraView second(1, 2), third(2, 3);
  // Forward multiplies the offset by 1.08, and the other way takes it back by nearly as much: 321
  // / 275 is about 1.08 squared.
  for (const auto& [forward, length] : {std::pair(true, 321), std::pair(false, 275)}) {
    ASSERT_TRUE(lines.Set2DLine(1, seen, image, forward));
    EXPECT_THAT(AreaOf(Render(second), Qt::red), IsNear(QRect(400, 300, length, 1)));
  }
  lines.show_distortion = true;
  ASSERT_TRUE(lines.SetDistortionGrid(1, image));
  // With a positive coefficient, taking the distortion out draws points towards the centre, so the
  // grid stays inside the 800 x 600 image.
  EXPECT_THAT(AreaOf(Render(second), Qt::blue), IsNear(QRect(51, 23, 698, 554)));
  EXPECT_FALSE(lines.SetDistortionGrid(2, image));
  EXPECT_TRUE(LitArea(Render(third)).isEmpty());
  EXPECT_TRUE(LitArea(Render()).isEmpty());
}

}  // namespace
