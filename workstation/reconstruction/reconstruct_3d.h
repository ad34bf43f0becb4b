#pragma once

#include <memory>

class C2DPointSetArray;

// The reconstruction of what the document's cameras see, live or in a take that is played. Each new
// 2D frame becomes a 3D frame of the document, on a thread of its own; when it can't keep up, it
// leaves frames out. One that stands still is made again when the settings change.
//
// Start, Stop and ReloadCameras are for the thread that changes cameras, the user interface's. Stop
// it before the document's data goes.
class CReconstruct3D {
 public:
  // Begins anew when it is running already. Does nothing without a document.
  static void Start();
  static void Stop();
  // To be called when active cameras have got another calibration or pose. The current frame is
  // reconstructed again.
  static void ReloadCameras();
  static bool IsRunning();
  // For the thread that delivers frame groups. The document makes no 2D frame of an instant at
  // which no camera saw anything, but whoever follows markers must learn that they are gone. It
  // counts as long as the frame before it is still the document's current one, and not, say, a take
  // that is played by now.
  static void OnNothingSeen(double time, std::shared_ptr<C2DPointSetArray> frame_before);

  // For the display: frames per second while ReconstructionRateCounting is on, and the markers of
  // the last frame.
  static int GetFrameRate();
  static int GetPointCount();
};
