/*
 * Checks the blocking controllers through a bridge that records calls instead of reaching a
 * camera. Each test edits a mask, calls Update where sending matters, and compares the recorded
 * words, chunks and command letters with values worked out by hand. Records pile up over several
 * updates unless a test clears them.
 */
#include "camera-library/devices/blocking_mask.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <climits>
#include <string>

namespace {

using testing::ElementsAre;
using testing::IsEmpty;

// Keeps what a controller tells its device.
struct SentMask {
  struct Chunk {
    int index;
    // A copy, since the controller reuses its buffer after the call.
    std::vector<std::uint8_t> data;
    bool last;
  };
  std::vector<std::pair<int, int>> words;
  std::vector<Chunk> chunks;
  std::string commands;
};

class RecordingBridge : public cCameraBridge {
 public:
  explicit RecordingBridge(SentMask& sent) : sent_(sent) {}
  void SetBlockingMaskChunk(int index, int word) override { sent_.words.emplace_back(index, word); }
  void ClearBlockingMask() override { sent_.commands += 'c'; }
  void EnableBlockingMask() override { sent_.commands += 'e'; }
  void DisableBlockingMask() override { sent_.commands += 'd'; }
  void SendBlockingUpdateChunk(int index, Bytes data, bool last) override {
    sent_.chunks.push_back({index, {data.begin(), data.end()}, last});
  }

 private:
  SentMask& sent_;
};

// A controller and its own record in one object. SentMask comes first among the bases, so it
// exists before the bridge refers to it and outlives the controller that owns the bridge.
template <typename Control>
class Masked : public SentMask, public Control {
 public:
  Masked(int width, int height, int grid)
      : Control(std::make_unique<RecordingBridge>(*this), width, height, grid) {}

  std::vector<std::uint8_t> Cells() const {
    // Sized to the grid, so GetMask fills all of it.
    std::vector<std::uint8_t> cells(static_cast<std::size_t>(this->CellsAcross()) *
                                    this->CellsDown());
    this->GetMask(cells);
    return cells;
  }
};

TEST(BlockingMask, RectanglesCoverEveryCellThatTheyTouch) {
  struct {
    int x1, y1, x2, y2;
    int left, top, right, bottom;
  } const cases[] = {
      {0, 0, 5, 5, 0, 0, 2, 2},
      {4, 7, 4, 7, 1, 2, 2, 3},
      {-50, -50, 2, 2, 0, 0, 1, 1},
      {350, 285, INT_MAX, INT_MAX, 116, 95, 117, 95},
      {INT_MIN, INT_MIN, INT_MAX, INT_MAX, 0, 0, 117, 95},
  };
  // Corners 4 and 7 in cells of 3 start at cells 1 and 2 and, rounded up, end at 2 and 3. The
  // INT_MIN and INT_MAX corners must be limited to the imager without overflow.
  for (const auto& c : cases) {
    Masked<cBlockControlMask> mask(353, 288, 3);
    ASSERT_EQ(mask.CellsAcross(), 118);
    ASSERT_EQ(mask.CellsDown(), 96);
    mask.AddRectangle(c.x1, c.y1, c.x2, c.y2);
    const auto cells = mask.Cells();
    for (int y = 0; y < 96; ++y) {
      for (int x = 0; x < 118; ++x) {
        const bool inside = x >= c.left && x <= c.right && y >= c.top && y <= c.bottom;
        ASSERT_EQ(cells[y * 118 + x], inside) << c.x1 << ": " << x << ", " << y;
      }
    }
    mask.RemoveRectangle(c.x1, c.y1, c.x2, c.y2);
    EXPECT_THAT(mask.Cells(), testing::Each(0));
  }
}

TEST(BlockingMask, RectanglesOutsideAndBuffersOfTheWrongSizeDoNoHarm) {
  Masked<cBlockControlMask> mask(30, 30, 3);
  // The first rectangle ends one pixel before the imager, and the second starts at the first
  // column behind it.
  mask.AddRectangle(-9, -9, -1, -1);
  mask.AddRectangle(30, 0, 40, 5);
  mask.SetCell(10, 0, true);
  mask.SetCell(0, -1, true);
  EXPECT_THAT(mask.Cells(), testing::Each(0));

  // A value other than 0 means blocked and reads back as 1; the 900 surplus bytes are ignored.
  mask.SetMask(std::vector<std::uint8_t>(1000, 7));
  EXPECT_THAT(mask.Cells(), testing::Each(1));
  std::vector<std::uint8_t> few(3, 9), many(101, 9);
  mask.GetMask(few);
  mask.GetMask(many);
  EXPECT_THAT(few, testing::Each(1));
  // The grid has 100 cells, so byte 101 stays as it was.
  EXPECT_EQ(many.back(), 9);
}

TEST(BlockingMask, WordsThatDidNotChangeAreNotSentAgain) {
  Masked<cBlockControlMask> mask(353, 288, 3);  // 7 words a row
  mask.SetCell(0, 2, true);
  mask.SetCell(17, 2, true);
  mask.SetCell(117, 95, true);
  mask.Update();
  // Row 2 starts at word 2 * 7 = 14, with cell 0 in bit 17 and cell 17 in bit 0. Cell 117 is the
  // tenth in the word that starts at column 108, hence bit 8 of word 95 * 7 + 6 = 671.
  EXPECT_THAT(mask.words, ElementsAre(std::pair(14, 1 << 17 | 1), std::pair(671, 1 << 8)));
  mask.words.clear();
  mask.Update();
  EXPECT_THAT(mask.words, IsEmpty());
  mask.SetCell(17, 2, false);
  mask.Update();
  // The word goes out whole, with the cell that is still set.
  EXPECT_THAT(mask.words, ElementsAre(std::pair(14, 1 << 17)));
}

TEST(BlockingMask, BlobsBesideAMaskedCellAreDroppedUnlessItLiesOnTheBorder) {
  Masked<cBlockControlMask> mask(30, 30, 3);
  mask.SetCell(5, 5, true);
  mask.SetCell(0, 5, true);
  EXPECT_FALSE(mask.IsBlocked(15, 15));  // not before the update
  mask.Update();
  for (int y = 0; y < 10; ++y) {
    for (int x = 0; x < 10; ++x) {
      // Cell (5, 5) also blocks its eight neighbours, while (0, 5) on the border blocks only
      // itself.
      const bool near = x >= 4 && x <= 6 && y >= 4 && y <= 6;
      // Picks one pixel inside each cell, such as (16, 17) for cell (5, 5).
      EXPECT_EQ(mask.IsBlocked(x * 3 + 1, y * 3 + 2), near || (x == 0 && y == 5));
    }
  }
  EXPECT_FALSE(mask.IsBlocked(-1, 16));
  EXPECT_FALSE(mask.IsBlocked(30, 16));
  mask.Disable();
  EXPECT_FALSE(mask.IsBlocked(15, 15));
  mask.Enable();
  EXPECT_TRUE(mask.IsBlocked(15, 15));
  mask.Clear();
  EXPECT_FALSE(mask.IsBlocked(15, 15));
  // Update adds no letter here because this controller sends words only.
  EXPECT_EQ(mask.commands, "dec");
}

TEST(BlockingMask, RunsFillChunksOf717Values) {
  Masked<cBlockControlRLE> mask(832, 832, 1);
  mask.Update();
  EXPECT_EQ(mask.commands, "c");
  EXPECT_THAT(mask.chunks, IsEmpty());

  // Each row gives one run of three values. 239 runs fill the first chunk with 717 values, and the
  // last run is left for the second.
  for (int row = 0; row < 240; ++row) mask.AddRectangle(830, row, 831, row);
  mask.Update();
  ASSERT_EQ(mask.chunks.size(), 2u);
  EXPECT_EQ(mask.chunks[0].data.size(), 717u * 2);
  EXPECT_FALSE(mask.chunks[0].last);
  EXPECT_EQ(mask.chunks[1].index, 1);
  EXPECT_TRUE(mask.chunks[1].last);
  // Row 239 with the row mark, columns 830 and 831.
  EXPECT_THAT(mask.chunks[1].data, ElementsAre(0xEF, 0x80, 0x3E, 0x03, 0x3F, 0x03));
  mask.Update();
  // An unchanged mask is sent in full again, which adds two more chunks.
  EXPECT_EQ(mask.chunks.size(), 4u);
}

TEST(BlockingMask, BurstEntriesHoldRowAndColumnsMostSignificantByteFirst) {
  Masked<cBlockControlUSBBurst> mask(1280, 1024, 1);
  mask.AddRectangle(4, 2, 9, 2);
  mask.Update();
  ASSERT_EQ(mask.chunks.size(), 1u);
  EXPECT_TRUE(mask.chunks[0].last);
  // 2 << 22 | 4 << 11 | 9 is 0x00802009.
  EXPECT_THAT(mask.chunks[0].data, ElementsAre(0x00, 0x80, 0x20, 0x09));

  mask.AddRectangle(0, 3, 0, 128);  // 127 runs in all: a full chunk, and an empty one to end it
  mask.chunks.clear();
  mask.Update();
  ASSERT_EQ(mask.chunks.size(), 2u);
  EXPECT_EQ(mask.chunks[0].data.size(), 508u);
  EXPECT_THAT(mask.chunks[1].data, IsEmpty());
  EXPECT_TRUE(mask.chunks[1].last);
  // One clear command for each Update, sent even when runs follow.
  EXPECT_EQ(mask.commands, "cc");
}

}  // namespace
