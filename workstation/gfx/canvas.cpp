/*
 * Passes the drawing calls of one picture on to the device, adding the camera and the pixel ratio.
 * Begin sets device_ and End clears it; the drawing methods test it and do nothing while it is
 * null. Texts don't go to the device: they are gathered here and handed to the picture, which
 * paints them later.
 */
#include "workstation/gfx/canvas.h"

#include <cmath>
#include <utility>

#include "workstation/gfx/device.h"

namespace gfx {

bool Canvas::Begin(QSize size, qreal pixel_ratio, const Colour& clear, const Lights& lights) {
  if (!target_) target_ = std::make_unique<Stamp>();
  size_ = size;
  pixel_ratio_ = pixel_ratio;
  clip_from_world_ = {};
  texts_.clear();
  // Rounded up, so that no part of a logical pixel is lost: 101 at a ratio of 1.5 gives 152.
  const QSize pixels(std::ceil(size.width() * pixel_ratio), std::ceil(size.height() * pixel_ratio));
  Device& device = Device::Get();
  device_ = device.Begin(*target_, pixels, clear, lights) ? &device : nullptr;
  return device_ != nullptr;
}

bool Canvas::End() {
  Device* const device = std::exchange(device_, nullptr);
  // Leaves before the texts are swapped, so an old image keeps the texts that belong to it.
  if (device == nullptr || !device->Read(picture_.image)) return false;
  picture_.image.setDevicePixelRatio(pixel_ratio_);
  picture_.texts.swap(texts_);
  return true;
}

void Canvas::Release() {
  device_ = nullptr;
  target_.reset();
  picture_ = {};
}

void Canvas::SetCamera(const CMatrix4& view, const CMatrix4& projection) {
  // Vectors are multiplied from the left, so the view acts first and the projection second.
  clip_from_world_ = view * projection;
}

void Canvas::Draw(const Mesh& mesh, int subset, const Style& style, const CMatrix4& world) {
  if (device_ != nullptr) device_->Draw({style, world, clip_from_world_, &mesh, subset});
}

void Canvas::DrawInstances(const Mesh& mesh, int subset, const Style& style, const CMatrix4& shape,
                           std::span<const Instance> instances) {
  if (device_ == nullptr || instances.empty()) return;
  device_->Draw({style, shape, clip_from_world_, &mesh, subset, instances});
}

void Canvas::DrawLines(std::span<const Vertex> ends, const Style& style, const CMatrix4& world,
                       float width) {
  if (device_ == nullptr) return;
  device_->Draw({.style = style,
                 .world = world,
                 .clip_from_world = clip_from_world_,
                 .line_ends = ends,
                 .line_width = static_cast<float>(width * pixel_ratio_)});
}

void Canvas::DrawLineStrip(std::span<const Vertex> points, const Style& style,
                           const CMatrix4& world, float width) {
  std::vector<Vertex> ends;
  ends.reserve(2 * points.size());
  // Inner points are doubled: three points A, B, C give the ends A, B, B, C. Fewer than two points
  // give no line.
  for (size_t i = 1; i < points.size(); ++i) ends.insert(ends.end(), {points[i - 1], points[i]});
  DrawLines(ends, style, world, width);
}

void Canvas::Write(Text text) {
  if (device_ != nullptr) texts_.push_back(std::move(text));
}

}  // namespace gfx
