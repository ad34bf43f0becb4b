/*
 * Shows a wand status as centred lines above a scrolling table, in a rounded frame tinted with the
 * colours of the status. The constructor builds the widgets once, and Show then fills them, hides
 * what has no text and lets the table work out its scroll range again. The table holds a reference
 * to the view's own status_, so Show must store the new status before it refreshes the table.
 */
#include "workstation/calibration-modules/windows/wand_status_view.h"

#include <QAbstractScrollArea>
#include <QBoxLayout>
#include <QPainter>
#include <QScrollBar>
#include <algorithm>
#include <numeric>

#include "workstation/ui/icons.h"
#include "workstation/ui/qt_text.h"
#include "workstation/ui/widgets.h"

namespace {

// HSL lightness from 0 to 1, rising from the ground to the cells to the frame, so that each stands
// out from the one before.
constexpr float kStatusGround = 0.13F, kStatusCell = 0.24F, kStatusFrame = 0.42F;

// The engine's colours are pale ones, for dark text. This keeps their hue at another lightness.
QColor WithLightness(WandColour colour, float lightness) {
  // Red is in the lowest byte: 0x80C0FF gives red 255, green 192 and blue 128.
  const QColor pale(colour & 0xFF, colour >> 8 & 0xFF, colour >> 16 & 0xFF);
  // A grey has no hue, but its saturation is 0, so it stays grey.
  return QColor::fromHslF(pale.hslHueF(), 0.35F * pale.hslSaturationF(), lightness);
}

}  // namespace

// Its header stays while the rows scroll.
class WandStatusView::Table : public QAbstractScrollArea {
 public:
  explicit Table(const WandStatus& status) : status_(status) {
    setFrameShape(NoFrame);
    setAccessibleName("Cameras");
    setFont(Theme::Font(Theme::kTextSize - 1));
    setMinimumHeight(3 * kRowHeight);
    setHorizontalScrollBarPolicy(Qt::ScrollBarAlwaysOff);
    verticalScrollBar()->setObjectName("9026");
    verticalScrollBar()->setSingleStep(kRowHeight);
  }

  void Refresh() {
    const int room = viewport()->height() - kRowHeight;
    verticalScrollBar()->setPageStep(room);
    // The header takes one row of the height. With 12 rows in a viewport of 120, room is 100 and
    // the range ends at 140, where the last row just touches the lower edge. If the rows fit, the
    // result is negative and Qt leaves 0 as the only position.
    verticalScrollBar()->setRange(0, static_cast<int>(status_.rows.size()) * kRowHeight - room);
    if (verticalScrollBar()->maximum() < 0) verticalScrollBar()->setRange(0, 0);
    viewport()->update();
  }

 private:
  static constexpr int kRowHeight = 20;

  void resizeEvent(QResizeEvent*) override { Refresh(); }

  // Each has room for its heading and its longest text, and an equal part of what is left.
  std::vector<qreal> GetColumnWidths() const {
    std::vector<qreal> widths;
    for (const std::string& heading : status_.columns) {
      qreal widest = FiguresWidth(font(), ToQt(heading));
      for (const WandStatus::Row& row : status_.rows) {
        // widths.size() is the index of the current column, since one width is added per heading.
        // So a row needs at least as many cells as there are headings.
        widest = std::max(widest, FiguresWidth(font(), ToQt(row[widths.size()].text)));
      }
      widths.push_back(widest);
    }
    // Widths of 40 and 60 in a viewport of 160 leave 60, so they become 70 and 90. If the texts
    // need more than there is, spare is negative and the columns shrink alike.
    const qreal spare = viewport()->width() - std::accumulate(widths.begin(), widths.end(), 0.0);
    for (qreal& width : widths) width += spare / static_cast<qreal>(widths.size());
    return widths;
  }

  void paintEvent(QPaintEvent*) override {
    QPainter painter(viewport());
    painter.setFont(font());
    const std::vector<qreal> widths = GetColumnWidths();
    const auto draw_row = [&](int top, const WandStatus::Row& row) {
      // Starts with no width, so that its right edge is the left edge of the first column.
      QRectF area(0, top, 0, kRowHeight);
      for (size_t column = 0; column < row.size(); ++column) {
        area = {area.right(), area.top(), widths[column], area.height()};
        if (const auto colour = row[column].colour) {
          // The top pixel is left out, which keeps a thin gap between coloured rows.
          painter.fillRect(area.adjusted(0, 1, 0, 0), WithLightness(*colour, kStatusCell));
        }
        DrawFigures(painter, area, Qt::AlignCenter, ToQt(row[column].text));
      }
    };

    painter.setPen(Theme::kText);
    int top = -verticalScrollBar()->value();
    // top moves on before drawing, so the first row starts below the header when nothing is
    // scrolled.
    for (const WandStatus::Row& row : status_.rows) draw_row(top += kRowHeight, row);

    WandStatus::Row header;
    for (const std::string& heading : status_.columns) header.push_back({heading});
    // Drawn after the rows, to cover those that have scrolled up under the header.
    painter.fillRect(0, 0, viewport()->width(), kRowHeight, Theme::kRaised);
    painter.setPen(Theme::kDim);
    draw_row(0, header);
  }

  const WandStatus& status_;
};

WandStatusView::WandStatusView() {
  auto* const layout = new QVBoxLayout(this);
  layout->setContentsMargins(QMargins() + Theme::kControlGap);
  layout->setSpacing(Theme::kStep);
  const auto add_line = [layout](QLabel* label) {
    label->setAlignment(Qt::AlignCenter);
    layout->addWidget(label);
    return label;
  };
  layout->addStretch();
  title_ = add_line(MakeLabel({}, Theme::Role::kTitle));
  summary_ = add_line(MakeLabel({}));
  detail_ = add_line(MakeLabel({}, Theme::Role::kDim));
  advice_ = add_line(MakeLabel({}));
  advice_->setWordWrap(true);

  auto* const tick = new QLabel;
  tick->setPixmap(ThemeIcon("okay", Theme::kGood).pixmap(Theme::kIconSize));
  auto* const ready_line = new QHBoxLayout(ready_ = new QWidget);
  ready_line->setContentsMargins({});
  ready_line->addWidget(tick);
  ready_line->addWidget(ready_text_ = MakeLabel({}, Theme::Role::kGood));
  layout->addWidget(ready_, 0, Qt::AlignHCenter);

  standby_ = add_line(MakeLabel("... On Standby ...", Theme::Role::kDim));
  // With its stretch of 1 the table takes the spare height. While it is hidden, the stretches at
  // both ends keep the lines in the middle.
  layout->addWidget(table_ = new Table(status_), 1);
  elapsed_ = add_line(new FigureLabel);
  Theme::SetRole(elapsed_, Theme::Role::kDim);
  layout->addStretch();
  // Must come last, since it uses every label and the table.
  Show({});
}

void WandStatusView::Show(WandStatus status) {
  status_ = std::move(status);
  const auto show = [](QLabel* label, const std::string& text) {
    label->setText(ToQt(text));
    label->setVisible(!text.empty());
  };
  show(title_, status_.title);
  show(summary_, status_.summary);
  show(detail_, status_.detail);
  show(advice_, status_.advice);
  show(elapsed_, status_.elapsed);
  // Without a table the summary may be a long sentence. Above a table it stays on one line.
  summary_->setWordWrap(status_.columns.empty());
  // applied wins if both flags are set.
  ready_text_->setText(status_.applied ? "Applied. Go on with Next." : "Ready to Apply");
  ready_->setVisible(status_.ready_to_apply || status_.applied);
  standby_->setVisible(status_.on_standby);
  table_->setVisible(!status_.columns.empty());
  table_->setToolTip(ToQt(status_.units));
  table_->Refresh();
  update();
}

void WandStatusView::paintEvent(QPaintEvent*) {
  QPainter painter(this);
  painter.setRenderHint(QPainter::Antialiasing);
  painter.setPen(
      QPen(status_.outer ? WithLightness(*status_.outer, kStatusFrame) : Theme::kLine, 2));
  painter.setBrush(status_.inner ? WithLightness(*status_.inner, kStatusGround) : Theme::kWell);
  // The pen is 2 wide and centred on the outline, so an inset of 1 keeps it inside the widget.
  painter.drawRoundedRect(rect().adjusted(1, 1, -1, -1), Theme::kCorner, Theme::kCorner);
}
