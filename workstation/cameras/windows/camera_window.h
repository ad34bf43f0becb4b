#pragma once

#include <QImage>
#include <QWidget>
#include <array>
#include <functional>
#include <memory>
#include <optional>
#include <vector>

#include "workstation/data/greyscale/decoder_camera.h"

class CCameraBase;
class CS2DPointSet;
class QMenu;

// Shows what one camera sees, in the proportions of its image. A rectangle that is dragged in it is
// blocked; its context menu switches between objects and the greyscale image.
class CCameraWnd : public QWidget {
 public:
  // The slot is the camera's place among the active cameras, the index among the physical ones.
  CCameraWnd(std::shared_ptr<CCameraBase> camera, int slot, int index, QWidget* parent);

  // Fetches what there is to show, and repaints when that is something else.
  void Refresh();
  // Erases the wand's path: what HostMessage::kResetCameraWindow means to a camera window.
  void ResetOverlay();

  const CCameraBase& GetCamera() const { return *camera_; }
  int GetObjectCount() const;
  // Of the camera's image in pixels; never empty.
  QSize GetImageSize() const;
  // Where the image lies in the window.
  QRectF GetImageArea() const;
  void FillContextMenu(QMenu& menu);

  std::function<void()> on_click;
  std::function<void()> on_double_click;

 private:
  // What a picture depends on besides the points and the images.
  struct Look {
    bool running = false;
    bool image_mode = false;
    bool wand_path = false;
    int expected_count = -1;
    size_t blocked_count = 0;
    bool disconnected = false;

    bool operator==(const Look&) const = default;
  };

  void paintEvent(QPaintEvent* event) override;
  void mousePressEvent(QMouseEvent* event) override;
  void mouseMoveEvent(QMouseEvent* event) override;
  void mouseReleaseEvent(QMouseEvent* event) override;
  void mouseDoubleClickEvent(QMouseEvent* event) override;
  void contextMenuEvent(QContextMenuEvent* event) override;

  bool FetchImage();
  void ExtendWandPath();
  bool FetchWandSamples();
  bool MayBlock() const;
  void Block(const QRectF& dragged);

  QTransform WindowFromImage() const;
  void DrawBlocking(QPainter& painter) const;
  void DrawWandSamples(QPainter& painter) const;
  void DrawPoints(QPainter& painter) const;
  void DrawTexts(QPainter& painter) const;
  bool IsStopped() const;  // of a live camera
  // By the expected object count; not valid without one.
  QColor GetFrameColour() const;

  const std::shared_ptr<CCameraBase> camera_;
  const int slot_;
  const int index_;

  Look look_;
  std::shared_ptr<const CS2DPointSet> points_;
  GrayscalePicture picture_;    // the one that was fetched last
  QImage image_;                // on its pixels, while it is shown
  QImage wand_path_;            // as large as the camera's image
  std::optional<QRectF> drag_;  // from where the button went down, in the window
  // The three markers, x and y, where the calibration has last found the wand; the newest first.
  std::vector<std::array<float, 6>> wand_samples_;
};
