/*
 * Writes text over a drawn scene without letting the panels cover each other. WriteOverlays first
 * tells a TableWriter which places are taken, by the logo, the time code or a video's clock. The
 * Describe functions then gather figures into tables, and the writer moves each table away from
 * what is there or drops it. Since earlier tables take the room from later ones, the order of the
 * calls is the order of importance.
 */
#include "workstation/view3d/pane/overlays.h"

#include <QFontMetrics>
#include <algorithm>
#include <utility>
#include <vector>

#include "camera-library/core/frames/time_code.h"
#include "workstation/base/app_mode.h"
#include "workstation/doors/doc.h"
#include "workstation/reconstruction/reconstruct_3d.h"
#include "workstation/tracking/tracker.h"
#include "workstation/ui/qt_text.h"
#include "workstation/ui/theme.h"
#include "workstation/ui/widgets.h"
#include "workstation/view3d/objects/registry.h"
#include "workstation/view3d/objects/scene_state.h"
#include "workstation/view3d/selection/select_list.h"
#include "workstation/view3d/stage/logo.h"
#include "workstation/view3d/views/grayscale_view.h"

namespace {

using gfx::TextSize;

constexpr int kTop = 30;  // below the view's name

// Labels beside their values, on one dark panel.
class Table {
 public:
  void Add(const QString& label, const QString& value) {
    // By steps, so that the panel doesn't tremble with its figures.
    const int step = 4 * gfx::GetTextMetrics(kSize).average_width;
    // Rounds up to a whole step, with at least a pixel to spare: with a step of 32, a width of 50
    // gives 64, and 64 gives 96.
    const auto steps = [step](qreal width) { return (static_cast<int>(width) / step + 1) * step; };
    rows_.emplace_back(label, value);
    // The widest row sets the width of each column, so all rows must be added before the table is
    // measured or written.
    labels_width_ = std::max(labels_width_, steps(FiguresWidth(gfx::GetFont(kSize), label)));
    values_width_ = std::max(values_width_, steps(FiguresWidth(gfx::GetFont(kSize), value)));
  }

  bool IsEmpty() const { return rows_.empty(); }
  QSize GetSize() const {
    // The three gaps stand left of the labels, between the columns and right of the values.
    return {labels_width_ + values_width_ + 3 * Theme::kControlGap,
            static_cast<int>(rows_.size()) * gfx::GetTextMetrics(kSize).height};
  }

  void Write(gfx::Canvas& canvas, QPoint corner) const {
    constexpr QColor kLabelColour(0xB2, 0xB2, 0);
    canvas.Write({.box = QRectF(corner, GetSize()), .shaded = true});
    // Past the left gap, the labels and the middle gap, to match GetSize.
    const int values = corner.x() + labels_width_ + 2 * Theme::kControlGap;
    for (int y = corner.y(); const auto& [label, value] : rows_) {
      // The box is a mere anchor of one pixel. Its right edge lies one gap before the values, and
      // the text runs out of it to the left.
      canvas.Write({.text = label,
                    .box = QRectF(values - Theme::kControlGap - 1, y, 1, 1),
                    .alignment = Qt::AlignRight | Qt::AlignTop,
                    .colour = kLabelColour});
      canvas.Write({.text = value, .box = QRectF(values, y, 1, 1), .counts = true});
      y += gfx::GetTextMetrics(kSize).height;
    }
  }

 private:
  static constexpr TextSize kSize = TextSize::k15;

  std::vector<std::pair<QString, QString>> rows_;
  int labels_width_ = 0;
  int values_width_ = 0;
};

// Writes tables into the window's corners, below or above what is there already. One for which
// there is no room is left out, so the most important ones come first.
class TableWriter {
 public:
  explicit TableWriter(gfx::Canvas& canvas) : canvas_(canvas) {}

  // Must come before the tables that are to avoid the place. A null rectangle keeps nothing free,
  // as QRect lets it intersect nothing.
  void KeepFree(const QRect& place) { taken_.push_back(place); }

  void Write(const Table& table, Qt::Corner corner) {
    if (table.IsEmpty()) return;
    const QRect room =
        QRect({}, canvas_.GetSize()).adjusted(Theme::kStep, kTop, -Theme::kStep, -Theme::kStep);
    QRect place(room.topLeft(), table.GetSize());
    // Any other corner is treated as the upper left one.
    const bool is_below = corner == Qt::BottomRightCorner;
    if (is_below) place.moveBottomRight(room.bottomRight());
    // Passes once through the places in the order in which they were added. Each one in the way
    // pushes the table further from its corner, up from the lower one and down from the upper one.
    for (const QRect& other : taken_) {
      if (!place.intersects(other)) continue;
      if (is_below) {
        // The 1 is there because QRect's bottom is its last row: above a place whose top is 400,
        // the table ends at 399 less the step.
        place.moveBottom(other.top() - 1 - Theme::kStep);
      } else {
        place.moveTop(other.bottom() + 1 + Theme::kStep);
      }
    }
    // A table that is left out takes no place, so a smaller one after it may still fit.
    if (!room.contains(place)) return;
    taken_.push_back(place);
    table.Write(canvas_, place.topLeft());
  }

 private:
  gfx::Canvas& canvas_;
  std::vector<QRect> taken_;
};

Table DescribeCalibration(const CCameraView::Calibration& calibration) {
  // The files of some calibrations don't tell their errors, and zeros would pass for perfect ones.
  const auto pixels = [&calibration](float error) {
    // The mean error decides for both figures: when it is 0, the deviation is shown as a dash as
    // well.
    return calibration.mean_error > 0 ? QString::asprintf("%0.3fpx", error) : "–";
  };
  Table table;
  table.Add("Std Dev Error", pixels(calibration.error_deviation));
  table.Add("Mean Error", pixels(calibration.mean_error));
  table.Add("kc1", QString::asprintf("%0.3f", calibration.first_coefficient));
  table.Add("kc2", QString::asprintf("%0.3f", calibration.second_coefficient));
  table.Add("Shear", QString::asprintf("%0.3f%%", calibration.shear));
  return table;
}

Table DescribeImage(const CGrayscaleView& view) {
  Table table;
  table.Add("Time", QString::asprintf("%0.3f sec", view.GetLastTime()));
  table.Add("Frame ID", QString::number(view.GetLastFrameId()));
  return table;
}

Table DescribeRates() {
  Table table;
  // Trajectories may be played without their recording, from which nothing is reconstructed then.
  const bool has_points = DocIs2DDataActive() || DocGet2DCurrentFrame() != nullptr;
  // With neither cameras and points nor a skeleton the table stays empty, and the writer then
  // skips it, panel and all.
  if (DocGetCameraCount() > 0 && has_points) {
    table.Add("Point Cloud FPS", QString::number(CReconstruct3D::GetFrameRate()));
    table.Add("Point Count", QString::number(CReconstruct3D::GetPointCount()));
  }
  if (DocGetSkeletonCount() > 0) {
    table.Add("3D Tracking FPS", QString::number(GetTracker().GetFrameRate()));
    table.Add("Tracked Segments", QString::number(GetTracker().GetTrackedSegmentCount()));
  }
  return table;
}

Table DescribeItem(const CSelectObject& item) {
  Table table;
  const CSelectObject::InfoOptions options{.tracked_frames = SceneDisplay.tracked_frames != 0,
                                           .rigid_body_error = SceneDisplay.rigid_body_error != 0};
  for (const auto& [label, value] : item.GetInfo(options)) table.Add(ToQt(label), ToQt(value));
  return table;
}

constexpr TextSize kNameSize = TextSize::k18;

QString ShortenName(const C3DView& view, int window_width) {
  // One letter's width is the margin to the left, where WriteOverlays begins the name, and the
  // other is left free on the right.
  const int letter = gfx::GetTextMetrics(kNameSize).average_width;
  // The videos of a take differ at the end.
  return QFontMetrics(gfx::GetFont(kNameSize))
      .elidedText(ToQt(view.GetName()), Qt::ElideMiddle, window_width - 2 * letter);
}

// Returns where it stands.
QRect WriteTimeCode(gfx::Canvas& canvas) {
  Vistrel::sTimeCode timecode;
  // The null rectangle tells the caller's KeepFree that there is nothing to avoid.
  if (!DocGetCurrentTimeCode(&timecode)) return {};
  char text[51];
  timecode.Stringify(text, sizeof text);
  const QSize size = canvas.GetSize();
  // Depends on the window and the font alone, not on the text, so the time code doesn't shift
  // sideways as its digits change.
  const int left = size.width() / 2 - 9 * gfx::GetTextMetrics(TextSize::k18).average_width;
  const int bottom = size.height() - 10;
  // The box reaches from the top of the window to `bottom`, so the text aligned to its lower edge
  // ends 10 pixels above the window's.
  canvas.Write({text, TextSize::k24, QRectF(left, 0, 1, bottom), Qt::AlignLeft | Qt::AlignBottom,
                Qt::white, true});
  const int height = gfx::GetTextMetrics(TextSize::k24).height;
  const qreal width = FiguresWidth(gfx::GetFont(TextSize::k24), text);
  // The cast cuts off the fraction, and the 1 makes up for it: 120.4 becomes 121.
  return {left, bottom - height, static_cast<int>(width) + 1, height};
}

}  // namespace

void WriteOverlays(gfx::Canvas& canvas, const C3DView& view, bool is_active_window) {
  const DisplayFlags& flags = SceneDisplay;
  // All places to be kept free are reported before the first table is written, since a table
  // doesn't move once it is drawn.
  TableWriter tables(canvas);
  if (const auto* logo = GetRenderObject<CROLogo>();
      IsRenderObjectInWindow(view.GetWindowIndex(), logo)) {
    tables.KeepFree(logo->GetPlace(view.GetWindowIndex(), canvas.GetSize()));
  }
  if (flags.information && is_active_window && flags.time_code) {
    tables.KeepFree(WriteTimeCode(canvas));
  }
  if (view.GetTypeCode() == SceneItemType::kSceneCameraView) {
    const auto [width, height] = canvas.GetSize();
    // In a window 480 pixels high this keeps the lowest 40 rows free.
    const int clock = height / 12;  // along the lower edge of the video
    tables.KeepFree({0, height - clock, width, clock});
  }
  // What is always there stands before the floor, where it hides nobody's head.
  constexpr Qt::Corner kInformation = Qt::BottomRightCorner;
  // The entry added last. Null stands for no selection below, where the item's information and the
  // frame rates take turns in the same corner.
  const CSelectList::Entry latest = GetSelectList().GetAt(GetSelectList().GetCount() - 1);
  if (flags.information && is_active_window && latest != nullptr) {
    tables.Write(DescribeItem(*latest), kInformation);
  }
  if (flags.view_name) {
    canvas.Write({.text = ShortenName(view, canvas.GetSize().width()),
                  .size = kNameSize,
                  .box = QRectF(gfx::GetTextMetrics(kNameSize).average_width, Theme::kStep, 1, 1),
                  .shaded = view.ShowsVideo()});
    // The image's time and frame number go with the view's name and vanish with its flag.
    if (const auto* image = dynamic_cast<const CGrayscaleView*>(&view)) {
      tables.Write(DescribeImage(*image), Qt::TopLeftCorner);
    }
  }
  // In less room they would lie over what the camera sees.
  constexpr int kLeastWidthOverCamera = 360;
  const bool is_camera = view.GetTypeCode() == SceneItemType::kCameraView;
  const bool is_cramped = is_camera && canvas.GetSize().width() < kLeastWidthOverCamera;
  // The type code checked in is_camera is what permits the static_cast.
  if (flags.calibration_information && is_camera && !is_cramped) {
    tables.Write(DescribeCalibration(static_cast<const CCameraView&>(view).GetCalibration()),
                 Qt::TopLeftCorner);
  }
  // Ends the synchronisation warning along with the rates; the name and the calibration have flags
  // of their own.
  if (!flags.information) return;
  if (is_active_window && latest == nullptr && flags.tracking_fps && !is_cramped) {
    tables.Write(DescribeRates(), kInformation);
  }
  if (CurrentAppMode == AppMode::kCapture && !DocIsHardwareSynchronized()) {
    // In a narrow window the view's name is in the middle, too.
    const bool is_narrow = canvas.GetSize().width() < kLeastWidthOverCamera;
    canvas.Write({"HW Sync Off", is_narrow ? TextSize::k15 : TextSize::k24,
                  QRectF({}, canvas.GetSize()).adjusted(0, 0, is_narrow ? -Theme::kStep : 0, 0),
                  (is_narrow ? Qt::AlignRight : Qt::AlignHCenter) | Qt::AlignTop, Qt::red});
  }
}
