#pragma once

#include <QColor>
#include <QPoint>
#include <array>
#include <memory>
#include <span>
#include <string>
#include <string_view>
#include <vector>

#include "workstation/base/math3d.h"
#include "workstation/gfx/canvas.h"
#include "workstation/view3d/selection/select_object.h"

class C3DView;
class QWidget;

inline constexpr int kSceneWindowCount = 4;
inline constexpr int kAllWindows = -1;  // in place of a window's index

// Bit w is set when window w shows a thing.
using WindowMask = int;
inline WindowMask MaskOf(int window) { return window < 0 ? -1 : 1 << window; }
// With kAllWindows: whether any window does.
inline bool HasWindow(WindowMask mask, int window) { return (mask & MaskOf(window)) != 0; }
inline bool IsInNoWindow(WindowMask mask) { return (mask & ((1 << kSceneWindowCount) - 1)) == 0; }
inline WindowMask WithWindow(WindowMask mask, int window, bool on) {
  return on ? mask | MaskOf(window) : mask & ~MaskOf(window);
}

// What render objects need of a 3D window.
class SceneWindow {
 public:
  virtual ~SceneWindow() = default;
  virtual int GetWindowIndex() const = 0;
  virtual const C3DView* GetCurrentView() const = 0;
  // Those behind the presets.
  virtual std::span<const std::unique_ptr<C3DView>> GetAddedViews() const { return {}; }
  // Visible, and wider and higher than 10 pixels.
  virtual bool IsDrawable() const = 0;
};

enum class RenderType : int {
  kBackground = 0,
  kVideo = 1,
  kFloor = 3,
  kSkeleton = 6,
  kMarkers = 7,
  kRays = 8,
  kAxis = 11,
  kSelector = 12,
  kMover = 13,
  kRotator = 14,
  kScaler = 15,
  kFrustums = 16,
  kCalibrationLines = 18,
  kCaptureVolume = 20,
  kLogo = 23,
};

// An object's lines in the tree of the "Display" page: its name, and its parts below.
struct TreeItems {
  struct Part {
    std::string text;
    bool checked = false;
  };
  std::string name{};  // empty for an object that has no lines
  std::vector<Part> parts{};
  bool expanded = true;
};

// What lies behind a rectangle in a window.
struct PickVolume {
  bool Contains(const CVector3& point) const;

  std::array<CPlane, 4> planes;  // their normals point inwards
};

// Anything that the 3D windows draw. The registry owns them all, see registry.h.
class CRenderObject {
 public:
  // The background is drawn first, then the video and the floor, then all that stands on it, and
  // last what is translucent or in front of the scene.
  enum class Layer { kBackground, kVideo, kFloor, kScene, kFront };

  CRenderObject(RenderType type, std::string name, Layer layer = Layer::kScene)
      : type_(type), name_(std::move(name)), layer_(layer) {}
  CRenderObject(const CRenderObject&) = delete;
  CRenderObject& operator=(const CRenderObject&) = delete;
  virtual ~CRenderObject() = default;

  RenderType GetType() const { return type_; }
  const std::string& GetName() const { return name_; }
  Layer GetLayer() const { return layer_; }
  // Null for a shared object, but for the frustums.
  const SceneWindow* GetOwningWindow() const { return owning_window_; }
  void SetOwningWindow(const SceneWindow* window) { owning_window_ = window; }
  bool HasOverlayLabels() const { return overlay_labels_; }

  // An object that fails isn't registered.
  virtual bool Create() { return true; }
  // Whether it is drawn in a view of this kind.
  virtual bool SuitsView(const C3DView&) const { return true; }
  // One for all windows, or one for each.
  virtual bool IsShared() const { return true; }
  // Once a frame, before any window draws it; false ends the frame.
  virtual bool Update() { return true; }
  // The canvas has the view's camera, or with UsesOverlaySpace its overlay's.
  virtual void Draw(gfx::Canvas& canvas, const C3DView& view) = 0;
  virtual bool UsesOverlaySpace(const C3DView&) const { return false; }
  // With HasOverlayLabels: in the overlay space, after all objects are drawn.
  virtual void DrawLabels(gfx::Canvas&, const C3DView&) {}

  // For the tools; null when nothing is hit.
  // The first item at or behind the cursor that lies inside. The cursor is moved to it.
  virtual std::unique_ptr<CSelectObject> PickInVolume(int& /*cursor*/, const PickVolume&) {
    return nullptr;
  }
  virtual std::unique_ptr<CSelectObject> PickAtPoint(QPoint, const SceneWindow&) { return nullptr; }
  virtual std::unique_ptr<CSelectObject> PickOnRay(const CVector3& /*origin*/,
                                                   const CVector3& /*direction*/) {
    return nullptr;
  }

  // For the "Display" page. Items are known by their texts; the window may be kAllWindows.
  virtual TreeItems AddTreeItems(int /*window*/) const { return {name_}; }
  virtual void SetItemChecked(int /*window*/, std::string_view /*item*/, bool /*checked*/) {}
  // Whether the item's colour can be chosen.
  virtual bool OwnsItem(std::string_view /*item*/) const { return false; }
  virtual gfx::PackedColour GetItemColour(std::string_view /*item*/) const { return 0xFFFFFF; }
  virtual void SetItemColour(std::string_view /*item*/, gfx::PackedColour) {}
  // Lets it stay visible against the background.
  virtual void OnBackgroundColour(gfx::PackedColour) {}
  virtual void OpenProperties(std::string_view /*item*/, QWidget* /*parent*/) {}

 protected:
  // Nothing between points closer than about 3 mm.
  static void DrawLine(gfx::Canvas& canvas, const gfx::Style& style, const CVector3& from,
                       const CVector3& to);
  // These write at a point of the world, and nothing when the view can't see it. The labels show
  // 12 characters at most.
  // So many pixels to the right of the point.
  static void DrawText3D(gfx::Canvas& canvas, const C3DView& view, const CVector3& point,
                         int indent, gfx::Text text);
  // Above the point, on a box of the object's material. For DrawLabels.
  void DrawBoxedLabel(gfx::Canvas& canvas, const C3DView& view, const CVector3& point,
                      const QString& text) const;
  // To the right of the point, on a cyan bar. For Draw in the view's camera.
  static void DrawTaggedLabel(gfx::Canvas& canvas, const C3DView& view, const CVector3& point,
                              const QString& text);

  // Grey, since coloured things tell a state: red ones aren't seen by the cameras.
  gfx::Material material_ = gfx::InitMaterial({0.5f, 0.56f, 0.7f, 0.4f}, gfx::Glow::kFull);
  bool overlay_labels_ = false;

 private:
  RenderType type_;
  std::string name_;
  Layer layer_;
  const SceneWindow* owning_window_ = nullptr;
};

gfx::PackedColour PackColour(const QColor& colour);
QColor UnpackColour(gfx::PackedColour colour);
