#include "camera-library/devices/ethernet/input_manager_ethernet.h"

#include <algorithm>
#include <chrono>
#include <mutex>
#include <thread>
#include <utility>

#include "camera-library/core/frames/camera_traits.h"

namespace {

constexpr int kScanPauseSteps = 20;  // 2 s
constexpr std::chrono::milliseconds kScanPauseStep{100};

// What the device classes are chosen by, from the revision that a device announces. An unknown one
// is taken for the first Ethernet camera.
int DeviceType(int revision) {
  constexpr int kFirstRevision = 11;
  const Vistrel::CameraTraits& traits = Vistrel::TraitsOf(revision);
  return traits.is_ethernet ? traits.device_type : Vistrel::TraitsOf(kFirstRevision).device_type;
}

}  // namespace

InputManagerEthernet::InputManagerEthernet(AdapterSource list_adapters, int device_port)
    : list_adapters_(std::move(list_adapters)), device_port_(device_port) {
  scan_thread_.StartThread([this](ThreadInfo& thread) { AdapterScanProc(thread); });
}

InputManagerEthernet::~InputManagerEthernet() {
  Attach(nullptr);
  scan_thread_.StopThread();
  adapters_.clear();
  for (std::unique_ptr<cInputEthernet>& input : inputs_) {
    if (!input->IsWaitingForDeviceObject()) KeepForGood(std::move(input));
  }
}

cInputBase* InputManagerEthernet::GetInput(int index) { return FindWaitingInput(index); }

int InputManagerEthernet::GetInputCount() {
  std::lock_guard guard(input_lock_);
  return static_cast<int>(inputs_.size());
}

void InputManagerEthernet::GetInputInfo(int index, cInputObject& info) {
  const cInputEthernet* input = FindWaitingInput(index);
  info.deviceType = DeviceType(input != nullptr ? input->DeviceRevision() : 0);
}

void InputManagerEthernet::AdapterScanProc(ThreadInfo& thread) {
  while (!thread.StopRequested()) {
    RefreshAdapters();
    for (int step = 0; step < kScanPauseSteps && !thread.StopRequested(); ++step) {
      std::this_thread::sleep_for(kScanPauseStep);
      ReportLosses();
    }
  }
}

void InputManagerEthernet::ReportLosses() {
  std::ptrdiff_t losses;
  {
    std::lock_guard guard(input_lock_);
    losses = std::count_if(inputs_.begin(), inputs_.end(),
                           [](const auto& input) { return input->TakeLossNotice(); });
  }
  for (; losses > 0; --losses) {
    ToListener([](cInputManagerListener& listener) { listener.DeviceRemoved(); });
  }
}

void InputManagerEthernet::RefreshAdapters() {
  const auto present = list_adapters_();
  if (!present) return;
  std::erase_if(adapters_, [&](const std::unique_ptr<cEthernetAdapter>& known) {
    return std::find(present->begin(), present->end(), known->Adapter()) == present->end();
  });
  for (const NetworkAdapter& adapter : *present) {
    const bool known = std::any_of(adapters_.begin(), adapters_.end(),
                                   [&](const auto& entry) { return entry->Adapter() == adapter; });
    if (known) continue;
    auto entry = std::make_unique<cEthernetAdapter>(
        adapter, [this](std::unique_ptr<cInputEthernet> input) { AddInput(std::move(input)); },
        [this] { ToListener([](cInputManagerListener& listener) { listener.DeviceExpected(); }); },
        device_port_);
    // One that can't listen is tried again by the next scan.
    if (entry->IsListening()) adapters_.push_back(std::move(entry));
  }
}

void InputManagerEthernet::AddInput(std::unique_ptr<cInputEthernet> input) {
  {
    std::lock_guard guard(input_lock_);
    inputs_.push_back(std::move(input));
  }
  ToListener([](cInputManagerListener& listener) { listener.DeviceConnected(); });
}

// Null when a device object has the connection already, or had it.
cInputEthernet* InputManagerEthernet::FindWaitingInput(int index) {
  cInputEthernet* input = nullptr;
  {
    std::lock_guard guard(input_lock_);
    if (index < 0 || index >= static_cast<int>(inputs_.size())) return nullptr;
    input = inputs_[static_cast<std::size_t>(index)].get();
  }
  return input->IsWaitingForDeviceObject() ? input : nullptr;
}
