#pragma once

#include <algorithm>
#include <cstdint>
#include <memory>
#include <string>
#include <utility>
#include <vector>

#include "workstation/data/scene/camera_base.h"

// A list of cameras. It has no lock of its own.
class CCameraArray {
 public:
  using Camera = std::shared_ptr<CCameraBase>;

  // The index of the new entry.
  int Add(Camera camera) {
    calibrated_ |= camera->calibrated;
    cameras_.push_back(std::move(camera));
    return GetCount() - 1;
  }
  void RemoveAt(int index) { cameras_.erase(cameras_.begin() + index); }
  void RemoveAll() {
    cameras_.clear();
    calibrated_ = false;
  }

  int GetCount() const { return static_cast<int>(cameras_.size()); }
  // Null outside the list.
  Camera GetAt(int index) const {
    return index >= 0 && index < GetCount() ? cameras_[index] : nullptr;
  }
  // The first one with this id, or null.
  Camera Find(int32_t id) const {
    const auto found = std::ranges::find(cameras_, id, [](const Camera& c) { return c->GetId(); });
    return found != cameras_.end() ? *found : nullptr;
  }
  const std::vector<Camera>& GetAll() const { return cameras_; }

  // Whether one of the cameras had a calibration when it was added, or what was set since.
  bool IsCalibrated() const { return calibrated_; }
  void SetCalibrated(bool value) { calibrated_ = value; }

  // Where the list was read from; the first is its calibration file.
  std::vector<std::string> file_paths;

 private:
  std::vector<Camera> cameras_;
  bool calibrated_ = false;
};
