/*
 * Wraps libusb: finds devices, reports arrivals and removals, opens and configures a device, and
 * moves bytes over its endpoints. UsbContext runs one event thread, on which both the hotplug
 * notices and Finished are called. A read goes from Submit through Finished to Next, which gives
 * out its bytes and queues it again on the following call. The destructor of a read queue waits
 * for callbacks from the event thread, so the context must still be running then.
 */
#include "camera-library/devices/usb/usb_layer.h"

#include <libusb.h>

#include <algorithm>
#include <chrono>
#include <thread>
#include <utility>

namespace Vistrel {
namespace {

constexpr int kInterface = 0;
constexpr unsigned kWriteLimit = 1000;  // milliseconds

libusb_device_descriptor DescriptorOf(libusb_device* device) {
  libusb_device_descriptor descriptor{};
  libusb_get_device_descriptor(device, &descriptor);
  return descriptor;
}

std::string SerialOf(libusb_device* device) {
  libusb_device_handle* handle = nullptr;
  const std::uint8_t index = DescriptorOf(device).iSerialNumber;
  // Index 0 means that the device has no serial string. A negative length, which is an error,
  // becomes an empty text below.
  if (index == 0 || libusb_open(device, &handle) != LIBUSB_SUCCESS) return {};
  unsigned char text[256];
  const int length = libusb_get_string_descriptor_ascii(handle, index, text, sizeof text);
  libusb_close(handle);
  return std::string(text, text + std::max(length, 0));
}

UsbFailure FailureOf(int error) {
  const char* const text = libusb_strerror(error);
  switch (error) {
    case LIBUSB_ERROR_ACCESS:
      return {UsbFailure::kNoPermission, text};
    case LIBUSB_ERROR_BUSY:
      return {UsbFailure::kHeld, text};
    case LIBUSB_ERROR_NO_DEVICE:
      return {UsbFailure::kGone, text};
    case LIBUSB_ERROR_NO_MEM:
      return {UsbFailure::kOther,
              "the other USB devices leave no room for its transfers in the system's memory"};
    default:
      return {UsbFailure::kOther, text};
  }
}

}  // namespace

// ---- Devices ----

UsbDevice::UsbDevice(libusb_context* context, libusb_device* device)
    : context_(context), device_(libusb_ref_device(device), libusb_unref_device) {}

UsbID UsbDevice::ID() const {
  const libusb_device_descriptor descriptor = DescriptorOf(device_.get());
  return {descriptor.idVendor, descriptor.idProduct};
}

UsbPlace UsbDevice::Place() const {
  std::uint8_t ports[7];  // USB allows no deeper tree
  // Negative on an error and 0 for a root hub; the ports are empty in both cases.
  const int count = libusb_get_port_numbers(device_.get(), ports, sizeof ports);
  return {libusb_get_bus_number(device_.get()), {ports, ports + std::max(count, 0)}};
}

cParentDevice UsbDevice::Parent() const {
  // libusb knows parents only while somebody holds a list.
  libusb_device** list = nullptr;
  if (libusb_get_device_list(context_, &list) < 0) return {};
  cParentDevice parent;
  if (libusb_device* const hub = libusb_get_parent(device_.get())) {
    parent.id = UsbDevice(context_, hub).ID();
    const UsbProduct* const product = FindUsbProduct(parent.id);
    if (product != nullptr && product->device_type == kJunctraPorts) parent.serial = SerialOf(hub);
  }
  // The 1 also drops the list's references to its devices, so the hub is used only before this.
  libusb_free_device_list(list, 1);
  return parent;
}

// ---- The context ----

std::unique_ptr<UsbContext> UsbContext::Create() {
  libusb_context* context = nullptr;
  if (libusb_init(&context) != LIBUSB_SUCCESS) return nullptr;
  return std::unique_ptr<UsbContext>(new UsbContext(context));
}

UsbContext::UsbContext(libusb_context* context) : context_(context) {
  event_thread_.StartThread([this](ThreadInfo& thread) {
    while (!thread.StopRequested()) {
      const int result = libusb_handle_events(context_);
      // An interruption is how the destructor wakes this loop, not an error.
      if (result != LIBUSB_SUCCESS && result != LIBUSB_ERROR_INTERRUPTED) {
        std::this_thread::sleep_for(std::chrono::milliseconds(10));  // it may well fail again
      }
    }
  });
  event_thread_.SetHighestPropriority();
}

UsbContext::~UsbContext() {
  StopWatching();
  // Requested before the interruption, so that the woken loop sees it and ends instead of waiting
  // for events again. libusb_exit has to come after the end of the thread, which uses the context.
  event_thread_.RequestStop();
  libusb_interrupt_event_handler(context_);
  event_thread_.StopThread();
  libusb_exit(context_);
}

std::vector<UsbDevice> UsbContext::Devices() const {
  libusb_device** list = nullptr;
  const ssize_t count = libusb_get_device_list(context_, &list);
  if (count < 0) return {};
  std::vector<UsbDevice> devices;
  for (ssize_t i = 0; i < count; ++i) devices.emplace_back(context_, list[i]);
  libusb_free_device_list(list, 1);
  return devices;
}

bool UsbContext::Watch(Watcher watcher) {
  {
    // In place before the registration, because a notice may come at once on the event thread.
    std::lock_guard guard(watcher_mutex_);
    watcher_ = std::move(watcher);
  }
  const auto notice = [](libusb_context*, libusb_device* device, libusb_hotplug_event event,
                         void* user) {
    UsbContext& self = *static_cast<UsbContext*>(user);
    const UsbDevice noticed(self.context_, device);
    std::lock_guard guard(self.watcher_mutex_);
    // Called under the lock, which is how StopWatching can wait for it. The watcher must therefore
    // not call StopWatching or Watch, which take the same lock.
    if (self.watcher_) self.watcher_(noticed, event == LIBUSB_HOTPLUG_EVENT_DEVICE_ARRIVED);
    return 0;  // further notices are wanted
  };
  libusb_hotplug_callback_handle watch = 0;
  // Without the flag for enumeration, devices that are already there bring no notice; Devices
  // lists them.
  if (libusb_hotplug_register_callback(
          context_, LIBUSB_HOTPLUG_EVENT_DEVICE_ARRIVED | LIBUSB_HOTPLUG_EVENT_DEVICE_LEFT,
          LIBUSB_HOTPLUG_NO_FLAGS, LIBUSB_HOTPLUG_MATCH_ANY, LIBUSB_HOTPLUG_MATCH_ANY,
          LIBUSB_HOTPLUG_MATCH_ANY, notice, this, &watch) != LIBUSB_SUCCESS) {
    return false;
  }
  watch_ = watch;
  return true;
}

void UsbContext::StopWatching() {
  // A notice may still be running after this; taking the lock below waits for it, and a later one
  // finds no watcher.
  if (watch_) libusb_hotplug_deregister_callback(context_, *watch_);
  watch_.reset();
  std::lock_guard guard(watcher_mutex_);
  watcher_ = nullptr;
}

// ---- Open devices ----

std::optional<UsbFailure> UsbHandle::Open(const UsbDevice& device) {
  libusb_device_handle* handle = nullptr;
  int result = libusb_open(device.device_.get(), &handle);
  if (result != LIBUSB_SUCCESS) return FailureOf(result);
  // Set before Configure, which uses it. The configuration comes before the claim, as it can't be
  // changed while an interface is claimed.
  handle_ = handle;
  result = Configure(device.device_.get());
  if (result == LIBUSB_SUCCESS) result = libusb_claim_interface(handle_, kInterface);
  claimed_ = result == LIBUSB_SUCCESS;
  if (claimed_) return std::nullopt;
  Close();
  return FailureOf(result);
}

int UsbHandle::Configure(libusb_device* device) {
  libusb_config_descriptor* configuration = nullptr;
  // Index 0 is the first configuration, whereas the value to set stands in its descriptor. If that
  // value is 1, a device that reports 1 is left alone, and one that reports 0, which means
  // unconfigured, is set to 1.
  if (const int result = libusb_get_config_descriptor(device, 0, &configuration)) return result;
  endpoints_.clear();
  if (configuration->bNumInterfaces > 0 && configuration->interface[0].num_altsetting > 0) {
    const libusb_interface_descriptor& setting = configuration->interface[0].altsetting[0];
    for (int i = 0; i < setting.bNumEndpoints; ++i) {
      endpoints_.push_back(setting.endpoint[i].bEndpointAddress);
    }
  }
  const int wanted = configuration->bConfigurationValue;
  libusb_free_config_descriptor(configuration);

  // Setting the one that it has would reset a device which another program is using.
  int present = 0;
  if (const int result = libusb_get_configuration(handle_, &present)) return result;
  return present == wanted ? LIBUSB_SUCCESS : libusb_set_configuration(handle_, wanted);
}

void UsbHandle::Close() {
  if (handle_ == nullptr) return;
  if (std::exchange(claimed_, false)) libusb_release_interface(handle_, kInterface);
  libusb_close(std::exchange(handle_, nullptr));
}

bool UsbHandle::Write(int endpoint, Bytes data) {
  const int size = static_cast<int>(data.size());
  int written = 0;
  // libusb takes a non-const pointer for both directions but only reads the buffer when sending. A
  // timeout counts as a failure even when part of the data has gone out.
  return libusb_bulk_transfer(handle_, static_cast<unsigned char>(endpoint),
                              const_cast<std::uint8_t*>(data.data()), size, &written,
                              kWriteLimit) == LIBUSB_SUCCESS &&
         written == size;
}

void UsbHandle::ResetPipe(int endpoint) {
  libusb_clear_halt(handle_, static_cast<unsigned char>(endpoint));
}

// ---- Reading ----

UsbReadQueue::UsbReadQueue(UsbHandle& handle, int endpoint, std::size_t read_size) {
  for (Read& read : reads_) {
    read.queue = this;
    read.transfer = libusb_alloc_transfer(0);
    if (read.transfer == nullptr) continue;
    read.buffer = std::make_unique<std::uint8_t[]>(read_size);
    // The last 0 means no timeout: a read stays queued until data, an error or a cancellation ends
    // it.
    libusb_fill_bulk_transfer(read.transfer, handle.handle_, static_cast<unsigned char>(endpoint),
                              read.buffer.get(), static_cast<int>(read_size), Finished, &read, 0);
    const int result = Submit(read);
    if (result != LIBUSB_SUCCESS && !refusal_) refusal_ = FailureOf(result);
  }
}

UsbReadQueue::~UsbReadQueue() {
  std::unique_lock guard(mutex_);
  for (Read& read : reads_) {
    if (read.state != Read::kQueued) continue;
    // Unlocked for the cancellation, so that Finished can get the lock on the event thread.
    guard.unlock();
    libusb_cancel_transfer(read.transfer);  // does no harm when it has finished meanwhile
    guard.lock();
  }
  // A cancelled transfer still belongs to libusb until Finished has run, so none may be freed
  // earlier.
  changed_.wait(guard,
                [this] { return std::ranges::count(reads_, Read::kQueued, &Read::state) == 0; });
  guard.unlock();
  for (Read& read : reads_) libusb_free_transfer(read.transfer);
}

int UsbReadQueue::Submit(Read& read) {
  {
    std::lock_guard guard(mutex_);
    // Set before the submission, since Finished may run before libusb_submit_transfer returns. Set
    // afterwards, it could overwrite kDone, and Next would wait forever. A refused read gets no
    // callback, so its failure is noted here.
    read.state = Read::kQueued;
  }
  const int result = libusb_submit_transfer(read.transfer);
  if (result == LIBUSB_SUCCESS) return result;
  std::lock_guard guard(mutex_);
  read.state = Read::kFailed;
  return result;
}

void UsbReadQueue::Finished(libusb_transfer* transfer) {
  Read& read = *static_cast<Read*>(transfer->user_data);
  // Notified under the lock, since the queue may be destroyed as soon as that is free.
  std::lock_guard guard(read.queue->mutex_);
  read.state = transfer->status == LIBUSB_TRANSFER_COMPLETED ? Read::kDone : Read::kFailed;
  read.queue->changed_.notify_all();
}

UsbReadQueue::Result UsbReadQueue::Next(Bytes& data) {
  // Queued behind the other three, which keeps the data in order. A refusal shows as kFailed when
  // its turn comes round.
  if (given_out_ != nullptr) Submit(*std::exchange(given_out_, nullptr));
  Read& read = reads_[oldest_];
  std::unique_lock guard(mutex_);
  changed_.wait(guard, [&] { return interrupted_ || read.state != Read::kQueued; });
  if (interrupted_) return Result::kInterrupted;
  // oldest_ stays where it is, so the calls after a failure bring no data either.
  if (read.state == Read::kFailed) return Result::kFailed;
  data = Bytes(read.buffer.get(), static_cast<std::size_t>(read.transfer->actual_length));
  given_out_ = &read;
  // Goes round the four reads: after 3 comes (3 + 1) % 4 = 0.
  oldest_ = (oldest_ + 1) % reads_.size();
  return Result::kData;
}

bool UsbReadQueue::HasData() {
  std::lock_guard guard(mutex_);
  return reads_[oldest_].state == Read::kDone;
}

void UsbReadQueue::Interrupt() {
  std::lock_guard guard(mutex_);
  // Never reset, and checked first by Next, so even finished reads are no longer given out.
  interrupted_ = true;
  changed_.notify_all();
}

}  // namespace Vistrel
