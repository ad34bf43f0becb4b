/*
 * Films a simulated scene through the video device and checks that markers appear where the lens
 * and the moment put them. A fixture runs the simulation, chooses a source and waits for a picture
 * begun late enough; the number in the picture then selects the moment of the scene to compare
 * with. Each marker's place is worked out by a plain pinhole formula, by the workstation's
 * calibrated view, and by measuring the disc in the picture, and the three must agree. Other tests
 * cover the pace of the frames, the start of a recording and the scene's end.
 */
#include <gtest/gtest.h>

#include <cmath>
#include <optional>

#include "av-library/testing/video_fixture.h"
#include "tests/video/testing/running_scene.h"
#include "tools/common/calibration.h"
#include "tools/common/scene_file.h"
#include "tools/simulated-cameras/frame_clock.h"
#include "workstation/data/scene/camera_base.h"

namespace {

namespace sim = simulated_cameras;
using namespace std::chrono_literals;

constexpr int kRate = 120;  // of infrared cameras that nobody has started, frames per second

struct Spot {
  double x = 0;
  double y = 0;
};

double Distance(const Spot& a, const Spot& b) { return std::hypot(a.x - b.x, a.y - b.y); }

// K (R X + t), with the axes right, down and forward. A whole number is a pixel's middle.
Spot ThroughPinhole(const sim::CameraModel& camera, const sim::Vector3& point) {
  const sim::Lens& lens = camera.lens;
  const double k[3][3] = {{lens.fx, 0, lens.cx}, {0, lens.fy, lens.cy}, {0, 0, 1}};
  // Image rows go down, hence the reversed up axis.
  const sim::Vector3 r[3] = {camera.right, -1 * camera.up, camera.forward};
  double seen[3] = {};
  for (int row = 0; row < 3; ++row) {
    for (int i = 0; i < 3; ++i) {
      // The translation is -R times the camera's position, taken axis by axis. A point straight
      // ahead at depth d sums to (cx d, cy d, d), which the division turns into the principal
      // point. The depth mustn't be zero.
      seen[row] += k[row][i] * (sim::Dot(r[i], point) - sim::Dot(r[i], camera.position));
    }
  }
  return {seen[0] / seen[2], seen[1] / seen[2]};
}

// Where a view through the camera shows a point. The picture behind the view is as high as it, and
// the answer is in the picture's pixels.
Spot ThroughView(const CCameraBase& camera, float view_aspect, const CVector3& point) {
  constexpr float kNear = 0.0001F, kFar = 100;
  const auto width = static_cast<float>(camera.image_width);
  const auto height = static_cast<float>(camera.image_height);
  const float top = std::tan(camera.field_of_view / 2) * kNear;
  const float right = top * view_aspect * camera.pixel_aspect;
  // Offsets are in pixels and become shares of half the view: 12 pixels at a height of 480 are 24
  // / 480 = 0.05. The view is view_aspect * height pixels wide, whatever the picture's own width.
  const float aside = 2 * camera.principal_offset_x / (view_aspect * height);
  const float above = 2 * camera.principal_offset_y / height;
  const CMatrix4 projection =
      CMatrix4::PerspectiveOffCenter(-right * (1 - aside), right * (1 + aside), -top * (1 + above),
                                     top * (1 - above), kNear, kFar);
  const CVector3 seen = ProjectPoint(TransformPoint(point, camera.view), projection);
  // From -1..1 to pixels, with y turned round. The half pixel makes whole numbers the middles of
  // pixels: the centre of 480 rows is 239.5.
  return {width / 2 + seen.x * view_aspect * height / 2 - 0.5, (1 - seen.y) / 2 * height - 0.5};
}

// A video camera's frame, and the number that its bars spell.
struct Picture {
  // Needs notes with at least one frame, since the last number is read.
  explicit Picture(const NotingWindow::Notes& notes)
      : number(notes.frames.back()),
        width(notes.width),
        height(notes.height),
        rows(notes.last_frame) {}

  // The top twentieth doesn't count as part of the picture here; of 480 rows that is 24.
  bool Has(int x, int y) const { return x >= 0 && y >= height / 20 && x < width && y < height; }
  // Rows are stored from the bottom, with three bytes per pixel, of which the first is read. In
  // 640 by 480, the top left pixel is at 479 * 640 * 3 = 919680.
  int At(int x, int y) const { return rows[((height - 1 - y) * width + x) * 3]; }

  // The middle of a disc that stands alone on plain ground near there.
  std::optional<Spot> FindDisc(const Spot& near, int reach) const {
    // Searches a square and averages the places of its pixels, weighted by how far they differ
    // from the ground. For an x of 100.7 and a reach of 5 it spans 95 to 107, so the cut-off
    // fraction still leaves the reach on both sides.
    const int left = static_cast<int>(near.x) - reach, top = static_cast<int>(near.y) - reach;
    const int side = 2 * reach + 2;
    if (!Has(left, top) || !Has(left + side, top + side)) return {};
    constexpr int kNoise = 6;
    // The corner stands for the ground, so it must not lie in a disc itself.
    const int ground = At(left, top);
    double sum = 0, x_sum = 0, y_sum = 0;
    for (int y = top; y <= top + side; ++y) {
      for (int x = left; x <= left + side; ++x) {
        const int light = At(x, y) - ground;
        if (std::abs(light) <= kNoise) continue;
        // Light on the border means that a disc is cut off or a neighbour reaches in, and the
        // middle would be wrong.
        if (x == left || y == top || x == left + side || y == top + side) return {};
        sum += light;
        x_sum += light * x;
        y_sum += light * y;
      }
    }
    // A plain square sums to zero and gives nothing, which also avoids the division by zero.
    return sum > 0 ? std::optional(Spot{x_sum / sum, y_sum / sum}) : std::nullopt;
  }

  int number;
  int width, height;
  std::vector<uint8_t> rows;  // from the bottom
};

struct Source {
  const char* name;
  int format;
  int camera;  // of the scene
};

class FilmedScene : public VideoFixture {
 protected:
  // Runs before the members are destroyed, so the device is closed while the simulation still
  // plays.
  ~FilmedScene() override { device.Uninitialize(); }

  void EndSimulation() { running_.reset(); }

  void Film(const Source& source) {
    ASSERT_TRUE(device.SetSource(source.name));
    ASSERT_TRUE(device.SetFormat(source.format));
    ASSERT_TRUE(device.Play(0, 0, 0));
  }
  // One that was begun after this call. Cameras make theirs a frame ahead.
  Picture NextPicture() {
    // 100 ms are 12 frame numbers ahead, which outweighs the frame that cameras work in advance.
    // Numbers wrap at 16 bits, so the signed difference decides: 3 against 65530 gives 9 and
    // counts as later.
    const uint64_t soon = sim::FrameAt(std::chrono::steady_clock::now() + 100ms, kRate);
    EXPECT_TRUE(window.WaitUntil([&](const Notes& notes) {
      return !notes.frames.empty() && static_cast<int16_t>(notes.frames.back() - soon) >= 0;
    }));
    return Picture(window.Read());
  }

  static std::string ScenePath(const std::string& name) {
    return KINETRA_SCENES "/" + name + ".json";
  }

  // Declared before the running scene, which is started from it.
  const sim::Scene scene_ = ReadSceneFile(ScenePath("video"));

 private:
  std::optional<RunningScene> running_{scene_};
};

// Compares where a picture's discs are, where a pinhole camera would have them, and where the
// calibrated view draws the markers. Returns how many could be compared.
int CompareMarkers(const Picture& picture, const sim::Scene& scene, const sim::CameraModel& model) {
  CCameraBase calibrated;
  calibrated.ApplyCalibResult(CalibrationOfVideoCamera(model));
  const double scale = static_cast<double>(picture.width) / model.lens.width;
  const auto in_picture = [&](const Spot& spot) {
    // A picture flatter than the lens's image has lost equal strips above and below. With a lens
    // of 1600 by 1200 and a picture of 640 by 360, the scale is 0.4 and the cut (480 - 360) / 2 =
    // 60 rows.
    const double cut = (model.lens.height * scale - picture.height) / 2;
    return Spot{(spot.x + 0.5) * scale - 0.5, (spot.y + 0.5) * scale - 0.5 - cut};
  };
  std::vector<Spot> spots;
  const std::vector<sim::Marker> markers = scene.MarkersAt(picture.number);
  for (const sim::Marker& marker : markers) {
    spots.push_back(ThroughPinhole(model, marker.position));
    // Narrow, ordinary and wide views must all put the marker at the same pixel, so the window's
    // shape has no say.
    for (const float aspect : {0.6F, 4 / 3.0F, 2.5F}) {
      const Spot viewed = ThroughView(calibrated, aspect, ToWorkstation(marker.position));
      EXPECT_LT(Distance(viewed, spots.back()), 0.01);
    }
  }
  constexpr double kReach = 5;  // pixels, beyond every disc
  int compared = 0;
  for (const Spot& spot : spots) {
    // Each spot counts itself, so more than one means a true neighbour. The distance is in the
    // lens's pixels, whereas the search below is in the picture's.
    const auto neighbours = std::ranges::count_if(
        spots, [&](const Spot& other) { return Distance(spot, other) < 2 * kReach; });
    const Spot expected = in_picture(spot);
    const auto disc = picture.FindDisc(expected, static_cast<int>(kReach * scale));
    if (neighbours > 1 || !disc) continue;
    // A tenth of a pixel of the picture or of the lens, whichever is larger.
    EXPECT_LT(Distance(*disc, expected), 0.1 * std::max(scale, 1.0));
    ++compared;
  }
  return compared;
}

class FilmedSceneFrom : public FilmedScene, public testing::WithParamInterface<Source> {};

TEST_P(FilmedSceneFrom, IsSeenThroughTheTrueLensAtTheTimeThatThePictureTells) {
  Film(GetParam());
  const sim::CameraModel& model = scene_.video_cameras.at(GetParam().camera).model;
  // At times few markers stand alone.
  int compared = 0;
  // Gathers comparisons over several pictures, and gives up after 50.
  for (int i = 0; i < 50 && compared < 30; ++i) {
    compared += CompareMarkers(NextPicture(), scene_, model);
  }
  EXPECT_GE(compared, 30);

  // The cameras stay where they are when the scene changes.
  ASSERT_EQ(sim::SendOrder("scene " + ScenePath("t-pose")), "");
  // NextPicture waits for a number ahead of the present, so no picture from before the order is
  // held against the new scene.
  EXPECT_GT(CompareMarkers(NextPicture(), ReadSceneFile(ScenePath("t-pose")), model), 2);
}

INSTANTIATE_TEST_SUITE_P(, FilmedSceneFrom,
                         testing::Values(Source{"Lumora Camera2001", 1, 0},
                                         Source{"Lumora Camera", 0, 0}, Source{"HD Webcam", 2, 1},
                                         Source{"HD Webcam", 0, 1}),
                         [](const auto& source) {
                           return "Source" + std::to_string(source.index);
                         });

TEST_F(FilmedScene, KeepsStepWithTheFrames) {
  Film({"Lumora Camera2001", 1, 0});
  EXPECT_TRUE(window.WaitForMoreFrames(50));
  const Notes notes = window.Read();
  constexpr double kTicks = 1e7;  // per second
  for (size_t i = 1; i < notes.frames.size(); ++i) {
    // The unsigned 16-bit difference survives a wrap of the numbers. Half a second is 5,000,000
    // ticks and should have passed 60 numbers, give or take 2.
    const auto passed = static_cast<uint16_t>(notes.frames[i] - notes.frames[0]);
    EXPECT_NEAR(passed, (notes.times[i] - notes.times[0]) / kTicks * kRate, 2);
  }
}

TEST_F(FilmedScene, IsRecordedFromTheMomentOnInWhichTheRecordingBegins) {
  // One video frame lasts 120 / 30 = 4 numbers of the infrared clock, which is the leeway at both
  // ends below.
  constexpr int kVideoFrame = kRate / 30;
  machine.Cause("HD Webcam.patient");
  Film({"HD Webcam", 0, 1});
  EXPECT_TRUE(window.WaitForMoreFrames(3));
  device.SetOutputFilename(Path("scene.avi").c_str());
  // The clock is read on both sides of Record, so the moment at which it began lies between the
  // two.
  const uint64_t before = sim::FrameAt(std::chrono::steady_clock::now(), kRate);
  ASSERT_TRUE(device.Record());
  const uint64_t after = sim::FrameAt(std::chrono::steady_clock::now(), kRate);
  EXPECT_TRUE(window.WaitForMoreFrames(10));
  ASSERT_TRUE(device.Stop());
  // Clears away what was noted while filming, so that the wait below ends with a picture from the
  // file.
  window.TakeFrames();
  ASSERT_TRUE(device.SetSource(Path("scene.avi").c_str()));
  device.SetCurrentFrame(0);
  EXPECT_TRUE(window.WaitUntil([](const Notes& notes) { return !notes.frames.empty(); }));
  const int first = window.Read().frames.back();
  EXPECT_GE(static_cast<int16_t>(first - before), -kVideoFrame);
  EXPECT_LE(static_cast<int16_t>(first - after), kVideoFrame);
}

TEST_F(FilmedScene, IsAnEmptyFloorOnceTheSceneHasEnded) {
  const auto brightest = [](const Picture& picture) {
    int light = 0;
    for (int y = picture.height / 20; y < picture.height; ++y) {
      for (int x = 0; x < picture.width; ++x) light = std::max(light, picture.At(x, y));
    }
    return light;
  };
  Film({"Lumora Camera2001", 1, 0});
  EXPECT_GT(brightest(NextPicture()), 240);
  EndSimulation();
  // While the scene plays, the numbers go on; the same number twice in a row shows that it has
  // ended.
  EXPECT_TRUE(window.WaitUntil([](const Notes& notes) {
    return notes.frames.size() > 1 && notes.frames.back() == notes.frames.end()[-2];
  }));
  const int floor = brightest(Picture(window.Read()));
  // Markers shone above 240, so a limit of 120 shows that they are gone, while the lower limit
  // keeps a black picture from passing.
  EXPECT_LT(floor, 120);
  EXPECT_GT(floor, 80) << "the grid has gone";
}

}  // namespace
