// Follows models through a 2D take without a window, and saves or exports their trajectories.
#include <cstdio>
#include <filesystem>
#include <set>
#include <string>
#include <vector>

#include "tools/common/calibration.h"
#include "tools/common/models.h"
#include "tools/common/output_file.h"
#include "tools/common/terminal_host.h"
#include "tools/common/tool_main.h"
#include "workstation/base/mocap_archive.h"
#include "workstation/base/safe_file.h"
#include "workstation/document/file_kinds.h"
#include "workstation/document/mocap_doc.h"
#include "workstation/document/take_export.h"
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
    "  --out FILE          a 3D take (.pt3), its markers (.c3d), the motion of a skeleton (.bvh;\n"
    "                      each further one gets a file with its name behind yours), or markers\n"
    "                      and models (.fbx); may be repeated\n"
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

// Their places among the document's models. A character wears no markers, and nobody is here whom
// it could repeat.
std::vector<int> FindSkeletons() {
  std::vector<int> skeletons;
  for (int index = 0; const auto model = DocHoldSkeleton(index); ++index) {
    const bool is_skeleton = !model->IsRigidBody() && !model->IsFaceTemplate();
    if (is_skeleton && model->marker_driven) skeletons.push_back(index);
  }
  return skeletons;
}

// Before the work takes its time.
void CheckOutput(const std::string& path) {
  const DataKind kind = DataKindOf(path);
  if (kind == DataKind::kBvh && FindSkeletons().empty()) {
    throw ArchiveDataError("\"" + path +
                           "\" needs a skeleton with markers: name one with --model.");
  }
  if (kind != DataKind::k3DTake && kind != DataKind::kC3d && kind != DataKind::kBvh &&
      kind != DataKind::kFbx) {
    throw ArchiveDataError("\"" + path + "\" is no .pt3, .c3d, .bvh or .fbx file.");
  }
  CheckThatFileCanBeSaved(path);
}

// A file to write, and which skeleton goes into it when it holds only one.
struct Output {
  std::string path;
  int skeleton = 0;
};

// As they were asked for, but a BVH file holds one skeleton: the others get files beside it, which
// are named after them.
std::vector<Output> ListOutputs(const std::vector<std::string>& paths) {
  std::vector<Output> outputs;
  for (const std::string& path : paths) {
    if (DataKindOf(path) != DataKind::kBvh) {
      outputs.push_back({path});
      continue;
    }
    std::set<std::string> taken;
    for (const int skeleton : FindSkeletons()) {
      std::filesystem::path own = path;
      if (!taken.empty()) {
        const std::string stem =
            own.stem().string() + "_" + FileNameFromTitle(DocHoldSkeleton(skeleton)->GetName());
        own.replace_filename(stem + own.extension().string());
        for (int number = 2; taken.contains(own); ++number) {
          own.replace_filename(stem + "_" + std::to_string(number) + own.extension().string());
        }
      }
      taken.insert(own);
      outputs.push_back({own, skeleton});
    }
  }
  return outputs;
}

void WriteOutput(CMoCapDoc& document, const Output& output) {
  SafeFile file(output.path);
  CMoCapArchive archive(file);
  const DataKind kind = DataKindOf(output.path);
  ExportReport report;
  if (kind == DataKind::k3DTake) {
    archive.take_index = DocGet3DCurrentTakeIndex();
    document.Serialize(archive);
  } else {
    ExportOptions options = ProposeTakeExport(kind, DocGet3DCurrentTakeIndex());
    options.bvh = {.skeleton = output.skeleton, .single_joint_torso = false, .toes = true};
    WriteExport(archive, options, report);
  }
  file.Commit();
  std::fprintf(stderr, "Saved %s\n", output.path.c_str());
  if (!report.remark.empty()) std::fprintf(stderr, "%s\n", report.remark.c_str());
}

// One that can't be written doesn't cost the others. False when there was any.
bool WriteOutputs(CMoCapDoc& document, const std::vector<std::string>& paths) {
  bool all_written = true;
  for (const Output& output : ListOutputs(paths)) {
    try {
      WriteOutput(document, output);
    } catch (const ArchiveError& error) {
      std::fprintf(stderr, "%s: %s\n", output.path.c_str(), error.what());
      all_written = false;
    }
  }
  return all_written;
}

// A model that is never found leaves trajectories without a single sample, which nobody should have
// to open the file to learn. False when there is one.
bool ReportModels(const C3DTrackStreamArray& takes) {
  bool all_found = true;
  const int frame_count = DocGet3DFrameCount(-1);
  for (const auto& model : DocHoldSkeletons()) {
    const std::vector<C3DTrackStream*> tracks = takes.GetTracksOf(*model);
    int found = 0;
    for (int frame = 0; frame < frame_count; ++frame) {
      found += std::ranges::any_of(tracks, [&](const C3DTrackStream* track) {
        return track != nullptr && track->HasTrack(frame);
      });
    }
    std::fprintf(stderr, "%s: found in %d of %d frames\n", model->GetName().c_str(), found,
                 frame_count);
    all_found = all_found && found > 0;
  }
  return all_found;
}

// False when anything failed, when a model was never found, and when only a part of a damaged take
// could be used.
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
  const bool all_written = WriteOutputs(document, options.outs);
  const bool all_found = ReportModels(*document.Get3DTakes());
  return all_written && all_found && !host.HasShownMessages();
}

}  // namespace

int main(int argc, char** argv) { return RunTool(argc, argv, kUsage, ReadOptions, Run); }
