#pragma once

#include <QByteArray>
#include <QRect>
#include <optional>

// Where the main window and its bars are, as the setting "GuiSettings" keeps it. Rectangles are the
// windows' outer ones on the screen; an empty one says nothing.
struct WindowLayout {
  enum BarState : int { kHidden = 0, kDocked = 1, kFloating = 2 };
  struct Bar {
    int state = kDocked;
    QRect place;
  };

  bool maximised = false;
  QRect frame;
  Bar assets;
  Bar settings;
  Bar mode_bar;
  bool edit_mode = false;
  bool editor_shown = false;
  bool tool_bar_shown = true;
  bool status_bar_shown = true;
  bool fps_bar_shown = true;
};

// 400 bytes: pairs of a tag and its value, little-endian 32-bit integers, then zeros.
QByteArray EncodeWindowLayout(const WindowLayout& layout);
// Empty without one whole pair. The last pair of a tag counts; unknown tags don't.
std::optional<WindowLayout> DecodeWindowLayout(const QByteArray& bytes);

// In the settings file the bytes stand as hexadecimal digits.
void StoreDefaultLayout(const WindowLayout& layout);
std::optional<WindowLayout> LoadDefaultLayout();
