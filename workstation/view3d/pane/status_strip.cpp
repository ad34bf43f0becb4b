/*
 * Builds a strip with a frame rate cap, the measured rate, a message and a button for the camera
 * windows. The chosen cap goes out through the global MinimumFrameInterval, not through a signal
 * of the strip. The strip keeps no state of its own about the video pane: the button's check mark
 * is read back from the pane after a click, on a resize and with each reported frame rate, so it
 * also catches up with changes made elsewhere.
 */
#include "workstation/view3d/pane/status_strip.h"

#include <QBoxLayout>
#include <QComboBox>

#include "workstation/ui/controls/button_label.h"
#include "workstation/ui/main_window.h"
#include "workstation/ui/widgets.h"

C3DStatusDlg::C3DStatusDlg()
    : rate_(new FigureLabel("0")),
      message_(new QLabel),
      camera_windows_(new CCustomButton("camera-video-off", "Show/Hide the 2D Camera view window",
                                        "camera-video")) {
  setObjectName("141");
  setAutoFillBackground(true);
  auto* const cap = new QComboBox;
  cap->setObjectName("1134");
  cap->addItem("   1", 1);
  for (const int rate : {15, 30, 60, 90}) cap->addItem(QString("  %1").arg(rate), rate);
  cap->addItem("120", 120);
  cap->addItem("Max", 0);
  // Chosen before the signal is connected, so building the strip doesn't write
  // MinimumFrameInterval.
  cap->setCurrentIndex(cap->findData(60));
  connect(cap, &QComboBox::currentIndexChanged, this, [cap] {
    const int rate = cap->currentData().toInt();
    // Seconds between frames: 60 gives about 0.0167. "Max" carries 0, which would divide by zero,
    // and becomes no wait at all.
    MinimumFrameInterval = rate < 1 ? 0 : 1.0f / rate;
  });
  rate_->setObjectName("1045");
  for (QWidget* const control : std::initializer_list<QWidget*>{cap, rate_}) {
    control->setToolTip("3D view rendering FPS");
    control->setAccessibleName(control->toolTip());
  }
  message_->setObjectName("1055");
  // Ignored, so that a long message can't widen the strip; it gets the room that the stretch
  // leaves.
  message_->setSizePolicy(QSizePolicy::Ignored, QSizePolicy::Preferred);
  camera_windows_->setObjectName("1476");
  connect(camera_windows_, &QToolButton::clicked, this, [this] {
    SetVideoPaneLayout(IsVideoPaneShown() ? VideoPaneLayout::kHidden
                                          : VideoPaneLayout::kRightFifth);
    FollowVideoPane();
  });

  auto* const line = new QHBoxLayout(this);
  line->setContentsMargins(Theme::kPanelMargin, Theme::kStep, Theme::kPanelMargin, Theme::kStep);
  line->setSpacing(Theme::kControlGap);
  line->addWidget(MakeLabel("FPS:", Theme::Role::kDim));
  line->addWidget(cap);
  line->addWidget(rate_);
  line->addWidget(message_, 1);
  line->addWidget(camera_windows_);
  line->addWidget(new ButtonLabel("Camera Windows", camera_windows_));
}

void C3DStatusDlg::SetFrameRate(int frames_per_second) {
  rate_->setText(QString::number(frames_per_second));
  FollowVideoPane();
}

void C3DStatusDlg::SetMessage(const QString& text) { message_->setText(text); }

void C3DStatusDlg::FollowVideoPane() { camera_windows_->setChecked(IsVideoPaneShown()); }
