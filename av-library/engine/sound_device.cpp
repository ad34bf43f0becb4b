#include "av-library/engine/sound_device.h"

#include <gst/app/gstappsrc.h>

#include <condition_variable>
#include <future>
#include <mutex>
#include <utility>

namespace mediaweave {

using namespace std::chrono_literals;

namespace {

// On a thread that is left behind when it hangs; the result is false then.
bool Close(std::shared_ptr<GstElement> pipeline) {
  constexpr auto kLongestClosing = 1s;
  std::packaged_task<void()> close(
      [pipeline = std::move(pipeline)] { gst_element_set_state(pipeline.get(), GST_STATE_NULL); });
  const std::future<void> closed = close.get_future();
  std::thread(std::move(close)).detach();
  return closed.wait_for(kLongestClosing) == std::future_status::ready;
}

}  // namespace

struct SoundDevice::Shared : std::enable_shared_from_this<Shared> {
  enum class Wish { kRest, kRun, kEnd };
  enum class Condition { kResting, kRunning, kFailed };

  Shared(Builder build, std::chrono::seconds patience, Report report)
      : build(std::move(build)), patience(patience), report(std::move(report)) {}
  void Work();
  // Whether it has failed.
  bool RunUntilUnwanted(std::unique_lock<std::mutex>& lock);
  Ref<GstElement> Build();
  void OnMessage(GstMessage* message);
  void Fail(const std::string& problem);

  const Builder build;
  const std::chrono::seconds patience;
  std::mutex report_mutex;
  Report report;  // empty once nobody listens

  std::mutex mutex;  // for all below; never held while a device is opened, started or closed
  std::condition_variable changed;
  Wish wish = Wish::kRest;
  Condition condition = Condition::kResting;
  Ref<GstElement> pipeline;  // stays between two runs, with what its filters have been set to
  bool has_ended = false;
};

void SoundDevice::Shared::Fail(const std::string& problem) {
  std::unique_lock lock(mutex);
  const bool ran = std::exchange(condition, Condition::kFailed) == Condition::kRunning;
  lock.unlock();
  changed.notify_all();
  std::lock_guard report_lock(report_mutex);
  if (ran && report) report(problem);
}

void SoundDevice::Shared::OnMessage(GstMessage* message) {
  const GstMessageType type = GST_MESSAGE_TYPE(message);
  if (type == GST_MESSAGE_ERROR) Fail(ErrorTextOf(message));
  if (type == GST_MESSAGE_EOS) Fail("It has ended.");
  if (type != GST_MESSAGE_ASYNC_DONE) return;
  std::lock_guard lock(mutex);
  if (condition == Condition::kResting) condition = Condition::kRunning;
  changed.notify_all();
}

Ref<GstElement> SoundDevice::Shared::Build() {
  Ref<GstElement> device = build();
  if (!device) return nullptr;
  // One that hangs outlives this object.
  HandleMessages(device.get(), [self = weak_from_this()](GstMessage* message) {
    if (const auto shared = self.lock()) shared->OnMessage(message);
  });
  gst_pipeline_use_clock(GST_PIPELINE(device.get()),
                         Ref<GstClock>(gst_system_clock_obtain()).get());
  return device;
}

void SoundDevice::Shared::Work() {
  constexpr auto kRetryAfter = 1s;
  std::unique_lock lock(mutex);
  while (wish != Wish::kEnd) {
    if (wish == Wish::kRest) {
      changed.wait(lock);
      continue;
    }
    Ref<GstElement> device = Hold(pipeline.get());
    lock.unlock();
    if (!device) device = Build();
    lock.lock();
    pipeline = Hold(device.get());
    lock.unlock();
    const auto start =
        device ? gst_element_set_state(device.get(), GST_STATE_PLAYING) : GST_STATE_CHANGE_FAILURE;
    lock.lock();
    if (start == GST_STATE_CHANGE_FAILURE) condition = Condition::kFailed;
    // Otherwise the first sample of a microphone is awaited.
    if (start == GST_STATE_CHANGE_SUCCESS && condition == Condition::kResting) {
      condition = Condition::kRunning;
    }
    changed.notify_all();
    const bool has_failed = RunUntilUnwanted(lock);
    if (!has_failed) condition = Condition::kResting;
    lock.unlock();
    const bool is_closed = !device || Close(std::move(device));
    lock.lock();
    if (has_failed || !is_closed) pipeline.reset();
    if (!has_failed) continue;
    changed.wait_for(lock, kRetryAfter, [this] { return wish == Wish::kEnd; });
    condition = Condition::kResting;
  }
  has_ended = true;
  changed.notify_all();
}

bool SoundDevice::Shared::RunUntilUnwanted(std::unique_lock<std::mutex>& lock) {
  const auto has_failed = [this] { return condition == Condition::kFailed; };
  do {
    changed.wait(lock, [&] { return wish != Wish::kRun || has_failed(); });
  } while (wish == Wish::kRest && !has_failed() &&
           changed.wait_for(lock, patience, [&] { return wish != Wish::kRest || has_failed(); }));
  return has_failed();
}

SoundDevice::SoundDevice(Builder build, std::chrono::seconds patience, Report report)
    : shared_(std::make_shared<Shared>(std::move(build), patience, std::move(report))),
      thread_([shared = shared_] { shared->Work(); }) {}

SoundDevice::~SoundDevice() {
  constexpr auto kLongestFarewell = 500ms;
  {
    std::lock_guard lock(shared_->report_mutex);
    shared_->report = nullptr;
  }
  std::unique_lock lock(shared_->mutex);
  shared_->wish = Shared::Wish::kEnd;
  shared_->changed.notify_all();
  const bool has_ended =
      shared_->changed.wait_for(lock, kLongestFarewell, [this] { return shared_->has_ended; });
  lock.unlock();
  has_ended ? thread_.join() : thread_.detach();
}

void SoundDevice::Run(bool on) {
  std::lock_guard lock(shared_->mutex);
  shared_->wish = on ? Shared::Wish::kRun : Shared::Wish::kRest;
  shared_->changed.notify_all();
}

bool SoundDevice::WaitForStart(std::chrono::milliseconds limit) {
  std::unique_lock lock(shared_->mutex);
  shared_->changed.wait_for(lock, limit,
                            [this] { return shared_->condition != Shared::Condition::kResting; });
  return shared_->condition != Shared::Condition::kFailed;
}

Ref<GstElement> SoundDevice::Pipeline() const {
  std::lock_guard lock(shared_->mutex);
  return Hold(shared_->pipeline.get());
}

void PassOn(GstBuffer* sound, GstCaps* type, GstClockTimeDiff time, GstElement* input) {
  if (!input) return;
  gst_app_src_set_caps(GST_APP_SRC(input), type);
  if (GST_STATE(input) != GST_STATE_PLAYING) return;
  const GstClockTimeDiff running_time = time - gst_element_get_base_time(input);
  if (running_time < 0) return;
  GstBuffer* timed = gst_buffer_copy(sound);  // shares the samples
  timed->pts = running_time;
  timed->dts = GST_CLOCK_TIME_NONE;
  gst_app_src_push_buffer(GST_APP_SRC(input), timed);
}

}  // namespace mediaweave
