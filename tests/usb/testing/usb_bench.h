#pragma once

#include <gtest/gtest.h>

#include <filesystem>
#include <functional>
#include <memory>
#include <mutex>
#include <nlohmann/json.hpp>
#include <optional>
#include <string>
#include <vector>

#include "camera-library/core/modules/camera_module.h"
#include "camera-library/core/modules/jpeg_decompressor.h"
#include "camera-library/core/modules/module_sync.h"
#include "camera-library/devices/camera.h"
#include "camera-library/devices/camera_list.h"
#include "camera-library/devices/camera_manager.h"
#include "camera-library/devices/testing/eventually.h"
#include "tools/simulated-cameras/usb/usb_server.h"

namespace sim = simulated_cameras;

// A camera of this revision without distortion, which looks along z from near the origin.
sim::SceneCamera BenchCamera(std::uint32_t serial, int revision, int imager = 0);
// Still markers whose spots are 8 pixels across, in all quarters of the first camera's image.
sim::Scene SceneOfSpots(std::vector<sim::SceneCamera> cameras);
// One of those that come with the simulator.
sim::Scene ShippedScene(const std::string& name);
std::vector<sim::Sighting> TrueSpots(const sim::Scene& scene, const sim::SceneCamera& camera,
                                     std::uint32_t frame = 0);

void WriteFile(const std::filesystem::path& path, Bytes content);
sim::Bytes ReadFile(const std::filesystem::path& path);
sim::Bytes RandomBytes(std::size_t count);
// What the JPEG library's own programs make of a picture with this table.
sim::Bytes ThroughJpegPrograms(const sim::SpotImage& picture, const Vistrel::QuantTable& table);

// What a frame showed.
struct SeenFrame {
  int id;
  eVideoMode type;
  bool invalid;
  std::vector<sim::ImagePoint> centroids;
  std::vector<sim::ImagePoint> segment_starts;
  sim::Bytes pixels;
};

// There are as many centroids as spots, and one within so many pixels of each.
testing::AssertionResult ShowsSpots(const SeenFrame& frame, const std::vector<sim::Sighting>& spots,
                                    double tolerance);

// An initialised device of the camera manager, held and watched while this lives.
class HeldCamera : private Vistrel::cCameraModule {
 public:
  // Waits for the device; throws when it doesn't come up.
  explicit HeldCamera(std::uint32_t serial);
  ~HeldCamera() override;

  Vistrel::Camera* operator->() const { return camera_; }
  Vistrel::Camera& operator*() const { return *camera_; }

  // Shows the frames from now on to `enough`, on the camera's thread, until it says true. False
  // when it never does. While nobody watches, frames are dropped.
  bool Watch(std::function<bool(const SeenFrame&)> enough);
  // The first frame of that type; throws when none comes.
  SeenFrame Next(eVideoMode type);
  // Waits for so many frames in a row whose IDs are `step` apart; none when they don't come.
  std::vector<SeenFrame> Unbroken(std::size_t count, int step = 1);

  // Stops watching, so that another module gets the frames.
  void LeaveFramesToOthers() { camera_->RemoveModule(this); }

 private:
  bool PostFrame(Vistrel::FrameCamera* camera, Vistrel::Frame* frame) override;

  Vistrel::Camera* camera_ = nullptr;
  std::mutex mutex_;
  std::function<bool(const SeenFrame&)> enough_;
};

// Running cameras with a synchroniser.
class GroupedCameras {
 public:
  GroupedCameras(const sim::Scene& scene, int rate);
  ~GroupedCameras();

  HeldCamera& operator[](std::size_t index) { return *cameras_[index]; }

  // Waits for so many complete groups in a row, grouped by frame ID, and expects each to show the
  // scene of that ID. Returns their times; none when they don't come.
  std::vector<double> ExpectTrueGroups(std::size_t count, double tolerance);

 private:
  const sim::Scene& scene_;
  std::vector<std::unique_ptr<HeldCamera>> cameras_;
  Vistrel::cModuleSync synchroniser_;
};

// A test with a camera manager of its own that looks for USB devices only, in an empty working
// folder. It fails when the library has sent a device something that makes no sense.
class UsbBench : public testing::Test {
 protected:
  UsbBench();
  ~UsbBench() override;

  // Plugs the scene's devices in, after these orders, and starts the library.
  void Play(sim::Scene scene, const std::vector<std::string>& orders = {});
  void Order(const std::string& verb, std::uint32_t serial, const std::string& arguments = "");

  sim::Reporter Reporter();
  std::vector<nlohmann::json> Events(const std::string& kind, std::uint32_t serial);
  // The IDs of the frames that cameras have sent, in order. Some are missing when this machine has
  // held the simulator up.
  std::vector<int> SentFrames();
  // What was last written; -1 when nothing was.
  int Register(std::uint32_t serial, int address);
  static bool IsListed(std::uint32_t serial);

  sim::Scene scene_;
  std::optional<sim::UsbServer> devices_;

 private:
  std::filesystem::path former_folder_;
  std::filesystem::path folder_;
  std::mutex events_mutex_;  // for the next two
  std::vector<nlohmann::json> events_;
  std::vector<int> sent_frames_;
};
