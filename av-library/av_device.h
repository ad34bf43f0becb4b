// Mediaweave: webcams, microphones and video files, shown, delivered frame by frame and recorded.
//
//   AVDevice device;
//   device.Initialize(&window);
//   device.SetCompressor("Corvane MJPEG Codec");
//   device.SetOutputFilename("take.avi");
//   device.SetFrameCallback(OnFrame, this);
//   device.EnableSampleGrabber(true);
//   device.SetSource("HD Webcam");  // or the path of a file
//   device.Play(0, 0, 0);
//   device.Record();
//   ...
//   device.Stop();  // take.avi is complete
//   device.Uninitialize();
//
// One thread at a time may call a device. Texts are UTF-8. Nothing is thrown: a failure is the
// result, and its reason goes to the window's log and the message callback.
#pragma once

#include <memory>
#include <string>
#include <vector>

#include "av-library/api/av_types.h"
#include "av-library/api/av_window.h"

namespace mediaweave {
class DVRecorder;
}

// Copies of a device share its engine until the last one goes.
class AVDevice {
 public:
  AVDevice();

  bool Initialize(AVWindow* window);
  // Finishes a running recording and gives up the source and the window's picture.
  bool Uninitialize();
  // Without the clock, frames are passed on as fast as they come. Counts from the next start.
  void EnableClock(bool enable);

  // The name of a capture device, or the path of a file. Text after "Lumora Camera" is the number
  // of the camera behind that name. An empty text changes nothing and counts as success.
  bool SetSource(const char* source);
  const char* GetSource();
  // Adds a microphone to the current device, once; an empty name takes it away again.
  bool SetAudioSource(const char* name);
  // The same for a microphone that may be away: its sound joins as soon as it is there. One that
  // goes away, however it was added, joins again in the same way, also in the midst of a recording.
  bool AwaitAudioSource(const char* name);
  // Opens the current device anew with a format of EnumerateSourceFormats. False without a device.
  bool SetFormat(int index);
  // "640x480,MEDIATYPE_Video,MEDIASUBTYPE_YUY2"; empty without a device.
  const char* GetFormat();
  int EnumerateSourceFormats(char** formats);
  // Of the last file that was opened; buffers of kAVTextSize. Always 0.
  int GetFormatMajor(char* name);
  int GetFormatMinor(char* name);
  void GetSourceRect(AVRect& rect);
  bool GetFileInfo(AVFileInfo* info);

  // Fits the picture into the window's client rectangle again.
  void ResizeWindow();
  // Magnifies the picture within its place by the rectangle's size over the source's.
  void SetScaleRect(AVRect rect);
  void GetDisplayRect(AVRect& rect);
  void Redraw();
  // Redraw, and one frame on.
  void DrawPoster();
  // Of a filter of the graph, or of a compressor. False when it has no settings.
  bool ShowFilterProperties(const char* filter);

  // Frames come only while the grabber is enabled and `user` isn't null. Files start with it on.
  void SetFrameCallback(AVFrameCallback callback, void* user);
  bool EnableSampleGrabber(bool enable);
  void SetAudioFrameCallback(AVAudioFrameCallback callback, void* user);
  // False while the source has no sound; the wish is kept. Disabling counts from the next source.
  bool EnableAudioSampleGrabber(bool enable);
  void SetMessageCallback(AVMessageCallback callback, void* user);

  // A file plays `start` to `stop` inclusive unless both are 0; else from `frame`, or with -1 from
  // where it stands.
  bool Play(long frame, long start, long stop);
  bool Pause();
  // Finishes a recording and moves it to the output name. When that fails the result is false, the
  // log names the file that holds the recording, and an older output file is untouched. Also false
  // when another call, such as SetFormat, has ended the recording and failed at that.
  bool Stop();
  // Finishes a recording in the same way, but a device goes on playing.
  bool FinishRecording();
  bool Rewind();
  // False when nothing will be written. A device that already records to the output name, or has
  // paused doing so, goes on in the same file. So does one that has failed, once it is back; until
  // then the file shows the last picture.
  bool Record();
  // Whether Record would go on in the same file. It can't when that couldn't be written, as on a
  // full disk.
  bool CanContinueRecording() const;
  // While a device records: what time it is now in whatever is recorded with the pictures, in
  // seconds. From then on the file keeps step with that, whatever this computer's clock says. Below
  // 0, pictures are left out until it begins.
  void SetRecordingTime(double seconds);
  bool IsPlaying();
  // Whether no more pictures will come, as when the device was unplugged, until it is started anew.
  bool HasFailed() const;
  long GetFrameCount();
  // Returns when the frame has been shown and handed to the callback.
  bool SetCurrentFrame(long frame);
  long GetCurrentFrame();

  // "Corvane MJPEG Codec", one of AVHelper::EnumerateCompressors, or empty for none.
  bool SetCompressor(const char* name);
  bool GetCompressor(char* name);
  // False for a name that doesn't fit kAVTextSize.
  bool SetOutputFilename(const char* name);
  bool GetOutputFilename(char* name);
  // Mode 0 puts a filter in front of the grabber, now and for every later source; any other mode
  // names a decoder for the files opened later. Returns the filter's index, or -1.
  int AddFilter(const char* filter, const char* instance, int mode);
  // Writes the frames first to last - 1 of a file, to its end when last is 0. Returns their number,
  // or -1, also when `progress` gives up by calling Stop.
  long Convert(const char* source, const char* output, const char* compressor, long first,
               long last, AVProgressCallback progress, void* user);

  // Up to ten blocks for the header of every later recording, named "DISP/" and ten digits or
  // "INFO/" and four letters.
  bool File_AddCustomHeaderData(const char* name, const void* data, int size);
  // From the file that is the source. The copy goes back through File_ReleaseCustomHeaderData.
  bool File_GetCustomHeaderData(const char* name, void** data, int* size);
  void File_ReleaseCustomHeaderData(void* data);
  void File_ClearCustomHeaderData();

  // Numbered properties of the capture device, or of the named filter. A webcam has none.
  // "Compressor" knows 31 (quality, int32), 32 (performance log, a byte) and 33 (a byte: every
  // frame also as a still file, which is on until it is turned off).
  bool SetKSProperty(long id, const void* data, int size);
  bool GetKSProperty(long id, void* data, int size, int* returned);
  bool SetKSProperty(const char* filter, long id, const void* data, int size);
  bool GetKSProperty(const char* filter, long id, void* data, int size, int* returned);

 private:
  std::shared_ptr<mediaweave::DVRecorder> engine_;
};

// The machine's devices, looked for anew with every call. Each returns the number of names.
class AVHelper {
 public:
  static int EnumerateCaptureDevices(char** names);
  static int EnumerateAudioCaptureDevices(char** names);
  static int EnumerateCompressors(char** names);
  static int GetCaptureDevices(std::vector<std::string>* names);

  // Until this is called, or with an empty function, messages go to the error stream.
  static void SetMessageBox(AVMessageBox box);
};
