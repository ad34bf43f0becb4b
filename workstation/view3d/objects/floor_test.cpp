/*
 * Renders the floor into images and checks single pixels, or colour changes along a row, against
 * the sizes that grid, tiles and picture should have. The fixture shares one floor object, the
 * image file it writes and the scripted file prompt among the tests. They switch items through
 * SetItemChecked as the tree would, or set masks and load pictures directly.
 */
#include "workstation/view3d/objects/floor.h"

#include <cmath>

#include "workstation/view3d/testing/objects_for_tests.h"

namespace {

class FloorTest : public RenderObjectsTest {
 protected:
  // The axis arrows would add colour changes of their own to the counted rows.
  FloorTest() { ShowRenderObjectType(RenderType::kAxis, false); }

  // How often it changes between black and anything else.
  static int ChangesAlongRow(const QImage& image, int y) {
    // A line on black counts twice, once at each side.
    int changes = 0;
    for (int x = 1; x < image.width(); ++x) {
      changes += (image.pixelColor(x, y) == Qt::black) != (image.pixelColor(x - 1, y) == Qt::black);
    }
    return changes;
  }

  // Magenta on its left half, yellow on its right.
  std::string WriteImage() {
    QImage image(64, 8, QImage::Format_RGB32);
    for (int i = 0; i < 64 * 8; ++i) {
      image.setPixelColor(i % 64, i / 64, i % 64 < 32 ? Qt::magenta : Qt::yellow);
    }
    const std::string path = folder_ / "plan.png";
    image.save(QString::fromStdString(path));
    return path;
  }

  CROFloor& floor_ = *GetRenderObject<CROFloor>();
};

TEST_F(FloorTest, GridAndTilesStandBehindTheSceneInTheViewsFromTheSides) {
  const int sides[] = {C3DView::kFront, C3DView::kBack, C3DView::kLeft, C3DView::kRight};
  for (const int preset : sides) {
    // 0.1 m is 30 pixels with x = 0 at pixel 400, so the 800 pixels hold 27 lines, from pixel 10
    // to pixel 790.
    EXPECT_EQ(ChangesAlongRow(Render(preset), 105), 2 * 27) << preset;  // a line each 30 pixels
  }
  floor_.SetItemChecked(kAllWindows, "Grid", false);
  floor_.SetItemChecked(3, "Tiles", true);
  // Window 2 has neither item now, since the tiles went to window 3 alone.
  EXPECT_EQ(ChangesAlongRow(Render(C3DView::kFront, 2), 105), 0);
  for (const int preset : sides) {
    // Tiles repeat each 1.2 m, or 360 pixels, which puts joints at pixels 40, 400 and 760.
    EXPECT_EQ(ChangesAlongRow(Render(preset, 3), 105), 2 * 3) << preset;  // the joints
  }

  AddFrame({{0.5f, 1.3f, 1}});
  // The marker's x of 0.5 m is 150 pixels right of the middle. It must cover the upright tiles.
  EXPECT_THAT(Render(C3DView::kFront, 3).pixelColor(550, 150), IsColour(255, 255, 255));
}

TEST_F(FloorTest, AWhiteOrBlackGridFollowsTheBackground) {
  // The first two backgrounds lie at either side of the limit, with values of 50 and 51.
  const struct {
    gfx::PackedColour grid, background, result;
  } cases[] = {{0xFFFFFF, 0x323232, 0xFFFFFF},
               {0xFFFFFF, 0x003300, 0},
               {0, 0, 0xFFFFFF},
               {0x9B9B9B, 0xFFFFFF, 0x9B9B9B}};
  for (const auto& c : cases) {
    floor_.SetItemColour("Grid", c.grid);
    floor_.OnBackgroundColour(c.background);
    EXPECT_EQ(floor_.GetItemColour("grid lines"), c.result);
  }
}

TEST_F(FloorTest, TheChosenImageLiesOnTheFloorUntilTheLastWindowLetsItGo) {
  floor_.SetItemChecked(kAllWindows, "Grid", false);
  prompt_.files = {WriteImage()};
  floor_.SetItemChecked(0, "Image", true);
  const QImage stretched = Render(C3DView::kTop);
  EXPECT_EQ(stretched.pixelColor(370, 300), Qt::magenta);
  EXPECT_EQ(stretched.pixelColor(430, 300), Qt::yellow);

  // With two across, one picture ends in the middle and the next begins.
  prompt_.files = {WriteImage()};
  prompt_.edit_file_options = [](FileOptions& options) {
    options.display_mode = ImageDisplayMode::kTile;
  };
  // The second choice replaces the one picture that both windows share. Unchecking window 0 must
  // then leave it to window 1.
  floor_.SetItemChecked(1, "Image", true);
  floor_.SetItemChecked(0, "Image", false);
  EXPECT_EQ(Render(C3DView::kTop, 0).pixelColor(370, 300), Qt::black);
  EXPECT_EQ(Render(C3DView::kTop, 1).pixelColor(370, 300), Qt::yellow);
  floor_.SetItemChecked(1, "Image", false);
  EXPECT_EQ(floor_.GetImage().path, "");
}

// They all lie at the same height.
TEST_F(FloorTest, TheGridTakesNothingFromWhatLiesUnderIt) {
  ASSERT_TRUE(floor_.LoadImage({WriteImage(), ImageDisplayMode::kStretchFit}));
  floor_.masks.image = 1;
  for (const bool has_tiles : {false, true}) {
    floor_.masks.tiles = has_tiles;
    for (const int turned : {5, 30, 70}) {
      C3DView view(C3DView::kUser);
      // The factor makes radians: 0.5, 3 and 7 give three quite different directions, each 3 m
      // from the vertical axis and 2 m up.
      view.LookFrom({std::sin(0.1f * turned) * 3, 2, std::cos(0.1f * turned) * -3}, {});
      floor_.masks.grid = 0;
      const QImage without = Render(view);
      floor_.masks.grid = 1;
      const QImage with_grid = Render(view);
      int brighter = 0;
      int darker = 0;
      for (int y = 0; y < 600; ++y) {
        for (int x = 0; x < 800; ++x) {
          // White lines blended over a surface can brighten it but not darken it. A darker pixel
          // would mean that a line has replaced what lies under it; differences up to 3 are let
          // pass.
          const int change = qGray(with_grid.pixel(x, y)) - qGray(without.pixel(x, y));
          brighter += change > 3;
          darker += change < -3;
        }
      }
      EXPECT_GT(brighter, 1000) << turned;
      EXPECT_EQ(darker, 0) << turned << has_tiles;
    }
  }
}

TEST_F(FloorTest, ThePhotographOfAGoodCameraCanLieThere) {
  const std::string path = folder_ / "photograph.jpg";
  // About 45 million pixels, or 182 MB at four bytes each, so a tight limit on image size would
  // show here.
  QImage photograph(8256, 5504, QImage::Format_Grayscale8);
  photograph.fill(Qt::white);
  ASSERT_TRUE(photograph.save(QString::fromStdString(path)));
  EXPECT_TRUE(floor_.LoadImage({path, ImageDisplayMode::kStretchFit}));
}

TEST_F(FloorTest, AnImageThatCannotBeReadIsNamedAndNothingIsDrawnForIt) {
  const QImage bare = Render(C3DView::kTop);
  // A picture is loaded first, to show that a failed choice drops the earlier one as well.
  ASSERT_TRUE(floor_.LoadImage({WriteImage(), ImageDisplayMode::kStretchFit}));
  prompt_.files = {folder_ / "gone.png"};
  floor_.SetItemChecked(kAllWindows, "Image", true);
  EXPECT_THAT(prompt_.told, testing::ElementsAre(testing::HasSubstr("gone.png")));
  EXPECT_EQ(floor_.GetImage().path, "");
  EXPECT_EQ(floor_.masks.image, 0);
  EXPECT_EQ(Render(C3DView::kTop), bare);
}

}  // namespace
