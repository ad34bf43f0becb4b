/*
 * Feeds reads of given sizes to a BlockJoiner and checks both the sizes of the delivered blocks
 * and that their bytes, put together, equal what was sent.
 */
#include "camera-library/devices/usb/block_joiner.h"

#include <gtest/gtest.h>

namespace Vistrel {
namespace {

TEST(BlockJoiner, EndsABlockAtAShortReadOrAtTheLargestSize) {
  constexpr std::size_t kFull = BlockJoiner::kLargestRead;
  constexpr std::size_t kLargest = 2 * kFull + 512;
  // After two full reads, a read of 600 bytes gives 512 to complete the largest block, and the
  // other 88 make a block of their own because the read was short. An empty read ends a block of
  // two full reads.
  const struct {
    std::size_t largest;
    std::vector<std::size_t> reads, blocks;
  } cases[] = {
      {kLargest, {100, 0, 7}, {100, 0, 7}},
      {kLargest, {kFull, 12, 5}, {kFull + 12, 5}},
      {kLargest, {kFull, kFull, 0, 5}, {2 * kFull, 5}},
      {kLargest, {kFull, kFull, 512, 5}, {kLargest, 5}},
      {kLargest, {kFull, kFull, 600, 5}, {kLargest, 88, 5}},
      {kLargest, {kFull, kFull, kFull, 5}, {kLargest, kFull - 512 + 5}},
      {32768, {32768, 32768, 3}, {32768, 32768, 3}},
  };
  for (const auto& c : cases) {
    BlockJoiner joiner(c.largest);
    std::vector<std::uint8_t> sent, received;
    std::vector<std::size_t> blocks;
    for (const std::size_t size : c.reads) {
      for (std::size_t i = 0; i < size; ++i) sent.push_back(static_cast<std::uint8_t>(i % 251));
      // The view is taken after the bytes are appended, since growing the vector can move them.
      joiner.Add(Bytes(sent).last(size), [&](Bytes block) {
        blocks.push_back(block.size());
        received.insert(received.end(), block.begin(), block.end());
      });
    }
    EXPECT_EQ(blocks, c.blocks);
    EXPECT_TRUE(received == sent);
  }
}

}  // namespace
}  // namespace Vistrel
