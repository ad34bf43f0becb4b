/*
 * Turns the constants of the theme into the look of the application. Apply installs the style, the
 * palette, the font, the icon and a style sheet whose $ names have been replaced by colours and
 * sizes. Later changes to single widgets go through SetRole and SetNext: they set a dynamic
 * property that selectors of the sheet ask for, and PolishAnew then makes the style match its
 * rules again.
 */
#include "workstation/ui/theme.h"

#include <QApplication>
#include <QPalette>
#include <QPushButton>
#include <QStyle>
#include <QVariant>
#include <QWidget>
#include <utility>

#include "workstation/ui/flat_style.h"
#include "workstation/ui/icons.h"

namespace Theme {
namespace {

// The $ names are filled in by StyleSheet as plain text, so no name may begin with another one:
// with a $line_dark beside $line, the first part would be replaced and "_dark" would stay. Among
// equally specific rules the later one wins, and the order relies on that. A pressed button is
// usually hovered as well, so :pressed stands after :hover, and QPushButton:disabled stands after
// :default, so that a disabled default button looks disabled.
constexpr const char* kStyleSheet = R"(
QLabel[role=heading] { font-weight: 600; }
QLabel[role=title] { font-weight: 600; font-size: 16px; }
QLabel[role=dim] { color: $dim; }
QLabel[role=good] { color: $good; }
QLabel[role=warning] { color: $warning; }
QLabel[role=bad] { color: $bad; }
QLabel[role]:disabled { color: $disabled; }

QPushButton { background: $button; border: 1px solid $button; border-radius: $corner;
              padding: 4px 12px; min-height: 18px; outline: none; }
QDialogButtonBox QPushButton { min-width: 56px; }
QPushButton[role=large], QPushButton[role=record] { font-weight: 600; min-height: 26px;
                                                    min-width: 72px; }
QPushButton:hover { background: $line; }
QPushButton:pressed { background: $well; }
QPushButton:default, QPushButton:checked, QPushButton[next=true] {
  background: $accent; border-color: $accent; color: $on_accent; }
#185 QPushButton[role=large]:checked { background: $button; border-color: $line; color: $text; }
QPushButton[role=record]:enabled { background: $record; border-color: $record; color: $on_accent; }
QPushButton[role=record]:checked { border-color: $on_accent; }
QPushButton:focus { border-color: $light; }
QPushButton:disabled { background: $raised; border-color: $raised; color: $disabled; }
QCommandLinkButton { min-height: 48px; }
QToolButton { border: none; border-radius: $corner; padding: 4px; }
QToolBar QToolButton { padding: 5px; }
QToolBar #qt_toolbar_ext_button { padding: 2px; }
QToolButton:hover, QToolButton:focus { background: $button; }
QToolButton:pressed { background: $well; }
QToolButton:checked { background: $accent; }
QToolButton:checked:disabled { background: $line; }

QSlider { min-height: 20px; }
QSlider::groove:horizontal { height: 4px; border-radius: 2px; background: $line; }
QSlider::sub-page:horizontal { border-radius: 2px; background: $light; }
QSlider::sub-page:horizontal:disabled { background: $line; }
QSlider::handle:horizontal { width: 14px; margin: -5px 0; border-radius: 7px; background: $text; }
QSlider::handle:horizontal:focus { background: $light; }
QSlider::handle:horizontal:disabled { background: $disabled; }
QScrollBar { background: transparent; }
QScrollBar:vertical { width: 10px; }
QScrollBar:horizontal { height: 10px; }
QScrollBar::handle { background: $line; border-radius: 3px; margin: 2px; }
QScrollBar::handle:vertical { min-height: 24px; }
QScrollBar::handle:horizontal { min-width: 24px; }
QScrollBar::handle:hover { background: $disabled; }
QScrollBar::add-line, QScrollBar::sub-line { width: 0; height: 0; }
QScrollBar::add-page, QScrollBar::sub-page { background: none; }
QProgressBar { background: $well; border: none; border-radius: $corner; text-align: center; }
QProgressBar::chunk { background: $accent; border-radius: $corner; }

QTabWidget::pane { border: none; border-top: 1px solid $line; top: -1px; }
QTabWidget::tab-bar { left: 4px; }
QTabBar { outline: none; }
QTabBar::tab { background: transparent; color: $dim; padding: 8px 8px 6px;
               border-bottom: 2px solid transparent; }
QTabBar::tab:hover, QTabBar::tab:selected { color: $text; }
QTabBar::tab:selected { border-bottom-color: $light; }
QTabBar::tab:disabled { color: $disabled; }
QHeaderView::section { background: $raised; color: $dim; border: none; padding: 4px 3px; }
QListView, QTreeView, QPlainTextEdit { border: 1px solid $line; border-radius: $corner;
                                       background: $well; outline: none; }
QPlainTextEdit:focus { border-color: $light; }
QPlainTextEdit:disabled { background: $window; border-color: $raised; }

QMainWindow::separator { background: $gap; width: 4px; height: 4px; }
QMainWindow::separator:hover { background: $accent; }
#AssetTree { border: none; border-radius: 0; background: $window; }
#DockTitle { background: $raised; }
QToolBar { border: none; border-bottom: 1px solid $gap; padding: 2px 8px 6px; spacing: 4px; }
QToolBar::separator { background: $line; width: 1px; margin: 6px 4px; }
QStatusBar { background: $well; }
QStatusBar::item { border: none; }
QMenuBar { padding: 2px 4px; }
QMenuBar::item { padding: 4px 8px; border-radius: $corner; }
QMenuBar::item:selected { background: $button; }
QMenu { background: $raised; border: 1px solid $line; padding: 4px; }
QMenu::item { padding: 5px 16px 5px 8px; border-radius: $corner; }
QMenu::item:selected { background: $accent; color: $on_accent; }
QMenu::item:disabled { color: $disabled; background: none; }
QMenu::icon, QMenu::indicator { left: 6px; }
QMenu::separator { background: $line; height: 1px; margin: 4px 8px; }
QToolTip { background: $raised; color: $text; border: 1px solid $line; padding: 4px; }
)";

// A new $ name in the sheet needs an entry in this table, or it reaches Qt unreplaced and spoils
// its rule.
QString StyleSheet() {
  static constexpr std::pair<const char*, QColor> kColours[] = {
      {"$well", kWell},     {"$window", kWindow},     {"$raised", kRaised},
      {"$button", kButton}, {"$line", kLine},         {"$gap", kGap},
      {"$text", kText},     {"$dim", kDim},           {"$disabled", kDisabled},
      {"$accent", kAccent}, {"$light", kAccentLight}, {"$on_accent", kOnAccent},
      {"$good", kGood},     {"$warning", kWarning},   {"$bad", kBad},
      {"$record", kRecord}};
  QString sheet = kStyleSheet;
  // QColor::name() gives the form that style sheets read: kWell, made of 0x1a, 0x1c and 0x22,
  // becomes "#1a1c22".
  for (const auto& [name, colour] : kColours) sheet.replace(name, colour.name());
  // The corner is a length, not a colour, so it is filled in apart and brings its unit: 4 becomes
  // "4px".
  return sheet.replace("$corner", QString("%1px").arg(kCorner));
}

// Serves what is painted from the palette instead of the sheet. Both take their colours from the
// same constants, so a colour changed in the header changes in both.
QPalette Palette() {
  static constexpr std::pair<QPalette::ColorRole, QColor> kRoles[] = {
      {QPalette::Window, kWindow},
      {QPalette::WindowText, kText},
      {QPalette::Base, kWell},
      {QPalette::AlternateBase, kWindow},
      {QPalette::Text, kText},
      {QPalette::PlaceholderText, kDisabled},
      {QPalette::Button, kButton},
      {QPalette::ButtonText, kText},
      {QPalette::BrightText, kOnAccent},
      {QPalette::Highlight, kAccent},
      {QPalette::HighlightedText, kOnAccent},
      {QPalette::ToolTipBase, kRaised},
      {QPalette::ToolTipText, kText},
      {QPalette::Link, kAccentLight},
      {QPalette::LinkVisited, kAccentLight},
      {QPalette::Light, kLine},
      {QPalette::Midlight, kButton},
      {QPalette::Mid, kLine},
      {QPalette::Dark, kGap},
      {QPalette::Shadow, kGap}};
  QPalette palette;
  // Without a colour group this sets the active, inactive and disabled colours alike. The disabled
  // ones below therefore have to come afterwards, or they would be overwritten.
  for (const auto& [role, colour] : kRoles) palette.setColor(role, colour);
  for (const QPalette::ColorRole role :
       {QPalette::WindowText, QPalette::Text, QPalette::ButtonText}) {
    palette.setColor(QPalette::Disabled, role, kDisabled);
  }
  // A selection in a disabled widget loses the accent and gets the grey of the separators.
  palette.setColor(QPalette::Disabled, QPalette::Highlight, kLine);
  return palette;
}

// For the style sheet to see its properties.
void PolishAnew(QWidget* widget) {
  // A widget that hasn't been polished yet gets that before it is first shown, and its properties
  // are read then. Doing it here would be work for nothing, for example while a dialog is still
  // being built.
  if (!widget->testAttribute(Qt::WA_WState_Polished)) return;
  // Qt doesn't match the rules again when a dynamic property changes, so the widget has to leave
  // the style and enter it anew. The update then repaints it even if its size stays the same.
  widget->style()->unpolish(widget);
  widget->style()->polish(widget);
  widget->update();
}

}  // namespace

QFont Font(int pixel_size, QFont::Weight weight) {
  QFont font("Inter");
  // Where Inter isn't installed, the hint lets Qt choose another sans serif font. The strategy
  // asks for smoothing without coloured subpixels.
  font.setStyleHint(QFont::SansSerif, QFont::NoSubpixelAntialias);
  // Pixels instead of points, so that text keeps its proportion to the margins and heights, which
  // are logical pixels too.
  font.setPixelSize(pixel_size);
  font.setWeight(weight);
  return font;
}

void SetNext(QPushButton* button, bool next) {
  // Polishing is costly, and callers may repeat a state, so nothing happens unless it changes.
  if (button->property("next") == next) return;
  button->setProperty("next", next);
  PolishAnew(button);
}

void SetRole(QWidget* widget, Role role) {
  // Indexed by the value of Role, so the names must stand in the order of its enumerators: kLarge
  // is 7 and finds "large", which the sheet asks for as [role=large]. A role added in the middle
  // of the enumeration needs its name at the same place here.
  static constexpr const char* kNames[] = {"plain",   "heading", "title", "dim",   "good",
                                           "warning", "bad",     "large", "record"};
  const QString name = kNames[static_cast<int>(role)];
  if (widget->property("role") == name) return;
  // Also set for kPlain, which has no rule of its own, so that a widget can lose an earlier role.
  // A plain label still matches QLabel[role]:disabled.
  widget->setProperty("role", name);
  PolishAnew(widget);
}

void Apply() {
  // The application takes ownership of the style.
  QApplication::setStyle(new FlatStyle);
  QApplication::setPalette(Palette());
  QApplication::setFont(Font());
  QApplication::setWindowIcon(ProgramIcon());
  // The sheet works on top of the style set above, which goes on drawing what no rule covers.
  qApp->setStyleSheet(StyleSheet());
}

}  // namespace Theme
