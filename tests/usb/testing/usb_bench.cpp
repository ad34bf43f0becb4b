/*
 * Plays simulated USB devices to the camera library and gathers what comes back, so that tests can
 * compare it with the scene. The bench gives a test its own folder and socket name, starts the
 * devices and then the camera manager, and takes them down the other way round. A held camera is a
 * module of its device: frames arrive on the camera's thread, are copied, and go to the one
 * predicate that a waiting test has set under a mutex. Grouped cameras hand their frames to a
 * synchroniser instead. Expected spots are computed from the same scene that the devices play.
 */
#include "tests/usb/testing/usb_bench.h"

#include <unistd.h>

#include <fstream>
#include <random>
#include <sstream>
#include <stdexcept>

#include "camera-library/devices/startup_settings.h"
#include "tools/simulated-cameras/simulation.h"

using Vistrel::CameraManager;

namespace {

// Copies everything out, so the result stays usable after the library's frame is released. Pixels
// stay empty unless the frame is greyscale and has a decoded buffer.
SeenFrame See(Vistrel::Frame& frame) {
  SeenFrame seen{frame.FrameID(), frame.FrameType(), frame.IsInvalid(), {}, {}, {}};
  for (int i = 0; i < frame.ObjectCount(); ++i) {
    seen.centroids.push_back({frame.Object(i)->X(), frame.Object(i)->Y()});
  }
  for (int i = 0; i < frame.SegmentCount(); ++i) {
    const auto& segment = *frame.GetSegment(i);
    seen.segment_starts.push_back({1.0 * segment.startX, 1.0 * segment.startY});
  }
  if (const std::uint8_t* pixels = frame.IsGrayscale() ? frame.GetLateDecodeBuffer() : nullptr) {
    seen.pixels.assign(pixels, pixels + frame.GetGrayscaleDataSize());
  }
  return seen;
}

template <typename List>
std::optional<int> UidIn(const List& list, std::uint32_t serial) {
  for (int i = 0; i < list.Count(); ++i) {
    // Compared unsigned, since a further imager's serial may have the top bit set and would be
    // negative as an int.
    if (static_cast<std::uint32_t>(list[i].Serial()) == serial) return list[i].UID();
  }
  return std::nullopt;
}

}  // namespace

// ---- Scenes and files ----

sim::SceneCamera BenchCamera(std::uint32_t serial, int revision, int imager) {
  const sim::UsbModel& model = sim::UsbModelOf(revision);
  sim::SceneCamera camera;
  // Further imagers mark a high bit: serial 3 becomes 0x80000003 for imager 1 and 0x40000003 for
  // imager 2. Imager 0 is kept apart because a shift by 32 is undefined.
  camera.serial = imager == 0 ? serial : serial | 1u << (32 - imager);
  camera.revision = model.revision;
  camera.imager = imager;
  camera.model.lens = {
      model.width, model.height, 740, 740, model.width / 2.0, model.height / 2.0, 0, 0, 0};
  // At the 1.85 m of SceneOfSpots this moves the spots by 740 * 0.0123 / 1.85 = 4.92 pixels per
  // imager, enough to tell the imagers of one device apart.
  camera.model.position.x = 0.0123 * imager;
  return camera;
}

sim::Scene SceneOfSpots(std::vector<sim::SceneCamera> cameras) {
  constexpr double kDistance = 1.85;  // metres
  // Needs at least one camera. The lens is copied, as the cameras are moved away below.
  const sim::Lens lens = cameras.front().model.lens;
  sim::Body body;
  // Parts of the image; their coordinates need every bit of a packet's fields.
  for (const auto& [x, y] : {std::pair{0.1013, 0.1237},
                             {0.9121, 0.3011},
                             {0.3517, 0.6573},
                             {0.5003, 0.4999},
                             {0.8371, 0.9319}}) {
    // The pinhole projection backwards: in an image 640 wide, 0.1013 lands at 64.8. The y is
    // turned round because the scene's axis points up and the image's rows go down.
    body.markers.push_back({(x - 0.5) * lens.width / lens.fx * kDistance,
                            (0.5 - y) * lens.height / lens.fy * kDistance, kDistance});
  }
  sim::Scene scene;
  scene.cameras = std::move(cameras);
  scene.items.push_back(
      {"spots", false, 0.01, body, std::vector<std::string>(body.markers.size())});
  return scene;
}

sim::Scene ShippedScene(const std::string& name) {
  return sim::LoadSceneFile(KINETRA_SCENES "/" + name + ".json");
}

// Markers that the camera doesn't see are left out, so an index here needn't be the marker's index
// in the scene.
std::vector<sim::Sighting> TrueSpots(const sim::Scene& scene, const sim::SceneCamera& camera,
                                     std::uint32_t frame) {
  std::vector<sim::Sighting> spots;
  for (const sim::Marker& marker : scene.MarkersAt(frame)) {
    if (auto spot = Observe(camera.model, marker)) spots.push_back(*spot);
  }
  return spots;
}

void WriteFile(const std::filesystem::path& path, Bytes content) {
  std::ofstream(path, std::ios::binary)
      .write(reinterpret_cast<const char*>(content.data()), std::ssize(content));
}

sim::Bytes ReadFile(const std::filesystem::path& path) {
  // Throws when the file doesn't exist, since its size is asked for first.
  sim::Bytes content(std::filesystem::file_size(path));
  std::ifstream(path, std::ios::binary)
      .read(reinterpret_cast<char*>(content.data()), std::ssize(content));
  return content;
}

sim::Bytes RandomBytes(std::size_t count) {
  // Seeded with the length, so the same count gives the same bytes in every run.
  std::mt19937 random(count);
  sim::Bytes bytes(count);
  for (std::uint8_t& byte : bytes) byte = static_cast<std::uint8_t>(random());
  return bytes;
}

// Works with files in the current folder, so it belongs in a test that has a folder of its own.
sim::Bytes ThroughJpegPrograms(const sim::SpotImage& picture, const Vistrel::QuantTable& table) {
  std::ofstream("picture.pgm") << "P5 " << picture.width() << ' ' << picture.height() << " 255\n"
                               << std::string(picture.pixels().begin(), picture.pixels().end());
  std::ofstream values("table.txt");
  for (const int value : table) values << value << ' ';
  // Closed by hand, so that the table is written out before cjpeg reads it. The picture's stream
  // was a temporary and is closed already.
  values.close();
  // Quality 50 takes the table as it is.
  EXPECT_EQ(
      std::system("cjpeg -baseline -quality 50 -qtables table.txt picture.pgm | djpeg >out.pgm"),
      0);
  const sim::Bytes file = ReadFile("out.pgm");
  // The pixels are the end of the file, behind a header of unknown length. The minimum keeps the
  // start inside a file that came out too short.
  return {file.end() - std::min(file.size(), picture.pixels().size()), file.end()};
}

testing::AssertionResult ShowsSpots(const SeenFrame& frame, const std::vector<sim::Sighting>& spots,
                                    double tolerance) {
  if (frame.invalid || frame.centroids.size() != spots.size()) {
    return testing::AssertionFailure()
           << frame.centroids.size() << " centroids for " << spots.size() << " spots"
           << (frame.invalid ? ", and invalid" : "");
  }
  for (const sim::Sighting& spot : spots) {
    // Stays infinite when no centroid has a usable place, as a NaN distance never replaces it; the
    // spot then counts as missed.
    double nearest = INFINITY;
    for (const sim::ImagePoint& seen : frame.centroids) {
      nearest = std::min(nearest, std::hypot(seen.x - spot.centre.x, seen.y - spot.centre.y));
    }
    if (!(nearest <= tolerance)) {
      return testing::AssertionFailure() << "the spot at " << spot.centre.x << ", " << spot.centre.y
                                         << " is off by " << nearest;
    }
  }
  return testing::AssertionSuccess();
}

// ---- Cameras ----

HeldCamera::HeldCamera(std::uint32_t serial) {
  const bool came_up = Eventually([&] {
    const std::optional<int> hub = UidIn(Vistrel::HubList(), serial);
    CameraManager& manager = CameraManager::X();
    camera_ = hub ? manager.GetHub(*hub) : manager.GetCameraBySerial(static_cast<int>(serial));
    return camera_ != nullptr;
  });
  if (!came_up) throw std::runtime_error("The device " + std::to_string(serial) + " isn't there.");
  camera_->AttachModule(this);
}

HeldCamera::~HeldCamera() {
  // Detached before the release and before the members go, as PostFrame uses the mutex and the
  // predicate.
  camera_->RemoveModule(this);
  camera_->Release();
}

bool HeldCamera::PostFrame(Vistrel::FrameCamera*, Vistrel::Frame* frame) {
  frame->AddRef();
  std::lock_guard lock(mutex_);
  // The predicate runs under the lock, so it mustn't call Watch itself. Once it has said true it
  // is dropped and sees no further frame.
  if (enough_ && enough_(See(*frame))) enough_ = nullptr;
  frame->Release();
  return true;
}

bool HeldCamera::Watch(std::function<bool(const SeenFrame&)> enough) {
  std::unique_lock lock(mutex_);
  enough_ = std::move(enough);
  // PostFrame needs the mutex to show frames, so it is free during the wait.
  lock.unlock();
  Eventually([this] {
    std::lock_guard lock(mutex_);
    return !enough_;
  });
  lock.lock();
  // An empty predicate means success, even if that came just after the last look. Otherwise it is
  // withdrawn here, because it may refer to locals of the caller.
  return !std::exchange(enough_, nullptr);
}

SeenFrame HeldCamera::Next(eVideoMode type) {
  SeenFrame last{};
  // Each frame overwrites `last` until the type fits; then the predicate is gone, so `last` can be
  // read without the lock.
  if (!Watch([&](const SeenFrame& frame) { return (last = frame).type == type; })) {
    throw std::runtime_error("No frame of type " + std::to_string(static_cast<int>(type)));
  }
  return last;
}

std::vector<SeenFrame> HeldCamera::Unbroken(std::size_t count, int step) {
  std::vector<SeenFrame> run;
  const bool came = Watch([&](const SeenFrame& frame) {
    // IDs wrap at 256: with a step of 4, 2 follows 254, as 2 - 254 - 4 = -256. After a gap the
    // present frame begins the new run, so `count` must be at least 1.
    if (!run.empty() && (frame.id - run.back().id - step) % 256 != 0) run.clear();
    run.push_back(frame);
    return run.size() == count;
  });
  return came ? run : std::vector<SeenFrame>();
}

// Keeps a reference to the scene, which must outlive this object. Each camera is added with its
// index as user data, by which ExpectTrueGroups sorts the frames, and none starts before all are
// added.
GroupedCameras::GroupedCameras(const sim::Scene& scene, int rate) : scene_(scene) {
  synchroniser_.SetFrameRate(static_cast<float>(rate));
  synchroniser_.SetTimeStampMode(Vistrel::cModuleSync::kFromFrameID);
  for (const sim::SceneCamera& entry : scene.cameras) {
    HeldCamera& camera = *cameras_.emplace_back(std::make_unique<HeldCamera>(entry.serial));
    camera.LeaveFramesToOthers();
    camera->SetVideoType(eVideoMode::kObject);
    synchroniser_.AddCamera(&*camera, static_cast<int>(cameras_.size()) - 1);
  }
  for (const auto& camera : cameras_) (*camera)->Start();
}

// Takes the cameras out while they are still held; the members are destroyed only afterwards.
GroupedCameras::~GroupedCameras() { synchroniser_.RemoveAllCameras(); }

std::vector<double> GroupedCameras::ExpectTrueGroups(std::size_t count, double tolerance) {
  std::vector<double> times;
  std::vector<std::vector<SeenFrame>> run;  // by camera
  const bool came = Eventually([&] {
    // Stops taking groups at the wanted number, so the run can't grow past `count` and miss the
    // test for equality.
    while (Vistrel::FrameGroup* group =
               run.size() < count ? synchroniser_.GetFrameGroup() : nullptr) {
      std::vector<SeenFrame> frames(cameras_.size());
      for (int i = 0; i < group->Count(); ++i) {
        Vistrel::Frame* frame = group->GetFrame(i);
        frames[group->GetFrameUserData(i)] = See(*frame);
        frame->Release();
      }
      const bool whole =
          group->Count() == std::ssize(cameras_) && group->Mode() == Vistrel::FrameGroup::kHardware;
      // An incomplete group or a jump in the ID starts the run over. A complete group after a jump
      // is kept below as the first of the new run.
      if (!whole || (!run.empty() && frames[0].id != run.back()[0].id + 1)) {
        run.clear();
        times.clear();
      }
      if (whole) {
        run.push_back(std::move(frames));
        times.push_back(group->TimeStamp());
      }
      group->Release();
    }
    return run.size() == count;
  });
  // All cameras are held to the ID of the first, so a frame from another moment fails in a scene
  // that moves.
  for (const std::vector<SeenFrame>& frames : run) {
    for (std::size_t i = 0; i < frames.size(); ++i) {
      EXPECT_TRUE(
          ShowsSpots(frames[i], TrueSpots(scene_, scene_.cameras[i], frames[0].id), tolerance))
          << "camera " << i << ", frame " << frames[0].id;
    }
  }
  return came ? times : std::vector<double>();
}

// ---- The bench ----

UsbBench::UsbBench() : former_folder_(std::filesystem::current_path()) {
  // mkdtemp writes the final name into the string itself. The folder's name also becomes the
  // socket's, which keeps benches that run side by side apart.
  std::string folder = testing::TempDir() + "kinetra-usb-XXXXXX";
  folder_ = mkdtemp(folder.data());
  std::filesystem::current_path(folder_);
  setenv(sim::kUsbSocketVariable, folder_.filename().c_str(), 1);
  cVistrelStartupSettings::X().EnableEthernetDevices(false);
}

UsbBench::~UsbBench() {
  // The library goes first, while its devices are still there. Once the devices are gone too,
  // nothing reports any more, and the events can be read without the mutex.
  CameraManager::DestroyInstance();
  cVistrelStartupSettings::DestroyInstance();
  devices_.reset();
  for (const nlohmann::json& event : events_) EXPECT_NE(event["event"], "misread") << event;
  // Leaves the folder before it is removed.
  std::filesystem::current_path(former_folder_);
  std::filesystem::remove_all(folder_);
}

void UsbBench::Play(sim::Scene scene, const std::vector<std::string>& orders) {
  // Stored first, because the callback below reads the member for as long as the devices play.
  scene_ = std::move(scene);
  devices_.emplace(scene_, sim::UsbSocketName(), Reporter(), [this](std::uint32_t frame) {
    std::lock_guard lock(events_mutex_);
    // Reduced to the range in which the frames' IDs count, so that tests can compare the two.
    sent_frames_.push_back(static_cast<int>(frame % 256));
    return scene_.MarkersAt(frame);
  });
  for (const std::string& order : orders) {
    const std::size_t space = order.find(' ');
    // An order is a verb, a space and a serial. The second part still begins with the space, which
    // stoul skips.
    Order(order.substr(0, space), std::stoul(order.substr(space)));
  }
  devices_->Start();
  CameraManager::X();
}

void UsbBench::Order(const std::string& verb, std::uint32_t serial, const std::string& arguments) {
  std::istringstream words(arguments);
  EXPECT_TRUE(devices_->Obey(verb, serial, words)) << verb;
}

sim::Reporter UsbBench::Reporter() {
  return [this](const nlohmann::json& event) {
    std::lock_guard lock(events_mutex_);
    events_.push_back(event);
  };
}

std::vector<nlohmann::json> UsbBench::Events(const std::string& kind, std::uint32_t serial) {
  std::lock_guard lock(events_mutex_);
  std::vector<nlohmann::json> found;
  for (const nlohmann::json& event : events_) {
    if (event["event"] == kind && event["serial"] == serial) found.push_back(event);
  }
  return found;
}

std::vector<int> UsbBench::SentFrames() {
  std::lock_guard lock(events_mutex_);
  return sent_frames_;
}

int UsbBench::Register(std::uint32_t serial, int address) {
  int value = -1;
  // Goes through all writes in order, so the last one to this address wins: 5 and then 9 gives 9.
  for (const nlohmann::json& event : Events("register", serial)) {
    if (event["register"] == address) value = event["value"];
  }
  return value;
}

bool UsbBench::IsListed(std::uint32_t serial) {
  // Looks among the cameras only, so a hub's own serial isn't found here.
  return UidIn(Vistrel::CameraList(), serial).has_value();
}
