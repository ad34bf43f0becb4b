/*
 * Records a camera's raw traffic into a file and compares it byte for byte with blocks encoded
 * afresh from the scene. The frames received meanwhile supply the frame numbers for that encoding,
 * and a short Python script splits the recording into one file per block.
 */
#include "camera-library/devices/diagnostics/traffic_recorders.h"
#include "tests/usb/testing/usb_bench.h"

namespace {

using FileOutput = UsbBench;

// Writes each record's block into a file of its own.
constexpr char kRecordReader[] = R"(python3 -c '
import struct
data, at, count, last = open("traffic.bin", "rb").read(), 0, 0, 0
while at < len(data):
    size, reserved, time = struct.unpack_from("<iid", data, at)
    assert reserved == 0 and last <= time < 300
    open(f"block{count}", "wb").write(data[at + 16:at + 16 + size])
    at, count, last = at + 16 + size, count + 1, time
assert at == len(data) and last > 0
')";

TEST_F(FileOutput, HoldsExactlyTheBlocksThatTheDeviceSent) {
  constexpr std::uint32_t kSerial = 150001;
  Play(SceneOfSpots({BenchCamera(kSerial, 12)}));
  HeldCamera camera(kSerial);
  Vistrel::cModuleFileOutput output("traffic.bin");
  // Switched on before the recorder is attached and the camera started, so that the recording
  // begins with the first block.
  camera->SetModuleSendCommData(true);
  camera->AttachModule(&output);
  camera->SetVideoType(eVideoMode::kObject);
  std::vector<int> ids;
  camera.LeaveFramesToOthers();
  camera->Start();
  // So many fit into the pool, so none of them is lost.
  EXPECT_TRUE(Eventually([&] {
    if (Vistrel::Frame* frame = camera->GetFrame()) {
      ids.push_back(frame->FrameID());
      frame->Release();
    }
    return ids.size() == 10;
  }));
  // Detached before the script reads the file, so no further blocks are handed to the recorder
  // meanwhile.
  camera->RemoveModule(&output);

  // A record is a 16-byte header and its block, so a block of 100 bytes puts the next record 116
  // bytes further on. A failed assert gives a non-zero status.
  ASSERT_EQ(std::system(kRecordReader), 0);
  sim::UsbEncoder encoder(sim::UsbModelOf(12), static_cast<std::uint8_t>(camera->CameraID()));
  const sim::UsbFormat format{.video = 2, .window = {0, 0, 639, 479}};
  for (std::size_t i = 0; i < ids.size(); ++i) {
    EXPECT_EQ(std::vector<sim::Bytes>{ReadFile("block" + std::to_string(i))},
              encoder.Encode(format, ids[i], TrueSpots(scene_, scene_.cameras[0])))
        << i;
  }
}

}  // namespace
