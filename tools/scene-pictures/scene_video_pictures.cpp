// The scene through its video camera, and that camera's own window. The project has one.

#include <QApplication>
#include <QContextMenuEvent>
#include <QListWidget>
#include <QMenu>

#include "tools/scene-pictures/sitting.h"
#include "workstation/doors/doc.h"
#include "workstation/reference-video/av_source.h"
#include "workstation/shell/frame/main_frame.h"
#include "workstation/ui/controls/property_grid.h"

// Pictures the scene through the camera, then the camera's window with its menu and with each
// display style. It closes the window and removes the camera at the end.
void PictureSceneVideo(Sitting& sitting) {
  constexpr Command kFirstSceneVideoView{50800};
  sitting.GetPane().RunViewCommand(kFirstSceneVideoView);
  sitting.Save("scene-video");

  CMainFrame& frame = *GetMainFrame();
  auto* const window = frame.findChild<QWidget*>("video-source-pane");
  frame.GetCommands().Run(Command::kDVCameraWindow);
  sitting.Save("video-window");
  QContextMenuEvent click(QContextMenuEvent::Mouse, {200, 200},
                          window->mapToGlobal(QPoint(200, 200)));
  // Delivered at once, and the menu is open when the call returns, so it can be found as the
  // active popup.
  QApplication::sendEvent(window, &click);
  auto* const menu = qobject_cast<QMenu*>(QApplication::activePopupWidget());
  sitting.Save("video-window-menu");
  menu->actions().first()->trigger();
  // Triggering an action from code doesn't close its menu as a click would.
  menu->close();
  window->findChild<QListWidget*>()->setCurrentRow(0);
  auto* const grid = window->findChild<PropertyGrid*>();
  const std::shared_ptr<CAVCamera> camera = DocGetSceneAVCamera(0);
  for (const auto& [style, name] : {std::pair(FrameStyle::kRaw, "raw"),
                                    {FrameStyle::kContours, "contours"},
                                    {FrameStyle::kRawAndContours, "raw-and-contours"},
                                    {FrameStyle::kThreshold, "threshold"}}) {
    // The style is set on the camera, past the grid, so the grid has to load again before it shows
    // the new value.
    camera->style.display = style;
    grid->Load();
    grid->Select(grid->Find("Display Style"));
    sitting.Save(QString("video-window-") + name);
  }
  camera->style.display = FrameStyle::kRaw;
  frame.GetCommands().Run(Command::kDVCameraWindow);
  // The document lets go of the camera here; the shared pointer above keeps the object alive until
  // the end.
  DocRemoveAllSceneAVCameras();
}
