/*
 * Gives the document models to track, from model files or made from the default scene. For that
 * scene, a skeleton and a rigid body are built from the marker positions that the scene itself
 * defines, and then the tracker is started. Any other scene adds no models.
 */
#include "tools/common/models.h"

#include <algorithm>
#include <fstream>
#include <memory>
#include <nlohmann/json.hpp>
#include <string_view>
#include <variant>

#include "tools/common/scene_file.h"
#include "tools/simulated-cameras/default_scene.h"
#include "workstation/base/archive.h"
#include "workstation/data/scene/marker_set_3d.h"
#include "workstation/document/mocap_doc.h"
#include "workstation/tracking/files/model_file.h"
#include "workstation/tracking/setup/model_setup.h"
#include "workstation/tracking/tracker.h"

namespace {

// By what the file says, wherever it lies, whoever films it and in whatever light.
bool IsDefaultScene(const std::string& path) {
  // A file that can't be parsed gives a value that is no object, so it is left alone below and
  // doesn't equal the default scene.
  std::ifstream file(path);
  nlohmann::json scene = nlohmann::json::parse(file, nullptr, /*allow_exceptions=*/false);
  nlohmann::json default_scene = nlohmann::json::parse(simulated_cameras::kDefaultScene);
  for (nlohmann::json* const either : {&scene, &default_scene}) {
    if (!either->is_object()) continue;
    // Erasing a key that isn't there does nothing, so either scene may lack these.
    either->erase("video_cameras");
    either->erase("light");
  }
  return scene == default_scene;
}

// The result refers into `scene`, which must outlive it. A name that isn't found makes `at` throw,
// and a shape of another type makes `std::get` throw.
template <class Shape>
const Shape& ShapeOf(const simulated_cameras::Scene& scene, std::string_view name) {
  const auto item = std::ranges::find(scene.items, name, &simulated_cameras::SceneItem::name);
  return std::get<Shape>(scene.items.at(item - scene.items.begin()).shape);
}

void AddModelOf(const std::vector<simulated_cameras::Vector3>& positions, const std::string& name,
                MadeModel (*make)(const std::string&, const C3DMarkerSet&)) {
  C3DMarkerSet frame;
  for (const simulated_cameras::Vector3& position : positions) {
    // Markers are numbered from 1 in the order of their positions.
    frame.AddMarker(std::make_shared<C3DMarker>(frame.GetCount() + 1, ToWorkstation(position)));
  }
  const MadeModel made = make(name, frame);
  if (made.model == nullptr) throw ArchiveDataError(made.problem);
  DocAddSkeleton(made.model);
}

}  // namespace

void LoadModels(CMoCapDoc& document, const std::vector<std::string>& paths) {
  // Files are checked and loaded one by one, so those before a refused name are already in the
  // document.
  for (const std::string& path : paths) {
    if (!IsModelFileName(path)) {
      throw ArchiveDataError(
          "\"" + path + "\" is no skeleton (.skl), rigid body (.rgb) or face template (.fct).");
    }
    document.LoadFile(path);
  }
}

void AddSceneModels(const std::string& scene_path) {
  const simulated_cameras::Scene scene = ReadSceneFile(scene_path);
  if (!IsDefaultScene(scene_path)) return;
  // The scene's hidden T-pose is that of the person who walks in it.
  AddModelOf(ShapeOf<simulated_cameras::Person>(scene, "t-pose").MarkersAt(0), "person",
             MakeSkeleton);
  AddModelOf(ShapeOf<simulated_cameras::Body>(scene, "rigid-body").markers, "rigid-body",
             MakeRigidBody);
  // Started last, when both models have been added.
  GetTracker().Start();
}
