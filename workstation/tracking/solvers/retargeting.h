#pragma once

#include <cstdint>
#include <memory>
#include <span>
#include <string>
#include <vector>

#include "workstation/tracking/model/bone.h"

class CArchive;
class CSkeleton2;

// Lets the bones that are attached to this model's repeat how those stand now. Each is turned in
// the world as far from its own reference pose as its source is from its own. A root goes to its
// source's place too, scaled by the lengths of their legs unless it was brought to the same size.
// Where both are the same part of a body, its height counts from how each of them stands on the
// ground, be it the floor or a stage.
//
// The caller holds no model's lock.
void RetargetFrom(CSkeleton2& source);
// The same for each of them that is enabled.
void RetargetAll(std::span<const std::shared_ptr<CSkeleton2>> models);

// Which bones repeat those of other models. The project keeps it, as a model's own file knows no
// other model. For the user interface's thread, which holds no model's lock.
class RetargetingOfProject {
 public:
  using Models = std::span<const std::shared_ptr<CSkeleton2>>;

  // Stores how these models are linked, or links them so again. Links of models that aren't there
  // stay with the project.
  void Serialize(CArchive& archive, Models models);
  // Links those that are back, unless they repeat somebody else by now.
  void Resume(Models models);
  void Forget() { waiting_.clear(); }

 private:
  struct EndOfLink {
    std::string model;
    int32_t model_id = 0;
    int32_t bone_id = 0;
  };
  enum : int32_t {
    kIsScaled = 1,
    kStandsOnSoles = 2,  // in all but older projects
  };
  struct Link {
    EndOfLink source;
    EndOfLink target;
    int32_t flags = 0;
    StoredPose drag;

    void Transfer(CArchive& archive);
  };

  static CSkeleton2* Find(Models models, const EndOfLink& end);

  std::vector<Link> waiting_;
};
