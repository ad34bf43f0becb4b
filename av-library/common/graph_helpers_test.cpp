#include "av-library/common/graph_helpers.h"

#include <gtest/gtest.h>

#include "tools/simulated-video/testing/simulated_video.h"

namespace mediaweave {
namespace {

TEST(InsertFilterBefore, RestoresTheOldConnectionWhenEitherSideRefuses) {
  const SimulatedVideo machine;
  // The first takes no pictures; the second takes them and gives none.
  for (const char* misfit : {"audioconvert", "jpegenc"}) {
    const auto source = MakeElement("videotestsrc");
    const auto converter = MakeElement("videoconvert");
    const auto filter = MakeElement(misfit);
    const auto graph = MakeElement("pipeline");
    AddChain(graph.get(), {source.get(), converter.get()});
    AddChain(graph.get(), {filter.get()});
    EXPECT_EQ(InsertFilterBefore(converter.get(), filter.get()), kCannotConnect) << misfit;
    EXPECT_EQ(GST_PAD_PEER(PadOf(source.get(), "src").get()), PadOf(converter.get(), "sink").get());
  }
}

}  // namespace
}  // namespace mediaweave
