#pragma once

#include <memory>
#include <span>

class CArchive;
class CSkeleton2;

// Lets the bones that are attached to this model's repeat how those stand now. Each is turned in
// the world as far from its own reference pose as its source is from its own; a root goes to its
// source's place too, scaled by the models' sizes unless it was brought to the same size.
//
// The caller holds no model's lock.
void RetargetFrom(CSkeleton2& source);
// The same for each of them that is enabled.
void RetargetAll(std::span<const std::shared_ptr<CSkeleton2>> models);

// Stores which bones of these models repeat those of others, or links them so again. The project
// keeps it, as a model's own file knows no other model. Links of models that aren't there are
// passed over. For the user interface's thread, which holds no model's lock.
void SerializeRetargeting(CArchive& archive, std::span<const std::shared_ptr<CSkeleton2>> models);
