#pragma once

#include <QColor>
#include <QFont>
#include <QString>

class QPushButton;
class QWidget;

// How every window looks. No other file holds a colour, font or margin of the interface, but for
// colours that carry a meaning of their own.
namespace Theme {

inline constexpr QColor kWell{0x1a, 0x1c, 0x22};    // fields, graphs, the status bar
inline constexpr QColor kWindow{0x24, 0x27, 0x2f};  // panels, dialogs, trees
inline constexpr QColor kRaised{0x2c, 0x30, 0x3a};  // dock titles, headers
inline constexpr QColor kButton{0x34, 0x39, 0x45};
inline constexpr QColor kLine{0x3d, 0x43, 0x50};  // separators
inline constexpr QColor kGap{0x12, 0x13, 0x18};   // between docks
inline constexpr QColor kText{0xe6, 0xe9, 0xef};  // values
inline constexpr QColor kDim{0x98, 0xa0, 0xb0};   // labels beside them
inline constexpr QColor kDisabled{0x6b, 0x72, 0x80};
inline constexpr QColor kAccent{0x35, 0x72, 0xd6};  // selection, checked tools, the default button
inline constexpr QColor kAccentLight{0x5b, 0x9c, 0xf5};  // focus, the current tab
inline constexpr QColor kOnAccent{0xff, 0xff, 0xff};     // text on the accent and on kRecord
// States, always beside a word.
inline constexpr QColor kGood{0x4c, 0xc3, 0x8a};
inline constexpr QColor kWarning{0xe5, 0xb4, 0x54};
inline constexpr QColor kBad{0xf0, 0x60, 0x6d};
inline constexpr QColor kRecord{0xc9, 0x3a, 0x48};  // only the Record button

// Logical pixels.
inline constexpr int kStep = 4;
inline constexpr int kControlGap = 8;
inline constexpr int kPanelMargin = 12;
inline constexpr int kGroupGap = 16;
inline constexpr int kCorner = 4;
inline constexpr int kControlHeight = 26;
inline constexpr int kRowHeight = 22;  // in lists and trees, the least
inline constexpr int kIconSize = 16;
inline constexpr int kToolIconSize = 20;  // in the main tool bar
inline constexpr int kTextSize = 13;

QFont Font(int pixel_size = kTextSize, QFont::Weight weight = QFont::Normal);

// What a label or a button is for.
enum class Role {
  kPlain,
  // Labels.
  kHeading,
  kTitle,  // the one large line of a dialog
  kDim,
  kGood,
  kWarning,
  kBad,
  // Buttons.
  kLarge,   // pressed from an arm's length
  kRecord,  // as large
};
void SetRole(QWidget* widget, Role role);
// The button that is to be pressed next looks like a default button. Enter doesn't press it.
void SetNext(QPushButton* button, bool next);

// Gives the application its style, palette, type and icon. Once, before the first window.
void Apply();

}  // namespace Theme
