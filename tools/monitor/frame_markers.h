#pragma once

#include <cstdint>
#include <memory>
#include <optional>

#include "workstation/reconstruction/point_cloud_engine.h"

class C2DPointSetArray;
class C3DMarkerSet;

// Finds the markers that belong to a 2D frame of the document. For one thread.
class FrameMarkers {
 public:
  struct Answer {
    std::shared_ptr<const C3DMarkerSet> markers;
    bool published = false;  // by the document's reconstruction
  };

  // With the document's active cameras as they are now.
  FrameMarkers();

  // Without calibrated cameras there are no markers to ask for.
  bool AreThereAny() const { return engine_.HasCalibratedCameras(); }
  // Waits until the document has reconstructed the frame; null stands for one in which nothing was
  // seen. The document leaves frames out when it is late. Their markers are found here, and each
  // has the id that it had in the frame before, or 0.
  Answer Of(const C2DPointSetArray* frame);
  // The same for a frame that the document doesn't show.
  Answer FindAnew(const C2DPointSetArray& frame);

 private:
  using Markers = std::shared_ptr<C3DMarkerSet>;

  Markers WaitForReconstruction(double time);
  static Markers FindPublished(double time);
  Answer Keep(Markers markers, bool published);

  PointCloudEngine engine_;
  Markers last_;
  // The count at which the reconstruction stood still; it isn't waited for until it goes on.
  std::optional<uint64_t> waited_in_vain_at_;
};
