#pragma once

#include <QSize>
#include <algorithm>
#include <array>

#include "workstation/data/scene/axis.h"
#include "workstation/document/tracks/frame_selection.h"
#include "workstation/ui/controls/custom_slider.h"

inline constexpr std::array kGraphAxes = {Axis::kX, Axis::kY, Axis::kZ};

// Something of which the graph has one for each axis.
template <typename T>
struct PerAxis {
  T& operator[](Axis axis) { return items[static_cast<size_t>(axis)]; }
  const T& operator[](Axis axis) const { return items[static_cast<size_t>(axis)]; }

  std::array<T, 3> items;
};

// What the graph shows, and where. The axes share the frames, which stand as the slider's do; each
// has its own values.
struct GraphScale {
  static constexpr int kSideMargin = CCustomSliderCtrl::kSideMargin;  // pixels
  static constexpr int kTopMargin = 5;                                // and at the bottom

  // Metres.
  struct Values {
    double least = -1;
    double greatest = 1;
    double Span() const { return greatest - least; }
  };

  int FrameCount() const { return frames.last - frames.first; }
  double PixelsPerFrame() const {
    return std::max(size.width() - 2.0 * kSideMargin, 1.0) / FrameCount();
  }
  double XOfFrame(double frame) const {
    return (frame - frames.first) * PixelsPerFrame() + kSideMargin;
  }
  double ExactFrameAtX(double x) const {
    return (x - kSideMargin) * FrameCount() / std::max(size.width() - 2.0 * kSideMargin, 1.0) +
           frames.first;
  }
  int FrameAtX(double x) const { return static_cast<int>(ExactFrameAtX(x)); }

  double InnerHeight() const { return std::max(size.height() - 2.0 * kTopMargin, 1.0); }
  double YOfValue(Axis axis, double value) const {
    return (values[axis].greatest - value) * InnerHeight() / values[axis].Span() + kTopMargin;
  }
  double ValueAtY(Axis axis, double y) const {
    return values[axis].greatest - (y - kTopMargin) * values[axis].Span() / InnerHeight();
  }

  QSize size;
  FrameSpan frames{0, 100};
  PerAxis<Values> values;
};
