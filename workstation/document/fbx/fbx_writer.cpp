#include "workstation/document/fbx/fbx_writer.h"

#include <algorithm>
#include <cinttypes>
#include <string_view>
#include <vector>

#include "workstation/base/mocap_archive.h"
#include "workstation/base/resources.h"
#include "workstation/data/trajectories/track_stream_array.h"
#include "workstation/document/fbx/fbx_actor.h"
#include "workstation/document/fbx/fbx_markers.h"
#include "workstation/document/fbx/fbx_nulls.h"
#include "workstation/document/fbx/fbx_take.h"
#include "workstation/doors/doc.h"
#include "workstation/tracking/model/skeleton.h"

namespace {

class FbxFileWriter {
 public:
  FbxFileWriter(C3DTrackStreamArray& takes, CMoCapArchive& archive)
      : takes_(takes), archive_(archive), text_(archive) {
    if (archive.fbx_export_tracks) SelectTakes();
    if (archive.fbx_export_skeletons) SelectModels();
    const int first_frame = archive.fbx_take >= 0 ? archive.export_first_frame : 0;
    has_timecode_ = takes.GetFrameTimecode(first_frame).valid;
  }

  void Write() {
    if (marker_count_ == 0 && !has_body_or_face_) return;
    std::string_view rest = FindResource("fbx/template.fbx");
    while (!rest.empty() && !rest.starts_with("<END>")) {
      const std::string_view line = rest.substr(0, std::min(rest.find('\n'), rest.size() - 1) + 1);
      rest.remove_prefix(line.size());
      WriteInPlaceOf(line);
    }
  }

 private:
  // Progress is counted in the work of writing one marker once. Solving the models takes about as
  // long as writing each marker so often.
  static constexpr int kSolvingWork = 8;

  void SelectTakes() {
    for (int take = 0; take < takes_.GetTakeCount(); ++take) {
      if (archive_.fbx_take != -1 && archive_.fbx_take != take) continue;
      selected_takes_.push_back(take);
      marker_count_ += takes_.GetTakeTrackCount(take);
    }
    if (marker_count_ == 0) selected_takes_.clear();
  }

  void SelectModels() {
    std::vector<std::shared_ptr<CSkeleton2>> selected;
    for (int index = 0; const auto model = DocHoldSkeleton(index); ++index) {
      if (model->GetTypeCode() != SceneItemType::kSkeleton) continue;
      if (archive_.fbx_skeleton != -1 && archive_.fbx_skeleton != index) continue;
      selected.push_back(model);
      if (FbxActor::Suits(*model)) {
        actors_.emplace_back(*model, CountActors(), archive_.fbx_ankle_marker_on_foot);
      }
      has_body_or_face_ = has_body_or_face_ || !actors_.empty() || model->IsFaceTemplate();
    }
    if (!archive_.fbx_skeleton_nulls || !has_body_or_face_) return;
    for (const auto& model : selected) nulls_.Add(model);
  }

  int CountActors() const { return static_cast<int>(actors_.size()); }

  FbxTake Open(int take) {
    FbxTake opened(takes_, take, archive_);
    has_timecode_ = has_timecode_ || opened.HasTimecode();
    return opened;
  }

  void Advance(double work) {
    const int per_marker = 1 + archive_.fbx_marker_curves + (nulls_.IsEmpty() ? 0 : kSolvingWork);
    work_done_ += work;
    archive_.export_progress(std::min(work_done_ / (marker_count_ * per_marker), 1.0));
  }

  void WriteInPlaceOf(std::string_view line) {
    if (line.starts_with("<DEFINITIONS>")) return WriteDefinitions();
    if (line.starts_with("<OBJPROPS>")) return WriteObjects();
    if (line.starts_with("<RELATIONS>")) return WriteRelations();
    if (line.starts_with("<CONNECTIONS>")) return WriteConnections();
    if (line.starts_with("<TIMEFORMAT>")) return text_.Line(8, "TimeFormat: %d", !has_timecode_);
    if (line.starts_with("<STARTSTOPSTEPTIME>")) {
      return text_.Lines(8, {R"(StartTime: "0")", R"(StopTime: "0")", R"(StepTime: "1")"});
    }
    if (line.starts_with("<ACTORVIS>")) return WriteActorVisibility();
    if (line.starts_with("<TAKES>")) return WriteTakes();
    text_.Put(line);
  }

  // Nulls aren't counted.
  void WriteDefinitions() {
    const int models = marker_count_ > 0 ? marker_count_ + 1 : 0;
    text_.Line(0, "Definitions:  {");
    text_.Line(4, "Count: %d", models + 2 * CountActors());
    for (const auto& [type, count] : {std::pair("Model", models),
                                      {"MarkerSet", CountActors()},
                                      {"Constraint", CountActors()}}) {
      if (count == 0) continue;
      text_.Line(4, R"(ObjectType: "%s" {)", type);
      text_.Line(8, "Count: %d", count);
      text_.Line(4, "}");
    }
    text_.Line(0, "}");
  }

  void WriteObjects() {
    text_.Line(0, "Objects:  {");
    if (!selected_takes_.empty()) {
      const FbxTake first = Open(selected_takes_.front());
      marker_names_ = first.GetMarkerNames();
      WriteFbxMarkerObjects(text_, first);
    }
    WriteActors(true);
    nulls_.WriteObjects(text_);
    text_.Line(0, "}");
  }

  void WriteActors(bool with_content) {
    for (const FbxActor& actor : actors_) {
      text_.Line(4, R"(MarkerSet: "%s", "MarkerSet" {)", actor.GetMarkerSetName().c_str());
      if (with_content) actor.WriteMarkerSet(text_);
      text_.Line(4, "}");
    }
    for (const FbxActor& actor : actors_) {
      text_.Line(4, R"(Constraint: "%s", "Actor" {)", actor.GetName().c_str());
      if (with_content) actor.WriteConstraint(text_, marker_count_ > 0);
      text_.Line(4, "}");
    }
  }

  void WriteRelations() {
    text_.Line(0, "Relations:  {");
    if (!selected_takes_.empty()) {
      BeginFbxMarkerRelations(text_, marker_names_);
      for (const int take : selected_takes_) {
        WriteFbxRawData(text_, Open(take), [this] { Advance(1); });
      }
      EndFbxMarkerRelations(text_);
    }
    WriteActors(false);
    nulls_.WriteRelations(text_);
    text_.Line(0, "}");
  }

  void WriteConnections() {
    text_.Line(0, "Connections:  {");
    if (!selected_takes_.empty()) WriteFbxMarkerConnections(text_, marker_names_);
    for (const FbxActor& actor : actors_) actor.WriteSlotConnections(text_);
    for (const FbxActor& actor : actors_) {
      text_.Line(4, R"(Connect: "OO", "%s", "%s")", actor.GetMarkerSetName().c_str(),
                 actor.GetName().c_str());
    }
    nulls_.WriteConnections(text_);
    text_.Line(0, "}");
  }

  void WriteActorVisibility() {
    for (const FbxActor& actor : actors_) {
      text_.Line(8, "ACTOR_VISIBILITY:  {");
      text_.Line(12, R"(ACTOR: "%s")", actor.GetName().c_str());
      text_.Lines(12, {"MESH: 1", "BONE: 1", "PIVOT: 0"});
      text_.Line(8, "}");
    }
  }

  void WriteTakes() {
    const std::string first_name =
        selected_takes_.empty() ? "" : FbxName(takes_.GetTakeName(selected_takes_.front()));
    text_.Line(0, "Takes:  {");
    text_.Line(4, R"(Current: "%s")", first_name.c_str());
    for (const int take : selected_takes_) WriteTake(Open(take));
    text_.Put("}");  // The template ends the line.
  }

  void WriteTake(const FbxTake& take) {
    text_.Line(4, R"(Take: "%s" {)", take.GetName().c_str());
    text_.Line(8, R"(FileName: "short.tak")");
    for (const char* const span : {"LocalTime", "ReferenceTime"}) {
      text_.Line(8, "%s: %" PRId64 ",%" PRId64, span, take.GetStart(), take.GetStop());
    }
    text_.Lines(8, {R"(Comments: "")", "TimeWarps:  {"});
    text_.Line(12, "Version: 100");
    text_.Lines(8, {"}", "LayerNames:  {"});
    text_.Lines(12, {"Version: 100", R"(LN: 1, "Layer  1")", "CurrentLayer: 0"});
    text_.Line(8, "}");
    if (archive_.fbx_marker_curves) WriteFbxMarkerCurves(text_, take, [this] { Advance(1); });
    nulls_.WriteCurves(text_, take, takes_, [&] {
      Advance(static_cast<double>(kSolvingWork) * take.GetMarkerCount() / take.GetSampleCount());
    });
    text_.Line(4, "}");
  }

  C3DTrackStreamArray& takes_;
  CMoCapArchive& archive_;
  FbxText text_;

  std::vector<int> selected_takes_;        // none unless they have any trajectory
  int marker_count_ = 0;                   // of all of them
  std::vector<std::string> marker_names_;  // of the first
  std::vector<FbxActor> actors_;
  FbxNulls nulls_;
  bool has_body_or_face_ = false;
  bool has_timecode_ = false;  // in any take that was current so far
  double work_done_ = 0;
};

}  // namespace

void WriteFbxFile(DocumentAccess& document, CMoCapArchive& archive) {
  if (C3DTrackStreamArray* const takes = document.Get3DTakes()) {
    FbxFileWriter(*takes, archive).Write();
  }
}
