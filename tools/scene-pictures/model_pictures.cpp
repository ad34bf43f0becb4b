/*
 * Sets up models in the 3D scene and saves pictures of them. The mannequin, the face and the props
 * are templates that a Showroom puts in the scene and takes out again at the end of the topic. The
 * stride uses the models of the project itself, and the character is loaded into the document and
 * deleted afterwards. The preview draws templates in a window of its own. In the scene, each topic
 * aims the view with LookFrom() before it saves.
 */
#include <QProcess>
#include <QTemporaryDir>

#include "tools/scene-pictures/sitting.h"
#include "workstation/document/mocap_doc.h"
#include "workstation/shell/frame/main_frame.h"
#include "workstation/tracking/model/skeleton.h"
#include "workstation/view3d/models/model_scene.h"
#include "workstation/view3d/models/skeleton_object.h"
#include "workstation/view3d/objects/registry.h"
#include "workstation/view3d/objects/scene_state.h"
#include "workstation/view3d/preview/helper_window.h"

namespace {

// Templates in place of the studio's models and markers, for as long as it exists.
class Showroom {
 public:
  Showroom() { ShowStudio(false); }
  ~Showroom() {
    // The objects leave the scene while models_ still holds their models; members are destroyed
    // only after this body.
    for (const auto& model : models_) RemoveModelObject(*model);
    ShowStudio(true);
  }

  // With another mesh than its own when one is named.
  CROSkeleton& Add(SkeletonTemplate id, const char* name, int mesh_id = 0) {
    // The reference into models_ is good only until the next Add(), which may move the elements.
    const auto& model = models_.emplace_back(LoadSkeletonTemplate(id));
    model->SetName(name);
    model->SetTrackCount(1);
    if (mesh_id != 0) model->mesh_id = mesh_id;
    return AddModelObject(model);
  }

 private:
  // Sets fixed states and doesn't remember earlier ones: after a Showroom both types and the frame
  // rate are shown, whatever they were before.
  static void ShowStudio(bool show) {
    for (const RenderType type : {RenderType::kSkeleton, RenderType::kMarkers}) {
      ShowRenderObjectType(type, show);
    }
    SceneDisplay.tracking_fps = show;
  }

  std::vector<std::shared_ptr<CSkeleton2>> models_;
};

}  // namespace

void PictureMannequin(Sitting& sitting) {
  Showroom showroom;
  CROSkeleton& mannequin = showroom.Add(SkeletonTemplate::kBody34Markers, "Mannequin");
  // The eye keeps a distance of 3 from the mannequin's axis and looks slightly down, from 1.1 to
  // 0.95. The first pair names the type that the others are converted to.
  for (const auto& [side, eye] : {std::pair{"front", CVector3{0, 1.1f, 3}},
                                  {"side", {3, 1.1f, 0}},
                                  {"back", {0, 1.1f, -3}}}) {
    sitting.LookFrom(eye, {0, 0.95f, 0});
    sitting.Save(QString("mannequin-") + side);
  }
  // Replaces the whole set, so masks that aren't named here go back to their defaults. A mask of
  // -1 has every bit set, one of 0 has none.
  mannequin.masks = {.bones = -1, .mesh = 0, .lines = -1};
  sitting.LookFrom({1.2f, 1.3f, 2.7f}, {0, 0.95f, 0});
  sitting.Save("mannequin-bones");
}

void PictureStride(Sitting& sitting) {
  for (const auto& model : DocHoldSkeletons()) {
    if (model->IsRigidBody()) continue;
    CROSkeleton& walker = *FindModelObject(*model);
    walker.masks.shadow = -1;
    SceneDisplay.tracking_fps = 0;
    const CVector3 hip = model->GetRootPosition();
    // The eye goes with the hip, wherever the model has walked to: a hip at (1, 1, 0) puts it at
    // (3.4, 1.9, 2.4).
    sitting.LookFrom(hip + CVector3{2.4f, 0.9f, 2.4f}, hip);
    sitting.Save("mannequin-stride");
    walker.masks.shadow = 0;
  }
}

void PictureFace(Sitting& sitting) {
  Showroom showroom;
  showroom.Add(SkeletonTemplate::kFace37Markers, "Face").masks.label = 0;
  sitting.LookFrom({0.25f, 0.4f, 0.5f}, {0, 0.35f, 0});
  sitting.Save("face");
}

void PictureProps(Sitting& sitting) {
  Showroom showroom;
  // Runs through -0.6, -0.2, 0.2 and 0.6, which centres the four props before the eye.
  float x = -0.6f;
  for (const auto& [name, mesh] :
       {std::pair{"Triangle", 244}, {"Stick", 245}, {"Ball", 298}, {"Gun", 299}}) {
    CROSkeleton& object = showroom.Add(SkeletonTemplate::kRigidBody, name, mesh);
    object.masks.label = 0;
    CSkeleton2& prop = *object.GetModel();
    prop.GetRootBone()->SetAllPoses({x, 1, 0}, QuaternionFromAxis({0, 1, 0}, 0.9f));
    prop.BumpReaders();
    x += 0.4f;
  }
  sitting.LookFrom({0, 1.7f, -1.9f}, {0, 1.1f, 0});
  sitting.Save("props");
}

void PictureCharacter(Sitting& sitting) {
  // Nothing is added to it; it only hides the studio until the end of the topic.
  const Showroom showroom;
  const QTemporaryDir folder;
  // Waits for the script to end, so its file is complete when it is loaded.
  QProcess::execute(KINETRA_CHARACTER_SCRIPT, {"0", folder.path()});
  static_cast<CMoCapDoc&>(CurrentDocument()).LoadFile(folder.filePath("Hero.x").toStdString());
  // Takes the loaded character to be the last skeleton of the document.
  const int character = DocGetSkeletonCount() - 1;
  sitting.LookFrom({1.2f, 1.3f, 2.9f}, {0, 0.95f, 0});
  sitting.Save("character");
  GetMainFrame()->OpenSkeletonShape(character);
  sitting.Save("character-shape");
  // Later topics use the same document and mustn't find the character in it.
  DocDeleteSkeleton(character);
}

void PicturePreview(Sitting& sitting) {
  C3DHelperWnd preview;
  preview.resize(480, 480);
  preview.show();
  // The page decides the view, the pose and the highlight as well as the file's name: 402 is saved
  // as "preview-402". Two of the pages share a template.
  for (const auto& [page, id] : {std::pair{189, SkeletonTemplate::kBody34Markers},
                                 {193, SkeletonTemplate::kBody34Markers},
                                 {402, SkeletonTemplate::kFace23Markers}}) {
    preview.LoadTemplate(id);
    preview.SetPageView(page);
    preview.SetPagePose(page);
    preview.SetPageHighlight(page);
    for (const float time : {0.0f, 2.3f}) preview.Update(time);  // the eye has come near by then
    preview.Render();
    sitting.Save(QString("preview-%1").arg(page), &preview);
  }
}
