#pragma once

#include <QApplication>
#include <memory>

// What the program needs of the desktop.

// Qt's application object on the X display, through XWayland on a Wayland desktop. Without a
// display the program says so and ends here.
std::unique_ptr<QApplication> ConnectToDisplay(int& argc, char** argv);

bool HasOpenGL33();
