#pragma once

#include <atomic>
#include <memory>
#include <mutex>
#include <string>
#include <vector>

#include "camera-library/core/modules/camera_module.h"
#include "camera-library/core/toolkit/precision_time_base.h"
#include "camera-library/core/toolkit/thread_info.h"

class cNetSocket;

namespace Vistrel {

class Camera;
class cCommandLineCommand;

// A text console for servicing one camera, over TCP. Attached to a camera, it waits on a port of
// its own for one client, shows the camera's traffic and runs the commands that "help" lists. It
// ends with that client, and must be removed before its camera goes.
//
// It can write the camera's registers and files and asks for no login, so it listens on 127.0.0.1
// only. A client that doesn't read loses text, but holds nothing up.
class cModuleConsole : public cCameraModule {
 public:
  static constexpr int kEveryPacket = -1;

  cModuleConsole();
  ~cModuleConsole() override;

  int Port() const { return port_; }  // 0 before it is attached
  bool IsDisconnected() const { return !thread_.IsThreadRunning(); }

  // How many of the next packets are shown. Attaching starts with all outgoing ones and no others.
  void ShowIncomingData(int count) { show_incoming_data_ = count; }
  void ShowIncomingComm(int count) { show_incoming_comm_ = count; }
  void ShowOutgoingComm(int count) { show_outgoing_comm_ = count; }
  void OutgoingCommDisplay(bool on) { ShowOutgoingComm(on ? kEveryPacket : 0); }

  // At most 256 characters, with or without the time before them. For any thread.
  [[gnu::format(printf, 2, 3)]] void Print(const char* format, ...);
  [[gnu::format(printf, 2, 3)]] void PrintNoLeader(const char* format, ...);
  void DumpBlock(Bytes data);

  // Runs one line as if it had been typed. Does nothing without a camera.
  void ProcessCommand(const std::string& line);
  // For a command that takes long: false once the console is removed or its client has gone. What
  // is typed meanwhile is dropped.
  bool KeepsRunning();

  void AttachedTo(FrameCamera* camera) override;
  void RemovedFrom(FrameCamera* camera) override;
  void IncomingData(FrameCamera* camera, Bytes data) override;
  void IncomingComm(FrameCamera* camera, Bytes data) override;
  void OutgoingComm(FrameCamera* camera, Bytes data) override;
  void IncomingDebugMsg(FrameCamera* camera, std::string_view text) override;

 private:
  void ConsoleProc(Camera& camera);
  void TakeTyped(std::string_view typed, std::string& line);
  void PromptWhenQuiet(const Camera& camera, const std::string& line);
  void PrintHelp(Camera& camera);
  void OutputText(std::string_view text);

  static inline std::atomic<int> mNextPort{12010};

  const std::vector<std::unique_ptr<cCommandLineCommand>> commands_;
  std::atomic<Camera*> camera_{nullptr};
  std::atomic<int> port_{0};
  std::atomic<int> show_incoming_data_{0};
  std::atomic<int> show_incoming_comm_{0};
  std::atomic<int> show_outgoing_comm_{kEveryPacket};

  std::mutex attachment_lock_;  // one start or stop of the thread at a time
  std::mutex lock_;             // guards the next three; no other is taken but the socket's own
  std::unique_ptr<cNetSocket> socket_;  // while the thread runs
  bool prompt_pending_ = false;
  cPrecisionTimeBase last_activity_;

  ThreadInfo thread_;
};

}  // namespace Vistrel
