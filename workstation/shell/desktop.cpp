#include "workstation/shell/desktop.h"

#include <unistd.h>

#include <cstdio>
#include <cstdlib>

#include "workstation/gfx/device.h"

// As in Xlib's header, whose macros have everyday names.
struct _XDisplay;
extern "C" int (*XSetIOErrorHandler(int (*handler)(_XDisplay*)))(_XDisplay*);

namespace {

// The display has gone, and Xlib ends the process when this returns. So does Qt on the main thread,
// and two threads that do it at the same time crash.
int LeaveThatToMainThread(_XDisplay* /*display*/) {
  while (gettid() != getpid()) pause();
  return 0;
}

// Qt would abort, behind a page about its plug-ins.
void EndWithoutDisplay(QtMsgType type, const QMessageLogContext&, const QString&) {
  if (type != QtFatalMsg) return;
  std::fputs(
      "Kinetra can't open its window, because there is no display; \"./run --monitor\" works "
      "without one.\n",
      stderr);
  std::_Exit(EXIT_FAILURE);
}

}  // namespace

std::unique_ptr<QApplication> ConnectToDisplay(int& argc, char** argv) {
  setenv("QT_QPA_PLATFORM", "xcb", 1);
  const QtMessageHandler usual = qInstallMessageHandler(EndWithoutDisplay);
  auto application = std::make_unique<QApplication>(argc, argv);
  XSetIOErrorHandler(LeaveThatToMainThread);  // in place of Qt's; for the threads of videos
  qInstallMessageHandler(usual);
  return application;
}

bool HasOpenGL33() { return gfx::Device::Get().Restore(); }
