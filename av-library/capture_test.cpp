// Finding, opening and recording devices.
#include <signal.h>
#include <sys/resource.h>

#include <random>
#include <set>

#include "av-library/testing/video_fixture.h"
// After the others, because of X's macros.
#include "av-library/testing/test_display.h"

namespace {

using ::testing::Contains;
using ::testing::ElementsAre;
using ::testing::HasSubstr;
using ::testing::IsEmpty;
using ::testing::IsSupersetOf;
using ::testing::Not;

// The digits are a number, here 8. In the file it stands as four bytes, lowest first, in front of
// the block's data.
constexpr char kBlockName[] = "DISP/0000000008";

void ExpectColour(const std::vector<int>& colour, const std::vector<int>& wanted, int within) {
  for (int i = 0; i < 3; ++i) EXPECT_NEAR(colour[i], wanted[i], within);
}

class Capture : public VideoFixture {
 protected:
  // Counts the frames that reach the window, not those in the file, so tests that need data on
  // disk wait for that as well. A failed ASSERT leaves this helper but not the test that called
  // it.
  void RecordFrames(int count) {
    ASSERT_TRUE(device.Record()) << Log();
    ASSERT_TRUE(window.WaitForMoreFrames(count));
  }
  // A recording must be running, since at(0) throws when there is no capture file. The limit is in
  // bytes, so the number of frames behind it depends on the picture.
  bool WaitForSomeFramesOnDisk() {
    const std::string file = CaptureFiles().at(0);
    return window.WaitUntil([&](const Notes&) { return std::filesystem::file_size(file) > 40000; });
  }
  // Makes the file the device's source and leaves it so: a test that wants to film afterwards has
  // to open the camera again.
  std::string BlockOf(const std::string& file, const char* name = kBlockName) {
    EXPECT_TRUE(device.SetSource(file.c_str())) << Log();
    void* data = nullptr;
    int size = 0;
    if (!device.File_GetCustomHeaderData(name, &data, &size)) return "none";
    // Built with the size because a block may contain zero bytes, and before the release because
    // the data is gone after it.
    const std::string block(static_cast<char*>(data), size);
    device.File_ReleaseCustomHeaderData(data);
    return block;
  }

  const std::string output = Path("take.avi");
};

TEST_F(Capture, ListsDevicesAndTheirFormats) {
  EXPECT_THAT(NamesFrom(AVHelper::EnumerateCaptureDevices),
              IsSupersetOf({"HD Webcam", "Lumora Camera"}));
  EXPECT_THAT(NamesFrom(AVHelper::EnumerateAudioCaptureDevices), Contains("Microphone"));
  // The library's own codec is accepted by SetCompressor but isn't part of this list.
  EXPECT_THAT(NamesFrom(AVHelper::EnumerateCompressors),
              AllOf(Contains("libav MPEG-4 part 2 encoder"), Not(Contains(HasSubstr("Corvane")))));

  // Index 1 is valid once the webcam is open, but without a source there are no formats to choose
  // from.
  EXPECT_FALSE(device.SetFormat(1));
  ASSERT_TRUE(device.SetSource("HD Webcam"));
  AVRect size;
  device.GetSourceRect(size);
  EXPECT_EQ(size, (AVRect{0, 0, 1280, 720}));
  EXPECT_THAT(NamesFrom([&](char** names) { return device.EnumerateSourceFormats(names); }),
              ElementsAre("1280x720,MEDIATYPE_Video,MEDIASUBTYPE_MJPG",
                          "1920x1080,MEDIATYPE_Video,MEDIASUBTYPE_YUY2",
                          "640x480,MEDIATYPE_Video,MEDIASUBTYPE_YUY2"));
  ASSERT_TRUE(device.Play(0, 0, 0)) << Log();
  ASSERT_TRUE(window.WaitForMoreFrames(2));
  // Times count 100 ns, so at 30 frames per second two frames lie 1e7 / 30 = 333333 units apart.
  // The 2 allows for rounding.
  EXPECT_NEAR(window.Read().times[1] - window.Read().times[0], 1e7 / 30, 2);
  // One past the last of the three formats. The refusal must leave the device in order, as the
  // next call changes the format while it plays.
  EXPECT_FALSE(device.SetFormat(3));
  EXPECT_TRUE(device.SetFormat(2));
  EXPECT_STREQ(device.GetFormat(), "640x480,MEDIATYPE_Video,MEDIASUBTYPE_YUY2");
  // Frames of the old size may still be on their way, so the first new frame can't be relied on to
  // be 640 wide.
  EXPECT_TRUE(window.WaitUntil([](const Notes& notes) { return notes.width == 640; }));
  int32_t value = 0;
  // The same number is accepted by the other camera further down. The webcam offers no such
  // properties.
  EXPECT_FALSE(device.SetKSProperty(44, &value, 4));
}

TEST_F(Capture, TellsWhatASourceTextIs) {
  // Device names are matched with their case, the scheme of a URL without. A number followed by an
  // extension makes a file name and no camera number, and a microphone is no source of pictures.
  const std::pair<const char*, const char*> kCases[] = {
      {"hd webcam", "Unable to detect source type from source string : hd webcam"},
      {"RTSP://camera.example/a", "Build from URL RTSP://camera.example/a failed."},
      {"Lumora Camera 1.avi", "Unable to add source filter.  File or object not found."},
      {"Microphone", "Failed to create capture device"}};
  for (const auto& [source, line] : kCases) {
    EXPECT_FALSE(device.SetSource(source));
    EXPECT_THAT(Log(), HasSubstr(line));
    // An empty text succeeds and keeps the former one, even though that source could not be
    // opened.
    EXPECT_TRUE(device.SetSource(""));
    EXPECT_STREQ(device.GetSource(), source);
  }
  AVDevice idle;
  // The chain goes on only while the results are false, so all four calls are made and each must
  // fail. The && below works the same way for calls that must succeed.
  EXPECT_FALSE(idle.SetSource("HD Webcam") || idle.Play(0, 0, 0) || idle.Record() || idle.Stop());
  EXPECT_TRUE(idle.Pause() && idle.Rewind());
  // What is reported without a file, rather than 0.
  EXPECT_EQ(idle.GetFrameCount(), 100000);
  // 260 characters need 261 bytes with the terminator, one more than kAVTextSize.
  EXPECT_FALSE(idle.SetOutputFilename(std::string(260, 'x').c_str()));
}

TEST_F(Capture, AnOwnCameraKeepsItsNumberAndFollowsItsProperties) {
  ASSERT_TRUE(device.SetSource("Lumora Camera 3"));
  EXPECT_STREQ(device.GetFormat(), "320x240,MEDIATYPE_Video,MEDIASUBTYPE_YUY2");
  // Opens the camera anew, which must not lose the 3 from its name. Property 32 reads it back.
  ASSERT_TRUE(device.SetFormat(1));
  int32_t value = 0;
  int size = 0;
  ASSERT_TRUE(device.GetKSProperty(32, &value, 4, &size));
  EXPECT_EQ(value, 3);
  EXPECT_EQ(size, 4);

  ASSERT_TRUE(device.Play(0, 0, 0));
  // Property 44 sets the rate while the camera plays: at 50 frames per second the distance becomes
  // 1e7 / 50 = 2e5 units. The last two times are compared, since earlier ones still have the old
  // distance.
  value = 50;
  ASSERT_TRUE(device.SetKSProperty(44, &value, 4));
  EXPECT_TRUE(window.WaitUntil([](const Notes& notes) {
    return notes.times.size() > 1 && std::abs(notes.times.back() - notes.times.end()[-2] - 2e5) < 2;
  })) << Log();
}

TEST_F(Capture, ARecordingKeepsTimeWhenTheCameraLosesFrames) {
  machine.Cause("HD Webcam.lossy", "30");
  OpenCamera(device, "HD Webcam", output);
  // The result is ignored because there is no sound yet and the call gives false. The wish is kept
  // and takes effect when the microphone is added.
  device.EnableAudioSampleGrabber(true);
  ASSERT_TRUE(device.Play(0, 0, 0));
  // Neither the unknown name nor the second attempt to add the same microphone may disturb the
  // playing device.
  EXPECT_FALSE(device.SetAudioSource("No such microphone"));
  ASSERT_TRUE(device.SetAudioSource("Microphone")) << Log();
  EXPECT_FALSE(device.SetAudioSource("Microphone"));
  EXPECT_TRUE(device.IsPlaying());

  // The true length of the film lies between two measurements: `least` covers the sleep alone,
  // `most` also the start and the stop. Three seconds at 30 frames per second must give at least
  // 89 frames.
  double least = 0;
  const double most = SecondsOf([&] {
    ASSERT_TRUE(device.Record()) << Log();
    least = SecondsOf([] { std::this_thread::sleep_for(std::chrono::seconds(3)); });
    ASSERT_TRUE(device.Stop()) << Log();
  });
  const DecodedVideo video(output);
  const int frames = video.numbers.size();
  EXPECT_GE(frames, least * 30 - 1);
  EXPECT_LE(frames, most * 30 + 1);
  // Pictures that the camera lost are made up for by repeating others. The camera's numbers
  // therefore advance about as far as the frames of the file, while clearly fewer of them are
  // distinct: below 77 in a film of 90 frames.
  EXPECT_NEAR(video.numbers.back() - video.numbers.front(), frames, 6);
  EXPECT_LT(std::set(video.numbers.begin(), video.numbers.end()).size(), frames * 0.85);
  EXPECT_EQ(ProbeOf(output, "v", "pix_fmt,r_frame_rate"), "yuvj422p,30/1\n");
  ExpectColour(video.Colour(10, 6), {200, 100, 50}, 3);

  const std::string sound = OutputOf("ffmpeg -v error -i " + output + " -f s8 -");
  // One byte per sample and one channel at 44100 Hz, so the size over 44100 is the length in
  // seconds.
  EXPECT_NEAR(sound.size() / 44100.0, frames / 30.0, 0.1);
  int periods = 0;
  // Counts the rises through zero in 44100 samples, which is one second, beginning half a second
  // into the film. A tone of 1000 Hz gives 1000; sound that was lost or doubled would change the
  // number.
  for (int i = 22050; i < 66150; ++i)
    periods += int8_t(sound.at(i)) < 0 && int8_t(sound[i + 1]) >= 0;
  EXPECT_NEAR(periods, 1000, 2);
  // Channels, bits, rate and block size, where one channel of 16 bits makes blocks of 2 bytes.
  EXPECT_THAT(window.Read().sound_format, ElementsAre(1, 16, 44100, 2));
  EXPECT_THAT(Log(), HasSubstr("Captured Frames : "));
}

// As that of marker cameras, which may also wait for a signal.
TEST_F(Capture, ARecordingKeepsStepWithAnotherClock) {
  constexpr int kRate = 30;
  constexpr double kFaster = 1.5, kLength = 3;  // seconds by that clock
  OpenCamera(device, "HD Webcam", output);
  RecordFrames(1);
  // Any time below 0 holds the film back. The 30 pictures that pass meanwhile must be missing from
  // it, which the number of the middle frame shows later.
  device.SetRecordingTime(-100);
  const int waited = kRate;
  ASSERT_TRUE(window.WaitForMoreFrames(waited));
  const auto begin = std::chrono::steady_clock::now();
  for (double time = 0; time < kLength;) {
    const std::chrono::duration<double> passed = std::chrono::steady_clock::now() - begin;
    // The other clock runs 1.5 times as fast as this computer's, so its three seconds are over
    // after two.
    time = kFaster * passed.count();
    device.SetRecordingTime(time);
    std::this_thread::sleep_for(std::chrono::milliseconds(20));
  }
  ASSERT_TRUE(device.Stop());
  const std::vector<int> numbers = DecodedVideo(output).numbers;
  // The file follows the other clock: 3 * 30 = 90 frames, although the camera delivers only about
  // 60 in that time.
  EXPECT_NEAR(numbers.size(), kLength * kRate, 3);
  const int middle = numbers.size() / 2;
  EXPECT_GT(numbers[middle], waited);
  // In the second half, 45 frames of the file span about 45 / 1.5 = 30 pictures of the camera, so
  // pictures are repeated evenly instead of being added at the end.
  EXPECT_NEAR(numbers.back() - numbers[middle], (numbers.size() - middle) / kFaster, 7);
}

TEST_F(Capture, TwoDevicesRecordTheirOwnPicturesAndThePreviewMissesNothing) {
  NotingWindow other_window;
  // The buffer begins with the bottom row, so clearing its first quarter blackens the lowest
  // quarter of the picture. That must show in this device's file and not in the other's.
  other_window.draw = [](uint8_t* frame, long size) { std::fill_n(frame, size / 4, 0); };
  AVDevice other;
  other_window.Attach(other);
  machine.Cause("HD Webcam.patient");  // the machine may be busy
  OpenCamera(other, "Lumora Camera", Path("other.avi"));
  OpenCamera(device, "HD Webcam", output);
  ASSERT_TRUE(device.Play(0, 0, 0) && window.WaitForMoreFrames(3));
  ASSERT_TRUE(other.Record());
  RecordFrames(15);
  // Recording is another state than playing, even though Play came first.
  EXPECT_FALSE(device.IsPlaying());
  device.Redraw();
  ASSERT_TRUE(window.WaitForMoreFrames(3));
  EXPECT_EQ(CaptureFiles().size(), 2);
  EXPECT_TRUE(device.Stop());
  // The assignment drops the last reference to the old engine without a call of Stop. The file
  // must still be completed and moved to its name.
  other = AVDevice();  // the last owner finishes the recording

  const std::vector<int> shown = window.TakeFrames();
  // The numbers run from 0 without a gap or a repetition, also across the start of the recording
  // and the Redraw.
  EXPECT_EQ(shown, Numbers(0, shown.back()));
  const DecodedVideo video(output), other_video(Path("other.avi"));
  ExpectColour(video.Colour(50, 6), {40, 60, 200}, 10);
  ExpectColour(other_video.Colour(50, 5), {40, 180, 60}, 10);
  ExpectColour(other_video.Colour(50, 7), {0, 0, 0}, 10);
  EXPECT_THAT(CaptureFiles(), IsEmpty());
}

TEST_F(Capture, TheHeaderCarriesItsBlocksFromTheFirstFrameOn) {
  // Random bytes rather than text, so a copy that ended at a zero byte would be noticed. The fixed
  // seed gives the same block in each run.
  std::string block(8480, 0);
  std::ranges::generate(block, std::mt19937(3));
  EXPECT_TRUE(device.File_AddCustomHeaderData(kBlockName, "older", 5));
  // The same name again replaces the older block, so this is the one expected in the file.
  EXPECT_TRUE(device.File_AddCustomHeaderData(kBlockName, block.data(), block.size()));
  EXPECT_TRUE(device.File_AddCustomHeaderData("INFO/INAM", "Take", 4));
  OpenCamera(device, "Lumora Camera", output);
  RecordFrames(10);
  // What a program that is killed now would leave.
  ASSERT_TRUE(WaitForSomeFramesOnDisk());
  // Copied while the recording runs, so the copy lacks whatever Stop adds at the end.
  std::filesystem::copy_file(CaptureFiles().at(0), Path("killed.avi"));
  ASSERT_TRUE(device.Stop());

  // The expected chunk is the number 8 in four bytes, lowest first, and then the block unchanged.
  EXPECT_TRUE(OutputOf("python3 " RIFF_CHUNKS " " + output + " DISP") ==
              std::string("\x08\0\0\0", 4) + block);
  EXPECT_EQ(OutputOf("exiftool -s3 -Software -Source " + output), "Halvard\nCorvane MJPEG Codec\n");
  EXPECT_TRUE(BlockOf(output) == block);
  EXPECT_EQ(BlockOf(output, "INFO/INAM"), "Take");
  EXPECT_EQ(BlockOf(output, "DISP/0000000009"), "none");
  EXPECT_TRUE(BlockOf(Path("killed.avi")) == block);
  // The last BlockOf has left killed.avi as the source, so this seeks in the unfinished file.
  EXPECT_TRUE(device.SetCurrentFrame(2)) << Log();
  EXPECT_GE(DecodedVideo(Path("killed.avi")).numbers.size(), 3);

  device.File_ClearCustomHeaderData();
  // Source and output are the same file, and frames 0 and 1 are written. Blocks of the source
  // aren't carried over, and without a compressor its name is missing too.
  ASSERT_EQ(device.Convert(output.c_str(), output.c_str(), "", 0, 2, nullptr, nullptr), 2);
  EXPECT_EQ(BlockOf(output), "none");
  EXPECT_EQ(BlockOf(output, "INFO/ISRC"), "none");
}

TEST_F(Capture, RefusesBlocksThatNoHeaderCouldHold) {
  // In turn: no name at all, one digit instead of ten, a number beyond 4294967295, which is the
  // most that four bytes hold, a letter among the digits, and two letters instead of four.
  for (const char* name : {"", "DISP/8", "DISP/9999999999", "DISP/00000000x8", "INFO/AB"}) {
    EXPECT_FALSE(device.File_AddCustomHeaderData(name, "x", 1)) << name;
  }
  for (int i = 0; i < 11; ++i) {
    const std::string name = "DISP/00000000" + std::to_string(10 + i);
    // The names run from DISP/0000000010 to DISP/0000000020. Ten fit and the eleventh is refused.
    EXPECT_EQ(device.File_AddCustomHeaderData(name.c_str(), "x", 1), i < 10);
  }
  // With the list full, a name that is already in it can still get new data.
  EXPECT_TRUE(device.File_AddCustomHeaderData("DISP/0000000010", "y", 1));
}

TEST_F(Capture, TheCompressorKeepsItsPropertiesAndWritesStillsUntilTold) {
  device.SetCompressor(kOwnCodec);
  device.SetOutputFilename(output.c_str());
  ASSERT_TRUE(device.SetSource("Lumora Camera"));
  int32_t quality = 50;
  const bool on = true;
  // The quality is an int32, so two bytes are refused and four are taken.
  EXPECT_FALSE(device.SetKSProperty("Compressor", 31, &quality, 2));
  EXPECT_TRUE(device.SetKSProperty("Compressor", 31, &quality, 4));
  EXPECT_TRUE(device.SetKSProperty("Compressor", 32, &on, 1));
  for (int recording = 0; recording < 2; ++recording) {
    RecordFrames(3);
    ASSERT_TRUE(device.Stop()) << Log();
    // Both calls change the device between or after the recordings: the first takes away the
    // microphone, the second opens the camera anew. The quality of 50 must survive both.
    ASSERT_TRUE(recording == 0 ? device.SetAudioSource("") : device.SetFormat(1));
  }
  // Cleared first, so that the 50 can only come from the device.
  quality = 0;
  EXPECT_TRUE(device.GetKSProperty("Compressor", 31, &quality, 4, nullptr));
  EXPECT_EQ(quality, 50);
  device.Uninitialize();
  EXPECT_THAT(ContentsOf(Path("state/mediaweave/MJPEGEncoderLog.txt")), HasSubstr("\t\t50\n"));
  // Stills were never turned on here, as they are on from the start. The second recording replaced
  // both the output and still 0, so the two show the same first picture.
  EXPECT_EQ(DecodedVideo(Path("state/mediaweave/MJPEGStill-0.jpg")).numbers.at(0),
            DecodedVideo(output).numbers.at(0));
}

TEST_F(Capture, ABusyCameraIsReportedAndCanBeTriedAgain) {
  machine.Cause("HD Webcam.busy");
  EXPECT_FALSE(device.SetSource("HD Webcam"));
  EXPECT_EQ(boxes, "Unable to bind capture device \"HD Webcam\".  Is it already in use?\n");
  machine.Mend("HD Webcam.busy");
  OpenCamera(device, "HD Webcam", output);
  // The camera is open already but becomes busy before it starts. Play and Record must then fail
  // without leaving a capture file, and the same device must start once the camera is free.
  machine.Cause("HD Webcam.busy");
  EXPECT_FALSE(device.Play(0, 0, 0));
  EXPECT_FALSE(device.Record());
  EXPECT_THAT(Log(), HasSubstr("Could not enable capture device."));
  EXPECT_THAT(CaptureFiles(), IsEmpty());
  machine.Mend("HD Webcam.busy");
  EXPECT_TRUE(device.Play(0, 0, 0) && window.WaitForMoreFrames(2)) << Log();
}

TEST_F(Capture, AnUnpluggedCameraLeavesAFinishedFile) {
  OpenCamera(device, "HD Webcam", output);
  ASSERT_TRUE(device.SetAudioSource("Microphone"));
  RecordFrames(3);
  // Makes sure that there is something to finish before the camera disappears.
  ASSERT_TRUE(WaitForSomeFramesOnDisk());
  machine.Cause("HD Webcam.unplugged");
  ASSERT_TRUE(window.WaitForLog("unplugged"));
  // The lost camera alone doesn't make Stop fail, since the file could be completed.
  EXPECT_TRUE(device.Stop()) << Log();
  EXPECT_GE(std::stoi(ProbeOf(output, "v", "nb_frames")), 1);
  EXPECT_FALSE(device.Play(0, 0, 0));
  machine.Mend("HD Webcam.unplugged");
  EXPECT_TRUE(device.Play(0, 0, 0) && window.WaitForMoreFrames(2)) << Log();
}

TEST_F(Capture, ACameraThatIsBackGoesOnInTheSameFile) {
  constexpr int kRate = 30, kFilmed = 20;
  OpenCamera(device, "HD Webcam", output);
  ASSERT_TRUE(device.SetAudioSource("Microphone")) << Log();
  // The camera counts from 0 again when it is back. Filming starts only after 30 frames, so the
  // numbers before the loss stay above those of the 20 or so frames after it.
  ASSERT_TRUE(device.Play(0, 0, 0) && window.WaitForMoreFrames(kRate));
  // The measurements are nested: `away` lies within `least`, and `least` within `most`, which adds
  // the start and the stop.
  double least = 0, away = 0;
  const double most = SecondsOf([&] {
    ASSERT_TRUE(device.Record()) << Log();
    least = SecondsOf([&] {
      ASSERT_TRUE(window.WaitForMoreFrames(kFilmed));
      machine.Cause("HD Webcam.unplugged");
      ASSERT_TRUE(window.WaitUntil([&](const Notes&) { return device.HasFailed(); }));
      away = SecondsOf([&] {
        // Record fails while the camera is gone but must not end the file, since the call after
        // the repair goes on in it.
        EXPECT_FALSE(device.Record());
        std::this_thread::sleep_for(std::chrono::seconds(1));
        EXPECT_FALSE(device.Record());
        machine.Mend("HD Webcam.unplugged");
        ASSERT_TRUE(device.Record()) << Log();
      });
      EXPECT_FALSE(device.HasFailed());
      ASSERT_TRUE(window.WaitForMoreFrames(kFilmed));
    });
    ASSERT_TRUE(device.Stop()) << Log();
  });
  const std::vector<int> numbers = DecodedVideo(output).numbers;
  EXPECT_GE(numbers.size(), (least - 0.4) * kRate);
  EXPECT_LE(numbers.size(), (most + 0.4) * kRate);
  // The last picture before the loss has the highest number and is repeated while the camera is
  // away. One second away means some 30 repetitions, of which at least 24 are asked for.
  EXPECT_GE(std::ranges::count(numbers, std::ranges::max(numbers)), 0.8 * away * kRate);
  EXPECT_LT(numbers.back(), std::ranges::max(numbers)) << "it counts anew";
}

TEST_F(Capture, ACameraThatIsBackKeepsNobodyWaitingForItsFirstPicture) {
  OpenCamera(device, "HD Webcam", output);
  RecordFrames(3);
  machine.Cause("HD Webcam.unplugged");
  ASSERT_TRUE(window.WaitUntil([&](const Notes&) { return device.HasFailed(); }));
  // Silenced before it is plugged in again, so that no picture can slip through between the two
  // steps.
  machine.Cause("HD Webcam.silent");
  machine.Mend("HD Webcam.unplugged");
  // It would wait for three seconds.
  EXPECT_LT(SecondsOf([&] { EXPECT_TRUE(device.Record()) << Log(); }), 2.5);
  machine.Mend("HD Webcam.silent");
  ASSERT_TRUE(window.WaitForMoreFrames(5));
  EXPECT_TRUE(device.Stop()) << Log();
  EXPECT_GE(DecodedVideo(output).numbers.back(), 1);
}

// A slow machine takes more than a second for the pictures on their way that are older than the
// film. One that is further behind has no room for new ones, and the camera drops what it films.
TEST_F(Capture, WhatACameraHasFilmedUntilItWasUnpluggedIsKept) {
  constexpr size_t kPrompt = 30, kLate = 5;
  window.draw = [shown = size_t{0}](uint8_t*, long) mutable {
    // From the 31st frame on each takes 150 ms, while the camera films one about every 33 ms. The
    // pictures pile up, and the recording starts with older ones still waiting.
    if (++shown > kPrompt) std::this_thread::sleep_for(std::chrono::milliseconds(150));
  };
  OpenCamera(device, "HD Webcam", output);
  ASSERT_TRUE(device.Play(0, 0, 0)) << Log();
  ASSERT_TRUE(window.WaitUntil([](const Notes& n) { return n.frames.size() >= kPrompt + kLate; }));
  ASSERT_TRUE(device.Record()) << Log();
  std::this_thread::sleep_for(std::chrono::milliseconds(500));
  machine.Cause("HD Webcam.unplugged");
  ASSERT_TRUE(window.WaitForLog("unplugged"));
  EXPECT_TRUE(device.Stop()) << Log();
  EXPECT_GE(std::stoi(ProbeOf(output, "v", "nb_frames")), 1);
}

TEST_F(Capture, ABrokenMicrophoneIsRefusedAndCostsNoPicture) {
  OpenCamera(device, "Lumora Camera", output);
  machine.Cause("Microphone.broken");
  EXPECT_FALSE(device.SetAudioSource("Microphone"));
  machine.Mend("Microphone.broken");
  // The failed attempt must leave nothing behind that would stop the same microphone from being
  // added now.
  ASSERT_TRUE(device.SetAudioSource("Microphone")) << Log();
  RecordFrames(3);
  machine.Cause("Microphone.broken");
  ASSERT_TRUE(window.WaitForLog("The microphone is broken."));
  // Read after the sound has failed, so a higher number at the end of the file proves that
  // pictures were still recorded.
  const int shown = window.Read().frames.back();
  ASSERT_TRUE(window.WaitForMoreFrames(5));
  ASSERT_TRUE(device.Stop()) << Log();
  EXPECT_GT(DecodedVideo(output).numbers.back(), shown);
}

// A day with one camera and one microphone, which is pulled and plugged between takes and in them.
TEST_F(Capture, EveryTakeHasItsPictureAndSoundWhereverThereWasAMicrophone) {
  const auto pull = [&] { machine.Cause("Microphone.unplugged"); };
  const auto plug = [&] { machine.Mend("Microphone.unplugged"); };
  const auto film = [&](double seconds) {
    std::this_thread::sleep_for(std::chrono::duration<double>(seconds));
  };
  // Counts from the moment of the call, so sound heard earlier doesn't pass for a microphone that
  // is back.
  const auto listen = [&] {
    const size_t heard = window.Read().sound.size();
    ASSERT_TRUE(window.WaitUntil([&](const Notes& n) { return n.sound.size() > heard + 4410; }));
  };
  OpenCamera(device, "HD Webcam", output);
  device.EnableAudioSampleGrabber(true);
  ASSERT_TRUE(device.SetAudioSource("Microphone")) << Log();
  ASSERT_TRUE(device.Play(0, 0, 0));
  listen();
  // The order matters, because the microphone stays as the take before has left it: pulled in the
  // second, it is away in the third until the fourth plugs it in.
  const struct {
    const char* what;
    std::function<void()> before, during;
    bool is_heard_first, is_heard_last;
  } kTakes[] = {
      {"there", [] {}, [] {}, true, true},
      {"pulled during the take", [] {}, pull, true, false},
      {"still away", [] {}, [] {}, false, false},
      {"plugged during the take", [] {}, [&] { plug(), listen(); }, false, true},
      {"pulled before the take", [&] { pull(), film(0.3); }, [] {}, false, false},
      {"plugged before the take", [&] { plug(), listen(); }, [] {}, true, true},
  };
  for (const auto& take : kTakes) {
    SCOPED_TRACE(take.what);
    take.before();
    ASSERT_TRUE(device.Record()) << Log();
    film(0.5);
    take.during();
    film(0.5);
    // Starts the camera again at once, so that pictures and sound run between the takes as well.
    ASSERT_TRUE(device.Stop() && device.Play(0, 0, 0)) << Log();
    const int frames = std::stoi(ProbeOf(output, "v", "nb_read_frames"));
    // Two halves of a second give about 30 frames. The 5 are room for a slow start.
    EXPECT_GE(frames, 25);
    const std::string sound = OutputOf("ffmpeg -v error -i " + output + " -f s8 -");
    // The sound must be as long as the picture in every take, so silence has to fill the time
    // without a microphone.
    EXPECT_NEAR(sound.size() / 44100.0, frames / 30.0, 0.1);
    const auto is_heard = [&](size_t from) {
      // Looks at 4410 samples, a tenth of a second. Fewer than half need to differ from 0, as a
      // tone passes through 0 too.
      return std::ranges::count_if(sound.substr(from, 4410), [](char c) { return c != 0; }) > 2000;
    };
    // The probes start 8820 samples, 0.2 seconds, after the beginning and before the end, which
    // keeps them clear of the edges.
    EXPECT_EQ(is_heard(8820), take.is_heard_first);
    EXPECT_EQ(is_heard(sound.size() - 8820), take.is_heard_last);
  }
}

TEST_F(Capture, AMicrophoneThatIsAwaitedJoinsWhenItIsThere) {
  machine.Cause("Microphone.unplugged");
  OpenCamera(device, "HD Webcam", output);
  device.EnableAudioSampleGrabber(true);
  EXPECT_FALSE(device.SetAudioSource("Microphone"));
  // The refusal above may have shown a message. Clearing it lets the check at the end prove that
  // waiting shows none.
  boxes.clear();
  EXPECT_TRUE(device.AwaitAudioSource("Microphone"));
  RecordFrames(10);
  machine.Mend("Microphone.unplugged");
  EXPECT_TRUE(window.WaitUntil([](const Notes& notes) { return notes.sound.size() > 8820; }));
  ASSERT_TRUE(device.Stop()) << Log();
  EXPECT_EQ(boxes, "");
  const std::string sound = OutputOf("ffmpeg -v error -i " + output + " -f s8 -");
  // A tenth of a second into the film the microphone was still away, so there is silence. The
  // count below shows that its sound followed later in the same file.
  EXPECT_EQ(sound[4410], 0);
  EXPECT_GT(std::ranges::count_if(sound, [](char c) { return c != 0; }), 4410);
}

TEST_F(Capture, RecordingAgainGoesOnInTheSameFile) {
  OpenCamera(device, "Lumora Camera", output);
  RecordFrames(3);
  ASSERT_TRUE(WaitForSomeFramesOnDisk());
  const int shown = window.Read().frames.back();
  // Recording again, here and after the pause, continues take.avi. Only the new output name makes
  // the fourth call begin another file.
  RecordFrames(3);
  ASSERT_TRUE(device.Pause());
  RecordFrames(3);
  device.SetOutputFilename(Path("next.avi").c_str());
  RecordFrames(3);
  ASSERT_TRUE(device.Stop());
  const std::vector<int> numbers = DecodedVideo(output).numbers;
  // The first number comes from before the repeated calls and the last from after them, so the
  // file was continued and not begun anew.
  EXPECT_LT(numbers.at(0), shown);
  EXPECT_GT(numbers.back(), shown);
  EXPECT_THAT(DecodedVideo(Path("next.avi")).numbers, Not(IsEmpty()));
}

TEST_F(Capture, AFullDiskEndsTheRecordingButNotThePreview) {
  std::ofstream(output) << "older";
  OpenCamera(device, "HD Webcam", output);
  rlimit before;
  getrlimit(RLIMIT_FSIZE, &before);
  // A limit of 40000 bytes per file stands in for the full disk. The hard limit stays as it was,
  // because a lowered one could not be raised again without privileges.
  const rlimit small{40000, before.rlim_max};
  // By default the signal ends the process. Ignored, it lets the write fail with an error that the
  // library can report.
  signal(SIGXFSZ, SIG_IGN);
  setrlimit(RLIMIT_FSIZE, &small);
  // Kept in a variable, because an ASSERT here would leave the test with the small limit still in
  // force for those that follow.
  const bool failed = device.Record() && window.WaitForLog("File recording error.");
  setrlimit(RLIMIT_FSIZE, &before);
  ASSERT_TRUE(failed);
  EXPECT_TRUE(window.WaitForMoreFrames(5));
  EXPECT_FALSE(device.Stop());
  // The older file is replaced only by a finished recording. What was written stays under the name
  // that the log gives.
  EXPECT_EQ(ContentsOf(output), "older");
  EXPECT_THAT(Log(), HasSubstr(CaptureFiles().at(0)));

  RecordFrames(3);
  EXPECT_TRUE(device.Stop());
  EXPECT_THAT(DecodedVideo(output).numbers, Not(IsEmpty()));
}

TEST_F(Capture, AResizedWindowCostsTheRecordingNoFrame) {
  TestDisplay display;
  window.handle = display.Show(900, 500, 0);
  OpenCamera(device, "HD Webcam", output);
  EXPECT_TRUE(device.Record() && window.WaitForMoreFrames(3));
  // Throws away the frames so far, so that `shown` holds those from the time of the resizing.
  window.TakeFrames();
  for (int i = 0; i < 150; ++i) {
    // 7 widths from 300 to 600 and 5 heights from 200 to 360 give 35 different sizes. The pauses
    // of 0 to 19 ms let the changes fall at different moments between two frames.
    window.client = {0, 0, 300 + 50 * (i % 7), 200 + 40 * (i % 5)};
    device.ResizeWindow();
    std::this_thread::sleep_for(std::chrono::milliseconds(i % 20));
  }
  std::vector<int> shown = window.TakeFrames();
  EXPECT_TRUE(window.WaitForMoreFrames(3) && device.Uninitialize());
  EXPECT_THAT(Log(), Not(HasSubstr("Error")));
  const std::vector<int> recorded = DecodedVideo(output).numbers;
  ASSERT_THAT(recorded, Not(IsEmpty()));
  // On a slow machine the resizing has begun before the recording has.
  std::erase_if(shown, [&](int number) { return number < recorded.front(); });
  // An empty list would be contained in any recording, so enough frames must remain for the
  // comparison to mean something.
  EXPECT_GT(shown.size(), 10U);
  EXPECT_THAT(recorded, IsSupersetOf(shown));
}

TEST_F(Capture, AStoppedCamerasPictureStaysWholeInAResizedWindow) {
  constexpr uint32_t kOwnerColour = 0x0000FF;
  TestDisplay display;
  window.client = {0, 0, 640, 480};
  window.handle = display.Show(900, 500, kOwnerColour);
  ASSERT_TRUE(device.SetSource("Lumora Camera"));
  // The lower half is orange on the left and green on the right.
  const auto shows_picture = [&](int width) {
    // Ten rows above the bottom of a picture of 4 to 3: for a width of 200 that is row 140 of 150.
    const std::vector<uint32_t> row = display.Row(width * 3 / 4 - 10);
    const auto red = [&](int column) { return row[column] >> 16 & 0xFF; };
    // Orange has much red and green little. Columns near both edges and on either side of the
    // middle show whether the whole picture was scaled; the owner's colour or black at the right
    // would mean that it doesn't reach that far.
    return red(5) > 150 && red(width / 2 - 10) > 150 && red(width / 2 + 10) < 100 &&
           red(width - 10) < 100 && row[width - 10] != kOwnerColour && row[width - 10] != 0;
  };
  for (int round = 0; round < 2; ++round) {
    ASSERT_TRUE(device.Play(0, 0, 0) && window.WaitForMoreFrames(3));
    EXPECT_TRUE(display.Eventually([&] { return shows_picture(window.client.Width()); }));
    ASSERT_TRUE(device.Stop());
    for (const int width : {200, 600, 320}) {
      window.client = {0, 0, width, width * 3 / 4};
      // No new frame comes from a stopped camera, so the last one has to be drawn again in the new
      // size.
      device.ResizeWindow();
      EXPECT_TRUE(display.Eventually([&] { return shows_picture(width); })) << width;
    }
  }
  EXPECT_TRUE(device.Uninitialize());
}

TEST_F(Capture, ACompressorThatWritesNothingReadableIsRefusedBeforeTheRecording) {
  OpenCamera(device, "HD Webcam", output);
  for (const std::string& name : NamesFrom(AVHelper::EnumerateCompressors)) {
    if (!name.starts_with("libav")) continue;  // what else there is depends on the machine
    SCOPED_TRACE(name);
    std::filesystem::remove(output);
    // Needed in each round, as the one before may have made the recorded file the source.
    OpenCamera(device, "HD Webcam", output);
    device.SetCompressor(name.c_str());
    // Either answer is fine. What counts is that it is right: a file exists and can be opened
    // exactly when Record said yes, and the camera plays on in both cases.
    const bool records = device.Record();
    ASSERT_TRUE(device.Play(0, 0, 0) && window.WaitForMoreFrames(5)) << Log();
    const bool is_finished = device.Stop();
    const bool is_there = std::filesystem::exists(output);
    const bool is_readable = is_there && device.SetSource(output.c_str());
    EXPECT_TRUE(is_finished);
    EXPECT_EQ(is_there, records);
    EXPECT_EQ(is_readable, records);
  }
  EXPECT_THAT(CaptureFiles(), IsEmpty());
}

TEST_F(Capture, AnOutputThatCannotBeWrittenIsAFailure) {
  OpenCamera(device, "Lumora Camera", output);
  // A folder that doesn't exist and an ending that isn't supported are both noticed before
  // anything is recorded.
  for (const char* name : {"missing/take.avi", "take.wmv"}) {
    device.SetOutputFilename(Path(name).c_str());
    EXPECT_FALSE(device.Record()) << name;
  }
  // A directory under the output's name lets the recording run, but the finished file can't be
  // moved there. The film must then remain in the capture file.
  std::filesystem::create_directory(output);
  device.SetOutputFilename(output.c_str());
  RecordFrames(3);
  EXPECT_FALSE(device.Stop());
  EXPECT_THAT(Log(), HasSubstr("Employ manual override."));
  EXPECT_THAT(DecodedVideo(CaptureFiles().at(0)).numbers, Not(IsEmpty()));

  RecordFrames(3);
  // Ends the recording, whose move fails again, but succeeds itself. The failure is kept for the
  // next Stop, which reports it once; the Stop after that has nothing left to report.
  EXPECT_TRUE(device.SetFormat(1));
  EXPECT_FALSE(device.Stop());
  EXPECT_TRUE(device.Stop());
}

}  // namespace
