/*
 * Computes the marker positions of a few fixed performances from nothing but a frame number, and
 * writes them out as takes, images, films and projects. MarkersAt is the one source of positions:
 * recordings project them through the cameras of GetViews, trajectories store them as they are, so
 * both tell of the same motion. The Find functions go the other way, from markers or a camera back
 * to a performance and a frame. They work only while badges, camera serials and the line of the
 * clock marker stay distinct.
 */
#include "tests/played-take/material.h"

#include <algorithm>
#include <cmath>
#include <filesystem>
#include <numbers>

#include "av-library/testing/video_fixture.h"
#include "workstation/base/mocap_archive.h"
#include "workstation/cameras/camera_profile.h"
#include "workstation/data/greyscale/grayscale_take.h"
#include "workstation/data/takes-2d/point_set_take.h"
#include "workstation/data/testing/grayscale_images_for_tests.h"
#include "workstation/data/trajectories/track_take.h"
#include "workstation/document/mocap_doc.h"
#include "workstation/document/project_file.h"
#include "workstation/tracking/solvers/testing/stage_for_tests.h"

namespace {

// Must equal the number of places in GetViews, as the views are indexed by slot. It is also the
// length of each block of serials, so two values of first_serial must be at least this far apart.
constexpr int kCameras = 4;
constexpr float kNear = 0.01F;  // metres
constexpr CVector3 kProp[] = {
    {0.21F, 0, -0.06F}, {-0.18F, 0.03F, -0.21F}, {-0.06F, -0.12F, 0.15F}, {0.03F, 0.15F, 0.09F}};

// It goes along a line on which nothing else is.
constexpr float kClockStart = -0.5F, kClockStep = 0.01F, kClockHeight = 0.2F;
// The x coordinate alone carries the frame: -0.5 is frame 0, 0 is frame 50, and the last frame of
// "fall", 129, is at 0.79.
CVector3 ClockAt(int frame) {
  return {kClockStart + kClockStep * static_cast<float>(frame), kClockHeight, 0};
}

void WriteRecording(const Performance& performance, const std::string& path) {
  const std::vector<SyntheticCamera> views = performance.GetViews();
  C2DTakeBody take;
  take.frame_rate = performance.rate;
  std::vector<std::shared_ptr<CCameraBase>> cameras;
  for (const SyntheticCamera& view : views) {
    // The number of cameras made so far is the slot of this one, so slot 2 of "jump" gets serial
    // 22.
    const int32_t serial = performance.first_serial + static_cast<int32_t>(cameras.size());
    cameras.push_back(view.MakeCamera(serial));
    take.cameras.push_back({static_cast<uint32_t>(serial), 0, 832, 832});
  }
  for (int frame = 0; frame < performance.frames; ++frame) {
    const auto points = take.frames.emplace_back(std::make_shared<C2DPointSetArray>());
    points->SetTimeStamp(static_cast<float>(frame) / static_cast<float>(performance.rate));
    for (int slot = 0; slot < kCameras; ++slot) {
      auto seen = std::make_unique<CS2DPointSet>(frame, points->GetTimeStamp());
      for (const CVector3& marker : performance.MarkersAt(frame)) {
        const auto [x, y] = views[slot].Project(marker);
        seen->points.push_back(
            {seen->GetCount() + 1, static_cast<float>(x), static_cast<float>(y), 20});
      }
      points->SetAt(slot, std::move(seen));
    }
  }
  // The time of the last frame, not frames divided by rate: 60 frames at 60 per second give 59/60
  // of a second. There must be at least one frame.
  take.duration = take.frames.back()->GetTimeStamp();
  CMoCapArchive archive(path, CArchive::store);
  Write2DTakeHeader(
      archive,
      {.title = performance.name, .notes = "", .sync_flag = performance.keeps_step ? 1 : 0});
  take.Store(archive);
  StoreTakeCameras(archive, cameras, {});
}

// The prop's are labelled.
void WriteTrajectories(const Performance& performance, const std::string& path) {
  C3DTakeContent take;
  take.title = performance.name;
  take.frame_rate = performance.rate;
  take.length = performance.frames;
  // Frame 0 can tell the number of tracks because MarkersAt gives the same markers in the same
  // order for each frame. The prop comes first, so an index below four means a labelled track.
  for (size_t marker = 0; marker < performance.MarkersAt(0).size(); ++marker) {
    const bool is_labelled = marker < std::size(kProp);
    const int id = static_cast<int>(marker) + 1;
    auto track = is_labelled ? std::make_unique<C3DTrackStream>(1, "Prop", id, std::to_string(id))
                             : std::make_unique<C3DTrackStream>();
    for (int frame = 0; frame < performance.frames; ++frame) {
      const float time = static_cast<float>(frame) / static_cast<float>(performance.rate);
      track->SetAtGrow(frame, C3DTrack(time, performance.MarkersAt(frame)[marker]));
    }
    track->RebuildSegments();
    (is_labelled ? take.tracks : take.unlabeled_tracks).push_back(std::move(track));
  }
  CMoCapArchive archive(path, CArchive::store);
  take.Store(archive);
}

void WriteImages(const Performance& performance, const std::string& path) {
  constexpr int kWidth = 32, kHeight = 16;
  GrayscaleTakeBody take;
  std::vector<std::unique_ptr<ImageDevice>> devices;
  for (int slot = 0; slot < kCameras; ++slot) {
    const int serial = performance.first_serial + slot;
    devices.push_back(std::make_unique<ImageDevice>(serial, kWidth, kHeight));
    take.cameras.shown.push_back(slot);
    take.cameras.recorded.push_back(slot);
    GrayscaleCamera& camera = take.cameras.slots.emplace_back();
    camera.id = static_cast<uint32_t>(serial);
    camera.image_width = kWidth;
    camera.image_height = kHeight;
    camera.frame_interval = kImageInterval;
  }
  // An image stands for the frame at which its interval begins: 60 frames give images 0 to 29,
  // with the times of frames 0, 2, 4 and so on up to 58.
  for (int image = 0; image * kImageInterval < performance.frames; ++image) {
    const auto set = take.sets.emplace_back(std::make_shared<CGrayscaleFrameSet>());
    set->SetTimeStamp(static_cast<float>(image * kImageInterval) /
                      static_cast<float>(performance.rate));
    for (int slot = 0; slot < kCameras; ++slot) {
      Vistrel::Frame frame;
      frame.SetCamera(devices[slot].get());
      frame.SetFrameType(eVideoMode::kGrayscale);
      // One even grey, a step lighter with each image. "walk" takes 0 to 29, "jump" 70 to 109 and
      // "fall" 140 to 204, so a single pixel tells both the performance and the image. Longer
      // takes must not let these ranges meet or pass 255.
      const std::vector<uint8_t> pixels(kWidth * kHeight, performance.grey + image);
      frame.PrepareFrameBuffer(pixels.size(), false);
      frame.FillFrameBuffer(pixels);
      auto picture = std::make_shared<CGrayscaleFrame>();
      picture->SetFromFrame(frame);
      set->SetImage(slot, picture);
    }
  }
  CMoCapArchive archive(path, CArchive::store);
  WriteGrayscaleTakeHeader(archive, {performance.name, ""});
  take.Store(archive);
}

void WriteProp(const std::string& path) {
  const auto prop = MakeStageBody({std::begin(kProp), std::end(kProp)});
  prop->SetName("Prop");
  CMoCapDoc document;
  DocAddSkeleton(prop);
  document.SaveFile(path, 0);
}

}  // namespace

// The motion depends on the frame and not on the rate: at frame 60 the way is 0.5, so the prop has
// turned by 0.5 and gone 0.15 along x. Others rely on the order of prop, badge and clock, since
// PropMarkers and WriteTrajectories pick the prop by its place at the front.
std::vector<CVector3> Performance::MarkersAt(int frame) const {
  const float way = static_cast<float>(frame) / 120;
  std::vector<CVector3> markers;
  for (const CVector3& marker : kProp) {
    markers.push_back(TransformPoint(marker, CMatrix4::RotationY(way)) +
                      CVector3{0.3F * way, 1.2F, 0});
  }
  markers.push_back(badge);
  markers.push_back(ClockAt(frame));
  return markers;
}

std::vector<SyntheticCamera> Performance::GetViews() const {
  std::vector<SyntheticCamera> views;
  for (const CVector3& place : {CVector3{4, 2, 0}, {0, 2.5F, 4}, {-4, 3, 1}, {1, 2, -4}}) {
    // Turns the whole ring by another amount for each performance, 0.1 for "walk" and 0.4 for
    // "solo", so that no two of them share their camera positions.
    const float turn = static_cast<float>(first_serial) / 100;
    views.emplace_back(TransformPoint(place, CMatrix4::RotationY(turn)), CVector3{0, 1, 0},
                       SyntheticCamera::Optics());
  }
  return views;
}

std::span<const Performance> Performances() {
  // Static, so that the spans and pointers handed out stay valid. The order counts, as the first
  // kRecordings entries are those that get recordings, images and films. Any two badges, that of
  // the live performance included, are at least half a metre apart, far more than kNear.
  static const Performance all[] = {
      {"walk", 60, 60, 10, true, {-0.8F, 0.4F, 0.5F}, 0},
      {"jump", 120, 80, 20, false, {0.8F, 0.4F, 0.5F}, 70},
      {"fall", 200, 130, 30, true, {0.8F, 0.4F, -0.5F}, 140},
      {"solo", 100, 40, 40, true, {-0.8F, 0.4F, -0.5F}, 210},
  };
  return all;
}

const Performance& LivePerformance() {
  static const Performance live = {"live", 100, 1, 900, true, {-0.8F, 0.9F, -0.6F}, 0};
  return live;
}

// One marker at a badge is enough, whatever else is among them. No markers at all give null.
const Performance* FindPerformance(std::span<const CVector3> markers) {
  const auto shows = [&](const Performance& performance) {
    return std::ranges::any_of(markers, [&](const CVector3& marker) {
      return Distance(marker, performance.badge) < kNear;
    });
  };
  const auto found = std::ranges::find_if(Performances(), shows);
  if (found != Performances().end()) return &*found;
  return shows(LivePerformance()) ? &LivePerformance() : nullptr;
}

// The end of a block doesn't belong to it: "jump" has 20 to 23, and 24 gives null.
const Performance* FindPerformance(int32_t camera) {
  const auto has = [&](const Performance& performance) {
    return camera >= performance.first_serial && camera < performance.first_serial + kCameras;
  };
  const auto found = std::ranges::find_if(Performances(), has);
  if (found != Performances().end()) return &*found;
  return has(LivePerformance()) ? &LivePerformance() : nullptr;
}

std::optional<int> FindFrame(std::span<const CVector3> markers) {
  for (const CVector3& marker : markers) {
    // Every marker yields some number here, also one of the prop, so the full distance to the
    // clock of that frame decides. An x of -0.197 rounds from 30.3 to frame 30, whose clock is 3
    // mm away and within the 5 mm allowed, which is half a step.
    const int frame = static_cast<int>(std::lround((marker.x - kClockStart) / kClockStep));
    if (Distance(marker, ClockAt(frame)) < kNear / 2) return frame;
  }
  return {};
}

// Any performance would do: at frame 0 the prop is still unturned and at the same place in all of
// them. Cutting the list drops the badge and the clock.
std::vector<CVector3> PropMarkers() {
  std::vector<CVector3> markers = LivePerformance().MarkersAt(0);
  markers.resize(std::size(kProp));
  return markers;
}

void MakeMaterial(const std::string& folder) {
  const auto path = [&](const std::string& name) { return folder + "/" + name; };
  const auto film = [&](const std::string& name) {
    MakeNumberedVideo(path(name + ".avi"), 2 * kFilmRate, 160, 48, "-c:v mjpeg -q:v 3",
                      std::to_string(kFilmRate));
  };
  for (const Performance& performance : Performances()) {
    WriteTrajectories(performance, path(performance.name + ".pt3"));
  }
  for (const Performance& performance : Performances().first(kRecordings)) {
    WriteRecording(performance, path(performance.name + ".pt2"));
    WriteImages(performance, path(performance.name + ".grs"));
    film(performance.name + "-1");
  }
  film("other");
  WriteProp(path("prop.rgb"));
}

void MakeProjects(const std::string& folder, const std::string& home) {
  const auto at_home = [&](std::vector<std::string> names) {
    for (std::string& name : names) name = home + "/" + name;
    return names;
  };
  // The lists differ in order and length, so that a position in one tells nothing about another:
  // project 1 has "fall" before "jump" as recordings but after it as trajectories. Projects 2 and
  // 3 leave some kinds empty.
  const struct {
    std::vector<std::string> recordings, trajectories, images, films;
  } projects[kProjects] = {
      {{"walk.pt2", "jump.pt2"}, {"walk.pt3"}, {"walk.grs"}, {"walk-1.avi"}},
      {{"fall.pt2", "jump.pt2"},
       {"jump.pt3", "fall.pt3"},
       {"walk.grs", "fall.grs"},
       {"fall-1.avi"}},
      {{}, {"solo.pt3", "walk.pt3"}, {}, {"walk-1.avi"}},
      {{"jump.pt2", "fall.pt2"}, {}, {}, {"fall-1.avi", "other.avi"}},
  };
  for (int i = 0; i < kProjects; ++i) {
    const auto& [recordings, trajectories, images, films] = projects[i];
    ProjectFile project;
    project.title = std::to_string(i);
    project.takes_2d = at_home(recordings);
    project.takes_3d = at_home(trajectories);
    project.models = at_home({"prop.rgb"});
    project.grayscale_takes = at_home(images);
    project.scene_videos = at_home(films);
    CMoCapArchive archive(folder + "/" + project.title + ".mcp", CArchive::store);
    project.Serialize(archive);
  }
}
