// Makes a skeleton or a rigid body without a window, from a take that shows nothing else.
#include <cstdio>
#include <filesystem>
#include <string>

#include "tools/common/calibration.h"
#include "tools/common/output_file.h"
#include "tools/common/terminal_host.h"
#include "tools/common/tool_main.h"
#include "tools/make-model/model_of_take.h"
#include "workstation/base/archive.h"
#include "workstation/base/text.h"
#include "workstation/document/mocap_doc.h"
#include "workstation/reconstruction/reconstruct_3d.h"
#include "workstation/tracking/files/model_file.h"
#include "workstation/tracking/model/skeleton.h"

namespace {

// The extension of the output file alone decides what is made: .skl asks for a skeleton, .rgb for
// a rigid body. Run checks that name and the output file first, then loads the take into a
// document. MakeSkeletonOfTake and MakeRigidBodyOfTake get no more than a name, because they look
// at the current document themselves; so the take must be loaded before they are called.
constexpr const char* kUsage =
    "usage: ./run --make-model TAKE.pt2 --out FILE\n"
    "Makes a model, named after its file, from a take that shows nothing else.\n"
    "  --out FILE          a skeleton (.skl), from the first T-pose of 36 markers, or a rigid "
    "body\n"
    "                      (.rgb), from the first frame that shows all its markers\n"
    "  --calibration FILE  the cameras of a calibration (.cal) or of a scene (JSON), in place of "
    "the\n"
    "                      take's own\n"
    "  --help              show this text\n";

struct Options {
  std::string out;
  std::string calibration;  // empty: the take's own
  std::string take;
};

// The initializers run in the order written, so both named files are taken from the line before
// the operand.
Options ReadOptions(CommandLine& line) {
  return {.out = line.RequiredFile("--out"),
          .calibration = line.File("--calibration"),
          .take = line.Operand(".pt2")};
}

// False when it failed.
bool Run(const Options& options) {
  const std::filesystem::path out(options.out);
  // Letter case doesn't matter, and the last extension counts: "Anna.v2.SKL" gives a skeleton
  // named "Anna.v2".
  const bool is_skeleton = CaselessStringEqual(out.extension().string(), ".skl");
  if (!is_skeleton && !CaselessStringEqual(out.extension().string(), ".rgb")) {
    throw ArchiveDataError("\"" + options.out +
                           "\" names no skeleton (.skl) or rigid body (.rgb).");
  }
  // Comes before the take is loaded, so that an unusable output file is reported without the wait
  // for a reconstruction.
  CheckThatFileCanBeSaved(options.out);

  const TerminalHost host;
  CMoCapDoc document;
  LoadCalibratedTake(document, options.take, options.calibration);
  CReconstruct3D::Stop();  // nobody looks at the take's current frame
  const std::string name = out.stem();
  const MadeModel made = is_skeleton ? MakeSkeletonOfTake(name) : MakeRigidBodyOfTake(name);
  // The problem's text has a meaning when there is no model.
  if (made.model == nullptr) throw ArchiveDataError(made.problem);

  // Lives until the function returns, so it spans the writing and the message about it.
  const SignalsHeld held;
  WriteModelFile(options.out, {.title = name, .comments = "", .model = made.model});
  std::fprintf(stderr, "Saved %s with %d markers\n", options.out.c_str(),
               made.model->GetMarkerCount());
  return true;
}

}  // namespace

int main(int argc, char** argv) { return RunTool(argc, argv, kUsage, ReadOptions, Run); }
