#pragma once

#include <optional>
#include <string>
#include <string_view>
#include <vector>

// Messages that the program's main window handles. The numbers are its contract with modules.
enum class HostMessage : int {
  kDeviceRecording = 3187,  // the synchronisation device has started or stopped a recording
  kRefreshTakes = 32908,    // takes were added, removed or renamed
};

// How the capture reaches whoever sits in front of it. The workstation's shell implements it;
// without a window there is the headless host, which writes messages to the log and never asks
// back.
class Host {
 public:
  virtual ~Host() = default;

  // One clear sentence for the user, to be confirmed.
  virtual void ShowMessage(const std::string& text) = 0;
  // Shown while something takes its time; calls may nest.
  virtual void BeginWait() {}
  virtual void EndWait() {}
  // Delivered later, on the user interface's thread; any thread may post.
  virtual void PostMessage(HostMessage /*message*/, int /*value*/ = 0) {}
  // Lets the user choose one of several codecs; empty when the user cancels.
  virtual std::optional<std::string> ChooseVideoCodec(const std::vector<std::string>& codecs,
                                                      std::string_view preferred) = 0;
};

// The host in charge; the headless one until another is set. Null sets the headless one again.
Host& GetHost();
void SetHost(Host* host);

// Shows that the program is busy, for as long as it exists.
class WaitCursor {
 public:
  WaitCursor() { GetHost().BeginWait(); }
  ~WaitCursor() { GetHost().EndWait(); }
  WaitCursor(const WaitCursor&) = delete;
  WaitCursor& operator=(const WaitCursor&) = delete;
};
