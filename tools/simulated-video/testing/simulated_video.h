// Gives this process the simulated video devices. Link `simulated-video-setup`, and make one of
// these before GStreamer is first used.
#pragma once

#include <cstdint>
#include <cstdlib>
#include <filesystem>
#include <fstream>
#include <string>

class SimulatedVideo {
 public:
  SimulatedVideo() {
    std::string pattern = std::filesystem::temp_directory_path() / "simulated-video-XXXXXX";
    folder_ = mkdtemp(pattern.data());
    setenv("GST_PLUGIN_PATH", SIMULATED_VIDEO_FOLDER, 1);
    setenv("GST_REGISTRY", SIMULATED_VIDEO_FOLDER "-registry.bin", 1);
    setenv("SIMULATED_VIDEO_TROUBLE", folder_.c_str(), 1);
    // The developer's loudspeaker stays silent.
    setenv("PULSE_SERVER", ("unix:" + Path("no-server")).c_str(), 1);
  }
  ~SimulatedVideo() { std::filesystem::remove_all(folder_); }
  SimulatedVideo(const SimulatedVideo&) = delete;
  SimulatedVideo& operator=(const SimulatedVideo&) = delete;

  // In a scratch folder that goes with this object.
  std::string Path(const std::string& name) const { return folder_ / name; }
  // "HD Webcam.busy", "HD Webcam.unplugged", "HD Webcam.lossy" with "30".
  void Cause(const std::string& trouble, const std::string& amount = "") const {
    std::ofstream(Path(trouble)) << amount;
  }
  void Mend(const std::string& trouble) const { std::filesystem::remove(Path(trouble)); }

 private:
  std::filesystem::path folder_;
};

// The number that the bars in a row of a picture's upper half spell.
inline int ReadBars(const uint8_t* row, int width, int bytes_per_pixel) {
  int number = 0;
  for (int bar = 0; bar < 16; ++bar) {
    number = 2 * number + (row[(2 * bar + 1) * width / 32 * bytes_per_pixel] > 127);
  }
  return number;
}
