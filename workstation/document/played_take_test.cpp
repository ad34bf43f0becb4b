/*
 * Checks that after any of the listed calls, the played take, the recording behind it, the cameras
 * and the synchronisation belong together. The fixture writes files for two takes, and Shown
 * gathers the name that each of these aspects points to into one set, so a single element means
 * that they agree. The calls run in a row on one document, each starting from what the one before
 * has left.
 */
#include <gmock/gmock.h>

#include <set>

#include "workstation/document/project_file.h"
#include "workstation/document/take_export.h"
#include "workstation/document/testing/take_files_for_tests.h"
#include "workstation/document/testing/takes_2d_for_tests.h"
#include "workstation/doors/outside_calls.h"

namespace {

using testing::ElementsAre;

// Two recordings with cameras of their own, of which those of "run" don't keep step, and
// trajectories of both. The document is empty.
class CallsThatPlayTakes : public PropTakesTest {
 protected:
  CallsThatPlayTakes() {
    AddTake("walk", {});
    AddTake("run", {.first_serial = kFirstOfRun});
    // Has to follow AddTake, since it rewrites the file that AddTake has made.
    LetCamerasRunFree(folder_ / "run.pt2");
    for (const std::string title : {"walk", "run"}) {
      Write3DTakeFile(folder_ / title + ".pt3", title, kFrames);
      WriteProjectThatBeginsWith(title);
    }
    document_->OnNewDocument();
  }

  static void LetCamerasRunFree(const std::string& path) {
    C2DTakeHeader header;
    C2DRecordedTake take;
    {
      // The inner block closes this archive before the same path is opened for storing.
      CMoCapArchive archive(path, CArchive::load);
      header = Read2DTakeHeader(archive);
      take = Read2DTake(archive, header);
    }
    // This makes "run" differ from "walk" in synchronisation, which Shown relies on to tell them
    // apart.
    take.setup.sync_flag = 0;
    CMoCapArchive archive(path, CArchive::store);
    take.StoreFile(archive, header.title, header.notes);
  }
  // The named take comes first among the recordings but last among the trajectories. Index 0 thus
  // means different takes in the two lists, and code that pairs them by index would be caught.
  void WriteProjectThatBeginsWith(const std::string& title) {
    const std::string other = title == "walk" ? "run" : "walk";
    ProjectFile project;
    project.takes_2d = {folder_ / title + ".pt2", folder_ / other + ".pt2"};
    project.takes_3d = {folder_ / other + ".pt3", folder_ / title + ".pt3"};
    CMoCapArchive archive(folder_ / title + ".mcp", CArchive::store);
    project.Serialize(archive);
  }
  void Open(const std::string& name) { document_->LoadFile(folder_ / name, 100); }

  // Whose is shown: the take that is played, the one behind it, the cameras, and how their frames
  // are put together.
  static std::set<std::string> Shown() {
    // A set drops duplicates: if the titles and the synchronisation all say "walk", one element is
    // left.
    std::set<std::string> names = {
        DocIs3DDataActive() ? DocGet3DTakeTitle(-1) : DocGet2DTakeTitle(-1), DocGet2DTakeTitle(-1),
        GetReconstructionSettings().synchronisation == Synchronisation::kFrameId ? "walk" : "run"};
    if (!DocIsCalibrated()) names.insert("no cameras");
    // Ends at the first slot without a camera. Serials from 11 on belong to "run", and cameras
    // that aren't calibrated add no name.
    for (int slot = 0; const auto camera = DocGetCamera(slot); ++slot) {
      if (camera->Shown().calibrated) names.insert(camera->GetId() < kFirstOfRun ? "walk" : "run");
    }
    return names;
  }

  static constexpr int32_t kFirstOfRun = 11;
};

// Programs on the libraries have no window that would see to it when it is idle.
TEST_F(CallsThatPlayTakes, ReturnWithAllThatBelongsToTheTake) {
  // The order of the rows matters. DocSelect3DTake(0), for example, finds "walk" because walk.pt3
  // was opened before run.pt3.
  const struct {
    const char* what;
    std::function<void()> call;
    std::string played;
    bool is_3d;
  } calls[] = {
      {"open a recording", [&] { Open("walk.pt2"); }, "walk", false},
      {"another one", [&] { Open("run.pt2"); }, "run", false},
      {"trajectories of the first", [&] { Open("walk.pt3"); }, "walk", true},
      {"and of the second", [&] { Open("run.pt3"); }, "run", true},
      {"select trajectories", [] { DocSelect3DTake(0); }, "walk", true},
      {"play the recording", [] { DocSet2DDataActive(true); }, "walk", false},
      {"export",
       [&] { Export3DTakes(1, ProposeTakeExport(DataKind::kC3d, 1), folder_ / "run.c3d"); }, "run",
       true},
      {"play recordings", [] { DocPlayInEditMode(PlayedData::k2D); }, "run", false},
      {"load the one that was selected",
       [] {
         // Selecting alone changes nothing that is shown; the reload does.
         DocSelect2DTake(0, false);
         DocReload2DTake();
       },
       "walk", false},
      {"play its trajectories", [] { DocSet3DDataActive(true); }, "walk", true},
      {"capture, and play again",
       [] {
         // What is selected while capturing is shown once edit mode returns.
         SetAppMode(AppMode::kCapture);
         DocSelect2DTake(0, false);
         SetAppMode(AppMode::kEdit);
       },
       "walk", false},
      {"open a project", [&] { document_->OnOpenDocument(folder_ / "run.mcp"); }, "run", false},
      {"play its trajectories", [] { DocPlayInEditMode(PlayedData::k3D); }, "run", true},
      {"open another project", [&] { document_->OnOpenDocument(folder_ / "walk.mcp"); }, "walk",
       false},
      {"remove what is played", [] { DocRemove2DTake(0, true); }, "run", false},
  };
  for (const auto& [what, call, played, is_3d] : calls) {
    call();
    EXPECT_EQ(DocIs3DDataActive(), is_3d) << what;
    EXPECT_THAT(Shown(), ElementsAre(played)) << what;
  }
}

TEST_F(CallsThatPlayTakes, LeaveWhatIsSelectedUntilItIsPlayed) {
  // This order gives the indexes used below: recording 1 is "run", while trajectories 1 are
  // "walk".
  for (const char* const file : {"walk.pt2", "run.pt2", "run.pt3", "walk.pt3"}) Open(file);
  DocSelect2DTake(1, false);
  DocPlayInEditMode(PlayedData::k2D);
  EXPECT_THAT(Shown(), ElementsAre("run"));
  DocSelect3DTake(1);
  DocSet3DDataActive(true);
  EXPECT_THAT(Shown(), ElementsAre("walk"));
}

}  // namespace
