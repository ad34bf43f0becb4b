#pragma once

#include <algorithm>
#include <atomic>
#include <chrono>
#include <functional>
#include <memory>
#include <mutex>
#include <optional>
#include <string>
#include <thread>
#include <tuple>
#include <utility>
#include <vector>

#include "workstation/base/app_mode.h"
#include "workstation/cameras/testing/capture_for_tests.h"
#include "workstation/data/testing/cameras_for_tests.h"
#include "workstation/document/mocap_doc.h"

// A document with devices that have no network, and a host that keeps what it is told.
class DocumentTest : public testing::Test, public Host {
 protected:
  using Points = std::vector<MarkerDevice::Point>;

  DocumentTest() {
    setenv("XDG_CACHE_HOME", folder_.path().c_str(), 1);
    setenv("HOME", folder_.path().c_str(), 1);                  // takes that nobody saved go there
    cVistrelStartupSettings::X().EnableEthernetDevices(false);  // no search on the real network
    cVistrelStartupSettings::X().EnableUSBDevices(false);
    SetHost(this);
    document_.emplace();
    document_->SetPathName(folder_ / "project.mcp");
  }
  ~DocumentTest() override {
    document_.reset();
    SetHost(nullptr);
    CurrentAppMode = AppMode::kCapture;
    Vistrel::CameraManager::DestroyInstance();
    unsetenv("XDG_CACHE_HOME");
  }

  // Connects a device and makes it an active camera.
  CLumoraCam& AddDevice(int serial) {
    devices_.push_back(std::make_unique<MarkerDevice>(serial));
    DocActivateCamera(serial);
    return dynamic_cast<CLumoraCam&>(*DocFindCamera(serial, true));
  }

  // What every device sees in the next frame, by its position.
  void Send(const std::function<Points(size_t device)>& scene) {
    ++frame_id_;
    for (size_t i = 0; i < devices_.size(); ++i) devices_[i]->Deliver(frame_id_, scene(i));
  }

  // Returns when the document has the frame. It is sent again when it got lost: a synchroniser
  // whose clock has just started again may take the first frames for late ones.
  void Deliver(const std::function<Points(size_t device)>& scene) {
    const auto before = DocGet2DCurrentFrame();
    for (int attempt = 0; attempt < 10; ++attempt) {
      Send(scene);
      const auto limit = std::chrono::steady_clock::now() + std::chrono::seconds(2);
      while (std::chrono::steady_clock::now() < limit) {
        const auto current = DocGet2DCurrentFrame();
        if (current != nullptr && current != before) return;
        std::this_thread::sleep_for(std::chrono::microseconds(200));
      }
    }
    FAIL() << "the document doesn't get the frame";
  }

  // The host.
  void ShowMessage(const std::string& text) override { shown_.push_back(text); }
  Answer AskYesNoCancel(const std::string& question) override {
    shown_.push_back(question);
    return Answer::kCancel;
  }
  std::optional<std::string> ChooseVideoCodec(const std::vector<std::string>&,
                                              std::string_view) override {
    return {};
  }
  void PostMessage(HostMessage message, int first, int second) override {
    std::lock_guard guard(posted_lock_);
    posted_.emplace_back(message, first, second);
  }
  int CountPosted(HostMessage message, int first, int second) {
    std::lock_guard guard(posted_lock_);
    return static_cast<int>(std::ranges::count(posted_, std::tuple(message, first, second)));
  }
  void AddRecentFile(const std::string& path) override { recent_files_.push_back(path); }

  TestFolder folder_;
  std::optional<CMoCapDoc> document_;
  std::vector<std::unique_ptr<MarkerDevice>> devices_;
  int32_t frame_id_ = 0;

  std::vector<std::string> shown_;
  std::vector<std::string> recent_files_;

 private:
  std::mutex posted_lock_;
  std::vector<std::tuple<HostMessage, int, int>> posted_;  // under the lock
};

// Four calibrated cameras around a room with one marker.
class StudioTest : public DocumentTest {
 protected:
  static constexpr int kCameras = 4;

  StudioTest() {
    const CVector3 places[kCameras] = {{4, 2, 0}, {0, 2, 4}, {-4, 2, 0}, {0, 2, -4}};
    for (const CVector3& place : places) {
      views_.emplace_back(place, CVector3{0, 1, 0}, SyntheticCamera::Optics());
    }
    for (int serial = 1; serial <= kCameras; ++serial) AddDevice(serial);
    UseCameras();
  }

  // Also after the document has been emptied.
  void UseCameras() {
    for (int serial = 1; serial <= kCameras; ++serial) {
      DocActivateCamera(serial);
      DocFindCamera(serial, true)->ApplyCalibResult(views_[serial - 1].Result());
    }
    DocRebuildActiveCameras();
    StartStopAllCameras(true);
  }
  // What the devices see of a marker.
  std::function<Points(size_t device)> Show(const CVector3& marker) {
    return [this, marker](size_t device) -> Points {
      const Pixel pixel = views_[device].Project(marker);
      return {{static_cast<float>(pixel.x), static_cast<float>(pixel.y)}};
    };
  }

 private:
  std::vector<SyntheticCamera> views_;
};
