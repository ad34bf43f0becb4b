#pragma once

// The reconstruction of what the document's cameras see, live or in a take that is played. Each new
// 2D frame becomes a 3D frame of the document, on a thread of its own and in order; see FrameQueue
// for one that can't keep up. A frame that stands still is made again when the settings change.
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

  // For the display: frames per second while ReconstructionRateCounting is on, and the markers of
  // the last frame.
  static int GetFrameRate();
  static int GetPointCount();
};
