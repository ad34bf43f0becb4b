#include <gmock/gmock.h>

#include <QApplication>
#include <cstdlib>

#include "workstation/base/testing/test_folder.h"
#include "workstation/ui/theme.h"

// The tests of windows run in the program's theme, with user folders of their own.
int main(int argc, char** argv) {
  testing::InitGoogleMock(&argc, argv);
  if (GTEST_FLAG_GET(list_tests)) return RUN_ALL_TESTS();  // which needs no display

  static const TestFolder home;  // goes also when a test ends its process by exit()
  setenv("HOME", home.path().c_str(), 1);
  for (const char* name :
       {"XDG_CONFIG_HOME", "XDG_STATE_HOME", "XDG_CACHE_HOME", "XDG_DATA_HOME"}) {
    unsetenv(name);
  }
  setenv("XDG_RUNTIME_DIR", home.path().c_str(), 1);
  setenv("QT_QPA_PLATFORM", "xcb", 1);
  setenv("DBUS_SESSION_BUS_ADDRESS", "disabled:", 1);  // nothing of the desktop around
  setenv("MESA_SHADER_CACHE_DISABLE", "true", 1);      // it would write into folders that are gone

  const QApplication application(argc, argv);
  Theme::Apply();
  return RUN_ALL_TESTS();
}
