#include "camera-library/devices/diagnostics/traffic_recorders.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>
#include <unistd.h>

#include <filesystem>
#include <fstream>
#include <numeric>

#include "camera-library/core/frames/bitmap.h"
#include "camera-library/devices/usb/usb_camera.h"

namespace Vistrel {
namespace {

class TrafficRecorders : public testing::Test {
 protected:
  TrafficRecorders() {
    camera_.SetName("Test #5");
    camera_.SetTextOverlay(true);
    std::iota(packet_.begin(), packet_.end(), 0);
  }
  ~TrafficRecorders() override { std::filesystem::remove_all(folder_); }

  bool ShowsNotice(cCameraModule& module) {
    Bitmap bitmap(400, 60, 0, Bitmap::kDepth32);
    bitmap.Clear(0);
    module.FrameRasterize(&camera_, nullptr, bitmap);
    return std::count(bitmap.GetBits(), bitmap.GetBits() + bitmap.BufferSize(), 255) > 0;
  }

  const std::string folder_ = testing::TempDir() + "kinetra-traffic-" + std::to_string(getpid());
  const std::string file_ = folder_ + "/traffic";
  UsbCamera camera_;
  std::array<std::uint8_t, 20> packet_;
};

TEST_F(TrafficRecorders, TheLogDumpsItsFirstPacketTwiceAndNoFrameData) {
  std::filesystem::create_directory(folder_);
  cModuleLogger logger(file_.c_str());
  logger.OutgoingComm(&camera_, packet_);
  logger.IncomingData(&camera_, packet_);
  logger.IncomingComm(&camera_, Bytes(packet_).subspan(10, 1));
  EXPECT_TRUE(ShowsNotice(logger));

  std::string log;
  std::getline(std::ifstream(file_), log, '\0');
  const std::string dump =
      "0000 00  01  02  03  04  05  06  07  08  09  0A  0B  0C  0D  0E  0F  \n"
      "0010 10  11  12  13  \n\n";
  const std::string time = " Time Stamp: [0-9]+\\.[0-9]{3} ====== Byte Count: ";
  EXPECT_THAT(log, testing::MatchesRegex("Camera Name: Test #5    Path: \n\n" + dump +
                                         "==== Outgoing Communication ====" + time + "20\n" + dump +
                                         "==== Incoming Data =============" + time + "20\n" +
                                         "==== Incoming Communication ====" + time + "1\n" +
                                         "0000 0A  \n\n"));
}

TEST_F(TrafficRecorders, EveryBlockTriesToOpenTheFileUntilOneSucceeds) {
  cModuleFileOutput output(file_.c_str());
  output.IncomingData(&camera_, packet_);
  EXPECT_FALSE(ShowsNotice(output));
  std::filesystem::create_directory(folder_);
  output.IncomingData(&camera_, packet_);
  EXPECT_EQ(std::filesystem::file_size(file_), 36u);
  EXPECT_TRUE(ShowsNotice(output));
  camera_.SetTextOverlay(false);
  EXPECT_FALSE(ShowsNotice(output));
}

TEST_F(TrafficRecorders, AFileIsNotOpenedAgainAfterAWriteError) {
  std::filesystem::create_directory(folder_);
  std::filesystem::create_symlink("/dev/full", file_);
  cModuleFileOutput output(file_.c_str());
  output.IncomingData(&camera_, packet_);
  EXPECT_FALSE(ShowsNotice(output));
  std::filesystem::remove(file_);
  std::ofstream(file_) << "so far";
  output.IncomingData(&camera_, packet_);
  EXPECT_EQ(std::filesystem::file_size(file_), 6u);
}

}  // namespace
}  // namespace Vistrel
