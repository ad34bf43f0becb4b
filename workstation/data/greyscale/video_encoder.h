#pragma once

#include <cstdint>
#include <functional>
#include <memory>
#include <span>
#include <string>
#include <vector>

struct AVCodecContext;
struct AVFrame;
struct AVPacket;

// A way to compress videos that users can choose.
struct VideoCodec {
  std::string name;
  uint32_t handler;      // four characters each, for AVI files
  uint32_t compression;  // 0 leaves the frames as they are
};

// The first one is what the program proposes.
const std::vector<VideoCodec>& GetVideoCodecs();

// Compresses grey pictures of one size.
class VideoEncoder {
 public:
  // Takes a compressed frame as soon as there is one.
  using Output = std::function<void(std::span<const uint8_t> data, bool is_key_frame)>;

  // Null when the system can't compress such pictures. The period is that between two frames, in
  // microseconds.
  static std::unique_ptr<VideoEncoder> Create(const VideoCodec& codec, int width, int height,
                                              uint32_t frame_period);
  ~VideoEncoder();
  VideoEncoder(const VideoEncoder&) = delete;
  VideoEncoder& operator=(const VideoEncoder&) = delete;

  // Rows from the top, without gaps. False when the encoder fails, which it does for good.
  bool Encode(std::span<const uint8_t> pixels, const Output& output);
  // The frames that the encoder still holds back.
  bool Finish(const Output& output);

 private:
  VideoEncoder() = default;
  bool Send(const AVFrame* frame, const Output& output);

  AVCodecContext* context_ = nullptr;
  AVFrame* frame_ = nullptr;
  AVPacket* packet_ = nullptr;
  int64_t next_time_ = 0;  // frames
};
