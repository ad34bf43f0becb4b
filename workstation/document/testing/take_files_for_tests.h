/*
 * Builds small 2D and 3D takes in memory and stores them as files, without needing a document.
 * Both functions write through a SafeFile and commit it once the whole take is stored.
 */
#pragma once

#include <memory>
#include <string>

#include "workstation/base/mocap_archive.h"
#include "workstation/base/safe_file.h"
#include "workstation/data/takes-2d/point_set_take.h"
#include "workstation/data/trajectories/track_take.h"

// Small takes at 100 frames a second. Both return the path.

// One camera that sees nothing.
inline std::string Write2DTakeFile(const std::string& path, const std::string& title, int frames) {
  C2DTakeBody body;
  body.cameras = {{.serial = 77, .number = 1, .width = 640, .height = 480}};
  for (int frame = 0; frame < frames; ++frame) {
    // Ends as the time of the last frame, not the count: three frames give 0.02 s.
    body.duration = static_cast<float>(frame) / 100;
    body.frames.push_back(std::make_shared<C2DPointSetArray>(1));
    body.frames.back()->SetTimeStamp(body.duration);
  }
  SafeFile file(path);
  CMoCapArchive archive(file);
  Write2DTakeHeader(archive, {.title = title, .notes = ""});
  body.Store(archive);
  file.Commit();
  return path;
}

// One marker of the model "Wand" that rests at (1, 2, 3).
inline std::string Write3DTakeFile(const std::string& path, const std::string& title, int frames) {
  auto track = std::make_unique<C3DTrackStream>(1, "Wand", 1, "Tip");
  for (int frame = 0; frame < frames; ++frame) {
    track->SetAtGrow(frame, C3DTrack(static_cast<float>(frame) / 100, CVector3{1, 2, 3}));
  }
  // Comes after the last sample, since the segments are derived from the samples.
  track->RebuildSegments();
  C3DTakeContent take;
  take.title = title;
  // Unlike the 2D duration this is a number of frames.
  take.length = frames;
  take.tracks.push_back(std::move(track));
  SafeFile file(path);
  CMoCapArchive archive(file);
  take.Store(archive);
  file.Commit();
  return path;
}
