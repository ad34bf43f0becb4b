/*
 * Draws fields, check marks and arrows flat in the theme's colours, and adapts sizes, insets,
 * hints and icons to match. The helpers above the class methods do the painting; the overrides
 * pick the cases they handle and leave the rest to QProxyStyle. Nothing is remembered between
 * calls: the look follows from the option and the widget alone. Number fields and combo boxes are
 * painted as a whole in drawComplexControl, so drawPrimitive must leave the line edit inside them
 * unpainted.
 */
#include "workstation/ui/flat_style.h"

#include <QAbstractSpinBox>
#include <QComboBox>
#include <QPainter>
#include <QStyleOption>
#include <algorithm>

#include "workstation/ui/icons.h"
#include "workstation/ui/theme.h"

namespace {

using namespace Theme;

// Antialiased drawing that leaves the painter as it was.
class Smooth {
 public:
  // Save and restore are paired by scope, so these objects may nest, as when DrawMark calls
  // DrawStroke.
  explicit Smooth(QPainter* painter) : painter_(painter) {
    painter_->save();
    painter_->setRenderHint(QPainter::Antialiasing);
  }
  ~Smooth() { painter_->restore(); }
  QPainter* operator->() const { return painter_; }

 private:
  QPainter* const painter_;
};

bool Has(const QStyleOption* option, QStyle::StateFlag state) { return option->state & state; }

// A line one pixel wide lies half on each side of its path. In an area from 0 to 10 the path runs
// from 0.5 to 9.5, so the line fills whole pixels and stays inside.
QRectF InsideOfLine(const QRect& area) { return QRectF(area).adjusted(0.5, 0.5, -0.5, -0.5); }

void DrawField(QPainter* painter, const QStyleOption* option, const QColor& fill) {
  const bool enabled = Has(option, QStyle::State_Enabled);
  const Smooth smooth(painter);
  // Being disabled outweighs having the focus, and also replaces the caller's fill below.
  smooth->setPen(!enabled ? kRaised : Has(option, QStyle::State_HasFocus) ? kAccentLight : kLine);
  smooth->setBrush(enabled ? fill : kWindow);
  smooth->drawRoundedRect(InsideOfLine(option->rect), kCorner, kCorner);
}

void DrawStroke(QPainter* painter, const QPolygonF& points, const QColor& colour, qreal width) {
  const Smooth smooth(painter);
  smooth->setPen(QPen(colour, width, Qt::SolidLine, Qt::RoundCap, Qt::RoundJoin));
  smooth->drawPolyline(points);
}

void DrawChevron(QPainter* painter, const QRectF& area, bool up, const QColor& colour) {
  const QPointF centre = area.center();
  // Since y grows downwards, the tip of an upward arrow lies 1.5 above the centre and its ends 1.5
  // below. The arrow is 6 wide and 3 high whatever the area's size.
  const qreal tip = up ? -1.5 : 1.5;
  DrawStroke(painter,
             {centre + QPointF(-3, -tip), centre + QPointF(0, tip), centre + QPointF(3, -tip)},
             colour, 1.3);
}

// The box of a check box or the circle of a radio button.
void DrawMark(QPainter* painter, const QStyleOption* option, bool round) {
  const bool enabled = Has(option, QStyle::State_Enabled);
  // A partly checked box is filled like a checked one and differs only in its sign, a dash instead
  // of a tick.
  const bool on = Has(option, QStyle::State_On) || Has(option, QStyle::State_NoChange);
  const QColor fill = !enabled ? (on ? kLine : kWindow) : on ? kAccent : kWell;
  const QColor sign = enabled ? kOnAccent : kDim;
  const QRectF box = InsideOfLine(option->rect);
  const Smooth smooth(painter);
  // Pointing at the mark changes its outline even when it is on, but not when it is disabled.
  smooth->setPen(!enabled                               ? kLine
                 : Has(option, QStyle::State_MouseOver) ? kAccentLight
                 : on                                   ? kAccent
                                                        : kDisabled);
  smooth->setBrush(fill);
  round ? smooth->drawEllipse(box) : smooth->drawRoundedRect(box, kCorner - 1, kCorner - 1);
  if (!on) return;

  // Points are given as fractions of the box, so the sign grows with it: in a box 16 wide, 0.25
  // lies 4 from the left.
  const auto at = [&box](qreal x, qreal y) {
    return box.topLeft() + QPointF(x * box.width(), y * box.height());
  };
  if (round) {
    smooth->setPen(Qt::NoPen);
    smooth->setBrush(sign);
    // The radii are a fifth of the box, so the dot is two fifths as wide.
    smooth->drawEllipse(box.center(), box.width() / 5, box.height() / 5);
  } else if (Has(option, QStyle::State_NoChange)) {
    DrawStroke(painter, {at(0.27, 0.5), at(0.73, 0.5)}, sign, 1.8);
  } else {
    DrawStroke(painter, {at(0.25, 0.52), at(0.43, 0.7), at(0.76, 0.32)}, sign, 1.8);
  }
}

}  // namespace

void FlatStyle::drawPrimitive(PrimitiveElement element, const QStyleOption* option,
                              QPainter* painter, const QWidget* widget) const {
  switch (element) {
    case PE_IndicatorCheckBox:
    case PE_IndicatorRadioButton:
      return DrawMark(painter, option, element == PE_IndicatorRadioButton);
    case PE_PanelLineEdit: {
      // One without a frame is the inside of a number field, or an editor in a list.
      const auto* const frame = qstyleoption_cast<const QStyleOptionFrame*>(option);
      // Only a line edit with a frame paints a field of its own.
      if (frame != nullptr && frame->lineWidth > 0) return DrawField(painter, option, kWell);
      const QWidget* const around = widget != nullptr ? widget->parentWidget() : nullptr;
      // The surrounding control has already painted the field, and a second fill would cover it.
      // Other frameless editors go on to the base style. A null parent passes through both casts
      // as null.
      if (qobject_cast<const QAbstractSpinBox*>(around) || qobject_cast<const QComboBox*>(around)) {
        return;
      }
      break;
    }
    default:
      break;
  }
  QProxyStyle::drawPrimitive(element, option, painter, widget);
}

void FlatStyle::drawComplexControl(ComplexControl control, const QStyleOptionComplex* option,
                                   QPainter* painter, const QWidget* widget) const {
  const bool enabled = Has(option, State_Enabled);
  if (control == CC_ComboBox) {
    const auto* const box = qstyleoption_cast<const QStyleOptionComboBox*>(option);
    // A combo box that can be typed in looks like a text field; others look like a button and
    // light up under the pointer.
    const bool is_typed_in = box != nullptr && box->editable;
    DrawField(painter, option,
              is_typed_in                    ? kWell
              : Has(option, State_MouseOver) ? kLine
                                             : kButton);
    DrawChevron(painter, subControlRect(control, option, SC_ComboBoxArrow, widget), false,
                enabled ? kText : kDisabled);
  } else if (const auto* const spin = qstyleoption_cast<const QStyleOptionSpinBox*>(option)) {
    DrawField(painter, option, kWell);
    // The field is painted by now; only the arrows are left out.
    if (spin->buttonSymbols == QAbstractSpinBox::NoButtons) return;
    for (const bool up : {true, false}) {
      const SubControl part = up ? SC_SpinBoxUp : SC_SpinBoxDown;
      // The field says which steps it allows. At its maximum only the step down is possible, so
      // the upper arrow is faint.
      const bool possible =
          enabled && (spin->stepEnabled &
                      (up ? QAbstractSpinBox::StepUpEnabled : QAbstractSpinBox::StepDownEnabled));
      // The pointer being over the field isn't enough: the arrow's own part must be the active
      // one.
      const bool pointed_at = Has(option, State_MouseOver) && spin->activeSubControls == part;
      // Each arrow is moved one pixel towards the other, the upper one down and the lower one up.
      DrawChevron(painter, subControlRect(control, option, part, widget).translated(0, up ? 1 : -1),
                  up,
                  !possible    ? kLine
                  : pointed_at ? kText
                               : kDim);
    }
  } else {
    QProxyStyle::drawComplexControl(control, option, painter, widget);
  }
}

QSize FlatStyle::sizeFromContents(ContentsType type, const QStyleOption* option,
                                  const QSize& contents, const QWidget* widget) const {
  const QSize size = QProxyStyle::sizeFromContents(type, option, contents, widget);
  // Rows in lists get a least height, while their width stays as the base style has it.
  if (type == CT_ItemViewItem) return size.expandedTo({0, kRowHeight});
  if (type != CT_LineEdit && type != CT_SpinBox && type != CT_ComboBox) return size;
  // The added width makes room for the insets that subElementRect and subControlRect take from the
  // text.
  return {size.width() + kControlGap, std::max(size.height(), kControlHeight)};
}

QRect FlatStyle::subElementRect(SubElement element, const QStyleOption* option,
                                const QWidget* widget) const {
  const QRect area = QProxyStyle::subElementRect(element, option, widget);
  const auto* const frame = qstyleoption_cast<const QStyleOptionFrame*>(option);
  // Line edits inside number fields have no frame, so they aren't inset here.
  const bool is_field = element == SE_LineEditContents && frame != nullptr && frame->lineWidth > 0;
  return is_field ? area.adjusted(kStep, 0, -kStep, 0) : area;
}

QRect FlatStyle::subControlRect(ComplexControl control, const QStyleOptionComplex* option,
                                SubControl part, const QWidget* widget) const {
  const QRect area = QProxyStyle::subControlRect(control, option, part, widget);
  const bool is_text = control == CC_ComboBox && part == SC_ComboBoxEditField;
  // Only the left side is inset, as the arrow's area bounds the text on the right.
  return is_text ? area.adjusted(kStep, 0, 0, 0) : area;
}

int FlatStyle::pixelMetric(PixelMetric metric, const QStyleOption* option,
                           const QWidget* widget) const {
  switch (metric) {
    case PM_IndicatorWidth:
    case PM_IndicatorHeight:
    case PM_ExclusiveIndicatorWidth:
    case PM_ExclusiveIndicatorHeight:
      // Check boxes and radio buttons get the same square, which DrawMark fills whatever its size.
      return kIconSize;
    case PM_CheckBoxLabelSpacing:
    case PM_RadioButtonLabelSpacing:
    case PM_LayoutHorizontalSpacing:
    case PM_LayoutVerticalSpacing:
      return kControlGap;
    case PM_ToolBarExtensionExtent:
      return kIconSize + kStep;
    case PM_MessageBoxIconSize:
      return 2 * kIconSize;
    default:
      return QProxyStyle::pixelMetric(metric, option, widget);
  }
}

int FlatStyle::styleHint(StyleHint hint, const QStyleOption* option, const QWidget* widget,
                         QStyleHintReturn* result) const {
  switch (hint) {
    case SH_DialogButtonBox_ButtonsHaveIcons:
    case SH_ComboBox_Popup:
    case SH_EtchDisabledText:
    case SH_UnderlineShortcut:
      // Zero turns each of these off: icons on dialog buttons, the menu-like popup of combo boxes,
      // the etched look of disabled text and the underlining of shortcut letters.
      return 0;
    default:
      return QProxyStyle::styleHint(hint, option, widget, result);
  }
}

QIcon FlatStyle::standardIcon(StandardPixmap icon, const QStyleOption* option,
                              const QWidget* widget) const {
  static constexpr struct {
    StandardPixmap icon;
    const char* name;
    // Entries that name no colour are drawn in the text colour.
    QColor colour = kText;
  } kOurs[] = {
      {SP_MessageBoxInformation, "info-circle", kAccentLight},
      {SP_MessageBoxQuestion, "question-circle", kAccentLight},
      {SP_MessageBoxWarning, "exclamation-triangle", kWarning},
      {SP_MessageBoxCritical, "x-octagon", kBad},
      {SP_CommandLink, "arrow-right"},
      {SP_ArrowBack, "arrow-left"},
      {SP_ArrowForward, "arrow-right"},
      {SP_FileDialogToParent, "arrow-up"},
      {SP_FileDialogNewFolder, "folder-plus"},
      {SP_FileDialogListView, "list"},
      {SP_FileDialogDetailedView, "list-columns"},
      {SP_ToolBarHorizontalExtensionButton, "chevron-double-right"},
  };
  // The first match wins, so an icon should be listed once. Icons that aren't listed come from the
  // base style.
  for (const auto& ours : kOurs) {
    if (ours.icon == icon) return ThemeIcon(ours.name, ours.colour);
  }
  return QProxyStyle::standardIcon(icon, option, widget);
}
