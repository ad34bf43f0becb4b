/*
 * Runs the pipes of an open device: commands go out through Write, and each reader has a thread
 * that joins what it reads into blocks and hands them to the listener. Open starts the reply
 * reader, then the data readers unless they are deferred, and allows writing last. A reader whose
 * reads end without a requested stop calls Disconnect. The control mutex puts opening, starting
 * and closing in order, while Write takes only the write mutex. After Close, Open fails with
 * kGone.
 */
#include "camera-library/devices/usb/usb_pipes.h"

#include <chrono>
#include <thread>
#include <utility>

#include "camera-library/core/frames/frame.h"
#include "camera-library/devices/usb/block_joiner.h"

namespace Vistrel {
namespace {

constexpr std::size_t kLargeDataBlock = Frame::kMaxPacketBytes;
constexpr std::size_t kSmallDataBlock = 32768;
constexpr std::size_t kReplyBlock = 16384;

UsbPipes::Endpoints AssignEndpoints(const std::vector<int>& all) {
  // Goes by position; 0 stands for a pipe that the device lacks. Of five endpoints the third and
  // fifth are the extra ones; of four the last stays unused.
  if (all.size() == 5) return {all[0], all[1], all[3], {all[2], all[4]}};
  if (all.size() >= 3) return {all[0], all[1], all[2]};
  if (all.size() == 2) return {all[0], all[1]};
  return {};
}

}  // namespace

// ---- A reader ----

std::optional<UsbFailure> CameraUSBIOReader::Start(UsbHandle& handle, int endpoint,
                                                   std::size_t largest_block,
                                                   cUSBListener& listener) {
  if (thread_.IsThreadRunning()) return std::nullopt;
  // Clears away the queue of a run that ended by itself.
  Stop();
  BlockJoiner joiner(largest_block);
  auto reads = std::make_unique<UsbReadQueue>(handle, endpoint, joiner.ReadSize());
  if (reads->Refusal()) return reads->Refusal();
  {
    std::lock_guard guard(mutex_);
    reads_ = std::move(reads);
  }
  const bool started = thread_.StartThread([=, this, &listener](ThreadInfo& thread) mutable {
    Bytes read;
    // Needs no lock for reads_, since Stop takes it away only after StopThread.
    while (reads_->Next(read) == UsbReadQueue::Result::kData) {
      joiner.Add(read, [&](Bytes block) { listener.IncomingData(endpoint, block); });
      // Without any lock, so that whoever asks something of the device isn't held up.
      while (!thread.StopRequested() && listener.ShouldDataWait(endpoint)) {
        std::this_thread::sleep_for(std::chrono::milliseconds(1));
      }
    }
    if (!thread.StopRequested()) listener.Disconnect();
  });
  if (!started) return UsbFailure{UsbFailure::kOther, "the system has no thread to give"};
  thread_.SetHighestPropriority();
  return std::nullopt;
}

void CameraUSBIOReader::Stop() {
  // Requested before Fail wakes the thread, which would otherwise take the interruption for a lost
  // device and call Disconnect.
  thread_.RequestStop();
  Fail();
  thread_.StopThread();
  std::unique_ptr<UsbReadQueue> reads;  // cancelled outside the lock
  // Declared after reads, so it unlocks before the old queue is destroyed, which may wait for
  // callbacks.
  std::lock_guard guard(mutex_);
  reads.swap(reads_);
}

bool CameraUSBIOReader::HasWaitingData() {
  std::lock_guard guard(mutex_);
  return reads_ != nullptr && reads_->HasData();
}

void CameraUSBIOReader::Fail() {
  std::lock_guard guard(mutex_);
  if (reads_ != nullptr) reads_->Interrupt();
}

// ---- The pipes of a device ----

std::optional<UsbFailure> UsbPipes::Open(const UsbDevice& device, bool defer_data_readers) {
  std::lock_guard guard(control_mutex_);
  if (closed_) return UsbFailure{UsbFailure::kGone, {}};
  if (handle_.IsOpen()) return std::nullopt;
  if (auto failure = handle_.Open(device)) return failure;

  const auto give_up = [this](UsbFailure failure) {
    CloseLocked();
    return failure;
  };
  endpoints_ = AssignEndpoints(handle_.Endpoints());
  if (endpoints_.reply == 0) {
    return give_up({UsbFailure::kOther, "it has no pipes for commands and replies"});
  }
  if (!defer_data_readers) largest_data_block_ = kLargeDataBlock;
  auto failure = reply_reader_.Start(handle_, endpoints_.reply, kReplyBlock, listener_);
  if (!failure && !defer_data_readers) failure = StartDataReadersLocked();
  if (failure) return give_up(*failure);
  std::lock_guard write_guard(write_mutex_);
  // Comes last, so that no command goes out before the reader for its reply has started.
  writable_ = true;
  return std::nullopt;
}

bool UsbPipes::StartDataReaders(bool large) {
  std::lock_guard guard(control_mutex_);
  // The first choice stays: after a start with small blocks, 32768 also holds for a later call
  // that asks for large ones.
  if (largest_data_block_ == 0) largest_data_block_ = large ? kLargeDataBlock : kSmallDataBlock;
  return handle_.IsOpen() && !StartDataReadersLocked();
}

std::optional<UsbFailure> UsbPipes::StartDataReadersLocked() {
  std::optional<UsbFailure> failure;
  const auto start = [&](CameraUSBIOReader& reader, int endpoint) {
    // The first failure keeps the remaining readers from starting.
    if (endpoint == 0 || failure) return;
    failure = reader.Start(handle_, endpoint, largest_data_block_, listener_);
  };
  start(data_reader_, endpoints_.data);
  start(extra_readers_[0], endpoints_.extra[0]);
  start(extra_readers_[1], endpoints_.extra[1]);
  return failure;
}

void UsbPipes::StopReading() {
  std::lock_guard guard(control_mutex_);
  data_reader_.Stop();
}

bool UsbPipes::StartReading() {
  std::lock_guard guard(control_mutex_);
  // Nothing to restart counts as success. The block size is 0 until Open or StartDataReaders has
  // chosen one.
  if (!handle_.IsOpen() || endpoints_.data == 0 || largest_data_block_ == 0) return true;
  data_reader_.Stop();  // a pipe can't be reset while reads are queued on it
  handle_.ResetPipe(endpoints_.data);
  return !data_reader_.Start(handle_, endpoints_.data, largest_data_block_, listener_);
}

int UsbPipes::Write(Bytes data) {
  std::lock_guard guard(write_mutex_);
  if (!writable_) return 0;
  if (handle_.Write(endpoints_.writer, data)) return static_cast<int>(data.size());
  // After a failed write no more are tried, and Fail ends the reply reader's loop, which then
  // calls Disconnect unless a stop was requested.
  writable_ = false;
  reply_reader_.Fail();
  handle_.ResetPipe(endpoints_.writer);
  return 0;
}

void UsbPipes::Close() {
  std::lock_guard guard(control_mutex_);
  CloseLocked();
}

void UsbPipes::CloseLocked() {
  closed_ = true;
  {
    // Waits for a running Write, so that the handle isn't closed under it. The readers stop before
    // the handle closes, because their queued transfers use it.
    std::lock_guard guard(write_mutex_);
    writable_ = false;
  }
  reply_reader_.Stop();
  data_reader_.Stop();
  for (CameraUSBIOReader& reader : extra_readers_) reader.Stop();
  handle_.Close();
}

}  // namespace Vistrel
