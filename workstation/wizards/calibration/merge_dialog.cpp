/*
 * Builds the form that asks for two calibrations, the first of which may be the current one, and
 * for a take common to both. Its fields write straight into the dialog's public members.
 */
#include "workstation/wizards/calibration/merge_dialog.h"

#include "workstation/ui/form_rows.h"
#include "workstation/ui/prompt.h"

namespace {

// The field has this id, and its button the next.
void AddMergeFileRows(FormRows& rows, int id, std::string& path, const FileFilter& filter) {
  rows.Text(id, "File", &path);
  // The path is held by reference, so it must outlive the rows. Cancelling leaves it alone, and a
  // chosen "walk" becomes "walk.pt2" where that is the filter's first extension.
  rows.Button(id + 1, "&Browse", [&path, filter] {
    const std::string& extension = filter.extensions.front();
    FileRequest request{.path = path, .filters = {filter}};
    if (!GetPrompt().ChooseFile(request)) return;
    path = request.path.ends_with(extension) ? request.path : request.path + extension;
  });
}

}  // namespace

void CCalibMergeDlg::Build(FormRows& rows) {
  const FileFilter calibrations = *DataFileFilter(DataKind::kCalibration);
  rows.Heading("Calibration 1");
  rows.Radios({{1026, "Current Calibration"}, {1027, "Calibration File"}},
              {[this] { return uses_current_calibration ? 0 : 1; },
               [this](int place) { uses_current_calibration = place == 0; }});
  AddMergeFileRows(rows, 1000, first_file, calibrations);
  rows.Heading("Calibration 2");
  AddMergeFileRows(rows, 1002, second_file, calibrations);
  rows.Heading("PT2 file common to Calibration 1 & 2:");
  AddMergeFileRows(rows, 1004, common_take, {"2D Data (*.pt2)", {".pt2"}});
  rows.Number(1006, "Points", {10, 10000}, &points);
  rows.Number(1008, "Iterations", {1, 1000}, &iterations);
  // Out of reach, so both keep their defaults.
  for (const int id : {1006, 1008}) {
    ShowItem(id, false);
    EnableItem(id, false);
  }
}
