// The functions of libusb that the camera library calls, in front of the simulated devices.

#include <algorithm>
#include <array>
#include <cstring>

#include "tools/simulated-cameras/usb/libusb/host_controller.h"

struct libusb_context : simulated_cameras::HostController {};

namespace {

constexpr int kOnlyConfiguration = 1;
constexpr std::uint8_t kSerialTextIndex = 3;

struct ConfigurationDescriptors : libusb_config_descriptor {
  libusb_interface only_interface;
  libusb_interface_descriptor only_setting;
  std::vector<libusb_endpoint_descriptor> endpoints;
};

simulated_cameras::HostController& ControllerOf(libusb_device_handle* handle) {
  return handle->device.controller;
}

}  // namespace

// ---- Contexts and events ----

int libusb_init(libusb_context** context) {
  if (context == nullptr) return LIBUSB_ERROR_NOT_SUPPORTED;
  *context = new libusb_context;
  return LIBUSB_SUCCESS;
}

void libusb_exit(libusb_context* context) { delete context; }

const char* libusb_strerror(int code) {
  switch (code) {
    case LIBUSB_SUCCESS:
      return "Success";
    case LIBUSB_ERROR_ACCESS:
      return "No permission";
    case LIBUSB_ERROR_NO_DEVICE:
      return "The device has gone";
    case LIBUSB_ERROR_BUSY:
      return "The device is in use";
    case LIBUSB_ERROR_NO_MEM:
      return "Too many transfers";
    default:
      return "The simulated bus can't do that";
  }
}

// For all devices, and only for those that come or go from now on.
int libusb_hotplug_register_callback(libusb_context* context, int events, int flags, int vendor,
                                     int product, int device_class,
                                     libusb_hotplug_callback_fn callback, void* user_data,
                                     libusb_hotplug_callback_handle* handle) {
  if (flags != 0 || vendor != LIBUSB_HOTPLUG_MATCH_ANY || product != LIBUSB_HOTPLUG_MATCH_ANY ||
      device_class != LIBUSB_HOTPLUG_MATCH_ANY) {
    return LIBUSB_ERROR_NOT_SUPPORTED;
  }
  const int added =
      context->AddHotplugCallback([=](libusb_device* device, libusb_hotplug_event event) {
        if (events & event) callback(context, device, event, user_data);
      });
  if (handle != nullptr) *handle = added;
  return LIBUSB_SUCCESS;
}

void libusb_hotplug_deregister_callback(libusb_context* context,
                                        libusb_hotplug_callback_handle handle) {
  context->RemoveHotplugCallback(handle);
  context->Interrupt();
}

int libusb_handle_events(libusb_context* context) {
  context->HandleEvents();
  return LIBUSB_SUCCESS;
}

void libusb_interrupt_event_handler(libusb_context* context) { context->Interrupt(); }

// ---- Devices ----

ssize_t libusb_get_device_list(libusb_context* context, libusb_device*** list) {
  const std::vector<libusb_device*> devices = context->Devices();
  *list = new libusb_device*[devices.size() + 1]();
  std::ranges::copy(devices, *list);
  return std::ssize(devices);
}

void libusb_free_device_list(libusb_device** list, int /*unreference*/) { delete[] list; }
libusb_device* libusb_ref_device(libusb_device* device) { return device; }
void libusb_unref_device(libusb_device* /*device*/) {}
libusb_device* libusb_get_parent(libusb_device* device) { return device->parent; }
std::uint8_t libusb_get_bus_number(libusb_device* /*device*/) { return 1; }

int libusb_get_port_numbers(libusb_device* device, std::uint8_t* ports, int room) {
  const std::array path{device->node.root_port, device->node.hub_port};
  const int count = device->parent != nullptr ? 2 : 1;
  if (room < count) return LIBUSB_ERROR_OVERFLOW;
  std::copy_n(path.begin(), count, ports);
  return count;
}

int libusb_get_device_descriptor(libusb_device* device, libusb_device_descriptor* descriptor) {
  *descriptor = {};
  descriptor->idVendor = device->node.vendor;
  descriptor->idProduct = device->node.product;
  descriptor->iSerialNumber = device->node.serial_text[0] != 0 ? kSerialTextIndex : 0;
  descriptor->bNumConfigurations = 1;
  return LIBUSB_SUCCESS;
}

int libusb_get_config_descriptor(libusb_device* device, std::uint8_t index,
                                 libusb_config_descriptor** descriptor) {
  if (index != 0) return LIBUSB_ERROR_NOT_FOUND;
  auto* all = new ConfigurationDescriptors{};
  for (int pipe = 0; pipe < device->node.pipe_count; ++pipe) {
    libusb_endpoint_descriptor& endpoint = all->endpoints.emplace_back();
    endpoint.bEndpointAddress = simulated_cameras::EndpointOfPipe(pipe);
    endpoint.bmAttributes = LIBUSB_TRANSFER_TYPE_BULK;
    endpoint.wMaxPacketSize = 512;
  }
  all->only_setting.bNumEndpoints = device->node.pipe_count;
  all->only_setting.endpoint = all->endpoints.data();
  all->only_interface = {&all->only_setting, 1};
  all->bNumInterfaces = 1;
  all->bConfigurationValue = kOnlyConfiguration;
  all->interface = &all->only_interface;
  *descriptor = all;
  return LIBUSB_SUCCESS;
}

void libusb_free_config_descriptor(libusb_config_descriptor* descriptor) {
  delete static_cast<ConfigurationDescriptors*>(descriptor);
}

// ---- Open devices ----

int libusb_open(libusb_device* device, libusb_device_handle** handle) {
  if (const int error = device->controller.MayOpen(*device)) return error;
  *handle = new libusb_device_handle{*device};
  return LIBUSB_SUCCESS;
}

void libusb_close(libusb_device_handle* handle) {
  if (handle != nullptr) ControllerOf(handle).Release(*handle);
  delete handle;
}

int libusb_get_string_descriptor_ascii(libusb_device_handle* handle, std::uint8_t index,
                                       unsigned char* text, int room) {
  if (index != kSerialTextIndex || room < 1) return LIBUSB_ERROR_INVALID_PARAM;
  const char* serial = handle->device.node.serial_text.data();
  const int length = std::min(room - 1, static_cast<int>(std::strlen(serial)));
  *std::copy_n(serial, length, text) = 0;
  return length;
}

int libusb_get_configuration(libusb_device_handle* /*handle*/, int* configuration) {
  *configuration = kOnlyConfiguration;
  return LIBUSB_SUCCESS;
}

int libusb_set_configuration(libusb_device_handle* /*handle*/, int configuration) {
  return configuration == kOnlyConfiguration ? LIBUSB_SUCCESS : LIBUSB_ERROR_NOT_FOUND;
}

int libusb_claim_interface(libusb_device_handle* handle, int number) {
  return number == 0 ? ControllerOf(handle).Claim(*handle) : LIBUSB_ERROR_NOT_FOUND;
}

int libusb_release_interface(libusb_device_handle* handle, int number) {
  return number == 0 ? ControllerOf(handle).Release(*handle) : LIBUSB_ERROR_NOT_FOUND;
}

int libusb_clear_halt(libusb_device_handle* handle, unsigned char endpoint) {
  return ControllerOf(handle).ClearHalt(*handle, endpoint);
}

// ---- Transfers ----

// Only to the device. A simulated one takes every message, so none runs out of time.
int libusb_bulk_transfer(libusb_device_handle* handle, unsigned char endpoint, unsigned char* bytes,
                         int length, int* transferred, unsigned /*milliseconds*/) {
  const int error = ControllerOf(handle).Write(*handle, endpoint, {bytes, bytes + length});
  if (transferred != nullptr) *transferred = error ? 0 : length;
  return error;
}

libusb_transfer* libusb_alloc_transfer(int isochronous_packets) {
  if (isochronous_packets != 0) return nullptr;
  return static_cast<libusb_transfer*>(std::calloc(1, sizeof(libusb_transfer)));
}

void libusb_free_transfer(libusb_transfer* transfer) { std::free(transfer); }

// Only from the device, and without a time limit.
int libusb_submit_transfer(libusb_transfer* transfer) {
  return ControllerOf(transfer->dev_handle).Submit(*transfer);
}

int libusb_cancel_transfer(libusb_transfer* transfer) {
  if (transfer->dev_handle == nullptr) return LIBUSB_ERROR_NOT_FOUND;
  return ControllerOf(transfer->dev_handle).Cancel(*transfer);
}
