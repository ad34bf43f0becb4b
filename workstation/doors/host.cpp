/*
 * Keeps the host in charge, a headless one until SetHost() puts another in its place, and builds
 * the blocking WaitForDisk() on a coroutine.
 */
#include "workstation/doors/host.h"

#include <atomic>

#include "workstation/base/log.h"
#include "workstation/doors/disk_steps.h"

namespace {

class HeadlessHost : public Host {
 public:
  void ShowMessage(const std::string& text) override { LogWarning("%s", text.c_str()); }
  Answer AskYesNoCancel(const std::string& question) override {
    LogWarning("%s", question.c_str());
    return Answer::kCancel;
  }
  std::optional<std::string> ChooseVideoCodec(const std::vector<std::string>& /*codecs*/,
                                              std::string_view preferred) override {
    // Nobody can choose, so the preferred codec is taken without a look at the list; the empty
    // optional would mean a cancelled choice.
    return std::string(preferred);
  }
};

HeadlessHost headless_host;
std::atomic<Host*> current_host{&headless_host};

}  // namespace

void Host::WaitForDisk(const std::string& what, const std::function<void()>& work,
                       const std::function<double()>& get_share) {
  // The coroutine reaches `work` through this lambda object, so the lambda must outlive it; as a
  // local it lasts until Wait() has returned.
  const auto do_it = [&]() -> DiskSteps { co_await OnDisk(work); };
  do_it().Wait(what, get_share);
}

Host& GetHost() { return *current_host; }
void SetHost(Host* host) { current_host = host != nullptr ? host : &headless_host; }
