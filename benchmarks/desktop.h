#pragma once

#include <benchmark/benchmark.h>

#include <QApplication>
#include <QTemporaryDir>

#include "workstation/shell/desktop.h"
#include "workstation/ui/theme.h"

// What the windows of a benchmark need, while it lives: the display, and a home folder of their
// own.
class BenchmarkDesktop {
 public:
  BenchmarkDesktop(int& argc, char** argv) {
    benchmark::Initialize(&argc, argv);
    qputenv("HOME", home_.path().toUtf8());
    qputenv("VISTREL_NETWORK_ADAPTERS", "127.13.0.1/24");  // that of the simulated cameras
    qt_ = ConnectToDisplay(argc, argv);
    Theme::Apply();
  }

 private:
  const QTemporaryDir home_;
  std::unique_ptr<QApplication> qt_;
};
