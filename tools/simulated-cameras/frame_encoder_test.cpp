/*
 * Decodes the encoder's datagrams as a host would and compares the result with the spots that went
 * in. Join checks the size and fragment word of each datagram and rebuilds the message, from which
 * the tests read their format at fixed offsets. MeasurePrecision goes further and works out
 * centroid and roundness from the pixels.
 */
#include "tools/simulated-cameras/frame_encoder.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <bit>
#include <cmath>
#include <numbers>
#include <random>

namespace simulated_cameras {
namespace {

constexpr int kSize = 832;

// Puts datagrams together the way a host does: the first whole, then the payloads in order.
Bytes Join(const std::vector<Bytes>& datagrams, std::size_t header_size, std::size_t word_offset) {
  Bytes message;
  for (std::size_t i = 0; i < datagrams.size(); ++i) {
    const Bytes& datagram = datagrams[i];
    // 1472 bytes with 8 of UDP and 20 of IP make the 1500 of an Ethernet frame.
    EXPECT_LE(datagram.size(), 1472u);
    const std::uint16_t last = i + 1 == datagrams.size() ? 0x8000 : 0;
    EXPECT_EQ(Read16(datagram, word_offset), i | last);
    // Only the first header stays, so payload byte n is at header_size + n.
    message.insert(message.end(), datagram.begin() + (i == 0 ? 0 : header_size), datagram.end());
  }
  return message;
}

// What a host measures of the one spot in a precision message.
struct Measured {
  double x = 0;
  double y = 0;
  // The lightest quadrant's weight over the heaviest's, 1 when all are equal.
  double roundness = 0;
  int above_threshold = 0;
};

// Shares a pixel's weight out among the quadrants around the centroid.
void FillQuadrants(double weight, double dx, double dy, double (&quadrants)[4]) {
  // A pixel within half a pixel of the dividing line counts on both sides: with dx 0.2, 0.7 of it
  // lies to the right and 0.3 to the left.
  const double right = std::clamp(dx + 0.5, 0.0, 1.0);
  const double below = std::clamp(dy + 0.5, 0.0, 1.0);
  quadrants[0] += weight * (1 - right) * (1 - below);
  quadrants[1] += weight * right * (1 - below);
  quadrants[2] += weight * (1 - right) * below;
  quadrants[3] += weight * right * below;
}

Measured MeasurePrecision(const Bytes& message) {
  struct Pixel {
    int x, y, value;
  };
  std::vector<Pixel> pixels;
  const int threshold = message[24];
  // A run is x, y, its pixels and a zero; the inner loop stops at the zero and the step after it
  // skips it.
  for (std::size_t at = 25; at + 5 <= message.size();) {
    int x = Read16(message, at);
    const int y = Read16(message, at + 2);
    for (at += 4; at < message.size() && message[at] != 0; ++at) {
      pixels.push_back({x++, y, message[at]});
    }
    ++at;
  }

  Measured measured;
  double total = 0;
  for (const Pixel& pixel : pixels) {
    // Values below 32 count for nothing and the rest are stretched to 0 to 255, so 143 weighs 126.
    const int weight = pixel.value < 32 ? 0 : static_cast<int>((pixel.value - 32) / 223.0 * 255);
    total += weight;
    measured.x += weight * pixel.x;
    measured.y += weight * pixel.y;
    measured.above_threshold += pixel.value > threshold;
  }
  measured.x /= total;
  measured.y /= total;

  double straight[4] = {};
  double diagonal[4] = {};
  for (const Pixel& pixel : pixels) {
    const double dx = pixel.x - measured.x, dy = pixel.y - measured.y;
    FillQuadrants(pixel.value, dx, dy, straight);
    // The same quadrants turned by 45 degrees. A spot stretched along x or y fills the straight
    // ones evenly and only shows here.
    FillQuadrants(pixel.value, (dx - dy) * 0.707, (dx + dy) * 0.707, diagonal);
  }
  const auto [low1, high1] = std::minmax_element(std::begin(straight), std::end(straight));
  const auto [low2, high2] = std::minmax_element(std::begin(diagonal), std::end(diagonal));
  measured.roundness = std::min(*low1, *low2) / std::max(*high1, *high2);
  return measured;
}

Sighting Spot(double x, double y, double radius) {
  return {{x, y}, std::numbers::pi * radius * radius};
}

TEST(FrameEncoder, PrecisionSpotsKeepTheirCentroidAndLookRoundWhereverTheyLie) {
  std::mt19937 random(1);
  // Keeps the spots, with a radius of 6 at most, clear of the picture's edges, which would cut
  // them and shift the centroid.
  std::uniform_real_distribution<double> place(20, 800);
  FrameEncoder encoder(kSize, kSize);
  for (double radius : {0.9, 1.1, 1.3, 1.7, 2.5, 6.0}) {
    SCOPED_TRACE(radius);
    for (int i = 0; i < 200; ++i) {
      const Sighting spot = Spot(place(random), place(random), radius);
      const Bytes message = Join(encoder.Encode({.threshold = 200}, 77, {&spot, 1}), 24, 18);
      const Measured measured = MeasurePrecision(message);
      ASSERT_NEAR(measured.x, spot.centre.x, 0.01);
      ASSERT_NEAR(measured.y, spot.centre.y, 0.01);
      ASSERT_GE(measured.above_threshold, 1);
      ASSERT_GE(measured.roundness, 0.8);  // hosts ignore less round markers
    }
  }
}

// Some 150 spots, so that the messages need several fragments.
std::vector<Sighting> ManySpots() {
  std::vector<Sighting> spots;
  // 13 rows of 13 make 169 spots, whose 3380 bytes as objects need three datagrams. The small
  // fractions give the centres different places within their pixels.
  for (int y = 50; y < 800; y += 60) {
    for (int x = 50; x < 800; x += 60) spots.push_back(Spot(x + y / 1000.0, y - x / 1000.0, 2.2));
  }
  return spots;
}

TEST(FrameEncoder, ObjectFramesCarryEveryCentroidAcrossFragments) {
  const std::vector<Sighting> spots = ManySpots();
  FrameEncoder encoder(kSize, kSize);
  const std::vector<Bytes> datagrams = encoder.Encode({.type = kObjectFrame}, 0xABCDEF, spots);
  ASSERT_GT(datagrams.size(), 1u);
  const Bytes message = Join(datagrams, 24, 18);
  EXPECT_EQ(Read16(message, 0), 0x1005);
  EXPECT_EQ(Read32(message, 20), 0xABCDEFu);
  ASSERT_EQ(message.size(), 24 + 20 * spots.size());
  for (std::size_t i = 0; i < spots.size(); ++i) {
    const std::size_t at = 24 + 20 * i;
    EXPECT_EQ(std::bit_cast<float>(Read32(message, at)), static_cast<float>(spots[i].centre.x));
    EXPECT_EQ(std::bit_cast<float>(Read32(message, at + 4)), static_cast<float>(spots[i].centre.y));
    // The area is cut to a multiple of 1/255, which costs it less than 0.004.
    EXPECT_NEAR(Read32(message, at + 12) / 255.0, spots[i].area, 0.01);
  }
}

TEST(FrameEncoder, AFrameWithoutMarkersIsStillSent) {
  FrameEncoder encoder(kSize, kSize);
  for (MessageType type : {kObjectFrame, kSegmentFrame, kPrecisionFrame}) {
    const Bytes message = Join(encoder.Encode({.type = type}, 5, {}), 24, 18);
    // The threshold byte is there even without spots.
    EXPECT_EQ(message.size(), type == kPrecisionFrame ? 25u : 24u);
  }
}

TEST(FrameEncoder, SegmentRunsCoverTheSpotAndRiseByRow) {
  // The first and third spots overlap, yet their runs within a row must not. The second shares
  // rows with them, and its columns above 400 tell it apart.
  const Sighting spots[] = {Spot(300.3, 400.6, 5), Spot(500, 401, 5), Spot(303, 405, 5)};
  FrameEncoder encoder(kSize, kSize);
  const Bytes message = Join(encoder.Encode({.type = kSegmentFrame}, 1, spots), 24, 18);
  int row = -1;
  int end = -1;
  double area = 0, sum_x = 0, sum_y = 0;  // of the spot that stands alone
  for (std::size_t at = 24; at < message.size(); at += 2) {
    const int word = Read16(message, at);
    if (word & 0x8000) {
      EXPECT_GT(word & 0x7FFF, row);
      row = word & 0x7FFF;
      end = -1;
      continue;
    }
    // Steps to the second word of the pair; the loop's own step then leaves it.
    const int last = Read16(message, at += 2);
    EXPECT_GT(word, end);
    EXPECT_GE(last, word);
    end = last;
    for (int x = word; x <= last && word > 400; ++x) {
      area += 1;
      sum_x += x;
      sum_y += row;
    }
  }
  EXPECT_NEAR(area, spots[1].area, 0.1 * spots[1].area);
  EXPECT_NEAR(sum_x / area, 500, 0.01);
  EXPECT_NEAR(sum_y / area, 401, 0.01);
}

TEST(FrameEncoder, GreyscaleFramesSendOneRowPerFragment) {
  const Sighting spot = Spot(100, 700, 3);
  FrameEncoder encoder(kSize, kSize);
  const std::vector<Bytes> datagrams = encoder.Encode({.type = kGreyscaleFrame}, 1, {&spot, 1});
  ASSERT_EQ(datagrams.size(), 832u);
  EXPECT_EQ(datagrams[5].size(), 22u + 832);
  const Bytes message = Join(datagrams, 22, 2);
  EXPECT_EQ(message[22 + 700 * 832 + 100], 255);
  // Ten rows above the centre of a spot of radius 3, so it must be black.
  EXPECT_EQ(message[22 + 690 * 832 + 100], 0);
}

// The next frame must not show the spots of the one before.
TEST(FrameEncoder, StartsEveryFrameFromBlack) {
  const Sighting first = Spot(100, 100, 3), second = Spot(600, 600, 3);
  FrameEncoder used(kSize, kSize), fresh(kSize, kSize);
  used.Encode({}, 1, {&first, 1});
  // An encoder without a past serves as the measure: any rest of the first spot would make the two
  // differ.
  EXPECT_EQ(used.Encode({}, 2, {&second, 1}), fresh.Encode({}, 2, {&second, 1}));
}

}  // namespace
}  // namespace simulated_cameras
