#pragma once

#include <QPointF>
#include <QWidget>
#include <memory>
#include <optional>
#include <string>
#include <vector>

#include "av-library/api/av_window.h"

class CAVSource;

// The window in which the video library draws one source's picture. A drag over the picture marks
// the region of interest.
class CAVWnd : public QWidget, private AVWindow {
 public:
  explicit CAVWnd(const std::string& source_name);
  // Closes its source first: the library must not draw into a window that is gone.
  ~CAVWnd() override;

  // False when the source can't be opened.
  bool OpenSource(std::shared_ptr<CAVSource> source);
  const std::string& GetSourceName() const { return source_name_; }
  const CAVSource* GetSource() const { return source_.get(); }
  // Shows a still picture anew.
  void Redraw();

 protected:
  void paintEvent(QPaintEvent* event) override;
  void resizeEvent(QResizeEvent* event) override;
  void mousePressEvent(QMouseEvent* event) override;
  void mouseMoveEvent(QMouseEvent* event) override;
  void mouseReleaseEvent(QMouseEvent* event) override;

 private:
  uintptr_t GetNativeHandle() override;
  AVRect GetClientRect() override;
  void PostMessage(AVMessage message) override;
  void ShowPropertyPages(const std::string&, std::vector<AVProperty>) override {}

  void FitPicture();
  // In the source's pixels; nothing while there is no picture.
  std::optional<QPointF> ToSource(QPointF point);
  void MarkRegion(QPointF point);

  const std::string source_name_;
  std::shared_ptr<CAVSource> source_;
  std::optional<QPointF> drag_start_;  // in the source's pixels
};
