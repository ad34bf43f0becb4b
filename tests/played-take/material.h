#pragma once

#include <cstdint>
#include <optional>
#include <span>
#include <string>
#include <vector>

#include "workstation/data/scene/camera_base.h"
#include "workstation/data/testing/cameras_for_tests.h"
#include "workstation/tracking/model/skeleton.h"

// A take that differs from the others in all that the window shows of it, so that every place of
// the window tells by itself whose it is.
struct Performance {
  std::string name;
  int rate;  // frames per second
  int frames;
  int32_t first_serial;  // of its cameras
  bool keeps_step;       // they do, so that frames belong together by their IDs
  CVector3 badge;        // a marker that only this one has there
  uint8_t grey;          // of its first image; the others follow

  // Its frame is told by another marker, and four are those of a prop.
  std::vector<CVector3> MarkersAt(int frame) const;
  std::vector<SyntheticCamera> GetViews() const;
};

inline constexpr int kRecordings = 3;  // the first ones; of the last there are trajectories only
std::span<const Performance> Performances();
// What the live cameras see, always in the same frame.
const Performance& LivePerformance();
// By the badge, or by a camera. Null for none of them.
const Performance* FindPerformance(std::span<const CVector3> markers);
const Performance* FindPerformance(int32_t camera);
// Which one these markers tell.
std::optional<int> FindFrame(std::span<const CVector3> markers);

// Of the prop in the first frame.
std::vector<CVector3> PropMarkers();

// One image for so many frames.
inline constexpr int kImageInterval = 2;
inline constexpr int kFilmRate = 25;

// Files of all of them, and of the prop: "walk.pt2", "walk.pt3", "walk.grs" and "walk-1.avi",
// which shows the numbers of its frames. "other.avi" belongs to none.
void MakeMaterial(const std::string& folder);

// "0.mcp" and so on, made of files that will lie in `home`.
inline constexpr int kProjects = 4;
void MakeProjects(const std::string& folder, const std::string& home);
