/*
 * Turns a WindowLayout into tagged pairs of integers and back, and keeps them as text in the
 * settings. Both directions pass through an array indexed by tag and through VisitLayout, the one
 * table that ties fields to tags, so they can't disagree about a field's place.
 */
#include "workstation/shell/frame/window_layout.h"

#include <QtEndian>
#include <algorithm>
#include <array>
#include <cstdint>

#include "workstation/base/settings.h"

namespace {

constexpr std::string_view kLayoutSetting = "GuiSettings";
constexpr int kLayoutBytes = 400;
constexpr int kLayoutPairBytes = 8;

// By their tags, which begin with 1.
using LayoutValues = std::array<int32_t, 26>;

// The tags. Four follow each other for a rectangle's left, top, right and bottom.
template <typename Layout, typename Visit>
void VisitLayout(Layout& layout, Visit visit) {
  visit(1, layout.maximised);
  // A rectangle takes four tags: this one has 2 to 5, so the next field begins at 6. Stored
  // layouts rely on these numbers.
  visit(2, layout.frame);
  visit(6, layout.assets.state);
  visit(7, layout.assets.place);
  visit(11, layout.settings.state);
  visit(12, layout.settings.place);
  visit(16, layout.edit_mode);
  visit(17, layout.mode_bar.state);
  visit(18, layout.editor_shown);
  visit(19, layout.mode_bar.place);
  visit(23, layout.tool_bar_shown);
  visit(24, layout.status_bar_shown);
  visit(25, layout.fps_bar_shown);
}

LayoutValues ValuesOfLayout(const WindowLayout& layout) {
  LayoutValues values{};
  VisitLayout(layout, [&]<typename Field>(int tag, const Field& field) {
    if constexpr (std::is_same_v<Field, QRect>) {
      // Right and bottom are one past the last pixel: x 20 and width 900 give 920, where
      // QRect::right() would give 919.
      const int edges[] = {field.x(), field.y(), field.x() + field.width(),
                           field.y() + field.height()};
      std::ranges::copy(edges, &values[tag]);
    } else {
      values[tag] = field;
    }
  });
  return values;
}

WindowLayout LayoutOfValues(const LayoutValues& values) {
  // No screen reaches farther, and no sum of such edges overflows.
  const auto edge = [&](int tag) { return std::clamp(values[tag], -1'000'000, 1'000'000); };
  WindowLayout layout;
  VisitLayout(layout, [&]<typename Field>(int tag, Field& field) {
    if constexpr (std::is_same_v<Field, QRect>) {
      field = {edge(tag), edge(tag + 1), edge(tag + 2) - edge(tag), edge(tag + 3) - edge(tag + 1)};
    } else {
      field = static_cast<Field>(values[tag]);
    }
  });
  return layout;
}

}  // namespace

QByteArray EncodeWindowLayout(const WindowLayout& layout) {
  const LayoutValues values = ValuesOfLayout(layout);
  QByteArray bytes(kLayoutBytes, 0);
  // Tag 0 isn't written. Tag 1 goes to byte 0 and tag 25 to byte 192, so the bytes from 200 on
  // stay zero.
  for (int32_t tag = 1; tag < std::ssize(values); ++tag) {
    char* const pair = bytes.data() + (tag - 1) * kLayoutPairBytes;
    qToLittleEndian(tag, pair);
    qToLittleEndian(values[tag], pair + sizeof tag);
  }
  return bytes;
}

std::optional<WindowLayout> DecodeWindowLayout(const QByteArray& bytes) {
  if (bytes.size() < kLayoutPairBytes) return {};
  // Starting from the defaults lets a field whose tag is missing keep its default.
  LayoutValues values = ValuesOfLayout({});
  for (qsizetype at = 0; at + kLayoutPairBytes <= bytes.size(); at += kLayoutPairBytes) {
    // Read as unsigned, a negative tag becomes a huge one, and the single comparison below rejects
    // it too.
    const auto tag = qFromLittleEndian<uint32_t>(bytes.data() + at);
    if (tag >= values.size()) continue;
    values[tag] = qFromLittleEndian<int32_t>(bytes.data() + at + sizeof tag);
  }
  return LayoutOfValues(values);
}

void StoreDefaultLayout(const WindowLayout& layout) {
  GetSettings().SetString(kLayoutSetting, EncodeWindowLayout(layout).toHex().toStdString());
}

std::optional<WindowLayout> LoadDefaultLayout() {
  return DecodeWindowLayout(
      QByteArray::fromHex(QByteArray::fromStdString(GetSettings().GetString(kLayoutSetting, ""))));
}
