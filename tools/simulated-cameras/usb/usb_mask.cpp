#include "tools/simulated-cameras/usb/usb_mask.h"

#include <cmath>

namespace simulated_cameras {

UsbMask::UsbMask(int width, int height, int cell_size)
    : cell_size_(cell_size),
      columns_((width + cell_size - 1) / cell_size),
      rows_((height + cell_size - 1) / cell_size) {
  Clear();
}

void UsbMask::Clear() { cells_.assign(static_cast<std::size_t>(columns_) * rows_, false); }

void UsbMask::SetWord(int index, std::uint32_t word) {
  constexpr int kCells = 18;
  const int words_in_row = (columns_ + kCells - 1) / kCells;
  for (int i = 0; i < kCells; ++i) {
    Set(index % words_in_row * kCells + i, index / words_in_row, word >> (kCells - 1 - i) & 1);
  }
}

void UsbMask::Block(PixelRun cells) {
  for (int column = cells.first; column <= cells.last; ++column) Set(column, cells.row, true);
}

bool UsbMask::Hides(const Sighting& sighting) const {
  const long column = std::lround(sighting.centre.x) / cell_size_;
  const long row = std::lround(sighting.centre.y) / cell_size_;
  return enabled_ && cells_[row * columns_ + column];
}

void UsbMask::Set(int column, int row, bool blocked) {
  if (column < columns_ && row < rows_) cells_[row * columns_ + column] = blocked;
}

}  // namespace simulated_cameras
