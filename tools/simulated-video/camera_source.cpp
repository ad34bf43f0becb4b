/*
 * Implements two live GStreamer sources that share one instance struct and one set of callbacks
 * and differ by their model. The base class asks for formats, fixes one through SetFormat and then
 * calls CreateFrame over and over. That skips lost or overdue frames, films the scene or paints a
 * test picture, and waits until the frame is due. Files in a trouble folder are looked up anew
 * each time, so faults can be switched on and off while a camera runs. Settings live outside the
 * elements, behind settings_mutex.
 */
#include "tools/simulated-video/camera_source.h"

#include <gst/base/gstpushsrc.h>

#include <algorithm>
#include <chrono>
#include <cstring>
#include <filesystem>
#include <fstream>
#include <map>
#include <mutex>
#include <thread>
#include <utility>

#include "av-library/api/ks_property_set.h"
#include "tools/simulated-video/scene_picture.h"
#include "tools/simulated-video/test_picture.h"

namespace simulated_video {
namespace {

constexpr int kCameraNumber = 32;
constexpr int kIrFilter = 39;
constexpr int kFrameRate = 44;
// That wait for a program that doesn't fetch them in time, as in a real camera's driver.
constexpr int kKeptFrames = 8;

struct Film {
  SceneView view;
  ScenePicture picture;
};

// GObject allocates this zeroed and runs no C++ constructors, so the members must make do with
// zero as their first value. That is why the film, which holds vectors, is a pointer. The parent
// must come first, because CameraOf and GStreamer cast the same address.
struct Camera {
  GstPushSrc parent;
  Model model;
  int32_t camera_number;
  int width, height, rate;
  bool is_jpeg;
  uint64_t frame_number;
  GstClockTime next_time;
  Film* film;  // from the first frame of a scene until the camera stops
};

Camera& CameraOf(void* element) { return *static_cast<Camera*>(element); }

// Without the environment variable the path is empty. No such file exists, so every check for
// trouble then says no.
std::filesystem::path TroubleFile(const std::string& name) {
  const char* folder = getenv("SIMULATED_VIDEO_TROUBLE");
  return folder ? std::filesystem::path(folder) / name : "";
}

std::filesystem::path TroubleFile(Model model, const char* trouble) {
  return TroubleFile(NameOf(model) + std::string(trouble));
}

bool IsBusy(Model model) { return std::filesystem::exists(TroubleFile(model, ".busy")); }

bool IsSilent(Model model) { return std::filesystem::exists(TroubleFile(model, ".silent")); }

bool LosesNone(Model model) { return std::filesystem::exists(TroubleFile(model, ".patient")); }

// The file holds a percentage; without one it stays 0 and nothing is lost. With 10 in it, frame 0
// gives 0 and is lost, frame 1 gives 20 and is kept, and frame 3 gives 102 % 101 = 1 and is lost.
bool LosesFrame(const Camera& camera) {
  unsigned percent = 0;
  std::ifstream(TroubleFile(camera.model, ".lossy")) >> percent;
  // Irregular, also several in a row, and the same in every run.
  const uint64_t n = camera.frame_number;
  return (n * n * 7 + n * 13) % 101 < std::min(percent, 99u);
}

// As in a real camera, the settings outlast the element.
std::mutex settings_mutex;
// The caller must hold settings_mutex. Settings belong to the camera number, so elements with the
// same number share them, and an element that changes its number changes to another set.
std::map<int, int32_t>& SettingsOf(const Camera& camera) {
  // Never destroyed, so that streaming threads can still use it while the process exits.
  static auto& cameras = *new std::map<int32_t, std::map<int, int32_t>>;
  const std::map<int, int32_t> defaults = {{kIrFilter, 1}, {kFrameRate, 25}, {46, 55}, {48, 0},
                                           {50, 1},        {52, 0},          {77, 0}};
  // The defaults go in only when the number is new; later calls find what was set.
  return cameras.try_emplace(camera.camera_number, defaults).first->second;
}

// Null for a property that the camera doesn't have. Needs the lock.
int32_t* FindSetting(Camera& camera, int id) {
  // The number is the key to the other settings, so it is kept in the element instead of the map.
  if (id == kCameraNumber) return &camera.camera_number;
  const auto found = SettingsOf(camera).find(id);
  return found == SettingsOf(camera).end() ? nullptr : &found->second;
}

int SizeOfSetting(int id) { return id == kIrFilter ? 1 : 4; }

// Refuses unknown properties, data that is too short and rates out of range, and then leaves the
// old value alone. Longer data is accepted; what exceeds the setting's size is ignored.
gboolean SetSetting(GstElement* element, int id, const void* data, int size) {
  std::lock_guard lock(settings_mutex);
  int32_t* setting = FindSetting(CameraOf(element), id);
  if (!setting || size < SizeOfSetting(id)) return FALSE;
  // Starts at 0 because the filter's single byte fills only a part of it.
  int32_t value = 0;
  std::memcpy(&value, data, SizeOfSetting(id));
  if (id == kFrameRate && (value < 1 || value > 100)) return FALSE;
  *setting = value;
  // Makes the base class negotiate again before a later frame. It then gets the new rate from
  // CurrentFormats and hands it to SetFormat, which is where CreateFrame's rate comes from.
  if (id == kFrameRate) gst_pad_mark_reconfigure(GST_BASE_SRC_PAD(element));
  return TRUE;
}

// Returns the number of bytes written, or -1 for an unknown property or too small a buffer.
int GetSetting(GstElement* element, int id, void* data, int size) {
  std::lock_guard lock(settings_mutex);
  const int32_t* setting = FindSetting(CameraOf(element), id);
  if (!setting || size < SizeOfSetting(id)) return -1;
  std::memcpy(data, setting, SizeOfSetting(id));
  return SizeOfSetting(id);
}

// The caller owns the result. FormatsOf makes new caps for each call, so they can be changed here
// without touching anyone else's.
GstCaps* CurrentFormats(GstBaseSrc* source, GstCaps* wanted) {
  GstCaps* formats = FormatsOf(CameraOf(source).model);
  if (CameraOf(source).model == Model::kLumora) {
    std::lock_guard lock(settings_mutex);
    // Sets the rate in every structure of the caps, so all sizes of this model follow the one
    // setting.
    gst_caps_set_simple(formats, "framerate", GST_TYPE_FRACTION,
                        SettingsOf(CameraOf(source))[kFrameRate], 1, nullptr);
  }
  // gst_caps_take releases the old caps and takes over the intersection.
  if (wanted) gst_caps_take(&formats, gst_caps_intersect(formats, wanted));
  return formats;
}

// The rate's denominator is read but not kept, since all formats offered here have whole rates
// over 1. A missing field makes the negotiation fail.
gboolean SetFormat(GstBaseSrc* source, GstCaps* caps) {
  Camera& camera = CameraOf(source);
  const GstStructure* format = gst_caps_get_structure(caps, 0);
  int scale = 1;
  camera.is_jpeg = gst_structure_has_name(format, "image/jpeg");
  return gst_structure_get(format, "width", G_TYPE_INT, &camera.width, "height", G_TYPE_INT,
                           &camera.height, "framerate", GST_TYPE_FRACTION, &camera.rate, &scale,
                           nullptr);
}

// Posts the error on the bus itself, so callers need only give up. A missing plug counts at any
// time, a busy camera only before its first frame: one that already runs isn't interrupted.
bool IsUsable(void* element) {
  const Model model = CameraOf(element).model;
  if (!IsPluggedIn(model)) {
    GST_ELEMENT_ERROR(element, RESOURCE, READ, ("%s has been unplugged.", NameOf(model)),
                      (nullptr));
    return false;
  }
  if (IsBusy(model) && CameraOf(element).frame_number == 0) {
    GST_ELEMENT_ERROR(element, RESOURCE, BUSY, ("%s is busy.", NameOf(model)), (nullptr));
    return false;
  }
  return true;
}

// Translates the next frame's running time to the steady clock, by which this code sleeps and the
// scene is asked. If the frame is due at 5.00 s and the pipeline's clock shows 4.98 s, the result
// is 20 ms from now. It lies in the past for a late frame. Without a clock it is now.
std::chrono::steady_clock::time_point MomentOfNextFrame(Camera& camera) {
  GstElement* element = GST_ELEMENT(&camera);
  GstClock* clock = gst_element_get_clock(element);
  if (!clock) return std::chrono::steady_clock::now();
  const GstClockTime due = gst_element_get_base_time(element) + camera.next_time;
  const std::chrono::nanoseconds ahead(GST_CLOCK_DIFF(gst_clock_get_time(clock), due));
  gst_object_unref(clock);
  return std::chrono::steady_clock::now() + ahead;
}

uint32_t SerialOf(const Camera& camera) {
  if (camera.model == Model::kWebcam) return 0;
  std::lock_guard lock(settings_mutex);
  // A new element has the number 0, which stands for the webcam here, so it counts as 1 until a
  // program sets another.
  return std::max(camera.camera_number, 1);
}

// The film is kept from frame to frame because its picture reuses the painted floor and its view
// keeps the last lines when nobody answers. The scene is asked for the moment when the frame is
// due, not for the present one.
std::vector<uint8_t> FilmScene(Camera& camera) {
  if (!camera.film) camera.film = new Film;
  auto& [view, picture] = *camera.film;
  LookAtScene(SerialOf(camera), MomentOfNextFrame(camera), view);
  picture.Paint(camera.width, camera.height, view);
  return camera.is_jpeg ? picture.AsJpeg() : picture.AsYuy2();
}

std::vector<uint8_t> PaintTestPicture(const Camera& camera) {
  const TestPicture picture{
      camera.width, camera.height, uint16_t(camera.frame_number),
      camera.model == Model::kWebcam ? Colour{40, 60, 200} : Colour{40, 180, 60}};
  return camera.is_jpeg ? picture.AsJpeg() : picture.AsYuy2();
}

GstFlowReturn CreateFrame(GstPushSrc* source, GstBuffer** frame) {
  Camera& camera = CameraOf(source);
  // A silent camera waits here without an error. Looking for flushing every 5 ms lets the element
  // be stopped meanwhile, and IsUsable still notices when it is unplugged.
  do {
    if (!IsUsable(source)) return GST_FLOW_ERROR;
    if (!IsSilent(camera.model)) break;
    std::this_thread::sleep_for(std::chrono::milliseconds(5));
  } while (!GST_PAD_IS_FLUSHING(GST_BASE_SRC_PAD(source)));
  const GstClockTime period = GST_SECOND / camera.rate;
  // At 25 frames per second the period is 40 ms, so frames that were due more than 8 * 40 = 320 ms
  // ago are dropped. A patient camera keeps an hour's worth.
  const auto oldest = std::chrono::steady_clock::now() -
                      (LosesNone(camera.model) ? std::chrono::hours(1)
                                               : kKeptFrames * std::chrono::nanoseconds(period));
  // Lost frames still use up their number and their time, so the program sees a gap in both. The
  // loss is decided anew for each number.
  for (; LosesFrame(camera) || MomentOfNextFrame(camera) < oldest; ++camera.frame_number) {
    camera.next_time += period;
  }
  const std::vector<uint8_t> bytes = HasScene() ? FilmScene(camera) : PaintTestPicture(camera);
  ++camera.frame_number;
  *frame = gst_buffer_new_memdup(bytes.data(), bytes.size());
  (*frame)->pts = camera.next_time;
  (*frame)->duration = period;
  // Frames are made ahead of their time. If the base class held them back, it would add the first
  // one's delay to the time stamps of all.
  std::this_thread::sleep_until(MomentOfNextFrame(camera));
  // Must follow the sleep, because MomentOfNextFrame computes from next_time.
  camera.next_time += period;
  return GST_FLOW_OK;
}

// Runs once for each model's class. The pad template admits raw video and JPEG in general;
// CurrentFormats narrows them down.
template <Model model>
void InitCameraClass(void* camera_class, void*) {
  GstElementClass* element = GST_ELEMENT_CLASS(camera_class);
  gst_element_class_set_static_metadata(element, NameOf(model), "Source/Video",
                                        "A simulated camera", "Halvard");
  GstCaps* formats = gst_caps_from_string("video/x-raw; image/jpeg");
  gst_element_class_add_pad_template(
      element, gst_pad_template_new("src", GST_PAD_SRC, GST_PAD_ALWAYS, formats));
  gst_caps_unref(formats);
  // Checks at opening, so that a busy or unplugged camera fails there and not only at its first
  // frame. The rest is left to the parent class, which this override would otherwise cut off.
  element->change_state = [](GstElement* camera, GstStateChange change) {
    if (change == GST_STATE_CHANGE_NULL_TO_READY && !IsUsable(camera)) {
      return GST_STATE_CHANGE_FAILURE;
    }
    return GST_ELEMENT_CLASS(g_type_class_peek(GST_TYPE_PUSH_SRC))->change_state(camera, change);
  };
  if (model == Model::kLumora) mediaweave::InstallKsPropertySet(element, SetSetting, GetSetting);

  GstBaseSrcClass* source = GST_BASE_SRC_CLASS(camera_class);
  source->get_caps = CurrentFormats;
  source->set_caps = SetFormat;
  // A restart counts from 0 again, which also makes IsUsable look for a busy camera again. The
  // exchange leaves null behind, so FilmScene makes a new film.
  source->stop = [](GstBaseSrc* camera) -> gboolean {
    CameraOf(camera).frame_number = CameraOf(camera).next_time = 0;
    delete std::exchange(CameraOf(camera).film, nullptr);
    return TRUE;
  };
  GST_PUSH_SRC_CLASS(camera_class)->create = CreateFrame;
}

// Each model has its own static, so its type is registered once, under the name given in the first
// call.
template <Model model>
GType CameraType(const char* name) {
  static const GType type = g_type_register_static_simple(
      GST_TYPE_PUSH_SRC, name, sizeof(GstPushSrcClass), InitCameraClass<model>, sizeof(Camera),
      [](GTypeInstance* camera, void*) {
        CameraOf(camera).model = model;
        // A live source delivers only while playing, when the pipeline has its clock and base
        // time. Both are needed for the due times.
        gst_base_src_set_live(GST_BASE_SRC(camera), TRUE);
        gst_base_src_set_format(GST_BASE_SRC(camera), GST_FORMAT_TIME);
      },
      GTypeFlags(0));
  return type;
}

}  // namespace

// The names also begin the names of the trouble files, as in "HD Webcam.busy".
const char* NameOf(Model model) { return model == Model::kWebcam ? "HD Webcam" : "Lumora Camera"; }

bool HasTrouble(const char* file) { return std::filesystem::exists(TroubleFile(file)); }

bool IsPluggedIn(Model model) { return !std::filesystem::exists(TroubleFile(model, ".unplugged")); }

GstCaps* FormatsOf(Model model) {
  return gst_caps_from_string(
      model == Model::kWebcam
          ? "video/x-raw, format=YUY2, colorimetry=bt601, width=1920, height=1080, framerate=5/1;"
            "image/jpeg, width=1280, height=720, framerate={15/1, 30/1};"
            "video/x-raw, format=YUY2, colorimetry=bt601, width=640, height=480, framerate=30/1"
          : "video/x-raw, format=YUY2, colorimetry=bt601, width=320, height=240, framerate=25/1;"
            "video/x-raw, format=YUY2, colorimetry=bt601, width=640, height=480, framerate=25/1");
}

GstElement* CreateCamera(Model model, const char* name) {
  const GType type = model == Model::kWebcam ? CameraType<Model::kWebcam>("SimulatedWebcam")
                                             : CameraType<Model::kLumora>("SimulatedLumoraCamera");
  return GST_ELEMENT(g_object_new(type, "name", name, nullptr));
}

}  // namespace simulated_video
