#pragma once

#include "workstation/ui/tool_page.h"
#include "workstation/view3d/display_block.h"
#include "workstation/view3d/display_tree.h"

// The settings page "Display", whose name here is short for "render objects": the lights, and what
// one 3D window or all of them show. The values live in scene_state.h and in the render objects.
class CROParamPageDlg : public CToolPageDlg {
 public:
  static constexpr int kWindowChoice = 1652;
  static constexpr int kTopLight = 1570;
  static constexpr int kViewLight = 1573;
  static constexpr int kAmbientLight = 1575;
  static constexpr int kDirectionChoice = 1616;
  static constexpr int kTree = 1003;

  CROParamPageDlg() : CToolPageDlg(SettingsPage::kDisplay) {}

  void UpdatePage(bool reset) override { RebuildTree(reset); }
  // A block that can't be read changes nothing.
  void SerializePage(CMoCapArchive& archive) override;
  void SerializeAdditions(StoredSettings& fields) override;

  void RebuildTree(bool reset);
  // Lets every listed object stay visible against it.
  void NotifyBackgroundColour(gfx::PackedColour colour);

 private:
  using Line = DisplayTree::Line;

  void Build(FormRows& rows) override;
  void OnInitDialog() override;

  int GetWindowIndex() const { return window_choice_ - 1; }
  void ToggleItem(const Line& line, bool checked);
  void ChooseColour(const Line& line);
  void PaintSwatches();

  DisplayBlock Collect() const;
  void Apply(const DisplayBlock& block);

  int window_choice_ = 0;
  // As it was last loaded or reset: for what no object of the scene holds.
  DisplayBlock kept_;
};
