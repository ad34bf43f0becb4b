/*
 * Feeds numbered samples to a file stream while its writer stores them, and compares the file with
 * what was captured. Overridden WriteRecord methods wait for an event to play a disk that hangs or
 * lags, and a small disk plays a full one. Where samples count up from 0, comparing ValuesIn with
 * CountingTo shows a lost, doubled or swapped record. StartWriter begins a recording, and
 * StopWriter completes it and tells whether everything was stored.
 */
#include <gtest/gtest.h>

#include <numeric>
#include <thread>

#include "camera-library/devices/testing/eventually.h"
#include "workstation/base/testing/small_disk_for_tests.h"
#include "workstation/base/testing/test_folder.h"
#include "workstation/data/takes/stream.h"

namespace {

struct Sample {
  float time = 0;
  int value = 0;
  float GetTimeStamp() const { return time; }
};

// Stores each sample's value and then as many filling bytes as told.
class SampleStream : public CFileStream<Sample> {
 public:
  explicit SampleStream(int filling = 0) : CFileStream("tempsample.bin"), filling_(filling) {}
  // The writer calls the overrides below from its own thread, so it has to end while filling_ and
  // this class's part of the object still exist. Derived classes with overrides or members that
  // the writer uses need the same call in their own destructors.
  ~SampleStream() override { AbortWriter(); }
  void SetSyncInterval(std::chrono::milliseconds interval) { sync_interval_ = interval; }

  std::atomic<int> head = 1;

 protected:
  void WriteHead(CArchive& archive) override { archive.Write<int32_t>(head); }
  void WriteRecord(const Sample& record, CArchive& archive) override {
    archive.Write<int32_t>(record.value);
    archive.WriteBytes(filling_.data(), filling_.size());
  }

 private:
  std::vector<char> filling_;
};

class StreamConcurrency : public testing::Test {
 protected:
  // folder_ is built before this body runs, so its path is there. No writer runs yet, which
  // matters because setenv must not meet another thread that reads the environment.
  StreamConcurrency() { setenv("XDG_CACHE_HOME", folder_.path().c_str(), 1); }
  ~StreamConcurrency() override { unsetenv("XDG_CACHE_HOME"); }

  // The filling has to be that of the stream, or reading gets out of step after the first value:
  // with 996, values lie at bytes 0, 1000, 2000. An empty recording gives an empty list.
  static std::vector<int> ValuesIn(const CRecordingFile& recording, int filling = 0) {
    std::vector<uint8_t> bytes;
    CArchive copy(&bytes);
    recording.CopyTo(copy);
    CArchive archive(bytes);
    std::vector<int> values;
    while (archive.BytesLeft() > 0) {
      values.push_back(archive.Read<int32_t>());
      archive.Skip(filling);
    }
    return values;
  }

  static std::vector<int> CountingTo(int count) {
    std::vector<int> values(count);
    std::iota(values.begin(), values.end(), 0);
    return values;
  }

  TestFolder folder_;
};

TEST_F(StreamConcurrency, EverythingCapturedIsInTheFileInOrder) {
  for (const int count : {0, 1, 99, 100, 101, 200, 2345}) {
    SampleStream stream;
    stream.SetSyncInterval(std::chrono::milliseconds(1));  // so that it comes at every moment
    stream.StartWriter();
    std::jthread capture([&] {
      for (int i = 0; i < count; ++i) {
        stream.AddCaptured(std::make_shared<Sample>(Sample{i * 0.005F, i}));
      }
    });
    while (stream.GetCapturedCount() < count) {
      const auto now = stream.GetAt(-1);  // as the reconstruction does meanwhile
      if (now != nullptr) {
        // Both sides come from the same product of an int and 0.005F, so exact comparison works.
        EXPECT_EQ(now->time, now->value * 0.005F);
      }
      std::this_thread::yield();
    }
    // The count may be reached before the last AddCaptured has returned; joining makes sure that
    // StopWriter comes after it.
    capture.join();
    EXPECT_TRUE(stream.StopWriter());
    EXPECT_EQ(stream.GetRecordsWritten(), count);
    EXPECT_EQ(ValuesIn(*stream.GetRecording()), CountingTo(count)) << count;
  }
}

// A disk that hangs altogether.
TEST_F(StreamConcurrency, CapturingNeverWaitsForTheDisk) {
  class HangingStream : public SampleStream {
   public:
    ~HangingStream() override { AbortWriter(); }
    CEvent disk_works;

   protected:
    void WriteRecord(const Sample& record, CArchive& archive) override {
      if (record.value == 0) disk_works.Wait();
      SampleStream::WriteRecord(record, archive);
    }
  };
  constexpr int kCount = 5000;
  HangingStream stream;
  stream.StartWriter();
  // Record 0 holds up the writer until Set, which comes later on this same thread. An AddCaptured
  // that waited for the disk would therefore never let the loop end.
  for (int i = 0; i < kCount; ++i) stream.AddCaptured(std::make_shared<Sample>(Sample{0, i}));
  EXPECT_EQ(stream.GetRecordsWritten(), 0);
  stream.disk_works.Set();
  EXPECT_TRUE(stream.StopWriter());
  EXPECT_EQ(ValuesIn(*stream.GetRecording()), CountingTo(kCount));
}

TEST_F(StreamConcurrency, ADiskThatIsTooSlowEndsTheRecordingBeforeMemoryDoes) {
  constexpr int kFilling = 996;
  class SlowStream : public SampleStream {
   public:
    SlowStream() : SampleStream(kFilling) { most_waiting_ = 500'000; }
    ~SlowStream() override { AbortWriter(); }
    CEvent disk_works;

   protected:
    void WriteRecord(const Sample& record, CArchive& archive) override {
      // Record 10 is the eleventh, so exactly ten are written when the writer stops here, and the
      // test can wait for that number.
      if (record.value == 10) disk_works.Wait();
      SampleStream::WriteRecord(record, archive);
    }
  };
  SlowStream stream;
  stream.SetSyncInterval(std::chrono::hours(1));
  stream.StartWriter();
  int count = 0;
  const auto capture = [&] { stream.AddCaptured(std::make_shared<Sample>(Sample{0, count++})); };
  while (count < 101) capture();
  while (stream.GetRecordsWritten() < 10) std::this_thread::yield();
  while (count < 601) capture();
  EXPECT_FALSE(stream.HasBrokenOff());
  while (count < 2000) capture();
  EXPECT_TRUE(stream.HasBrokenOff());

  stream.disk_works.Set();
  EXPECT_FALSE(stream.StopWriter());
  EXPECT_EQ(stream.GetWriterError(), "The disk is too slow.");
  // What was accepted before the break is still written once the disk works: records 0 to 699
  // without a gap, although 2000 were offered.
  EXPECT_EQ(ValuesIn(*stream.GetRecording(), kFilling), CountingTo(700));
}

TEST_F(StreamConcurrency, AFullDiskIsReportedAndWholeRecordsStay) {
  constexpr int kFilling = 9996;
  constexpr int kCount = 1000;
  SampleStream stream(kFilling);
  {
    // A record takes 9996 + 4 = 10 000 bytes, so 234 of them need 2 340 000. The 5 678 bytes left
    // can't hold another, and no part of it may show up in the recording.
    const SmallDisk disk(2'345'678);
    stream.StartWriter();
    for (int i = 0; i < kCount; ++i) stream.AddCaptured(std::make_shared<Sample>(Sample{0, i}));
    EXPECT_FALSE(stream.StopWriter());
  }
  EXPECT_NE(stream.GetWriterError(), "");
  EXPECT_EQ(stream.GetRecordsWritten(), 234);
  EXPECT_EQ(ValuesIn(*stream.GetRecording(), kFilling), CountingTo(234));
  EXPECT_TRUE(stream.StopWriter());  // reported once

  stream.StartWriter();
  EXPECT_EQ(stream.GetWriterError(), "");
  EXPECT_TRUE(stream.StopWriter());
}

TEST_F(StreamConcurrency, ARecordingStaysUntilItIsDiscarded) {
  SampleStream stream;
  stream.StartWriter();
  stream.AddCaptured(std::make_shared<Sample>(Sample{0, 7}));
  EXPECT_TRUE(stream.StopWriter());
  auto first = stream.GetRecording();

  stream.StartWriter();
  stream.AddCaptured(std::make_shared<Sample>(Sample{0, 8}));
  EXPECT_TRUE(stream.StopWriter());
  EXPECT_EQ(ValuesIn(*first), std::vector{7});
  EXPECT_EQ(ValuesIn(*stream.GetRecording()), std::vector{8});

  const std::string path = first->GetPath();
  // Letting go of a recording leaves its file on the disk. Discard deletes the second one's, so
  // the list has just the first path.
  first.reset();
  EXPECT_TRUE(std::filesystem::exists(path));
  stream.GetRecording()->Discard();
  EXPECT_EQ(CRecordingFile::List("tempsample.bin"), std::vector{path});
}

// Performers leave the room, and no block gets complete any more.
TEST_F(StreamConcurrency, AllThatWasCapturedGoesToTheDiskWhileTheTakeGoesOn) {
  SampleStream stream;
  stream.StartWriter();
  int count = 0;
  for (const int goal : {3, 100, 130}) {
    stream.head = goal;
    const std::string title = "Take " + std::to_string(goal);
    stream.SetRecordedTake(title, 7);
    while (count < goal) stream.AddCaptured(std::make_shared<Sample>(Sample{0, count++}));
    // Nothing more is captured until this holds, so the last records, such as the 30 beyond the
    // hundred at 130, must reach the disk without StopWriter.
    ASSERT_TRUE(Eventually([&] { return stream.GetRecordsWritten() == count; }));
    EXPECT_EQ(stream.GetAt(-1)->value, count - 1) << "readers keep the current record";

    // What a kill would leave behind now.
    WriteContent(folder_ / "left.bin", ContentOf(stream.GetRecording()->GetPath()));
    const auto left = CRecordingFile::Adopt(folder_ / "left.bin");
    EXPECT_EQ(ValuesIn(*left), CountingTo(count));
    EXPECT_EQ(CArchive(left->GetHead()).Read<int32_t>(), goal);
    EXPECT_EQ(left->GetTitle(), title);
  }
  EXPECT_TRUE(stream.StopWriter());
  EXPECT_EQ(ValuesIn(*stream.GetRecording()), CountingTo(count));
}

TEST_F(StreamConcurrency, CanBeDestroyedWhileItRecords) {
  const auto stream = std::make_unique<SampleStream>();
  stream->StartWriter();
  // Nothing is expected explicitly: the test fails when the destructor hangs or crashes with
  // records still unwritten.
  for (int i = 0; i < 1050; ++i) stream->AddCaptured(std::make_shared<Sample>());
}

}  // namespace
