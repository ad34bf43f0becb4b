#pragma once

#include <optional>

#include "workstation/tracking/trajectorize_options.h"
#include "workstation/ui/form.h"

// Asks how 2D takes are to be trajectorized; to be run by DoModal.
class CRecord3DTrackDlg : public Form {
 public:
  enum Control : int {
    kWhat = 1477,
    kFrameRate = 1441,
    kFillGaps = 1460,
    kMaximumGap = 1461,
    kShortestRun = 1462,
    kDistance = 1463,
  };

  // For this 2D take; without one, for all of them.
  explicit CRecord3DTrackDlg(std::optional<int> take = {});

  const TrajectorizeOptions& GetOptions() const { return options_; }

 private:
  void Build(FormRows& rows) override;
  void OnLoad() override;

  const std::optional<int> take_;
  TrajectorizeOptions options_;
};
