/*
 * Connects USB devices to their listeners and keeps the list of plugged-in ones. An input leaves
 * the free state through OpenPipes and never returns to it, so a device that works again gets a
 * new cInputUSB. Readers pass replies and data up through IncomingData, while Write runs on the
 * caller's thread. control_mutex_ orders opening, ending and the starts and stops of readers;
 * write_mutex_ orders writes. Enumerate matches the manager's devices with the known inputs and
 * swaps in the new list.
 */
#include "camera-library/devices/usb/input_usb.h"

#include <algorithm>
#include <chrono>
#include <thread>
#include <utility>

#include "camera-library/core/frames/frame.h"
#include "camera-library/core/toolkit/text_compare.h"
#include "camera-library/devices/usb/usb_path.h"

using Vistrel::CameraUSBIOReader;
using Vistrel::UsbDevice;
using Vistrel::UsbFailure;

namespace {

constexpr std::size_t kLargeDataBlock = Vistrel::Frame::kMaxPacketBytes;
constexpr std::size_t kSmallDataBlock = 32768;
constexpr std::size_t kReplyBlock = 16384;

std::string OpenFailureSentence(const UsbDevice& device, const UsbFailure& failure) {
  const std::string subject = std::string("The ") + Vistrel::FindUsbProduct(device.ID())->name +
                              " on USB port " + UsbPlaceText(device.Place()) + " can't be opened: ";
  switch (failure.kind) {
    case UsbFailure::kNoPermission:
      return subject + "there is no permission, which the udev rule 70-kinetra.rules gives.";
    case UsbFailure::kHeld:
      return subject + "another program holds it.";
    case UsbFailure::kGone:
      // An empty sentence makes UnavailableDevices leave the device out.
      return {};
    default:
      return subject + failure.text + '.';
  }
}

}  // namespace

// ---- The life of a connection ----

cInputUSB::cInputUSB(const UsbDevice& device)
    : path_(UsbPath(device.Place(), device.ID())), device_(device) {}

void cInputUSB::Advance(State state) {
  // A failed exchange loads the current state into `present`, so the loop ends once another thread
  // has got as far or further. A late thread can't move the state back.
  State present = state_;
  while (present < state && !state_.compare_exchange_weak(present, state)) {
  }
}

std::string cInputUSB::Problem() const {
  std::lock_guard guard(problem_mutex_);
  return problem_;
}

void cInputUSB::Open() {
  // A device that has just been plugged in needs a moment.
  if (state_ == State::kFree) std::this_thread::sleep_for(std::chrono::milliseconds(200));
  if (!OpenPipes(defer_data_readers_)) Disconnect();
}

bool cInputUSB::OpenPipes(bool defer_data_readers) {
  std::lock_guard guard(control_mutex_);
  // Only a free input opens. A repeated call just tells whether it is open, and a failed one isn't
  // tried again here.
  if (state_ != State::kFree) return state_ == State::kOpen;
  std::optional<UsbFailure> failure = handle_.Open(*device_);
  if (!failure) failure = StartReadersLocked(defer_data_readers);
  if (!failure) {
    Advance(State::kOpen);
    return true;
  }
  {
    std::lock_guard problem_guard(problem_mutex_);
    // Comes before EndLocked, which resets the device that the sentence is made from.
    problem_ = OpenFailureSentence(*device_, *failure);
  }
  EndLocked(failure->kind == UsbFailure::kGone ? State::kGone : State::kFailed);
  return false;
}

// Opens a temporary input to see whether the failure has passed. On true, Enumerate puts a new
// input in this one's place; an input that hasn't failed gives false and is kept.
bool cInputUSB::IsWorthAnotherTry(const UsbDevice& device) {
  if (state_ != State::kFailed) return false;
  Disconnect();  // the device object may not have heard of it yet
  Close();
  cInputUSB trial(device);
  const bool opened = trial.OpenPipes(false);
  if (trial.state_ == State::kGone) Advance(State::kGone);
  std::lock_guard guard(problem_mutex_);
  // Replaces the old sentence with the trial's, which is empty if the trial opened.
  problem_ = trial.Problem();
  return opened;
}

void cInputUSB::Unplug() {
  Disconnect();
  End(State::kGone);
}

void cInputUSB::End(State state) {
  std::lock_guard guard(control_mutex_);
  EndLocked(state);
}

// The caller holds control_mutex_. The state changes first, so that new writes return 0; taking
// write_mutex_ for a moment then waits for a write under way, which still uses the handle. The
// readers stop before the handle closes.
void cInputUSB::EndLocked(State state) {
  Advance(state);
  { std::lock_guard wait_for_a_writer(write_mutex_); }
  reply_reader_.Stop();
  data_reader_.Stop();
  for (CameraUSBIOReader& reader : extra_readers_) reader.Stop();
  handle_.Close();
  device_.reset();
}

cParentDevice cInputUSB::ParentDevice() const {
  std::lock_guard guard(control_mutex_);
  return device_ ? device_->Parent() : cParentDevice();
}

// ---- Its pipes ----

cInputUSB::Endpoints cInputUSB::AssignEndpoints(const std::vector<int>& all) {
  // Pipes 1 to 5 give data on 4 and extras on 3 and 5. A pipe that is missing stays 0, which the
  // other methods take as none.
  if (all.size() == 5) return {all[0], all[1], all[3], {all[2], all[4]}};
  if (all.size() >= 3) return {all[0], all[1], all[2]};
  if (all.size() == 2) return {all[0], all[1]};
  return {};
}

std::optional<UsbFailure> cInputUSB::StartReadersLocked(bool defer_data_readers) {
  endpoints_ = AssignEndpoints(handle_.Endpoints());
  if (endpoints_.reply == 0) {
    return UsbFailure{UsbFailure::kOther, "it has no pipes for commands and replies"};
  }
  // While the data readers are deferred the size stays 0, until StartDataReaders chooses one.
  // StartReading does nothing before that.
  if (!defer_data_readers) largest_data_block_ = kLargeDataBlock;
  auto failure = reply_reader_.Start(handle_, endpoints_.reply, kReplyBlock, *this);
  if (!failure && !defer_data_readers) failure = StartDataReadersLocked();
  return failure;
}

std::optional<UsbFailure> cInputUSB::StartDataReadersLocked() {
  std::optional<UsbFailure> failure;
  const auto start = [&](CameraUSBIOReader& reader, int endpoint) {
    // After the first failure the remaining readers aren't started.
    if (endpoint == 0 || failure) return;
    failure = reader.Start(handle_, endpoint, largest_data_block_, *this);
  };
  start(data_reader_, endpoints_.data);
  start(extra_readers_[0], endpoints_.extra[0]);
  start(extra_readers_[1], endpoints_.extra[1]);
  return failure;
}

void cInputUSB::StartDataReaders(bool large) {
  std::unique_lock guard(control_mutex_);
  // The first choice holds: a later call with another `large` doesn't change the size.
  if (largest_data_block_ == 0) largest_data_block_ = large ? kLargeDataBlock : kSmallDataBlock;
  const bool started = handle_.IsOpen() && !StartDataReadersLocked();
  // Disconnect calls the listener, which may call back into methods that take control_mutex_, so
  // the lock must be free by then.
  guard.unlock();
  if (!started) Disconnect();
}

void cInputUSB::StopReading() {
  std::lock_guard guard(control_mutex_);
  // Replies and the extra pipes go on.
  data_reader_.Stop();
}

void cInputUSB::StartReading() {
  std::unique_lock guard(control_mutex_);
  if (!handle_.IsOpen() || endpoints_.data == 0 || largest_data_block_ == 0) return;
  data_reader_.Stop();  // a pipe can't be reset while reads are queued on it
  handle_.ResetPipe(endpoints_.data);
  const auto failure = data_reader_.Start(handle_, endpoints_.data, largest_data_block_, *this);
  guard.unlock();
  if (failure) Disconnect();
}

int cInputUSB::Write(Bytes data) {
  std::lock_guard guard(write_mutex_);
  // Checked under write_mutex_, so that EndLocked can't close the handle between this check and
  // the write.
  if (state_ != State::kOpen) return 0;
  if (handle_.Write(endpoints_.writer, data)) return static_cast<int>(data.size());
  // One failed write ends the connection for writing: later calls return 0, although the pipe is
  // reset.
  Advance(State::kFailed);
  reply_reader_.Fail();
  handle_.ResetPipe(endpoints_.writer);
  return 0;
}

bool cInputUSB::HasWaitingData(int imager) {
  // Imager 0 has the main data pipe, 1 and 2 the extra ones; `at` throws for a number beyond them.
  return (imager == 0 ? data_reader_ : extra_readers_.at(imager - 1)).HasWaitingData();
}

// ---- From the device ----

void cInputUSB::SetImagerReceiver(int imager, cInputListener* receiver) {
  // ToReceiver holds this lock during its calls, so another thread that changes a receiver waits
  // until a running call has ended.
  std::lock_guard guard(listener_lock_);
  receivers_.at(imager - 1) = receiver;
}

template <typename Deliver>
void cInputUSB::ToReceiver(int pipe, Deliver&& deliver) {
  std::lock_guard guard(listener_lock_);
  // An extra pipe without a receiver of its own falls through to the main listener, like the main
  // data and the replies.
  for (std::size_t i = 0; i < receivers_.size(); ++i) {
    if (pipe == endpoints_.extra[i] && receivers_[i] != nullptr) return deliver(*receivers_[i]);
  }
  ToListener(deliver);
}

void cInputUSB::IncomingData(int pipe, Bytes data) {
  const bool is_reply = pipe == endpoints_.reply;
  ToReceiver(pipe, [&](cInputListener& receiver) {
    is_reply ? receiver.IncomingComm(data) : receiver.IncomingData(data);
  });
}

bool cInputUSB::ShouldDataWait(int pipe) {
  bool waits = false;
  if (pipe != endpoints_.reply) {
    ToReceiver(pipe, [&](cInputListener& receiver) { waits = receiver.ShouldDataWait(); });
  }
  return waits;
}

void cInputUSB::Disconnect() {
  // The state changes before the listener hears of it, so a write from within the callback returns
  // 0.
  Advance(State::kFailed);
  ToListener([](cInputListener& listener) { listener.IncomingDisconnect(); });
}

void cInputUSB::XACTError() {
  ToListener([](cInputListener& listener) { listener.IncomingXACTError(); });
}

// ---- The manager ----

InputManagerUSB::~InputManagerUSB() {
  // With the listener detached first, the unplugging below isn't reported to it.
  Attach(nullptr);
  for (const PluggedIn& known : CopyInputs()) known.input->Unplug();
  {
    std::lock_guard guard(input_mutex_);
    inputs_.clear();
  }
  if (devices_ != nullptr) Vistrel::cUSBCameraManager::DestroyInstance();
}

void InputManagerUSB::Enumerate() {
  Vistrel::cUSBCameraManager& manager = Vistrel::cUSBCameraManager::X();
  // Only the first call registers. The pointer is stored before that, so DeviceRemoved finds it
  // set.
  if (devices_.exchange(&manager) == nullptr) manager.SetListener(this);
  const std::vector<PluggedIn> known = CopyInputs();
  std::vector<PluggedIn> inputs;
  for (const UsbDevice& device : manager.Devices()) {
    const auto found = std::ranges::find(known, device, &PluggedIn::device);
    // A known device keeps its input, and with it the state and listener, unless a new try has
    // just succeeded.
    if (found != known.end() && !found->input->IsWorthAnotherTry(device)) {
      inputs.push_back(*found);
    } else {
      inputs.push_back({device, std::make_shared<cInputUSB>(device)});
    }
  }
  {
    std::lock_guard guard(input_mutex_);
    inputs_ = inputs;
  }
  for (const PluggedIn& before : known) {
    // Runs after the swap and without input_mutex_, as Unplug calls listeners.
    if (!std::ranges::count(inputs, before.device, &PluggedIn::device)) before.input->Unplug();
  }
}

std::vector<InputManagerUSB::PluggedIn> InputManagerUSB::CopyInputs() const {
  std::lock_guard guard(input_mutex_);
  return inputs_;
}

std::shared_ptr<cInputUSB> InputManagerUSB::InputAt(int index) const {
  std::lock_guard guard(input_mutex_);
  return index >= 0 && index < std::ssize(inputs_) ? inputs_[index].input : nullptr;
}

cInputBase* InputManagerUSB::GetInput(int index) {
  const std::shared_ptr<cInputUSB> input = InputAt(index);
  // An input that has a listener or was ever opened isn't offered again. The caller gets a plain
  // pointer and no share in the ownership.
  const bool is_free = input != nullptr && input->Listener() == nullptr &&
                       input->GetState() == cInputUSB::State::kFree;
  return is_free ? input.get() : nullptr;
}

int InputManagerUSB::GetInputCount() {
  std::lock_guard guard(input_mutex_);
  return static_cast<int>(inputs_.size());
}

void InputManagerUSB::GetInputInfo(int index, cInputObject& info) {
  // Stays 0 for an index out of range or a path that matches no product.
  info.deviceType = 0;
  const std::shared_ptr<cInputUSB> input = InputAt(index);
  if (input == nullptr) return;
  const std::string path = input->DevicePath();
  for (const Vistrel::UsbProduct& product : Vistrel::kUsbProducts) {
    if (CaselessContains(UsbIDText(product.id), path)) info.deviceType = product.device_type;
  }
}

std::vector<std::string> InputManagerUSB::UnavailableDevices() const {
  std::vector<std::string> sentences;
  for (const PluggedIn& known : CopyInputs()) {
    if (std::string problem = known.input->Problem(); !problem.empty()) {
      sentences.push_back(std::move(problem));
    }
  }
  return sentences;
}

void InputManagerUSB::DeviceConnected() {
  ToListener([](cInputManagerListener& listener) { listener.DeviceConnected(); });
}

// Their device objects must hear of it, whether the listener scans or not.
void InputManagerUSB::DeviceRemoved() {
  const std::vector<UsbDevice> present = devices_.load()->Devices();
  for (const PluggedIn& known : CopyInputs()) {
    // The input stays in the list, no longer free, until the next Enumerate drops it.
    if (!std::ranges::count(present, known.device)) known.input->Unplug();
  }
  ToListener([](cInputManagerListener& listener) { listener.DeviceRemoved(); });
}
