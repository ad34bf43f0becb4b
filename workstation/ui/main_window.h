#pragma once

#include <QColor>
#include <atomic>

#include "workstation/doors/host.h"

class CommandHub;
class CToolPageDlg;
class QWidget;

// What panes and pages may ask of the main window besides what the Host does. Without one the
// functions answer null, false or nothing. For the user interface's thread.

// The parent for dialogs.
QWidget* GetMainWindow();
// The next hub after a pane's own.
CommandHub* GetMainCommands();
CToolPageDlg* FindSettingsPage(SettingsPage page);

enum class VideoPaneLayout : int { kHidden = 0, kRightFifth = 2 };
void SetVideoPaneLayout(VideoPaneLayout layout);
bool IsVideoPaneShown();

// Behind the panes, as the scene's background has it.
void SetBackgroundColour(const QColor& colour);
QColor GetBackgroundColour();

// The least time between two frames in seconds; 0 for no limit.
inline float MinimumFrameInterval = 1.0f / 60;

// What dragging with the right mouse button does in a 3D window.
enum class ViewDrag : int {
  kNone = 0,
  kRotate = 1,
  kPan = 2,
  kZoom = 3,
  kFieldOfView = 4,
  kRoll = 5,
};
inline ViewDrag ViewDragMode = ViewDrag::kNone;

// The main window's side of the functions above.
class MainWindowAccess {
 public:
  virtual ~MainWindowAccess() = default;
  virtual QWidget* GetWindow() = 0;
  virtual CommandHub& GetCommands() = 0;
  virtual CToolPageDlg* FindPage(SettingsPage page) = 0;
  virtual void LayOutVideoPane(VideoPaneLayout layout) = 0;
  virtual bool ShowsVideoPane() const = 0;
  virtual void ShowBackgroundColour() = 0;
};
// Null when it is gone.
void SetMainWindow(MainWindowAccess* window);
