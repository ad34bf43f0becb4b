#pragma once

#include <memory>
#include <vector>

#include "workstation/reference-video/av_source.h"

class CArchive;

// The scene's video cameras.
class CAVCameraArray : public std::vector<std::shared_ptr<CAVCamera>> {
 public:
  // Their ids and calibrations as one block of 8,480 bytes, at most 24 of them, and behind it their
  // names and which one is in use. Loading adds a camera to the document for each, and uses that
  // one again; the user is told when it can't be opened. A block that isn't whole or holds no
  // finite numbers gives an ArchiveDataError, and nothing is added.
  void Serialize(CArchive& archive, bool enciphered);
};
