#pragma once

#include <QPointF>
#include <memory>
#include <optional>
#include <span>
#include <string>
#include <vector>

#include "workstation/base/math3d.h"
#include "workstation/data/scene/scene_item.h"
#include "workstation/ui/main_window.h"
#include "workstation/view3d/views/followed_bone.h"

class CSkeleton2;

// The camera through which a 3D window looks, and how the mouse moves it. Points of the window are
// logical pixels. For the user interface's thread.
class C3DView : public CData {
 public:
  // The ids of the views that every window has.
  enum Preset : int { kFront, kLeft, kRight, kTop, kBack, kBottom, kUser, kPresetCount };

  struct Stance {
    CVector3 eye;
    CVector3 target;
    CVector3 up{0, 1, 0};
    float field_of_view = 0.6981317f;  // between top and bottom, radians
    float orthographic_height = 2;     // metres
  };
  struct Ray {
    CVector3 origin;
    CVector3 direction;  // unit length
  };

  explicit C3DView(int32_t id);

  SceneItemType GetTypeCode() const override { return SceneItemType::k3DView; }
  const std::string& GetName() const { return name_; }
  // Expires with the view; holding it keeps nothing alive.
  std::weak_ptr<C3DView> Watch() const { return itself_; }
  // Whether a camera's picture stands behind the scene.
  bool ShowsVideo() const;

  // Fits it to a window, or again to the one it has. False when what it looks through is gone.
  bool SetupProjection(int window_index, int width, int height);
  bool SetupProjection();
  int GetWindowIndex() const { return window_index_; }
  int GetWidth() const { return width_; }
  int GetHeight() const { return height_; }

  const CVector3& GetEye() const { return stance_.eye; }
  const CVector3& GetTarget() const { return stance_.target; }
  const Stance& GetStance() const { return stance_; }
  bool IsPerspective() const { return perspective_; }
  // Only the User view has the choice.
  void SetPerspective(bool on);
  // Takes over the other's eye, target and up.
  void LookAs(const C3DView& other);
  // With y up.
  void LookFrom(const CVector3& eye, const CVector3& target);
  // Back to where it began, in the present capture space.
  virtual void ResetEye();
  // Centres the skeleton's root, and steps back until all bones are in sight.
  void FrameSkeleton(const CSkeleton2& skeleton);
  // Keeps its direction, and has all points in sight and well apart. There must be some.
  void Frame(std::span<const CVector3> points);
  void SaveState() { saved_ = stance_; }
  void RestoreState();

  const CMatrix4& GetViewMatrix() const { return view_; }
  const CMatrix4& GetProjection() const { return projection_; }
  // From the view's axes to the world's.
  CMatrix4 GetViewOrientation() const;
  // The overlay space is 2 high and has its origin in the window's middle.
  CMatrix4 GetOverlayView() const { return CMatrix4::LookAt({0, 0, -10}, {}, {0, 1, 0}); }
  CMatrix4 GetOverlayProjection() const;

  // Nothing for a point behind the eye, or nearer or farther than the view shows. One that lies
  // beside the window has its place there.
  std::optional<QPointF> Project(const CVector3& point) const;
  Ray Unproject(QPointF point) const;

  // A drag of the mouse. The views from the top and the bottom don't move.
  void NavBegin(ViewDrag mode, QPointF point);
  void NavDrag(QPointF point);
  void NavEnd();
  bool IsNavigating() const { return drag_.has_value(); }
  // A notch is 120, and less does nothing.
  void NavWheel(int delta);
  void AutoRotateStep(bool clockwise);

  // Keeps its present offset from the bone, until that is gone. False for a view that can't move.
  virtual bool Follow(CBone2& bone);
  virtual void StopFollowing() { bone_.Unlink(); }
  bool IsFollowing() const { return bone_.IsLinked(); }
  // Once a frame: goes where the bone has gone.
  void FollowBone();

  // The eye flies round the closed path, 2 seconds from each point to the next.
  void SetEyePath(std::vector<CVector3> points);
  void SetEyeAnimation(bool on) { animating_ = on; }
  void AnimateEye(float time);

 protected:
  // Makes the matrices from the stance.
  virtual bool BuildMatrices();
  // Where a stance goes when the followed bone moves to this place.
  virtual Stance CarryAlong(const Stance& stance, const FollowedBone::Place& place) const;
  float GetAspect() const;
  std::shared_ptr<CBone2> GetFollowedBone() const { return bone_.GetBone(); }

  std::string name_;
  Stance stance_;
  Stance initial_;
  CMatrix4 view_;
  CMatrix4 projection_;
  FollowedBone::Place followed_;  // where the bone was last seen

 private:
  struct Drag {
    ViewDrag mode;
    QPointF start;
    QPointF last;
    Stance at_start;  // carried along by a followed bone
  };

  // Straight ahead at the start of the drag.
  CVector3 GetDragAxis() const;
  // On the plane through the target that faced the eye then.
  CVector3 OnPanPlane(QPointF point) const;
  void Orbit(QPointF moved);
  // Towards the target by so many metres, without reaching it or losing it from sight.
  void Approach(float step, float height_factor);

  const std::shared_ptr<C3DView> itself_{this, [](C3DView*) {}};
  int window_index_ = 0;
  int width_ = 0;
  int height_ = 0;
  bool perspective_;
  Stance saved_;
  std::optional<Drag> drag_;
  FollowedBone bone_;
  std::vector<CVector3> eye_path_;
  bool animating_ = false;
  std::optional<float> animation_start_;  // seconds
};
