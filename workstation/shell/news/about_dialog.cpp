/*
 * Builds the about box from labels over a picture that fills it, and adds a link when a home page
 * is given. A left click closes the box unless the link takes it. The layouts and labels belong to
 * the dialog and go with it.
 */
#include "workstation/shell/news/about_dialog.h"

#include <QBoxLayout>
#include <QMouseEvent>
#include <QPainter>
#include <QSvgRenderer>

#include "workstation/base/program_version.h"
#include "workstation/base/resources.h"
#include "workstation/shell/news/update_queries.h"
#include "workstation/shell/news/web.h"
#include "workstation/ui/widgets.h"

namespace {

// Handles the press without passing it on to QLabel, which would let it through to the dialog and
// close that.
class HomePageLink : public QLabel {
 public:
  explicit HomePageLink(const QUrl& address) : address_(address) {
    setObjectName("HomePage");
    // The address comes from outside, so it is shown as it stands and not read as markup.
    setTextFormat(Qt::PlainText);
    setText(address.toDisplayString());
    QFont underlined = font();
    underlined.setUnderline(true);
    setFont(underlined);
    setCursor(Qt::PointingHandCursor);
  }

 protected:
  void mousePressEvent(QMouseEvent* event) override {
    if (event->button() == Qt::LeftButton) OpenWebAddress(address_);
  }

 private:
  const QUrl address_;
};

}  // namespace

CAboutDlg::CAboutDlg(QWidget* parent) : QDialog(parent) {
  constexpr QSize kSize{640, 350};
  constexpr int kNameSize = 44;
  setObjectName("295");
  setWindowTitle("About Lumora :: Kinetra");
  setFixedSize(kSize);

  QLabel* const name = MakeLabel("Kinetra");
  name->setFont(Theme::Font(kNameSize, QFont::DemiBold));
  auto* const footer = new QHBoxLayout;
  footer->addWidget(
      MakeLabel(QString("Version: %1\nBuild #15272: Tue May 22, 2012").arg(kProgramVersion)), 1);
  // Empty also for an address that isn't on the web; the version then has the footer to itself.
  if (const QUrl home = GetHomePage(); !home.isEmpty()) {
    footer->addWidget(new HomePageLink(home), 0, Qt::AlignBottom);
  }

  auto* const layout = new QVBoxLayout(this);
  layout->setContentsMargins(2 * Theme::kPanelMargin, Theme::kGroupGap, 2 * Theme::kPanelMargin,
                             Theme::kGroupGap);
  layout->setSpacing(0);
  layout->addStretch();
  layout->addWidget(MakeLabel("Lumora", Theme::Role::kTitle));
  layout->addWidget(name);
  layout->addWidget(MakeLabel("Optical motion capture", Theme::Role::kDim));
  layout->addStretch();
  layout->addLayout(footer);
}

// Children are painted after their parent, so the labels lie on top of the picture. Without a
// target rectangle it is stretched over the whole dialog.
void CAboutDlg::paintEvent(QPaintEvent*) {
  const std::string_view picture = FindResource("pictures/about.svg");
  QPainter painter(this);
  QSvgRenderer(QByteArray(picture.data(), static_cast<qsizetype>(picture.size()))).render(&painter);
}

// Plain labels ignore presses, so a click on the text arrives here too.
void CAboutDlg::mousePressEvent(QMouseEvent* event) {
  if (event->button() == Qt::LeftButton) accept();
}
