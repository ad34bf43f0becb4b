/*
 * Draws small scenes on the real device and compares pixels with values worked out by hand. Render
 * puts Begin, a plain camera and End around a drawing, and MiddleOf reads the centre pixel of one
 * drawn square. One unit is 10 logical pixels and the origin lies at (50, 50), with y upwards
 * while rows count downwards. Tests change the fixture's square and lights before they render
 * again.
 */
#include "workstation/gfx/canvas.h"

#include <gmock/gmock.h>

#include <QPainter>
#include <cstdlib>
#include <functional>

#include "workstation/base/testing/test_folder.h"
#include "workstation/gfx/device.h"
#include "workstation/gfx/testing/pixels_for_tests.h"
#include "workstation/gfx/texture.h"

namespace gfx {
namespace {

constexpr Colour kRed{1, 0, 0};
constexpr Colour kGreen{0, 1, 0};

// From -1 to 1 in the plane z = 0, with its front towards -z.
Mesh Square(float repeats = 1, const Colour& colour = {1, 1, 1}) {
  // Not of unit length on purpose: the expected colours come out only if the normal is normalised.
  const CVector3 normal{0, 0, -3};
  Mesh mesh({{{-1, 1, 0}, normal, colour, 0, 0},
             {{1, 1, 0}, normal, colour, repeats, 0},
             {{-1, -1, 0}, normal, colour, 0, repeats},
             {{1, -1, 0}, normal, colour, repeats, repeats}});
  std::vector<std::uint32_t> indices;
  AppendStrip(indices, 0, 4);
  mesh.AddSubset(indices);
  return mesh;
}

CMatrix4 Placed(float scale, const CVector3& at) {
  // Scales first and then moves, so `at` is the centre of the square whatever the scale.
  return CMatrix4::Scaling({scale, scale, scale}) * CMatrix4::Translation(at);
}

// A black picture of 100 x 100 that shows x and y from -5 to 5 and z from 0 to 10.
class CanvasTest : public testing::Test {
 protected:
  CanvasTest() { EXPECT_TRUE(Device::Get().Restore()); }

  QImage Render(const std::function<void()>& draw, qreal ratio = 1) {
    EXPECT_TRUE(canvas_.Begin({100, 100}, ratio, {}, lights_));
    canvas_.SetCamera({}, CMatrix4::Orthographic(10, 10, 0, 10));
    draw();
    EXPECT_TRUE(canvas_.End());
    return canvas_.GetPicture().image;
  }
  QColor MiddleOf(const Style& style, const CMatrix4& world = Placed(1, {0, 0, 5})) {
    return Render([&] { canvas_.Draw(square_, 0, style, world); }).pixelColor(50, 50);
  }

  Canvas canvas_;
  // The key light meets the square's normal at 45 degrees, and its direction isn't of unit length
  // either.
  Lights lights_{.key = 0.5f, .key_direction = {0, -2, 2}, .head = 0.25f, .ambient = 0.2f};
  Mesh square_ = Square();
};

TEST_F(CanvasTest, YIsUpAndPixelsAreLogical) {
  // Going to 2 and back to 1 makes the same canvas change the size of its framebuffer both ways.
  for (const int ratio : {1, 2, 1}) {
    const QImage image = Render(
        [&] {
          canvas_.Draw(square_, 0, {.flat = kRed}, Placed(1, {2, 3, 5}));
        },
        ratio);
    EXPECT_EQ(image.devicePixelRatio(), ratio);
    // The square covers x from 1 to 3 and y from 2 to 4, so its columns start at 50 + 10 and its
    // rows at 50 - 40.
    EXPECT_EQ(AreaOf(image, Qt::red), QRect(QPoint(60, 10) * ratio, QSize(20, 20) * ratio));
  }
}

TEST_F(CanvasTest, LightsEachVertex) {
  // Each light that it faces: 0.5 cos 45 + 0.25 = 0.6036.
  const Material material{{1, 0.5f, 0, 1}, {0, 0.5f, 1, 1}, {0.1f, 0, 0, 0}};
  // Red is 0.6036 + 0.1 of its own glow = 179 / 255, green 0.5 * 0.6036 + 0.2 * 0.5 = 102 / 255,
  // and blue 0.2 of ambient light = 51 / 255.
  EXPECT_THAT(MiddleOf({.material = material}), IsColour(179, 102, 51));
  // Squeezing z changes the length of the normal but not its direction, so the colour has to stay.
  EXPECT_THAT(MiddleOf({.material = material},
                       CMatrix4::Scaling({1, 2, 0.001f}) * CMatrix4::Translation({0, 0, 5})),
              IsColour(179, 102, 51));
  // Clamped before it is blended.
  EXPECT_THAT(MiddleOf({.material = InitMaterial({1, 0, 0, 0.5f}, Glow::kFull)}),
              IsColour(128, 0, 0));

  square_ = Square(1, {0, 0, 1, 0.5f});
  // The vertex colour stands in for the first colour of the material alone. Blue is 0.6036 + 0.2,
  // halved by the alpha of 0.5 to 102 / 255; red and green are halves of 0.1.
  EXPECT_THAT(MiddleOf({.material = material, .vertex_colours = true}), IsColour(13, 13, 102));

  lights_.key_direction = {0, 0, -1};  // from behind it takes nothing away
  // The head light alone is left: red 0.25 + 0.1 = 89 / 255.
  EXPECT_THAT(MiddleOf({.material = material}), IsColour(89, 57, 51));
  lights_.on = false;
  EXPECT_THAT(MiddleOf({.material = material}), IsColour(255, 128, 0));
  // This pixel is a corner outside the square. Its alpha is read from the image's memory.
  EXPECT_EQ(qAlpha(*reinterpret_cast<const QRgb*>(canvas_.GetPicture().image.constBits())), 255);
}

TEST_F(CanvasTest, CullsBacksClipsDepthAndDrawsWire) {
  const CMatrix4 turned = CMatrix4::RotationY(3.14159f) * CMatrix4::Translation({0, 0, 5});
  EXPECT_EQ(MiddleOf({.flat = kRed}, turned), Qt::black);
  EXPECT_EQ(MiddleOf({.flat = kRed, .cull = false}, turned), Qt::red);
  // Just in front of the visible depths from 0 to 10; the next one is just behind them.
  EXPECT_EQ(MiddleOf({.flat = kRed}, Placed(1, {0, 0, -0.1f})), Qt::black);
  EXPECT_EQ(MiddleOf({.flat = kRed}, Placed(1, {0, 0, 10.1f})), Qt::black);

  MiddleOf({.flat = kRed, .wire = true}, Placed(4, {0, 0, 5}));
  // Inside the wire square, which spans 10 to 90, and away from the edge that its two triangles
  // share from top right to bottom left.
  EXPECT_EQ(canvas_.GetPicture().image.pixelColor(30, 30), Qt::black);
  EXPECT_GE(AreaOf(canvas_.GetPicture().image, Qt::red).width(), 80);
}

TEST_F(CanvasTest, TheNearerHidesTheFartherUnlessEitherHasNoDepth) {
  for (const auto& [near_depth, far_depth] :
       {std::pair{true, true}, {true, false}, {false, true}}) {
    const QImage image = Render([&, near = near_depth, far = far_depth] {
      // The nearer square is drawn first, so the later green one covers it unless both take part
      // in the depth test.
      canvas_.Draw(square_, 0, {.flat = kRed, .depth = near}, Placed(1, {0, 0, 2}));
      canvas_.Draw(square_, 0, {.flat = kGreen, .depth = far}, Placed(1, {0, 0, 8}));
    });
    EXPECT_EQ(image.pixelColor(50, 50), near_depth && far_depth ? Qt::red : Qt::green);
  }
}

TEST_F(CanvasTest, AShadowFallsAlongTheLight) {
  // The second vector points towards the light. From z = 2 to z = 8 the shadow moves by three
  // times (1, 0, 2), so its centre lands at x = 3, which is column 80.
  const CMatrix4 shadow = ShadowMatrix({0, 0, -1, 8}, {-1, 0, -2});  // onto z = 8
  MiddleOf({.flat = kRed}, Placed(1, {0, 0, 2}) * shadow);
  EXPECT_EQ(AreaOf(canvas_.GetPicture().image, Qt::red), QRect(70, 40, 20, 20));
}

TEST_F(CanvasTest, InstancesHaveTheirOwnPlacesAndColours) {
  const Instance instances[] = {{{-3, 0, 5}, kRed, Glow::kFull}, {{3, 3, 5}, {0, 0.5f, 0}}};
  const QImage image = Render([&] {
    canvas_.DrawInstances(square_, 0, {}, Placed(0.5f, {}), instances);
    // An ordinary mesh after the instances must get its own place and colour, with nothing left
    // over from them.
    canvas_.Draw(square_, 0, {.flat = Colour{0, 0, 1}}, Placed(1, {0, 0, 5}));
  });
  EXPECT_EQ(AreaOf(image, Qt::red), QRect(15, 45, 10, 10));
  // Half of 0.6036 + 0.2 is 0.402, and a glow of a third of 0.5 adds 0.167: 0.569 * 255 = 145.
  EXPECT_THAT(image.pixelColor(80, 20), IsColour(0, 145, 0));
  EXPECT_EQ(AreaOf(image, Qt::blue), QRect(40, 40, 20, 20));
}

TEST_F(CanvasTest, LinesHaveTheirWidthInLogicalPixels) {
  // The offset of 0.01 is a tenth of a pixel and keeps the lines off the border between two
  // pixels.
  const Vertex corner[] = {{{-4, 0.01f, 5}}, {{0.01f, 0.01f, 5}}, {{0.01f, 4, 5}}};
  for (const auto& [width, ratio] : {std::pair{1, 1}, {4, 1}, {1, 2}, {3, 2}}) {
    const QImage image = Render(
        [&, width = width] { canvas_.DrawLineStrip(corner, {.flat = kRed}, {}, width); }, ratio);
    // Column 30 crosses just the horizontal line, and row 30 below just the vertical one. A width
    // of 3 at a ratio of 2 must cover 6 pixels.
    EXPECT_EQ(AreaOf(image.copy(30 * ratio, 0, 1, 200), Qt::red).height(), width * ratio);
    EXPECT_EQ(AreaOf(image.copy(0, 30 * ratio, 200, 1), Qt::red).width(), width * ratio);
  }
}

TEST_F(CanvasTest, AWideLineThatPassesTheEyeIsCutOff) {
  const Vertex ends[] = {{{1, 0, 5}}, {{1, 0, -5}}};
  const QImage image = Render([&] {
    canvas_.SetCamera({}, CMatrix4::Perspective(1.5708f, 1, 0.1f, 10));
    canvas_.DrawLines(ends, {.flat = kRed}, {}, 4);
  });
  // The near end is at 1 / 5 of the half width, so at column 50 + 10. The other end lies behind
  // the eye, so the line has to run on to the right border and not flip to the left.
  EXPECT_EQ(AreaOf(image, Qt::red), QRect(60, 48, 40, 4));
}

TEST_F(CanvasTest, ATextureMultipliesRepeatsAndChanges) {
  Texture texture;
  // Red above translucent white.
  ASSERT_TRUE(
      texture.SetPixels(1, 2, std::vector<std::uint8_t>{0, 0, 255, 255, 255, 255, 255, 128}));
  // Two repeats over 100 rows make each of the texture's two rows 25 pixels high, so 12 and 37 are
  // near the middles of the bands.
  square_ = Square(2);
  const Style style{.flat = Colour{1, 0.5f, 1}, .texture = &texture};
  MiddleOf(style, Placed(5, {0, 0, 5}));
  for (const int top : {0, 50}) {
    const QImage& image = canvas_.GetPicture().image;
    EXPECT_THAT(image.pixelColor(50, top + 12), IsColour(255, 0, 0));
    EXPECT_THAT(image.pixelColor(50, top + 37), IsColour(128, 64, 128));
  }
  // Four pixels need 16 bytes, so 4 are refused.
  EXPECT_FALSE(texture.SetPixels(2, 2, std::vector<std::uint8_t>(4)));
  // The texture gets another size while the style goes on pointing to it.
  ASSERT_TRUE(texture.SetPixels(1, 1, std::vector<std::uint8_t>{255, 0, 0, 255}));
  EXPECT_EQ(MiddleOf(style), Qt::blue);
}

TEST_F(CanvasTest, ALostDeviceComesBackWithTheSamePicture) {
  const TestFolder folder;
  const std::string path = folder / "picture.png";
  EXPECT_FALSE(Texture::FromFile(path));
  QImage file(3, 3, QImage::Format_RGB32);
  file.fill(Qt::yellow);
  ASSERT_TRUE(file.save(QString::fromStdString(path)));
  const std::optional<Texture> texture = Texture::FromFile(path);
  ASSERT_TRUE(texture);
  const Style style{.flat = Colour{1, 1, 1}, .texture = &*texture};
  ASSERT_EQ(MiddleOf(style), Qt::yellow);
  const QImage before = canvas_.GetPicture().image;

  ASSERT_TRUE(canvas_.Begin({100, 100}, 1, {}, lights_));
  // Lost between Begin and End: the drawing must do no harm, End must fail, and Begin must go on
  // failing until Restore.
  Device::Get().ForceLoss();
  canvas_.Draw(square_, 0, style);
  EXPECT_FALSE(canvas_.End());
  EXPECT_FALSE(canvas_.Begin({100, 100}, 1, {}, lights_));
  EXPECT_EQ(canvas_.GetPicture().image, before);

  ASSERT_TRUE(Device::Get().Restore());
  // Mesh and texture are used again as they are; the test doesn't load or build them anew.
  MiddleOf(style);
  EXPECT_EQ(canvas_.GetPicture().image, before);
}

TEST_F(CanvasTest, ReplacedVerticesAreDrawn) {
  ASSERT_EQ(MiddleOf({.flat = kRed, .vertex_colours = true}), Qt::white);
  // The square has been drawn before, so the new vertices must replace those that the device
  // already used.
  square_.ReplaceVertices(Square(1, kGreen).GetVertices());
  EXPECT_EQ(MiddleOf({.flat = kRed, .vertex_colours = true}), Qt::green);
}

TEST_F(CanvasTest, TextIsAlignedTranslucentUnclippedAndOnlyInItsPicture) {
  const auto paint = [this] {
    QImage screen(100, 100, QImage::Format_RGB32);
    QPainter painter(&screen);
    canvas_.GetPicture().Paint(painter);
    return screen;
  };
  Render([&] {
    // The box is a single pixel, so the letters must reach far out to the left of it without being
    // cut off.
    canvas_.Write({"HHH", TextSize::k24, QRectF(79, 50, 1, 1), Qt::AlignRight | Qt::AlignBottom,
                   QColor(255, 255, 255, 128)});
  });
  const QRect letters = AreaOf(paint(), QColor(128, 128, 128));
  // The tolerance allows for the space that fonts leave beside and below the letters.
  EXPECT_NEAR(letters.right(), 77, 3);
  EXPECT_NEAR(letters.bottom(), 45, 3);
  EXPECT_GT(letters.width(), 30);
  // White at an alpha of 128 over black gives 128, so pure white would mean that the alpha was
  // ignored.
  EXPECT_TRUE(AreaOf(paint(), Qt::white).isEmpty());
  Render([] {});
  EXPECT_TRUE(AreaOf(paint(), QColor(128, 128, 128)).isEmpty());
}

// As Qt does when the display has gone: exit() without an end of the application.
TEST(Device, LetsTheProgramExitFromAnywhere) {
  // This style runs the test program anew for the child process instead of merely forking, so the
  // child starts with a device of its own.
  GTEST_FLAG_SET(death_test_style, "threadsafe");
  constexpr int kStatus = 3;
  const auto draw_and_exit = [] {
    Device::Get().Restore();
    // Runs the destructors of static objects while the device is still in use. The unusual status
    // tells this exit from a crash.
    std::exit(kStatus);
  };
  EXPECT_EXIT(draw_and_exit(), testing::ExitedWithCode(kStatus), "");
}

}  // namespace
}  // namespace gfx
