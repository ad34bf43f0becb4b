#pragma once

#include <memory>
#include <string>

#include "workstation/data/trajectories/track_stream_array.h"
#include "workstation/doors/doc.h"
#include "workstation/tracking/solvers/testing/stage_for_tests.h"

// These add a 3D take to the current document and leave it current and unsaved.

// Marker m of "Prop", called "M1" and so on, is at (0.25, m, f / 1000) metres in frame f.
inline C3DTrackStreamArray& AddRisingTake(const std::string& title, int frames, int rate,
                                          int markers = 3) {
  C3DTrackStreamArray& takes = *CurrentDocument().Get3DTakes();
  takes.NewTake();
  takes.SetTakeName(-1, title);
  takes.SetFrameRate(rate);
  for (int m = 1; m <= markers; ++m) {
    auto track = std::make_unique<C3DTrackStream>(900, "Prop", m, "M" + std::to_string(m));
    for (int f = 0; f < frames; ++f) {
      const auto frame = static_cast<float>(f);
      track->SetAtGrow(f, C3DTrack(frame / static_cast<float>(rate),
                                   {0.25F, static_cast<float>(m), frame / 1000}));
    }
    takes.AppendToCurrentTake(std::move(track));
  }
  takes.SetTakeLength(frames);
  return takes;
}

// Of a model of the document, which is left as it is.
inline C3DTrackStreamArray& AddDancingTake(const std::string& title,
                                           const std::shared_ptr<CSkeleton2>& model, int frames,
                                           int rate) {
  C3DTrackStreamArray& takes = *CurrentDocument().Get3DTakes();
  takes.ProcessTake(true, 0, frames);
  takes.SetTakeName(-1, title);
  takes.SetFrameRate(rate);
  Stage stage;
  StageActor& dancer = stage.Add(model);
  for (int frame = 0; frame < frames; ++frame) {
    const float time = static_cast<float>(frame) / static_cast<float>(rate);
    dancer.Dance(time, {0.5F, 0, -0.3F});
    for (int i = 0; i < model->GetMarkerCount(); ++i) {
      const CVector3 seen = dancer.truth->GetMarker(i)->position + stage.Scatter(stage.noise);
      takes.GetTracksOf(*model)[i]->ReplaceAt(frame, C3DTrack(time, seen));
    }
  }
  takes.ProcessTake(false);
  return takes;
}
