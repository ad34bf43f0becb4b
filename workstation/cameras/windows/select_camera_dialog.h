#pragma once

#include <cstdint>
#include <optional>
#include <vector>

#include "workstation/cameras/camera_selection.h"
#include "workstation/ui/form.h"

// The connected cameras with check boxes; OK makes the checked ones the active cameras. The list
// follows cameras that come and go. Run it with DoModal.
class CSelectCameraDlg : public Form {
 public:
  static constexpr int kList = 1000;
  static constexpr int kNote = 1001;
  static constexpr int kAllButton = 1002;
  static constexpr int kNoneButton = 1003;

  // The cameras with these ids are checked. Without ids: those in use, else all.
  explicit CSelectCameraDlg(const std::vector<int32_t>* ids = nullptr);

 private:
  void Build(FormRows& rows) override;
  void OnInitDialog() override;
  void OnLoad() override;
  bool OnOK() override;

  void FollowConnectedCameras();
  // The user's choice stays for the cameras that were in the list before.
  void ShowList(const CameraChoices& before);
  void CheckAll(bool checked);
  QString DescribeChoice() const;

  std::optional<std::vector<int32_t>> proposed_;
  CameraChoices choices_;
  const CameraSearch search_;
};
