// Files that the document opens, read as it reads them, then used and stored again.
#include <filesystem>

#include "tools/mutate-inputs/input_kind.h"
#include "tools/mutate-inputs/packed_calibration.h"
#include "workstation/base/log.h"
#include "workstation/base/mocap_archive.h"
#include "workstation/calibration-engine/files/calibration_file.h"
#include "workstation/cameras/camera_page_settings.h"
#include "workstation/cameras/camera_profile.h"
#include "workstation/cameras/scene_camera.h"
#include "workstation/data/scene/camera_sight.h"
#include "workstation/data/testing/scripts_for_tests.h"
#include "workstation/document/project_file.h"
#include "workstation/document/testing/document_for_tests.h"
#include "workstation/document/testing/take_files_for_tests.h"
#include "workstation/reconstruction/reconstruction_settings.h"
#include "workstation/reconstruction/settings_storage.h"
#include "workstation/streaming/streaming.h"
#include "workstation/tracking/files/model_file.h"
#include "workstation/tracking/meshes/skinned_mesh.h"
#include "workstation/tracking/solvers/retargeting.h"
#include "workstation/tracking/solvers/tracking_settings.h"
#include "workstation/tracking/testing/model_samples_for_tests.h"

namespace {

InputBytes BytesOf(const std::string& path) {
  const std::string content = ContentOf(path);
  return {content.begin(), content.end()};
}

class DocumentReader : public InputReader, private StudioTest {
 public:
  explicit DocumentReader(std::string extension)
      : extension_(std::move(extension)), path_(folder_ / ("input" + extension_)) {
    SetLogLevel(LogLevel::kError);
    std::filesystem::current_path(folder_.path());
  }

  Depth Read(std::span<const uint8_t> input) override {
    WriteContent(path_, {reinterpret_cast<const char*>(input.data()), input.size()});
    shown_.clear();
    if (++reads_ % kReadsPerProject == 0) BeginAnew();
    const Depth depth = Open();
    if (depth != Depth::kRefused) Use();
    Forget();
    return depth;
  }

 protected:
  using StudioTest::document_;
  using StudioTest::folder_;

  static constexpr uint64_t kHeadSize = 32;  // bytes

  const std::string& Extension() const { return extension_; }
  const std::string& Path() const { return path_; }

  virtual Depth Open() {
    CMoCapArchive archive(path_, CArchive::load);
    try {
      document_->Serialize(archive);
    } catch (const ArchiveError&) {
      return archive.Position() > kHeadSize ? Depth::kPartly : Depth::kRefused;
    }
    return shown_.empty() ? Depth::kWhole : Depth::kPartly;
  }

  // What the windows do with the item that was opened.
  virtual void Use() { StoreAgain(extension_); }

  void StoreAgain(const std::string& extension) {
    std::vector<uint8_t> copy;
    CMoCapArchive archive(&copy, folder_ / ("copy" + extension));
    archive.take_index = -1;
    try {
      document_->Serialize(archive);
    } catch (const ArchiveError&) {
      // There is nothing to store, or nothing that can be.
    }
  }

  // Of the studio's cameras, as a file holds it.
  InputBytes MakeCalibration() {
    const std::string path = folder_ / "seed.cal";
    document_->SaveFile(path);
    CMoCapArchive archive(path, CArchive::load);
    CalibrationProfile profile = *LoadCalibrationProfile(archive);
    profile.cameras.resize(2);
    for (CameraRecord& camera : profile.cameras) {
      camera.blocking_rectangles = {{1, 2, 30, 40}, {100, 100, 200, 120}};
      camera.blocking_mask.Set({8, 6, 16, 16, std::vector<uint8_t>(48, 1)});
    }
    std::vector<uint8_t> file;
    CArchive stored(&file);
    WriteCalibration(stored, profile);
    return file;
  }

  // The blocks of the settings pages.
  void SerializeSettings(CMoCapArchive& archive) override {
    SerializeReconstructionSettings(archive);
    SerializeTrackingSettings(archive);
    camera_page_.Serialize(archive);
    SerializeStreamingSettings(archive);
    retargeting_.Serialize(archive, DocHoldSkeletons());
  }

 private:
  static constexpr int kReadsPerProject = 100;

  void TestBody() override {}

  void Forget() {
    document_->Get2DTakes()->RemoveAllTakes();
    document_->GetGrayscaleTakes()->RemoveAllTakes();
    document_->Get3DTakes()->RemoveAll();
    document_->GetSkeletons()->RemoveAll();
    DocRemoveAllSceneAVCameras();
    DocRemoveAllSceneAVFiles();
  }

  // Cameras that old takes have named are known from then on.
  void BeginAnew() {
    document_->DeleteContents();
    UseCameras();
  }

  const std::string extension_;
  const std::string path_;
  int reads_ = 0;
  CameraPageSettings camera_page_;
  RetargetingOfProject retargeting_;
  const StreamingLifetime streaming_;
};

class CalibrationReader : public DocumentReader {
 public:
  CalibrationReader() : DocumentReader(".cal") {}

  std::vector<SeedGroup> MakeSeeds() override {
    const InputBytes file = MakeCalibration();
    return {{.seeds = {file, InputBytes(file.begin() + 4, file.end())}},
            {.seeds = {UnpackCalibration(file)}, .wrap = PackCalibration}};
  }

 private:
  // The masks on their way to the cameras take longer than all the rest.
  Depth Open() override {
    if (++opened_ % 10 == 0) return DocumentReader::Open();
    CMoCapArchive archive(Path(), CArchive::load);
    try {
      const auto profile = LoadCalibrationProfile(archive);
      if (!profile) return Depth::kRefused;
      ApplyCalibrationProfile(*profile, cameras_, ProfileUse::kEverything);
    } catch (const ArchiveError&) {
      return archive.Position() > kHeadSize ? Depth::kPartly : Depth::kRefused;
    }
    for (const auto& camera : cameras_) CameraSight(*camera).DirectionOf(100, 100);
    return Depth::kWhole;
  }
  void Use() override {}

  int opened_ = 0;
  const std::vector<std::shared_ptr<CCameraBase>> cameras_ = {
      SyntheticCamera({4, 2, 0}, {0, 1, 0}, {}).MakeCamera(1),
      SyntheticCamera({0, 2, 4}, {0, 1, 0}, {}).MakeCamera(2)};
};

class Take2DReader : public DocumentReader {
 public:
  Take2DReader() : DocumentReader(".pt2") {}

  std::vector<SeedGroup> MakeSeeds() override {
    SeedGroup files;
    for (int version = 0; version <= C2DTakeHeader::kVersion; ++version) {
      const std::string path = folder_ / "seed.pt2";
      RunScript("take_2d_format_for_tests.py", Format("make %d '%s'", version, path.c_str()));
      files.seeds.push_back(BytesOf(path));
    }
    const InputBytes calibration = MakeCalibration();
    InputBytes& latest = files.seeds.emplace_back(files.seeds.back());
    latest.insert(latest.end(), calibration.begin(), calibration.end());
    return {files};
  }

 private:
  void Use() override {
    for (const float time : {0.0F, 1.25F, 1e9F}) {
      DocSetPlaybackTime(time);
      document_->Get2DTakes()->GetPointSetAtTime(1, time, 0.1F);
    }
    DocGet2DTakeFrameCount(-1);
    DocGet2DTakeLength(0);
    DocumentReader::Use();
  }
};

class Take3DReader : public DocumentReader {
 public:
  Take3DReader() : DocumentReader(".pt3") {}

  std::vector<SeedGroup> MakeSeeds() override {
    SeedGroup files;
    RunScript("take_3d_format_for_tests.py", "make '" + folder_.path() + "'");
    for (int version = -1; version <= C3DTakeContent::kVersion; ++version) {
      files.seeds.push_back(BytesOf(folder_ / (std::to_string(version) + ".pt3")));
    }
    return {files};
  }

 private:
  void Use() override {
    for (const float time : {0.0F, 0.04F, 1e9F}) DocSetPlaybackTime(time);
    DocumentReader::Use();
    StoreAgain(".c3d");
  }
};

class GrayscaleReader : public DocumentReader {
 public:
  GrayscaleReader() : DocumentReader(".grs") {}

  std::vector<SeedGroup> MakeSeeds() override {
    SeedGroup files;
    for (int version = 0; version <= GrayscaleTakeHeader::kVersion; ++version) {
      const std::string path = folder_ / "seed.grs";
      RunScript("grayscale_take_format_for_tests.py",
                Format("make %d '%s'", version, path.c_str()));
      files.seeds.push_back(BytesOf(path));
    }
    return {files};
  }

 private:
  void Use() override {
    CGrayscaleFrameStream& stream = document_->GetGrayscaleTakes()->GetTakeStream();
    for (const float time : {0.0F, 0.75F}) {
      stream.SeekTime(time);
      for (int slot = 0; slot < 5; ++slot) {
        const auto [image, decoder, id] = stream.TryGetImageToShow(slot);
        if (image != nullptr) image->Decode(decoder.get());
      }
    }
    DocumentReader::Use();
  }
};

class ModelReader : public DocumentReader {
 public:
  using DocumentReader::DocumentReader;

  std::vector<SeedGroup> MakeSeeds() override {
    if (Extension() == ".rgb") return {{.seeds = {Stored(SampleRigidBody())}}};
    if (Extension() == ".fct") return {{.seeds = {Stored(SampleFace())}}};
    const auto skeleton = SampleSkeleton();
    skeleton->attached_views = {{"Eyes", 8, 1, CMatrix4()}};
    const auto character = std::make_shared<CSkinnedMesh>();
    character->SetName("Hero");
    CBone2* bone = nullptr;
    for (const int id : {1, 2, 3}) {
      bone = character->AddBone(std::make_shared<CBone2>(id, "bone", CVector3{0, 0.5F, 0}), bone);
    }
    return {{.seeds = {Stored(skeleton)}}, {.seeds = {Stored(character)}}};
  }

 private:
  InputBytes Stored(const std::shared_ptr<CSkeleton2>& model) const {
    WriteModelFile(folder_ / ("seed" + Extension()), {"Title", "Comments", model});
    return BytesOf(folder_ / ("seed" + Extension()));
  }

  void Use() override {
    for (const auto& model : document_->GetSkeletons()->GetAll()) {
      model->Refresh();
      for (int i = 0; i < model->GetMarkerCount(); ++i) model->GetMarker(i)->GetWorldPosition();
    }
    DocumentReader::Use();
  }
};

class ProjectReader : public DocumentReader {
 public:
  ProjectReader() : DocumentReader(".mcp") {}

  std::vector<SeedGroup> MakeSeeds() override {
    Write2DTakeFile(folder_ / "a.pt2", "A", 3);
    Write3DTakeFile(folder_ / "b.pt3", "B", 3);
    for (const char* const name : {"c", "e"}) {
      DocAddSkeleton(SampleRigidBody(name));
      WriteModelFile(folder_ / (std::string(name) + ".rgb"), {name, "", SampleRigidBody(name)});
    }
    DocHoldSkeleton(0)->GetRootBone()->AttachBone(*DocHoldSkeleton(1)->GetRootBone());
    SetWaitingSceneCameras({{1, {}}});
    const InputBytes calibration = MakeCalibration();
    WriteContent(folder_ / "d.cal", {calibration.begin(), calibration.end()});
    ProjectFile project;
    project.title = "Show";
    project.takes_2d = {"a.pt2", "gone.pt2"};
    project.takes_3d = {"b.pt3"};
    project.calibrations = {"d.cal"};
    project.models = {"c.rgb", "e.rgb"};
    std::vector<uint8_t> file;
    CMoCapArchive archive(&file, "seed.mcp");
    project.Serialize(archive);
    SerializeSettings(archive);
    // Most changes are to fall into the settings, and without other files it goes faster.
    std::vector<uint8_t> settings;
    CMoCapArchive short_archive(&settings, "seed.mcp");
    ProjectFile().Serialize(short_archive);
    SerializeSettings(short_archive);
    return {{.seeds = {settings}}, {.seeds = {settings}}, {.seeds = {file}}};
  }

 private:
  void Use() override {}
};

template <typename Reader, typename... Arguments>
InputKind KindFor(const std::string& name, const Arguments&... arguments) {
  return {name,
          [=]() -> std::unique_ptr<InputReader> { return std::make_unique<Reader>(arguments...); }};
}

}  // namespace

void AddDocumentKinds(std::vector<InputKind>& kinds) {
  kinds.push_back(KindFor<ProjectReader>("mcp"));
  kinds.push_back(KindFor<Take2DReader>("pt2"));
  kinds.push_back(KindFor<Take3DReader>("pt3"));
  kinds.push_back(KindFor<GrayscaleReader>("grs"));
  kinds.push_back(KindFor<CalibrationReader>("cal"));
  for (const char* const name : {"skl", "rgb", "fct"}) {
    kinds.push_back(KindFor<ModelReader>(name, std::string(".") + name));
  }
}
