#include "workstation/view3d/pane/overlays.h"

#include <algorithm>

#include "camera-library/core/frames/time_code.h"
#include "workstation/base/app_mode.h"
#include "workstation/doors/doc.h"
#include "workstation/reconstruction/reconstruct_3d.h"
#include "workstation/tracking/tracker.h"
#include "workstation/ui/qt_text.h"
#include "workstation/ui/theme.h"
#include "workstation/view3d/objects/scene_state.h"
#include "workstation/view3d/selection/select_list.h"
#include "workstation/view3d/views/grayscale_view.h"

namespace {

using gfx::TextSize;

// Labels that end at one place and values that begin at another.
struct OverlayRows {
  void Add(const QString& label, const QString& value) {
    constexpr QColor kLabelColour(0xB2, 0xB2, 0);
    canvas.Write({label, TextSize::k15, QRectF(label_end - 1, y, 1, 1),
                  Qt::AlignRight | Qt::AlignTop, kLabelColour, false, true});
    canvas.Write(
        {.text = value, .box = QRectF(value_start, y, 1, 1), .counts = true, .shaded = true});
    y += spacing;
  }

  gfx::Canvas& canvas;
  int label_end;
  int value_start;
  int y;
  int spacing;
};

void WriteCalibration(gfx::Canvas& canvas, const CCameraView::Calibration& calibration) {
  // A little further right than an image's stamp: the longest label would lose its first letter.
  OverlayRows rows{canvas, 92, 102, 30, gfx::GetTextMetrics(TextSize::k15).height};
  // The files of some calibrations don't tell their errors, and zeros would pass for perfect ones.
  const auto pixels = [&calibration](float error) {
    return calibration.mean_error > 0 ? QString::asprintf("%0.3fpx", error) : "–";
  };
  rows.Add("Std Dev Error", pixels(calibration.error_deviation));
  rows.Add("Mean Error", pixels(calibration.mean_error));
  rows.Add("kc1", QString::asprintf("%0.3f", calibration.first_coefficient));
  rows.Add("kc2", QString::asprintf("%0.3f", calibration.second_coefficient));
  rows.Add("Shear", QString::asprintf("%0.3f%%", calibration.shear));
}

void WriteImageStamp(gfx::Canvas& canvas, const CGrayscaleView& view) {
  OverlayRows rows{canvas, 80, 90, 30, gfx::GetTextMetrics(TextSize::k15).height};
  rows.Add("Time", QString::asprintf("%0.3f sec", view.GetLastTime()));
  rows.Add("Frame ID", QString::number(view.GetLastFrameId()));
}

void WriteRates(gfx::Canvas& canvas) {
  const auto [line, letter] = gfx::GetTextMetrics(TextSize::k15);
  // They are always there, so they keep to the corner and leave the middle to the performer.
  const int values = canvas.GetSize().width() - 5 * letter;
  OverlayRows rows{canvas, values - letter, values, 30, line};
  if (DocGetCameraCount() > 0) {
    rows.Add("Point Cloud FPS", QString::number(CReconstruct3D::GetFrameRate()));
    rows.Add("Point Count", QString::number(CReconstruct3D::GetPointCount()));
  }
  if (DocGetSkeletonCount() > 0) {
    rows.Add("3D Tracking FPS", QString::number(GetTracker().GetFrameRate()));
    rows.Add("Tracked Segments", QString::number(GetTracker().GetTrackedSegmentCount()));
  }
}

void WriteSelectionInfo(gfx::Canvas& canvas, const CSelectObject& item) {
  const auto [line, letter] = gfx::GetTextMetrics(TextSize::k15);
  const int values = canvas.GetSize().width() - 25 * letter;
  OverlayRows rows{canvas, values - letter, values, 30, line};
  const CSelectObject::InfoOptions options{.tracked_frames = SceneDisplay.tracked_frames != 0,
                                           .rigid_body_error = SceneDisplay.rigid_body_error != 0};
  for (const auto& [label, value] : item.GetInfo(options)) rows.Add(ToQt(label), ToQt(value));
}

void WriteTimeCode(gfx::Canvas& canvas) {
  Vistrel::sTimeCode timecode;
  if (!DocGetCurrentTimeCode(&timecode)) return;
  char text[51];
  timecode.Stringify(text, sizeof text);
  const QSize size = canvas.GetSize();
  const int left = size.width() / 2 - 9 * gfx::GetTextMetrics(TextSize::k18).average_width;
  canvas.Write({text, TextSize::k24, QRectF(left, 0, 1, size.height() - 10),
                Qt::AlignLeft | Qt::AlignBottom, Qt::white, true});
}

}  // namespace

void WriteOverlays(gfx::Canvas& canvas, const C3DView& view, bool is_active_window) {
  const DisplayFlags& flags = SceneDisplay;
  if (flags.view_name) {
    const int letter = gfx::GetTextMetrics(TextSize::k18).average_width;
    canvas.Write({.text = ToQt(view.GetName()),
                  .size = TextSize::k18,
                  .box = QRectF(letter, Theme::kStep, 1, 1),
                  .shaded = view.ShowsVideo()});
    if (const auto* image = dynamic_cast<const CGrayscaleView*>(&view)) {
      WriteImageStamp(canvas, *image);
    }
  }
  // In less room the tables would lie over each other and over what the camera sees.
  constexpr int kLeastWidthForTables = 360;
  const bool is_camera = view.GetTypeCode() == SceneItemType::kCameraView;
  const bool is_cramped = is_camera && canvas.GetSize().width() < kLeastWidthForTables;
  if (flags.calibration_information && is_camera && !is_cramped) {
    WriteCalibration(canvas, static_cast<const CCameraView&>(view).GetCalibration());
  }
  if (!flags.information) return;
  const CSelectList::Entry latest = GetSelectList().GetAt(GetSelectList().GetCount() - 1);
  if (is_active_window && latest != nullptr) WriteSelectionInfo(canvas, *latest);
  if (is_active_window && latest == nullptr && flags.tracking_fps && !is_cramped)
    WriteRates(canvas);
  if (is_active_window && flags.time_code) WriteTimeCode(canvas);
  if (CurrentAppMode == AppMode::kCapture && !DocIsHardwareSynchronized()) {
    canvas.Write({"HW Sync Off", TextSize::k24, QRectF({}, canvas.GetSize()),
                  Qt::AlignHCenter | Qt::AlignTop, Qt::red});
  }
}
