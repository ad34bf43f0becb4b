#pragma once

// How a take's markers are written as a C3D file.
struct C3dOptions {
  float scale = 1;
  int rotation = 0;  // degrees about the vertical axis: 0, 90, 180 or 270
  bool unlabeled_tracks = true;
  bool in_model_frame = false;  // positions relative to the first model's root
};
