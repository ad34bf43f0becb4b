#pragma once

#include <cstdint>

namespace Vistrel {

class Frame;
class cObject;

// A run of bright pixels in one image row.
struct Segment {
  std::int16_t startY;
  std::int16_t startX;
  std::int16_t length;
  std::int32_t accumulatedX;    // sum of x weighted by intensity
  std::int32_t accumulatedInt;  // sum of the intensities
  Segment* next;                // the next run of the same blob
  cObject* object;              // the blob that the run belongs to

  int StopX() const { return startX + length - 1; }
  void SetSegment(int start_x, int y, int stop_x);
};

// A marker blob as one camera sees it. Its centroid and area are quotients of sums, as devices send
// them: X = xSum / weight, Y = ySum / weight, Area = weight / divisor.
class cObject {
 public:
  cObject() { Clear(); }

  // Everything but the frame reference and the cached roundness goes back to its initial value.
  void Clear();
  void PurgeReferences();

  void AddSegment(Segment* segment);
  // Merges another blob into this one: its whole run list moves here, and it becomes partial.
  // Called with itself, it only makes the object whole again.
  void AddSegmentList(cObject* other);

  // Each forms the sums and the bounds from the run list.
  void ProcessLineSegments();          // binary pixels
  void ProcessWeightedLineSegments();  // runs with intensities
  void ProcessSubPixelLineSegments();  // runs in half pixels
  // Each takes ready-made sums.
  void ProcessObjectData(int x, int y, int weight);
  void ProcessPrecisionData(int x, int y, int weight);
  void SetObject(float x, float y, float area, int divisor);
  // Takes sums that may need more than 32 bits: while one does, all of them are halved together
  // with the divisor, so that centroid and area keep their values (the area only as long as the
  // divisor is above 1).
  void SetSums(std::int64_t x, std::int64_t y, std::int64_t weight, int divisor);

  float X() const { return static_cast<float>(xSum) / static_cast<float>(weight); }
  float Y() const { return static_cast<float>(ySum) / static_cast<float>(weight); }
  float Area() const { return static_cast<float>(weight) / static_cast<float>(divisor); }
  float Radius() const;

  // Bounds in pixels, edges included; estimated from centroid and area where no runs are known.
  int Left() const { return CalculateDimensions().left; }
  int Right() const { return CalculateDimensions().right; }
  int Top() const { return CalculateDimensions().top; }
  int Bottom() const { return CalculateDimensions().bottom; }
  int Width() const;
  int Height() const;
  // Width by height; 1 for a blob without runs.
  float Aspect() const;

  // 1 for a symmetric blob, less for one that is elongated or lopsided. Computed once; several
  // threads may ask at the same time.
  float Roundness();
  void SetRoundness(float value);
  // The blob's weight in the quadrants around its centroid, axis-parallel and diagonal ones in
  // turn. False, with all of them 1, when the frame keeps no pixels.
  bool QuadValues(float& axis1, float& diagonal1, float& axis2, float& diagonal2, float& axis3,
                  float& diagonal3, float& axis4, float& diagonal4) const;

  int Label() const { return label; }
  void SetLabel(int value) { label = value; }
  bool PartialObject() const { return partialObject; }
  void SetPartialObject(bool value) { partialObject = value; }
  cObject* AggregationObject() const { return aggregationObject; }
  void SetAggregationObject(cObject* value) { aggregationObject = value; }
  Segment* SegmentHead() const { return segmentHead; }
  Segment* Segments() const { return segmentHead; }
  Segment* SegmentTail() const { return segmentTail; }
  void SetFrameRef(Frame* value) { frame = value; }

 private:
  friend class CompressedFrame;  // stores the record field by field
  friend class Frame;            // moves run lists when it copies a frame

  struct Bounds {
    std::int16_t left, right, top, bottom;
  };
  // The bounds from the runs when there are any. An estimate is never kept, because readers on
  // several threads share a blob.
  Bounds CalculateDimensions() const;
  void BoundSegments();

  Frame* frame = nullptr;
  Segment* segmentHead;
  Segment* segmentTail;
  cObject* aggregationObject;  // the blob that this one was merged into
  bool partialObject;          // was merged into another
  bool dimensionsValid;        // the bounds below are those of the runs
  bool roundnessValid;
  float roundness = 0;
  std::int32_t ySum;
  std::int32_t xSum;
  std::int32_t weight;
  std::int16_t divisor;
  std::int16_t left;
  std::int16_t right;
  std::int16_t top;
  std::int16_t bottom;
  std::int32_t label;
};

// Two blobs that turned out to be one.
class ObjectLink {
 public:
  void SetLink(cObject* master, cObject* slave) {
    master_ = master;
    slave_ = slave;
  }
  cObject* GetMaster() const { return master_; }
  cObject* GetSlave() const { return slave_; }

 private:
  cObject* master_ = nullptr;
  cObject* slave_ = nullptr;
};

}  // namespace Vistrel
