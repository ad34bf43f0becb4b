/*
 * Checks the queries, sorting, splitting and merging of marker sets, along with the basic list
 * operations they inherit. Most questions are table cases: CheckAll fills a new set with numbered
 * markers, runs the question and compares the ids it gives back. Fill numbers markers from 1 in
 * the order of their positions, so an expected list of ids also shows the expected order. Sets
 * that are passed in to be filled often hold something beforehand, to tell replacing from
 * appending.
 */
#include "workstation/data/scene/marker_set_3d.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <functional>
#include <vector>

namespace {

using testing::ElementsAre;

std::vector<int> Ids(const C3DMarkerSet& set) {
  std::vector<int> ids;
  for (const auto& marker : set.GetAll()) ids.push_back(marker->GetId());
  return ids;
}

// 0 for no marker.
std::vector<int> IdOf(const std::shared_ptr<C3DMarker>& marker) {
  // The braces make a list with this one element, not a vector of that size. Ids from Fill start
  // at 1, so 0 can't be mistaken for a marker.
  return {marker != nullptr ? marker->GetId() : 0};
}

// A set of markers with the ids 1, 2, 3 and so on.
void Fill(C3DMarkerSet& set, const std::vector<CVector3>& positions) {
  for (const CVector3& position : positions) {
    // The id follows from the count, so it goes on from what the set already holds.
    set.Add(std::make_shared<C3DMarker>(set.GetCount() + 1, position));
  }
}

struct QueryCase {
  const char* what;
  std::vector<CVector3> markers;
  // Gets the set itself and not a const one, since some questions reorder it.
  std::function<std::vector<int>(C3DMarkerSet&)> ask;
  std::vector<int> answer;
};

void CheckAll(const std::vector<QueryCase>& cases) {
  for (const QueryCase& query : cases) {
    // Each case gets its own set, so reordering in one can't affect the next.
    C3DMarkerSet set;
    Fill(set, query.markers);
    EXPECT_EQ(query.ask(set), query.answer) << query.what;
  }
}

// Takes x to y and y to -x.
const CMatrix4 kQuarterTurn = {{{0, 1, 0, 0}, {-1, 0, 0, 0}, {0, 0, 1, 0}, {0, 0, 0, 1}}};

TEST(MarkerSet, FindsMarkersByDistance) {
  // Markers 2 and 3 are equally far from the origin, so the first of them has to win.
  const std::vector<CVector3> both_sides = {{5, 0, 0}, {-2, 0, 0}, {2, 0, 0}};
  const std::vector<CVector3> around_ten = {{9.5F, 0, 0}, {0, 10.2F, 0}, {0, 0, 10.6F}};
  // Around a distance of 10 with a tolerance of 0.1, 8.9 and 11.1 fall just outside, while 11 and
  // 9 lie on the edges and differ equally.
  const std::vector<CVector3> edges_of_band = {{8.9F, 0, 0}, {0, 11, 0}, {9, 0, 0}, {11.1F, 0, 0}};
  // All corners are equally far from the centre, and the two diagonals, with a squared length of
  // 2, are the longest pairs.
  const std::vector<CVector3> square = {{0, 0, 0}, {1, 0, 0}, {1, 1, 0}, {0, 1, 0}};
  CheckAll({
      {"the nearest, the first of equals",
       both_sides,
       [](auto& set) { return IdOf(set.FindNearest({}, 3)); },
       {2}},
      {"exactly at the radius",
       both_sides,
       [](auto& set) { return IdOf(set.FindNearest({}, 2)); },
       {2}},
      {"none within the radius",
       both_sides,
       [](auto& set) { return IdOf(set.FindNearest({}, 1.9F)); },
       {0}},
      {"anywhere near",
       both_sides,
       [](auto& set) {
         // Marker 1 is 895 m away, still within the kilometre.
         return IdOf(set.FindNearestAny({900, 0, 0}));
       },
       {1}},
      {"too far for any",
       both_sides,
       [](auto& set) {
         // Even the nearest marker is 1095 m away, beyond the kilometre.
         return IdOf(set.FindNearestAny({1100, 0, 0}));
       },
       {0}},
      {"the least difference, not the least distance",
       around_ten,
       [](auto& set) { return IdOf(set.FindAtDistance({}, 100, 0.1F)); },
       {2}},
      {"both edges count, the first of equals wins",
       edges_of_band,
       [](auto& set) { return IdOf(set.FindAtDistance({}, 100, 0.1F)); },
       {2}},
      {"none in the band",
       around_ten,
       [](auto& set) { return IdOf(set.FindAtDistance({}, 100, 0.01F)); },
       {0}},
      {"farthest from the middle, the first of equals",
       square,
       [](auto& set) { return IdOf(set.FindFarthestFromCentroid()); },
       {1}},
      {"both markers of each pair",
       square,
       [](auto& set) {
         C3DMarkerSet pairs;
         // This marker has to be gone afterwards, as the pairs replace what the set held.
         Fill(pairs, {{7, 7, 7}});
         EXPECT_EQ(set.FindPairsAtDistance(pairs, 2, 0.1F), 2);
         return Ids(pairs);
       },
       {1, 3, 2, 4}},
      {"the first of the longest pairs",
       square,
       [](auto& set) {
         int i = -1;
         int j = -1;
         // The squared length of the diagonal, not its root. Markers 0 and 2 come before the
         // equally long pair 1 and 3.
         EXPECT_FLOAT_EQ(set.GetMaxPairDistance(&i, &j), 2);
         return std::vector<int>{i, j};
       },
       {0, 2}},
  });

  C3DMarkerSet lonely;
  EXPECT_EQ(lonely.FindNearest({}, 1), nullptr);
  EXPECT_EQ(lonely.FindFarthestFromCentroid(), nullptr);
  // Stands for infinity, which the empty set gives as its distance.
  EXPECT_GT(lonely.DistanceToNearest({}), 1e30F);
  Fill(lonely, {{3, 4, 0}});
  EXPECT_FLOAT_EQ(lonely.DistanceToNearest({}), 5);
  // One marker makes no pair.
  EXPECT_EQ(lonely.GetMaxPairDistance(), -1);
}

TEST(MarkerSet, OrdersMarkersIntoOtherSets) {
  // Heights 1, 3, 2, 3.
  const std::vector<CVector3> heights = {{4, 1, 0}, {3, 3, 0}, {1, 2, 0}, {2, 3, 0}};
  // Turns a sort into another set into a question for CheckAll: it supplies an empty target,
  // checks that the returned count is the target's, and gives back the ids in their new order.
  const auto into = [](auto order) {
    return [order](C3DMarkerSet& set) {
      C3DMarkerSet target;
      const int count = order(set, target);
      EXPECT_EQ(count, target.GetCount());
      return Ids(target);
    };
  };
  CheckAll({
      {"highest first, equals in source order, cut",
       heights,
       into([](auto& set, auto& target) { return set.SortByAxisDescending(target, Axis::kY, 3); }),
       {2, 4, 3}},
      {"lowest first, equals in source order",
       heights,
       into([](auto& set, auto& target) { return set.SortByAxisAscending(target, Axis::kY, 9); }),
       {1, 3, 2, 4}},
      {"heights after a turn are the x from before",
       heights,
       into([](auto& set, auto& target) {
         // After the turn each height is the old x, that is 4, 3, 1 and 2, so the order becomes 1,
         // 2, 4, 3.
         return set.SortByAxisDescending(target, Axis::kY, 9, &kQuarterTurn);
       }),
       {1, 2, 4, 3}},
      {"farthest from the line, not from its points",
       {{0, 1, 0}, {90, 0, 0}, {5, -3, 0}, {0, 0, 3}},
       into([](auto& set, auto& target) {
         // The line is the x axis, and the distances are 1, 0, 3 and 3. Marker 2 is 90 m out but
         // on the line, so it is the one that is cut.
         return set.SortByLineDistance(target, 3, {1, 0, 0}, {3, 0, 0});
       }),
       {3, 4, 1}},
      {"nearest first, cut",
       heights,
       into([](auto& set, auto& target) {
         // The squared distances are 8, 1, 2 and 0, so markers 4 and 2 remain.
         return SortMarkersByDistance(target, set, {2, 3, 0}, 2);
       }),
       {4, 2}},
  });
}

TEST(MarkerSet, SplitsMarkers) {
  C3DMarkerSet all;
  Fill(all, {{0, 1, 0}, {0, 2, 0}, {0, 3, 0}, {3, 0, 0}});
  C3DMarkerSet above;
  C3DMarkerSet below;
  // The plane y = 2, with its normal pointing up. Marker 2 lies exactly on it.
  all.SplitByPlane(above, below, {0, 1, 0, -2});
  EXPECT_THAT(Ids(above), ElementsAre(3));
  EXPECT_THAT(Ids(below), ElementsAre(1, 2, 4)) << "what lies on the plane isn't above it";

  // SplitByPlane appends, so the results of the first split have to go before the second.
  above.RemoveAll();
  below.RemoveAll();
  // The turned height is the old x, and only marker 4 has one above 2.
  all.SplitByPlane(above, below, {0, 1, 0, -2}, &kQuarterTurn);
  EXPECT_THAT(Ids(above), ElementsAre(4));

  C3DMarkerSet members;
  // Added in reverse, so that the result shows whose order counts.
  members.Add(all.GetAt(2));
  members.Add(all.GetAt(0));
  C3DMarkerSet chosen;
  C3DMarkerSet others;
  // These have the ids 1 to 3 too, but are other markers than those of the source; the split has
  // to replace them.
  Fill(chosen, {{}, {}, {}});
  chosen.SplitByMembership(all, members, others);
  EXPECT_THAT(Ids(chosen), ElementsAre(1, 3)) << "in the order of the source";
  EXPECT_THAT(Ids(others), ElementsAre(2, 4));
  // Without members everything goes to the others, which already held two markers. A count of 4
  // shows that they were replaced and not added to.
  chosen.SplitByMembership(all, C3DMarkerSet(), others);
  EXPECT_THAT(Ids(chosen), ElementsAre());
  EXPECT_EQ(others.GetCount(), 4);
}

TEST(MarkerSet, SortsItselfAndMeasuresNeighbours) {
  // The gaps are 2, 1 and 2, the last one downwards, so both the tie and the direction matter.
  const std::vector<CVector3> steps = {{1, 0, 0}, {3, 0, 0}, {4, 0, 0}, {2, 0, 0}};
  const auto position_of = [](float value) {
    return [value](C3DMarkerSet& set) {
      return std::vector<int>{set.FindAxisPosition(Axis::kX, value)};
    };
  };
  CheckAll({
      {"descending, equals keep their order",
       {{1, 5, 0}, {2, 6, 0}, {3, 5, 0}, {4, 7, 0}},
       [](auto& set) {
         // The heights are 5, 6, 5 and 7; markers 1 and 3 tie and must stay in that order.
         set.InsertionSortByAxis(Axis::kY, true);
         return Ids(set);
       },
       {4, 2, 1, 3}},
      {"a sorted copy leaves the source alone",
       steps,
       [](auto& set) {
         C3DMarkerSet copy;
         copy.SortCopyOf(set, Axis::kX);
         EXPECT_THAT(Ids(set), ElementsAre(1, 2, 3, 4));
         return Ids(copy);
       },
       {1, 4, 2, 3}},
      {"only a part by distance, its last one included",
       steps,
       [](auto& set) {
         // The distances are 4, 2, 1 and 3. Sorting everything would put marker 4 in third place;
         // here it stays last, outside the range.
         set.QuickSortByDistance({5, 0, 0}, 0, 2);
         return Ids(set);
       },
       {3, 2, 1, 4}},
      {"the first of the widest gaps, whatever its direction",
       steps,
       [](auto& set) { return std::vector<int>{set.GetMaxNeighbourGap(Axis::kX)}; },
       {0}},
      {"the last gap counts",
       {{1, 0, 0}, {2, 0, 0}, {9, 0, 0}},
       [](auto& set) { return std::vector<int>{set.GetMaxNeighbourGap(Axis::kX)}; },
       {1}},
      {"before the first marker beyond the value", steps, position_of(3), {1}},
      {"beyond the value from the start", steps, position_of(0.5F), {-1}},
      {"none beyond the value", steps, position_of(4), {3}},
      {"an empty set", {}, position_of(4), {-1}},
  });

  C3DMarkerSet set;
  Fill(set, steps);
  EXPECT_EQ(set.GetNeighbourGap(Axis::kX, 2), 2);
  // The last marker has no successor, which gives 0 and no exception.
  EXPECT_EQ(set.GetNeighbourGap(Axis::kX, 3), 0);
  // The turned y of the second marker is its old x.
  EXPECT_EQ(set.GetAxisValue(1, Axis::kY, &kQuarterTurn), 3);
  EXPECT_THROW(set.GetAxisValue(4, Axis::kX), std::out_of_range);
}

TEST(MarkerSet, RemovesMarkers) {
  C3DMarkerSet set;
  // Marker 3 is too far out in x and marker 4 just below the lowest z; markers 1 and 2 sit on
  // corners of the box.
  Fill(set, {{0, 0, 0}, {1, 1, 1}, {1.1F, 0, 0}, {0, 0, -0.1F}, {0.5F, 0.5F, 0.5F}});
  set.CropToBox(0, 1, 0, 1, 0, 1);
  EXPECT_THAT(Ids(set), ElementsAre(1, 2, 5)) << "the bounds are inside";

  set.Add(std::make_shared<C3DMarker>(2));
  set.RemoveById(2);
  EXPECT_THAT(Ids(set), ElementsAre(1, 5, 2)) << "only the first one";
  // An id that isn't there is no error and changes nothing.
  set.RemoveById(77);

  set.Add(std::make_shared<C3DMarker>(2));
  C3DMarkerSet other;
  Fill(other, {{}, {}});
  // The set now holds 1, 5, 2, 2. Unlike RemoveById, this removes every marker with one of the
  // ids, so both 2s go.
  set.RemoveIdsOf(other);
  EXPECT_THAT(Ids(set), ElementsAre(5));
}

TEST(MarkerSet, InsertsAMarkerUnlessItMerges) {
  const auto marker = [](int id, float x) {
    return std::make_shared<C3DMarker>(id, CVector3{x, 0, 0});
  };
  C3DMarkerSet set;
  set.Add(marker(1, 0));
  // Even at the same position nothing merges without a radius.
  EXPECT_EQ(set.InsertMarker(0, marker(2, 0)), 2);
  // Lies within the radius of both markers, so it merges into the first and the count stays at 2.
  EXPECT_EQ(set.InsertMarker(0, marker(3, 0.1F), 0.25F), 2);
  EXPECT_EQ(set.GetAt(0)->GetId(), 2);
  // With two markers, index 2 would still append; 3 would leave a hole.
  EXPECT_THROW(set.InsertMarker(3, marker(4, 1)), std::out_of_range);
}

TEST(MarkerSet, MergesMarkersThatLieClose) {
  const auto ray_of = [](int camera) {
    // All these rays are parallel, so merging them gives no crossing point and the marker stays at
    // its position. The distances below therefore hold for each step.
    auto ray = std::make_shared<CMarkerRay>(CVector3{}, CVector3{0, 0, 1});
    ray->camera = camera;
    return ray;
  };
  C3DMarkerSet set;
  set.Add(std::make_shared<C3DMarker>(1, CVector3{1, 0, 0}, ray_of(1)));
  const auto close_one = std::make_shared<C3DMarker>(2, CVector3{1, 0.25F, 0}, ray_of(2));
  const auto far_one = std::make_shared<C3DMarker>(3, CVector3{1, 0.5F, 0}, ray_of(3));
  // Exactly at the radius, which still merges. 0.25 and its square are exact in binary, so
  // rounding can't tip the comparison.
  EXPECT_EQ(set.AddMarker(close_one, 0.25F), 1);
  EXPECT_EQ(set.AddMarker(far_one, 0.25F), 2);
  EXPECT_EQ(set.GetAt(0)->rays.GetCount(), 2);
  EXPECT_EQ(set.AddMarker(close_one), 3) << "nothing merges without a radius";

  C3DMarkerSet copies;
  copies.AddClones(set);
  // Only the copy may get the new id; a shared marker would show it in both sets.
  copies.GetAt(0)->SetId(9);
  EXPECT_THAT(Ids(set), ElementsAre(1, 3, 2));
  EXPECT_THAT(Ids(copies), ElementsAre(9, 3, 2));
}

TEST(MarkerSet, SelectionsOutliveTheirFrame) {
  auto frame = std::make_unique<C3DMarkerSet>();
  Fill(*frame, {{0, 0, 0}, {1, 0, 0}, {2, 0, 0}, {3, 0, 0}});
  frame->SetTimeStamp(1.5F);
  frame->SetRayList(std::make_shared<CMarkerRaySetList>());
  // The end isn't included: indices 1 and 2, which are markers 2 and 3.
  const auto selection = frame->CloneRange(1, 3);
  // An end beyond the count just means up to the last marker.
  const auto rest = frame->CloneRange(2, 99);
  // Destroys the frame's set. The selections keep the markers and the ray list alive through their
  // shared pointers.
  frame.reset();

  EXPECT_THAT(Ids(*selection), ElementsAre(2, 3));
  EXPECT_EQ(selection->GetTimeStamp(), 1.5F);
  EXPECT_NE(selection->GetRayList(), nullptr);
  EXPECT_THAT(Ids(*rest), ElementsAre(3, 4));
  EXPECT_EQ(rest->GetAt(0), selection->GetAt(1)) << "the markers themselves are shared";
}

TEST(DataSet, ReplacesInsertsAndRefusesHoles) {
  C3DMarkerSet set;
  Fill(set, {{}, {}, {}});
  set.SetAt(1, std::make_shared<C3DMarker>(20));
  // An index equal to the count appends, which is how 40 gets in.
  set.SetAt(3, std::make_shared<C3DMarker>(40));
  set.InsertAt(0, std::make_shared<C3DMarker>(10));
  // After the insertion the set is 10, 1, 20, 3, 40, so this removes the 1.
  set.RemoveAt(1);
  EXPECT_THAT(Ids(set), ElementsAre(10, 20, 3, 40));
  set.SwapItems(0, 3);
  EXPECT_THAT(Ids(set), ElementsAre(40, 20, 3, 10));

  // One past the end gives null, while a negative index throws.
  EXPECT_EQ(set.GetAt(4), nullptr);
  EXPECT_THROW(set.GetAt(-1), std::out_of_range);
  EXPECT_THROW(set.RemoveAt(4), std::out_of_range);
  // With four markers, index 5 would leave index 4 without one. The count checked below shows that
  // the refused calls changed nothing.
  EXPECT_THROW(set.SetAt(5, std::make_shared<C3DMarker>()), std::out_of_range);
  EXPECT_EQ(set.GetCount(), 4);
}

}  // namespace
