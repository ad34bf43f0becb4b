/*
 * Grabs the header and a row of a two-column tree as pictures and checks that the same letter
 * begins at the same pixel in both, so that a heading stands exactly above its column.
 */
#include "workstation/ui/theme.h"

#include <gtest/gtest.h>

#include <QHeaderView>
#include <QTreeWidget>

namespace {

// Where the text of the second column begins in a picture of the header or of a row.
int LeftOfSecondText(const QTreeWidget& table, const QImage& picture) {
  const int start = table.header()->sectionPosition(1);
  // Taken one pixel inside the section, before the text begins. Text is lighter than its
  // background in this theme, so a clearly lighter pixel is text.
  const QColor background = picture.pixelColor(start + 1, 1);
  for (int x = start; x < picture.width(); ++x) {
    for (int y = 0; y < picture.height(); ++y) {
      if (picture.pixelColor(x, y).lightness() > background.lightness() + 60) return x;
    }
  }
  return -1;
}

TEST(Theme, PutsHeadingsAboveTheirColumns) {
  QTreeWidget table;
  table.setRootIsDecorated(false);
  table.setHeaderLabels({"H", "H"});
  auto* const row = new QTreeWidgetItem({"H", "H"});
  table.addTopLevelItem(row);
  table.resize(300, 100);
  const int heading = LeftOfSecondText(table, table.header()->grab().toImage());
  const int text =
      LeftOfSecondText(table, table.viewport()->grab(table.visualItemRect(row)).toImage());
  // Two pictures without text would both give -1 and pass as equal.
  EXPECT_GE(heading, 0);
  EXPECT_EQ(heading, text);
}

}  // namespace
