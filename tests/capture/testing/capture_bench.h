#pragma once

#include <algorithm>
#include <mutex>
#include <optional>
#include <string>
#include <vector>

#include "camera-library/core/modules/frame_group.h"
#include "tests/usb/testing/usb_bench.h"
#include "tools/common/watched_document.h"
#include "workstation/base/app_mode.h"
#include "workstation/base/testing/test_folder.h"
#include "workstation/cameras/camera_selection.h"
#include "workstation/cameras/capture_control.h"
#include "workstation/doors/host.h"

// A document whose frame groups are watched, and a host that expects no message.
class CaptureBench : public UsbBench, public Host {
 protected:
  CaptureBench() {
    setenv("XDG_CACHE_HOME", home_.path().c_str(), 1);
    setenv("HOME", home_.path().c_str(), 1);
    SetHost(this);
    document_.emplace([this](const Vistrel::FrameGroup& group) { Note(group); });
    document_->SetPathName(home_ / "project.mcp");
  }
  ~CaptureBench() override {
    CloseDocument();
    SetHost(nullptr);
    CurrentAppMode = AppMode::kCapture;
  }

  void CloseDocument() {
    StartStopAllCameras(false);
    document_.reset();
  }

  // When all of the scene's cameras have come up.
  void ConnectSceneCameras() {
    for (const sim::SceneCamera& camera : scene_.cameras) {
      ASSERT_TRUE(Eventually([&] { return IsListed(camera.serial); }));
    }
    ConnectCameras();
    ASSERT_EQ(DocGetCameraCount(), std::ssize(scene_.cameras));
  }

  // Waits for so many more groups that have all cameras and were grouped by frame ID. Their times.
  std::vector<double> NextGroups(size_t count) {
    std::unique_lock lock(times_mutex_);
    times_.clear();
    lock.unlock();
    EXPECT_TRUE(Eventually([&] {
      std::lock_guard guard(times_mutex_);
      return times_.size() >= count;
    }));
    lock.lock();
    return times_;
  }

  // The seconds between neighbouring groups, of which a busy machine may lose many.
  double ShortestInterval() {
    const std::vector<double> times = NextGroups(20);
    double shortest = 1;
    for (size_t i = 1; i < times.size(); ++i)
      shortest = std::min(shortest, times[i] - times[i - 1]);
    return shortest;
  }

  void ShowMessage(const std::string& text) override { ADD_FAILURE() << text; }
  std::optional<std::string> ChooseVideoCodec(const std::vector<std::string>&,
                                              std::string_view) override {
    return {};
  }

  TestFolder home_;
  std::optional<WatchedDocument> document_;

 private:
  void Note(const Vistrel::FrameGroup& group) {
    if (group.Mode() != Vistrel::FrameGroup::kHardware || group.Count() < DocGetCameraCount())
      return;
    std::lock_guard guard(times_mutex_);
    times_.push_back(group.TimeStamp());
  }

  std::mutex times_mutex_;
  std::vector<double> times_;
};
