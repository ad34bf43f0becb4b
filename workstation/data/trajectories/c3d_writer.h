#pragma once

#include <optional>
#include <span>
#include <string>
#include <vector>

#include "camera-library/core/frames/time_code.h"

class CArchive;

// A marker in one frame of a C3D file. The file's z points up.
struct C3DPoint {
  float x = 0;          // millimetres
  float y = 0;          // millimetres
  float z = 0;          // millimetres
  float residual = -1;  // below 0 for a marker that wasn't seen
};

// What a C3D file says before its points.
struct C3DFileHeader {
  std::vector<std::string> labels;  // one for each point, in Windows-1252
  int label_length = 0;             // characters to which all of them are filled up or cut
  int frame_count = 0;
  int frame_rate = 0;                          // frames per second
  std::optional<Vistrel::sTimeCode> timecode;  // of the first frame
};

// Writes the published C3D format: points as floating-point numbers, without analog data.
//
//   C3DWriter writer(archive, header);
//   writer.WriteFrame(points);  // for each frame
//   writer.Finish();
class C3DWriter {
 public:
  // Throws an ArchiveDataError when there is more than the format can hold.
  C3DWriter(CArchive& archive, const C3DFileHeader& header);

  // As many points as there are labels.
  void WriteFrame(std::span<const C3DPoint> points);
  void Finish();

 private:
  CArchive& archive_;
};
