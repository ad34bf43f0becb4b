#include "camera-library/devices/usb/input_usb.h"

#include <algorithm>
#include <chrono>
#include <thread>
#include <utility>

#include "camera-library/core/toolkit/text_compare.h"

// ---- An input ----

cInputUSB::cInputUSB(const Vistrel::CameraManagerCamera& device) : device_(device) {
  device_.Bind(*this);
}

void cInputUSB::Open() {
  // A device that has just been plugged in needs a moment.
  if (!ended_) std::this_thread::sleep_for(std::chrono::milliseconds(200));
  device_.Open(defer_data_readers_);
}

void cInputUSB::Close() {
  device_.Pipes().Close();
  ended_ = true;
}

int cInputUSB::Write(Bytes data) { return ended_ ? 0 : device_.Pipes().Write(data); }

void cInputUSB::StopReading() { device_.Pipes().StopReading(); }

void cInputUSB::StartReading() {
  if (!device_.Pipes().StartReading()) Disconnect();
}

void cInputUSB::StartDataReaders(bool large) {
  if (!device_.Pipes().StartDataReaders(large)) Disconnect();
}

void cInputUSB::SetImagerReceiver(int imager, cInputListener* receiver) {
  std::lock_guard guard(listener_lock_);
  receivers_.at(imager - 1) = receiver;
}

template <typename Deliver>
void cInputUSB::ToReceiver(int pipe, Deliver&& deliver) {
  const std::array<int, 2>& extra = device_.Pipes().Addresses().extra;
  std::lock_guard guard(listener_lock_);
  for (std::size_t i = 0; i < receivers_.size(); ++i) {
    if (pipe == extra[i] && receivers_[i] != nullptr) return deliver(*receivers_[i]);
  }
  ToListener(deliver);
}

void cInputUSB::IncomingData(int pipe, Bytes data) {
  const bool is_reply = pipe == device_.Pipes().Addresses().reply;
  ToReceiver(pipe, [&](cInputListener& receiver) {
    is_reply ? receiver.IncomingComm(data) : receiver.IncomingData(data);
  });
}

bool cInputUSB::ShouldDataWait(int pipe) {
  bool waits = false;
  if (pipe != device_.Pipes().Addresses().reply) {
    ToReceiver(pipe, [&](cInputListener& receiver) { waits = receiver.ShouldDataWait(); });
  }
  return waits;
}

void cInputUSB::Disconnect() {
  ToListener([](cInputListener& listener) { listener.IncomingDisconnect(); });
  ended_ = true;
}

void cInputUSB::XACTError() {
  ToListener([](cInputListener& listener) { listener.IncomingXACTError(); });
}

// ---- The manager ----

InputManagerUSB::~InputManagerUSB() {
  Attach(nullptr);
  if (devices_ != nullptr) Vistrel::cUSBCameraManager::DestroyInstance();
  for (std::unique_ptr<cInputUSB>& input : inputs_) KeepForGood(std::move(input));
}

void InputManagerUSB::Enumerate() {
  std::lock_guard guard(input_mutex_);
  Vistrel::cUSBCameraManager& manager = Vistrel::cUSBCameraManager::X();
  if (devices_.exchange(&manager) == nullptr) manager.SetListener(this);
  for (const Vistrel::CameraManagerCamera& device : manager.CopyDevices()) {
    const bool has_input = std::ranges::any_of(inputs_, [&](const auto& input) {
      return input->DeviceNumber() == device.Number() && !input->HasEnded();
    });
    if (!has_input) inputs_.push_back(std::make_unique<cInputUSB>(device));
  }
}

cInputUSB* InputManagerUSB::InputAt(int index) {
  std::lock_guard guard(input_mutex_);
  return index >= 0 && index < std::ssize(inputs_) ? inputs_[index].get() : nullptr;
}

cInputBase* InputManagerUSB::GetInput(int index) {
  cInputUSB* const input = InputAt(index);
  return input != nullptr && input->Listener() == nullptr && !input->HasEnded() ? input : nullptr;
}

int InputManagerUSB::GetInputCount() {
  std::lock_guard guard(input_mutex_);
  return static_cast<int>(inputs_.size());
}

void InputManagerUSB::GetInputInfo(int index, cInputObject& info) {
  info.deviceType = 0;
  const cInputUSB* const input = InputAt(index);
  if (input == nullptr) return;
  const std::string path = input->DevicePath();
  for (const Vistrel::UsbProduct& product : Vistrel::kUsbProducts) {
    if (CaselessContains(UsbIDText(product.id), path)) info.deviceType = product.device_type;
  }
}

std::vector<std::string> InputManagerUSB::UnavailableDevices() const {
  std::vector<std::string> sentences;
  const Vistrel::cUSBCameraManager* const manager = devices_;
  if (manager == nullptr) return sentences;
  for (const Vistrel::CameraManagerCamera& device : manager->CopyDevices()) {
    if (std::string problem = device.Problem(); !problem.empty()) {
      sentences.push_back(std::move(problem));
    }
  }
  return sentences;
}

void InputManagerUSB::DeviceConnected() {
  ToListener([](cInputManagerListener& listener) { listener.DeviceConnected(); });
}

void InputManagerUSB::DeviceRemoved() {
  ToListener([](cInputManagerListener& listener) { listener.DeviceRemoved(); });
}
