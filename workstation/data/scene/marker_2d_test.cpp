/*
 * Checks playback, feeding, the stored form and the room in a marker set. Engine and Document
 * stand in for the reconstruction and the document: one logs its calls as words, the other keeps
 * cameras in a map, and both are registered globally and taken out again afterwards. Words spells
 * out the bytes by hand, so storing and loading are each held against a fixed layout and not just
 * against each other.
 */
#include "workstation/data/scene/marker_2d.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <chrono>
#include <cstring>
#include <map>
#include <string>
#include <vector>

#include "workstation/base/mocap_archive.h"
#include "workstation/data/scene/camera_base.h"
#include "workstation/data/scene/reconstruction_input.h"
#include "workstation/doors/doc.h"

namespace {

using testing::ElementsAre;
using testing::IsEmpty;

// The ids count down from -1, which lets the feeding tests see that the sign is dropped. Two
// markers become -1 at (1, 0.5) and -2 at (2, 1), the same values that TwoFrames writes.
std::shared_ptr<C2DMarkerSet> FrameAt(float time, int camera_index, int markers) {
  auto frame = std::make_shared<C2DMarkerSet>();
  frame->SetTimeStamp(time);
  frame->camera_index = camera_index;
  frame->Reserve(markers);
  for (int i = 1; i <= markers; ++i) {
    frame->AddMarker(-i, static_cast<float>(i), static_cast<float>(i) / 2);
  }
  return frame;
}

// Says in words what it was fed.
class Engine : public ReconstructionInput {
 public:
  bool BeginCameraInput(int32_t camera_id, int point_count, float /*time_stamp*/,
                        int32_t camera_index) override {
    // Any other serial number is refused before anything is logged.
    if (camera_id != 77) return false;
    log.push_back("camera " + std::to_string(camera_index) + ", " + std::to_string(point_count));
    return true;
  }
  bool AddPoint(uint32_t id, float x, float /*y*/) override {
    // Refuses from the third marker of FrameAt on, to show how feeding stops.
    if (id > 2) return false;
    log.push_back(std::to_string(id) + " at " + std::to_string(static_cast<int>(x)));
    return true;
  }
  int EndCameraInput(int32_t /*camera_id*/) override {
    log.push_back("end");
    // Anything but 0 would do, since 0 means that the frame wasn't taken.
    return 5;
  }
  // Empties the log, so each expectation sees just the calls since the last one.
  std::vector<std::string> TakeLog() { return std::exchange(log, {}); }

 private:
  std::vector<std::string> log;
};

// The engine and the calibrated flag are global, so the destructor resets both, or they would leak
// into later tests.
class MarkerStream2D : public testing::Test {
 protected:
  MarkerStream2D() {
    SetReconstructionInput(engine);
    ReconstructionCalibrated = true;
    stream.camera_id = 77;
    // Frames added in this mode are there for playback later; the storing test adds one without
    // it, and that one isn't stored.
    stream.SetMode(StreamMode::kRecord);
  }
  ~MarkerStream2D() override {
    SetReconstructionInput(nullptr);
    ReconstructionCalibrated = false;
  }
  // Looks without waiting. A successful look also uses the event up, otherwise the backward seek
  // would still find it set.
  bool TakeEvent() { return stream.GetNewFrameEvent().Wait(std::chrono::milliseconds(0)); }

  const std::shared_ptr<Engine> engine = std::make_shared<Engine>();
  C2DMarkerSetStream stream;
};

TEST_F(MarkerStream2D, PlayingFeedsTheFrameOfTheTime) {
  stream.AddFrame(FrameAt(1, 3, 2));
  stream.AddFrame(FrameAt(2, 3, 1));
  EXPECT_FALSE(stream.SeekTime(1)) << "only during playback";
  stream.SetMode(StreamMode::kPlayback);

  // 5 ms after the frame at 1, which is near enough; the 40 ms of the next seek are not.
  EXPECT_TRUE(stream.SeekTime(1.005F));
  EXPECT_THAT(engine->TakeLog(), ElementsAre("camera 3, 2", "1 at 1", "2 at 2", "end"));
  EXPECT_TRUE(TakeEvent());

  EXPECT_TRUE(stream.SeekTime(1.040F));
  EXPECT_THAT(engine->TakeLog(), ElementsAre("camera 255, 0", "end")) << "too far from any frame";
  EXPECT_TRUE(TakeEvent());

  // Before the last seek at 1.040, hence backward, although a frame lies only 10 ms away.
  EXPECT_TRUE(stream.SeekTime(0.99F));
  EXPECT_THAT(engine->TakeLog(), IsEmpty()) << "backward";
  EXPECT_FALSE(TakeEvent());
  // Earlier than 1.040 but later than 0.99, and only the latter counts. The four entries are the
  // camera, two points and the end.
  EXPECT_TRUE(stream.SeekTime(1));
  EXPECT_THAT(engine->TakeLog(), testing::SizeIs(4)) << "forward again, from the last seek";
}

TEST_F(MarkerStream2D, FeedsOnlyWhatCanBeReconstructed) {
  // Four markers, so that one is left that the engine is never offered after its refusal of the
  // third.
  const auto frame = FrameAt(1, 3, 4);
  EXPECT_EQ(stream.FeedReconstruction(*frame), 5);
  EXPECT_THAT(engine->TakeLog(), ElementsAre("camera 3, 4", "1 at 1", "2 at 2", "end"))
      << "the engine refuses the third point";

  // This condition and the next are restored before another is broken, so each of those zeros has
  // a single cause.
  ReconstructionCalibrated = false;
  EXPECT_EQ(stream.FeedReconstruction(*frame), 0);
  ReconstructionCalibrated = true;
  stream.SetEnabled(false);
  EXPECT_EQ(stream.FeedReconstruction(*frame), 0);
  stream.SetEnabled(true);
  // Here the engine itself refuses. The empty log at the end shows that it got no end call either.
  stream.camera_id = 78;
  EXPECT_EQ(stream.FeedReconstruction(*frame), 0);
  SetReconstructionInput(nullptr);
  EXPECT_EQ(stream.FeedReconstruction(*frame), 0);
  EXPECT_THAT(engine->TakeLog(), IsEmpty());
}

// --- The stored form ---

class Document : public DocumentAccess {
 public:
  Document() { SetCurrentDocument(this); }
  ~Document() override { SetCurrentDocument(nullptr); }
  std::shared_ptr<CCameraBase> FindCamera(int32_t id, bool /*active*/) override {
    // Asks first, because the index operator would insert an empty entry and the camera would then
    // seem known.
    return cameras.contains(id) ? cameras[id] : nullptr;
  }
  void AddCamera(std::shared_ptr<CCameraBase> camera) override {
    cameras[camera->GetId()] = camera;
  }

  std::map<int32_t, std::shared_ptr<CCameraBase>> cameras;
};

// Values of four bytes one after another, as a file holds them.
class Words {
 public:
  // The literal's type picks the overload, so fractions need their F: a double would be ambiguous
  // and not compile.
  Words& operator<<(int32_t value) { return Append(&value); }
  Words& operator<<(float value) { return Append(&value); }
  const std::vector<uint8_t>& bytes() const { return bytes_; }

 private:
  Words& Append(const void* value) {
    bytes_.resize(bytes_.size() + 4);
    std::memcpy(&bytes_[bytes_.size() - 4], value, 4);
    return *this;
  }
  std::vector<uint8_t> bytes_;
};

// The header takes 20 bytes, or 16 without the camera number. The frames add 12 + 2 * 12 = 36 and
// 12 + 12 = 24.
Words TwoFrames(bool with_camera_number) {
  Words words;
  words << 77;
  if (with_camera_number) words << 4;
  words << 832 << 600 << 2;
  words << 0.5F << 3 << 2 << -1 << 1.0F << 0.5F << -2 << 2.0F << 1.0F;
  words << 0.75F << 3 << 1 << -1 << 1.0F << 0.5F;
  return words;
}

void Load(C2DMarkerSetStream& stream, const Words& words, int version, bool with_frames = true) {
  CMoCapArchive archive(words.bytes());
  archive.version = version;
  archive.make_current = with_frames;
  stream.Serialize(archive);
  // Holds for frames passed over as well, so skipping must move exactly as far as loading.
  EXPECT_EQ(archive.BytesLeft(), 0U);
}

TEST(MarkerStream2DFile, StoresTheRecordedFrames) {
  C2DMarkerSetStream stream;
  stream.camera_id = 77;
  stream.camera_number = 4;
  stream.image_width = 832;
  stream.image_height = 600;
  stream.AddFrame(FrameAt(9, 9, 9));  // live
  stream.AddLoadedFrame(FrameAt(0.5F, 3, 2));
  stream.AddLoadedFrame(FrameAt(0.75F, 3, 1));

  std::vector<uint8_t> bytes;
  CMoCapArchive archive(&bytes);
  stream.Serialize(archive);
  archive.Close();
  EXPECT_EQ(bytes, TwoFrames(true).bytes());
  EXPECT_EQ(stream.stored_frames, 2);
}

TEST(MarkerStream2DFile, LoadsFramesAndMakesTheCameraKnown) {
  Document document;
  for (const int version : {2, 3}) {
    // Otherwise version 3 would find the camera from version 2 and its number would stay 0.
    document.cameras.clear();
    C2DMarkerSetStream stream;
    Load(stream, TwoFrames(version > 2), version);
    EXPECT_EQ(stream.GetMode(), StreamMode::kPlayback);
    ASSERT_EQ(stream.GetCount(), 2);
    EXPECT_EQ(stream.GetFrame()->GetTimeStamp(), 0.5F);
    EXPECT_EQ(stream.GetFrame()->camera_index, 3);
    EXPECT_EQ(stream.GetFrame()->GetMarkers()[1].GetId(), -2);
    EXPECT_EQ(stream.GetFrame()->GetMarkers()[1].x, 2);

    ASSERT_TRUE(document.cameras.contains(77));
    EXPECT_EQ(document.cameras[77]->number, version > 2 ? 4 : 0);
    EXPECT_EQ(document.cameras[77]->image_width, 832);
  }

  const auto known = document.cameras[77];
  C2DMarkerSetStream passed_over;
  Load(passed_over, TwoFrames(true), 3, false);
  EXPECT_EQ(passed_over.GetCount(), 0);
  // The count is that of the file, though none of its frames was kept.
  EXPECT_EQ(passed_over.stored_frames, 2);
  EXPECT_EQ(document.cameras[77], known) << "a known camera stays as it is";

  C2DMarkerSetStream empty;
  Load(empty, Words() << 77 << 4 << 832 << 600 << 0, 3);
  EXPECT_EQ(empty.GetCount(), 0);
  EXPECT_EQ(empty.GetMode(), StreamMode::kPlayback);
}

TEST(MarkerStream2DFile, RefusesDamagedFilesAndKeepsItsFrames) {
  Document document;
  C2DMarkerSetStream stream;
  // No damaged file below has a frame at 9, so finding it at the end proves that nothing was
  // replaced.
  stream.AddLoadedFrame(FrameAt(9, 0, 1));

  const auto expect_refused = [&](std::span<const uint8_t> bytes, const std::string& what) {
    // Loading and skipping read the markers in different ways, and both must notice the damage.
    for (const bool with_frames : {true, false}) {
      CMoCapArchive archive(bytes);
      archive.version = 3;
      archive.make_current = with_frames;
      EXPECT_THROW(stream.Serialize(archive), ArchiveError) << what;
    }
  };
  const Words whole = TwoFrames(true);
  // Stops one byte short of the whole, so every length from 0 to 79 bytes must be refused.
  for (size_t length = 0; length < whole.bytes().size(); ++length) {
    expect_refused(std::span(whole.bytes()).first(length), "cut at " + std::to_string(length));
  }
  const Words header = Words() << 77 << 4 << 832 << 600;
  // One complete, empty frame follows, which leaves the count as the only thing wrong.
  expect_refused((Words(header) << 0x7FFFFFFF << 0.5F << 3 << 0).bytes(), "too many frames");
  expect_refused((Words(header) << 1 << 0.5F << 3 << 0x7FFFFFFF << 0 << 0 << 0).bytes(),
                 "too many markers");
  expect_refused((Words(header) << 1 << 0.5F << 3 << -1).bytes(), "less than no markers");
  ASSERT_EQ(stream.GetCount(), 1);
  EXPECT_EQ(stream.GetFrameByNumber(0)->GetTimeStamp(), 9);
}

TEST(MarkerSet2D, HoldsNoMoreThanItHasRoomFor) {
  const auto frame = FrameAt(1, 3, 3);
  EXPECT_FALSE(frame->AddMarker(4, 1, 1));
  EXPECT_EQ(frame->GetCount(), 3);
  // Starts at the second marker, so -2 comes first.
  const auto part = frame->CloneRange(1);
  EXPECT_EQ(part->GetCount(), 2);
  EXPECT_EQ(part->GetMarkers()[0].GetId(), -2);
  EXPECT_EQ(part->camera_index, 3);
  EXPECT_EQ(part->GetTimeStamp(), 1);
}

}  // namespace
