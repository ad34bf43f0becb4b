/*
 * Plays the device's end of the USB protocol: messages of the host change its state and may give a
 * reply, and the passing of time yields blocks with the spots of the markers. A message is told
 * apart by its first byte; register writes land in one array and then go to a handler for the
 * family, which changes format, mask and running state of the imagers. Sending frames reads that
 * same state. Devices with an FPGA stay silent until an image has been uploaded, the imager
 * configured after it, and video started. A new image undoes the first two.
 */
#include "tools/simulated-cameras/usb/usb_device.h"

#include <zlib.h>

#include <algorithm>
#include <bit>
#include <cmath>
#include <nlohmann/json.hpp>
#include <numbers>
#include <stdexcept>

#include "tools/simulated-cameras/frame_clock.h"

namespace simulated_cameras {
namespace {

// The first byte of a host's message.
enum class UsbMessage : std::uint8_t {
  kLights = 0x10,
  kHoldFifo = 0x12,
  kReleaseFifo = 0x13,
  kVideo = 0x14,
  kThreshold = 0x15,
  kReadConfiguration = 0x17,
  kWriteRegister = 0x19,
  kBeginImage = 0x1B,
  kImagePiece = 0x1C,
  kReadStatus = 0x1D,
  kNumericDisplay = 0x1E,
  kReadRegister = 0x1F,
  kConfigureImager = 0x20,
  kWriteOspreyImager = 0x21,
  kWriteSerialBus = 0x23,
  kWriteImagerWord = 0x26,
  kWriteRegisterBits = 0x28,
  kMaskRuns = 0x29,
  kReadStorage = 0x2A,
  kWriteStorage = 0x2B,
};

// Unscoped, so that a reply's bytes can begin with one without a cast.
enum ReplyType : std::uint8_t {
  kStatusReply = 0x20,
  kConfigurationReply = 0x40,
  kStorageReply = 0x70
};

// Of the FPGA. Some have another meaning in an Osprey, a bar or a hub.
enum FpgaRegister : std::uint8_t {
  kVideoTypeRegister = 3,
  kQualityRegister = 5,
  kNumberRegister = 7,
  kLeftRegister = 8,
  kRightRegister = 9,
  kTopRegister = 10,
  kBottomRegister = 11,
  kFrameDecimationRegister = 12,
  kRunRegister = 16,
  kPeriodRegister = 18,  // microseconds
  kMaskRegister = 21,
  kGreyscaleDecimationRegister = 24,
  kOspreyMaskRegister = 27,
  kRateRegister = 32,
  kBarOptionsRegister = 2,
  kBarPeriodRegister = 33,
  // These numbers are also those of the video type and the left and right edges. WriteRegister
  // picks the handler by family, so the meanings don't meet.
  kHubPeriodRegister = 3,
  kHubExposureRegister = 8,
  kHubControlRegister = 9,
};

// Where the settings of a bar's imager are, by its index.
struct BarImagerPlaces {
  int shift;  // of its three bits in the registers that all share
  // The addresses of its own threshold register and of the first of its two mask registers.
  std::uint8_t threshold;
  std::uint8_t mask;
  int pipe;
};
// With 0x0123 in a shared register, imager 1 gets 1, imager 0 gets 2 and imager 2 gets 3.
constexpr BarImagerPlaces kBarImagers[] = {{4, 6, 30, 3}, {8, 5, 38, 2}, {0, 13, 21, 4}};

constexpr int kReplyPipe = 1, kFramePipe = 2;
constexpr std::size_t kStorageSize = 8192;

// The high byte comes first: 0x12, 0x34 is 0x1234. Callers must have checked that both bytes are
// there.
std::uint16_t WordAt(ByteView message, std::size_t at) {
  return static_cast<std::uint16_t>(message[at] << 8 | message[at + 1]);
}

std::string HexadecimalText(ByteView bytes) {
  constexpr char kDigits[] = "0123456789abcdef";
  std::string text;
  for (const std::uint8_t byte : bytes) {
    if (!text.empty()) text += ' ';
    text += {kDigits[byte >> 4], kDigits[byte & 15]};
  }
  return text;
}

// Both sums are built in one pass, and wrap. For "abc" an Osprey answers 0x4A26, from a plain sum
// of 0x26 and a sum of the sums of 0x4A; the others answer 0x0766.
std::uint16_t ImageChecksum(UsbFamily family, ByteView image) {
  std::uint16_t sum = 0;
  std::uint8_t low = 0, high = 0;
  for (const std::uint8_t byte : image) {
    sum = static_cast<std::uint16_t>((sum + byte) ^ (byte << 4));
    low += byte;
    high += low;
  }
  return family == UsbFamily::kOsprey ? static_cast<std::uint16_t>(high << 8 | low) : sum;
}

// Whole frames a second; the usual rate while no period has been written.
int RateOfPeriod(double ticks_per_second, int period, int usual) {
  return period == 0 ? usual : static_cast<int>(std::lround(ticks_per_second / period));
}

// Hosts write the edges one by one, so for a moment they may make no sense.
ImageWindow UsableWindow(ImageWindow window, const UsbModel& model) {
  // Left and top go first, since they are the lower bounds for right and bottom, and std::clamp
  // needs bounds in order. In a width of 640, left 700 and right 100 both become 639.
  window.left = std::clamp(window.left, 0, model.width - 1);
  window.top = std::clamp(window.top, 0, model.height - 1);
  window.right = std::clamp(window.right, window.left, model.width - 1);
  window.bottom = std::clamp(window.bottom, window.top, model.height - 1);
  return window;
}

// With its glow: a spot that is cut would have another centroid than its marker.
bool ShowsWholeSpot(const ImageWindow& window, const Sighting& sighting) {
  // The radius of a disc of this area and 3 pixels more. An area of 28.3 reaches about 6 pixels,
  // so a centre 5 pixels from an edge is left out.
  const double reach = std::sqrt(sighting.area / std::numbers::pi) + 3;
  const ImagePoint centre = sighting.centre;
  return centre.x - reach >= window.left && centre.x + reach <= window.right &&
         centre.y - reach >= window.top && centre.y + reach <= window.bottom;
}

}  // namespace

Bytes StorageWith(ByteView file) {
  Bytes storage;
  Append32(storage, 1);
  Append32(storage, static_cast<std::uint32_t>(file.size()));
  storage.insert(storage.end(), file.begin(), file.end());
  // Must come before the resize, which would silently cut a file that is too long.
  if (storage.size() > kStorageSize) throw std::runtime_error("No bar has so much storage.");
  storage.resize(kStorageSize);
  return storage;
}

// Starts as after power-up, with no image and all registers 0. Each imager refers to its optics
// inside the hardware, so that vector must not change while the device exists.
UsbDevice::UsbDevice(UsbHardware& hardware, Reporter report)
    : hardware_(hardware), model_(UsbModelOf(hardware.revision)), report_(std::move(report)) {
  const int mask_cell = model_.family == UsbFamily::kOsprey ? 1 : 3;  // pixels
  for (const UsbHardware::Optics& optics : hardware.imagers) {
    imagers_.push_back({optics,
                        UsbEncoder(model_, optics.number, optics.camera.light),
                        UsbMask(model_.width, model_.height, mask_cell),
                        {.window = {0, 0, model_.width - 1, model_.height - 1}}});
  }
}

int UsbDevice::pipe_count() const { return model_.family == UsbFamily::kBar ? 5 : 3; }

// ---- Messages ----

std::optional<UsbBlock> UsbDevice::Take(ByteView message) {
  Bytes reply;
  // Obey reads the first byte, so an empty message has to be caught before it. A message can be
  // both reported and answered: a request for the configuration that is too long still fills the
  // reply.
  if (message.empty() || !Obey(message, reply)) {
    Report("misread", {{"message", HexadecimalText(message)}});
  }
  if (reply.empty()) return std::nullopt;
  // The length in front counts itself, so a status of 6 bytes begins with 7.
  reply.insert(reply.begin(), static_cast<std::uint8_t>(reply.size() + 1));
  return UsbBlock{kReplyPipe, std::move(reply)};
}

bool UsbDevice::Obey(ByteView message, Bytes& reply) {
  const std::size_t size = message.size();
  switch (static_cast<UsbMessage>(message[0])) {
    case UsbMessage::kVideo:
      if (size != 2) return false;
      // Zero starts the video, and anything else stops it.
      for (Imager& imager : imagers_) SetRunning(imager, message[1] == 0);
      return true;
    case UsbMessage::kThreshold:
      if (size != 4) return false;
      for (Imager& imager : imagers_) imager.format.threshold = message[1];
      return true;
    case UsbMessage::kReadConfiguration:
      reply = Configuration();
      return size <= 2;
    case UsbMessage::kReadStatus:
      reply = Status();
      return size == 1;
    case UsbMessage::kReadRegister:
      if (size == 2) reply = RegisterValue(message[1]);
      return size == 2;
    case UsbMessage::kWriteRegister:
      if (size == 5) WriteRegister(message[1], WordAt(message, 3));
      return size == 5;
    case UsbMessage::kWriteRegisterBits: {
      if (size != 7) return false;
      const std::uint16_t bits = WordAt(message, 5);
      // Only the bits set in the last word change: 0x0012 with value 0x0300 and bits 0x0F00
      // becomes 0x0312.
      WriteRegister(message[1], (registers_[message[1]] & ~bits) | (WordAt(message, 3) & bits));
      return true;
    }
    case UsbMessage::kWriteOspreyImager:
      if (size != 6 || model_.family != UsbFamily::kOsprey) return false;
      WriteOspreyImagerRegister(WordAt(message, 1), WordAt(message, 3));
      return true;
    case UsbMessage::kBeginImage:
      ForgetImage();
      return size == 1 || size == 3;
    case UsbMessage::kImagePiece:
      return TakeImagePiece(message);
    case UsbMessage::kConfigureImager:
      // Sticks only when some of an image is there, so the host has to upload first.
      imager_configured_ = !fpga_image_.empty();
      return size == 1;
    case UsbMessage::kMaskRuns:
      return TakeMaskRuns(message);
    case UsbMessage::kReadStorage:
      return ReadStorage(message, reply);
    case UsbMessage::kWriteStorage:
      return WriteStorage(message);

    // What changes nothing of the markers' spots.
    case UsbMessage::kHoldFifo:
    case UsbMessage::kReleaseFifo:
      return size <= 2;
    case UsbMessage::kLights:
    case UsbMessage::kNumericDisplay:
      return size == 3;
    case UsbMessage::kWriteSerialBus:
      return size == 4 || size == 6;
    case UsbMessage::kWriteImagerWord:
      return size == 5 || size == 6;
  }
  return false;
}

Bytes UsbDevice::Configuration() const {
  Bytes reply{kConfigurationReply, hardware_.product_line, hardware_.sub_model};
  AppendBigEndian(reply, hardware_.serial, 3);
  reply.push_back(hardware_.revision);
  // Fills up with zeros, so that the next byte has its fixed place at index 19.
  reply.resize(19);
  // The low power setting where there is one, else the kind of interface.
  constexpr std::uint8_t kLowPower = 106;
  reply.push_back(model_.family == UsbFamily::kKestrelR2 ? kLowPower : 0);
  return reply;
}

// Nothing marks the end of an image but that the host asks for its checksum.
Bytes UsbDevice::Status() {
  // Taking the number of chunks sets it to 0, so asking again reports nothing until another piece
  // arrives.
  if (unreported_chunks_ > 0) {
    Report("upload", {{"image", "fpga"},
                      {"length", fpga_image_.size()},
                      {"chunks", std::exchange(unreported_chunks_, 0)},
                      {"crc32", crc32_z(0, fpga_image_.data(), fpga_image_.size())}});
  }
  const bool loaded = !fpga_image_.empty();
  Bytes reply{kStatusReply, 0, loaded};
  AppendBigEndian(reply, ImageChecksum(model_.family, fpga_image_), 2);
  // 0 without an image, 1 with one, 2 when the imager is configured too. It can't be configured
  // without an image.
  reply.push_back(loaded + imager_configured_);
  // The versions of firmware and FPGA, both 1.0.
  if (model_.family == UsbFamily::kOsprey) AppendBigEndian(reply, 0x0100'2000'0000, 6);
  return reply;
}

Bytes UsbDevice::RegisterValue(std::uint8_t address) const {
  // This address gives the number that the camera shows, whatever was written there. A hub has no
  // imager and answers with the stored value.
  const bool number = address == kNumberRegister && !imagers_.empty();
  Bytes reply{kStatusReply, 0, address};
  AppendBigEndian(reply, number ? imagers_.front().optics.number : registers_[address], 2);
  reply.push_back(0);
  return reply;
}

// The imagers keep their running state, so frames come again once a new image is there and the
// imager is configured.
void UsbDevice::ForgetImage() {
  fpga_image_.clear();
  unreported_chunks_ = 0;
  imager_configured_ = false;
}

bool UsbDevice::TakeImagePiece(ByteView message) {
  // The length leaves out the type and itself: 3 for a message of 5 bytes. The size is tested
  // first, since a shorter message may have no second byte.
  if (message.size() < 3 || message[1] != message.size() - 2) return false;
  fpga_image_.insert(fpga_image_.end(), message.begin() + 2, message.end());
  ++unreported_chunks_;
  return true;
}

bool UsbDevice::TakeMaskRuns(ByteView message) {
  constexpr std::size_t kHeader = 3, kRun = 4;
  // A remainder of 3 also makes sure that the header exists before it is read. Its last byte
  // counts words of 16 bits, two for each run, so one run makes 7 bytes with a 2 there.
  if (model_.family != UsbFamily::kOsprey || message.size() % kRun != kHeader ||
      message[1] != 0x1A || 2u * message[2] != message.size() - kHeader) {
    return false;
  }
  for (std::size_t at = kHeader; at < message.size(); at += kRun) {
    // A run packs three numbers into 32 bits, of 10, 11 and 11 bits. The bytes 01 42 18 64 hold 5,
    // 67 and 100.
    const int high = WordAt(message, at), low = WordAt(message, at + 2);
    imagers_.front().mask.Block({high >> 6, (high & 0x3F) << 5 | low >> 11, low & 0x7FF});
  }
  return true;
}

bool UsbDevice::ReadStorage(ByteView message, Bytes& reply) const {
  // The address stands before and after the length, and both must agree.
  if (message.size() != 6 || WordAt(message, 1) != WordAt(message, 4)) return false;
  const std::size_t address = WordAt(message, 1), length = message[3];
  // Reading up to the very end is fine: 16 bytes from 8176 fit into 8192, 17 don't.
  if (address + length > hardware_.storage.size()) return false;
  reply = {kStorageReply, message[1], message[2], message[3]};
  std::copy_n(hardware_.storage.begin() + address, length, std::back_inserter(reply));
  return true;
}

bool UsbDevice::WriteStorage(ByteView message) {
  constexpr std::size_t kHeader = 3, kPage = 32;
  if (message.size() != kHeader + kPage) return false;
  const std::size_t address = WordAt(message, 1);
  if (address + kPage > hardware_.storage.size()) return false;
  // Goes to the hardware and not to the device, so it is still there after the power was off.
  std::ranges::copy(message.subspan(kHeader), hardware_.storage.begin() + address);
  return true;
}

// ---- Registers ----

void UsbDevice::WriteRegister(std::uint8_t address, std::uint16_t value) {
  // Comes before the handlers, because those for masks and hubs read the array and not only the
  // value.
  registers_[address] = value;
  if (model_.family == UsbFamily::kHub || model_.family == UsbFamily::kBar) {
    Report("register", {{"register", address}, {"value", value}});
  }
  switch (model_.family) {
    case UsbFamily::kHub:
      WriteHubRegister(address, value);
      break;
    case UsbFamily::kBar:
      WriteBarRegister(address, value);
      break;
    case UsbFamily::kOsprey:
      WriteOspreyRegister(address, value);
      break;
    default:
      WriteCameraRegister(address, value);
  }
  // Comes after the handlers, so that the one for hubs still sees which register was written
  // before this one.
  last_register_ = address;
}

void UsbDevice::WriteCameraRegister(std::uint8_t address, std::uint16_t value) {
  UsbFormat& format = imagers_.front().format;
  if (address == kVideoTypeRegister) format.video = value;
  if (address == kQualityRegister) format.mjpeg_quality = value & 1;
  if (address == kGreyscaleDecimationRegister) format.greyscale_decimation = value;
  // Hosts count pixels from 1 and the window from 0, so right 640 becomes 639. A written 0 becomes
  // -1 here, which UsableWindow corrects when a frame is sent.
  if (address == kLeftRegister) format.window.left = value - 1;
  if (address == kRightRegister) format.window.right = value - 1;
  if (address == kTopRegister) format.window.top = value - 1;
  if (address == kBottomRegister) format.window.bottom = value - 1;
  WriteMaskRegister(imagers_.front(), kMaskRegister, address);
}

void UsbDevice::WriteOspreyRegister(std::uint8_t address, std::uint16_t value) {
  constexpr std::uint16_t kEnable = 257, kClear = 259;
  Imager& imager = imagers_.front();
  if (address == kVideoTypeRegister) imager.format.video = value;
  if (address == kQualityRegister) imager.format.mjpeg_quality = value & 3;
  if (address == kGreyscaleDecimationRegister) imager.format.greyscale_decimation = value;
  if (address == kRunRegister) SetRunning(imager, value != 0);
  if (address == kOspreyMaskRegister) {
    // Any value but these two switches the mask off.
    value == kClear ? imager.mask.Clear() : imager.mask.Enable(value == kEnable);
  }
}

void UsbDevice::WriteOspreyImagerRegister(int address, int value) {
  constexpr int kColumns = 256, kTop = 257, kBottom = 258;
  ImageWindow& window = imagers_.front().format.window;
  if (address == kColumns) {  // in groups of eight
    // The low byte is the first group and the high byte the last, which is included: 0x4F10 gives
    // columns 128 to 639.
    window.left = 8 * (value & 0xFF);
    window.right = 8 * (value >> 8) + 7;
  }
  if (address == kTop) window.top = value;
  if (address == kBottom) window.bottom = value;
}

void UsbDevice::WriteBarRegister(std::uint8_t address, std::uint16_t value) {
  for (Imager& imager : imagers_) {
    const BarImagerPlaces& places = kBarImagers[imager.optics.index];
    const int field = value >> places.shift & 7;
    if (address == kRunRegister) SetRunning(imager, field == 1);
    if (address == kVideoTypeRegister) imager.format.video = field;
    if (address == kGreyscaleDecimationRegister) imager.format.greyscale_decimation = field;
    if (address == kBarOptionsRegister) imager.format.mjpeg_quality = value >> 1 & 1;
    if (address == places.threshold) imager.format.threshold = static_cast<std::uint8_t>(value);
    WriteMaskRegister(imager, places.mask, address);
  }
  // Edges go to the first imager alone. Other addresses must stay away from the camera's handler:
  // 5, for one, is a threshold here but the quality there.
  if (address >= kLeftRegister && address <= kBottomRegister) WriteCameraRegister(address, value);
}

// Settings end with the control register. Only custom ones have the exposure just before it.
void UsbDevice::WriteHubRegister(std::uint8_t address, std::uint16_t value) {
  constexpr std::uint16_t kSoftwareTrigger = 1;
  constexpr double kTicksPerSecond = 520833;
  if (address != kHubControlRegister || value == kSoftwareTrigger) return;
  // Any other write to the control register ends the old pace, so without an exposure just before
  // it the cameras return to their own rate. With one, a period of 5208 ticks gives a pace of 100.
  pace_.reset();
  if (last_register_ == kHubExposureRegister) {
    pace_ = RateOfPeriod(kTicksPerSecond, registers_[kHubPeriodRegister], 100);
  }
}

// A word of the mask goes into a pair of registers: its index and two highest bits into the
// control register, then the rest into the next one.
void UsbDevice::WriteMaskRegister(Imager& imager, std::uint8_t control, std::uint8_t address) {
  // For example, 0x9005 in the control register enables the mask and chooses word 5 with highest
  // bits 01; 0x00FF in the next one then sets that word to 0x100FF. Callers pass every address,
  // and others do nothing.
  constexpr std::uint16_t kEnable = 0x8000, kClear = 0x4000, kIndex = 0x7FF;
  const std::uint16_t bits = registers_[control];
  if (address == control) {
    imager.mask.Enable(bits & kEnable);
    if (bits & kClear) imager.mask.Clear();
  } else if (address == control + 1) {
    imager.mask.SetWord(bits & kIndex, (bits >> 12 & 3) << 16 | registers_[address]);
  }
}

void UsbDevice::SetRunning(Imager& imager, bool running) {
  // Reports changes only, so starting a running imager again stays quiet.
  if (std::exchange(imager.running, running) == running) return;
  Report(running ? "started" : "stopped",
         {{"imager", imager.optics.index},
          {"video_type", imager.encoder.VideoFor(imager.format.video)},
          {"rate", OwnRate()}});
}

// ---- Frames ----

int UsbDevice::OwnRate() const {
  constexpr double kBarTicksPerSecond = 627000;
  switch (model_.family) {
    case UsbFamily::kOsprey:
      return RateOfPeriod(1e6, registers_[kPeriodRegister], model_.rate);
    case UsbFamily::kBar:
      return RateOfPeriod(kBarTicksPerSecond, registers_[kBarPeriodRegister], model_.rate);
    default:
      return model_.rate;
  }
}

// The rate register holds per cent of the full rate. A slower camera counts as before, and exposes
// one frame for so many counts.
int UsbDevice::RateFactor() const {
  const int rate = registers_[kRateRegister];
  // A register never written holds 0 and means the full rate. 26 to 50 give 2, and 1 to 25 give 4.
  return rate == 0 || rate > 50 ? 1 : rate > 25 ? 2 : 4;
}

// Of the counter, from one frame that is sent to the next.
int UsbDevice::FrameStep(const Imager& imager) const {
  // The register holds one less than the decimation, so 3 sends every fourth frame. Only 1, 2, 4,
  // 8 and 16 work; with others no frame is left out.
  const unsigned decimation = registers_[kFrameDecimationRegister] + 1u;
  const int step =
      RateFactor() * (std::has_single_bit(decimation) && decimation <= 16 ? decimation : 1);
  // The imagers of a bar share one JPEG encoder.
  const auto is_mjpeg = [](const Imager& other) {
    return other.encoder.VideoFor(other.format.video) == UsbVideo::kMjpeg;
  };
  // With three imagers set to MJPEG, each of them sends a third as often. Those that aren't
  // running count too.
  return is_mjpeg(imager) ? step * std::ranges::count_if(imagers_, is_mjpeg) : step;
}

TimePoint UsbDevice::SendDue(TimePoint now, std::optional<int> pace_of_hub,
                             const MarkerSource& markers, std::vector<UsbBlock>& blocks) {
  const bool has_fpga = model_.family != UsbFamily::kWholePixelTracker;
  if ((has_fpga && !imager_configured_) || std::ranges::none_of(imagers_, &Imager::running)) {
    // Forgets the count, so that the first frame after a start isn't taken for one already sent.
    // The caller has to ask again after later messages, as no time is given for them.
    last_frame_ = 0;
    return TimePoint::max();
  }
  const auto rate = static_cast<float>(pace_of_hub.value_or(OwnRate()));
  const std::uint64_t frame = FrameAt(now, rate);
  // A count is sent at most once, however often this is called. Only the newest one is looked at,
  // so a caller that skips a frame's time loses that frame.
  if (std::exchange(last_frame_, frame) != frame) {
    for (Imager& imager : imagers_) {
      if (imager.running) SendFrame(imager, frame, markers, blocks);
    }
  }
  return StartOf(frame + 1, rate);
}

void UsbDevice::SendFrame(Imager& imager, std::uint64_t frame, const MarkerSource& markers,
                          std::vector<UsbBlock>& blocks) {
  // A Kestrel's packet has the count at which the exposure began, and shows its end.
  const bool kestrel =
      model_.family == UsbFamily::kKestrel || model_.family == UsbFamily::kKestrelR2;
  // At a quarter of the rate, frame 103 carries count 100. It is sent because 100 is divisible by
  // 4, with the markers as they are at 103.
  const std::uint64_t counter = kestrel ? frame - (RateFactor() - 1) : frame;
  if (counter % FrameStep(imager) != 0) return;

  // Works on a copy, so that the edges stay as the host wrote them and make sense once the missing
  // ones arrive.
  UsbFormat format = imager.format;
  format.window = UsableWindow(format.window, model_);
  std::vector<Sighting> sightings;
  for (const Marker& marker : markers(frame % kFrameNumbers)) {
    const auto sighting = Observe(imager.optics.camera, marker);
    if (sighting && ShowsWholeSpot(format.window, *sighting) && !imager.mask.Hides(*sighting)) {
      sightings.push_back(*sighting);
    }
  }
  const bool bar = model_.family == UsbFamily::kBar;
  for (Bytes& block : imager.encoder.Encode(format, counter % kFrameNumbers, sightings)) {
    // A bar has a pipe for each imager, and the others send all frames through one.
    blocks.push_back({bar ? kBarImagers[imager.optics.index].pipe : kFramePipe, std::move(block)});
  }
}

void UsbDevice::Report(const char* event, nlohmann::json details) const {
  details["event"] = event;
  details["serial"] = hardware_.serial;
  report_(details);
}

}  // namespace simulated_cameras
