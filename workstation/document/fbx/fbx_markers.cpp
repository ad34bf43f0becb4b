/*
 * Writes the trajectories of takes into an FBX text: the models, the relations with their raw
 * samples, the connections and the animation curves. Raw data is cut into runs at the gaps, and
 * the samples and the segment tables go through the same list of runs in the same order. Curves
 * are made from the seen samples alone, so a gap has no keys. The relations form one nested block:
 * it has to be begun, filled with the raw data of the takes, and ended, in that order.
 */
#include "workstation/document/fbx/fbx_markers.h"

#include <algorithm>
#include <cinttypes>
#include <string>
#include <utility>
#include <vector>

#include "workstation/document/fbx/fbx_take.h"
#include "workstation/document/fbx/fbx_text.h"

namespace {

// Opens a block, in the objects as in the relations, which a later line has to close.
constexpr char kFbxRootModel[] = R"(Model: "Model::C3D:optical", "Optical" {)";

// Leaves the model open; the caller writes the closing brace at the same indent.
void OpenFbxMarkerModel(FbxText& text, const std::string& name) {
  text.Line(4, R"(Model: "Model::C3D:%s", "OpticalMarker" {)", name.c_str());
}

void WriteFbxOpticalRoot(FbxText& text, const FbxTake& take) {
  text.Line(4, kFbxRootModel);
  text.Line(8, "Properties60:  {");
  text.Properties({{"MultiTake", "int", "1"}});
  text.ModelProperties({}, false);
  text.ModelSettings(true, "Marker", 'W');
  text.Line(8, R"(NAME: "Model__C3D_optical.seg")");

  // The count and 56 zeros make a line of 57 values. The next three lines start with a comma
  // because they continue the list, so they need 57 zeros each, and one more zero ends it: 4 * 57
  // + 1 = 229 values.
  std::string zeros;
  for (int i = 0; i < 56; ++i) zeros += ",0";
  text.Line(8, "MARKERS: %d%s", take.GetMarkerCount(), zeros.c_str());
  zeros += ",0";
  text.Lines(8, {zeros, zeros, zeros, ",0"});
  text.Lines(8, {"RIGIDBODIES: 0", "RIGIDBODIES_2: ", "RIGIDBODIES_3: "});
  text.Line(8, "SETTINGS: %" PRId64 ",%" PRId64 ",%" PRId64 ",1,3", take.GetPeriod(),
            take.GetStart(), take.GetStop());
  text.Line(4, "}");
}

// The raw data of one marker after the other: a piece for each run without a gap.
std::vector<std::vector<FbxTake::Run>> FindAllRuns(const FbxTake& take) {
  std::vector<std::vector<FbxTake::Run>> runs;
  for (int marker = 0; marker < take.GetMarkerCount(); ++marker) {
    // A marker that was never seen gets an empty list, which keeps the index equal to the
    // marker's.
    runs.push_back(take.FindRuns(marker));
  }
  return runs;
}

// Lists the segments twice: by number with their times, then by marker with the numbers it owns.
// Both loops count through the same lists, which is why the numbers agree. With two runs for the
// first marker and one for the second, their entries are "2,0,1" and "1,2".
void WriteFbxSegments(FbxText& text, const FbxTake& take,
                      const std::vector<std::vector<FbxTake::Run>>& all_runs, int count) {
  text.Line(16, "Segs: %d", count);
  for (int segment = 0; const auto& runs : all_runs) {
    for (const auto& [first, end] : runs) {
      const int64_t start = take.GetTime(first);
      // The end is one past the last sample, so a run of a single sample starts and stops at the
      // same time.
      const int64_t stop = take.GetTime(end - 1);
      text.Line(22, ",%d,%" PRId64 ",%" PRId64 ",%" PRId64 ",%" PRId64 ",0", segment++, start, stop,
                start, stop);
    }
  }
  text.Line(16, "Markers: %d {", take.GetMarkerCount());
  for (int segment = 0, marker = 0; const auto& runs : all_runs) {
    std::string segments = std::to_string(runs.size());
    for (size_t i = 0; i < runs.size(); ++i) segments.append(",").append(std::to_string(segment++));
    text.Line(20, "Marker: %d {", marker++);
    text.Line(24, "Segs: %s", segments.c_str());
    text.Lines(20, {"}", "MarkerDone: 0"});
  }
  text.Lines(16, {"}", "Rigidbodies: 0 {", "}"});
}

// Where the curve goes into, through or out of a gap. Its slope beside the gap would be that of the
// way across, and pull the marker off its path before it is lost.
bool IsBesideGap(const std::vector<std::pair<int, CVector3>>& places, int key) {
  constexpr int kBridged = 2;  // samples from one key to the next when a single one is missing
  // Checks the steps before the key, after it, and the one beyond. With keys at samples 0, 1, 2,
  // 6, 7 and 8 the step from 2 to 6 is too long, so the keys at 1, 2 and 6 are beside the gap and
  // the others aren't.
  for (int i = std::max(key - 1, 0); i <= key + 1 && i + 1 < std::ssize(places); ++i) {
    if (places[i + 1].first - places[i].first > kBridged) return true;
  }
  return false;
}

void WriteFbxMarkerCurve(FbxText& text, const std::string& name, const FbxTake& take,
                         const std::vector<std::pair<int, CVector3>>& places) {
  text.Line(10, R"(Model: "Model::C3D:%s"{)", name.c_str());
  text.Transform([&](FbxChannel channel, Axis axis) {
    if (channel != FbxChannel::kTranslation || places.empty()) {
      // The comparison prints as 1 for scaling and 0 otherwise. A marker without places has no
      // keys in its translation either.
      return text.Line(24, "Default: %d", channel == FbxChannel::kScaling);
    }
    text.BeginKeys(static_cast<int>(places.size()));
    for (int key = 0; const auto& [sample, place] : places) {
      text.PutKey(take.GetTime(sample), Coordinate(place, axis), IsBesideGap(places, key++));
    }
    text.EndKeys();
  });
}

// Of the samples in which it was seen.
std::vector<std::pair<int, CVector3>> FindPlaces(const FbxTake& take, int marker) {
  std::vector<std::pair<int, CVector3>> places;
  places.reserve(take.GetSampleCount());
  for (int sample = 0; sample < take.GetSampleCount(); ++sample) {
    if (const auto place = take.FindPlace(marker, sample)) places.emplace_back(sample, *place);
  }
  return places;
}

}  // namespace

void WriteFbxMarkerObjects(FbxText& text, const FbxTake& first_take) {
  WriteFbxOpticalRoot(text, first_take);
  for (int marker = 0; marker < first_take.GetMarkerCount(); ++marker) {
    OpenFbxMarkerModel(text, first_take.GetMarkerNames()[marker].full);
    text.Line(8, "Properties60:  {");
    const auto places = FindPlaces(first_take, marker);
    // The model stands where its marker was first seen, which may be after the first sample, or at
    // the origin if it never was.
    text.ModelProperties(places.empty() ? CVector3{} : places.front().second, false);
    text.Properties({{"Look", "enum"},
                     {"Size", "double", "100"},
                     {"Color", "ColorRGB", "0.3,0.9,1"},
                     {"IKPivot", "Vector3D", "0,0,0"},
                     {"IKSync", "bool", "1"},
                     {"DrawLink", "bool", "1"},
                     {"ShowLabel", "bool"},
                     {"ShowReach", "bool", "1"},
                     {"Occlusion", "Occlusion", "0", "A+"}});
    text.ModelSettings(false, "Marker", 'W');
    text.Line(8, "MakerSizeVersion: 201");
    text.Line(4, "}");
  }
}

// Leaves the root's model and its takes open, for WriteFbxRawData to fill and
// EndFbxMarkerRelations to close.
void BeginFbxMarkerRelations(FbxText& text, const std::vector<TrajectoryName>& names) {
  for (const TrajectoryName& name : names) {
    OpenFbxMarkerModel(text, name.full);
    text.Line(4, "}");
  }
  text.Line(4, kFbxRootModel);
  text.Indent(8);
  text.Put("MODELMARKERS:");
  // Counting from 1 breaks the line after the sixth name. The comma comes after the break, so it
  // starts the line of the seventh.
  for (size_t count = 1; count <= names.size(); ++count) {
    text.Put(" \"Model::C3D:" + names[count - 1].full + "\"");
    if (count % 6 == 0) {
      text.EndLine();
      text.Indent(8);
    }
    if (count < names.size()) text.Put(",");
  }
  text.EndLine();
  text.Lines(8, {"MODELRIGIDBODIES: ", "OpticalTakes:  {"});
}

void WriteFbxRawData(FbxText& text, const FbxTake& take, const std::string& take_name,
                     const std::function<void()>& marker_done) {
  // The runs are found ahead of the writing because their total stands before the first of them.
  const auto all_runs = FindAllRuns(take);
  int count = 0;
  for (const auto& runs : all_runs) count += static_cast<int>(runs.size());

  text.Line(12, R"(Take: "%s" {)", take_name.c_str());
  text.Line(16, "Period: %" PRId64, take.GetPeriod());
  text.Line(16, "Start: %" PRId64, take.GetStart());
  text.Line(16, "Stop: %" PRId64, take.GetStop());
  text.Line(16, "AutoRegenerate: 1");
  text.Line(16, "RawSegs: %d", count);
  for (int marker = 0; marker < take.GetMarkerCount(); ++marker) {
    for (const auto& [first, end] : all_runs[marker]) {
      text.Line(20, ",%" PRId64 ",%" PRId64 ",%d", take.GetTime(first), take.GetPeriod(),
                end - first);
      for (int sample = first; sample < end; ++sample) {
        // A run holds only samples for which FindPlace gave a place, so the fallback doesn't come
        // into use.
        const CVector3 place = take.FindPlace(marker, sample).value_or(CVector3{});
        text.Indent(20);
        for (const float value : {place.x, place.y, place.z}) {
          text.Put(",");
          text.PutValue(value);
        }
        text.EndLine();
      }
    }
    // Also called for a marker without runs, so the number of calls is the number of markers.
    marker_done();
  }
  WriteFbxSegments(text, take, all_runs, count);
  text.Line(12, "}");
}

void EndFbxMarkerRelations(FbxText& text) {
  text.Line(8, "}");
  text.Line(4, "}");
}

void WriteFbxMarkerConnections(FbxText& text, const std::vector<TrajectoryName>& names) {
  text.Line(4, R"(Connect: "OO", "Model::C3D:optical", "Model::Scene")");
  for (const TrajectoryName& name : names) {
    text.Line(4, R"(Connect: "OO", "Model::C3D:%s", "Model::C3D:optical")", name.full.c_str());
  }
}

void WriteFbxMarkerCurves(FbxText& text, const FbxTake& take,
                          const std::function<void()>& marker_done) {
  text.Lines(8, {"; Model animation", "; ----------------------------------------------------"});
  // Without places the root stays constant in all channels; it doesn't count for marker_done.
  WriteFbxMarkerCurve(text, "optical", take, {});
  for (int marker = 0; marker < take.GetMarkerCount(); ++marker) {
    WriteFbxMarkerCurve(text, take.GetMarkerNames()[marker].full, take, FindPlaces(take, marker));
    marker_done();
  }
}
