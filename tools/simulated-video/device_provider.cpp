// The plug-in: lists the simulated devices for GStreamer's device monitor.
#include <gst/gst.h>

#include "tools/simulated-video/camera_source.h"

namespace simulated_video {
namespace {

// The parent must come first, since the struct is reached by casting a GstDevice. NewDevice fills
// in `create` after GObject has made the instance.
struct Device {
  GstDevice parent;
  GstElement* (*create)(const char* name);
};

// Runs for every buffer that leaves the microphone, so a trouble file takes effect while it
// records. If both files are there, unplugged wins.
GstPadProbeReturn FailWhenBroken(GstPad* pad, GstPadProbeInfo* info, void*) {
  const bool is_unplugged = HasTrouble("Microphone.unplugged");
  if (!is_unplugged && !HasTrouble("Microphone.broken")) return GST_PAD_PROBE_OK;
  GST_ELEMENT_ERROR(GST_PAD_PARENT(pad), RESOURCE, READ,
                    ("The microphone %s.", is_unplugged ? "has been unplugged" : "is broken"),
                    (nullptr));
  // With GST_PAD_PROBE_HANDLED the buffer belongs to the probe, which must release it. The flow
  // error goes back to the source and ends its streaming.
  gst_buffer_unref(gst_pad_probe_info_get_buffer(info));
  GST_PAD_PROBE_INFO_FLOW_RETURN(info) = GST_FLOW_ERROR;
  return GST_PAD_PROBE_HANDLED;
}

// Gives null when the audiotestsrc plug-in isn't installed.
GstElement* CreateMicrophone(const char* name) {
  GstElement* tone = gst_element_factory_make("audiotestsrc", name);
  if (!tone) return nullptr;
  // At 44100 samples per second, 2205 make buffers of 50 ms. The frequency must be written as a
  // double, as the variable arguments aren't converted.
  g_object_set(tone, "is-live", TRUE, "freq", 1000.0, "samplesperbuffer", 2205, nullptr);
  gst_pad_add_probe(GST_PAD(tone->srcpads->data), GST_PAD_PROBE_TYPE_BUFFER, FailWhenBroken,
                    nullptr, nullptr);
  return tone;
}

void InitDeviceClass(void* device_class, void*) {
  GST_DEVICE_CLASS(device_class)->create_element = [](GstDevice* device, const char* name) {
    return reinterpret_cast<Device*>(device)->create(name);
  };
}

// Takes the formats.
Device* NewDevice(const char* name, const char* category, GstCaps* formats,
                  GstElement* (*create)(const char*)) {
  static const GType type =
      g_type_register_static_simple(GST_TYPE_DEVICE, "SimulatedDevice", sizeof(GstDeviceClass),
                                    InitDeviceClass, sizeof(Device), nullptr, GTypeFlags(0));
  auto* device = static_cast<Device*>(
      g_object_new(type, "display-name", name, "device-class", category, "caps", formats, nullptr));
  // The device holds its own reference, so the one taken over from the caller is released.
  gst_caps_unref(formats);
  device->create = create;
  return device;
}

// `create` is a plain function pointer that gets only a name. The model therefore comes from the
// template parameter, as the lambda can't capture anything.
template <Model model>
GList* AppendCamera(GList* devices) {
  if (!IsPluggedIn(model)) return devices;
  return g_list_append(devices,
                       NewDevice(NameOf(model), "Video/Source", FormatsOf(model),
                                 [](const char* name) { return CreateCamera(model, name); }));
}

void InitProviderClass(void* provider_class, void*) {
  GstDeviceProviderClass* provider = GST_DEVICE_PROVIDER_CLASS(provider_class);
  gst_device_provider_class_set_static_metadata(provider, "Simulated devices", "Source/Video/Audio",
                                                "Two cameras and a microphone", "Halvard");
  // Reads the trouble files for every listing, so a device that is unplugged is absent from the
  // next one. The order is webcam, Lumora camera, microphone.
  provider->probe = [](GstDeviceProvider*) {
    GList* cameras = AppendCamera<Model::kLumora>(AppendCamera<Model::kWebcam>(nullptr));
    if (HasTrouble("Microphone.unplugged")) return cameras;
    return g_list_append(
        cameras,
        NewDevice("Microphone", "Audio/Source",
                  gst_caps_from_string("audio/x-raw, format=S16LE, rate=44100, channels=1"),
                  CreateMicrophone));
  };
}

gboolean InitPlugin(GstPlugin* plugin) {
  const GType provider = g_type_register_static_simple(
      GST_TYPE_DEVICE_PROVIDER, "SimulatedDeviceProvider", sizeof(GstDeviceProviderClass),
      InitProviderClass, sizeof(GstDeviceProvider), nullptr, GTypeFlags(0));
  return gst_device_provider_register(plugin, "simulateddevices", GST_RANK_PRIMARY, provider);
}

}  // namespace
}  // namespace simulated_video

// GST_PLUGIN_DEFINE uses this name itself, so it must be defined before.
#define PACKAGE "kinetra"
GST_PLUGIN_DEFINE(GST_VERSION_MAJOR, GST_VERSION_MINOR, simulatedvideo, "Simulated video devices",
                  simulated_video::InitPlugin, "1", GST_LICENSE_UNKNOWN, PACKAGE, "Halvard")
