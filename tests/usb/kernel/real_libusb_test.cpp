// The camera library with the real libusb, and the simulated devices behind the kernel's interface.

#include <linux/usbdevice_fs.h>
#include <sys/ioctl.h>
#include <umockdev.h>

#include <cstring>
#include <deque>
#include <list>
#include <map>
#include <sstream>

#include "tests/usb/testing/usb_bench.h"

namespace {

// One device file: answers libusb's calls of the kernel with what the bus of the simulator says.
// umockdev calls it on a thread of its own.
class DeviceFile {
 public:
  // The handler is connected before it is attached, and the device is added last, so that whoever
  // notices the device finds its calls answered already. The handler keeps a bare pointer to this
  // object, which therefore must stay where it was made.
  DeviceFile(UMockdevTestbed* testbed, const sim::UsbNode& node, int address, sim::UsbBus* bus,
             const sim::Scene& scene)
      : testbed_(testbed), node_(node), address_(address), bus_(bus), scene_(scene) {
    g_signal_connect(handler_, "handle-ioctl", G_CALLBACK(HandleCall), this);
    EXPECT_TRUE(
        umockdev_testbed_attach_ioctl(testbed_, ("/dev/" + FileName()).c_str(), handler_, nullptr));
    EXPECT_TRUE(umockdev_testbed_add_from_string(testbed_, Description().c_str(), nullptr));
  }

  ~DeviceFile() {
    umockdev_testbed_detach_ioctl(testbed_, ("/dev/" + FileName()).c_str(), nullptr);
    g_signal_handlers_disconnect_by_data(handler_, this);
    g_object_unref(handler_);
  }

  // As the kernel does it: the transfers under way fail, then the device is announced as gone.
  void Unplug() {
    {
      // The lock ends before the announcement, so that calls can still be answered while the
      // library reacts to it. The failed reads wait in finished_, from where Reap delivers them
      // even now.
      std::lock_guard lock(mutex_);
      present_ = false;
      for (auto& [endpoint, pipe] : pipes_) {
        for (Request& read : std::exchange(pipe.reads, {})) Finish(read, -ESHUTDOWN, 0);
      }
    }
    const std::string path = "/sys" + SystemPath();
    umockdev_testbed_uevent(testbed_, path.c_str(), "remove");
    umockdev_testbed_remove_device(testbed_, path.c_str());
  }

  int calls() const { return calls_; }

 private:
  using Data = std::shared_ptr<UMockdevIoctlData>;
  // Copies share the same memory, so what Finish writes through one of them reaches the caller's
  // urb.
  struct Request {
    Data block;  // the caller's usbdevfs_urb
    Data buffer;
    usbdevfs_urb* operator->() const { return reinterpret_cast<usbdevfs_urb*>(block->data); }
  };
  struct Pipe {
    std::deque<Request> reads;
    std::deque<sim::Bytes> blocks;
  };

  // Follows the pointer at the offset into the caller's memory and gives a local copy, which
  // umockdev writes back when a call is completed.
  static Data Resolve(UMockdevIoctlData* data, std::size_t offset, std::size_t size) {
    return {umockdev_ioctl_data_resolve(data, offset, size, nullptr), g_object_unref};
  }

  std::string FileName() const {
    // Adding 1000 and dropping the first digit pads to three digits: 2 becomes 1002 and then
    // "002".
    return "bus/usb/001/" + std::to_string(1000 + address_).substr(1);
  }
  std::string SystemPath() const {
    const std::string on_root = "/devices/usb1/1-" + std::to_string(node_.root_port);
    // Root port 1 gives /devices/usb1/1-1, and hub port 3 behind it /devices/usb1/1-1/1-1.3: the
    // name of the hub comes once more, with the port added.
    return node_.hub_port == 0 ? on_root
                               : on_root + on_root.substr(on_root.rfind('/')) + "." +
                                     std::to_string(node_.hub_port);
  }

  std::string Description() const {
    sim::Bytes descriptors{18, 1, 0, 2, 0xFF, 0, 0, 64};
    sim::Append16(descriptors, node_.vendor);
    sim::Append16(descriptors, node_.product);
    const auto append = [&](std::initializer_list<int> bytes) {
      descriptors.insert(descriptors.end(), bytes.begin(), bytes.end());
    };
    append({0, 1, 0, 0, 0, 1});
    // The total length covers configuration, interface and endpoints, 9 + 9 + 7 for each pipe: 39
    // for three pipes.
    append({9, 2, 18 + 7 * node_.pipe_count, 0, 1, 1, 0, 0x80, 250});  // configuration
    append({9, 4, 0, 0, node_.pipe_count, 0xFF, 0, 0, 0});             // interface
    for (int pipe = 0; pipe < node_.pipe_count; ++pipe)
      append({7, 5, sim::EndpointOfPipe(pipe), 2, 0, 2, 0});

    std::ostringstream text;
    text << "P: " << SystemPath() << "\nN: " << FileName()
         << "\nE: SUBSYSTEM=usb\nE: DEVTYPE=usb_device"
         << "\nE: DEVNAME=/dev/" << FileName() << "\nE: BUSNUM=001\nE: DEVNUM=" << address_
         << "\nA: busnum=1\\n\nA: devnum=" << address_
         << "\\n\nA: speed=480\\n\nA: bConfigurationValue=1\\n\nH: descriptors=" << std::hex;
    // Each byte needs two digits, so 5 becomes "05". std::hex is set after the device number,
    // which has to be decimal.
    for (const int byte : descriptors) text << byte / 16 << byte % 16;
    return text.str() + "\n";
  }

  static gboolean HandleCall(UMockdevIoctlBase*, UMockdevIoctlClient* client, DeviceFile* file) {
    ++file->calls_;
    std::lock_guard lock(file->mutex_);
    const int error = file->Answer(umockdev_ioctl_client_get_request(client),
                                   umockdev_ioctl_client_get_arg(client));
    umockdev_ioctl_client_complete(client, error ? -1 : 0, error);
    return TRUE;
  }

  // The call's errno, or 0.
  int Answer(gulong request, UMockdevIoctlData* argument) {
    // Reaping goes before the test for presence: after Unplug the library must still be able to
    // collect its failed transfers, as USBDEVFS_CAP_REAP_AFTER_DISCONNECT promises.
    if (request == USBDEVFS_REAPURBNDELAY) return Reap(argument);
    if (!present_) return ENODEV;
    switch (request) {
      case USBDEVFS_GET_CAPABILITIES: {
        const std::uint32_t capabilities = USBDEVFS_CAP_NO_PACKET_SIZE_LIM |
                                           USBDEVFS_CAP_BULK_SCATTER_GATHER |
                                           USBDEVFS_CAP_REAP_AFTER_DISCONNECT;
        std::memcpy(Resolve(argument, 0, sizeof(capabilities))->data, &capabilities,
                    sizeof(capabilities));
        return 0;
      }
      case USBDEVFS_CLAIMINTERFACE:
      case USBDEVFS_RELEASEINTERFACE:
      case USBDEVFS_CLEAR_HALT:
        return 0;
      case USBDEVFS_SUBMITURB:
        return Submit(argument);
      case USBDEVFS_DISCARDURB:
        return Discard(*reinterpret_cast<gulong*>(argument->data));
      default:
        return ENOTTY;
    }
  }

  int Submit(UMockdevIoctlData* argument) {
    if (bus_ == nullptr) return EINVAL;
    // The urb is fetched first because it tells where the buffer lies and how long it is.
    Request request{Resolve(argument, 0, sizeof(usbdevfs_urb)), nullptr};
    request.buffer =
        Resolve(request.block.get(), offsetof(usbdevfs_urb, buffer), request->buffer_length);
    // Pipe 0 leads to the device. Requests on other endpoints are reads, which wait until the bus
    // has a block for them.
    if (request->endpoint != sim::EndpointOfPipe(0)) {
      pipes_[request->endpoint].reads.push_back(request);
      return 0;
    }
    // A write is finished at once. What the bus answers goes through Sink into the pipes, to be
    // picked up by later reads.
    bus_->Write(node_.id, {request.buffer->data, request.buffer->data + request->buffer_length},
                Sink());
    Finish(request, 0, request->buffer_length);
    return 0;
  }

  // A request is known by its address in the caller's memory. A discarded one still comes back
  // through Reap, with -ENOENT; one that has finished already is no longer among the reads and
  // gives EINVAL.
  int Discard(gulong address) {
    for (auto& [endpoint, pipe] : pipes_) {
      const auto read = std::ranges::find(pipe.reads, address,
                                          [](const Request& r) { return r.block->client_addr; });
      if (read == pipe.reads.end()) continue;
      // Finish copies the request, so it has to come before the erase.
      Finish(*read, -ENOENT, 0);
      pipe.reads.erase(read);
      return 0;
    }
    return EINVAL;
  }

  // The file always looks ready to libusb, which therefore asks all the time.
  int Reap(UMockdevIoctlData* argument) {
    // No timer drives the bus: what is due by now is fetched when libusb asks.
    if (present_ && bus_ != nullptr) FillReads();
    // ENODEV comes only after the last finished request has been collected; until then a device
    // that is gone still delivers.
    if (finished_.empty()) return present_ ? EAGAIN : ENODEV;
    umockdev_ioctl_data_set_ptr(Resolve(argument, 0, sizeof(void*)).get(), 0,
                                finished_.front().block.get());
    finished_.pop_front();
    return 0;
  }

  // The blocks of this test are shorter than any read.
  void FillReads() {
    // Lives outside the lambda, which returns a reference to it.
    std::vector<sim::Marker> markers;
    bus_->SendDue(
        std::chrono::steady_clock::now(),
        [&](std::uint32_t frame) -> const auto& { return markers = scene_.MarkersAt(frame); },
        Sink());
    for (auto& [endpoint, pipe] : pipes_) {
      // One block completes one read. With three reads and two blocks, two finish and the third
      // waits on; blocks without a read are kept for the next call.
      for (; !pipe.reads.empty() && !pipe.blocks.empty();
           pipe.reads.pop_front(), pipe.blocks.pop_front()) {
        ASSERT_LT(std::ssize(pipe.blocks.front()), pipe.reads.front()->buffer_length);
        std::ranges::copy(pipe.blocks.front(), pipe.reads.front().buffer->data);
        Finish(pipe.reads.front(), 0, static_cast<int>(pipe.blocks.front().size()));
      }
    }
  }

  sim::UsbBus::Sink Sink() {
    return [this](std::uint32_t, const sim::UsbBlock& block) {
      pipes_[sim::EndpointOfPipe(block.pipe)].blocks.push_back(block.bytes);
    };
  }

  // Doesn't take the request out of the pipe's reads; the callers do that.
  void Finish(const Request& request, int status, int length) {
    request->status = status;
    request->actual_length = length;
    finished_.push_back(request);
  }

  UMockdevTestbed* const testbed_;
  const sim::UsbNode node_;
  const int address_;
  sim::UsbBus* const bus_;  // null for a device that only has descriptors
  const sim::Scene& scene_;
  UMockdevIoctlBase* const handler_ = umockdev_ioctl_base_new();
  std::atomic<int> calls_ = 0;

  std::mutex mutex_;  // guards what follows, and the bus
  bool present_ = true;
  std::map<int, Pipe> pipes_;  // by endpoint
  std::deque<Request> finished_;
};

class RealLibusb : public UsbBench {
 protected:
  void SetUp() override {
    // Or the library would find the devices of this machine.
    ASSERT_TRUE(umockdev_in_mock_environment()) << "Run this by umockdev-wrapper.";
  }

  // The library goes first, while the device files can still answer it, then the files, which need
  // the testbed to detach from, then the testbed.
  void TearDown() override {
    Vistrel::CameraManager::DestroyInstance();
    files_.clear();
    g_object_unref(testbed_);
  }

  DeviceFile& Plug(const sim::UsbNode& node, sim::UsbBus* bus) {
    // Unplugged files stay in the list, so no address comes twice: in the test below the hub gets
    // 2, the foreign device 3, and the camera 4 and then 5.
    const int address = 2 + static_cast<int>(files_.size());
    return files_.emplace_back(testbed_, node, address, bus, scene_);
  }

  UMockdevTestbed* const testbed_ = umockdev_testbed_new();
  // Lists keep their elements in place, on which the pointers to buses and the references from
  // Plug rely.
  std::list<sim::UsbBus> buses_;
  std::list<DeviceFile> files_;
};

TEST_F(RealLibusb, ACameraWorksEachTimeThatItIsPluggedInAndAForeignDeviceIsLeftAlone) {
  scene_ = ShippedScene("usb");
  scene_.hubs.clear();
  scene_.cameras.resize(1);
  scene_.cameras[0].hub = 0;
  const sim::SceneCamera& entry = scene_.cameras[0];
  Plug({.vendor = 0x6b42, .product = sim::kHubChipProduct, .root_port = 1}, nullptr);
  // Shares its product number with the camera, so the vendor has to tell them apart.
  const DeviceFile& foreign =
      Plug({.vendor = 0x1234, .product = 0x000c, .root_port = 2, .pipe_count = 3}, nullptr);
  EXPECT_EQ(Vistrel::CameraList().Count(), 0);

  // Each round has a new bus and a new device file, while the hub and the foreign device stay
  // plugged in.
  for (const int frames_wanted : {100, 10}) {
    sim::UsbBus& bus = buses_.emplace_back(scene_, Reporter());
    sim::UsbNode node = bus.Nodes().at(0);
    node.hub_port = 3;
    DeviceFile& file = Plug(node, &bus);
    {
      HeldCamera camera(entry.serial);
      EXPECT_EQ(camera->DevicePath(), "usb:1-1.3#vid_6b41&pid_000c");
      EXPECT_EQ(camera->JunctraConnectivity(), eJunctraConnectivity::kHub);
      EXPECT_EQ(Events("upload", entry.serial).back()["length"], 153859);
      camera->SetVideoType(eVideoMode::kObject);
      camera->Start();
      int frames = 0;
      EXPECT_TRUE(camera.Watch([&](const SeenFrame& frame) {
        EXPECT_TRUE(ShowsSpots(frame, TrueSpots(scene_, entry, frame.id), 0.1));
        return ++frames == frames_wanted;
      }));
      // The camera is still held and started when it is pulled out.
      file.Unplug();
      EXPECT_TRUE(Eventually([&] { return !IsListed(entry.serial); }));
    }
  }
  EXPECT_EQ(Events("upload", entry.serial).size(), 2u);
  // libusb asks for the capabilities when it opens a device, so no call at all means that this one
  // was never opened.
  EXPECT_EQ(foreign.calls(), 0);
}

}  // namespace
