/*
 * Turns a camera frame or a stored image into grey pixels that can be drawn, put into a texture or
 * archived. An image holds at most one of three forms: a compressed frame in compressed_, raw
 * pixels in data_, or a JPEG file in data_ under type kMJPEG. SetFromFrame and Load settle the
 * form, and Decode makes a picture of it, from which Draw and FillTexture both start. Store and
 * Load must keep the same order of fields.
 */
#include "workstation/data/greyscale/grayscale_frame.h"

#include <algorithm>
#include <utility>

#include "camera-library/core/frames/bitmap.h"
#include "camera-library/core/frames/frame.h"
#include "camera-library/core/frames/frame_camera.h"
#include "camera-library/core/toolkit/error.h"
#include "workstation/base/mocap_archive.h"
#include "workstation/data/greyscale/mjpeg_decoder.h"
#include "workstation/data/takes/timecode_record.h"

namespace {

// Widens before it multiplies, so that a large image can't overflow int. Given a row number as the
// height, it is the offset of that row's first pixel. A negative argument would turn into a huge
// number.
size_t PixelCount(int width, int height) {
  return static_cast<size_t>(width) * static_cast<size_t>(height);
}

}  // namespace

void CGrayscaleFrame::SetFromFrame(Vistrel::Frame& frame) {
  if (!frame.IsGrayscale()) return;
  frame_type_ = frame.FrameType();
  frame_id_ = frame.FrameID();
  time_stamp_ = static_cast<float>(frame.TimeStamp());
  if (const Vistrel::FrameCamera* camera = frame.GetCamera()) {
    const Vistrel::Window window = camera->ImageWindow();
    width_ = window.Width();
    height_ = window.Height();
  }
  compressed_.reset();
  data_.reset();
  if (frame_type_ == eVideoMode::kMJPEG && frame.PacketDataSize() > 0) {
    compressed_ = std::make_shared<const Vistrel::CompressedFrame>(frame);
  } else if (frame_type_ == eVideoMode::kMJPEG || frame_type_ == eVideoMode::kGrayscale) {
    // Type and content must agree: under kMJPEG, Decode would take these pixels for a JPEG file.
    frame_type_ = eVideoMode::kGrayscale;
    SetPixels(frame.GetGrayscaleData(), frame.GetGrayscaleDataSize());
  }
}

void CGrayscaleFrame::SetPixels(const uint8_t* pixels, size_t size) {
  if (pixels == nullptr || size == 0) return;
  data_ = std::make_shared<const std::vector<uint8_t>>(pixels, pixels + size);
}

GrayscalePicture CGrayscaleFrame::Decode(const DecoderCamera* decoder) const {
  if (compressed_ != nullptr) {
    return decoder != nullptr ? decoder->Decode(*compressed_) : GrayscalePicture();
  }
  if (data_ == nullptr || width_ < 1 || height_ < 1) return {};
  if (frame_type_ == eVideoMode::kMJPEG) return DecodeJpeg();
  // The buffer may be longer than the image but not shorter: 32 x 16 pixels need 512 bytes, and
  // 511 give an empty picture.
  const bool complete = data_->size() >= PixelCount(width_, height_);
  if (frame_type_ != eVideoMode::kGrayscale || !complete) return {};
  return {width_, height_, data_};
}

GrayscalePicture CGrayscaleFrame::DecodeJpeg() const {
  std::vector<uint8_t> pixels(PixelCount(width_, height_));
  if (!Vistrel::cModuleIPPDecompressor::DecodeFrame(*data_, pixels, width_, height_)) return {};
  return {width_, height_, std::make_shared<const std::vector<uint8_t>>(std::move(pixels))};
}

bool CGrayscaleFrame::Draw(const DecoderCamera* decoder, Vistrel::Bitmap& bitmap) const {
  const GrayscalePicture picture = Decode(decoder);
  if (picture.pixels == nullptr) return false;
  // Drawn at the image's own size but in the target's depth, then scaled in one go. The target
  // stays untouched until that last step.
  Vistrel::Bitmap whole(picture.width, picture.height, 0,
                        static_cast<Vistrel::Bitmap::ColorDepth>(bitmap.GetBitsPerPixel()));
  for (int row = 0; row < picture.height; ++row) {
    whole.HorizontalLineFrom8BitSource(0, row, picture.width - 1,
                                       picture.pixels->data() + PixelCount(picture.width, row));
  }
  bitmap.Resize(whole);
  return true;
}

bool CGrayscaleFrame::FillTexture(const DecoderCamera* decoder, const TexturePixels& texture,
                                  int columns, int rows) const {
  if (texture.pixels == nullptr || columns < 1 || rows < 1) return false;
  if (columns > texture.width || rows > texture.height) return false;
  const GrayscalePicture picture = Decode(decoder);
  // Whole steps skip pixels instead of blending them: 32 columns into 16 give step 2, 16 rows into
  // 5 give step 3. Asking for more than the image has, such as 33 columns of 32, gives step 0 and
  // is refused.
  const int step_x = picture.width / columns, step_y = picture.height / rows;
  if (picture.pixels == nullptr || step_x == 0 || step_y == 0) return false;
  for (int y = 0; y < rows; ++y) {
    // Goes from the bottom row up: 16 rows with step 3 are read as 15, 12, 9, 6 and 3. The row
    // can't fall below 0, as rows * step_y is at most the height.
    const uint8_t* const source =
        picture.pixels->data() + PixelCount(picture.width, picture.height - 1 - y * step_y);
    uint8_t* texel = texture.pixels + y * texture.pitch;
    for (int x = 0; x < columns; ++x, texel += 4) {
      std::fill_n(texel, 3, source[x * step_x]);
      texel[3] = 255;
    }
  }
  return true;
}

void CGrayscaleFrame::Store(CArchive& archive) const {
  // Behind type kMJPEG readers expect a compressed frame, so a JPEG file is stored decoded.
  const bool is_jpeg_file = frame_type_ == eVideoMode::kMJPEG && compressed_ == nullptr;
  const Data data = is_jpeg_file ? Decode(nullptr).pixels : data_;
  const size_t size = data != nullptr ? data->size() : 0;
  // This is 0 for a compressed frame, which leaves data_ null and writes its own content behind
  // the fields.
  archive.WriteCount(size);
  archive.Write<int32_t>(static_cast<int32_t>(is_jpeg_file ? eVideoMode::kGrayscale : frame_type_));
  archive.Write<int32_t>(width_);
  archive.Write<int32_t>(height_);
  archive.Write<int32_t>(frame_id_);
  archive.Write<float>(time_stamp_);
  if (compressed_ != nullptr) {
    CArchiveSerializer serializer(archive);
    compressed_->Save(serializer);
  } else if (size > 0) {
    archive.WriteBytes(data->data(), size);
  }
}

void CGrayscaleFrame::Load(CMoCapArchive& archive, int frame_record_version) {
  const auto size = archive.Read<int32_t>();
  frame_type_ = static_cast<eVideoMode>(archive.Read<int32_t>());
  width_ = archive.Read<int32_t>();
  height_ = archive.Read<int32_t>();
  frame_id_ = archive.Read<int32_t>();
  time_stamp_ = archive.Read<float>();
  // Multiplied in 64 bits, since 65536 x 65536 would wrap to 0 in 32 bits and pass. The check
  // comes before any buffer is made from the size.
  if (width_ < 0 || height_ < 0 || int64_t{width_} * height_ > GrayscalePicture::kMostPixels) {
    throw ArchiveDataError("An image is damaged: it is larger than images can be.");
  }
  compressed_.reset();
  data_.reset();
  // Before version 2 the bytes behind kMJPEG are a JPEG file. They are read into data_ below and
  // left for DecodeJpeg.
  if (frame_type_ == eVideoMode::kMJPEG && archive.version >= 2) {
    CArchiveSerializer serializer(archive);
    try {
      compressed_ =
          std::make_shared<const Vistrel::CompressedFrame>(serializer, frame_record_version);
    } catch (const Vistrel::Error&) {
      throw ArchiveDataError("An image is damaged: its compressed form can't be read.");
    }
    return;
  }
  std::vector<uint8_t> data(archive.CheckCount(size, 1));
  archive.ReadBytes(data.data(), data.size());
  if (!data.empty()) data_ = std::make_shared<const std::vector<uint8_t>>(std::move(data));
}

CGrayscaleFrameSet::Image CGrayscaleFrameSet::GetImage(int slot) const {
  const auto found = std::ranges::find(images_, slot, &std::pair<int, Image>::first);
  return found != images_.end() ? found->second : nullptr;
}

void CGrayscaleFrameSet::SetImage(int slot, Image image) {
  // Removing the old entry keeps one per slot. GetImage returns the first match, so an older image
  // left in front would hide the new one.
  std::erase_if(images_, [slot](const auto& entry) { return entry.first == slot; });
  images_.emplace_back(slot, std::move(image));
}

void CGrayscaleFrameSet::Store(CArchive& archive, const std::vector<int>& slots,
                               float start_time) const {
  archive.Write<float>(time_stamp_ - start_time);
  StoreTimecode(timecode_, archive);
  archive.WriteCount(slots.size());
  for (const int slot : slots) {
    const Image image = GetImage(slot);
    // Every slot asked for writes an entry, so the count above holds: for slots 0 and 3 with an
    // image in 3 alone, the file gets 2, -1, 3 and that image.
    archive.Write<int32_t>(image != nullptr ? slot : -1);
    if (image != nullptr) image->Store(archive);
  }
}

void CGrayscaleFrameSet::Load(CMoCapArchive& archive, int frame_record_version) {
  // The old images go first, so a set whose loading throws has lost them and may be partly filled.
  images_.clear();
  time_stamp_ = archive.Read<float>();
  timecode_ = archive.version >= 3 ? LoadTimecode(archive) : Vistrel::sTimeCode();
  for (size_t left = archive.ReadCount(sizeof(int32_t)); left > 0; --left) {
    const auto slot = archive.Read<int32_t>();
    if (slot == -1) continue;
    if (slot < 0 || slot >= kMaxSlots) {
      throw ArchiveDataError("An image is damaged: it belongs to a camera that can't exist.");
    }
    auto image = std::make_shared<CGrayscaleFrame>();
    image->Load(archive, frame_record_version);
    SetImage(slot, std::move(image));
  }
}
