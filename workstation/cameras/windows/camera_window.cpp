/*
 * Paints the view of one camera and turns a rectangle dragged in it into a blocked area. Refresh
 * gathers the state, points, picture and wand samples into members and asks for a repaint when
 * something differs; paintEvent then draws from these in layers, from the image up to the texts
 * and the frame. Camera pixels become window positions through WindowFromImage, and a finished
 * drag takes the inverse way back. Refresh must be called again and again, as nothing here fetches
 * by itself.
 */
#include "workstation/cameras/windows/camera_window.h"

#include <QActionGroup>
#include <QApplication>
#include <QContextMenuEvent>
#include <QMenu>
#include <QPainter>
#include <QtMath>
#include <numbers>

#include "workstation/cameras/camera_controls.h"
#include "workstation/cameras/camera_preview.h"
#include "workstation/cameras/capture_control.h"
#include "workstation/cameras/capture_state.h"
#include "workstation/data/scene/camera_base.h"
#include "workstation/data/takes-2d/point_set.h"
#include "workstation/doors/doc.h"
#include "workstation/ui/prompt.h"
#include "workstation/ui/widgets.h"

namespace {

// A camera sees markers as light in the dark.
constexpr QColor kCameraDark{0, 0, 0};
constexpr QColor kCameraLight{255, 255, 255};
// Also the limit below which DrawPoints uses squares instead of circles.
constexpr qreal kLeastSpotRadius = 1;  // in the window, so that a far marker can still be seen
constexpr int kSmallWindowWidth = 160;
constexpr int kSmallTextSize = 11;
constexpr int kShownWandSamples = 10;

QColor SeeThrough(QColor colour, int alpha) {
  colour.setAlpha(alpha);
  return colour;
}

// The radius of a circle with the same area: 314 pixels give about 10. An area of zero or less
// gives 0, and the point is then drawn at the least size.
qreal SpotRadius(const s2DPoint& point) {
  return point.area > 0 ? std::sqrt(point.area / std::numbers::pi) : 0;
}

}  // namespace

CCameraWnd::CCameraWnd(std::shared_ptr<CCameraBase> camera, int slot, int index, QWidget* parent)
    : QWidget(parent), camera_(std::move(camera)), slot_(slot), index_(index) {
  setObjectName(QString("camera-%1").arg(camera_->number));
  setAccessibleName(QString("Camera #%1").arg(camera_->number));
  // Qt no longer clears the background, so paintEvent must fill the whole window itself.
  setAttribute(Qt::WA_OpaquePaintEvent);
}

bool CCameraWnd::MayBlock() const { return IsLiveCamera(*camera_) && MayMaskCameras(); }

int CCameraWnd::GetObjectCount() const { return points_ != nullptr ? points_->GetCount() : 0; }

QSize CCameraWnd::GetImageSize() const {
  // The size may come from a file.
  constexpr int kLargestSide = 8192;
  // At least 1, because WindowFromImage divides by the width. The upper limit bounds the wand's
  // path, which is as large as the image: 8192 by 8192 at four bytes a pixel is already 256 MiB.
  return {std::clamp(camera_->Shown().image_width, 1, kLargestSide),
          std::clamp(camera_->Shown().image_height, 1, kLargestSide)};
}

QRectF CCameraWnd::GetImageArea() const {
  // The largest area with the image's proportions, centred: an image of 640 by 480 in a window of
  // 400 by 400 becomes 400 by 300, with 50 free above and below.
  QRectF area({}, QSizeF(GetImageSize()).scaled(size(), Qt::KeepAspectRatio));
  area.moveCenter(QRectF(rect()).center());
  return area;
}

QTransform CCameraWnd::WindowFromImage() const {
  const QRectF area = GetImageArea();
  // One scale serves both directions, as the area keeps the proportions. With 640 pixels on 400 it
  // is 0.625, and the pixel (320, 240) lands at (200, 200) when the area starts 50 down.
  const qreal scale = area.width() / GetImageSize().width();
  return {scale, 0, 0, scale, area.left(), area.top()};
}

// --- What there is to show ---

void CCameraWnd::Refresh() {
  const Qt::CursorShape shape = MayBlock() ? Qt::CrossCursor : Qt::ArrowCursor;
  if (cursor().shape() != shape) setCursor(shape);
  const Look look{CamerasRunning,
                  IsInImageMode(*camera_),
                  WandOverlayMode != WandOverlay::kOff,
                  ExpectedObjectCount,
                  camera_->blocking_rectangles.size(),
                  IsDisconnectedCamera(*camera_)};
  // The new look is stored before the comparison, so the steps below and the next painting already
  // work with it.
  bool changed = std::exchange(look_, look) != look;

  auto points = look.image_mode ? nullptr : GetShownPoints(slot_);
  // A new set is told by its pointer, not by its contents. Holding the old one keeps its address
  // from being used again for a new set. In image mode this lets the points go.
  if (points != points_) {
    points_ = std::move(points);
    // Only here, when a set has just arrived, so repeated refreshes don't draw the same points
    // again.
    if (look.wand_path) ExtendWandPath();
    changed = true;
  }
  // The function must run even if a change is already known, because it also stores the samples;
  // an || would skip it.
  changed |= FetchWandSamples();
  if (!look.image_mode || !look.running) {
    // Needs no mark of a change: the image exists only in image mode with running cameras, and
    // leaving either has already changed the look.
    image_ = {};
  } else if (!visibleRegion().isEmpty()) {
    changed |= FetchImage();
  }
  if (changed) update();
}

bool CCameraWnd::FetchImage() {
  GrayscalePicture picture = GetShownPicture(slot_);
  // The same pixels mean that no new picture has come, so the conversion and the repaint are
  // spared.
  if (picture.pixels == nullptr || picture.pixels == picture_.pixels) return false;
  picture_ = std::move(picture);
  // QImage borrows the bytes without copying, so picture_ must hold them while image_ is in use.
  // The row length is given because the rows are packed; left out, Qt would expect rows padded to
  // four bytes, 644 for a width of 642.
  image_ = QImage(picture_.pixels->data(), picture_.width, picture_.height, picture_.width,
                  QImage::Format_Grayscale8);
  return true;
}

void CCameraWnd::ExtendWandPath() {
  if (points_ == nullptr) return;
  // True for the first points, after ResetOverlay, and when the image size changes; the path then
  // starts afresh. A new QImage has undefined contents, hence the fill.
  if (wand_path_.size() != GetImageSize()) {
    wand_path_ = QImage(GetImageSize(), QImage::Format_ARGB32_Premultiplied);
    wand_path_.fill(Qt::transparent);
  }
  // In camera pixels, relative to the width, so that the path looks equally thick at any
  // resolution: 10 for a width of 1200.
  const qreal radius = wand_path_.width() / 120.0;
  QPainter painter(&wand_path_);
  painter.setPen(Qt::NoPen);
  painter.setBrush(Theme::kAccent);
  for (const s2DPoint& point : points_->points) {
    painter.drawEllipse(QPointF(point.x, point.y), radius, radius);
  }
}

bool CCameraWnd::FetchWandSamples() {
  std::vector<std::array<float, 6>> samples;
  // Asking keeps frame groups from the calibration for a moment, so hidden windows don't.
  if (WandOverlayMode == WandOverlay::kThreeMarkers && isVisible()) {
    samples = DocGetRecentWandSamples(camera_->GetId(), kShownWandSamples);
  }
  // Outside the three-marker mode the samples are empty, so leaving it clears the old ones and
  // reports one change. They are copied, not moved, because the comparison still needs them.
  return std::exchange(wand_samples_, samples) != samples;
}

void CCameraWnd::ResetOverlay() {
  wand_path_ = {};
  update();
}

// --- Drawing ---

void CCameraWnd::paintEvent(QPaintEvent*) {
  QPainter painter(this);
  const QRectF area = GetImageArea();
  painter.fillRect(rect(), Theme::kWindow);
  painter.fillRect(area, kCameraDark);
  // Keeps spots and rectangles at the image's edge from spilling into the free margins.
  painter.setClipRect(area);
  painter.setRenderHint(QPainter::SmoothPixmapTransform);
  if (!image_.isNull()) painter.drawImage(area, image_);
  if (look_.wand_path && !wand_path_.isNull()) painter.drawImage(area, wand_path_);
  DrawBlocking(painter);
  DrawWandSamples(painter);
  DrawPoints(painter);
  DrawTexts(painter);
  if (const QColor colour = GetFrameColour(); colour.isValid()) {
    painter.setPen(QPen(colour, 2));
    painter.setBrush(Qt::NoBrush);
    // A pen two wide reaches one to each side of its line, so the frame is moved in by one to stay
    // inside the clip.
    painter.drawRect(area.adjusted(1, 1, -1, -1));
  }
}

void CCameraWnd::DrawBlocking(QPainter& painter) const {
  const QTransform window_from_image = WindowFromImage();
  painter.setPen(Theme::kBad);
  painter.setBrush(SeeThrough(Theme::kBad, 80));
  for (const BlockingRectangle& r : camera_->blocking_rectangles) {
    // Right and bottom are the last blocked pixels, so one is added to reach their far edge: 10 to
    // 19 is drawn from 10 to 20, ten pixels wide.
    painter.drawRect(window_from_image.mapRect(
        QRectF(QPointF(r.left, r.top), QPointF(r.right + 1.0, r.bottom + 1.0))));
  }
  if (!drag_) return;
  painter.setPen(QPen(Theme::kText, 1, Qt::DashLine));
  // The drag is already in window coordinates and needs no mapping. Dragging up or left gives
  // negative sizes, which normalized() turns round.
  painter.drawRect(drag_->normalized());
}

void CCameraWnd::DrawWandSamples(QPainter& painter) const {
  const QTransform window_from_image = WindowFromImage();
  painter.setRenderHint(QPainter::Antialiasing);
  // The older, the fainter.
  for (int age = static_cast<int>(wand_samples_.size()) - 1; age >= 0; --age) {
    // The loop runs from the oldest to the newest, so the newest lies on top. Its opacity is 255;
    // the tenth, at age 9, has 75.
    const std::array<float, 6>& xy = wand_samples_[age];
    const QPolygonF markers =
        window_from_image.map(QPolygonF({{xy[0], xy[1]}, {xy[2], xy[3]}, {xy[4], xy[5]}}));
    const QColor colour = SeeThrough(Theme::kGood, 255 - 200 * age / kShownWandSamples);
    painter.setPen(QPen(colour, 1));
    painter.drawPolyline(markers);
    painter.setPen(QPen(colour, 4, Qt::SolidLine, Qt::RoundCap));
    painter.drawPoints(markers);
  }
  painter.setRenderHint(QPainter::Antialiasing, false);
}

void CCameraWnd::DrawPoints(QPainter& painter) const {
  if (points_ == nullptr) return;
  const QTransform window_from_image = WindowFromImage();
  painter.setPen(Qt::NoPen);
  painter.setBrush(kCameraLight);
  for (const s2DPoint& point : points_->points) {
    const QPointF centre = window_from_image.map(QPointF(point.x, point.y));
    // The scale of the transform turns camera pixels into window pixels: a radius of 10 at a scale
    // of 0.1 is 1, which still counts as tiny.
    const qreal radius = SpotRadius(point) * window_from_image.m11();
    // Thousands of them must be drawn in a frame, and at this size a square is as round.
    const bool is_tiny = radius <= kLeastSpotRadius;
    painter.setRenderHint(QPainter::Antialiasing, !is_tiny);
    if (is_tiny) {
      const QPointF half(kLeastSpotRadius, kLeastSpotRadius);
      painter.fillRect(QRectF(centre - half, centre + half), kCameraLight);
    } else {
      painter.drawEllipse(centre, radius, radius);
    }
  }
}

void CCameraWnd::DrawTexts(QPainter& painter) const {
  const bool is_small = GetImageArea().width() < kSmallWindowWidth;
  const qreal margin = is_small ? Theme::kStep : Theme::kControlGap;
  const QRectF area = GetImageArea().adjusted(margin, margin / 2, -margin, -margin / 2);
  painter.setFont(Theme::Font(is_small ? kSmallTextSize : Theme::kTextSize));
  const QFontMetricsF metrics(painter.font());
  // The first of the two that fits beside the other text.
  const auto fitting = [&](const QString& full, const QString& brief, const QString& beside) {
    return metrics.horizontalAdvance(full + beside) <= area.width() ? full : brief;
  };
  if (!image_.isNull()) {
    const QColor shade = SeeThrough(kCameraDark, 150);
    const QRectF whole = GetImageArea();
    const qreal band = metrics.height() + margin;
    // Moves the lower edge up until just the band is left: with a height of 300 and a band of 20,
    // by 280. The next call does the same from below.
    painter.fillRect(whole.adjusted(0, 0, 0, band - whole.height()), shade);
    painter.fillRect(whole.adjusted(0, whole.height() - band, 0, 0), shade);
  }

  const bool expects = look_.expected_count >= 0;
  const QString number = QString("#%1").arg(camera_->number);
  painter.setPen(Theme::kText);
  // The last text only reserves room for the count, which is drawn in the opposite corner.
  painter.drawText(area, Qt::AlignLeft | Qt::AlignTop,
                   fitting("Camera " + number, number, expects ? "0 00/0" : "0 00"));

  if (look_.disconnected) {
    painter.setPen(Theme::kBad);
    painter.drawText(area, Qt::AlignCenter, fitting("Disconnected", "No link", {}));
  } else if (IsStopped()) {
    if (look_.wand_path) return;  // it tells more
    painter.setPen(Theme::kDim);
    painter.drawText(area, Qt::AlignCenter, fitting("Stopped", "Off", {}));
  } else if (look_.image_mode) {
    painter.setPen(Theme::kWarning);
    painter.drawText(area, Qt::AlignLeft | Qt::AlignBottom,
                     fitting("Greyscale image: gives no markers", "No markers", {}));
  } else {
    QString count = QString::number(GetObjectCount());
    if (expects) count += QString("/%1").arg(look_.expected_count);
    // The frame colour is valid here, since the branches above have dealt with the disconnected,
    // stopped and greyscale cases in which it might not be.
    painter.setPen(expects ? GetFrameColour() : Theme::kDim);
    DrawFigures(painter, area, Qt::AlignRight | Qt::AlignTop, count);
  }
}

// A camera that isn't live doesn't count as stopped, whether or not the capture runs.
bool CCameraWnd::IsStopped() const { return IsLiveCamera(*camera_) && !look_.running; }

QColor CCameraWnd::GetFrameColour() const {
  if (look_.disconnected) return Theme::kBad;
  // No colour without an expected count, or when no current count can be had. With 3 expected, 2
  // objects give the warning colour, 3 the good one and 4 the bad one.
  if (look_.expected_count < 0 || look_.image_mode || IsStopped()) return {};
  if (GetObjectCount() == look_.expected_count) return Theme::kGood;
  return GetObjectCount() < look_.expected_count ? Theme::kWarning : Theme::kBad;
}

// --- The mouse ---

void CCameraWnd::mousePressEvent(QMouseEvent* event) {
  // Another button gives the rectangle up.
  drag_.reset();
  update();
  if (event->button() != Qt::LeftButton) return;
  // Without permission to block, no drag begins, but the click is still reported.
  if (MayBlock()) drag_ = QRectF(event->position(), event->position());
  if (on_click) on_click();
}

void CCameraWnd::mouseMoveEvent(QMouseEvent* event) {
  if (!drag_) return;
  // Moves only this corner; the other stays where the button went down, so the rectangle may be
  // turned inside out for now.
  drag_->setBottomRight(event->position());
  update();
}

void CCameraWnd::mouseReleaseEvent(QMouseEvent* event) {
  if (event->button() != Qt::LeftButton || !drag_) return;
  // Ends at the place of the release, which the last move need not have reached. The drag is
  // cleared before anything is blocked, so it is over whatever comes of that.
  const QRectF dragged = QRectF(drag_->topLeft(), event->position()).normalized();
  drag_.reset();
  update();
  // A click with an unsteady hand blocks nothing.
  if (dragged.width() + dragged.height() < QApplication::startDragDistance()) return;
  RunGuarded([&] { Block(dragged); });
}

void CCameraWnd::Block(const QRectF& dragged) {
  // Grows outwards to whole pixels, then cuts off what lies outside the image. At a scale of 0.625
  // with no free space at the left, window 100 to 110 becomes pixels 160 to 175.
  const QRect pixels =
      WindowFromImage().inverted().mapRect(dragged).toAlignedRect() & QRect({}, GetImageSize());
  if (pixels.isEmpty()) return;
  // QRect's right and bottom are the last pixels inside, which is how DrawBlocking reads the
  // rectangle too. No margins are added, as the user drew the exact area.
  const BlockingRectangle rectangle{pixels.left(), pixels.top(), pixels.right(), pixels.bottom()};
  BlockVisiblePoints(index_, &rectangle, {});
}

void CCameraWnd::mouseDoubleClickEvent(QMouseEvent* event) {
  // Qt reports the first press of a double click as usual, so on_click has run before this. The
  // second press comes here instead and starts no drag.
  if (event->button() == Qt::LeftButton && on_double_click) on_double_click();
}

void CCameraWnd::FillContextMenu(QMenu& menu) {
  auto* const modes = new QActionGroup(&menu);
  for (const bool image : {false, true}) {
    QAction* const action = menu.addAction(image ? "&Greyscale Image" : "&Objects");
    action->setActionGroup(modes);
    action->setCheckable(true);
    action->setChecked(IsInImageMode(*camera_) == image);
    action->setEnabled(IsLiveCamera(*camera_));
    // With the window as context, the connection ends when the window does, even if the menu
    // belongs to somebody else. The mode is captured by value, as the loop variable is gone by
    // then.
    connect(action, &QAction::triggered, this,
            [=, this] { RunGuarded([&] { SetCameraImageMode(index_, image); }); });
  }
}

void CCameraWnd::contextMenuEvent(QContextMenuEvent* event) {
  // popup() returns at once, so the menu must outlive this method; it deletes itself when it
  // closes.
  auto* const menu = new QMenu(this);
  menu->setAttribute(Qt::WA_DeleteOnClose);
  FillContextMenu(*menu);
  menu->popup(event->globalPos());
}
