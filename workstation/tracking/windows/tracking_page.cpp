/*
 * Ties the rows of the page to the global tracking settings, which are read and written through a
 * getter and a setter, so the page holds no copy of them. Whatever changes the settings from
 * outside the rows, a reset or a loaded project, is followed by Load to bring the widgets up to
 * date. Retargeting is kept by the page itself and is stored separately from the settings.
 */
#include "workstation/tracking/windows/tracking_page.h"

#include <QCheckBox>

#include "workstation/base/mocap_archive.h"
#include "workstation/base/settings_block.h"
#include "workstation/doors/doc.h"
#include "workstation/tracking/solvers/tracking_settings.h"
#include "workstation/ui/settings_field.h"

void CTrackingParamPageDlg::Build(FormRows& rows) {
  const SettingsFields field(GetTrackingSettings, SetTrackingSettings);
  rows.Heading("Markers");
  rows.Check(kFixSwap, "Fix Swap", field(&TrackingSettings::fix_swap))
      ->setToolTip("Two markers exchange their measurements when both then fit better");
  rows.Number(kSwapDistance, "Swap within", field(&TrackingSettings::swap_distance), "mm");
  rows.Check(kSnapToCloud, "Snap to Cloud", field(&TrackingSettings::snap_to_cloud))
      ->setToolTip("A marker without a measurement takes a free one near its solved place");
  rows.Number(kSnapDistance, "Snap within", field(&TrackingSettings::snap_distance), "mm");

  rows.Heading("Bones");
  rows.Check(kFixFlip, "Fix Flip", field(&TrackingSettings::fix_flip))
      ->setToolTip("A rigid body doesn't turn over at one go when its markers fit as well without");
  rows.Check(kColorStatus, "Color Status", field(&TrackingSettings::color_status))
      ->setToolTip("A bone that is lost turns yellow, then orange, then red");
}

void CTrackingParamPageDlg::OnLoad() {
  const TrackingSettings settings = GetTrackingSettings();
  // Each distance can be edited only while the switch it belongs to is on.
  EnableItem(kSwapDistance, settings.fix_swap);
  EnableItem(kSnapDistance, settings.snap_to_cloud);
}

void CTrackingParamPageDlg::UpdatePage(bool reset) {
  if (reset) {
    // Empty braces give the defaults. The retargeting is forgotten as well, before Resume below
    // gets to work on the document's skeletons.
    SetTrackingSettings({});
    retargeting_.Forget();
  }
  retargeting_.Resume(DocHoldSkeletons());
  Load();
}

void CTrackingParamPageDlg::SerializePage(CMoCapArchive& archive) {
  SerializeTrackingSettings(archive);
  // Saving changes no setting, so the widgets need a refresh only after reading.
  if (archive.IsLoading()) Load();
}

void CTrackingParamPageDlg::SerializeAdditions(StoredSettings& fields) {
  // A block that ends here has no retargeting in it, and nothing is read.
  if (fields.HasNext()) retargeting_.Serialize(fields.archive, DocHoldSkeletons());
}
