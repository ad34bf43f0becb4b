// Every decoder against blocks that are cut, changed or random. What this finds, the address
// sanitizer mostly reports.
#include <random>

#include "camera-library/core/testing/grey_jpeg_scan_for_tests.h"
#include "camera-library/devices/models/head_trackers.h"
#include "camera-library/devices/models/kestrel_r2.h"
#include "camera-library/devices/models/nodwise5.h"
#include "camera-library/devices/models/osprey.h"
#include "camera-library/devices/testing/model_test.h"

namespace Vistrel {
namespace {

using usb_packets::Packet;

// Runs each model through the same kinds of payload, which the test wraps into that model's
// packets. Every test has its own fixture and so starts again from the seed of random_, while
// models within one test get different random bytes.
class DamagedBlocks : public ModelTest {
 protected:
  // Random ones, and those of a shape that gets deep into a decoder: cut, and with bytes changed.
  std::vector<Packet> Payloads() {
    std::vector<Packet> whole(6);
    whole[0] = whole[1] = {100, 0, 0, 0};
    for (int i = 0; i < 4100; ++i) {
      usb_packets::Append(whole[0], {i % 60, i / 60 % 50, 0, 200, 0});
      usb_packets::Append(whole[1], {i % 60, 0, i / 60 % 50, 0, 200, 0});
      usb_packets::AppendRun(whole[2], i / 80, i % 80 * 6, i % 80 * 6 + 1);
    }
    for (int i = 0; i < 510; ++i) usb_packets::AppendObjectRecord(whole[3], 20, 20, 1, 9);
    whole[4] = GreyJpegScan(kWidth, kHeight, 9);
    whole[5].assign(4 + kWidth * kHeight / 8, 3);

    std::vector<Packet> payloads = whole;
    payloads.emplace_back(40000, 0xFF);
    // Goes over whole rather than payloads, because emplace_back may move the elements of the
    // vector that it grows.
    for (const Packet& payload : whole) {
      for (int i = 0; i < 3; ++i) {
        Packet& changed = payloads.emplace_back(payload);
        // The first copy keeps its length; the other two are cut to between 1 and 600 bytes. The +
        // 1 keeps a packet from becoming empty, which would make the remainder below a division by
        // zero.
        if (i > 0) changed.resize(random_() % std::min<std::size_t>(changed.size(), 600) + 1);
        for (int k = 0; k < 8; ++k) changed[random_() % changed.size()] = RandomByte();
      }
    }
    for (const std::size_t size : {0, 1, 2, 3, 4, 5, 7, 8, 9, 19, 64, 500, 1601, 17000, 33000}) {
      std::ranges::generate(payloads.emplace_back(size), [this] { return RandomByte(); });
    }
    return payloads;
  }

  template <typename Model, typename Wrap>
  void Survives(std::initializer_list<int> types, Wrap&& wrap) {
    const auto camera = std::make_unique<OnScript<Model>>();
    camera->SendVirtualConfigurationData({.name = {}, .width = kWidth, .height = kHeight});
    camera->IncludePacketData(true);
    int frames = 0;
    const auto check = [&](Frame& frame) {
      ++frames;
      EXPECT_LE(frame.ObjectCount(), Frame::kMaxObjects);
      // A fatal check leaves this lambda, so the scan below doesn't run past the segment array
      // when the count is wrong.
      ASSERT_LE(frame.SegmentCount(), Frame::kMaxSegments);
      EXPECT_TRUE(std::all_of(frame.GetSegment(0), frame.GetSegment(0) + frame.SegmentCount(),
                              [](const Segment& run) { return run.length > 0; }));
    };
    const auto deliver = [&](const Packet& block, bool replay) {
      const Packet exact = block;  // without room behind its end
      for (auto frame = camera->Receive(exact); frame != nullptr; frame = camera->Take()) {
        check(*frame);
        if (!replay) continue;
        check(*std::unique_ptr<Frame>(camera->DecompressFrame(CompressedFrame(*frame))));
      }
      EXPECT_TRUE(exact == block);
    };
    const std::vector<Packet> payloads = Payloads();
    for (const int type : types) {
      // There are 40 payloads for each type; eight of them, at 0, 5 and so on up to 35, are also
      // compressed and played back.
      for (std::size_t i = 0; i < payloads.size(); ++i)
        deliver(wrap(type, payloads[i]), i % 5 == 0);
      // Shortens a small packet byte by byte, so that the length checks meet each size down to
      // one; the empty block follows after the loops.
      for (Packet cut = wrap(type, Packet(9, 1)); !cut.empty(); cut.pop_back()) deliver(cut, true);
    }
    deliver({}, false);
    // Without this, a camera that dropped every block would pass.
    EXPECT_GT(frames, 10);
    EXPECT_GE(camera->AvailableFrames(), Synchronizer::kCapacity - 1);  // one may be open
  }

 private:
  static constexpr int kWidth = 64, kHeight = 48;

  std::uint8_t RandomByte() { return static_cast<std::uint8_t>(random_()); }

  std::mt19937 random_{17};
};

Packet AsKestrelPacket(int type, const Packet& payload) {
  return usb_packets::Kestrel(type, payload);
}

TEST_F(DamagedBlocks, HeadTrackers) {
  // Uses the type as the length byte of each 64-byte block. 0 leaves the payload's own bytes, 62
  // makes a full block, 127 claims more than a block has, and 200 is negative as a signed byte, so
  // that block counts as empty.
  const auto as_blocks = [](int length, Packet payload) {
    for (std::size_t at = 0; length != 0 && at < payload.size(); at += 64) {
      payload[at] = static_cast<std::uint8_t>(length);
    }
    // Eight zero bytes contain a whole zero word wherever they start among a block's words, which
    // gives an open frame a chance to end.
    usb_packets::Append(payload, {0, 0, 0, 0, 0, 0, 0, 0});
    return payload;
  };
  Survives<CameraRev4>({0, 62, 127, 200}, as_blocks);
  Survives<CameraRev5>({0, 62, 127, 200}, as_blocks);
  Survives<CameraRev6>({0, 1, 2, 4}, usb_packets::Generic);
}

TEST_F(DamagedBlocks, Nodwise5) {
  Survives<CameraRev9>({0, 3, 4, 5, 9}, [](int type, const Packet& payload) {
    return usb_packets::Nodwise(type, payload);
  });
}

TEST_F(DamagedBlocks, Kestrels) { Survives<CameraRev12>({0, 1, 2, 3, 4, 5, 6}, AsKestrelPacket); }

TEST_F(DamagedBlocks, Osprey) { Survives<CameraRev21>({0, 1, 2, 3, 4, 7}, AsKestrelPacket); }

}  // namespace
}  // namespace Vistrel
