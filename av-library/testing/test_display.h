// An X server of this test's own, and a connection to look at it.
#pragma once

#include <signal.h>
#include <spawn.h>
#include <sys/wait.h>
#include <unistd.h>

#include <chrono>
#include <functional>
#include <string>
#include <thread>
#include <vector>

// Last, because of its macros.
#include <X11/Xlib.h>
#include <X11/Xutil.h>
#undef None
#undef Bool

// Starts an Xvfb, learns through a pipe which display number it has picked, puts that into DISPLAY
// and opens the connection that Show and Row use. The destructor goes the other way and closes the
// connection before it ends the server.
class TestDisplay {
 public:
  TestDisplay() {
    int ends[2];
    if (pipe(ends) != 0) abort();
    const std::string announcement = std::to_string(ends[1]);
    const char* command[] = {"Xvfb",       "-displayfd", announcement.c_str(), "-screen",
                             "0",          "900x500x24", "-nolisten",          "tcp",
                             "-terminate", nullptr};
    if (posix_spawnp(&server_, "Xvfb", nullptr, nullptr, const_cast<char**>(command), environ))
      abort();
    // While this copy of the writing end is open, the read below would never see the end of the
    // pipe if the server died without a word.
    close(ends[1]);
    std::string name = ":";
    // "7" and a line break give ":7".
    for (char digit; read(ends[0], &digit, 1) == 1 && digit != '\n';) name += digit;
    close(ends[0]);
    setenv("DISPLAY", name.c_str(), 1);
    XInitThreads();
    x = XOpenDisplay(nullptr);
  }
  ~TestDisplay() {
    XCloseDisplay(x);
    unsetenv("DISPLAY");
    kill(server_, SIGTERM);
    waitpid(server_, nullptr, 0);
  }

  Window Show(int width, int height, unsigned long colour) {
    const Window window =
        XCreateSimpleWindow(x, DefaultRootWindow(x), 0, 0, width, height, 0, 0, colour);
    XMapWindow(x, window);
    // Waits until the server has handled the requests above, not just until they are sent.
    XSync(x, False);
    return window;
  }
  // A row of the screen, 0xRRGGBB.
  std::vector<uint32_t> Row(int y) {
    // 900 is the width of the screen the server was started with; y must be from 0 to 499.
    XImage* image = XGetImage(x, DefaultRootWindow(x), 0, y, 900, 1, AllPlanes, ZPixmap);
    std::vector<uint32_t> row;
    for (int column = 0; column < 900; ++column) row.push_back(XGetPixel(image, column, 0));
    XDestroyImage(image);
    return row;
  }
  // Tries for at least 30 seconds. The condition is asked once more at the end, even after it has
  // held, so it must bear repeated calls.
  static bool Eventually(const std::function<bool()>& condition) {
    for (int tries = 0; tries < 3000 && !condition(); ++tries) {
      std::this_thread::sleep_for(std::chrono::milliseconds(10));
    }
    return condition();
  }

  Display* x;

 private:
  pid_t server_;
};
