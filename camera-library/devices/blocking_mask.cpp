/*
 * Keeps masks of grid cells and translates them into camera commands. Edits change only the
 * pending mask; each Update copies it under the mutex, makes it the sent and effective one, and
 * then talks to the bridge without holding the lock. One controller compares the new mask with the
 * one sent before and sends the words that differ. The other two walk through the runs of set
 * cells and send all of them in numbered chunks, the final one marked as last.
 */
#include "camera-library/devices/blocking_mask.h"

#include <algorithm>
#include <utility>

#include "camera-library/devices/camera.h"
#include "camera-library/devices/camera_command.h"

using Vistrel::cCommand_ClearBlockingMask;
using Vistrel::cCommand_DisableBlockingMask;
using Vistrel::cCommand_EnableBlockingMask;
using Vistrel::cCommand_SendBlockingUpdateChunk;
using Vistrel::cCommand_SetBlockingMaskChunk;

namespace {

// 353 pixels in cells of 3 make 355 / 3 = 118 cells. The sum must fit an int, so callers limit
// large values first.
int DivideRoundedUp(int value, int divisor) { return (value + divisor - 1) / divisor; }

}  // namespace

void cVistrelBridge::SetBlockingMaskChunk(int index, int word) {
  camera_.SendCommand(std::make_shared<cCommand_SetBlockingMaskChunk>(index, word));
}

void cVistrelBridge::ClearBlockingMask() {
  camera_.SendCommand(std::make_shared<cCommand_ClearBlockingMask>());
}

void cVistrelBridge::EnableBlockingMask() {
  camera_.SendCommand(std::make_shared<cCommand_EnableBlockingMask>());
}

void cVistrelBridge::DisableBlockingMask() {
  camera_.SendCommand(std::make_shared<cCommand_DisableBlockingMask>());
}

// The command gets its own copy of the bytes, because the controllers clear and refill their
// buffer right after this call.
void cVistrelBridge::SendBlockingUpdateChunk(int index, Bytes data, bool last) {
  camera_.SendCommand(std::make_shared<cCommand_SendBlockingUpdateChunk>(
      index, std::vector<std::uint8_t>(data.begin(), data.end()), last));
}

// ---- The masks ----

cBlockControlBase::cBlockControlBase(std::unique_ptr<cCameraBridge> bridge, int width, int height,
                                     int grid)
    : bridge_(std::move(bridge)),
      grid_(std::max(grid, 1)),
      cells_across_(std::clamp(DivideRoundedUp(width, grid_), 0, kMaxCells)),
      cells_down_(std::clamp(DivideRoundedUp(height, grid_), 0, kMaxCells)),
      bytes_per_row_(DivideRoundedUp(cells_across_, 8)) {
  // The members are initialised in the order of their declaration, so grid_ is at least 1 before
  // anything is divided by it. 118 by 96 cells take 15 bytes a row and 1440 in all, and the three
  // masks start equal and empty.
  sent_.resize(static_cast<std::size_t>(cells_down_) * bytes_per_row_);
  pending_ = effective_ = sent_;
}

// The lowest bit is the leftmost cell: column 10 is bit 2 of byte 1. Run and word building read
// past the right edge and rely on getting false there.
bool cBlockControlBase::Cell(const Mask& mask, int x, int y) const {
  if (x < 0 || y < 0 || x >= cells_across_ || y >= cells_down_) return false;
  return mask[y * bytes_per_row_ + x / 8] >> (x % 8) & 1;
}

// Takes no lock, so callers hold the mutex or pass a mask of their own.
void cBlockControlBase::PutCell(Mask& mask, int x, int y, bool on) const {
  if (x < 0 || y < 0 || x >= cells_across_ || y >= cells_down_) return;
  std::uint8_t& byte = mask[y * bytes_per_row_ + x / 8];
  const int bit = 1 << (x % 8);
  byte = static_cast<std::uint8_t>(on ? byte | bit : byte & ~bit);
}

void cBlockControlBase::SetCell(int x, int y, bool on) {
  std::lock_guard guard(mutex_);
  PutCell(pending_, x, y, on);
}

void cBlockControlBase::Enable() {
  std::lock_guard guard(mutex_);
  enabled_ = true;
}

void cBlockControlBase::Disable() {
  std::lock_guard guard(mutex_);
  enabled_ = false;
}

// ---- Editing ----

void cBlockControlGrid::AddRectangle(int x1, int y1, int x2, int y2) {
  SetRectangle(x1, y1, x2, y2, true);
}

void cBlockControlGrid::RemoveRectangle(int x1, int y1, int x2, int y2) {
  SetRectangle(x1, y1, x2, y2, false);
}

void cBlockControlGrid::SetRectangle(int x1, int y1, int x2, int y2, bool on) {
  const int width = CellsAcross() * Grid(), height = CellsDown() * Grid();
  // Without this check, a rectangle wholly left of or above the imager would be rounded onto cell
  // 0.
  if (x2 < 0 || y2 < 0 || x1 >= width || y1 >= height) return;
  const int left = std::max(x1, 0) / Grid(), top = std::max(y1, 0) / Grid();
  // The far corner is rounded up and then included: with cells of 3 pixels, x from 4 to 4 sets
  // columns 1 and 2. Limiting x2 first keeps INT_MAX from overflowing, and PutCell ignores the one
  // column or row that may lie beyond the grid.
  const int right = DivideRoundedUp(std::min(x2, width), Grid());
  const int bottom = DivideRoundedUp(std::min(y2, height), Grid());
  std::lock_guard guard(mutex_);
  for (int y = top; y <= bottom; ++y) {
    for (int x = left; x <= right; ++x) PutCell(pending_, x, y, on);
  }
}

void cBlockControlGrid::Clear() {
  bridge_->ClearBlockingMask();
  std::lock_guard guard(mutex_);
  // Emptying the sent mask too makes the next word-wise Update compare against a device without
  // blocked cells.
  for (Mask* mask : {&sent_, &pending_, &effective_}) std::fill(mask->begin(), mask->end(), 0);
}

void cBlockControlGrid::Enable() {
  // The base class locks and unlocks the mutex itself, so the command goes out without the lock.
  cBlockControlBase::Enable();
  bridge_->EnableBlockingMask();
}

void cBlockControlGrid::Disable() {
  cBlockControlBase::Disable();
  bridge_->DisableBlockingMask();
}

void cBlockControlGrid::GetMask(std::span<std::uint8_t> cells) const {
  const std::size_t count =
      std::min(cells.size(), static_cast<std::size_t>(CellsAcross()) * CellsDown());
  std::lock_guard guard(mutex_);
  // Reads the pending mask, so edits show before Update. A grid without columns gives a count of
  // 0, and the division by CellsAcross is not reached.
  for (std::size_t i = 0; i < count; ++i) {
    cells[i] =
        Cell(pending_, static_cast<int>(i) % CellsAcross(), static_cast<int>(i) / CellsAcross());
  }
}

void cBlockControlGrid::SetMask(Bytes cells) {
  const std::size_t count =
      std::min(cells.size(), static_cast<std::size_t>(CellsAcross()) * CellsDown());
  std::lock_guard guard(mutex_);
  // Cells beyond a short buffer keep their state.
  for (std::size_t i = 0; i < count; ++i) {
    PutCell(pending_, static_cast<int>(i) % CellsAcross(), static_cast<int>(i) / CellsAcross(),
            cells[i] != 0);
  }
}

// ---- Sending ----

cBlockControlBase::Mask cBlockControlGrid::TakePending() {
  std::lock_guard guard(mutex_);
  sent_ = pending_;
  effective_ = sent_;
  // Returns a copy, so the caller can send it without the lock.
  return sent_;
}

template <typename Visit>
void cBlockControlGrid::ForEachRun(const Mask& mask, Visit&& visit) const {
  for (int y = 0; y < CellsDown(); ++y) {
    for (int x = 0; x < CellsAcross(); ++x) {
      if (!Cell(mask, x, y)) continue;
      const int first = x;
      while (Cell(mask, x + 1, y)) ++x;
      visit(y, first, x);
    }
  }
}

bool cBlockControlMask::IsBlocked(int x, int y) const {
  // Must come before the division, which rounds toward zero and would put pixel -1 into cell 0.
  if (x < 0 || y < 0) return false;
  std::lock_guard guard(mutex_);
  return enabled_ && Cell(effective_, x / Grid(), y / Grid());
}

// The device reports a blob by its centre, which may lie just outside the cells that the blob
// fills.
cBlockControlBase::Mask cBlockControlMask::WithNeighbours(const Mask& mask) const {
  // Reads one mask and writes another, so that added neighbours don't spread further. Set cells on
  // the border stay in the copy but are not widened.
  Mask result = mask;
  for (int y = 1; y < CellsDown() - 1; ++y) {
    for (int x = 1; x < CellsAcross() - 1; ++x) {
      if (!Cell(mask, x, y)) continue;
      for (int i = 0; i < 9; ++i) PutCell(result, x - 1 + i % 3, y - 1 + i / 3, true);
    }
  }
  return result;
}

void cBlockControlMask::Update() {
  constexpr int kCellsPerWord = 18;
  Mask before, now;
  {
    std::lock_guard guard(mutex_);
    before = sent_;
    now = pending_;
  }
  // Computed between the two locks, so IsBlocked can go on with the old mask meanwhile.
  Mask blocked = WithNeighbours(now);
  {
    std::lock_guard guard(mutex_);
    sent_ = now;
    effective_ = std::move(blocked);
  }

  const auto word_at = [this](const Mask& mask, int column, int row) {
    int word = 0;
    // The leftmost cell ends up in bit 17, and columns past the edge add zeros.
    for (int i = 0; i < kCellsPerWord; ++i) word = word << 1 | Cell(mask, column + i, row);
    return word;
  };
  int index = 0;
  for (int row = 0; row < CellsDown(); ++row) {
    // The index counts unchanged words too, since it tells the device the position: 118 columns
    // take 7 words, so row 2 starts at 14.
    for (int column = 0; column < CellsAcross(); column += kCellsPerWord, ++index) {
      const int word = word_at(now, column, row);
      if (word != word_at(before, column, row)) bridge_->SetBlockingMaskChunk(index, word);
    }
  }
}

void cBlockControlRLE::Update() {
  constexpr std::size_t kFullChunk = 716;  // values
  constexpr int kRowMark = 0x8000;
  std::vector<std::uint16_t> values;
  int chunk = 0;
  const auto send = [&](bool last) {
    const auto* bytes = reinterpret_cast<const std::uint8_t*>(values.data());
    bridge_->SendBlockingUpdateChunk(chunk++, Bytes(bytes, values.size() * sizeof(values[0])),
                                     last);
    values.clear();
  };
  ForEachRun(TakePending(), [&](int row, int first, int last) {
    for (const int value : {row | kRowMark, first, last}) {
      values.push_back(static_cast<std::uint16_t>(value));
    }
    // Tested only after a whole run of three values, so a chunk closes at 717 values and no run is
    // split.
    if (values.size() >= kFullChunk) send(false);
  });
  // If the last run just filled a chunk, an empty one still follows to carry the end mark. A mask
  // without runs is sent as a clear command instead.
  if (chunk > 0 || !values.empty()) {
    send(true);
  } else {
    bridge_->ClearBlockingMask();
  }
}

void cBlockControlUSBBurst::Update() {
  constexpr std::size_t kFullChunk = 127 * 4;  // bytes
  // Goes to the bridge directly, which leaves the local masks alone. It also covers an empty mask,
  // for which no chunk follows.
  bridge_->ClearBlockingMask();
  std::vector<std::uint8_t> entries;
  int chunk = 0;
  const auto send = [&](bool last) {
    bridge_->SendBlockingUpdateChunk(chunk++, entries, last);
    entries.clear();
  };
  ForEachRun(TakePending(), [&](int row, int first, int last) {
    // Row 2 with columns 4 to 9 becomes 0x00802009, sent with the high byte first. Each column has
    // 11 bits, enough for the 2048 cells that a row can have.
    const std::uint32_t entry = static_cast<std::uint32_t>(row) << 22 |
                                static_cast<std::uint32_t>(first) << 11 |
                                static_cast<std::uint32_t>(last);
    for (const int shift : {24, 16, 8, 0}) {
      entries.push_back(static_cast<std::uint8_t>(entry >> shift));
    }
    if (entries.size() >= kFullChunk) send(false);
  });
  if (chunk > 0 || !entries.empty()) send(true);
}
