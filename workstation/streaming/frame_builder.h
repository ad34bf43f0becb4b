#pragma once

#include <memory>
#include <vector>

#include "workstation/streaming/server/records.h"
#include "workstation/streaming/streaming_settings.h"
#include "workstation/tracking/frame_sender.h"

class CBone2;
class CSkeleton2;
struct CVector3;

// Makes the streamed frames out of the models in the document's two streaming lists, and sends them
// through the workstation's server. It is for the tracking thread, and allocates only while frames
// grow.
class FrameBuilder final : public FrameSender {
 public:
  void SendStreamingFrame(float latency, const C3DMarkerSet* markers,
                          int trajectory_frame) override;

  // The frame that it sends, good until the next call; null when none is due or it would be empty.
  // It takes the models' locks one after another, and holds none when it returns.
  const sFrameOfMocapData* BuildFrame(float latency, const C3DMarkerSet* markers,
                                      int trajectory_frame);

 private:
  using Models = std::vector<std::shared_ptr<CSkeleton2>>;

  // Rigid bodies with the markers of one after those of the other.
  struct Bodies {
    void Clear();
    // Points each to its markers, when nothing is added any more.
    void Link();

    std::vector<RigidBodyRecord> records;
    std::vector<StreamPosition> markers;
  };

  bool IsFrameDue();
  void HoldListedModels();
  void BeginFrame(float latency, const C3DMarkerSet* markers, int trajectory_frame);
  void AddModelMarkers(const CSkeleton2& model);
  void AddOtherMarkers(const C3DMarkerSet* markers, int trajectory_frame);
  void AddModelBodies(const CSkeleton2& model);
  void AddBone(const CSkeleton2& model, const CBone2& bone, Bodies& bodies) const;
  void FinishFrame();
  // `wanted` of them, or as many as there is room for.
  int Fit(int wanted, int room);
  StreamPosition ToStream(const CVector3& position) const;

  StreamingOptions options_;  // the same throughout a frame
  int frames_left_out_ = 0;   // since the last one that was due
  bool cut_logged_ = false;
  Models marker_models_;  // both only while a frame is built
  Models body_models_;

  sFrameOfMocapData frame_;
  // What the frame points to.
  std::vector<StreamPosition> model_markers_;
  std::vector<StreamPosition> other_markers_;
  Bodies rigid_bodies_;
  Bodies bones_;  // of one skeleton after the other

  sPacket packet_;
};
