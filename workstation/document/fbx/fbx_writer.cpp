/*
 * Fills in a template resource line by line: ordinary lines are copied, and a line that begins
 * with a known placeholder gives way to a section made from the document. The constructor first
 * settles which takes and models go in and under which names, and Write then emits them. The
 * sections refer to one another by name, so they share the lists made at the start. As one take is
 * current at a time, the sections open the takes anew when they need them.
 */
#include "workstation/document/fbx/fbx_writer.h"

#include <algorithm>
#include <cinttypes>
#include <map>
#include <string_view>
#include <utility>
#include <vector>

#include "workstation/base/export_report.h"
#include "workstation/base/resources.h"
#include "workstation/data/trajectories/track_stream_array.h"
#include "workstation/document/fbx/fbx_actor.h"
#include "workstation/document/fbx/fbx_markers.h"
#include "workstation/document/fbx/fbx_nulls.h"
#include "workstation/document/fbx/fbx_options.h"
#include "workstation/document/fbx/fbx_take.h"
#include "workstation/doors/doc.h"
#include "workstation/tracking/model/skeleton.h"

namespace {

class FbxFileWriter {
 public:
  FbxFileWriter(C3DTrackStreamArray& takes, CArchive& archive, const FbxOptions& options,
                const TakeSpan& span, ExportReport& report)
      : takes_(takes),
        options_(options),
        span_(options.take != FbxOptions::kAll ? span : TakeSpan{.frame_rate = span.frame_rate}),
        report_(report),
        text_(archive) {
    // Takes go before models: SelectModels looks its markers up in marker_names_, compares them
    // with the tracks of the take that SelectTakes left open, and adds to model_names_, which
    // SelectTakes overwrites.
    if (options.tracks) SelectTakes();
    if (options.skeletons) SelectModels();
  }

  void Write() {
    if (marker_count_ == 0 && !has_body_or_face_) return;
    // The first remark that isn't empty wins, and one that the report already holds is kept.
    for (const std::string& remark : {marker_remark_, model_names_.GetRemark(),
                                      take_name_list_.GetRemark(), nulls_.GetRemark()}) {
      if (report_.remark.empty()) report_.remark = remark;
    }
    std::string_view rest = FindResource("fbx/template.fbx");
    while (!rest.empty() && !rest.starts_with("<END>")) {
      // The line keeps its line break. With "ab", a break and "cd" left, find gives 2 and the line
      // has 3 characters. With "cd" left it gives npos, so the minimum is size() - 1 and the line
      // is the whole rest.
      const std::string_view line = rest.substr(0, std::min(rest.find('\n'), rest.size() - 1) + 1);
      rest.remove_prefix(line.size());
      WriteInPlaceOf(line);
    }
    // Asked after the loop, because WriteCurves is where the nulls get to see the takes. This goes
    // in front of an earlier remark instead of giving way to it.
    if (const std::string& model = nulls_.GetUnseenModel(); !model.empty()) {
      const std::string others = report_.remark.empty() ? "" : " " + report_.remark;
      report_.remark =
          "\"" + model + "\" wasn't found in the take, and stands still in the file." + others;
    }
  }

 private:
  // Progress is counted in the work of writing one marker once. Solving the models takes about as
  // long as writing each marker so often.
  static constexpr int kSolvingWork = 8;

  // The file declares the markers of the first one.
  void SelectTakes() {
    for (int take = 0; take < takes_.GetTakeCount(); ++take) {
      if (options_.take != FbxOptions::kAll && options_.take != take) continue;
      selected_takes_.push_back(take);
      marker_count_ += takes_.GetTakeTrackCount(take);
    }
    // From here on, selected_takes_ is empty exactly when marker_count_ is 0, which the sections
    // rely on. A take without trajectories stays selected if another one has some.
    if (marker_count_ == 0) return selected_takes_.clear();
    for (const int take : selected_takes_) {
      take_names_[take] = take_name_list_.Add(FbxName(takes_.GetTakeName(take)));
    }
    const FbxTake first = Open(selected_takes_.front());
    marker_names_ = first.GetMarkerNames();
    marker_remark_ = first.GetRemark();
    model_names_ = first.GetModelNames();
    frame_rate_ = first.GetSamples().GetRate();
  }

  void SelectModels() {
    std::vector<std::pair<std::shared_ptr<CSkeleton2>, std::string>> solved;
    // The index also counts the items of other types that are skipped, so options_.skeleton is a
    // place among all of them. A null pointer ends the loop.
    for (int index = 0; const auto model = DocHoldSkeleton(index); ++index) {
      if (model->GetTypeCode() != SceneItemType::kSkeleton) continue;
      if (options_.skeleton != FbxOptions::kAll && options_.skeleton != index) continue;
      const std::string name = NameModel(*model);
      // Whoever is switched off isn't solved, and the nulls would stand still.
      const bool is_solved = model->IsEnabled();
      if (is_solved) solved.emplace_back(model, name);
      // One that is switched off gets an actor, too. The actor's number is the count before it is
      // added, so the first has 0.
      if (FbxActor::Suits(*model)) {
        actors_.emplace_back(*model, CountActors(), NameMarkers(*model, name),
                             options_.ankle_marker_on_foot);
      }
      has_body_or_face_ =
          has_body_or_face_ || !actors_.empty() || (is_solved && model->IsFaceTemplate());
    }
    // Waits for the end of the loop: a prop gets a null only beside a body or a face, and that one
    // may come later in the document.
    if (!options_.skeleton_nulls || !has_body_or_face_) return;
    for (const auto& [model, name] : solved) nulls_.Add(model, name);
  }

  // Of a model's marker among the first take's trajectories; -1 when that has none.
  int FindTrajectory(CSkeleton2& model, size_t marker) const {
    // Looks for the very track that the model holds for this marker, and goes by names when it
    // holds none. The result indexes marker_names_ and GetTrackStream alike, so the first take
    // must still be current.
    const auto tracks = takes_.GetTracksOf(model);
    const C3DTrackStream* const wanted = marker < tracks.size() ? tracks[marker] : nullptr;
    for (int i = 0; i < std::ssize(marker_names_); ++i) {
      const C3DTrackStream* const track = takes_.GetTrackStream(i);
      if (wanted != nullptr ? track == wanted : IsNamedAfter(*track, model, marker)) return i;
    }
    return -1;
  }

  // Whoever is switched off has no trajectories, though the take holds them.
  bool IsNamedAfter(const C3DTrackStream& track, CSkeleton2& model, size_t marker) const {
    // The bounds check must precede GetMarkers()[marker], as NameModel asks for marker 0 even of a
    // model without markers. A track that belongs to some model isn't claimed by its name.
    return !model.IsEnabled() && marker < model.GetMarkers().size() &&
           takes_.FindModelOf(track) == nullptr && track.GetModelName() == model.GetName() &&
           track.GetMarkerName() == model.GetMarkers()[marker]->GetName();
  }

  // Taking the name from the first marker's trajectory gives the nulls the same model name as the
  // markers. Otherwise a new one is entered beside those of the take.
  std::string NameModel(CSkeleton2& model) {
    const int trajectory = FindTrajectory(model, 0);
    if (trajectory >= 0) return marker_names_[trajectory].model;
    return model_names_.Add(FbxName(model.GetName(), kLongestFbxModelName));
  }

  std::vector<FbxActor::Marker> NameMarkers(CSkeleton2& model, const std::string& name) const {
    std::vector<FbxActor::Marker> markers;
    for (const auto& marker : model.GetMarkers()) {
      // The size is the index of the marker at hand, since each pass adds exactly one.
      const int trajectory = FindTrajectory(model, markers.size());
      if (trajectory >= 0) {
        markers.push_back({marker_names_[trajectory].full, true});
      } else {
        markers.push_back({FbxName(name + "_" + marker->GetName()), false});
      }
    }
    return markers;
  }

  int CountActors() const { return static_cast<int>(actors_.size()); }

  // Every take is opened through here, so that its timecode is noticed. The flag never goes back
  // to false.
  FbxTake Open(int take) {
    FbxTake opened(takes_, take, span_);
    has_timecode_ = has_timecode_ || opened.HasTimecode();
    return opened;
  }

  // A marker counts 1 for its raw data, 1 more with curves and 8 more with nulls. With 10 markers
  // and both, the total is 100, and the raw data alone reach 0.1. Without markers this isn't
  // called, so the divisor isn't 0. The callback may throw to stop the export.
  void Advance(double work) {
    const int per_marker = 1 + options_.marker_curves + (nulls_.IsEmpty() ? 0 : kSolvingWork);
    work_done_ += work;
    report_.progress(std::min(work_done_ / (marker_count_ * per_marker), 1.0));
  }

  // A placeholder counts only at the start of a line, and the rest of that line is dropped with
  // it, break included.
  void WriteInPlaceOf(std::string_view line) {
    if (line.starts_with("<DEFINITIONS>")) return WriteDefinitions();
    if (line.starts_with("<OBJPROPS>")) return WriteObjects();
    if (line.starts_with("<RELATIONS>")) return WriteRelations();
    if (line.starts_with("<CONNECTIONS>")) return WriteConnections();
    // The negated flag prints as 1 without a timecode and as 0 with one.
    if (line.starts_with("<TIMEFORMAT>")) return text_.Line(8, "TimeFormat: %d", !has_timecode_);
    if (line.starts_with("<FRAMERATE>")) return text_.Line(8, R"(FrameRate: "%d")", frame_rate_);
    if (line.starts_with("<STARTSTOPSTEPTIME>")) {
      return text_.Lines(8, {R"(StartTime: "0")", R"(StopTime: "0")", R"(StepTime: "1")"});
    }
    if (line.starts_with("<ACTORVIS>")) return WriteActorVisibility();
    if (line.starts_with("<TAKES>")) return WriteTakes();
    text_.Put(line);
  }

  // Nulls aren't counted.
  void WriteDefinitions() {
    // One more for the root model that the markers belong to: a single take of 3 markers gives 4.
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
      WriteFbxMarkerObjects(text_, Open(selected_takes_.front()));
    }
    WriteActors(true);
    nulls_.WriteObjects(text_);
    text_.Line(0, "}");
  }

  // The objects need the content, while the relations repeat just the headers. Two loops keep the
  // marker sets ahead of the constraints.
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
        WriteFbxRawData(text_, Open(take), take_names_[take], [this] { Advance(1); });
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
    // A connection names the child first, then its parent, exactly as the objects section spelled
    // them.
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
    // Without takes the section is still written, with an empty current name.
    const std::string first_name =
        selected_takes_.empty() ? "" : take_names_[selected_takes_.front()];
    text_.Line(0, "Takes:  {");
    text_.Line(4, R"(Current: "%s")", first_name.c_str());
    for (const int take : selected_takes_) WriteTake(Open(take), take_names_[take]);
    text_.Put("}");  // The template ends the line.
  }

  void WriteTake(const FbxTake& take, const std::string& name) {
    text_.Line(4, R"(Take: "%s" {)", name.c_str());
    text_.Line(8, R"(FileName: "short.tak")");
    for (const char* const span : {"LocalTime", "ReferenceTime"}) {
      text_.Line(8, "%s: %" PRId64 ",%" PRId64, span, take.GetStart(), take.GetStop());
    }
    text_.Lines(8, {R"(Comments: "")", "TimeWarps:  {"});
    text_.Line(12, "Version: 100");
    text_.Lines(8, {"}", "LayerNames:  {"});
    text_.Lines(12, {"Version: 100", R"(LN: 1, "Layer  1")", "CurrentLayer: 0"});
    text_.Line(8, "}");
    if (options_.marker_curves) WriteFbxMarkerCurves(text_, take, [this] { Advance(1); });
    nulls_.WriteCurves(text_, take, takes_, [&] {
      // Spreads the solving over the samples: 40 markers and 200 samples give 1.6 a sample, 320 in
      // the end. The cast keeps the fraction, which whole numbers would cut to 1.
      Advance(static_cast<double>(kSolvingWork) * take.GetMarkerCount() / take.GetSampleCount());
    });
    text_.Line(4, "}");
  }

  C3DTrackStreamArray& takes_;
  const FbxOptions options_;
  const TakeSpan span_;
  ExportReport& report_;
  FbxText text_;

  std::vector<int> selected_takes_;        // none unless they have any trajectory
  std::map<int, std::string> take_names_;  // by take
  ExportNames take_name_list_{kLongestFbxName};
  int marker_count_ = 0;                      // of all of them
  std::vector<TrajectoryName> marker_names_;  // of the first
  std::string marker_remark_;
  ExportNames model_names_{kLongestFbxModelName};
  // The default stands when no take is selected.
  int frame_rate_ = 100;  // samples a second
  std::vector<FbxActor> actors_;
  FbxNulls nulls_;
  bool has_body_or_face_ = false;
  bool has_timecode_ = false;  // in any take that was current so far
  double work_done_ = 0;
};

}  // namespace

// Without a 3D take array nothing is written, not even the models, as the writer looks their
// tracks up in it.
void WriteFbxFile(DocumentAccess& document, CArchive& archive, const FbxOptions& options,
                  const TakeSpan& span, ExportReport& report) {
  if (C3DTrackStreamArray* const takes = document.Get3DTakes()) {
    FbxFileWriter(*takes, archive, options, span, report).Write();
  }
}
