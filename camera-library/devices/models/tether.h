#pragma once

#include <future>
#include <memory>

namespace Vistrel {

// Lets others call an object that they don't own and that may be destroyed at any time: they lock
// its weak pointer for each call. Callers never wait, for each other or for the object.
template <typename T>
class Tether {
 public:
  explicit Tether(T* object) {
    std::promise<void> let_go;
    released_ = let_go.get_future();
    self_.reset(object, [let_go = std::move(let_go)](T*) mutable { let_go.set_value(); });
  }

  std::weak_ptr<T> Weak() const { return self_; }
  // For the start of the object's destructor: waits for running calls and allows no more.
  void Cut() {
    self_.reset();
    released_.wait();
  }

 private:
  std::shared_ptr<T> self_;
  std::future<void> released_;
};

}  // namespace Vistrel
