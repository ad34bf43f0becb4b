/*
 * Turns 8-bit grey pictures into MPEG-4 or Motion JPEG packets with libavcodec. Create opens the
 * encoder and sets up one frame and one packet, which are used again for every picture. Encode
 * fills the frame and Finish passes none; both end in Send, which gives the finished packets to
 * the callback. Finish has to come last, because a drained encoder takes no more frames.
 */
#include "workstation/data/greyscale/video_encoder.h"

extern "C" {
#include <libavcodec/avcodec.h>
#include <libavutil/frame.h>
#include <libavutil/rational.h>
}

#include <algorithm>
#include <array>

#include "workstation/data/greyscale/avi_file.h"

namespace {

constexpr int kQuality = 3;         // 1 is the best; from 4 on blocks become visible
constexpr int kKeyFrameEvery = 25;  // frames, so that players can jump
// The middle of the 8-bit range, which means no colour difference.
constexpr uint8_t kNoColour = 128;

// Everything but MJPG gives MPEG-4, even the 0 of the uncompressed entry.
AVCodecID CodecOf(const VideoCodec& codec) {
  return codec.compression == FourCC("MJPG") ? AV_CODEC_ID_MJPEG : AV_CODEC_ID_MPEG4;
}

// Players expect black at 16 and white at 235 from all but JPEG pictures.
const std::array<uint8_t, 256>& VideoLevels() {
  static const std::array<uint8_t, 256> levels = [] {
    std::array<uint8_t, 256> values;
    for (int grey = 0; grey < 256; ++grey) {
      // Adding 127 rounds to the nearest level: 0 gives 16, 128 gives 16 + 110 = 126 and 255 gives
      // 235.
      values[grey] = static_cast<uint8_t>(16 + (grey * 219 + 127) / 255);
    }
    return values;
  }();
  return levels;
}

}  // namespace

const std::vector<VideoCodec>& GetVideoCodecs() {
  static const std::vector<VideoCodec> codecs = {
      {"MPEG-4 (divx)", FourCC("divx"), FourCC("DIVX")},
      {"Motion JPEG", FourCC("mjpg"), FourCC("MJPG")},
      {"Uncompressed", FourCC("DIB "), 0},
  };
  return codecs;
}

std::unique_ptr<VideoEncoder> VideoEncoder::Create(const VideoCodec& codec, int width, int height,
                                                   uint32_t frame_period) {
  const AVCodec* const encoder = avcodec_find_encoder(CodecOf(codec));
  if (encoder == nullptr) return nullptr;
  // From here on an early return leaves the cleaning up to the destructor.
  std::unique_ptr<VideoEncoder> result(new VideoEncoder);
  result->context_ = avcodec_alloc_context3(encoder);
  result->frame_ = av_frame_alloc();
  result->packet_ = av_packet_alloc();
  AVCodecContext* const context = result->context_;
  AVFrame* const frame = result->frame_;
  if (context == nullptr || frame == nullptr || result->packet_ == nullptr) return nullptr;

  context->width = width;
  context->height = height;
  context->pix_fmt = AV_PIX_FMT_YUV420P;
  context->color_range = encoder->id == AV_CODEC_ID_MJPEG ? AVCOL_RANGE_JPEG : AVCOL_RANGE_MPEG;
  context->codec_tag = codec.compression;
  context->gop_size = kKeyFrameEvery;
  context->max_b_frames = 0;  // AVI files have no place for their order.
  // Holds the quantiser fixed instead of aiming at a bit rate.
  context->flags |= AV_CODEC_FLAG_QSCALE;
  context->global_quality = kQuality * FF_QP2LAMBDA;
  // Only advice for decoders, since the file has the exact period; MPEG-4 has 16 bits for it.
  constexpr int kLongestTimeBase = 65535;
  // The time base is one frame's duration in seconds: 40000 microseconds become 1/25.
  av_reduce(&context->time_base.num, &context->time_base.den, frame_period, 1000000,
            kLongestTimeBase);
  if (avcodec_open2(context, encoder, nullptr) < 0) return nullptr;

  frame->width = width;
  frame->height = height;
  frame->format = context->pix_fmt;
  frame->color_range = context->color_range;
  frame->quality = context->global_quality;
  // Needs the size and format set above to know how much to allocate.
  if (av_frame_get_buffer(frame, 0) < 0) return nullptr;
  return result;
}

VideoEncoder::~VideoEncoder() {
  // These calls accept null members, so an encoder that Create gave up halfway can be destroyed
  // too.
  av_packet_free(&packet_);
  av_frame_free(&frame_);
  avcodec_free_context(&context_);
}

bool VideoEncoder::Encode(std::span<const uint8_t> pixels, const Output& output) {
  // The encoder may still refer to the last picture's buffer; then the frame gets a new one
  // instead of overwriting it.
  if (av_frame_make_writable(frame_) < 0) return false;
  const int width = context_->width, height = context_->height;
  const bool full_range = context_->color_range == AVCOL_RANGE_JPEG;
  for (int row = 0; row < height; ++row) {
    // The span must hold width times height bytes, as subspan doesn't check.
    const auto source = pixels.subspan(static_cast<size_t>(row) * width, width);
    // Lines in the frame may be longer than the picture is wide, so rows are copied singly.
    uint8_t* const target = frame_->data[0] + static_cast<ptrdiff_t>(row) * frame_->linesize[0];
    if (full_range) {
      std::ranges::copy(source, target);
    } else {
      std::ranges::transform(source, target, [](uint8_t grey) { return VideoLevels()[grey]; });
    }
  }
  for (const int plane : {1, 2}) {
    // The colour planes have half the rows, rounded up: 5 rows of grey need 3.
    std::fill_n(frame_->data[plane],
                static_cast<ptrdiff_t>(frame_->linesize[plane]) * ((height + 1) / 2), kNoColour);
  }
  frame_->pts = next_time_++;
  return Send(frame_, output);
}

bool VideoEncoder::Finish(const Output& output) { return Send(nullptr, output); }

bool VideoEncoder::Send(const AVFrame* frame, const Output& output) {
  // A null frame starts the draining.
  if (avcodec_send_frame(context_, frame) < 0) return false;
  for (;;) {
    const int result = avcodec_receive_packet(context_, packet_);
    // Either the encoder wants another picture first or it is drained; neither is a failure, even
    // if no packet came.
    if (result == AVERROR(EAGAIN) || result == AVERROR_EOF) return true;
    if (result < 0) return false;
    // The data is valid only during the call, since the packet is released right after it.
    output({packet_->data, static_cast<size_t>(packet_->size)},
           (packet_->flags & AV_PKT_FLAG_KEY) != 0);
    av_packet_unref(packet_);
  }
}
