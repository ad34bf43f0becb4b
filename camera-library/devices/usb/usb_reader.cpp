/*
 * Runs the thread of one read pipe, which takes ended reads from a queue, joins them into blocks
 * and hands these to the listener. Stop and Fail both interrupt the queue to get the thread out of
 * its wait; only the stop request tells a wanted end from the loss of the device.
 */
#include "camera-library/devices/usb/usb_reader.h"

#include <chrono>
#include <thread>
#include <utility>

#include "camera-library/devices/usb/block_joiner.h"

namespace Vistrel {

std::optional<UsbFailure> CameraUSBIOReader::Start(UsbHandle& handle, int endpoint,
                                                   std::size_t largest_block,
                                                   cUSBListener& listener) {
  if (thread_.IsThreadRunning()) return std::nullopt;
  // A thread that ended by itself has left its queue behind, which must go before a new one is
  // set.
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
  // The request has to come before the interruption: otherwise the woken thread could find none
  // and report a disconnection.
  thread_.RequestStop();
  Fail();
  thread_.StopThread();
  // Declared before the guard and so destroyed after it.
  std::unique_ptr<UsbReadQueue> reads;  // cancelled outside the lock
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

}  // namespace Vistrel
