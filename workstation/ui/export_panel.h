#pragma once

#include <QString>
#include <vector>

#include "workstation/document/take_export.h"
#include "workstation/ui/form.h"

// What there is to be exported.
struct ExportChoices {
  struct Body {
    int index;  // among the document's models
    QString name;
    int bone_count;
    bool has_fbx_actor = true;  // characters and props have none
  };
  struct Take {
    QString title;
    TakeExtent extent = {};
  };
  std::vector<Body> bodies = {};  // the enabled models, but for faces
  bool has_face = false;
  std::vector<Take> takes = {};

  static ExportChoices OfDocument();
};

// The options below the files of an export: those for all formats, and those of the chosen one.
class ExportPanel : public Form {
 public:
  ExportPanel(ExportOptions& options, ExportChoices choices);

  // Does nothing for a kind that has no options.
  void ShowOptions(DataKind type);

 private:
  void Build(FormRows& rows) override;
  void BuildCommonOptions(FormRows& rows);
  void BuildFormatOptions(FormRows& rows);
  void OnLoad() override;
  // Null when the choices don't have it.
  const TakeExtent* FindExtent(int take) const;
  // The frame fields begin anew when they come to count another take's frames.
  void FollowTake();

  ExportOptions& options_;
  const ExportChoices choices_;
  int frames_take_ = options_.take;
};
