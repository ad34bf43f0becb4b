/*
 * Checks that the 3D view through a calibrated video camera lays the drawn markers exactly over
 * the markers in that camera's film. A scene plays in this process, the fixture films it with one
 * simulated camera, and the test draws the video and the markers separately and compares the
 * middles of light in both. OpenCV projects the same markers independently, so an error that video
 * and view share would show as well. Film has to come before Draw, since it starts the video and
 * selects the camera's view.
 */
#include <opencv2/calib3d.hpp>

#include "tests/video/testing/running_scene.h"
#include "tools/common/calibration.h"
#include "tools/common/scene_file.h"
#include "tools/simulated-video/testing/simulated_video.h"
#include "workstation/reference-video/av_source.h"
#include "workstation/reference-video/unseen_window.h"
#include "workstation/ui/testing/user_for_tests.h"
#include "workstation/view3d/pane/pane.h"
#include "workstation/view3d/stage/video.h"
#include "workstation/view3d/testing/stage_for_tests.h"

namespace {

namespace sim = simulated_cameras;

// The simulator's world is left-handed, OpenCV's isn't.
cv::Vec3d Mirrored(const sim::Vector3& v) { return {v.x, v.y, -v.z}; }

// In the picture's pixels, where a whole number is a pixel's middle.
std::vector<cv::Point2d> SeenByOpenCV(const sim::CameraModel& camera,
                                      const std::vector<sim::Marker>& markers) {
  std::vector<cv::Point3d> points;
  for (const sim::Marker& marker : markers) points.emplace_back(Mirrored(marker.position));
  // Each row is one of the camera's axes in the world. OpenCV's camera has y pointing down and z
  // forward, so up is negated.
  cv::Matx33d axes;
  for (int i = 0; i < 3; ++i) {
    axes(0, i) = Mirrored(camera.right)[i];
    axes(1, i) = -Mirrored(camera.up)[i];
    axes(2, i) = Mirrored(camera.forward)[i];
  }
  const sim::Lens& lens = camera.lens;
  const cv::Matx33d optics(lens.fx, 0, lens.cx, 0, lens.fy, lens.cy, 0, 0, 1);
  cv::Vec3d turn;
  cv::Rodrigues(axes, turn);
  std::vector<cv::Point2d> seen;
  // OpenCV turns a point first and shifts it afterwards, so the shift is the camera's position in
  // the camera's own axes, negated. The empty coefficients leave lens distortion out.
  cv::projectPoints(points, turn, -(axes * Mirrored(camera.position)), optics, {}, seen);
  return seen;
}

// Of all that is lighter than `ground` within so many pixels; nothing when it reaches farther.
std::optional<QPointF> MiddleOfLight(const QImage& image, QPointF near, double reach, int ground) {
  const QRect area = QRectF(near - QPointF(reach, reach), near + QPointF(reach, reach)).toRect();
  // A spot that is cut off by the image's edge would have its middle in the wrong place.
  if (!image.rect().contains(area)) return {};
  QPointF sum;
  int count = 0;
  for (int y = area.top(); y <= area.bottom(); ++y) {
    for (int x = area.left(); x <= area.right(); ++x) {
      if (qGray(image.pixel(x, y)) <= ground) continue;
      // Light on the border may go on outside the area, and the mean of the part inside would be
      // pulled to one side.
      if (x == area.left() || x == area.right() || y == area.top() || y == area.bottom()) return {};
      // A pixel's middle lies half a pixel from its edge: a spot of the single pixel (10, 20)
      // gives (10.5, 20.5).
      sum += QPointF(x + 0.5, y + 0.5);
      ++count;
    }
  }
  return count > 0 ? std::optional(sum / count) : std::nullopt;
}

class SceneCameraViewTest : public StageTest {
 protected:
  SceneCameraViewTest() {
    pane_.CreateScene();
    // Text over the view would count as light when the middles are measured.
    SceneDisplay.view_name = SceneDisplay.information = SceneDisplay.calibration_information = 0;
    pane_.ShowStatusDialog(false);
    pane_.resize(1200, 900);
    pane_.show();
    pane_.SetLayout(ScenePane::Layout::kOne);
  }
  ~SceneCameraViewTest() override { document_.reset(); }  // its sources use the window

  bool ShowSceneVideo(CAVSource& source) override {
    return source.Initialize(&unseen_) && source.InstallCallbacks(true) &&
           source.Open(source.GetName(), source.GetID());
  }
  void CloseSceneVideo(CAVSource& source) override { source.Uninitialize(); }

  void Film(const sim::SceneVideoCamera& camera) {
    const auto id = static_cast<int32_t>(camera.serial);
    DocAddSceneAVCamera("Lumora Camera" + std::to_string(id), id);
    const std::shared_ptr<CAVCamera> source = DocGetSceneAVCamera(0);
    // The true calibration of the simulated camera, so that a deviation comes from the drawing and
    // not from an inexact calibration.
    source->GetCalibrationCamera().ApplyCalibResult(CalibrationOfVideoCamera(camera.model));
    ASSERT_TRUE(DocSelectSceneAVCamera(0) && source->Play());
    // Drawing needs a picture that has arrived. The frame counter is read under the source's lock.
    ASSERT_TRUE(WorkUntil([&] {
      const std::lock_guard guard(source->GetLock());
      return source->GetFrameCounter() > 2;
    }));
    pane_.RebuildCameraViews(AppMode::kCapture);
    ASSERT_TRUE(wnd_.SelectViewOfObject(SceneItemType::kSceneCameraView, id));
  }
  // With nothing else in the scene.
  template <typename Object>
  QImage Draw() {
    // Whatever an earlier call has shown is hidden again, so each picture holds one kind of
    // object.
    HideAll();
    Show<Object>();
    EXPECT_TRUE(pane_.RestoreDevice() && pane_.UpdateFrame(0, true) && pane_.RenderWindows());
    return wnd_.grab().toImage();
  }

  // Members go in reverse order: the pane first, then the window that the sources use, and this
  // last. All of them go before the members of the base class, which is why the destructor empties
  // document_ itself.
  const SimulatedVideo machine_;
  UnseenWindow unseen_;
  C3DPane pane_;
  C3DWnd& wnd_ = pane_.GetWindow(0);
};

TEST_F(SceneCameraViewTest, DrawsEveryMarkerOnItsDiscInTheUprightPicture) {
  const sim::Scene scene = ReadSceneFile(KINETRA_SCENES "/t-pose.json");
  const RunningScene running(scene);
  const sim::SceneVideoCamera& camera = scene.video_cameras.at(0);
  Film(camera);
  // The film has run on by the time it is drawn, so comparing it with time 0 relies on markers
  // that stay in place.
  const std::vector<sim::Marker> markers = scene.MarkersAt(0);
  std::vector<CVector3> positions;
  for (const sim::Marker& marker : markers) positions.push_back(ToWorkstation(marker.position));
  AddFrame(positions);

  const std::vector<cv::Point2d> seen = SeenByOpenCV(camera.model, markers);
  const QPointF middle(camera.model.lens.width / 2.0, camera.model.lens.height / 2.0);
  // One wide and one tall window. The height alone sets the scale, so a narrow window cuts off the
  // picture's sides instead of shrinking it.
  for (const QSize size : {QSize(1100, 480), QSize(420, 830)}) {
    wnd_.resize(size);
    const QImage discs = Draw<CROVideo>(), drawn = Draw<CRO3DMarkers>();
    const double scale = size.height() / (2 * middle.y());  // of the window to the picture
    constexpr double kReach = 6, kWithin = 0.5;             // pixels of the picture
    int compared = 0;
    for (const cv::Point2d& spot : seen) {
      // A spot counts itself, so 1 means that it stands alone. Closer than 12 pixels, the areas of
      // two spots could overlap and their light would mix.
      const auto neighbours = std::ranges::count_if(
          seen, [&](const cv::Point2d& other) { return cv::norm(other - spot) < 2 * kReach; });
      // Adding 0.5 changes from counting at pixel middles to counting at edges. The picture's
      // middle lies at the window's: at a scale of 0.5, a spot 20 pixels right of the one is
      // expected 10 right of the other.
      const QPointF expected =
          QRectF(QPointF(), size).center() + (QPointF(spot.x + 0.5, spot.y + 0.5) - middle) * scale;
      const auto disc = MiddleOfLight(discs, expected, kReach * scale, 128);
      const auto marker = MiddleOfLight(drawn, expected, kReach * scale, 10);
      if (neighbours > 1 || !disc || !marker) continue;
      EXPECT_LT(QLineF(*disc, *marker).length(), kWithin * scale);
      EXPECT_LT(QLineF(*disc, expected).length(), kWithin * scale);
      EXPECT_LT(QLineF(*marker, expected).length(), kWithin * scale);
      ++compared;
    }
    // Markers without a clear spot are skipped, so without this the test could pass with nothing
    // compared.
    EXPECT_GT(compared, 10);
  }
}

}  // namespace
