/*
 * Compares names with those of the document's skeletons and numbers a name until it is free.
 */
#include "workstation/wizards/shared/model_names.h"

#include <algorithm>

#include "workstation/base/text.h"
#include "workstation/doors/doc.h"
#include "workstation/tracking/model/skeleton.h"

bool IsModelNameTaken(const std::string& name) {
  return std::ranges::any_of(DocHoldSkeletons(), [&](const auto& model) {
    return CaselessStringEqual(model->GetName(), name);
  });
}

std::string MakeFreeModelName(const std::string& name) {
  std::string free = name;
  // The number goes behind the original name: with "Prop" and "prop1" taken, "Prop" becomes
  // "Prop2".
  for (int number = 1; IsModelNameTaken(free); ++number) free = name + std::to_string(number);
  return free;
}
