#pragma once

#include <memory>

namespace gfx {

// Tells the device whose data it holds a copy of, whether that is still current, and when the
// owner is gone. A copy is another owner.
class Stamp {
 public:
  Stamp() = default;
  Stamp(const Stamp&) {}
  Stamp& operator=(const Stamp&) {
    Touch();
    return *this;
  }

  void Touch() { ++*revision_; }
  const std::shared_ptr<unsigned>& GetRevision() const { return revision_; }

 private:
  std::shared_ptr<unsigned> revision_ = std::make_shared<unsigned>(1);
};

}  // namespace gfx
