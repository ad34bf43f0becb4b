// Makes a GStreamer element of a C++ class. The elements are in no registry, so automatic plugging
// never meets them and no list shows them.
#pragma once

#include <gst/base/gstbasesink.h>

#include <atomic>

#include "av-library/common/gstreamer.h"

namespace mediaweave {

// Elements and served objects that exist, and locks of the server.
inline std::atomic<int> library_users = 0;

// `Filter` has kTypeName, a constructor from its element, DescribeClass(GstElementClass*), and
// from its base Parent and ParentType().
template <class Filter>
class Element {
 public:
  static Ref<GstElement> Create(const char* name = nullptr) {
    if (!StartGStreamer()) return nullptr;
    return Hold(GST_ELEMENT(g_object_new(Type(), "name", name, nullptr)));
  }
  static Filter& Of(void* element) { return *static_cast<Instance*>(element)->filter; }

 private:
  struct Instance {
    typename Filter::Parent parent;
    Filter* filter;
  };

  static GType Type() {
    static const GType type = [] {
      GTypeQuery parent;
      g_type_query(Filter::ParentType(), &parent);
      return g_type_register_static_simple(parent.type, Filter::kTypeName, parent.class_size,
                                           InitClass, sizeof(Instance), Init, GTypeFlags(0));
    }();
    return type;
  }
  static void InitClass(void* element_class, void*) {
    G_OBJECT_CLASS(element_class)->finalize = [](GObject* object) {
      delete &Of(object);
      G_OBJECT_CLASS(g_type_class_peek(Filter::ParentType()))->finalize(object);
      --library_users;
    };
    Filter::DescribeClass(GST_ELEMENT_CLASS(element_class));
  }
  static void Init(GTypeInstance* instance, void*) {
    ++library_users;
    reinterpret_cast<Instance*>(instance)->filter = new Filter(GST_ELEMENT(instance));
  }
};

// Gives a class its name, its input pad and, unless `output_caps` is null, its output pad.
void DescribeElement(GstElementClass* element_class, const char* name, const char* kind,
                     const char* input_caps, const char* output_caps);

// One sample in, one sample out, on the thread that delivers it.
class TransformFilter {
 public:
  using Parent = GstElement;
  static GType ParentType() { return GST_TYPE_ELEMENT; }

  virtual ~TransformFilter() = default;

 protected:
  explicit TransformFilter(GstElement* element);

  // The output's type for a new type of the input; null refuses it.
  virtual Ref<GstCaps> SetInputType(GstCaps* type) = 0;
  // Not called for samples outside the segment.
  virtual Ref<GstBuffer> Transform(Ref<GstBuffer> sample) = 0;
  virtual bool AnswerQuery(GstPad* pad, GstQuery* query);
  virtual GstFlowReturn Receive(Ref<GstBuffer> sample);
  virtual bool ReceiveEvent(Ref<GstEvent> event);

  GstElement* element_;
  GstPad* input_;
  GstPad* output_;
  GstSegment segment_;

 private:
  bool has_type_ = false;
};

struct SinkFilter {
  using Parent = GstBaseSink;
  static GType ParentType() { return GST_TYPE_BASE_SINK; }
};

}  // namespace mediaweave
