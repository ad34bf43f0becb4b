// Follows models through a 2D take without a window, and saves or exports their trajectories.
#include <algorithm>
#include <cstdio>
#include <deque>
#include <filesystem>
#include <string>
#include <string_view>
#include <vector>

#include "tools/common/calibration.h"
#include "tools/common/models.h"
#include "tools/common/output_file.h"
#include "tools/common/terminal_host.h"
#include "tools/common/tool_main.h"
#include "workstation/base/mocap_archive.h"
#include "workstation/base/safe_file.h"
#include "workstation/base/text.h"
#include "workstation/document/fbx/fbx_writer.h"
#include "workstation/document/mocap_doc.h"
#include "workstation/reconstruction/reconstruct_3d.h"
#include "workstation/tracking/awaited_progress.h"
#include "workstation/tracking/model/skeleton.h"
#include "workstation/tracking/tracker.h"

namespace {

constexpr const char* kUsage =
    "Follows models through a take and writes the trajectories of all markers.\n"
    "  TAKE.pt2            the take\n"
    "  --model FILE        a skeleton (.skl), rigid body (.rgb) or face template (.fct);\n"
    "                      may be repeated\n"
    "  --out FILE          a 3D take (.pt3), its markers (.c3d), the motion of the first\n"
    "                      skeleton (.bvh), or markers and models (.fbx); may be repeated\n"
    "  --calibration FILE  the cameras of a calibration (.cal) or of a scene (JSON), in place\n"
    "                      of the take's own\n"
    "  --help              show this text\n";

struct Options {
  std::vector<std::string> models;
  std::vector<std::string> outs;
  std::string calibration;  // empty: the take's own
  std::string take;
};

Options ReadOptions(CommandLine& line) {
  Options options{.models = line.Files("--model"),
                  .outs = line.Files("--out"),
                  .calibration = line.File("--calibration"),
                  .take = line.Operand(".pt2")};
  if (options.outs.empty()) throw UsageError("--out needs the name of a file");
  return options;
}

bool HasExtension(const std::string& path, std::string_view extension) {
  return CaselessStringEqual(std::filesystem::path(path).extension().string(), extension);
}

// Among the document's models; -1 when there is none.
int FindFirstSkeleton() {
  const auto models = DocHoldSkeletons();
  const auto found = std::ranges::find_if(
      models, [](const auto& model) { return !model->IsRigidBody() && !model->IsFaceTemplate(); });
  return found == models.end() ? -1 : static_cast<int>(found - models.begin());
}

// Before the work takes its time.
void CheckOutput(const std::string& path) {
  if (HasExtension(path, ".bvh")) {
    if (FindFirstSkeleton() < 0) {
      throw ArchiveDataError("\"" + path + "\" needs a skeleton: name one with --model.");
    }
  } else if (!HasExtension(path, ".pt3") && !HasExtension(path, ".c3d") &&
             !HasExtension(path, ".fbx")) {
    throw ArchiveDataError("\"" + path + "\" is no .pt3, .c3d, .bvh or .fbx file.");
  }
  CheckThatFileCanBeSaved(path);
}

// No older file is replaced before all new ones are written.
void WriteOutputs(CMoCapDoc& document, const std::vector<std::string>& paths) {
  std::deque<SafeFile> files;
  for (const std::string& path : paths) {
    CMoCapArchive archive(files.emplace_back(path));
    archive.take_index = DocGet3DCurrentTakeIndex();
    archive.export_frame_rate = HasExtension(path, ".fbx") ? kFbxFrameRate : DocGet3DFrameRate();
    archive.fbx_take = archive.take_index;
    archive.bvh_skeleton = FindFirstSkeleton();
    archive.bvh_single_joint_torso = false;
    archive.bvh_toes = true;
    document.Serialize(archive);
    archive.Close();
  }
  for (SafeFile& file : files) {
    file.Commit();
    std::fprintf(stderr, "Saved %s\n", file.GetPath().c_str());
  }
}

// A model that is never found leaves trajectories without a single sample, which nobody should have
// to open the file to learn.
void ReportModels(const C3DTrackStreamArray& takes) {
  const int frame_count = DocGet3DFrameCount(-1);
  for (const auto& model : DocHoldSkeletons()) {
    int found = 0;
    for (int frame = 0; frame < frame_count; ++frame) {
      bool is_found = false;
      for (int i = 0; i < model->GetMarkerCount() && !is_found; ++i) {
        const C3DTrackStream* const track = takes.FindTrackStream(model->GetId(), i);
        is_found = track != nullptr && track->HasTrack(frame);
      }
      found += is_found;
    }
    std::fprintf(stderr, "%s: found in %d of %d frames\n", model->GetName().c_str(), found,
                 frame_count);
  }
}

// False when it failed, and when only a part of a damaged take could be used.
bool Run(const Options& options) {
  const TerminalHost host;
  CMoCapDoc document;
  LoadModels(document, options.models);
  GetTracker().Stop();
  for (const std::string& path : options.outs) CheckOutput(path);
  LoadCalibratedTake(document, options.take, options.calibration);

  AwaitedProgress progress;
  GetTracker().StartTrajectorize(progress, -1, {.save = false});
  if (!progress.Await()) return false;
  CReconstruct3D::Stop();  // Its thread would take the signals that are held below.

  const SignalsHeld held;
  WriteOutputs(document, options.outs);
  ReportModels(*document.Get3DTakes());
  return !host.HasShownMessages();
}

}  // namespace

int main(int argc, char** argv) { return RunTool(argc, argv, kUsage, ReadOptions, Run); }
