#include "workstation/shell/desktop.h"

#include <cstdio>
#include <cstdlib>

#include "workstation/gfx/device.h"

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

bool HasOpenGL33() { return gfx::Device::Get().Restore(); }
