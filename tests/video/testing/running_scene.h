#pragma once

#include <sys/eventfd.h>
#include <unistd.h>

#include <cstdlib>
#include <nlohmann/json.hpp>
#include <thread>

#include "tools/simulated-cameras/simulation.h"

// A scene before simulated cameras that run in this process. The simulated video cameras film it.
class RunningScene {
 public:
  explicit RunningScene(const simulated_cameras::Scene& scene)
      : simulation_(scene, simulated_cameras::kUsualBroadcastAddress, [](const nlohmann::json&) {}),
        player_([this] { simulation_.Run(-1, stop_); }) {
    setenv("SIMULATED_VIDEO_SCENE", "kinetra-simulated-cameras-127.13.0.255", 1);
  }
  ~RunningScene() {
    eventfd_write(stop_, 1);
    player_.join();
    close(stop_);
  }

 private:
  const int stop_ = eventfd(0, EFD_CLOEXEC);
  simulated_cameras::Simulation simulation_;
  std::thread player_;
};
