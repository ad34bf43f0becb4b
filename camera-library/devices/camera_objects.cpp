// From a frame's runs of bright pixels to its blobs.
#include "camera-library/devices/camera_frames.h"

namespace Vistrel {
namespace {

// Gives every run of a frame a blob: that of the first run above it which it touches, corners
// included, or a new one. Where it touches further runs, their blobs are linked to its own.
class RunJoiner {
 public:
  explicit RunJoiner(Frame& frame) : frame_(frame) {}

  void Join() {
    for (int i = 0; i < frame_.SegmentCount(); ++i) {
      Segment& run = *frame_.GetSegment(i);
      if (i == 0 || run.startY > row_.y) OpenRow(i, run.startY);
      run.object = nullptr;
      JoinRunsAbove(run);
      if (run.object == nullptr) OpenBlob(run);
      ExtendRow(run);
    }
    frame_.SetLinkCount(link_count_);
    frame_.SetObjectCount(blob_count_);
  }

 private:
  // Runs of one image row, in the device's order.
  struct Row {
    int begin = 0;  // index of the first run
    int end = 0;    // index past the last run
    int y = 0;
    // Neither starts nor ends ever go back to the left. Then the runs that touch another one lie
    // side by side, and most of the row needn't be looked at.
    bool ordered = true;
  };

  void OpenRow(int first_run, int y) {
    above_ = row_;
    row_ = Row{first_run, first_run, y, true};
    candidate_ = above_.begin;
  }

  void ExtendRow(const Segment& run) {
    if (row_.end > row_.begin) {
      const Segment& left = *frame_.GetSegment(row_.end - 1);
      const bool goes_on = run.startX >= left.startX && run.StopX() >= left.StopX();
      row_.ordered = row_.ordered && goes_on;
    }
    ++row_.end;
  }

  void JoinRunsAbove(Segment& run) {
    if (above_.y + 1 != run.startY) return;
    for (int i = FirstCandidate(run); i < above_.end; ++i) {
      const Segment& above = *frame_.GetSegment(i);
      const bool is_right_of_run = above.startX - 1 > run.StopX();
      if (is_right_of_run && above_.ordered) break;
      if (is_right_of_run || IsLeftOf(above, run) || above.object == nullptr) continue;
      if (run.object == nullptr) {
        above.object->AddSegment(&run);
      } else if (link_count_ < Frame::kMaxLinks) {
        frame_.GetLink(link_count_++)->SetLink(run.object, above.object);
      }
    }
  }

  // Index of the first run above that may touch this one.
  int FirstCandidate(const Segment& run) {
    if (!above_.ordered) return above_.begin;
    if (run.startX < candidate_start_) candidate_ = above_.begin;
    candidate_start_ = run.startX;
    while (candidate_ < above_.end && IsLeftOf(*frame_.GetSegment(candidate_), run)) ++candidate_;
    return candidate_;
  }

  // True when even the corners don't touch.
  static bool IsLeftOf(const Segment& above, const Segment& run) {
    return above.StopX() + 1 < run.startX;
  }

  void OpenBlob(Segment& run) {
    if (blob_count_ == Frame::kMaxObjects) return;
    cObject& blob = *frame_.Object(blob_count_++);
    blob.Clear();
    blob.AddSegment(&run);
  }

  Frame& frame_;
  Row above_;
  Row row_;
  // The runs above before this index end left of column candidate_start_.
  int candidate_ = 0;
  int candidate_start_ = 0;
  int link_count_ = 0;
  int blob_count_ = 0;
};

// The blob that this one has become a part of, or itself. Shortens the way for the next search.
cObject* WholeBlob(cObject* blob) {
  while (cObject* next = blob->AggregationObject()) {
    if (next->AggregationObject() != nullptr) {
      blob->SetAggregationObject(next->AggregationObject());
    }
    blob = next;
  }
  return blob;
}

void MergeLinkedBlobs(Frame& frame) {
  for (int i = 0; i < frame.LinkCount(); ++i) {
    const ObjectLink& link = *frame.GetLink(i);
    WholeBlob(link.GetMaster())->AddSegmentList(WholeBlob(link.GetSlave()));
  }
}

// Fills the places of merged blobs with whole ones from the end.
void RemovePartialBlobs(Frame& frame) {
  int gap = 0;
  int last = frame.ObjectCount() - 1;
  for (;;) {
    while (last >= 0 && frame.Object(last)->PartialObject()) --last;
    while (gap < last && !frame.Object(gap)->PartialObject()) ++gap;
    if (gap >= last) break;
    *frame.Object(gap) = *frame.Object(last);
    frame.Object(last)->SetPartialObject(true);
  }
  frame.SetObjectCount(last + 1);
}

}  // namespace

void CameraFrames::ReportSegmentOverflow() {
  Health().Report(HealthMonitor::kSegmentOverflow, 1, "Segment Overflow");
}

void CameraFrames::ConvertSegmentsToPartials(Frame& frame) {
  if (frame.SegmentCount() == 0) {
    frame.SetObjectCount(0);
    return;
  }
  RunJoiner(frame).Join();
  if (frame.LinkCount() == Frame::kMaxLinks) {
    Health().Report(HealthMonitor::kAggregationOverflow, 1, "Aggregation Overflow");
  }
  if (frame.ObjectCount() == Frame::kMaxObjects) {
    Health().Report(HealthMonitor::kObjectOverflow, 1, "Object Overflow");
  }
}

void CameraFrames::ConvertPartialsToObjects(Frame& frame) {
  ConvertPartials(frame, &cObject::ProcessLineSegments);
}

void CameraFrames::ConvertWeightedPartialsToObjects(Frame& frame) {
  ConvertPartials(frame, &cObject::ProcessWeightedLineSegments);
}

void CameraFrames::ConvertSubPixelPartialsToObjects(Frame& frame) {
  ConvertPartials(frame, &cObject::ProcessSubPixelLineSegments);
}

void CameraFrames::ConvertPartials(Frame& frame, void (cObject::*finish)()) {
  if (frame.ObjectCount() == 0) return;
  MergeLinkedBlobs(frame);
  RemovePartialBlobs(frame);
  for (int i = 0; i < frame.ObjectCount(); ++i) (frame.Object(i)->*finish)();
}

}  // namespace Vistrel
