/*
 * Checks where the overlays' texts land. TextsOver draws a view's overlays as for the active
 * window, takes the recorded texts from the canvas and measures them with Qt. The tests then
 * compare the rectangles with the window, with each other, with the logo's marks and with the
 * strip of a video's clock.
 */
#include "workstation/view3d/pane/overlays.h"

#include <QPainter>

#include "workstation/reference-video/av_source.h"
#include "workstation/view3d/stage/logo.h"
#include "workstation/view3d/testing/stage_for_tests.h"
#include "workstation/view3d/views/custom_view.h"
#include "workstation/view3d/views/grayscale_view.h"
#include "workstation/view3d/views/scene_camera_view.h"

namespace {

class OverlaysTest : public StageTest {
 protected:
  // Where each text stands in a window of this size.
  std::vector<std::pair<std::string, QRectF>> TextsOver(C3DView& view, QSize size) {
    view.SetupProjection(0, size.width(), size.height());
    EXPECT_TRUE(canvas_.Begin(size, 1, {}, {}));
    WriteOverlays(canvas_, view, true);
    EXPECT_TRUE(canvas_.End());
    std::vector<std::pair<std::string, QRectF>> places;
    // The painter needs a device for its font metrics. One pixel will do, as nothing is painted.
    QImage image(1, 1, QImage::Format_RGB32);
    QPainter painter(&image);
    for (const gfx::Text& text : canvas_.GetPicture().texts) {
      // Panels without text, such as a table's dark background, lie under their rows on purpose
      // and would count as overlaps.
      if (text.text.isEmpty()) continue;
      painter.setFont(gfx::GetFont(text.size));
      places.emplace_back(text.text.toStdString(),
                          painter.boundingRect(text.box, text.alignment.toInt(), text.text));
    }
    return places;
  }
};

TEST_F(OverlaysTest, NeverLieOverEachOtherHoweverSmallTheWindow) {
  const auto camera = AddCamera(1, {0, 1, -3});
  // The tracking figures appear only when there is a skeleton.
  DocAddSkeleton(std::make_shared<CSkeleton2>());
  CGrayscaleView image({0, 1});
  CCameraView through_camera(0, 1);
  // Long enough to need shortening in a narrow window.
  CCustomView custom(0, "Over the left shoulder of whoever carries the lantern in the last scene");
  SceneDisplay.calibration_information = 1;
  for (const bool selected : {false, true}) {
    // The second round shows the camera's information in place of the frame rates.
    if (selected) GetSelectList().AddNew(*camera);
    for (C3DView* const view : std::initializer_list<C3DView*>{&image, &through_camera, &custom}) {
      // The widths lie on both sides of 360, below which a camera's view leaves its tables out.
      for (const QSize size : {QSize(160, 120), {275, 240}, {370, 200}, {550, 500}, {1400, 900}}) {
        const auto texts = TextsOver(*view, size);
        for (auto a = texts.begin(); a != texts.end(); ++a) {
          EXPECT_TRUE(QRectF({}, size).contains(a->second)) << a->first << " at " << size.width();
          // Stops before a, so each pair is compared once and no text with itself.
          for (auto b = texts.begin(); b != a; ++b) {
            EXPECT_FALSE(a->second.intersects(b->second))
                << a->first << " over " << b->first << " at " << size.width();
          }
        }
      }
    }
  }
  // Overlays that wrote nothing would pass the loops above.
  EXPECT_GT(TextsOver(image, {1400, 900}).size(), 10u);
}

TEST_F(OverlaysTest, TheInformationStandsBelowWhereItHidesNobodysHead) {
  AddCamera(1, {0, 1, -3});
  C3DView user(C3DView::kUser);
  constexpr QSize kSize(450, 480);
  // Draws anew at each call, so it sees the logo's current masks. A missing label gives an empty
  // rectangle at 0, which fails the checks for the lower right.
  const auto place = [&] {
    const auto texts = TextsOver(user, kSize);
    const auto label =
        std::ranges::find(texts, "Point Count", [](auto& text) { return text.first; });
    return label != texts.end() ? label->second : QRectF();
  };
  EXPECT_GT(place().top(), 0.8 * kSize.height());
  EXPECT_GT(place().left(), 0.5 * kSize.width());

  auto& logo = Show<CROLogo>();
  logo.family_mask = logo.program_mask = -1;
  const QRect marks = logo.GetPlace(0, kSize);
  EXPECT_LT(place().bottom(), marks.top());
  // Just above the marks, pushed no further than they require.
  EXPECT_GT(place().bottom(), marks.top() - 30);
  logo.family_mask = 0;
  logo.program_mask = 0;
  EXPECT_GT(place().top(), 0.8 * kSize.height());
}

TEST_F(OverlaysTest, TheClockOfAVideoStaysInSight) {
  AddCamera(1, {0, 1, -3});
  const CAVCamera webcam;
  CSceneCameraView video(webcam);
  constexpr QSize kSize(640, 480);
  const auto texts = TextsOver(video, kSize);
  // The name and a synchronisation warning make two, so a third text proves that a table was
  // written.
  EXPECT_GT(texts.size(), 2u);
  // The clock's strip begins at 480 - 480 / 12 = 440, and a table ends a step above it.
  for (const auto& [text, place] : texts) EXPECT_LT(place.bottom(), kSize.height() - 30) << text;
}

}  // namespace
