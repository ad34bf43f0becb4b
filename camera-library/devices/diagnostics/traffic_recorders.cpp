#include "camera-library/devices/diagnostics/traffic_recorders.h"

#include "camera-library/core/frames/bitmap.h"
#include "camera-library/core/frames/bitmap_fonts.h"
#include "camera-library/core/toolkit/text_format.h"
#include "camera-library/core/toolkit/utilities.h"
#include "camera-library/devices/camera.h"

namespace Vistrel {

bool cTrafficRecorder::OpenFile() {
  // Opening it again would empty it.
  if (!IsOpen() && !failed_) {
    clock_.CatchUp();
    file_ = std::fopen(name_.c_str(), "wbe");
  }
  return IsOpen();
}

void cTrafficRecorder::CloseFile() {
  std::lock_guard guard(lock_);
  if (std::FILE* const file = file_.exchange(nullptr)) std::fclose(file);
}

void cTrafficRecorder::Write(std::string_view head, Bytes body) {
  std::FILE* const file = file_;
  if (file == nullptr) return;
  std::fwrite(head.data(), 1, head.size(), file);
  if (!body.empty()) std::fwrite(body.data(), 1, body.size(), file);
  failed_ = std::fflush(file) != 0 || std::ferror(file) != 0;
  if (failed_) CloseFile();
}

void cTrafficRecorder::ShowNotice(const FrameCamera& camera, Bitmap& bitmap, std::string_view text,
                                  int pixels_from_bottom) const {
  if (!IsOpen() || !camera.TextOverlay()) return;
  constexpr int kWhite = 0xFFFFFF;
  bitmap.Print(bitmap.PixelWidth() / 2 - kSmallFont.advance / 2 * static_cast<int>(text.size()),
               bitmap.PixelHeight() - pixels_from_bottom, std::string(text).c_str(), kWhite);
}

// ---- The binary file ----

void cModuleFileOutput::IncomingData(FrameCamera* /*camera*/, Bytes data) {
  std::lock_guard guard(lock_);
  if (!OpenFile()) return;
  std::array<std::uint8_t, 16> head{};
  WriteLittle(head, 0, static_cast<std::int32_t>(data.size()));
  WriteLittle(head, 8, SecondsSinceOpening());
  Write({reinterpret_cast<const char*>(head.data()), head.size()}, data);
}

void cModuleFileOutput::FrameRasterize(FrameCamera* camera, Frame* /*frame*/, Bitmap& bitmap) {
  ShowNotice(*camera, bitmap, "Recording to file", 20);
}

// ---- The log ----

void cModuleLogger::IncomingData(FrameCamera* camera, Bytes data) {
  Log(*camera, "Incoming Data =============", data, false);
}

void cModuleLogger::IncomingComm(FrameCamera* camera, Bytes data) {
  Log(*camera, "Incoming Communication ====", data, true);
}

void cModuleLogger::OutgoingComm(FrameCamera* camera, Bytes data) {
  Log(*camera, "Outgoing Communication ====", data, true);
}

void cModuleLogger::FrameRasterize(FrameCamera* camera, Frame* /*frame*/, Bitmap& bitmap) {
  ShowNotice(*camera, bitmap, "Logging camera data and communication to file", 30);
}

void cModuleLogger::Log(const FrameCamera& camera, const char* title, Bytes data, bool with_bytes) {
  std::lock_guard guard(lock_);
  if (!IsOpen()) {
    if (!OpenFile()) return;
    const auto* const device = dynamic_cast<const Camera*>(&camera);
    const std::string path = device != nullptr ? device->DevicePath() : std::string();
    Write("Camera Name: " + camera.Name() + "    Path: " + path + "\n\n");
    DumpBlock(data);
  }
  Write(Core::Format("==== %s Time Stamp: %4.3f ====== Byte Count: %zu\n", title,
                     SecondsSinceOpening(), data.size()));
  if (with_bytes) DumpBlock(data);
}

void cModuleLogger::DumpBlock(Bytes data) {
  constexpr std::size_t kRow = 16;  // bytes
  std::string dump;
  for (std::size_t i = 0; i < data.size(); ++i) {
    if (i % kRow == 0) dump += Core::Format("%04zX ", i);
    char digits[3];
    Core::Hex8BitValue(data[i], digits);
    dump.append(digits).append("  ");
    if (i % kRow == kRow - 1 || i + 1 == data.size()) dump += '\n';
  }
  std::lock_guard guard(lock_);
  Write(dump + '\n');
}

}  // namespace Vistrel
