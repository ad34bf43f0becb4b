// Every USB revision, from plugging in to the frames of each of its formats.

#include <zlib.h>

#include <fstream>
#include <list>

#include "camera-library/core/modules/jpeg_decompressor.h"
#include "camera-library/devices/startup_settings.h"
#include "tests/usb/testing/usb_bench.h"

namespace {

using enum eVideoMode;

// Shared by all revisions; the expected names in AllRevisions contain it as text and have to
// change with it.
constexpr std::uint32_t kRevisionSerial = 70123;

// What one revision is expected to show: its names, the image it is sent and the formats it can
// deliver.
struct Revision {
  int revision;
  std::uint8_t sub_model;
  std::vector<const char*> names;  // of its imagers
  std::size_t image_size;          // bytes; 0 without an FPGA image
  // May be 0 where there is no image, because it is used as a divisor just for uploads that took
  // place.
  std::size_t chunk_size;
  // The file name under which a replacement image is picked up; null ends the test before that
  // part.
  const char* override_file;
  // Empty for a hub, which is how SceneOfRevision tells hubs from cameras.
  std::vector<eVideoMode> formats;
};

// GoogleTest finds this by its argument's namespace and uses it to print the parameter, here as
// the first imager's name.
void PrintTo(const Revision& model, std::ostream* out) { *out << model.names.front(); }

std::vector<Revision> AllRevisions() {
  const std::vector kestrel{kSegment, kGrayscale, kObject, kPrecision};
  const std::vector r2{kSegment, kGrayscale, kObject, kPrecision, kMJPEG};
  const std::vector osprey{kSegment,   kGrayscale, kObject, kInterleavedGrayscale,
                           kPrecision, kMJPEG};
  const std::vector nodwise{kSegment, kInterleavedGrayscale, kPrecision, kBitPacked};
  const std::vector ondrel{"Merlin:Ondrel 70123a", "Merlin:Ondrel 70123b", "Merlin:Ondrel 70123c"};
  const std::vector gemel{"Merlin:Gemel 70123a", "Merlin:Gemel 70123b"};
  return {
      {4, 0, {"Nodwise3 #70123"}, 0, 0, nullptr, {kSegment}},
      {5, 0, {"Nodwise4 #70123"}, 72745, 60, nullptr, {kSegment}},
      {6, 0, {"Goshawk #70123"}, 72745, 255, nullptr, {kSegment}},
      {7, 0, {"Kestrel #70123"}, 169289, 255, "camerarev7.bit", kestrel},
      {8, 0, {"Pointiva4 #70123"}, 169289, 60, "camerarev8.bit", kestrel},
      {9, 0, {"Nodwise5 #70123"}, 36076, 60, "camerarev9.bit", nodwise},
      {12, 0, {"Kestrel:R2 #70123"}, 153859, 255, "camerarev12.bit", r2},
      {13, 1, {"Junctra v2 #70123"}, 36884, 60, "camerarev13.bit", {}},
      {14, 0, {"Merlin:Wispen #70123"}, 151613, 255, "camerarev14.bit", r2},
      {14, 5, {"Orvanta Merlin #70123"}, 152353, 255, "camerarev14xr.bit", {kObject}},
      {15, 3, {"Merlin:R2 FS #70123"}, 154955, 255, "camerarev15.bit", r2},
      {16, 0, ondrel, 267788, 60, "camerarev16.bit", r2},
      {17, 0, gemel, 267788, 60, "camerarev16.bit", r2},
      {18, 0, {"Nodwise5 #70123"}, 36145, 60, "camerarev18.bit", nodwise},
      {21, 0, {"Osprey #70123"}, 1486171, 255, "camerarev21.sbit", osprey},
      {24, 0, {"Orvanta Hub #70123"}, 36884, 60, "camerarev13.bit", {}},
      {25, 0, {"Orvanta Merlin #70123"}, 152353, 255, "camerarev14xr.bit", r2},
      {27, 0, {"Osprey:Wispen #70123"}, 880236, 255, "camerarev27.bit", osprey},
  };
}

// Turns a table row into a scene with either one hub or one device with one to three imagers.
sim::Scene SceneOfRevision(const Revision& model) {
  sim::Scene scene;
  if (model.formats.empty()) {
    scene.hubs.push_back(
        {kRevisionSerial, static_cast<std::uint8_t>(model.revision), model.sub_model});
    return scene;
  }
  std::vector cameras{BenchCamera(kRevisionSerial, model.revision)};
  cameras[0].sub_model = model.sub_model;
  // The number of names decides the imagers: one name gives imager 0, two give 0 and 2, three give
  // 0, 1 and 2. The order matches that of the names, which the test compares by index.
  if (model.names.size() == 3) cameras.push_back(BenchCamera(kRevisionSerial, model.revision, 1));
  if (model.names.size() >= 2) cameras.push_back(BenchCamera(kRevisionSerial, model.revision, 2));
  return SceneOfSpots(cameras);
}

class UsbRevision : public UsbBench, public testing::WithParamInterface<Revision> {
 protected:
  // Switches a running camera to the format and compares what arrives with a picture drawn from
  // the scene's true spots. The camera must have been started by the caller.
  void ExpectFormat(HeldCamera& camera, const sim::SceneCamera& entry, eVideoMode format) {
    SCOPED_TRACE(testing::Message() << camera->Name() << ", format " << static_cast<int>(format));
    const std::vector<sim::Sighting> spots = TrueSpots(scene_, entry);
    // Makes sure that there is something to compare; a scene without visible spots would let an
    // empty frame pass.
    ASSERT_EQ(spots.size(), 5u);
    // Drawn at the size of this imager's lens model, since the pixels are compared one to one.
    sim::SpotImage picture(entry.model.lens.width, entry.model.lens.height);
    for (const sim::Sighting& spot : spots) picture.Draw(spot);
    const sim::Bytes pixels(picture.pixels().begin(), picture.pixels().end());

    camera->SetVideoType(format);
    const bool bar_itself = camera->IsTBar() && entry.imager == 0;
    // Imager 0 of a bar answers the object format with precision frames, so waiting for kObject
    // there would not succeed. Its other formats, and the other imagers, are awaited under their
    // own names.
    const SeenFrame frame = camera.Next(bar_itself && format == kObject ? kPrecision : format);
    if (format == kGrayscale) {
      EXPECT_TRUE(frame.pixels == pixels);
    } else if (format == kInterleavedGrayscale) {
      // One matching frame among those that follow is enough here, whereas the grayscale case
      // demands it of the first.
      EXPECT_TRUE(camera.Watch([&](const SeenFrame& later) { return later.pixels == pixels; }));
    } else if (format == kMJPEG) {
      // Cameras begin with quality 50.
      EXPECT_TRUE(frame.pixels ==
                  ThroughJpegPrograms(picture, entry.revision == 21
                                                   ? Vistrel::MJPEGLowQualityQuantTable
                                                   : Vistrel::MJPEGStandardQualityQuantTable));
      // The expected pixels go through JPEG compression with the same table, because lossy frames
      // would not equal the drawn picture.
      const sim::Bytes finest = ThroughJpegPrograms(picture, Vistrel::MJPEGHighQualityQuantTable);
      camera->SetMJPEGQuality(100);
      // Frames compressed with the former quality may still arrive after the change, so later ones
      // are watched until one matches.
      EXPECT_TRUE(camera.Watch([&](const SeenFrame& later) { return later.pixels == finest; }));
      camera->SetMJPEGQuality(50);
      // Going back to 50 must reproduce the first frame exactly, and it leaves the camera at its
      // initial quality for whatever follows.
      EXPECT_TRUE(
          camera.Watch([&](const SeenFrame& later) { return later.pixels == frame.pixels; }));
    } else {
      EXPECT_TRUE(ShowsSpots(frame, spots, format == kSegment ? 0.5 : 0.1));
    }
  }
};

TEST_P(UsbRevision, ComesUpUnderItsNameAndShowsTheSceneInEveryFormat) {
  const Revision& model = GetParam();
  // Revision 15 has to be enabled in the startup settings before the scene is played and the
  // device is found.
  if (model.revision == 15) cVistrelStartupSettings::X().EnableMerlinR2();
  Play(SceneOfRevision(model));
  {
    HeldCamera device(kRevisionSerial);
    // The same camera is opened again in the list below, and this handle must not take frames away
    // from that one.
    device.LeaveFramesToOthers();
    EXPECT_EQ(device->Name(), model.names[0]);
    EXPECT_EQ(device->Revision(), model.revision);
    // Some models are initialised without waiting for the checksum.
    ASSERT_TRUE(Eventually(
        [&] { return Events("upload", kRevisionSerial).size() == (model.image_size > 0); }));
    // Runs once for a model with an image and not at all for one without, since the number of
    // uploads was compared with 1 or 0 above.
    for (const nlohmann::json& upload : Events("upload", kRevisionSerial)) {
      EXPECT_EQ(upload["length"], model.image_size);
      // Division rounded up, as the last chunk may be short: 72745 bytes in chunks of 255 make 285
      // full ones and one of 70, so 286.
      EXPECT_EQ(upload["chunks"], (model.image_size + model.chunk_size - 1) / model.chunk_size);
    }
    // All held to the end: an imager that is let go resets what it shares with the others.
    std::list<HeldCamera> cameras;
    // A hub's scene has no cameras, so for hubs this loop does nothing and the checks above are
    // all there is.
    for (std::size_t i = 0; i < scene_.cameras.size(); ++i) {
      HeldCamera& camera = cameras.emplace_back(scene_.cameras[i].serial);
      EXPECT_EQ(camera->Name(), model.names[i]);
      camera->Start();
      for (const eVideoMode format : model.formats) ExpectFormat(camera, scene_.cameras[i], format);
      camera->Stop();
    }
  }
  // Revisions 4, 5 and 6 have no such file and end here.
  if (model.override_file == nullptr) return;

  const sim::Bytes image = RandomBytes(5001);
  // Written before the device is plugged in again, because the image is chosen while it comes up.
  WriteFile(model.override_file, image);
  Order("unplug", kRevisionSerial);
  // Cameras and hubs are counted together so that one condition serves both kinds of device.
  ASSERT_TRUE(
      Eventually([] { return Vistrel::CameraList().Count() + Vistrel::HubList().Count() == 0; }));
  Order("plug", kRevisionSerial);
  const HeldCamera device(kRevisionSerial);
  EXPECT_TRUE(device->CustomFPGABits());
  // The first upload came from the built-in image and stays in the record, so the replacement is
  // the second and last entry.
  ASSERT_TRUE(Eventually([&] { return Events("upload", kRevisionSerial).size() == 2; }));
  const nlohmann::json upload = Events("upload", kRevisionSerial).back();
  EXPECT_EQ(upload["length"], image.size());
  // Equal length and checksum show that the file's bytes arrived whole and in order, not the
  // built-in image.
  EXPECT_EQ(upload["crc32"], crc32_z(0, image.data(), image.size()));
}

// Makes one test of each table row, so a failing revision does not keep the others from running.
INSTANTIATE_TEST_SUITE_P(All, UsbRevision, testing::ValuesIn(AllRevisions()));

}  // namespace
