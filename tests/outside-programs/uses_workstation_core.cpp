// Calibrates six cameras that have seen a waved marker, keeps them in rig.cal, then streams their
// error, in pixels, as the position of a marker until the standard input ends.
#include <poll.h>
#include <unistd.h>

#include <cmath>
#include <cstdlib>
#include <memory>
#include <vector>

#include "workstation/calibration-engine/calibration.h"
#include "workstation/calibration-engine/files/calibration_file.h"
#include "workstation/calibration-engine/files/calibration_profile.h"
#include "workstation/streaming/server/skyvel_server.h"

namespace {

constexpr int kCameras = 6, kSamples = 100;

// What a camera of a ring, each with its own height and tilt, sees of the marker.
std::vector<float> Watch(int camera) {
  const double angle = camera * 1.05, tilt = 0.3 + 0.1 * (camera % 3);
  std::vector<float> pixels;
  for (int i = 0; i < kSamples; ++i) {
    const double x = std::sin(0.9 * i), y = std::sin(1.3 * i + 1), z = std::sin(1.7 * i + 2);
    const double depth = std::cos(angle) * z - std::sin(angle) * x;
    const double across = std::cos(angle) * x + std::sin(angle) * z + 0.2 * (camera % 2);
    const double up = std::cos(tilt) * y - std::sin(tilt) * depth;
    const double distance = 5 + std::sin(tilt) * y + std::cos(tilt) * depth;
    pixels.push_back(static_cast<float>(320 + 700 * across / distance));
    pixels.push_back(static_cast<float>(240 + 700 * up / distance));
  }
  return pixels;
}

// Whether the file gives them back.
bool Keep(const CALIB_RESULT (&results)[kCameras]) {
  CalibrationProfile rig, kept;
  rig.settings.resize(1);
  for (const CALIB_RESULT& result : results) {
    StoredCalibration calibration;
    ToStored(result, calibration);
    rig.cameras.emplace_back().calibration.Set(calibration);
  }
  CArchive output("rig.cal", CArchive::store);
  WriteCalibration(output, rig);
  output.Close();
  CArchive input("rig.cal", CArchive::load);
  ReadCalibration(input, kept);
  return kept.cameras == rig.cameras;
}

}  // namespace

int main() {
  std::vector<std::vector<float>> seen;
  std::vector<CALIB_PARAM> samples;
  for (int i = 0; i < kCameras; ++i) {
    seen.push_back(Watch(i));
    samples.push_back({640, 480, kSamples, seen.back().data()});
  }
  CALIB_RESULT results[kCameras] = {};
  const CALIB_OPTION options = {};
  if (Calibrate(kCameras, samples.data(), results, &options) != 1) return EXIT_FAILURE;
  if (!Keep(results)) return EXIT_FAILURE;

  SkyvelServer server;
  if (server.Initialize("127.0.0.1") != 0) return EXIT_FAILURE;
  StreamPosition marker = {results[0].mean2Derr, results[1].mean2Derr, results[2].mean2Derr};
  const auto frame = std::make_unique<sFrameOfMocapData>();
  frame->other_marker_count = 1;
  frame->OtherMarkers = &marker;
  const auto packet = std::make_unique<sPacket>();
  pollfd input = {STDIN_FILENO, POLLIN, 0};
  while (poll(&input, 1, 10) == 0) {
    server.PacketizeFrameOfMocapData(frame.get(), packet.get());
    server.SendPacket(packet.get());
  }
}
