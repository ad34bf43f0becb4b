#include "camera-library/devices/data_storage.h"

#include <gtest/gtest.h>

#include <map>
#include <numeric>

#include "camera-library/core/toolkit/serializer.h"
#include "camera-library/devices/testing/usb_test_device.h"

namespace {

constexpr int kMemorySize = 1000;  // bytes

// A device that keeps what it is told and answers reads from it.
class StoringCamera : public TestCamera {
 public:
  StoringCamera() {
    Use(input);
    input.Open();
  }
  ~StoringCamera() override { StopActivity(); }

  int StorageMaxSize() const override { return kMemorySize; }
  void Internal_StorageWriteChunk(int offset, const std::vector<std::uint8_t>& data) override {
    chunks[offset] = data.size();
    std::copy(data.begin(), data.end(), memory.begin() + offset);
  }
  void Internal_StorageReadChunk(int offset, int length) override {
    ++reads;
    if (offset >= silent_from) {
      input.Deliver([](cInputListener& listener) { listener.IncomingDisconnect(); });
      return;
    }
    ScriptedInput::Message reply{0, 0x70, 0, 0, 0};
    reply.insert(reply.end(), memory.begin() + offset, memory.begin() + offset + length);
    input.Answer(reply);
  }

  ScriptedInput input;
  std::vector<std::uint8_t> memory = std::vector<std::uint8_t>(2 * kMemorySize, 0xEE);
  std::map<int, std::size_t> chunks;  // sizes by offset
  std::atomic<int> reads{0};
  int silent_from = INT_MAX;
};

std::vector<std::uint8_t> Numbers(std::size_t count) {
  std::vector<std::uint8_t> numbers(count);
  std::iota(numbers.begin(), numbers.end(), std::uint8_t{1});
  return numbers;
}

std::vector<std::uint8_t> Content(Core::cSerializer& serializer) {
  std::vector<std::uint8_t> content(serializer.Remaining());
  serializer.ReadData(content.data(), content.size());
  return content;
}

TEST(DataStorage, ReadsBackWhatItWrote) {
  for (const std::size_t size : {0u, 100u, 120u, 121u, 1000u}) {
    StoringCamera camera;
    cDeviceDataStorageUSB storage(camera);
    Core::cSerializer source, destination;
    source.WriteData(Numbers(size).data(), size);
    ASSERT_TRUE(storage.WriteData(source));
    ASSERT_TRUE(storage.ReadData(destination));
    EXPECT_EQ(Content(destination), Numbers(size));
    EXPECT_EQ(camera.reads, size <= 120 ? 1 : static_cast<int>((size + 8 + 127) / 128));
  }
}

TEST(DataStorage, WritesChunksOf32Bytes) {
  StoringCamera camera;
  cDeviceDataStorageUSB storage(camera);
  Core::cSerializer source;
  source.WriteData(Numbers(100).data(), 100);
  ASSERT_TRUE(storage.WriteData(source));
  camera.StopActivity();
  EXPECT_EQ(camera.chunks, (std::map<int, std::size_t>{{0, 32}, {32, 32}, {64, 32}, {96, 32}}));
  EXPECT_EQ(std::vector(camera.memory.begin(), camera.memory.begin() + 9),
            (std::vector<std::uint8_t>{1, 0, 0, 0, 100, 0, 0, 0, 1}));
}

TEST(DataStorage, RefusesWhatTheDeviceCannotHold) {
  StoringCamera camera;
  cDeviceDataStorageUSB storage(camera);
  Core::cSerializer source;
  source.WriteData(Numbers(kMemorySize + 1).data(), kMemorySize + 1);
  EXPECT_FALSE(storage.WriteData(source));
  camera.StopActivity();
  EXPECT_TRUE(camera.chunks.empty());
}

TEST(DataStorage, AStoredLengthBeyondTheMemoryIsCut) {
  StoringCamera camera;  // never written: all bytes alike
  cDeviceDataStorageUSB storage(camera);
  Core::cSerializer destination;
  EXPECT_TRUE(storage.ReadData(destination));
  EXPECT_EQ(destination.Size(), static_cast<std::size_t>(kMemorySize));
}

TEST(DataStorage, AReadThatTheDeviceLeavesUnansweredFailsWithoutAByte) {
  StoringCamera camera;
  camera.silent_from = 256;
  cDeviceDataStorageUSB storage(camera);
  Core::cSerializer destination;
  EXPECT_FALSE(storage.ReadData(destination));
  EXPECT_EQ(destination.Size(), 0u);
}

}  // namespace
