/*
 * Stores where the main window and its bars stand as the default layout, and puts them back from
 * it. RestoreLayout places the window itself but only notes the bars that float, in
 * bars_to_float_; showEvent queues FloatBars, which sets them loose once the window is shown. So
 * RestoreLayout has to come before the show event whose queued call is to float them. Windows go
 * through PlaceWindow, which takes an outer rectangle, with title and borders, fits it to a screen
 * and leaves an OuterSizeSetter to correct the size after the first paint.
 */
#include <QEvent>
#include <QGuiApplication>
#include <QScreen>
#include <QTimer>
#include <QWindowStateChangeEvent>
#include <algorithm>
#include <utility>

#include "workstation/doors/doc.h"
#include "workstation/shell/bars/mode_bar.h"
#include "workstation/shell/bars/settings_tabs.h"
#include "workstation/shell/bars/status_bar.h"
#include "workstation/shell/bars/tool_bar.h"
#include "workstation/shell/frame/main_frame.h"
#include "workstation/shell/frame/window_layout.h"
#include "workstation/ui/prompt.h"

namespace {

constexpr int kSettlingMilliseconds = 100;  // for a window manager to have done what it does

// The screen that the layout was saved on may be gone, or smaller now.
QRect KeepOnScreen(const QRect& place) {
  // The centre decides which screen counts, so a window that hangs over an edge stays with the
  // screen that has its middle.
  const QScreen* screen = QGuiApplication::screenAt(place.center());
  if (screen == nullptr) screen = QGuiApplication::primaryScreen();
  const QRect area = screen->availableGeometry();
  // The size is cut first, or else the upper limits below could fall under the lower ones, which
  // std::clamp doesn't allow. On an area that is 1920 wide from 0, a window 800 wide at 1500 moves
  // to 1120.
  const QSize size = place.size().boundedTo(area.size());
  return {QPoint(std::clamp(place.x(), area.x(), area.x() + area.width() - size.width()),
                 std::clamp(place.y(), area.y(), area.y() + area.height() - size.height())),
          size};
}

// How much title and borders add to a window is known only when it is on the screen.
class OuterSizeSetter : public QObject {
 public:
  // The window owns this object as its child, so it goes with the window if no paint ever comes.
  // Otherwise it deletes itself after its one correction.
  OuterSizeSetter(QWidget* window, QSize size) : QObject(window), window_(window), size_(size) {
    window->installEventFilter(this);
  }

 private:
  bool eventFilter(QObject*, QEvent* event) override {
    if (event->type() != QEvent::Paint) return false;
    window_->removeEventFilter(this);
    // Queued, so that the window isn't resized in the middle of its own paint event.
    QMetaObject::invokeMethod(
        this,
        [this] {
          const QSize borders = window_->frameSize() - window_->size();
          // QWidget::resize() counts without the frame: for an outer size of 800 x 600 and borders
          // of 2 x 30 the window gets 798 x 570.
          if (!borders.isNull()) window_->resize(size_ - borders);
          deleteLater();
        },
        Qt::QueuedConnection);
    return false;
  }

  QWidget* const window_;
  const QSize size_;
};

// Puts the window where its frame should be. An empty rectangle leaves it as it is. Here move()
// counts with the frame and resize() without it, so the window is too large by its borders until
// the OuterSizeSetter has run.
void PlaceWindow(QWidget* window, const QRect& outer) {
  if (outer.isEmpty()) return;
  const QRect place = KeepOnScreen(outer);
  window->move(place.topLeft());
  window->resize(place.size());
  new OuterSizeSetter(window, place.size());
}

// Hidden is asked first, so a floating bar that is hidden counts as hidden. The place of a
// floating bar includes its frame, as PlaceWindow expects it.
WindowLayout::Bar LayoutOfBar(const QDockWidget* bar) {
  return {.state = bar->isHidden()     ? WindowLayout::kHidden
                   : bar->isFloating() ? WindowLayout::kFloating
                                       : WindowLayout::kDocked,
          .place = bar->isFloating() ? bar->frameGeometry()
                                     : QRect(bar->mapToGlobal(QPoint()), bar->size())};
}

}  // namespace

void CMainFrame::SetLayoutAsDefault() {
  if (!GetPrompt().Confirm("Do you want to set current window positions as default?")) return;
  StoreDefaultLayout({.maximised = isMaximized(),
                      .frame = frameGeometry(),
                      .assets = LayoutOfBar(assets_),
                      .settings = LayoutOfBar(settings_),
                      .mode_bar = LayoutOfBar(mode_bar_),
                      .edit_mode = CurrentAppMode == AppMode::kEdit,
                      .editor_shown = mode_bar_->IsEditorShown(),
                      .tool_bar_shown = !tool_bar_->isHidden(),
                      .status_bar_shown = !status_->isHidden(),
                      .fps_bar_shown = scene_.IsStatusDialogShown()});
}

void CMainFrame::RestoreLayout() {
  std::optional<WindowLayout> layout = LoadDefaultLayout();
  // A maximised layout still goes on to its bars below; without any layout the bars stay as they
  // are.
  if (!layout || layout->maximised || layout->frame.isEmpty()) {
    move(screen()->availableGeometry().topLeft());  // with its title, when it isn't maximised
    setWindowState(Qt::WindowMaximized);
  } else {
    PlaceWindow(this, layout->frame);
  }
  if (!layout) return;
  const auto apply = [this](QDockWidget* bar, const WindowLayout::Bar& state) {
    // A bar that should float stays hidden until FloatBars shows it in its place, so it doesn't
    // appear docked first.
    if (state.state == WindowLayout::kFloating) bars_to_float_.emplace_back(bar, state.place);
    bar->setVisible(state.state == WindowLayout::kDocked);
  };
  apply(assets_, layout->assets);
  // The settings know their own size.
  if (QRect& place = layout->settings.place; !place.isEmpty()) place.setSize(settings_->sizeHint());
  apply(settings_, layout->settings);
  SetAppMode(layout->edit_mode ? AppMode::kEdit : AppMode::kCapture);
  mode_bar_->ShowEditor(layout->editor_shown);
  apply(mode_bar_, layout->mode_bar);
  tool_bar_->setVisible(layout->tool_bar_shown);
  status_->setVisible(layout->status_bar_shown);
  scene_.ShowStatusDialog(layout->fps_bar_shown);
}

void CMainFrame::showEvent(QShowEvent* event) {
  QMainWindow::showEvent(event);
  // Queued, so that the bars float only after the show event is done with. Later show events find
  // bars_to_float_ empty and change nothing.
  QMetaObject::invokeMethod(
      this, [this] { FloatBars(); }, Qt::QueuedConnection);
}

// A window that was maximised from the start is too large for the screen without that.
void CMainFrame::changeEvent(QEvent* event) {
  QMainWindow::changeEvent(event);
  if (event->type() != QEvent::WindowStateChange) return;
  const auto& change = static_cast<const QWindowStateChangeEvent&>(*event);
  // Goes on only when a maximised window becomes a normal one, not when it is minimised or fills
  // the whole screen.
  if (!(change.oldState() & Qt::WindowMaximized) || windowState() != Qt::WindowNoState) return;
  QTimer::singleShot(kSettlingMilliseconds, this, [this] { PlaceWindow(this, frameGeometry()); });
}

void CMainFrame::FloatBars() {
  // The list is emptied before the loop, so each bar is floated once and later changes by the user
  // stay.
  for (const auto& [bar, place] : std::exchange(bars_to_float_, {})) {
    // Floating comes first, because the main window decides the place of a docked bar. Showing
    // comes last, so that the OuterSizeSetter is there for the first paint.
    bar->setFloating(true);
    PlaceWindow(bar, place);
    bar->show();
  }
}
