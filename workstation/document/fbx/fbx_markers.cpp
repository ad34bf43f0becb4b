#include "workstation/document/fbx/fbx_markers.h"

#include <cinttypes>

#include "workstation/document/fbx/fbx_take.h"
#include "workstation/document/fbx/fbx_text.h"

namespace {

constexpr char kFbxRootModel[] = R"(Model: "Model::C3D:optical", "Optical" {)";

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

  std::string zeros;
  for (int i = 0; i < 56; ++i) zeros += ",0";
  text.Line(8, "MARKERS: %d%s", take.GetMarkerCount(), zeros.c_str());
  zeros += ",0";
  text.Lines(8, {zeros, zeros, zeros, ",0"});
  text.Lines(8, {"RIGIDBODIES: 0", "RIGIDBODIES_2: ", "RIGIDBODIES_3: "});
  text.Line(8, "SETTINGS: %" PRId64 ",%" PRId64 ",%" PRId64 ",1,3", kFbxTick, take.GetStart(),
            take.GetStop());
  text.Line(4, "}");
}

// One segment for each marker, as long as the take.
void WriteFbxSegments(FbxText& text, const FbxTake& take) {
  const int count = take.GetMarkerCount();
  text.Line(16, "Segs: %d", count);
  for (int marker = 0; marker < count; ++marker) {
    text.Line(22, ",%d,%" PRId64 ",%" PRId64 ",%" PRId64 ",%" PRId64 ",0", marker, take.GetStart(),
              take.GetStop(), take.GetStart(), take.GetStop());
  }
  text.Line(16, "Markers: %d {", count);
  for (int marker = 0; marker < count; ++marker) {
    text.Line(20, "Marker: %d {", marker);
    text.Line(24, "Segs: 1,%d", marker);
    text.Lines(20, {"}", "MarkerDone: 0"});
  }
  text.Lines(16, {"}", "Rigidbodies: 0 {", "}"});
}

// Each curve begins with a key of its own at the first tick, so the samples begin at the second.
void WriteFbxMarkerCurve(FbxText& text, const std::string& name, int64_t start, int sample_count,
                         const std::function<CVector3(int sample)>& place) {
  text.Line(10, R"(Model: "Model::C3D:%s"{)", name.c_str());
  text.Transform([&](FbxChannel channel, Axis axis) {
    const int count = channel == FbxChannel::kTranslation ? sample_count : 0;
    text.BeginKeys(count + 1);
    text.PutNumber(kFbxTick);
    text.Put(channel == FbxChannel::kScaling ? ",1,U,a,n" : ",0,U,a,n");
    for (int sample = 0; sample < count; ++sample) {
      text.Put(",");
      text.PutKey(start + (sample + 2) * kFbxTick, Coordinate(place(sample), axis));
      text.WrapKeysBehind(sample);
    }
    text.EndLine();
  });
}

}  // namespace

void WriteFbxMarkerObjects(FbxText& text, const FbxTake& first_take) {
  WriteFbxOpticalRoot(text, first_take);
  for (int marker = 0; marker < first_take.GetMarkerCount(); ++marker) {
    OpenFbxMarkerModel(text, first_take.GetMarkerNames()[marker]);
    text.Line(8, "Properties60:  {");
    text.ModelProperties(first_take.GetPlaceInFirstFrame(marker), false);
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

void BeginFbxMarkerRelations(FbxText& text, const std::vector<std::string>& names) {
  for (const std::string& name : names) {
    OpenFbxMarkerModel(text, name);
    text.Line(4, "}");
  }
  text.Line(4, kFbxRootModel);
  text.Indent(8);
  text.Put("MODELMARKERS:");
  for (size_t count = 1; count <= names.size(); ++count) {
    text.Put(" \"Model::C3D:" + names[count - 1] + "\"");
    if (count % 6 == 0) {
      text.EndLine();
      text.Indent(8);
    }
    if (count < names.size()) text.Put(",");
  }
  text.EndLine();
  text.Lines(8, {"MODELRIGIDBODIES: ", "OpticalTakes:  {"});
}

void WriteFbxRawData(FbxText& text, const FbxTake& take, const std::function<void()>& marker_done) {
  text.Line(12, R"(Take: "%s" {)", take.GetName().c_str());
  text.Line(16, "Period: %" PRId64, kFbxTick);
  text.Line(16, "Start: %" PRId64, take.GetStart());
  text.Line(16, "Stop: %" PRId64, take.GetStop());
  text.Line(16, "AutoRegenerate: 1");
  text.Line(16, "RawSegs: %d", take.GetMarkerCount());
  for (int marker = 0; marker < take.GetMarkerCount(); ++marker) {
    text.Line(20, ",%" PRId64 ",%" PRId64 ",%d", take.GetStart(), kFbxTick, take.GetSampleCount());
    for (int sample = 0; sample < take.GetSampleCount(); ++sample) {
      const CVector3 place = take.GetPlace(marker, sample);
      text.Indent(20);
      for (const float value : {place.x, place.y, place.z}) {
        text.Put(",");
        text.PutValue(value);
      }
      text.EndLine();
    }
    marker_done();
  }
  WriteFbxSegments(text, take);
  text.Line(12, "}");
}

void EndFbxMarkerRelations(FbxText& text) {
  text.Line(8, "}");
  text.Line(4, "}");
}

void WriteFbxMarkerConnections(FbxText& text, const std::vector<std::string>& names) {
  text.Line(4, R"(Connect: "OO", "Model::C3D:optical", "Model::Scene")");
  for (const std::string& name : names) {
    text.Line(4, R"(Connect: "OO", "Model::C3D:%s", "Model::C3D:optical")", name.c_str());
  }
}

void WriteFbxMarkerCurves(FbxText& text, const FbxTake& take,
                          const std::function<void()>& marker_done) {
  text.Lines(8, {"; Model animation", "; ----------------------------------------------------"});
  WriteFbxMarkerCurve(text, "optical", take.GetStart(), 0, {});
  for (int marker = 0; marker < take.GetMarkerCount(); ++marker) {
    WriteFbxMarkerCurve(text, take.GetMarkerNames()[marker], take.GetStart(), take.GetSampleCount(),
                        [&](int sample) { return take.GetPlace(marker, sample); });
    marker_done();
  }
}
