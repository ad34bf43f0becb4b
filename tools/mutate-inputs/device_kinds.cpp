// What cameras send, through the decoder of each model.
#include <array>
#include <utility>

#include "camera-library/core/testing/grey_jpeg_scan_for_tests.h"
#include "camera-library/devices/ethernet/large_camera.h"
#include "camera-library/devices/ethernet/sync_device.h"
#include "camera-library/devices/ethernet/wire.h"
#include "camera-library/devices/models/camera_bar.h"
#include "camera-library/devices/models/head_trackers.h"
#include "camera-library/devices/models/hub.h"
#include "camera-library/devices/models/kestrel_r2.h"
#include "camera-library/devices/models/nodwise5.h"
#include "camera-library/devices/models/osprey.h"
#include "camera-library/devices/testing/fake_wire_device.h"
#include "camera-library/devices/testing/model_test.h"
#include "tools/mutate-inputs/input_kind.h"
#include "tools/simulated-cameras/frame_encoder.h"

namespace {

using Vistrel::Frame;

// The size that a camera is given by default, and that of the raster into which Use draws each
// frame, even one from a larger Ethernet camera.
constexpr int kWidth = 64, kHeight = 48;

// Hides the camera model behind one interface, so that a reader can keep cameras of different
// models in one list and pick one by a byte of its input.
class PacketTaker {
 public:
  virtual ~PacketTaker() = default;
  virtual Depth Take(Bytes packet) = 0;
  // Answers to what the host has asked for at the start.
  virtual void TakeReply(Bytes reply) = 0;
};

// A running camera without a thread: what the device would be told comes to nothing.
template <typename Model>
class RunningCamera : public PacketTaker, private OnScript<Model> {
 public:
  explicit RunningCamera(eVideoMode mode = eVideoMode::kObject, int width = kWidth,
                         int height = kHeight)
      : width_(width), height_(height) {
    // The camera is configured before its video mode is set. The running state is set by hand, and
    // commands end in the empty SendCommand.
    this->IncludePacketData(true);
    SetUp();
    this->SetVideoType(mode);
    this->running_ = true;
  }

  Depth Take(Bytes packet) override {
    this->IncomingData(packet);
    // A packet may complete no frame, one or several, so frames are taken until none is left. The
    // largest depth counts, and kRefused stays if no frame came out.
    Depth depth = Depth::kRefused;
    while (const auto frame = OnScript<Model>::Take()) depth = std::max(depth, Use(*frame));
    return depth;
  }

  void TakeReply(Bytes reply) override {
    // A USB model reads the same bytes twice, as configuration and as status; other models read
    // them as status. SetUp then runs again with the width and height from the constructor.
    if constexpr (kIsUsb) this->Internal_ParseConfigData(reply);
    this->Internal_ParseCameraStatus(reply);
    SetUp();
  }

 private:
  static constexpr bool kIsUsb = std::is_base_of_v<Vistrel::UsbCamera, Model>;

  void SendCommand(std::shared_ptr<Vistrel::cCameraCommand> /*command*/) override {}

  void SetUp() {
    if constexpr (kIsUsb) this->Configure();
    this->SendVirtualConfigurationData({.name = {}, .width = width_, .height = height_});
  }

  // Puts a frame through what its users may do with it: grey picture, raster, compression and
  // back. Validity is looked at last, so that invalid frames take the same path.
  Depth Use(Frame& frame) {
    frame.GetGrayscaleData();
    // One byte for each pixel, 64 * 48 = 3072, which matches the row length and the 8 bits given
    // to Rasterize.
    std::vector<uint8_t> picture(kWidth * kHeight);
    frame.Rasterize(kWidth, kHeight, kWidth, 8, picture.data());
    const Vistrel::CompressedFrame stored(frame);
    // The decompressed frame belongs to this function and has to be given back.
    Vistrel::DeleteFrame(this->DecompressFrame(stored));
    if (frame.IsInvalid()) return Depth::kRefused;
    // A grey frame may well hold no objects, so an empty one still counts as whole; an empty frame
    // of another kind counts as partly read.
    return frame.IsEmpty() && !frame.IsGrayscale() ? Depth::kPartly : Depth::kWhole;
  }

  const int width_, height_;  // pixels
};

using Takers = std::vector<std::unique_ptr<PacketTaker>>;

// Makes one camera for each model, in the order of the template arguments. That order decides
// which camera the first byte of an input selects, so a changed list sends existing inputs to
// other models.
template <typename... Models>
Takers MakeTakers() {
  Takers takers;
  (takers.push_back(std::make_unique<RunningCamera<Models>>()), ...);
  return takers;
}

// Both readers that make cameras call this before they make the first one.
void SearchNoDevices() {
  cVistrelStartupSettings::X().EnableEthernetDevices(false);
  cVistrelStartupSettings::X().EnableUSBDevices(false);
}

// --- USB ---

// What stands in front of a packet: which of the models gets it, and whether it is a reply.
constexpr size_t kAddressSize = 2;  // bytes

// Models whose packets are wrapped in the same way. The cameras come from a function, so that each
// reader gets its own.
struct UsbFamily {
  std::string name;
  Takers (*make_takers)();
  std::vector<int> packet_types;
  InputBytes (*wrap)(int type, const InputBytes& payload);
};

// Feeds one family of USB cameras. Byte 0 of an input selects the camera, modulo their number,
// byte 1 marks a reply and the rest is the packet: with two cameras, a first byte of 5 selects
// camera 1.
class UsbReader : public InputReader {
 public:
  explicit UsbReader(const UsbFamily& family) : family_(family) {
    SearchNoDevices();
    takers_ = family.make_takers();
  }

  std::vector<SeedGroup> MakeSeeds() override {
    std::vector<SeedGroup> groups;
    SeedGroup packets;
    // Each model and packet type gives a group of payloads to be wrapped, and one last group holds
    // complete inputs. For "usb-words", with 2 models and 4 types, that makes 8 groups and a ninth
    // with 8 packets and 4 replies.
    for (uint8_t model = 0; model < takers_.size(); ++model) {
      for (const int type : family_.packet_types) {
        // Model and type are captured by value because the function outlives this pass of the
        // loop. It also uses the reader's family, so the reader must outlive the groups.
        const auto wrap = [this, model, type](const InputBytes& payload) {
          return Address(model, 0, family_.wrap(type, payload));
        };
        groups.push_back({.seeds = Payloads(), .wrap = wrap});
        packets.seeds.push_back(wrap(Payloads()[3]));
      }
      // The 1 makes Read hand these to TakeReply instead of Take.
      packets.seeds.push_back(Address(model, 1, {0x40, 1, 2, 1, 2, 3, 7, 33}));
      packets.seeds.push_back(Address(model, 1, {0x20, 0, 0, 1, 2, 2, 0, 0}));
    }
    groups.push_back(packets);
    return groups;
  }

  Depth Read(std::span<const uint8_t> input) override {
    // An input of just two bytes passes and gives the camera an empty packet.
    if (input.size() < kAddressSize) return Depth::kRefused;
    PacketTaker& taker = *takers_[input[0] % takers_.size()];
    const Bytes packet = input.subspan(kAddressSize);
    // Any value but 1 means a packet. A reply yields no frame to judge, so it counts as partly
    // read.
    if (input[1] != 1) return taker.Take(packet);
    taker.TakeReply(packet);
    return Depth::kPartly;
  }

 private:
  // Puts in front what Read takes off again, so the two must agree on the order of the bytes.
  static InputBytes Address(uint8_t model, uint8_t is_reply, const InputBytes& packet) {
    InputBytes input{model, is_reply};
    input.insert(input.end(), packet.begin(), packet.end());
    return input;
  }

  // Something for each kind of frame.
  static std::vector<InputBytes> Payloads() {
    std::vector<InputBytes> payloads(7);
    payloads[0] = payloads[1] = {100, 0, 0, 0};
    for (int i = 0; i < 60; ++i) {
      usb_packets::Append(payloads[0], {i % 60, i / 60 % 50, 0, 200, 0});
      usb_packets::Append(payloads[1], {i % 60, 0, i / 60 % 50, 0, 200, 0});
    }
    // Three runs share each first value from 0 to 29: i = 4 gives 1, 6 and 10.
    for (int i = 0; i < 90; ++i)
      usb_packets::AppendRun(payloads[2], i / 3, i % 3 * 6, i % 3 * 6 + 4);
    for (int i = 0; i < 8; ++i) usb_packets::AppendObjectRecord(payloads[3], 20, 20, 1, 9);
    payloads[4] = GreyJpegScan(kWidth, kHeight, 9);
    payloads[5].assign(4 + kWidth * kHeight / 8, 3);
    // One bit for each pixel behind four bytes: 4 + 3072 / 8 = 388 bytes.
    payloads[6].assign(kWidth * kHeight, 200);
    return payloads;
  }

  // Not a copy, so the family must outlive the reader; those of UsbFamilies last until the program
  // ends.
  const UsbFamily& family_;
  Takers takers_;
};

InputBytes AsKestrelPacket(int type, const InputBytes& payload) {
  return usb_packets::Kestrel(type, payload);
}

InputBytes AsNodwisePacket(int type, const InputBytes& payload) {
  return usb_packets::Nodwise(type, payload);
}

// Blocks of 64 bytes that begin with their used length.
InputBytes AsWordBlocks(int length, const InputBytes& payload) {
  // The length replaces a byte of the payload and isn't put in between. A payload of 100 bytes
  // gets it at 0 and 64 and grows to 108 with zeros at its end; an empty one becomes 8 zeros.
  InputBytes blocks = payload;
  for (size_t at = 0; at < blocks.size(); at += 64) blocks[at] = static_cast<uint8_t>(length);
  blocks.resize(blocks.size() + 8);
  return blocks;
}

const std::vector<UsbFamily>& UsbFamilies() {
  using namespace Vistrel;
  // Static, because readers and their factories keep references to the elements.
  static const std::vector<UsbFamily> families = {
      {"usb-words", &MakeTakers<CameraRev4, CameraRev5>, {62, 63, 64, 127}, &AsWordBlocks},
      {"usb-generic",
       &MakeTakers<CameraRev6, UsbCamera, CameraRev13, CameraRev24>,
       {0, 1, 2, 4, 5, 6, 7},
       &usb_packets::Generic},
      {"usb-nodwise",
       &MakeTakers<CameraRev9, CameraRev18>,
       {0, 1, 2, 3, 4, 5, 6, 9},
       &AsNodwisePacket},
      {"usb-kestrel",
       &MakeTakers<CameraRev7, CameraRev8, CameraRev12, CameraRev14, CameraRev15, CameraRev25,
                   CameraRev16, CameraRev16Child>,
       {0, 1, 2, 3, 4, 5, 6},
       &AsKestrelPacket},
      {"usb-osprey",
       &MakeTakers<CameraRev21, CameraRev27>,
       {0, 1, 2, 3, 4, 6, 7},
       &AsKestrelPacket},
  };
  return families;
}

// --- Ethernet ---

// An input is a row of datagrams, each behind its length in 16 bits, and which camera gets them.
class EthernetReader : public InputReader {
 public:
  EthernetReader() {
    using namespace Vistrel;
    SearchNoDevices();
    // Cameras 0 to 4 are of one model, each in the video mode of its row in kModes. The two other
    // models follow as 5 and 6, and MakeSeeds counts on these numbers.
    for (const auto& [mode, type] : kModes) {
      takers_.push_back(std::make_unique<RunningCamera<CameraRev11>>(mode, kImageSize, kImageSize));
    }
    takers_.push_back(std::make_unique<RunningCamera<CameraRev23>>());
    takers_.push_back(std::make_unique<RunningCamera<CameraRev26>>(
        eVideoMode::kObject, CameraRev26::kImagePixels, CameraRev26::kImagePixels));
  }

  std::vector<SeedGroup> MakeSeeds() override {
    using simulated_cameras::FragmentPicture;
    // Group 0 takes complete rows and has no wrap. It is addressed by its index because a
    // reference to it could dangle once further groups are added.
    std::vector<SeedGroup> groups(1);
    const std::vector<simulated_cameras::Sighting> spots = {{{100, 200}, 20}, {{400.5, 410}, 90}};
    uint8_t camera = 0;
    for (const auto& [mode, type] : kModes) {
      simulated_cameras::FrameEncoder encoder(kImageSize, kImageSize);
      const std::vector<InputBytes> datagrams = encoder.Encode({.type = type}, 7, spots);
      groups[0].seeds.push_back(Row(camera, datagrams));
      // A change may also fall in front of a fragment's payload.
      if (type != simulated_cameras::kGreyscaleFrame) {
        // The payloads of all fragments are joined without their headers, and the wrap puts the
        // result behind a single new header, so that a changed payload still arrives in a
        // well-formed fragment.
        const auto wrap = [camera, type](const InputBytes& payload) {
          return Row(camera, simulated_cameras::Fragment(type, 7, payload));
        };
        groups.push_back({.seeds = {Payload(datagrams)}, .wrap = wrap});
      }
      ++camera;
    }
    groups.push_back(
        {.seeds = {InputBytes(kImageSize * 2, 50)}, .wrap = [](const InputBytes& pixels) {
           // Camera 1 is the greyscale one. Its seed is two image rows of equal pixels, which are
           // cut into fragments after a change rather than before.
           return Row(1, FragmentPicture(pixels, kImageSize));
         }});
    groups[0].seeds.push_back(Row(0, OtherMessages()));
    // After the loop the number is 5, the first camera behind those of kModes; the next line adds
    // 1 for the last camera.
    groups[0].seeds.push_back(Row(camera, OtherMessages()));
    groups[0].seeds.push_back(Row(camera + 1, {Message(wire::kObjectFrame, 80)}));
    return groups;
  }

  Depth Read(std::span<const uint8_t> input) override {
    if (input.empty()) return Depth::kRefused;
    PacketTaker& taker = *takers_[input[0] % takers_.size()];
    Depth depth = Depth::kRefused;
    for (Bytes rest = input.subspan(1); rest.size() >= 2;) {
      // A length that goes past the end is cut to what is left: 300 with 5 bytes remaining gives a
      // datagram of 5. A length of 0 gives an empty datagram and still moves on by two bytes, so
      // the loop ends. A single byte left over is ignored.
      const size_t length = std::min<size_t>(ReadLittle<uint16_t>(rest, 0), rest.size() - 2);
      // The receive buffer has room behind a datagram, but nothing may be read there.
      const InputBytes datagram(rest.begin() + 2, rest.begin() + 2 + length);
      depth = std::max(depth, taker.Take(datagram));
      rest = rest.subspan(2 + length);
    }
    return depth;
  }

 private:
  static constexpr int kImageSize = Vistrel::CameraRev11::kImagePixels;
  // The index of a row is the number of its camera, so greyscale has to stay at 1 for the picture
  // seed in MakeSeeds.
  static constexpr std::array<std::pair<eVideoMode, simulated_cameras::MessageType>, 5> kModes = {{
      {eVideoMode::kSegment, simulated_cameras::kSegmentFrame},
      {eVideoMode::kGrayscale, simulated_cameras::kGreyscaleFrame},
      {eVideoMode::kPrecision, simulated_cameras::kPrecisionFrame},
      {eVideoMode::kMJPEG, simulated_cameras::kMjpegFrame},
      {eVideoMode::kObject, simulated_cameras::kObjectFrame},
  }};

  // Writes the layout that Read takes apart, with the low byte of the length first: 300 bytes
  // become 44 and 1. A datagram must be shorter than 65536 bytes, as no more than 16 bits of its
  // length are kept.
  static InputBytes Row(int camera, const std::vector<InputBytes>& datagrams) {
    InputBytes row{static_cast<uint8_t>(camera)};
    for (const InputBytes& datagram : datagrams) {
      row.push_back(static_cast<uint8_t>(datagram.size()));
      row.push_back(static_cast<uint8_t>(datagram.size() >> 8));
      row.insert(row.end(), datagram.begin(), datagram.end());
    }
    return row;
  }

  // Each datagram must be at least as long as the fragment header, which is skipped here.
  static InputBytes Payload(const std::vector<InputBytes>& datagrams) {
    InputBytes payload;
    for (const InputBytes& datagram : datagrams) {
      payload.insert(payload.end(), datagram.begin() + wire::kFragmentHeaderSize, datagram.end());
    }
    return payload;
  }

  // Fills the message with ones, then writes the type into the first two bytes and the flags at
  // their offset. The size must therefore reach beyond that offset.
  static InputBytes Message(uint16_t type, size_t size, uint8_t flags = 0) {
    InputBytes message(size, 1);
    WriteLittle(message, 0, type);
    message[wire::kFlagsOffset] = flags;
    return message;
  }

  // Messages that carry no picture, each with a size given here. The register message alone is
  // flagged as a response.
  static std::vector<InputBytes> OtherMessages() {
    return {Message(wire::kTelemetry, wire::kTelemetrySize),
            Message(wire::kSyncDeviceStatus, wire::kStatusSize),
            Message(wire::kDebugText, 20),
            Message(wire::kButton, 8),
            Message(wire::kWholeMessage, 40),
            Message(wire::kReadRegister, 12, wire::kResponse)};
  }

  Takers takers_;
};

// Decodes the whole input as one datagram, without a byte that selects a camera, since no camera
// takes part.
class DiscoveryReader : public InputReader {
 public:
  std::vector<SeedGroup> MakeSeeds() override {
    using Vistrel::Discovery::eDeviceMessage;
    return {{.seeds = {DeviceDatagram(eDeviceMessage::kAnnounce, "HM123456"),
                       DeviceDatagram(eDeviceMessage::kBeacon, "HM123456")}}};
  }
  Depth Read(std::span<const uint8_t> input) override {
    const auto message = Vistrel::Discovery::DecodeDeviceMessage(input);
    if (!message) return Depth::kRefused;
    // The result is dropped; the call is there to run the conversion on whatever identity was
    // decoded.
    Vistrel::Discovery::Text(message->identity);
    return Depth::kWhole;
  }
};

}  // namespace

void AddDeviceKinds(std::vector<InputKind>& kinds) {
  for (const UsbFamily& family : UsbFamilies()) {
    // Registers a factory, so the cameras of a family are made when a reader is asked for and not
    // here. The captured reference stays valid after the return because the list of families is
    // static.
    kinds.push_back({family.name, [&family] { return std::make_unique<UsbReader>(family); }});
  }
  kinds.push_back({"ethernet", [] { return std::make_unique<EthernetReader>(); }});
  kinds.push_back({"discovery", [] { return std::make_unique<DiscoveryReader>(); }});
}
