/*
 * Turns a wizard's page number into what the preview shows: where the eye looks and flies, the
 * pose, and the bones whose markers matter. The paths are built first, then a table that refers to
 * them, and the first row that lists the page is returned. The table is made anew on each call
 * because the places of the right leg depend on has_toes.
 */
#include "workstation/view3d/preview/preview_pages.h"

#include <algorithm>

PreviewPage DescribePreviewPage(int page, bool has_toes) {
  using Path = std::vector<CVector3>;
  using enum PreviewPage::Pose;
  using enum PreviewPage::Subject;
  // From afar to the front, and from there to either side and back.
  const auto sweep = [](const CVector3& afar, const CVector3& front, const CVector3& side) {
    // The other side is the same point with x negated. For the head the eye goes from (0, 1.5, 4)
    // to (0, 2.1, 0.6), (0.6, 2.1, 0), the front again and (-0.6, 2.1, 0).
    return Path{afar, front, side, front, {-side.x, side.y, side.z}};
  };
  // Only the height y of the eye differs between the parts of the legs.
  const auto around_legs = [&](float y) { return sweep({0, 1.3f, 4}, {0, y, 1}, {1, y, 0}); };
  const Path head = sweep({0, 1.5f, 4}, {0, 2.1f, 0.6f}, {0.6f, 2.1f, 0});
  const Path back = sweep({0, 1.4f, -4}, {0, 1.5f, -0.9f}, {0.6f, 1.5f, -0.6f});
  const Path shoulders = sweep({0, 1.4f, -4}, {0, 1.5f, -1.2f}, {0.9f, 1.5f, -0.9f});
  const Path arms = sweep({0, 1.4f, 4}, {0, 2, 1.5f}, {1.5f, 1.5f, 0});
  const Path hands = {{0, 1.4f, 4}, {0, 1.8f, 2}, {0, 2.6f, 1}, {0, 1.8f, 2}};
  // Unlike a sweep, this goes all the way round, past the back at z -0.9.
  const Path trunk = {{0, 1.3f, 4},     {0, 1.4f, 0.9f},  {0.9f, 1.4f, 0},
                      {0, 1.4f, -0.9f}, {-0.9f, 1.4f, 0}, {0, 1.4f, 0.9f}};
  const Path thighs = around_legs(0.7f);
  const Path shins = around_legs(0.4f);
  const Path feet = around_legs(0.3f);
  // The left thigh, shin and foot stay at 16, 17 and 18 in both layouts. The right shin and foot
  // follow this place, so without toes they are 21 and 22.
  const int right_thigh = has_toes ? 21 : 20;

  struct Row {
    std::vector<int> pages;
    PreviewPage shown;
  };
  // clang-format off
  const Row rows[] = {
      {{189, 340}, {{0, 1.6f, 0},    {0.5f, 2.1f, 1},    head,      kStored,      kBones, {4}}},
      {{190},      {{0, 1.38f, 0},   {-0.5f, 2, -1},     back,      kStored,      kBones, {2}}},
      {{214},      {{0, 1.5f, 0},    {-0.5f, 2, -1},     shoulders, kStored,      kBones, {6, 11}}},
      {{341},      {{0, 1.5f, 0},    {0.5f, 2, 1},       trunk,     kStored,      kBones, {2}}},
      {{191, 342}, {{0, 0.9f, 0},    {0.5f, 1.4f, 1},    trunk,     kStored,      kBones, {0}}},
      {{192, 433}, {{0, 1.5f, 0.1f}, {0.5f, 2, 1.1f},    arms,      kArmsForward, kBones, {7, 12}}},
      {{193},      {{0, 1.5f, 0.5f}, {0.5f, 2, 1.5f},    hands,     kArmsForward, kBones, {9, 14}}},
      {{194, 343}, {{0, 0.6f, 0},    {0.5f, 1.1f, 1},    thighs,    kStored,      kBones, {16, right_thigh}}},
      {{216, 344}, {{0, 0.3f, 0},    {0.5f, 0.8f, 1},    shins,     kStored,      kBones, {17, right_thigh + 1}}},
      {{195},      {{0, 0, 0},       {0.5f, 0.5f, 1},    feet,      kStored,      kBones, {18, right_thigh + 2}}},
      {{345},      {{0, 0, 0},       {0.5f, 0.5f, 1},    feet,      kStored,      kBones, {18, has_toes ? 24 : 22}}},
      {{387},      {{0, 0, 0},       {0.8f, 0.7f, 0.7f}, feet,      kStored,      kBones, {18, 19, 23, 24}}},
      {{212},      {{0, 1, 0},       {0.5f, 1.5f, 4},    {},        kAsItIs,      kWholeBody}},
      {{402, 403, 404}, {{0, 0.35f, 0}, {0.1f, 0.45f, 0.5f}, {},    kAsItIs,      kFace}}};
  // clang-format on
  for (const Row& row : rows) {
    if (std::ranges::count(row.pages, page) > 0) return row.shown;
  }
  // An unlisted page gets the defaults: bone 0, no path, and the pose left as it is.
  return {};
}
