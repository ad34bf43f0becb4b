#pragma once

class C3DMarkerSet;

// Whoever passes tracked frames on to other programs.
class FrameSender {
 public:
  virtual ~FrameSender() = default;

  // Called on the tracking thread once for every frame, when the models stand as solved for it and
  // none of their locks is held. The latency is the seconds since the cameras' frame arrived, 0 for
  // one that is played. The markers are those of this very frame. They are null when trajectories
  // drive the models, which then stand on this frame of the 3D take; by now the timeline may be
  // elsewhere.
  virtual void SendStreamingFrame(float latency, const C3DMarkerSet* markers,
                                  int trajectory_frame) = 0;
};
