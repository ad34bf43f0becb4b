#pragma once

#include <QDialog>
#include <functional>
#include <map>
#include <memory>
#include <vector>

class CAVSource;
class CLumoraCam;
class PropertyGrid;
class PropertyItem;
class QLabel;

// The settings of one video source, or of a marker camera that films the scene, beside the other
// windows. What the user changes counts at once.
class CAVPropertiesDlg : public QDialog {
 public:
  explicit CAVPropertiesDlg(QWidget* parent);

  // These only choose whose settings are shown; show() opens the window.
  void ShowSource(const std::shared_ptr<CAVSource>& source);
  void ShowCamera(const std::shared_ptr<CLumoraCam>& camera);
  // The rows go with it.
  void ClearTarget();
  // Lets go of a source that the document has no longer, and of a camera that no longer films.
  void ClearTargetIfGone();
  // The camera's frame rate, and with that the range of its exposure, was changed elsewhere.
  void FollowFrameRate();

 protected:
  void showEvent(QShowEvent* event) override;
  void hideEvent(QHideEvent* event) override;

 private:
  using Change = std::function<void(PropertyItem& row)>;

  // There are rows only while the window is open, because they are bound to the source's fields.
  void Refill();
  void AddMicrophoneRow(PropertyItem& settings);
  void AddSourceRows();
  void AddPlacementRows(PropertyItem& settings);
  void AddDeviceRows();
  void AddCameraRows();
  void AddCameraRateRows(PropertyItem& settings);
  void OnValueChanged(PropertyItem* row);
  void Reset();
  void LockRowsInTakes();

  std::shared_ptr<CAVSource> source_;  // at most one of the two is set
  std::shared_ptr<CLumoraCam> camera_;
  PropertyGrid* const grid_;
  QLabel* const empty_hint_;

  // Of the rows that are there now.
  std::map<PropertyItem*, Change> changes_;  // for those that do more than keep their value
  // They would interrupt a recording.
  std::vector<PropertyItem*> locked_in_takes_;
  PropertyItem* camera_rate_ = nullptr;
  PropertyItem* camera_exposure_ = nullptr;
};
