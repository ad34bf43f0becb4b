/*
 * Readies the attached model when a seek lands on a new frame, and only then tells its readers.
 */
#include "workstation/data/scene/pose.h"

#include "workstation/data/scene/model.h"

bool CPoseSetStream::SeekTime(float time) {
  if (!CDataSetStream::SeekTime(time) || GetFrame() == nullptr) return false;
  if (skeleton_ == nullptr) return true;
  if (time == 0) {
    skeleton_->ResetRootToReference();
  } else {
    skeleton_->ClearAssignedMarkers();
  }
  skeleton_->BumpReaders();
  return true;
}
