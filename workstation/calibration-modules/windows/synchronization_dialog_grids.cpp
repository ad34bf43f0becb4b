/*
 * Fills the custom and glasses grids with the rows that the device's features allow, and keeps
 * those rows consistent as values change. Rows are bound to the addresses of fields in
 * choices_.custom and choices_.glasses, so the grids edit the settings directly. RebuildGrids
 * starts afresh and records in rows_ the items needed later; FollowRules then shows, hides, dims
 * and refills them. It has to run after each rebuild, because some rows are created incomplete.
 */
#include <span>

#include "workstation/calibration-modules/windows/synchronization_dialog.h"
#include "workstation/ui/controls/property_grid.h"

// The two grids of the synchronisation dialog.

namespace {

// All by their values; null for those that mean nothing.
constexpr std::array<const char*, 14> kSyncSourceNames = {
    "Internal Sync", "SMPTE Time Code In", "Sync In", nullptr, nullptr,    nullptr,    nullptr,
    "USB Sync",      "Video Genlock In",   "Lo-Z",    "Hi-Z",  "Isolated", "Reserved", "Software"};
// The two empty places keep each name at its own value: 2 is Either Edge and 6 is Low Gated.
constexpr std::array<const char*, 7> kSyncTriggerNames = {
    nullptr, nullptr, "Either Edge", "Rising Edge", "Falling Edge", "High Gated", "Low Gated"};
// Values 0 and 4 have the same label but remain different choices, since a choice carries its
// value along with its name.
constexpr std::array<const char*, 13> kSyncPulseNames = {"Exposure Time",
                                                         "Pass-Through",
                                                         "Recording Level",
                                                         "Recording Pulse",
                                                         "Exposure Time",
                                                         "Selected Sync",
                                                         "Adjusted Sync",
                                                         "SMPTE Time Code In",
                                                         "Video Genlock In",
                                                         "Lo-Z",
                                                         "Hi-Z",
                                                         "Isolated",
                                                         "Reserved"};

constexpr const char* kNoSyncReading = "----";

// Keeps the order of the values given. Each must be an index into names that has a name, as
// neither is checked here.
PropertyChoices NamedSyncValues(std::span<const char* const> names,
                                const std::vector<int>& values) {
  PropertyChoices choices;
  for (const int value : values) choices.push_back({names[value], value});
  return choices;
}

// Lists values in rising order and needs both a name and an offer. With the trigger names and
// offers at 1 and 3, only Rising Edge results, because 1 has no name. The offers must reach as far
// as the last named value.
PropertyChoices OfferedSyncValues(std::span<const char* const> names,
                                  std::span<const bool> offered) {
  PropertyChoices choices;
  for (int value = 0; value < std::ssize(names); ++value) {
    if (names[value] != nullptr && offered[value]) choices.push_back({names[value], value});
  }
  return choices;
}

// The row is added in either case, but hidden when there would be just one choice.
void AddSyncLinkRow(PropertyItem& category, int* link, bool can_be_wired) {
  PropertyChoices links = {{"Tessaro", 0}};
  if (can_be_wired) links.push_back({"Wired-Sync", 1});
  category.AddChoice("Sync Mode", link, links).SetShown(can_be_wired);
}

// Takes a PropertyValue and not a pointer because one caller may pass the rate itself, while
// otherwise the address of the setting is passed.
void AddVideoRateRow(PropertyItem& category, PropertyValue rate) {
  PropertyChoices rates;
  for (const int hertz : {60, 85, 90, 96, 100, 105, 120, 166, 200}) {
    rates.push_back({QString::number(hertz), hertz});
  }
  category.AddChoice("Video Frame Rate", std::move(rate), rates);
}

}  // namespace

void cSynchronizationDialog::RebuildGrids() {
  // Rebuilding replaces the items, so the old pointers must go. Without this, the pulse and
  // monitor lists would also grow with each rebuild.
  rows_ = {};
  PropertyGrid& glasses = *Item<PropertyGrid>(kGlassesGrid);
  glasses.Rebuild([&] { AddGlassesRows(glasses); });
  glasses.SetDivider(choices_.features.goggleSyncWithSource ? 0.55 : 0.65);

  PropertyGrid& custom = *Item<PropertyGrid>(kCustomGrid);
  custom.Rebuild([&] {
    AddControlRows(custom);
    AddInputRows(custom);
    AddOutputRows(custom);
    if (!choices_.features.inputMonitor) return;
    // Both ends are included, so this adds six rows. They are dimmed by the source chosen for
    // custom synchronisation.
    AddMonitorRows(custom.AddCategory("Input Monitor"), 0, 5, &choices_.custom.inputSource);
  });
  custom.SetDivider(0.6);
  // Sets the first visibility of the rows and supplies the pulse types, which the output rows
  // still lack.
  FollowRules();
}

// --- Custom synchronisation ---

void cSynchronizationDialog::AddControlRows(PropertyGrid& grid) {
  const Vistrel::cSyncFeatures& features = choices_.features;
  Vistrel::sSyncSettings& settings = choices_.custom;
  PropertyItem& control = grid.AddCategory("Synchronization Control");
  AddSyncLinkRow(control, &settings.syncLink, features.wiredSync);
  rows_.internal_rate =
      &control.AddDecimal("Internal Sync Freq (Hz)", &settings.internalSyncFrequency);
  // The offset appears in one of two places: here, or in the input group when this feature is off.
  // Either way rows_.offset points to it, so the rest of the dialog needn't know which.
  if (features.offsetInControlGroup) {
    rows_.offset = &control.AddDecimal("Global Sync Offset (us)", &settings.globalSyncOffset);
  }
  // The category is hidden, not left out, so rows_.internal_rate is set for any device.
  control.SetShown(features.frequencyEditable || features.wiredSync);
}

void cSynchronizationDialog::AddInputRows(PropertyGrid& grid) {
  const Vistrel::cSyncFeatures& features = choices_.features;
  Vistrel::sSyncSettings& settings = choices_.custom;
  // A copy, because the changes below apply to this list alone; record triggering and the monitors
  // use the original names.
  auto names = kSyncSourceNames;
  // Without a name the software trigger is left out of the choices, even if the features offer it.
  names[kSoftwareTrigger] = nullptr;
  if (features.wiredSync) names[kInternalSync] = "Internal/Wired";

  PropertyItem& input = grid.AddCategory("Sync Input");
  input.AddChoice("Source", &settings.inputSource, OfferedSyncValues(names, features.inputSources));
  if (!features.offsetInControlGroup) {
    rows_.offset = &input.AddDecimal("Sync Offset (us)", &settings.globalSyncOffset);
  }
  rows_.input_trigger =
      &input.AddChoice("Input Trigger", &settings.inputTrigger,
                       OfferedSyncValues(kSyncTriggerNames, features.inputTriggers));
  rows_.usb_control = &input.AddChoice("USB Sync-In Control", &settings.usbSyncInControl,
                                       {{"Gate-Open/Enabled", 1}, {"Gate-Close/Disabled", 0}});
  rows_.divider = &input.AddInteger("Input Divider", &settings.inputDivider)
                       .SetSlider(1, features.wideDivider ? 256 : 15);
  if (features.inputMultiplier) {
    rows_.multiplier =
        &input.AddInteger("Input Multiplier", &settings.inputMultiplier).SetSlider(1, 15);
  }
  // For a device without input monitoring rows_.final_rate stays null, which ShowInputs and
  // FollowRules both allow for.
  if (features.inputMonitor) {
    rows_.final_rate = &input.AddText("Final Frame Rate", kNoSyncReading).SetReadOnly();
  }
}

void cSynchronizationDialog::AddOutputRows(PropertyGrid& grid) {
  const Vistrel::cSyncFeatures& features = choices_.features;
  Vistrel::sSyncSettings& settings = choices_.custom;
  const auto add_output = [&](const char* name, int* pulse, int* polarity) {
    PropertyItem& output = grid.AddCategory(name);
    // The choices are empty for now; FollowRules fills them, since the permitted pulse types can
    // change with the settings.
    rows_.pulses.push_back(&output.AddChoice("Pulse Type", pulse, {}));
    if (features.outputPolarity) {
      output.AddChoice("Polarity", polarity, {{"Normal", 0}, {"Inverted", 1}});
    }
  };
  // A count below two gives one output under the general name; two or more give exactly two
  // numbered outputs.
  const bool has_two = features.outputCount >= 2;
  add_output(has_two ? "Output 1" : "External Sync Output", &settings.output1Pulse,
             &settings.output1Polarity);
  if (has_two) add_output("Output 2", &settings.output2Pulse, &settings.output2Polarity);

  if (!features.recordTriggering) return;
  PropertyItem& record = grid.AddCategory("Record Triggering");
  record.AddChoice("Trigger Source", &settings.recordTriggerSource,
                   NamedSyncValues(kSyncSourceNames, {kSoftwareTrigger, kLoZ, kHiZ, kIsolated}));
  // These are Rising Edge, Falling Edge, High Gated and Low Gated; Either Edge is not offered for
  // recording.
  rows_.trigger_edge = &record.AddChoice("Trigger Edge", &settings.recordTriggerEdge,
                                         NamedSyncValues(kSyncTriggerNames, {3, 4, 5, 6}));
}

void cSynchronizationDialog::AddMonitorRows(PropertyItem& category, size_t first, size_t last,
                                            const int* chosen_source) {
  // The bounds are positions in kMonitoredSources, not source values, and the last is included: 2
  // to 4 gives three rows.
  for (size_t input = first; input <= last; ++input) {
    const char* const name = kSyncSourceNames[kMonitoredSources[input]];
    PropertyItem& row = category.AddText(name, kNoSyncReading).SetReadOnly();
    // The address of the chosen source is kept, not its value, so that FollowRules compares with
    // the current choice without rebuilding the rows.
    rows_.monitors.push_back({&row, input, chosen_source});
  }
}

// --- 3D glasses ---

void cSynchronizationDialog::AddGlassesRows(PropertyGrid& grid) {
  const Vistrel::cSyncFeatures& features = choices_.features;
  // With neither kind of glasses support, the grid holds only a collapsed notice and no row that
  // edits a setting.
  if (!features.goggleSync && !features.goggleSyncWithSource) {
    grid.AddCategory("3D Glasses not active")
        .SetExpanded(false)
        .AddCategory("Connect Lumora sync device");
    return;
  }
  PropertyItem& stereo = grid.AddCategory("Stereo Settings");
  // A device may have both features, and then the source rows come before the type rows in the
  // same category.
  if (features.goggleSyncWithSource) AddGlassesSourceRows(stereo);
  if (features.goggleSync) AddGlassesTypeRows(stereo);
}

void cSynchronizationDialog::AddGlassesSourceRows(PropertyItem& stereo) {
  const Vistrel::cSyncFeatures& features = choices_.features;
  Vistrel::sSyncSettings& settings = choices_.glasses;
  // Without any source to choose from, the row is left out instead of being shown empty.
  if (const std::vector<int> sources = choices_.GetGlassesSources(); !sources.empty()) {
    stereo.AddChoice("Source", &settings.inputSource, NamedSyncValues(kSyncSourceNames, sources));
  }
  stereo.AddDecimal("Fine Tune (us)", &settings.fineTune).SetSlider(-100, 100);
  if (features.goggleVideoRate) {
    // Where the glasses' type brings a rate of its own, that is the one that counts.
    AddVideoRateRow(stereo, features.goggleSync ? PropertyValue(settings.videoFrameRate)
                                                : PropertyValue(&settings.videoFrameRate));
  }
  if (features.inputMonitor) {
    // Three of the monitored inputs, dimmed by the source chosen for the glasses and not by the
    // custom one.
    AddMonitorRows(stereo.AddCategory("Input Monitor"), 2, 4, &settings.inputSource);
  }
}

void cSynchronizationDialog::AddGlassesTypeRows(PropertyItem& stereo) {
  Vistrel::sSyncSettings& settings = choices_.glasses;
  stereo.AddChoice("Type", &settings.goggleType,
                   {{"Stereographics", 1}, {"NuVision 60GX", 2}, {"NuVision APG6000", 3}});
  PropertyItem& additional = stereo.AddCategory("Additional Options");
  AddSyncLinkRow(additional, &settings.syncLink, choices_.features.wiredSync);
  AddVideoRateRow(additional, &settings.videoFrameRate);
  // On this path rows_.camera_sync stays null, so OnValueChanged applies the rules after a change
  // to any row.
  if (!choices_.HasAdvancedOptions()) return;

  PropertyItem& advanced = stereo.AddCategory("Advanced User Options").SetExpanded(false);
  // Recorded so that OnValueChanged can recognise it: this is the one row whose change doesn't run
  // FollowRules.
  rows_.camera_sync = &advanced.AddChoice("Camera Sync", &settings.cameraSync,
                                          {{"Auto USB/Ext-Sync", 0}, {"Force USB-Sync", 1}});
  // Steps through the parameters in the order of the two loops, three letters for each rate.
  // Rate50 ParamB is therefore index 4, and the array must hold at least nine values. Changing the
  // order of either loop would bind labels to other parameters.
  double* parameter = settings.rateParameters.data();
  for (const int rate : {100, 50, 25}) {
    for (const char letter : {'A', 'B', 'C'}) {
      advanced.AddDecimal(QString("Rate%1 Param%2").arg(rate).arg(letter), parameter++);
    }
  }
  advanced.AddDecimal("offs", &settings.goggleOffset);
}

// --- What depends on what ---

void cSynchronizationDialog::FollowRules() {
  // Goes first because it may adjust the settings that everything below reads.
  choices_.FollowRules();
  const Vistrel::sSyncSettings& settings = choices_.custom;
  const bool is_internal = settings.inputSource == kInternalSync;
  const auto show = [](PropertyItem* row, bool shown) {
    // Rows that the device doesn't offer are null and are passed over.
    if (row != nullptr) row->SetShown(shown);
  };
  show(rows_.trigger_edge, settings.recordTriggerSource != kSoftwareTrigger);
  show(rows_.input_trigger, choices_.SourceHasTrigger());
  show(rows_.usb_control, settings.inputSource == kUsbSync);
  // These apply to an incoming signal, so they are hidden for the internal source. The internal
  // rate below is the counterpart, and also needs an editable frequency.
  for (PropertyItem* const row :
       {rows_.divider, rows_.offset, rows_.multiplier, rows_.final_rate}) {
    show(row, !is_internal);
  }
  show(rows_.internal_rate, choices_.features.frequencyEditable && is_internal);
  for (const MonitorRow& monitor : rows_.monitors) {
    // A monitor row stands out only while its input is the chosen source; the others stay readable
    // but dim.
    monitor.row->SetDim(*monitor.chosen_source != kMonitoredSources[monitor.input]);
  }
  for (PropertyItem* const pulse : rows_.pulses) {
    // Both outputs get the same list, made anew each time because GetPulseTypes can answer
    // differently after a change.
    pulse->SetChoices(NamedSyncValues(kSyncPulseNames, choices_.GetPulseTypes()));
  }
  // Comes last, so that both grids show the values as the rules have left them.
  for (const int id : {kGlassesGrid, kCustomGrid}) Item<PropertyGrid>(id)->Load();
}
