#pragma once

#include <memory>
#include <vector>

class CROSkeleton;
class CSkeleton2;

// The render objects of the models in the scene, the document's and the wizards' alike.

// Shown in all windows from now on; the one that it has already, when it has one. A model whose
// mesh can't be read is drawn without it, and the user is told.
CROSkeleton& AddModelObject(std::shared_ptr<CSkeleton2> model);
void RemoveModelObject(const CSkeleton2& model);

// Null when it has none.
CROSkeleton* FindModelObject(const CSkeleton2& model);
// In the order of their coming.
std::vector<CROSkeleton*> GetModelObjects();
