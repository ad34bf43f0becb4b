/*
 * Decodes a TGA or DDS picture held in memory with FFmpeg's libavcodec. The first bytes choose the
 * decoder, the whole content goes to it as a single packet, and the frame that comes back is
 * copied into an image that owns its pixels. Context, packet and frame sit in unique pointers, so
 * each early return frees them.
 */
#include "workstation/gfx/texture_file.h"

extern "C" {
#include <libavcodec/avcodec.h>
#include <libavutil/frame.h>
}

#include <cstring>
#include <memory>

namespace gfx {

namespace {

struct ReleaseCodecParts {
  void operator()(AVCodecContext* context) const { avcodec_free_context(&context); }
  void operator()(AVPacket* packet) const { av_packet_free(&packet); }
  void operator()(AVFrame* frame) const { av_frame_free(&frame); }
};
template <typename Part>
using CodecPart = std::unique_ptr<Part, ReleaseCodecParts>;

// A TGA file begins with no mark of its own, but no other file that anybody takes for a picture
// begins like one.
bool IsTga(const QByteArray& content) {
  constexpr qsizetype kHeaderSize = 18;
  // More than a header, so content[1] and content[2] exist here, and content[17] in
  // ReadTextureFile.
  if (content.size() <= kHeaderSize) return false;
  const int colour_map = content[1], type = content[2];
  return (colour_map == 0 || colour_map == 1) &&
         ((type >= 1 && type <= 3) || (type >= 9 && type <= 11));
}

// FFmpeg names the bytes in memory, Qt's ARGB32 a 32-bit value from its highest byte, so BGRA is
// ARGB32 on a little-endian machine.
QImage::Format FormatOf(int pixels) {
  switch (pixels) {
    case AV_PIX_FMT_RGBA:
      return QImage::Format_RGBA8888;
    case AV_PIX_FMT_RGB0:
      return QImage::Format_RGBX8888;
    case AV_PIX_FMT_BGRA:
      return QImage::Format_ARGB32;
    case AV_PIX_FMT_BGR0:
      return QImage::Format_RGB32;
    case AV_PIX_FMT_RGB24:
      return QImage::Format_RGB888;
    case AV_PIX_FMT_BGR24:
      return QImage::Format_BGR888;
    case AV_PIX_FMT_RGB555LE:
      return QImage::Format_RGB555;
    case AV_PIX_FMT_RGB565LE:
      return QImage::Format_RGB16;
    case AV_PIX_FMT_GRAY8:
      return QImage::Format_Grayscale8;
    case AV_PIX_FMT_PAL8:
      return QImage::Format_Indexed8;
    default:
      return QImage::Format_Invalid;
  }
}

// A copy with the frame's own pixels.
QImage CopyPicture(const AVFrame& frame) {
  const QImage::Format format = FormatOf(frame.format);
  if (format == QImage::Format_Invalid) return {};
  QImage picture(frame.data[0], frame.width, frame.height, frame.linesize[0], format);
  // A PAL8 frame has its 256 colours in data[1], as 32-bit ARGB values like QRgb.
  if (format == QImage::Format_Indexed8) {
    QList<QRgb> colours(256);
    std::memcpy(colours.data(), frame.data[1], colours.size() * sizeof(QRgb));
    picture.setColorTable(colours);
  }
  // Until here the image only borrows the frame's memory, which is freed when ReadTextureFile
  // returns.
  return picture.copy();
}

}  // namespace

QImage ReadTextureFile(const QByteArray& content) {
  const bool is_dds = content.startsWith("DDS ");
  if (!is_dds && !IsTga(content)) return {};
  const AVCodec* const decoder = avcodec_find_decoder(is_dds ? AV_CODEC_ID_DDS : AV_CODEC_ID_TARGA);
  if (decoder == nullptr) return {};
  const CodecPart<AVCodecContext> context(avcodec_alloc_context3(decoder));
  const CodecPart<AVPacket> packet(av_packet_alloc());
  const CodecPart<AVFrame> frame(av_frame_alloc());
  if (!context || !packet || !frame) return {};
  constexpr int kSilent = 100;
  context->log_level_offset = kSilent;
  context->max_pixels = int64_t{8192} * 8192;  // a few bytes may ask for any size
  if (avcodec_open2(context.get(), decoder, nullptr) < 0 ||
      av_new_packet(packet.get(), static_cast<int>(content.size())) < 0) {
    return {};
  }
  // av_new_packet has put padding behind the content, because decoders may read a little beyond
  // its end.
  std::memcpy(packet->data, content.data(), content.size());
  const bool is_decoded = avcodec_send_packet(context.get(), packet.get()) >= 0 &&
                          avcodec_receive_frame(context.get(), frame.get()) >= 0;
  if (!is_decoded) return {};
  // Many programs leave the fourth byte of a pixel at 0 and say that none of its bits count.
  const bool has_alpha = is_dds || (content[17] & 0x0F) != 0;
  const QImage picture = CopyPicture(*frame);
  // A TGA descriptor of 0x28 counts eight alpha bits and keeps them; 0x20 counts none, so the
  // picture becomes opaque.
  return has_alpha || picture.isNull() ? picture : picture.convertToFormat(QImage::Format_RGB32);
}

}  // namespace gfx
