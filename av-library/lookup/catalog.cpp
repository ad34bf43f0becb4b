/*
 * Lists devices and element factories by friendly name and creates elements from such names. Each
 * call asks GStreamer afresh, so nothing is cached and a device may come or go between listing and
 * opening. The listing functions turn the found objects into names; the finding ones walk the same
 * lists and compare those names. Devices are opened as part of being found, whereas filters and
 * compressors are merely created.
 */
#include "av-library/lookup/catalog.h"

#include <algorithm>
#include <future>
#include <thread>

#include "av-library/common/texts.h"
#include "av-library/filters/mjpeg_filters.h"

namespace mediaweave {
namespace {

constexpr char kVideoInputs[] = "Video/Source";
constexpr char kAudioInputs[] = "Audio/Source";

// Takes over the list and the reference that it holds on each object; g_list_free releases just
// the links.
template <class T>
std::vector<Ref<T>> TakeList(GList* list) {
  std::vector<Ref<T>> objects;
  for (GList* link = list; link; link = link->next)
    objects.emplace_back(static_cast<T*>(link->data));
  g_list_free(list);
  return objects;
}

std::vector<Ref<GstDevice>> EnumerateDeviceCategory(const char* category) {
  if (!StartGStreamer()) {
    ShowErrorBox("Failed to create SystemDeviceEnum.");
    return {};
  }
  const Ref<GstDeviceMonitor> monitor(gst_device_monitor_new());
  gst_device_monitor_add_filter(monitor.get(), category, nullptr);
  return TakeList<GstDevice>(gst_device_monitor_get_devices(monitor.get()));
}

// A sound server that hangs keeps whoever asks it for half a minute. A window can't wait for that,
// and sees no devices then.
std::vector<Ref<GstDevice>> FindMicrophonesSoon() {
  constexpr std::chrono::seconds kLongestSearch{2};
  // Without GStreamer there is nothing to wait for, and the call merely shows its error box, on
  // the caller's thread.
  if (!StartGStreamer()) return EnumerateDeviceCategory(kAudioInputs);
  // The future of a packaged task doesn't block when destroyed, as one from std::async would. That
  // is what lets the function return after the time limit.
  std::packaged_task<std::vector<Ref<GstDevice>>()> search(
      [] { return EnumerateDeviceCategory(kAudioInputs); });
  auto found = search.get_future();
  // After a timeout the thread goes on by itself, and its late result is dropped together with the
  // task.
  std::thread(std::move(search)).detach();
  if (found.wait_for(kLongestSearch) == std::future_status::timeout) return {};
  return found.get();
}

std::vector<Ref<GstElementFactory>> RegisteredFilters() {
  if (!StartGStreamer()) return {};
  GList* all = gst_registry_get_feature_list(gst_registry_get(), GST_TYPE_ELEMENT_FACTORY);
  // Sorted with the highest rank first, so among equal names the preferred factory is tried first.
  return TakeList<GstElementFactory>(g_list_sort(all, gst_plugin_feature_rank_compare_func));
}

// What the multiplexer takes as video.
Ref<GstCaps> AviVideoTypes() {
  if (const Ref<GstElementFactory> muxer{gst_element_factory_find("avimux")}) {
    for (auto* link = gst_element_factory_get_static_pad_templates(muxer.get()); link;
         link = link->next) {
      auto* pad = static_cast<GstStaticPadTemplate*>(link->data);
      // The multiplexer has separate pad templates for video and audio; the first one for video is
      // enough.
      if (g_str_has_prefix(pad->name_template, "video")) {
        return Ref<GstCaps>(gst_static_pad_template_get_caps(pad));
      }
    }
  }
  // No encoder can deliver empty caps, so without the multiplexer the list of compressors comes
  // out empty.
  return Ref<GstCaps>(gst_caps_new_empty());
}

std::vector<Ref<GstElementFactory>> RegisteredCompressors() {
  auto encoders = RegisteredFilters();
  if (encoders.empty()) return encoders;
  const Ref<GstCaps> types = AviVideoTypes();
  // An encoder stays if at least one of its possible outputs fits, even when others don't.
  std::erase_if(encoders, [&](const Ref<GstElementFactory>& encoder) {
    return !gst_element_factory_list_is_type(encoder.get(),
                                             GST_ELEMENT_FACTORY_TYPE_VIDEO_ENCODER) ||
           !gst_element_factory_can_src_any_caps(encoder.get(), types.get());
  });
  return encoders;
}

std::string OrUnnamed(const char* name) { return name && *name ? name : "Unnamed"; }

std::string FriendlyName(const Ref<GstDevice>& device) {
  return OrUnnamed(TakeText(gst_device_get_display_name(device.get())).c_str());
}

std::string FriendlyName(const Ref<GstElementFactory>& factory) {
  return OrUnnamed(gst_element_factory_get_metadata(factory.get(), GST_ELEMENT_METADATA_LONGNAME));
}

template <class T>
std::vector<std::string> FriendlyNames(const std::vector<Ref<T>>& entries) {
  std::vector<std::string> names;
  for (const Ref<T>& entry : entries) names.push_back(FriendlyName(entry));
  return names;
}

CaptureDevice BindDevice(const std::vector<Ref<GstDevice>>& devices, const std::string& name,
                         bool tells_user) {
  // This message is for an empty list. A name that is missing from a filled list gives an empty
  // result without a word.
  if (devices.empty() && tells_user) ShowErrorBox("Couldn't retrieve class enumerator.");
  for (const Ref<GstDevice>& device : devices) {
    if (FriendlyName(device) != name) continue;
    Ref<GstElement> filter = Hold(gst_device_create_element(device.get(), nullptr));
    // Going to READY opens the device, so one that is in use fails here and not later, when the
    // graph starts.
    if (filter &&
        gst_element_set_state(filter.get(), GST_STATE_READY) != GST_STATE_CHANGE_FAILURE) {
      return {std::move(filter), Ref<GstCaps>(gst_device_get_caps(device.get()))};
    }
    // An element has to be back in the NULL state before its last reference goes.
    if (filter) gst_element_set_state(filter.get(), GST_STATE_NULL);
    if (tells_user) {
      ShowErrorBox(
          Format("Unable to bind capture device \"%s\".  Is it already in use?\n", name.c_str()));
    }
    // A second device of the same name isn't tried.
    break;
  }
  return {};
}

Ref<GstElement> CreateByName(const std::vector<Ref<GstElementFactory>>& factories,
                             const std::string& name) {
  for (const Ref<GstElementFactory>& factory : factories) {
    if (FriendlyName(factory) != name) continue;
    // Unlike BindDevice, this goes on to the next factory of the same name when one fails.
    if (auto filter = Hold(gst_element_factory_create(factory.get(), nullptr))) return filter;
  }
  return nullptr;
}

}  // namespace

std::vector<std::string> EnumerateVideoInputDevices() {
  return FriendlyNames(EnumerateDeviceCategory(kVideoInputs));
}

std::vector<std::string> EnumerateAudioInputDevices() {
  return FriendlyNames(FindMicrophonesSoon());
}

std::vector<std::string> EnumerateVideoCompressors() {
  return FriendlyNames(RegisteredCompressors());
}

bool IsDeviceName(const std::string& text) {
  for (const auto enumerate :
       {EnumerateVideoInputDevices, EnumerateAudioInputDevices, EnumerateVideoCompressors}) {
    // Each list is fetched only if the ones before lack the name. The microphones can hold this up
    // until their search times out.
    if (std::ranges::count(enumerate(), text) > 0) return true;
  }
  return false;
}

CaptureDevice FindCaptureDevice(const std::string& name) {
  return BindDevice(EnumerateDeviceCategory(kVideoInputs), name, true);
}

CaptureDevice FindAudioCaptureDevice(const std::string& name) {
  return BindDevice(FindMicrophonesSoon(), name, true);
}

CaptureDevice AwaitAudioCaptureDevice(const std::string& name) {
  return BindDevice(EnumerateDeviceCategory(kAudioInputs), name, false);
}

Ref<GstElement> FindAndCreateCompressionFilter(const std::string& name) {
  // Here null comes without a message, so the caller has to tell this name from a failure by
  // itself.
  if (name == kH264CodecName) return nullptr;
  if (name == kMJPEGCodecName) {
    Ref<GstElement> encoder = Element<DSMJPEGEncoderFilter>::Create();
    if (!encoder) {
      ShowErrorBox("FindAndCreateCompressionFilter failed to create internal MJPEG filter.");
    }
    return encoder;
  }
  const auto compressors = RegisteredCompressors();
  if (compressors.empty()) ShowErrorBox("Failed to enumerate video compressors on this system.");
  return CreateByName(compressors, name);
}

Ref<GstElement> FindFilterByFriendlyName(const std::string& name) {
  const auto filters = RegisteredFilters();
  if (filters.empty()) ShowErrorBox("Failed to enumerate DirectShow filters on this system.");
  return CreateByName(filters, name);
}

}  // namespace mediaweave
