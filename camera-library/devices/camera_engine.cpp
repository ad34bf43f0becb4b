// The road of a camera's commands: the queue, the thread that runs them, and the device's replies.
#include <chrono>
#include <thread>

#include "camera-library/devices/camera.h"
#include "camera-library/devices/camera_command.h"

namespace Vistrel {
namespace {

using namespace std::chrono_literals;

constexpr auto kReplyLimit = 3000ms;
constexpr int kLargeQueue = 50;  // commands

// The queue is emptied in one step, and the commands are completed from the collection that came
// out of it.
void CompleteAll(Queue<std::shared_ptr<cCameraCommand>>& queue) {
  for (const auto& command : queue.TakeAll()) command->ForceComplete();
}

}  // namespace

// The first command starts the thread. The lock spans both the check of engine_stopped_ and the
// push, so a command either gets into the queue before StopCommandThread sets the flag, and is run
// or completed there, or it is completed here on the caller's thread.
void Camera::SendCommand(std::shared_ptr<cCameraCommand> command) {
  command->SetCameraReference(this);
  bool thread_failed = false;
  {
    std::lock_guard guard(engine_mutex_);
    if (!engine_stopped_ && !command_thread_.IsThreadRunning()) {
      thread_failed =
          !command_thread_.StartThread([this](ThreadInfo& thread) { CommandEngineProc(thread); });
      if (!thread_failed) command_thread_.SetHighestPropriority();
    }
    if (!engine_stopped_ && !thread_failed) {
      command_queue_.Push(std::move(command));
      return;
    }
  }
  // Nobody may wait for a command that never runs.
  command->ForceComplete();
  if (thread_failed) IncomingDebugMsg("Unable to start the command thread");
}

void Camera::StopCommandThread() {
  {
    std::lock_guard guard(engine_mutex_);
    engine_stopped_ = true;
  }
  // A second caller waits here until the first one is through. RequestStop has to come before
  // Wake, or the thread could wake, see no stop and go back to waiting.
  std::call_once(command_thread_stopped_, [this] {
    command_thread_.RequestStop();
    command_queue_.Wake();
    command_thread_.StopThread();
    CompleteAll(command_queue_);
    CompleteAll(response_queue_);
  });
}

void Camera::CommandEngineProc(ThreadInfo& thread) {
  std::vector<std::shared_ptr<cCameraCommand>> unfinished;
  for (;;) {
    // Nothing is queued any more once the thread is to stop, so the last round leaves nothing.
    const bool last_round = thread.StopRequested();
    if (!last_round) command_queue_.Wait();
    for (;;) {
      ReportAlive();
      const std::shared_ptr<cCameraCommand> command = command_queue_.Pop();
      if (command == nullptr) break;
      RunCommand(command);
      // Such a command stays open while those behind it run, and is asked again once the queue has
      // run empty.
      if (command->CompletesWithEmptyQueue()) unfinished.push_back(command);
    }
    if (last_round) break;
    std::erase_if(unfinished, [](const auto& command) { return command->IsComplete(); });
    // The exchange clears the flag even when no restart follows, and several errors that arrive
    // before this point lead to a single restart.
    if (host_error_pending_.exchange(false) && restart_after_host_error_ && !IsDisconnected()) {
      Attempt([this] { RestartDataPipe(); });
    }
  }
  for (const auto& command : unfinished) command->ForceComplete();
}

void Camera::RunCommand(const std::shared_ptr<cCameraCommand>& command) {
  // Queued before it runs, so that a fast reply finds it.
  if (command->ExpectedResponsePacketType() != 0 && IsAnswering()) response_queue_.Push(command);
  ExecuteCommand(*command);
  // A command that completes with an empty queue must not be waited for here: this very thread has
  // to empty the queue, so the wait could only run into the 3000 ms limit and give the device up.
  if (command->WaitForCompletion() && !command->CompletesWithEmptyQueue()) {
    WaitForCompletion(*command);
  }
}

void Camera::WaitForCompletion(cCameraCommand& command) {
  const auto limit = std::chrono::steady_clock::now() + kReplyLimit;
  while (!command.IsComplete() && IsAnswering() && !command_thread_.StopRequested()) {
    if (std::chrono::steady_clock::now() > limit) {
      GiveDeviceUp();
      break;
    }
    std::this_thread::sleep_for(1ms);
  }
  // Reached after a reply, a lost device, a stop request and the limit alike, so the command is
  // complete on every way out.
  command.ForceComplete();
}

void Camera::ExecuteCommand(cCameraCommand& command) {
  const bool done = Attempt([&] { command.Execute(); });
  // What failed gets no reply. An initialisation goes on with the settings that the device took.
  if (!done && !command.CompletesWithEmptyQueue()) command.ForceComplete();
}

void Camera::ReportAlive() {
  Health().Report(HealthMonitor::kAlive, 0.5, "Alive");
  if (command_queue_.Size() > kLargeQueue) {
    Health().Report(HealthMonitor::kLargeCommandQueue, 0.5, "Large Camera Command Queue");
  }
}

void Camera::GiveDeviceUp() {
  // IncomingDisconnect empties the command queue, so a close command that was sent before it could
  // be dropped without running.
  IncomingDisconnect();
  SendCommand(std::make_shared<cCommand_CloseInput>());
}

bool Camera::IsAnswering() const {
  // Read once, so that the pointer that is tested is also the one that is used.
  const cInputBase* const input = input_;
  return input != nullptr && !input->IsDisconnected() && !IsDisconnected();
}

void Camera::RestartDataPipe() {
  std::this_thread::sleep_for(50ms);
  Internal_AbortDataPipe();
  Internal_ResetDataPipe();
}

// ---- From the device ----

void Camera::IncomingDisconnect() {
  // Only the call that changes the state empties the queues; a repeated disconnect leaves alone
  // what was queued since, such as the close command.
  if (state_.exchange(eCameraState::kDisconnected) == eCameraState::kDisconnected) return;
  CompleteAll(command_queue_);
  CompleteAll(response_queue_);
}

}  // namespace Vistrel
