/*
 * Serves the library's filters through C-style tables of function pointers. DllGetClassObject
 * looks a class id up in kServedClasses and returns a factory, whose create call builds the
 * GStreamer element and wraps it in a second object of the same type. Table functions receive the
 * table pointer as self, step back from it to the owning ServedObject, and forward to the C++
 * filter or its window. Each object's count decides when it dies, while library_users counts
 * living objects plus locks for DllCanUnloadNow.
 */
#include "av-library/api/filter_server.h"

#include <algorithm>
#include <cstring>

#include "av-library/filters/mjpeg_filters.h"
#include "av-library/filters/sample_grabbers.h"
#include "av-library/filters/video_renderer.h"

namespace mediaweave {
namespace {

bool SameGuid(const MWGuid& a, const MWGuid& b) { return std::memcmp(&a, &b, sizeof a) == 0; }

struct ServedClass {
  const MWGuid& class_id;
  Ref<GstElement> (*create)(const char* name);
  const MWGuid* extra_interface;  // beside IID_MWFilter
};

// Adding a row with a new kind of extra interface also needs a facet in ServedObject and a branch
// in FindInterface, whose last line would otherwise answer with the window.
const ServedClass kServedClasses[] = {
    {CLSID_VideoRendererFilter, Element<DSRendererFilter>::Create, &IID_MWVideoWindow},
    {CLSID_VideoSampleGrabber, Element<DSVideoSampleGrabber>::Create, &IID_IGrabberSample},
    {CLSID_MJPEGEncoder, Element<DSMJPEGEncoderFilter>::Create, nullptr},
    {CLSID_MJPEGDecoder, Element<DSMJPEGDecoderFilter>::Create, nullptr},
    {CLSID_AudioSampleGrabber, Element<DSAudioSampleGrabberFilter>::Create, &IID_MWAudioGrabber},
};

struct ServedObject;

// What the caller holds: a way back to the object, and behind it the table of operations.
template <class Table>
struct Facet {
  // Has to stay directly before the table: ObjectOf reads the pointer stored just ahead of the
  // address that the caller passes as self.
  ServedObject* object;
  Table table;
};

// A factory, or with an element a filter. All its interfaces share one count of references.
struct ServedObject {
  ServedObject(const ServedClass& served, Ref<GstElement> element);
  ~ServedObject() { --library_users; }
  void* FindInterface(const MWGuid& id);

  const ServedClass& served;
  Ref<GstElement> element;
  // Starts at one, which is the reference that Serve hands to its caller, so Serve adds none
  // itself.
  std::atomic<uint32_t> references = 1;
  Facet<MWClassFactory> factory;
  Facet<MWFilter> filter;
  Facet<IGrabberSample> video_grabber;
  Facet<MWAudioGrabber> audio_grabber;
  Facet<MWVideoWindow> window;
};

ServedObject& ObjectOf(void* self) { return *static_cast<ServedObject**>(self)[-1]; }

// Relies on FindInterface, which hands out a grabber or window table only when the class's row
// names that interface, so the element is of the requested type.
template <class Filter>
Filter& FilterOf(void* self) {
  return Element<Filter>::Of(ObjectOf(self).element.get());
}

uint32_t AddReference(void* self) { return ++ObjectOf(self).references; }

uint32_t ReleaseReference(void* self) {
  // Kept in a local because the object may be deleted, or its count changed by another thread,
  // before the return.
  const uint32_t left = --ObjectOf(self).references;
  if (left == 0) delete &ObjectOf(self);
  return left;
}

Result QueryServedInterface(void* self, const MWGuid* id, void** out) {
  if (!id || !out) return kNullPointer;
  *out = ObjectOf(self).FindInterface(*id);
  if (!*out) return kNoInterface;
  AddReference(self);
  return kOk;
}

constexpr MWUnknown kUnknownTable = {QueryServedInterface, AddReference, ReleaseReference};

Result Serve(const ServedClass& served, Ref<GstElement> element, const MWGuid& id, void** out) {
  auto* object = new (std::nothrow) ServedObject(served, std::move(element));
  if (!object) return kOutOfMemory;
  *out = object->FindInterface(id);
  // Deleting on refusal also drops the element, so a factory asked for an interface its class
  // lacks leaves nothing behind.
  if (!*out) delete object;
  return *out ? kOk : kNoInterface;
}

constexpr MWClassFactory kFactoryTable = {
    kUnknownTable,
    [](void* self, MWUnknown* outer, const MWGuid* id, void** out) {
      if (!id || !out) return kNullPointer;
      *out = nullptr;
      if (outer && !SameGuid(*id, IID_MWUnknown)) return kNoInterface;
      const ServedClass& served = ObjectOf(self).served;
      Ref<GstElement> element = served.create(nullptr);
      return element ? Serve(served, std::move(element), *id, out) : kOutOfMemory;
    },
    [](void*, int lock) {
      library_users += lock ? 1 : -1;
      return kOk;
    }};

// Lends the element without adding a reference: the pointer is good for as long as the caller
// holds the filter.
constexpr MWFilter kFilterTable = {kUnknownTable,
                                   [](void* self) { return ObjectOf(self).element.get(); }};

Result SetSampleCallback(void* self, MWSampleCallback callback, void* context) {
  DSVideoSampleGrabber::Callback hook;
  if (callback) {
    // Captures context as a bare pointer, so it has to remain valid for as long as the filter may
    // call the hook.
    hook = [callback, context](DSVideoSampleGrabber::Sample grabbed) {
      // Released when the hook returns, so a callback that wants to keep the sample must take its
      // own reference.
      const Ref<GstSample> sample(gst_sample_new(grabbed.buffer, grabbed.type, nullptr, nullptr));
      callback(context, sample.get(), &grabbed.start, &grabbed.stop, grabbed.type_changed);
    };
  }
  FilterOf<DSVideoSampleGrabber>(self).SetCallback(std::move(hook));
  return kOk;
}

constexpr IGrabberSample kVideoGrabberTable = {
    kUnknownTable,
    [](void* self, const GstCaps* type) {
      FilterOf<DSVideoSampleGrabber>(self).SetAcceptedMediaType(type);
      return kOk;
    },
    [](void* self, GstCaps** type) {
      if (!type) return kNullPointer;
      *type = FilterOf<DSVideoSampleGrabber>(self).GetConnectedMediaType().release();
      // The reference now belongs to the caller, who has to unref the caps. Null means that there
      // was no type to give.
      return *type ? kOk : kNotConnected;
    },
    SetSampleCallback,
    [](void* self, MWAllocatorProperties properties, uint8_t* buffer) {
      return FilterOf<DSVideoSampleGrabber>(self).SetDeliveryBuffer(properties, buffer);
    }};

constexpr MWAudioGrabber kAudioGrabberTable = {
    kUnknownTable, [](void* self, AVAudioFrameCallback callback, void* user) {
      FilterOf<DSAudioSampleGrabberFilter>(self).SetCallback(callback, user);
      return kOk;
    }};

DSWindow& WindowOf(void* self) { return FilterOf<DSRendererFilter>(self).Window(); }

template <DSWindow::Side side>
Result SetWindowRect(void* self, const MWRect* rect) {
  if (!rect) return WindowOf(self).SetRect(side, std::nullopt);
  return WindowOf(self).SetRect(side, AVRect{rect->left, rect->top, rect->right, rect->bottom});
}

template <DSWindow::Side side>
Result GetWindowRect(void* self, MWRect* out) {
  if (!out) return kNullPointer;
  const AVRect rect = WindowOf(self).GetRect(side);
  *out = {rect.left, rect.top, rect.right, rect.bottom};
  // Out is filled in both cases; MW_S_FALSE only tells that the rectangle differs from the default
  // one.
  return rect == WindowOf(self).GetDefaultRect() ? kOk : MW_S_FALSE;
}

Result CopyStaticImage(void* self, int32_t* size, uint8_t* pixels) {
  if (!size) return kNullPointer;
  const std::vector<uint8_t> image = WindowOf(self).GetStaticImage();
  if (image.empty()) return MW_E_UNEXPECTED;
  // With null pixels the call just reports the size, so a caller can ask, allocate and ask again.
  // A buffer that is too small gets no bytes and size stays as passed: an image of 6 bytes with a
  // size of 5 gives kOutOfMemory.
  if (pixels && *size < std::ssize(image)) return kOutOfMemory;
  if (pixels) std::ranges::copy(image, pixels);
  *size = int32_t(image.size());
  return kOk;
}

// Entries match the fields by position. The source and target functions have the same types, so
// swapping them would still compile.
constexpr MWVideoWindow kWindowTable = {kUnknownTable,
                                        [](void* self) { return WindowOf(self).Handle(); },
                                        [](void* self, int show) {
                                          WindowOf(self).SetAutoShow(show);
                                          return kOk;
                                        },
                                        [](void* self, int hide) {
                                          WindowOf(self).HideCursor(hide);
                                          return kOk;
                                        },
                                        SetWindowRect<DSWindow::kSource>,
                                        GetWindowRect<DSWindow::kSource>,
                                        SetWindowRect<DSWindow::kTarget>,
                                        GetWindowRect<DSWindow::kTarget>,
                                        CopyStaticImage};

ServedObject::ServedObject(const ServedClass& served, Ref<GstElement> element)
    : served(served),
      element(std::move(element)),
      factory{this, kFactoryTable},
      filter{this, kFilterTable},
      video_grabber{this, kVideoGrabberTable},
      audio_grabber{this, kAudioGrabberTable},
      window{this, kWindowTable} {
  ++library_users;
}

void* ServedObject::FindInterface(const MWGuid& id) {
  const bool any = SameGuid(id, IID_MWUnknown);
  if (!element) return any || SameGuid(id, IID_MWClassFactory) ? &factory.table : nullptr;
  if (any || SameGuid(id, IID_MWFilter)) return &filter.table;
  if (!served.extra_interface || !SameGuid(id, *served.extra_interface)) return nullptr;
  if (SameGuid(id, IID_IGrabberSample)) return &video_grabber.table;
  if (SameGuid(id, IID_MWAudioGrabber)) return &audio_grabber.table;
  return &window.table;
}

}  // namespace
}  // namespace mediaweave

MWResult DllGetClassObject(const MWGuid* class_id, const MWGuid* interface_id, void** out) {
  using namespace mediaweave;
  if (!class_id || !interface_id || !out) return kNullPointer;
  *out = nullptr;
  // Checked before the class, so a wrong interface yields kNoInterface even when the class id is
  // unknown too.
  if (!SameGuid(*interface_id, IID_MWUnknown) && !SameGuid(*interface_id, IID_MWClassFactory)) {
    return kNoInterface;
  }
  for (const ServedClass& served : kServedClasses) {
    if (SameGuid(served.class_id, *class_id)) return Serve(served, nullptr, *interface_id, out);
  }
  return MW_CLASS_E_CLASSNOTAVAILABLE;
}

MWResult DllCanUnloadNow() { return mediaweave::library_users > 0 ? MW_S_FALSE : MW_S_OK; }

MWResult DllRegisterServer() { return mediaweave::StartGStreamer() ? MW_S_OK : MW_E_FAIL; }

MWResult DllUnregisterServer() { return DllRegisterServer(); }
