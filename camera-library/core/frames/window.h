#pragma once

#include <atomic>
#include <cstdint>

namespace Vistrel {

// A rectangle of image pixels, its edges included. One thread may set it while others read it;
// Extents gives all four edges of one moment.
class Window {
 public:
  struct Edges {
    std::uint16_t left = 0;
    std::uint16_t top = 0;
    std::uint16_t right = 0;
    std::uint16_t bottom = 0;
  };

  Window() = default;
  Window(const Window& other) : edges_(other.edges_.load()) {}
  Window& operator=(const Window& other) {
    edges_ = other.edges_.load();
    return *this;
  }

  std::uint16_t Left() const { return Extents().left; }
  std::uint16_t Top() const { return Extents().top; }
  std::uint16_t Right() const { return Extents().right; }
  std::uint16_t Bottom() const { return Extents().bottom; }
  std::uint16_t Width() const {
    const Edges edges = Extents();
    return static_cast<std::uint16_t>(edges.right - edges.left + 1);
  }
  std::uint16_t Height() const {
    const Edges edges = Extents();
    return static_cast<std::uint16_t>(edges.bottom - edges.top + 1);
  }
  Edges Extents() const { return edges_; }

  void SetExtents(int left, int top, int right, int bottom) {
    edges_ = Edges{static_cast<std::uint16_t>(left), static_cast<std::uint16_t>(top),
                   static_cast<std::uint16_t>(right), static_cast<std::uint16_t>(bottom)};
  }

 private:
  std::atomic<Edges> edges_{Edges{}};
};

}  // namespace Vistrel
