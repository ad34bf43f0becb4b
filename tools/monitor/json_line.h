#pragma once

#include <string>

// Builds the line of JSON that the monitor prints for one instant:
//   {"frame": ID, "mode": 2, "time": 1.5, "spread": 0.001, "cameras": {"1001": [[x, y, area], ...],
//   ...}}
// The frame ID has 24 bits; times are in seconds, positions in pixels. Takes have no mode and no
// spread.
class JsonLine {
 public:
  void SetFrameID(int id) { frame_id_ = id & 0xFFFFFF; }
  // The blobs that follow are this camera's.
  void BeginCamera(int serial);
  void AddBlob(float x, float y, float area);

  std::string Finish(double time, int mode, double spread) const;
  std::string Finish(double time) const;

 private:
  std::string Finish(const std::string& mode, double time, const std::string& spread) const;

  int frame_id_ = 0;
  std::string cameras_;
  bool first_blob_ = true;
};
