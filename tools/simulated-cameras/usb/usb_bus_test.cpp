// What the tests with the camera library (tests/usb) can't show, since the library behaves.

#include "tools/simulated-cameras/usb/usb_bus.h"

#include <gmock/gmock.h>
#include <libusb.h>

#include <map>
#include <nlohmann/json.hpp>
#include <sstream>

#include "tools/simulated-cameras/usb/usb_server.h"

namespace simulated_cameras {
namespace {

// Each camera is given by the keys that differ from those of a usable USB camera.
Scene UsbScene(const std::vector<nlohmann::json>& cameras) {
  // Goes through the text of a scene file, so what ReadScene refuses counts as well. An empty
  // object leaves the usable camera with serial 7 as it is.
  nlohmann::json scene{{"cameras", nlohmann::json::array()}};
  for (const nlohmann::json& keys : cameras) {
    nlohmann::json camera = R"({"serial": 7, "revision": 12, "width": 640, "height": 480,
        "position": [0, 0, 0], "right": [1, 0, 0], "up": [0, 1, 0], "forward": [0, 0, 1]})"_json;
    camera.update(keys);
    scene["cameras"].push_back(camera);
  }
  std::istringstream text(scene.dump());
  return ReadScene(text);
}

// The scene is read inside the checked lambda, so the error may come from the reader or from the
// bus. Serial 16777216 is 2^24, one more than the three bytes of a configuration reply can hold.
TEST(UsbBus, RefusesImpossibleDevices) {
  const std::pair<std::vector<nlohmann::json>, const char*> cases[] = {
      {{R"({"revision": 21})"_json}, "needs a width of 1280"},
      {{R"({"hub": 9})"_json}, "hub that the scene doesn't have"},
      {{R"({"serial": 9})"_json, R"({"hub": 9})"_json}, "hub that the scene doesn't have"},
      {{R"({"revision": 16})"_json, R"({"revision": 16, "imager": 2})"_json}, "imagers 0, 1 and 2"},
      {{R"({"imager": 1})"_json}, "imager 0 and no other"},
      {{R"({"serial": 16777216})"_json}, "serial"},
      {{R"({"storage": "ff8"})"_json}, "hexadecimal"},
      {{R"({"storage": "ffxy"})"_json}, "hexadecimal"},
  };
  for (const auto& [cameras, reason] : cases) {
    EXPECT_THAT([&] { UsbBus(UsbScene(cameras), {}); },
                testing::ThrowsMessage<std::runtime_error>(testing::HasSubstr(reason)));
  }
}

// The four bad messages are a register read with a byte too many, an empty one, an image piece
// that promises two bytes and has one, and a storage read past the end. None of them may leave a
// trace in the checksum.
TEST(UsbBus, ADeviceReportsWhatItCannotReadAndTheChecksumOfWhatItGot) {
  std::vector<std::string> misread;
  UsbBus bus(UsbScene({R"({"revision": 16})"_json, R"({"revision": 16, "imager": 1})"_json,
                       R"({"revision": 16, "imager": 2})"_json}),
             [&](const nlohmann::json& event) {
               if (event["event"] == "misread") misread.push_back(event["message"]);
             });
  std::vector<Bytes> replies;
  const Bytes messages[] = {{0x1F, 0x2B, 0x1E},       {},
                            {0x1C, 2, 'a'},           {0x2A, 0xFF, 0xFF, 128, 0xFF, 0xFF},
                            {0x1C, 3, 'a', 'b', 'c'}, {0x1D}};
  for (const Bytes& message : messages) {
    bus.Write(bus.Nodes()[0].id, message,
              [&](std::uint32_t, const UsbBlock& block) { replies.push_back(block.bytes); });
  }
  EXPECT_THAT(misread, testing::ElementsAre("1f 2b 1e", "", "1c 02 61", "2a ff ff 80 ff ff"));
  // The sum runs 0x0671 after 'a', 0x00F3 after 'b' and 0x0766 after 'c'. The leading 7 counts
  // itself, and the last 1 says that the image is there but the imager isn't configured.
  EXPECT_THAT(replies, testing::ElementsAre(Bytes{7, 0x20, 0, 1, 0x07, 0x66, 1}));
}

TEST(UsbBus, SendsAllFramesOfFastAndSlowCamerasAlsoOnABusyMachine) {
  UsbBus bus(UsbScene({R"({"revision": 12})"_json, R"({"revision": 14, "serial": 8})"_json}),
             [](const nlohmann::json&) {});
  const std::vector<UsbNode> nodes = bus.Nodes();
  for (const UsbNode& node : nodes) {
    // The order matters: configuring the imager has no effect before a piece of an image has
    // arrived, and without both no frame is sent.
    for (const Bytes& message : {Bytes{0x1C, 1, 'a'}, Bytes{0x20}, Bytes{0x14, 0}}) {
      bus.Write(node.id, message, [](std::uint32_t, const UsbBlock&) {});
    }
  }
  const std::vector<Marker> nothing;
  std::map<std::uint32_t, int> sent;
  TimePoint now = StartOf(1000, 20);
  for (int i = 0; i <= 20; ++i, now += std::chrono::milliseconds(50)) {
    // The time stands still in this loop, so the five or six frames that fall between two looks at
    // the clock must come from repeated calls.
    while (bus.SendDue(
               now, [&](std::uint32_t) -> const std::vector<Marker>& { return nothing; },
               [&](std::uint32_t node, const UsbBlock&) { ++sent[node]; }) <= now) {
    }
  }
  // Twenty steps of 50 ms make one second: 100 and 120 frames, and one more because both ends
  // count.
  EXPECT_EQ(sent[nodes[0].id], 101);
  EXPECT_EQ(sent[nodes[1].id], 121);
}

TEST(SimulatedLibusb, Allows16MegabytesOfTransfersInFlight) {
  const std::string name = "kinetra-usb-limit-" + std::to_string(getpid());
  setenv(kUsbSocketVariable, name.c_str(), 1);
  UsbServer server(UsbScene({nlohmann::json::object()}), name, {}, {});
  server.Start();
  libusb_context* context = nullptr;
  libusb_device** list = nullptr;
  libusb_device_handle* handle = nullptr;
  ASSERT_EQ(libusb_init(&context), 0);
  ASSERT_EQ(libusb_get_device_list(context, &list), 1);
  ASSERT_EQ(libusb_open(list[0], &handle), 0);
  // The open handle keeps its own reference to the device, so the list can go already.
  libusb_free_device_list(list, 1);
  ASSERT_EQ(libusb_claim_interface(handle, 0), 0);

  Bytes buffer(16 << 20);
  libusb_transfer* large = libusb_alloc_transfer(0);
  libusb_transfer* small = libusb_alloc_transfer(0);
  const auto ignore = [](libusb_transfer*) {};
  // A timeout of 0 means none, and the camera hasn't been started, so this transfer stays in
  // flight until it is cancelled. It takes up the whole limit alone.
  libusb_fill_bulk_transfer(large, handle, 0x83, buffer.data(), 16 << 20, ignore, nullptr, 0);
  libusb_fill_bulk_transfer(small, handle, 0x82, buffer.data(), 1, ignore, nullptr, 0);
  EXPECT_EQ(libusb_submit_transfer(large), 0);
  EXPECT_EQ(libusb_submit_transfer(small), LIBUSB_ERROR_NO_MEM);
  EXPECT_EQ(libusb_cancel_transfer(large), 0);
  // Cancelling only asks for it. The transfer ends while events are handled, and then there is
  // room for the small one.
  libusb_handle_events(context);
  EXPECT_EQ(large->status, LIBUSB_TRANSFER_CANCELLED);
  EXPECT_EQ(libusb_submit_transfer(small), 0);

  libusb_close(handle);
  libusb_exit(context);
  libusb_free_transfer(large);
  libusb_free_transfer(small);
}

}  // namespace
}  // namespace simulated_cameras
