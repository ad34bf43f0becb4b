#include "camera-library/devices/diagnostics/console.h"

#include "camera-library/core/toolkit/text_compare.h"
#include "camera-library/core/toolkit/text_format.h"
#include "camera-library/core/toolkit/utilities.h"
#include "camera-library/devices/camera.h"
#include "camera-library/devices/diagnostics/console_commands.h"
#include "camera-library/devices/ethernet/net_socket.h"
#include "camera-library/devices/ethernet/wire.h"

namespace Vistrel {
namespace {

constexpr std::size_t kLongestConsoleText = 256;
constexpr std::size_t kLongestConsoleLine = 255;

std::string ConsoleLeader() {
  const Core::LocalTime now = Core::LocalTime::Now();
  return Core::Format("[%02i:%02i:%03i] ", now.minute, now.second, now.millisecond);
}

// Uses up one of the packets that are to be shown.
bool TakeShowing(std::atomic<int>& count) {
  int left = count;
  while (left > 0 && !count.compare_exchange_weak(left, left - 1)) {
  }
  return left != 0;
}

// An Ethernet device has a console of its own.
void PassLineToDevice(Camera& camera, const std::string& line) {
  constexpr std::size_t kTextOffset = 8;
  std::array<std::uint8_t, kTextOffset + kLongestConsoleLine + 1> record{};
  WriteLittle<std::uint16_t>(record, 0, wire::kConsoleLine);
  std::copy_n(line.begin(), std::min(line.size(), kLongestConsoleLine), &record[kTextOffset]);
  camera.WriteToEthernetInput(record);
}

}  // namespace

cModuleConsole::cModuleConsole() : commands_(ConsoleCommands()) {}

cModuleConsole::~cModuleConsole() { thread_.StopThread(); }

// ---- The camera's calls ----

void cModuleConsole::AttachedTo(FrameCamera* camera) {
  auto* const device = dynamic_cast<Camera*>(camera);
  // Whoever holds the lock is starting or stopping the thread, and may be waiting for this camera.
  const std::unique_lock attachment(attachment_lock_, std::try_to_lock);
  if (device == nullptr || !attachment || !IsDisconnected()) return;
  camera_ = device;
  port_ = mNextPort++;
  show_incoming_data_ = show_incoming_comm_ = 0;
  show_outgoing_comm_ = kEveryPacket;
  {
    std::lock_guard guard(lock_);
    socket_ = std::make_unique<cNetSocket>();
    socket_->Listen(port_);
  }
  thread_.StartThread([this, device](ThreadInfo&) { ConsoleProc(*device); });
  device->SetModuleSendCommData(true);
}

void cModuleConsole::RemovedFrom(FrameCamera* camera) {
  std::lock_guard attachment(attachment_lock_);
  if (camera != camera_) return;
  thread_.StopThread();
  camera_ = nullptr;
}

void cModuleConsole::IncomingData(FrameCamera* /*camera*/, Bytes data) {
  if (!TakeShowing(show_incoming_data_)) return;
  Print("== Incoming Data ========================== Byte Count: %8zu\r\n", data.size());
  DumpBlock(data);
}

void cModuleConsole::IncomingComm(FrameCamera* /*camera*/, Bytes data) {
  if (!TakeShowing(show_incoming_comm_)) return;
  Print("== Incoming Communication ================= Byte Count: %6zu\r\n", data.size());
  DumpBlock(data);
}

void cModuleConsole::OutgoingComm(FrameCamera* /*camera*/, Bytes data) {
  if (!TakeShowing(show_outgoing_comm_)) return;
  Print("== Outgoing Communication ================= Byte Count: %6zu\r\n", data.size());
  DumpBlock(data);
}

void cModuleConsole::IncomingDebugMsg(FrameCamera* /*camera*/, std::string_view text) {
  Print("%s\r\n", std::string(text).c_str());
}

// ---- Output ----

void cModuleConsole::Print(const char* format, ...) {
  va_list arguments;
  va_start(arguments, format);
  OutputText(ConsoleLeader() + Core::FormatAtMost(kLongestConsoleText, format, arguments));
  va_end(arguments);
}

void cModuleConsole::PrintNoLeader(const char* format, ...) {
  va_list arguments;
  va_start(arguments, format);
  OutputText(Core::FormatAtMost(kLongestConsoleText, format, arguments));
  va_end(arguments);
}

// Sent in one piece: this runs on the thread that decodes the frames.
void cModuleConsole::DumpBlock(Bytes data) {
  constexpr std::size_t kRow = 16;  // bytes
  const std::string leader = ConsoleLeader();
  std::string dump;
  for (std::size_t i = 0; i < data.size(); ++i) {
    const std::size_t column = i % kRow;
    if (column == 0) dump.append(leader).append(Core::Format("%04zX ", i));
    if (column % 4 == 0) dump.append(column == 8 ? "  " : " ");
    char digits[3];
    Core::Hex8BitValue(data[i], digits);
    dump.append(digits).append(" ");
    if (column == kRow - 1 || i + 1 == data.size()) dump.append("\r\n");
  }
  OutputText(dump);
}

void cModuleConsole::OutputText(std::string_view text) {
  std::lock_guard guard(lock_);
  if (socket_ == nullptr) return;
  socket_->Send(text);
  last_activity_.CatchUp();
  prompt_pending_ = true;
}

// ---- The console's thread ----

void cModuleConsole::ConsoleProc(Camera& camera) {
  std::string line;
  bool connected = false;
  for (; !thread_.StopRequested(); Core::SleepMilliseconds(5)) {
    if (connected) PromptWhenQuiet(camera, line);
    const std::optional<cNetSocket::Event> event = socket_->NextEvent();
    if (!event) continue;
    if (event->code == cNetSocket::kDisconnected) break;
    if (event->code == cNetSocket::kDataReceived) TakeTyped(event->data, line);
    if (event->code == cNetSocket::kConnected) {
      connected = true;
      Print("Lumora Device Debug Console\r\n");
      Print("Device: %s\r\n", camera.Name().c_str());
      Print("Type 'help' for command list\r\n\r\n");
    }
  }
  std::unique_ptr<cNetSocket> withdrawn;  // waits for its thread after the lock is free again
  std::lock_guard guard(lock_);
  withdrawn = std::move(socket_);
}

void cModuleConsole::PromptWhenQuiet(const Camera& camera, const std::string& line) {
  constexpr double kQuiet = 0.25;  // seconds
  std::unique_lock guard(lock_);
  if (!prompt_pending_ || last_activity_.Elapsed() <= kQuiet) return;
  guard.unlock();
  Print("Camera #%d> %s", camera.Serial(), line.c_str());
  guard.lock();
  prompt_pending_ = false;
}

void cModuleConsole::TakeTyped(std::string_view typed, std::string& line) {
  for (const unsigned char byte : typed) {
    if (thread_.StopRequested()) return;
    if (byte == '\r') {
      OutputText("");  // a prompt follows, also when the line prints nothing
      ProcessCommand(std::exchange(line, {}));
    } else if (byte >= ' ') {
      if (line.size() < kLongestConsoleLine) line += static_cast<char>(byte);
    } else if (byte != '\n') {
      return;
    }
  }
}

bool cModuleConsole::KeepsRunning() {
  std::lock_guard guard(lock_);
  if (socket_ == nullptr) return false;
  const std::optional<cNetSocket::Event> event = socket_->NextEvent();
  if (event && event->code == cNetSocket::kDisconnected) thread_.RequestStop();
  return !thread_.StopRequested();
}

void cModuleConsole::ProcessCommand(const std::string& line) {
  Camera* const camera = camera_;
  if (camera == nullptr) return;
  if (line == "help" || line == "?") {
    PrintHelp(*camera);
    return;
  }
  if (line == "exit" || line == "quit") {
    Print("Shutting down...\r\n");
    thread_.RequestStop();
    return;
  }
  const cCommandArguments arguments(line);
  if (arguments.Count() == 0) return;
  const auto command = std::ranges::find_if(commands_, [&](const auto& candidate) {
    return CaselessStringEqual(candidate->Name(), arguments.Text(0));
  });
  if (command != commands_.end()) {
    try {
      (*command)->Execute(*this, *camera, arguments);
    } catch (const std::exception& refusal) {
      Print("%s\r\n", refusal.what());
    }
  } else if (camera->IsEthernet()) {
    PassLineToDevice(*camera, line);
  } else {
    Print("Unknown command: Type 'help' for a list of available commands.\r\n");
  }
}

void cModuleConsole::PrintHelp(Camera& camera) {
  Print("Device Console Available Command List:\r\n");
  Print("Command        Description\r\n");
  Print("==================================================================\r\n");
  for (const auto& command : commands_) command->PrintHelp(*this, camera);
  Print("help           Show available commands\r\n");
  Print("?              Show available commands\r\n");
  Print("quit           Shutdown console\r\n");
  Print("exit           Shutdown console\r\n");
}

}  // namespace Vistrel
