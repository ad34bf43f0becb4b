#pragma once

#include <QStringList>
#include <vector>

#include "workstation/ui/file_request.h"
#include "workstation/ui/form.h"

// What there is to be exported.
struct ExportChoices {
  struct Body {
    int index;  // among the document's models
    QString name;
    int bone_count;
  };
  std::vector<Body> bodies = {};  // the enabled models, but for faces
  bool has_face = false;
  QStringList takes = {};  // the titles of the 3D takes

  static ExportChoices OfDocument();
};

// The options below the files of an export: those for all formats, and those of the chosen one.
class ExportPanel : public Form {
 public:
  ExportPanel(ExportPanelOptions& options, ExportChoices choices);

  // Does nothing for a kind that has no options.
  void ShowOptions(DataKind type);

 private:
  void Build(FormRows& rows) override;
  void BuildCommonOptions(FormRows& rows);
  void BuildFormatOptions(FormRows& rows);
  void OnLoad() override;

  ExportPanelOptions& options_;
  const ExportChoices choices_;
};
