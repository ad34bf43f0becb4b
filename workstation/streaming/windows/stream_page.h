#pragma once

#include <string>

#include "workstation/ui/tool_page.h"

// The settings page "Stream", which was once called "Other": starts the stream, and says where it
// goes and what it carries.
class COtherParamPageDlg : public CToolPageDlg {
 public:
  enum ItemId {
    kModelTree = 1003,
    kMulticast = 1026,
    kUnicast = 1027,
    kStart = 1268,
    kProblem = 1269,
    kScale = 1270,
    kStopFirst = 1271,
    kFrameRate = 1565,
    kMarkerPositions = 1596,
    kRigidBodyData = 1597,
    kRightHanded = 1598,
    kLocalChildData = 1600,
    kLocalMarkerPositions = 1601,
    kPauseWhenMarkersMissing = 1604,
    kPauseWhenRigidBodyFails = 1605,
    kUnlabeledMarkers = 1606,
    kSkeletonAsRigidBodies = 1607,
    kRigidBodyMarkerPositions = 1608,
    kLocalAddress = 1648,
    kCommandPort = 1664,
    kDataPort = 1665,
    kMulticastAddress = 1666,
  };

  COtherParamPageDlg() : CToolPageDlg(SettingsPage::kStreaming) {}

  void UpdatePage(bool reset) override;
  void SerializePage(CMoCapArchive& archive) override;
  void SerializeAdditions(StoredSettings& fields) override;

 private:
  void Build(FormRows& rows) override;
  void BuildLocalAddress(FormRows& rows);
  void BuildModelTree(FormRows& rows);
  void OnInitDialog() override { ShowAnew(); }
  void OnLoad() override;

  void StartOrStop();
  // Fills the lists of addresses and models, then shows all values.
  void ShowAnew();
  void ShowModels();

  std::string problem_;  // why the last start failed
};
