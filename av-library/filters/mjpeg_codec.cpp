/*
 * Codes BGR pictures to JPEG and back through libjpeg's C interface, turning its fatal errors into
 * an empty or null result. Encode and Decode run as a chain of named steps through
 * JpegErrors::Try; the first that fails ends the chain, and success and failure both reach the
 * call that destroys the codec. The encoder writes into a buffer that Initialize allocates, so
 * Initialize has to come first, and what Encode returns points into that buffer.
 */
#include "av-library/filters/mjpeg_codec.h"

#include <csetjmp>
#include <cstdio>
// It needs FILE.
#include <jerror.h>
#include <jpeglib.h>

#include "av-library/common/texts.h"

namespace mediaweave {
namespace {

// Turns the codec's fatal errors into a jump back, and keeps it off the error stream.
struct JpegErrors : jpeg_error_mgr {
  JpegErrors() {
    // Fills in the library's own handlers, so the two replacements have to come after it.
    jpeg_std_error(this);
    // libjpeg demands that error_exit doesn't return, and its own ends the process. `codec->err`
    // points to the base of this object, so the cast reaches `back`.
    error_exit = [](j_common_ptr codec) { longjmp(static_cast<JpegErrors*>(codec->err)->back, 1); };
    emit_message = [](j_common_ptr codec, int level) {
      // Cameras pad their frames and omit the last marker; only missing picture data is damage.
      if (level < 0 && codec->err->msg_code == JWRN_HIT_MARKER) codec->err->error_exit(codec);
    };
  }

  // False when `step` failed. It must hold nothing that needs destroying.
  template <class Step>
  [[gnu::noinline]] bool Try(const char* name, Step step) {
    step_name = name;
    // setjmp gives 0 when called and 1 when error_exit jumps back. `back` is good only while this
    // call of Try runs, so library calls that can fail belong inside a step.
    if (setjmp(back)) return false;
    step();
    return true;
  }
  std::string LogLine() const {
    return Format("[MJPEG] Error %s [err code = %d].\n", step_name, msg_code);
  }

  jmp_buf back;
  const char* step_name = "";
};

// The library gets the whole buffer at once and asks for more only when that is full. There is no
// more, so the request becomes an error and the return behind it is not reached.
jpeg_destination_mgr FixedDestination(uint8_t* bytes, size_t size) {
  return {bytes, size, [](j_compress_ptr) {},
          [](j_compress_ptr codec) -> boolean {
            ERREXIT(codec, JERR_BUFFER_SIZE);
            return FALSE;
          },
          [](j_compress_ptr) {}};
}

// Four times the picture, and room for the tables in front of a tiny one.
size_t CodedCapacity(PictureSize size) { return 4 * size.Bytes() + 2048; }

std::string MillisecondsSince(std::chrono::steady_clock::time_point start) {
  return WithTwoDecimals(
      std::chrono::duration<double, std::milli>(std::chrono::steady_clock::now() - start).count());
}

}  // namespace

void MJPEGEncoderCore::Initialize(PictureSize size) {
  size_ = size;
  // For a picture of 921,600 bytes that is 4 * 921,600 + 2,048 = 3,688,448 bytes.
  coded_ = std::make_unique_for_overwrite<uint8_t[]>(CodedCapacity(size));
  still_count_ = 0;
  if (!logging) return;
  log_ = std::ofstream(StateFile("MJPEGEncoderLog.txt"));
  log_ << "MJPEG Encoder Performance Log\n\n"
       << "Time(ms)\tThreads\tBytesIn\tBytesOut\tSize(% of orig)\tQuality\n"
       << std::string(90, '=') << '\n';
}

std::span<const uint8_t> MJPEGEncoderCore::Encode(std::span<const uint8_t> picture) {
  const auto start = std::chrono::steady_clock::now();
  // Read once, as another thread may change it meanwhile: the log then names the quality that was
  // used.
  const int used_quality = quality;
  JpegErrors errors;
  // Zeroed, so that jpeg_destroy_compress finds nothing to free even if jpeg_create_compress
  // fails.
  jpeg_compress_struct codec{};
  codec.err = &errors;
  jpeg_destination_mgr destination = FixedDestination(coded_.get(), CodedCapacity(size_));

  const auto set_source = [&] {
    // Clears the struct but keeps `err`, so the other fields are set after it.
    jpeg_create_compress(&codec);
    // Without Initialize there is no buffer, and with a short picture the rows would be read past
    // its end.
    if (!coded_ || picture.size() < size_.Bytes()) ERREXIT(&codec, JERR_TOO_LITTLE_DATA);
    codec.image_width = size_.width;
    codec.image_height = size_.height;
    codec.input_components = 3;
    codec.in_color_space = JCS_EXT_BGR;
    codec.dest = &destination;
  };
  const auto set_parameters = [&] {
    // Chooses the JPEG's color space by in_color_space, which therefore has to be set before.
    jpeg_set_defaults(&codec);
    // libjpeg brings the quality into 1 to 100, so 0 counts as 1. TRUE keeps the quantization
    // tables within baseline JPEG.
    jpeg_set_quality(&codec, used_quality, TRUE);
    // The defaults give the first component the factors 2x2, which is 4:2:0. With 2x1 the color is
    // halved only across.
    codec.comp_info[0].v_samp_factor = 1;  // 4:2:2
  };
  const auto write_data = [&] {
    while (codec.next_scanline < codec.image_height) {
      auto* row =
          const_cast<uint8_t*>(&picture[size_t(codec.next_scanline) * PictureStride(size_.width)]);
      jpeg_write_scanlines(&codec, &row, 1);
    }
    jpeg_finish_compress(&codec);
  };
  const bool done = errors.Try("setting source", set_source) &&
                    errors.Try("setting params", set_parameters) &&
                    errors.Try("writing header", [&] { jpeg_start_compress(&codec, TRUE); }) &&
                    errors.Try("writing data", write_data);
  jpeg_destroy_compress(&codec);
  if (!done) {
    if (logging) log_ << errors.LogLine();
    return {};
  }

  // The library has moved next_output_byte just past the last byte it wrote.
  const std::span<const uint8_t> jpeg(coded_.get(), destination.next_output_byte);
  if (logging) {
    log_ << Format("%s\t\t1\t%zu\t%zu\t\t%s\t\t%d\n", MillisecondsSince(start).c_str(),
                   picture.size(), jpeg.size(),
                   WithTwoDecimals(100.0 * jpeg.size() / picture.size()).c_str(), used_quality);
  }
  if (stills) {
    std::ofstream(StateFile(Format("MJPEGStill-%d.jpg", still_count_)), std::ios::binary)
        .write(reinterpret_cast<const char*>(jpeg.data()), jpeg.size());
  }
  // Counts coded frames even while `stills` is off, so a file's number is the frame's place among
  // those coded since Initialize.
  ++still_count_;
  return jpeg;
}

Ref<GstBuffer> MJPEGDecoderCore::Decode(std::span<const uint8_t> jpeg, PictureSize size) {
  const auto start = std::chrono::steady_clock::now();
  JpegErrors errors;
  jpeg_decompress_struct codec{};
  codec.err = &errors;

  const auto set_source = [&] {
    jpeg_create_decompress(&codec);
    // Raises an error for empty input, so a sample of length 0 fails in this step.
    jpeg_mem_src(&codec, jpeg.data(), jpeg.size());
  };
  const auto set_destination = [&] {
    // The rows go straight into a buffer made for `size`, and a larger picture would run past it.
    if (PictureSize{int(codec.image_width), int(codec.image_height)} != size) {
      ERREXIT(&codec, JERR_WIDTH_OVERFLOW);
    }
    codec.out_color_space = JCS_EXT_BGR;
  };
  bool done = errors.Try("setting source", set_source) &&
              errors.Try("reading header", [&] { jpeg_read_header(&codec, TRUE); }) &&
              errors.Try("setting destination", set_destination);
  // Lives outside the steps, as `pixels` does, because a jump out of a step runs no destructors.
  Ref<GstBuffer> picture;
  if (done) {
    picture.reset(gst_buffer_new_allocate(nullptr, size.Bytes(), nullptr));
    const MappedBuffer pixels(picture.get(), GST_MAP_WRITE);
    done = errors.Try("reading data", [&] {
      jpeg_start_decompress(&codec);
      while (codec.output_scanline < codec.output_height) {
        uint8_t* row = &pixels.Bytes()[size_t(codec.output_scanline) * PictureStride(size.width)];
        jpeg_read_scanlines(&codec, &row, 1);
      }
    });
  }
  if (!done) {
    picture.reset();
    Log(errors.LogLine());
  } else if (logging) {
    // Taken from the largest factors: 2 across and 1 down, as the encoder above writes them, gives
    // 422.
    const int sampling = codec.max_h_samp_factor == 1   ? 444
                         : codec.max_v_samp_factor == 1 ? 422
                                                        : 420;
    Log(Format("%s\t\t1\t%zu\t%d\t\t%d\t%d\t%d\t\t%d\t%d\t\t%d\n", MillisecondsSince(start).c_str(),
               jpeg.size(), size.width * size.height * 3, size.width, size.height,
               codec.num_components, int(codec.jpeg_color_space), sampling, codec.data_precision));
  }
  jpeg_destroy_decompress(&codec);
  return picture;
}

void MJPEGDecoderCore::Log(const std::string& line) {
  if (!logging) return;
  if (!log_.is_open()) {
    log_.open(StateFile("MJPEGDecoderLog.txt"));
    log_ << "MJPEG Decoder Performance Log\n\n"
         << "Time(ms)\tThreads\tBytesIn\tBytesOut\tWidth\tHeight\tChannels\tColor\tSampling\t"
            "Precision\n"
         << std::string(113, '=') << '\n';
  }
  log_ << line;
}

}  // namespace mediaweave
