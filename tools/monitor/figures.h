#pragma once

#include <map>
#include <optional>
#include <span>
#include <string>
#include <vector>

#include "tools/monitor/frame_markers.h"
#include "tools/monitor/model_figures.h"
#include "tools/simulated-cameras/scene.h"

struct SeenGroup;

// Sums up what arrives in one period after the other, for people to read.
class Figures {
 public:
  // With the scene in front of simulated cameras, the markers are compared with it.
  explicit Figures(std::optional<simulated_cameras::Scene> scene) : scene_(std::move(scene)) {}

  // Other markers stand before the cameras now; what was compared in this period is dropped.
  void ChangeScene(simulated_cameras::Scene scene);

  // As soon as its markers are there, if there will be any.
  void Add(const SeenGroup& group, const FrameMarkers::Answer& answer);
  void AddBones(std::span<const TrackedBone> bones) { period_.models.Add(bones); }
  // A few lines that show the period of the given length, which then begins anew.
  std::string Report(double seconds);

 private:
  struct Camera {
    int frames = 0;
    int blobs = 0;
  };
  struct Period {
    int groups = 0;
    int groups_in_step = 0;                 // that were found by frame ID
    double largest_spread = 0;              // seconds
    std::map<std::string, Camera> cameras;  // by name
    ModelFigures models;
  };
  struct MarkerPeriod {
    int frames = 0;
    int markers = 0;
    int markers_of_scene = 0;       // in the same frames
    std::vector<double> errors;     // metres from the scene's nearest marker
    std::vector<double> latencies;  // seconds from the last camera's frame to the markers
  };

  void AddMarkers(const SeenGroup& group, const C3DMarkerSet& markers);
  std::string ReportMarkers();

  std::optional<simulated_cameras::Scene> scene_;
  Period period_;
  MarkerPeriod marker_period_;
};
