// filter-client LIBRARY JPEG: loads the library as another program would, has its encoder code one
// frame of (200, 100, 50) into the file, and prints what DllCanUnloadNow says before and after.
#include <dlfcn.h>
#include <gst/gst.h>
#include <stdio.h>

#include "av-library/api/filter_server.h"

static int CodeFrame(GstElement* encoder, const char* path) {
  GstElement* pipeline = gst_parse_launch(
      "videotestsrc num-buffers=1 pattern=solid-color foreground-color=0xffc86432 ! "
      "capsfilter name=picture caps=video/x-raw,format=BGR,width=64,height=48 filesink name=file",
      NULL);
  GstElement* picture = gst_bin_get_by_name(GST_BIN(pipeline), "picture");
  GstElement* file = gst_bin_get_by_name(GST_BIN(pipeline), "file");
  GstBus* bus = gst_element_get_bus(pipeline);
  g_object_set(file, "location", path, NULL);
  gst_bin_add(GST_BIN(pipeline), encoder);
  gst_element_link_many(picture, encoder, file, NULL);
  gst_element_set_state(pipeline, GST_STATE_PLAYING);
  GstMessage* end =
      gst_bus_timed_pop_filtered(bus, GST_CLOCK_TIME_NONE, GST_MESSAGE_EOS | GST_MESSAGE_ERROR);
  const int coded = GST_MESSAGE_TYPE(end) == GST_MESSAGE_EOS;
  gst_message_unref(end);
  gst_element_set_state(pipeline, GST_STATE_NULL);
  // The thread that has set the pipeline going may still hold it, with all that is in it.
  gst_bin_remove(GST_BIN(pipeline), encoder);
  gst_object_unref(bus);
  gst_object_unref(file);
  gst_object_unref(picture);
  gst_object_unref(pipeline);
  return coded;
}

int main(int argc, char** argv) {
  void* library = argc == 3 ? dlopen(argv[1], RTLD_NOW) : NULL;
  if (!library) return 2;
  MWResult (*get_class_object)(const MWGuid*, const MWGuid*, void**) =
      dlsym(library, "DllGetClassObject");
  MWResult (*can_unload_now)(void) = dlsym(library, "DllCanUnloadNow");

  MWClassFactory* factory;
  MWFilter* encoder;
  if (get_class_object(&CLSID_MJPEGEncoder, &IID_MWClassFactory, (void**)&factory) < 0 ||
      factory->CreateInstance(factory, NULL, &IID_MWFilter, (void**)&encoder) < 0) {
    return 1;
  }
  factory->unknown.Release(factory);
  if (!CodeFrame(encoder->GetElement(encoder), argv[2])) return 1;
  const MWResult before = can_unload_now();
  encoder->unknown.Release(encoder);
  printf("%d %d", before, can_unload_now());
  return dlclose(library);
}
