// Readers that need no document.
#include <QBuffer>
#include <QImage>
#include <array>
#include <cstring>

#include "av-library/files/avi_header.h"
#include "tools/mutate-inputs/input_kind.h"
#include "workstation/base/resources.h"
#include "workstation/base/testing/test_folder.h"
#include "workstation/calibration-engine/files/result_block.h"
#include "workstation/data/greyscale/avi_file.h"
#include "workstation/data/scene/camera_sight.h"
#include "workstation/data/testing/cameras_for_tests.h"
#include "workstation/gfx/testing/pictures_for_tests.h"
#include "workstation/gfx/texture.h"
#include "workstation/reference-video/calibration_block.h"
#include "workstation/tracking/files/template_reader.h"
#include "workstation/tracking/model/skeleton.h"

namespace {

class TemplateReader : public InputReader {
 public:
  std::vector<SeedGroup> MakeSeeds() override {
    SeedGroup texts{.seeds = {}, .is_text = true};
    for (const char* const name : {"rigid_body", "face", "skeleton", "body_34_markers"}) {
      const std::string_view text = FindResource(std::string("skeletons/") + name + ".xml");
      texts.seeds.emplace_back(text.begin(), text.end());
    }
    const std::string small =
        "<Skeleton Name=\"Wand\" Height=\"180\"><Bone ID=\"1\" Name=\"root\" Pos=\"[0 1 0]\" "
        "Rot=\"[0 90 0]\"><Mkr Name=\"tip\" Pos=\"[0.25 0 0]\"/><Bone ID=\"-2\" Name=\"end\" "
        "Pos=\"[0.3 0 0]\"/></Bone></Skeleton>";
    texts.seeds.emplace_back(small.begin(), small.end());
    return {texts};
  }

  Depth Read(std::span<const uint8_t> input) override {
    const auto model =
        ReadSkeletonTemplate({reinterpret_cast<const char*>(input.data()), input.size()});
    if (model == nullptr) return Depth::kRefused;
    model->Refresh();
    return model->GetBoneCount() > 0 ? Depth::kWhole : Depth::kPartly;
  }
};

constexpr const char* kCommentName = "INFO/ICMT";

// The header of a recorded video, with the calibration of who filmed it.
class VideoHeaderReader : public InputReader {
 public:
  std::vector<SeedGroup> MakeSeeds() override {
    const std::vector<FilmedFrom> cameras = {{2001, MakeView({4, 2, 0})},
                                             {2002, MakeView({0, 2, 4})}};
    const InputBytes block = MakeCalibrationBlock(cameras, true);
    // The plain form of the block changes, and the rest stays whole.
    return {{.seeds = {MakeFile(block)}},
            {.seeds = {MakeCalibrationBlock(cameras, false)},
             .wrap = [this](const InputBytes& plain) { return MakeFile(Encipher(plain)); }}};
  }

  Depth Read(std::span<const uint8_t> input) override {
    WriteContent(path_, {reinterpret_cast<const char*>(input.data()), input.size()});
    const bool has_stream = mediaweave::ReadVideoStreamHeader(path_).has_value();
    const bool has_text = mediaweave::ReadHeaderEntry(path_, kCommentName).has_value();
    const auto block = mediaweave::ReadHeaderEntry(path_, kCalibrationBlockName);
    if (!block) return has_stream || has_text ? Depth::kPartly : Depth::kRefused;
    ReadCalibrationBlock(*block, false);
    const auto cameras = ReadCalibrationBlock(*block, true);
    if (!cameras) return Depth::kPartly;
    for (const FilmedFrom& filmed : *cameras) {
      CCameraBase camera;
      camera.ApplyCalibResult(filmed.calibration);
      CameraSight(camera).DirectionOf(100, 100);
    }
    return Depth::kWhole;
  }

 private:
  static StoredCalibResult MakeView(const CVector3& place) {
    return SyntheticCamera(place, {0, 1, 0}, {}).Result();
  }

  static InputBytes Encipher(const InputBytes& plain) {
    CalibrationResult result{};
    std::memcpy(&result, plain.data(), std::min(plain.size(), sizeof(result)));
    InputBytes block(sizeof(result));
    WriteResultBlock(result, block.data());
    return block;
  }

  // A few frames without entries of our own.
  std::string MakeVideo() const {
    AviFile video(path_, {.width = 4, .height = 2, .frame_period = 40'000});
    const std::array<uint8_t, 8> frame{};
    for (int i = 0; i < 3; ++i) video.AddFrame(frame, true);
    video.Close();
    return ContentOf(path_);
  }

  // The entries stand where a recording has them: before the frames.
  InputBytes MakeFile(const InputBytes& block) const {
    constexpr size_t kFirstChunk = 12;
    const std::array<mediaweave::CustomHeaderEntry, 2> entries = {
        {{kCommentName, {'H', 'i'}}, {kCalibrationBlockName, block}}};
    const std::vector<uint8_t> chunks = mediaweave::MakeHeaderChunks(entries);
    InputBytes file(video_.begin(), video_.begin() + kFirstChunk);
    file.insert(file.end(), chunks.begin(), chunks.end());
    file.insert(file.end(), video_.begin() + kFirstChunk, video_.end());
    return file;
  }

  const TestFolder folder_;
  const std::string path_ = folder_ / "input.avi";
  const std::string video_ = MakeVideo();
};

// Images for the scene, and what characters are painted with.
class PictureReader : public InputReader {
 public:
  std::vector<SeedGroup> MakeSeeds() override {
    SeedGroup files;
    QImage picture(16, 12, QImage::Format_ARGB32);
    for (int i = 0; i < 16 * 12; ++i) picture.setPixel(i % 16, i / 16, 0xFF000000U + 12345 * i);
    for (const char* const format : {"png", "jpeg", "bmp"}) {
      QBuffer file;
      picture.save(&file, format);
      files.seeds.emplace_back(file.data().begin(), file.data().end());
    }
    for (const TextureFileSample& sample : TextureFileSamples()) {
      files.seeds.emplace_back(sample.content.begin(), sample.content.end());
    }
    files.seeds.emplace_back(kGif.begin(), kGif.end());
    return {files};
  }

  Depth Read(std::span<const uint8_t> input) override {
    WriteContent(path_, {reinterpret_cast<const char*>(input.data()), input.size()});
    return gfx::Texture::FromMeshTexture(path_) ? Depth::kWhole : Depth::kRefused;
  }

 private:
  // Two pixels of two colours.
  static constexpr std::array<uint8_t, 35> kGif = {
      'G', 'I', 'F', '8', '9', 'a', 2, 0, 1, 0, 0x80, 0, 0, 255,  0,    0, 0,  0,
      255, ',', 0,   0,   0,   0,   2, 0, 1, 0, 0,    2, 2, 0x44, 0x0A, 0, ';'};

  const TestFolder folder_;
  const std::string path_ = folder_ / "input";
};

}  // namespace

void AddFileKinds(std::vector<InputKind>& kinds) {
  kinds.push_back({"template", [] { return std::make_unique<TemplateReader>(); }});
  kinds.push_back({"avi", [] { return std::make_unique<VideoHeaderReader>(); }});
  // A few bytes may stand for a large picture.
  kinds.push_back({"picture", [] { return std::make_unique<PictureReader>(); }, 1024});
}
