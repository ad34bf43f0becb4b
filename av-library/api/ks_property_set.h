// Kernel-streaming properties: numbered settings that a GStreamer element offers through two action
// signals. A plug-in can implement them without linking this library.
#pragma once

#include <gst/gst.h>

namespace mediaweave {

// True when the element took the value.
using KsSetter = gboolean (*)(GstElement* element, int id, const void* data, int size);
// The number of bytes written, or -1.
using KsGetter = int (*)(GstElement* element, int id, void* data, int size);

inline constexpr char kKsSetSignal[] = "set-ks-property";
inline constexpr char kKsGetSignal[] = "get-ks-property";

// For the initialisation of an element's class.
inline void InstallKsPropertySet(GstElementClass* element_class, KsSetter set, KsGetter get) {
  const auto install = [element_class](const char* name, GCallback handler, GType result) {
    g_signal_new_class_handler(name, G_TYPE_FROM_CLASS(element_class),
                               GSignalFlags(G_SIGNAL_RUN_LAST | G_SIGNAL_ACTION), handler, nullptr,
                               nullptr, nullptr, result, 3, G_TYPE_INT, G_TYPE_POINTER, G_TYPE_INT);
  };
  install(kKsSetSignal, G_CALLBACK(set), G_TYPE_BOOLEAN);
  install(kKsGetSignal, G_CALLBACK(get), G_TYPE_INT);
}

inline bool HasKsPropertySet(GstElement* element) {
  return element && g_signal_lookup(kKsSetSignal, G_OBJECT_TYPE(element)) != 0;
}

inline bool SetKsProperty(GstElement* element, int id, const void* data, int size) {
  gboolean taken = FALSE;
  if (HasKsPropertySet(element) && data && size >= 0) {
    g_signal_emit_by_name(element, kKsSetSignal, id, data, size, &taken);
  }
  return taken;
}

inline bool GetKsProperty(GstElement* element, int id, void* data, int size, int* returned) {
  int written = -1;
  if (HasKsPropertySet(element) && data && size >= 0) {
    g_signal_emit_by_name(element, kKsGetSignal, id, data, size, &written);
  }
  if (written >= 0 && returned) *returned = written;
  return written >= 0;
}

}  // namespace mediaweave
