// What a device reports about files, and the callbacks through which it delivers.
#pragma once

#include <cstdint>

// Bytes of a buffer for a file name, a compressor name or a format name, with the terminator.
inline constexpr int kAVTextSize = 260;
// The enumerations fill at most this many buffers, each with at most kAVNameSize bytes.
inline constexpr int kAVMaxNames = 100;
inline constexpr int kAVNameSize = 109;

struct AVFileInfo {
  double frameRate = 0;  // frames per second
  int32_t frameCount = 0;
};

// The first two run on streaming threads, must return quickly and must not call the device. Times
// are in units of 100 ns.
extern "C" {
// Blue, green, red; bottom row first; rows of exactly width * 3 bytes. What the callback draws
// into the frame is shown and recorded.
using AVFrameCallback = void (*)(double time, unsigned char* data, long size, int width, int height,
                                 void* user);
using AVAudioFrameCallback = void (*)(double time, unsigned char* data, long size, int channels,
                                      int bitsPerSample, int samplesPerSecond, int blockAlign,
                                      void* user);
// A line of the log, on whichever thread wrote it. `detail` is always null.
using AVMessageCallback = void (*)(char* text, char* detail, void* user);
using AVProgressCallback = void (*)(float fraction, void* user);
}
