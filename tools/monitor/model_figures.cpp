/*
 * Sums tracked bones by model name over successive frames, then gives the sums as one line of
 * percentages, with the models in the order in which they first appeared.
 */
#include "tools/monitor/model_figures.h"

#include <algorithm>

#include "workstation/base/text.h"
#include "workstation/tracking/model_tracker.h"

void ModelFigures::Add(std::span<const TrackedBone> bones) {
  for (const TrackedBone& bone : bones) {
    auto model = std::ranges::find(models_, bone.model, &Model::name);
    if (model == models_.end()) model = models_.insert(model, {.name = bone.model});
    ++model->bones;
    if (bone.tracked) ++model->tracked_bones;
  }
}

std::string ModelFigures::Report() const {
  std::string text;
  for (const Model& model : models_) {
    text += (text.empty() ? "Models: " : ", ") + model.name;
    // An entry comes with its first bone, so this never divides by zero; 1 bone of 1000 shows as
    // 0% tracked, not as lost.
    text += model.tracked_bones == 0
                ? " lost"
                : Format(" %.0f%% tracked", 100.0 * model.tracked_bones / model.bones);
  }
  return text.empty() ? text : text + "\n";
}
