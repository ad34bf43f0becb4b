/*
 * Runs the filter over rectangular blobs built from runs, one case at a time, with the same limits
 * throughout.
 */
#include "camera-library/core/client-modules/object_filter.h"

#include <gtest/gtest.h>

#include "camera-library/core/frames/object.h"

namespace Vistrel {
namespace {

TEST(ObjectFilter, TestsAreaAndEitherAspectOrRoundness) {
  struct Case {
    int mode, width, height;
    float roundness;
    bool passes;
  };
  // Sides of 3 and 10 give an aspect of 0.3, under the limit of 0.5, yet mode 2 passes them on
  // roundness alone. Mode 3 must act as mode 2.
  for (const Case& c : {Case{0, 1, 1, 0, true},
                        {1, 3, 10, 1, false},
                        {1, 10, 3, 1, false},
                        {1, 6, 10, 0, true},
                        {1, 10, 10, 0, true},
                        {1, 11, 10, 1, false},
                        {1, 3, 3, 1, false},
                        {2, 3, 10, 0.8f, true},
                        {3, 6, 10, 0.6f, false},
                        {2, 11, 10, 1, false}}) {
    std::array<Segment, 10> runs{};
    cObject blob;
    for (int y = 0; y < c.height; ++y) {
      // Ending at 19 + width makes the run cover width pixels: 3 of them are 20 to 22.
      runs[y].SetSegment(20, y, 19 + c.width);
      blob.AddSegment(&runs[y]);
    }
    blob.ProcessLineSegments();
    blob.SetRoundness(c.roundness);
    cModuleObjectFilter filter;
    filter.SetSettings({c.mode, 10, 100, 0.5f, 0.7f});
    EXPECT_EQ(filter.TestObject(&blob), c.passes) << c.mode << ": " << c.width << " x " << c.height;
  }
}

}  // namespace
}  // namespace Vistrel
