#include "workstation/shell/desktop.h"

#include <QOffscreenSurface>
#include <QOpenGLContext>
#include <cstdio>
#include <cstdlib>

namespace {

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
  qInstallMessageHandler(usual);
  return application;
}

bool HasOpenGL33() {
  QSurfaceFormat format;
  format.setVersion(3, 3);
  format.setProfile(QSurfaceFormat::CoreProfile);
  QOpenGLContext context;
  context.setFormat(format);
  if (!context.create() || context.format().version() < format.version()) return false;
  QOffscreenSurface surface;
  surface.setFormat(context.format());
  surface.create();
  const bool works = context.makeCurrent(&surface);
  context.doneCurrent();
  return works;
}
