#pragma once

#include <cstdint>
#include <memory>
#include <mutex>
#include <span>
#include <vector>

#include "camera-library/core/toolkit/bytes.h"

namespace Vistrel {
class Camera;
}

// How a blocking controller reaches its device.
class cCameraBridge {
 public:
  virtual ~cCameraBridge() = default;
  virtual void SetBlockingMaskChunk(int /*index*/, int /*word*/) {}
  virtual void ClearBlockingMask() {}
  virtual void EnableBlockingMask() {}
  virtual void DisableBlockingMask() {}
  virtual void SendBlockingUpdateChunk(int /*index*/, Bytes /*data*/, bool /*last*/) {}
};

// Queues each operation as a command of the camera.
class cVistrelBridge : public cCameraBridge {
 public:
  explicit cVistrelBridge(Vistrel::Camera& camera) : camera_(camera) {}
  void SetBlockingMaskChunk(int index, int word) override;
  void ClearBlockingMask() override;
  void EnableBlockingMask() override;
  void DisableBlockingMask() override;
  void SendBlockingUpdateChunk(int index, Bytes data, bool last) override;

 private:
  Vistrel::Camera& camera_;
};

// A mask over the imager, one bit for each cell of a grid, which hides reflections and lamps from
// the camera. Edits go to a pending copy; Update sends it to the device in the form that the device
// understands.
//
// Edits and Update run on the user's thread, IsBlocked on the packet thread.
class cBlockControlBase {
 public:
  // Size of the imager and of a cell in pixels.
  cBlockControlBase(std::unique_ptr<cCameraBridge> bridge, int width, int height, int grid);
  virtual ~cBlockControlBase() = default;

  // Pixels, both corners included.
  virtual void AddRectangle(int /*x1*/, int /*y1*/, int /*x2*/, int /*y2*/) {}
  virtual void RemoveRectangle(int /*x1*/, int /*y1*/, int /*x2*/, int /*y2*/) {}
  // Cells; those outside the grid are ignored.
  virtual void SetCell(int x, int y, bool on);
  virtual bool IsBlocked(int /*x*/, int /*y*/) const { return false; }
  virtual void Update() {}
  virtual void Clear() {}
  virtual void Enable();
  virtual void Disable();
  // One byte a cell, row after row; as many as fit.
  virtual void GetMask(std::span<std::uint8_t> /*cells*/) const {}
  virtual void SetMask(Bytes /*cells*/) {}

  int CellsAcross() const { return cells_across_; }
  int CellsDown() const { return cells_down_; }
  int Grid() const { return grid_; }

 protected:
  using Mask = std::vector<std::uint8_t>;  // a bit for each cell, rows padded to whole bytes

  // Cells; a mask larger than this can't be told to any device.
  static constexpr int kMaxCells = 2048;

  bool Cell(const Mask& mask, int x, int y) const;  // false outside the grid
  void PutCell(Mask& mask, int x, int y, bool on) const;

  mutable std::mutex mutex_;  // guards the masks and the flag
  Mask sent_;                 // as the device has it
  Mask pending_;              // as the user edits it
  Mask effective_;            // as blobs are tested against it
  bool enabled_ = true;
  std::unique_ptr<cCameraBridge> bridge_;

 private:
  int grid_;
  int cells_across_;
  int cells_down_;
  int bytes_per_row_;
};

// What the three controllers have in common; they differ in how Update sends the mask.
class cBlockControlGrid : public cBlockControlBase {
 public:
  using cBlockControlBase::cBlockControlBase;
  void AddRectangle(int x1, int y1, int x2, int y2) override;
  void RemoveRectangle(int x1, int y1, int x2, int y2) override;
  void Clear() override;
  void Enable() override;
  void Disable() override;
  void GetMask(std::span<std::uint8_t> cells) const override;
  void SetMask(Bytes cells) override;

 protected:
  // Makes the edited mask the one that counts, and returns it for sending.
  Mask TakePending();
  // Every run of set cells: row, first column, last column.
  template <typename Visit>
  void ForEachRun(const Mask& mask, Visit&& visit) const;

 private:
  void SetRectangle(int x1, int y1, int x2, int y2, bool on);
};

// Sends words of 18 cells that have changed, and also drops blobs by itself: those in a masked cell
// or beside one.
class cBlockControlMask : public cBlockControlGrid {
 public:
  using cBlockControlGrid::cBlockControlGrid;
  bool IsBlocked(int x, int y) const override;
  void Update() override;

 private:
  Mask WithNeighbours(const Mask& mask) const;
};

// Sends the whole mask as runs.
class cBlockControlRLE : public cBlockControlGrid {
 public:
  using cBlockControlGrid::cBlockControlGrid;
  void Update() override;
};

// Sends the whole mask as runs packed into 32 bits.
class cBlockControlUSBBurst : public cBlockControlGrid {
 public:
  using cBlockControlGrid::cBlockControlGrid;
  void Update() override;
};
