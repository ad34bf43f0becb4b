#pragma once

#include <cstdint>
#include <string>
#include <vector>

#include "workstation/wizards/shared/model_page.h"

// Offers the meshes that a model can be shown with: none, built-in ones, or a file. While it is the
// current page, the tools of the 3D view act on the mesh. Its step is "Polygon".
class PolygonPage : public ModelPage {
 public:
  static constexpr int kList = 1304;
  static constexpr int kChosenName = 1306;

  struct Polygon {
    const char* text;
    int32_t mesh_id;
    const char* picture;  // among the resources "polygons"
  };

  // The built-in ones stand between "None" and "Import File".
  PolygonPage(int id, CWizardMainDlg& frame, Slot slot, int next_id, QString subtitle,
              std::vector<Polygon> built_in);

  void OnEnterPage(bool forward) override;
  void OnLeavePage(bool forward) override;

 private:
  void BuildPage(FormRows& rows) override;
  void OnLoadPage() override;
  // The place in the list of what the model has.
  int GetAttachedEntry() const;
  void Choose(int entry);
  void Import();
  void Attach(int32_t mesh_id, const std::string& path);

  std::vector<Polygon> polygons_;
};
