/*
 * A native child window in which the video library draws the picture of one source. OpenSource
 * ties the two together, and the library asks back for the handle, the size in device pixels and a
 * place for its messages. Resizing and redrawing take the device lock only if it is free, so the
 * user interface doesn't wait for it. Dragging with the left button marks a region, converted from
 * window to source pixels.
 */
#include "workstation/reference-video/windows/av_wnd.h"

#include <QMouseEvent>
#include <QPainter>
#include <QTimer>
#include <chrono>
#include <cmath>
#include <mutex>

#include "workstation/base/log.h"
#include "workstation/reference-video/av_source.h"
#include "workstation/ui/qt_text.h"
#include "workstation/ui/theme.h"

CAVWnd::CAVWnd(const std::string& source_name) : source_name_(source_name) {
  setObjectName(ToQt("video of " + source_name));
  setAccessibleName(ToQt(source_name));
  // The library's picture is a child of this window in the eyes of the X server.
  setAttribute(Qt::WA_NativeWindow);
  // Without this, making the window native would make all its parents native, too.
  setAttribute(Qt::WA_DontCreateNativeAncestors);
  setAttribute(Qt::WA_OpaquePaintEvent);
  setMinimumSize(64, 48);
}

CAVWnd::~CAVWnd() {
  // The source was given a pointer to this window and may have other owners that outlive it, so it
  // has to be detached here.
  if (source_) source_->Uninitialize();
}

// The steps depend on each other, and the first failure skips the rest. The source is kept even
// then, so the destructor still detaches it.
bool CAVWnd::OpenSource(std::shared_ptr<CAVSource> source) {
  source_ = std::move(source);
  return source_->Initialize(this) && source_->InstallCallbacks(true) &&
         source_->Open(source_->GetName(), source_->GetID());
}

void CAVWnd::Redraw() {
  if (!source_) return;
  const std::unique_lock in_use(source_->GetDeviceLock(), std::try_to_lock);
  if (in_use && !source_->GetDevice().IsPlaying()) source_->GetDevice().Redraw();
}

// --- For the library ---

uintptr_t CAVWnd::GetNativeHandle() { return winId(); }

AVRect CAVWnd::GetClientRect() {
  // Qt measures in logical pixels, the library in device pixels: a width of 400 at a scale of 1.5
  // is reported as 600.
  const qreal scale = devicePixelRatioF();
  return {0, 0, static_cast<int32_t>(std::lround(width() * scale)),
          static_cast<int32_t>(std::lround(height() * scale))};
}

void CAVWnd::PostMessage(AVMessage message) {
  if (message.id == AVMessageId::kLogText) {
    LogInfo("%s: %s", source_name_.c_str(), message.text.c_str());
  }
}

// --- The window ---

void CAVWnd::paintEvent(QPaintEvent*) { QPainter(this).fillRect(rect(), Theme::kGap); }

void CAVWnd::resizeEvent(QResizeEvent*) { FitPicture(); }

void CAVWnd::FitPicture() {
  using namespace std::chrono_literals;
  if (!source_) return;
  const std::unique_lock in_use(source_->GetDeviceLock(), std::try_to_lock);
  // The new size mustn't get lost, so it is tried again a little later. The timer is bound to this
  // window and won't fire after its end.
  if (!in_use) return QTimer::singleShot(100ms, this, &CAVWnd::FitPicture);
  source_->GetDevice().ResizeWindow();
}

// Subtracts the corner of the picture and scales to the source. With a picture 320 wide from a
// source of 640, 100 pixels from its left edge become 200. The result is empty without a source or
// while the picture has no area, which also avoids dividing by zero.
std::optional<QPointF> CAVWnd::ToSource(QPointF point) {
  if (!source_) return {};
  AVRect picture;
  source_->GetDevice().GetDisplayRect(picture);
  const auto [source_width, source_height] = source_->GetSourceSize();
  if (picture.Width() <= 0 || picture.Height() <= 0) return {};
  const QPointF in_picture = point * devicePixelRatioF() - QPointF(picture.left, picture.top);
  return QPointF(in_picture.x() * source_width / picture.Width(),
                 in_picture.y() * source_height / picture.Height());
}

void CAVWnd::MarkRegion(QPointF point) {
  const std::optional<QPointF> end = ToSource(point);
  if (!drag_start_ || !end) return;
  const int x = static_cast<int>(drag_start_->x());
  const int y = static_cast<int>(drag_start_->y());
  source_->SetRegion({x, y, static_cast<int>(end->x() - x), static_cast<int>(end->y() - y)});
}

void CAVWnd::mousePressEvent(QMouseEvent* event) {
  if (event->button() != Qt::LeftButton) return QWidget::mousePressEvent(event);
  // Stored in source pixels, so the start stays on the same spot of the picture if the window is
  // resized during the drag.
  drag_start_ = ToSource(event->position());
}

void CAVWnd::mouseMoveEvent(QMouseEvent* event) {
  if (!event->buttons().testFlag(Qt::LeftButton) || !drag_start_) return;
  MarkRegion(event->position());
  Redraw();  // the frame of the region is drawn into the picture
}

void CAVWnd::mouseReleaseEvent(QMouseEvent* event) {
  if (event->button() != Qt::LeftButton) return;
  // A click without a move also gets here and passes on a region of zero width and height.
  MarkRegion(event->position());
  drag_start_.reset();
}
