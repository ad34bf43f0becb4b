#pragma once

#include <functional>
#include <memory>
#include <optional>
#include <set>
#include <vector>

#include "workstation/ui/form.h"
#include "workstation/view3d/objects/render_object.h"

class C3DMarker;
class C3DMarkerSet;

// How large all markers are drawn, in millimetres. Less than 1 changes nothing.
void SetMarkerDiameter(int millimetres);
int GetMarkerDiameter();
// While it is set, nothing hides a marker.
inline bool MarkersOnTop = false;

// One for each trajectory of the 3D take in memory, by its row in the marker list: where it is at
// the current frame, or nothing where it has no sample.
std::vector<std::optional<CVector3>> GetTrajectoryPositions();

class CRO3DMarkerDlg : public Form {
 public:
  static constexpr int kDiameterField = 1614;

  CRO3DMarkerDlg() : Form(395, "3D Markers") {}

 private:
  void Build(FormRows& rows) override;
};

// The markers of the current 3D frame or, while a 3D take drives the playback, its trajectories at
// the current frame.
class CRO3DMarkers : public CRenderObject {
 public:
  static constexpr RenderType kType = RenderType::kMarkers;

  CRO3DMarkers();

  bool Update() override;
  void Draw(gfx::Canvas& canvas, const C3DView& view) override;
  void DrawLabels(gfx::Canvas& canvas, const C3DView& view) override;
  // Hidden markers are picked too. A trajectory's id is its row in the marker list plus 1.
  std::unique_ptr<CSelectObject> PickInVolume(int& cursor, const PickVolume& volume) override;
  // The first that is hit, not the nearest.
  std::unique_ptr<CSelectObject> PickOnRay(const CVector3& origin,
                                           const CVector3& direction) override;

  TreeItems AddTreeItems(int window) const override;
  void SetItemChecked(int window, std::string_view item, bool checked) override;
  bool OwnsItem(std::string_view item) const override { return item == GetName(); }
  gfx::PackedColour GetItemColour(std::string_view) const override { return colour_; }
  void SetItemColour(std::string_view item, gfx::PackedColour colour) override;
  void OpenProperties(std::string_view item, QWidget* parent) override;

  // They stay hidden for as long as they keep their ids.
  void HideMarkers(const std::function<bool(const C3DMarker&)>& which);
  // Nothing is selected afterwards.
  void HideSelectedMarkers();
  void HideUnselectedMarkers();
  void ShowLabels(bool shown) { labels_ = shown; }
  bool AreLabelsShown() const { return labels_; }
  void ClearHiddenMarkers() { hidden_.clear(); }
  // From a set whose markers have the ids that picking gives them.
  void RemoveHiddenMarkers(C3DMarkerSet& markers) const;

 private:
  void FetchTrajectories();
  void FetchFrame();
  // The first at or behind the cursor whose position passes the test.
  std::unique_ptr<CSelectObject> PickFrom(int& cursor,
                                          const std::function<bool(const CVector3&)>& test);
  static void DrawDistance(gfx::Canvas& canvas, const C3DView& view, const CVector3& a,
                           const CVector3& b);

  gfx::Mesh dome_;
  gfx::PackedColour colour_ = 0xFFFFFF;
  bool labels_ = false;
  // The frame's markers are held here, since the reconstruction goes on while they are drawn.
  std::vector<std::shared_ptr<C3DMarker>> frame_;
  // One for each trajectory; nothing where it has no sample now.
  std::vector<std::optional<CVector3>> trajectory_positions_;
  bool shows_trajectories_ = false;
  std::set<int32_t> hidden_;  // ids, as picking gives them
  CRO3DMarkerDlg dialog_;
};
