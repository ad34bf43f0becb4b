#pragma once

#include <cstdint>
#include <vector>

struct C2DTakeBody;

// In how many frames of the whole take a camera saw what.
struct WandSightings {
  int none = 0;
  int several = 0;  // spots
  int wands = 0;    // of those: three in a line
  int resting = 0;  // one spot, where it was before
  int moving = 0;   // one spot
};

// What one camera saw of the marker that was waved through the volume. Sample j of every camera is
// the same instant.
struct WandCamera {
  int32_t width = 0;          // of the image, pixels
  int32_t height = 0;         // of the image, pixels
  std::vector<float> points;  // pairs (x, y) in pixels; (-1, -1) unless it saw exactly one marker
  // For telling the user which camera has too few samples, and why.
  uint32_t number = 0;  // on its own display
  uint32_t serial = 0;
  WandSightings sightings = {};
  // Like the points, but close together at the end of the take: whether it still stood there.
  std::vector<float> last_points = {};

  int GetSampleCount() const { return static_cast<int>(points.size() / 2); }
  // Those in which it saw the marker; a spot that stays where it is counts once.
  int CountUsableSamples() const;
};

struct WandSampleOptions {
  static constexpr int kFewestSamples = 80;
  static constexpr int kMostSamples = 500;

  int samples = 100;        // of each camera; there are fewer when the take has no more
  int minimum_cameras = 1;  // that see exactly one marker at every chosen instant
  // The cameras' frames belong together by frame ID. Otherwise they do as they stand in the take.
  bool match_frame_ids = true;
};

// Chooses samples from all over a take, whose frames must be in memory. Instants at which the
// marker rests are left out. The result has the order of the take's cameras.
std::vector<WandCamera> ChooseWandSamples(const C2DTakeBody& take,
                                          const WandSampleOptions& options);
