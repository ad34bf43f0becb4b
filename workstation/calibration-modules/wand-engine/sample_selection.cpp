/*
 * Chooses which recorded frame groups the solver works with: pairs along the hierarchy's links, an
 * even spread within a budget, further views for cameras that have few, or the newest groups.
 * Whatever the choice, each camera gets an entry for it, even if it didn't see the wand, so that
 * entry i stays the same group in all of them. The selections are copies, and their solver results
 * start out unset.
 */
#include "workstation/calibration-modules/wand-engine/sample_selection.h"

#include <algorithm>
#include <limits>
#include <ranges>
#include <set>
#include <vector>

namespace {

void ClearSelections(const WandCameras& cameras) {
  for (const auto& camera : cameras) camera->selected.clear();
}

void SelectSample(CWandCameraRecord& camera, const CWandSample& sample, int max_selected) {
  static_cast<CWandSample&>(camera.selected.emplace_back()) = sample;
  // Every camera gets the same number of entries, so all of them drop the same group here.
  if (std::ssize(camera.selected) > max_selected) camera.selected.erase(camera.selected.begin());
}

void SelectGroup(const WandCameras& cameras, size_t group, int max_selected) {
  for (const auto& camera : cameras) SelectSample(*camera, camera->samples[group], max_selected);
}

// Picks every so-manyth of the occasions that it is asked about.
struct SamplePace {
  // With a rate of 2.5 the calls 1, 4, 6, 9 and 11 are due: what is left over in wait carries on,
  // so the average holds for rates that aren't whole.
  bool Step() {
    const bool is_due = wait <= 0;
    if (is_due) wait += rate;
    wait -= 1;
    return is_due;
  }

  float rate = 1;
  float wait = 0;
};

// The groups in which both cameras of the link have found the wand.
std::vector<size_t> SharedGroups(const WandCameras& cameras, const WandHierarchy::Link& link) {
  const auto &parent = cameras[link.parent]->samples, &child = cameras[link.child]->samples;
  std::vector<size_t> groups;
  for (size_t group = 0; group < parent.size(); ++group) {
    if (parent[group].found && child[group].found) groups.push_back(group);
  }
  return groups;
}

std::vector<size_t> AboutTenOf(const std::vector<size_t>& groups) {
  // 25 groups give a rate of 2.5 and ten picks; up to ten groups are all taken.
  SamplePace pace{std::max(1.0F, static_cast<float>(groups.size()) / 10)};
  std::vector<size_t> chosen;
  for (const size_t group : groups) {
    if (pace.Step()) chosen.push_back(group);
  }
  return chosen;
}

std::vector<size_t> ChoosePairGroups(const WandCameras& cameras, const WandHierarchy::Link& link) {
  constexpr int kFewestForPose = 2;
  const auto gives_pose = [&](size_t group) {
    return cameras[link.parent]->samples[group].singlePoseValid &&
           cameras[link.child]->samples[group].singlePoseValid;
  };
  std::vector<size_t> shared = SharedGroups(cameras, link);
  const std::vector<size_t> chosen = AboutTenOf(shared);
  // Two groups with a pose give four points, enough for FitPose, which needs three.
  if (std::ranges::count_if(chosen, gives_pose) >= kFewestForPose) return chosen;
  // By chance the wand pointed at one of the two nearly each time; the child would get no pose.
  std::erase_if(shared, [&](size_t group) { return !gives_pose(group); });
  return AboutTenOf(shared);
}

void SelectEvenly(const WandCameras& cameras, int budget, int max_selected, WandRandom& random) {
  const auto count = static_cast<float>(cameras.size());
  const auto half = static_cast<float>(budget / 2);
  std::vector<SamplePace> paces;
  for (const auto& camera : cameras) {
    const auto found = static_cast<float>(camera->foundCount);
    // Half of the budget is shared out evenly. With a budget of 60 and 4 cameras, one that found
    // the wand 300 times gets a rate of 300 * 4 / 30 = 40, and so some 7 of its groups.
    const float rate = found >= half / count ? found * count / half : count;
    // The random start, below one full rate, keeps cameras with like rates from all being due at
    // the same group.
    paces.push_back({rate, static_cast<float>(random.Below(1000)) / 1000 * rate});
  }
  for (size_t group = 0; group < cameras[0]->samples.size(); ++group) {
    for (size_t i = 0; i < cameras.size(); ++i) {
      if (cameras[i]->samples[group].found && paces[i].Step()) {
        SelectGroup(cameras, group, max_selected);
        // One camera is enough to select the group for all; going on would add it twice.
        break;
      }
    }
  }
}

size_t GroupOfFoundSample(const CWandCameraRecord& camera, int n) {
  // Returns the group of the found sample number n, counted from 0. With finds in groups 2, 5 and
  // 6, n = 1 gives 5. There have to be more than n finds, or the loop runs past the end.
  size_t group = 0;
  while (!camera.samples[group].found || n-- > 0) ++group;
  return group;
}

// One try at a further group for the camera that has the fewest. False when that has hardly any.
bool TopUpSelection(const WandCameras& cameras, int max_selected, WandRandom& random) {
  constexpr int kFewestFound = 5;
  const CWandCameraRecord& poorest =
      **std::ranges::min_element(cameras, {}, [](const auto& camera) {
        return std::ranges::count(camera->selected, true, &CWandSample::found);
      });
  if (poorest.foundCount < kFewestFound) return false;
  const size_t group = GroupOfFoundSample(poorest, random.Below(poorest.foundCount));
  const int32_t index = poorest.samples[group].groupIndex;
  // A group that is already selected adds nothing but still counts as a try, which is why the
  // caller limits the tries.
  if (std::ranges::count(poorest.selected, index, &CWandSample::groupIndex) == 0) {
    SelectGroup(cameras, group, max_selected);
  }
  return true;
}

}  // namespace

void SelectPairSamples(const WandCameras& cameras, const WandHierarchy& hierarchy, int max_selected,
                       WandRandom& random) {
  struct Choice {
    size_t group;
    WandHierarchy::Link link;
  };
  std::vector<Choice> choices;
  for (const WandHierarchy::Link& link : hierarchy.links) {
    for (const size_t group : ChoosePairGroups(cameras, link)) choices.push_back({group, link});
  }
  // In order of time, so that SelectSample drops the oldest groups when there are too many, not
  // those of the first link. A group chosen for several links is entered once for each.
  std::ranges::sort(choices, {}, [](const Choice& c) { return std::pair(c.group, c.link.child); });

  random.Restart();
  ClearSelections(cameras);
  for (const auto& [group, link] : choices) {
    for (int i = 0; i < std::ssize(cameras); ++i) {
      const bool is_linked = i == link.parent || i == link.child;
      // The other cameras get an empty sample, not found, so that only the link's two cameras
      // count in this entry.
      SelectSample(*cameras[i], is_linked ? cameras[i]->samples[group] : CWandSample(),
                   max_selected);
    }
  }
}

// For 5 cameras the budgets are 10, 15, 65 and 120 from the lowest level up; a level that isn't
// named gets the lowest.
int WandSampleBudget(int level, int camera_count) {
  switch (level) {
    case CWandCalibrationSettings::kMedium:
      return 2 * camera_count + 5;
    case CWandCalibrationSettings::kHigh:
      return 3 * camera_count + 50;
    case CWandCalibrationSettings::kVeryHigh:
      return 4 * camera_count + 100;
    default:
      return camera_count + 5;
  }
}

bool SelectSamples(const WandCameras& cameras, int budget, int max_selected, WandRandom& random) {
  random.Restart();
  if (cameras.empty()) return false;
  ClearSelections(cameras);
  SelectEvenly(cameras, budget, max_selected, random);
  const auto has_budget = [&] { return std::ssize(cameras[0]->selected) >= budget; };
  // The even choice aims at half the budget, and the rest is filled here. If max_selected is below
  // the budget it can't be reached, and the result is false.
  for (int tries = 0; tries < 10 * budget && !has_budget(); ++tries) {
    if (!TopUpSelection(cameras, max_selected, random)) return false;
  }
  return has_budget();
}

void EnrichSelection(const WandCameras& cameras, int views, int max_selected) {
  for (const auto& camera : cameras) {
    // Counted afresh for each camera, as groups added for an earlier one may have brought this one
    // views too.
    const auto wanted = views - std::ranges::count(camera->selected, true, &CWandSample::found);
    if (wanted <= 0) continue;
    std::set<int32_t> chosen;
    for (const CWandSample& sample : camera->selected) chosen.insert(sample.groupIndex);
    std::vector<size_t> others;
    for (size_t group = 0; group < camera->samples.size(); ++group) {
      const CWandSample& sample = camera->samples[group];
      if (sample.found && !chosen.contains(sample.groupIndex)) others.push_back(group);
    }
    // With 30 groups to choose from and 12 wanted, the rate is 2.5; with fewer than wanted, all
    // are taken.
    SamplePace pace{std::max(1.0F, static_cast<float>(others.size()) / static_cast<float>(wanted))};
    for (const size_t group : others) {
      // One more would push out the oldest entry. All selections are equally long, so the other
      // cameras have no room either.
      if (std::ssize(camera->selected) >= max_selected) return;
      if (pace.Step()) SelectGroup(cameras, group, max_selected);
    }
  }
}

void SelectNewest(const WandCameras& cameras, int views, int max_selected) {
  constexpr double kInterval = 0.05;  // seconds; nearer samples hardly differ
  ClearSelections(cameras);
  std::vector<size_t> newest;
  std::vector<int> found(cameras.size());
  double next = std::numeric_limits<double>::max();
  // Goes back in time until there are max_selected groups or each camera has found the wand in
  // enough of them. Needs at least one camera.
  for (size_t group = cameras[0]->samples.size();
       group-- > 0 && std::ssize(newest) < max_selected && std::ranges::min(found) < views;) {
    const double time = cameras[0]->samples[group].timeStamp;
    // After a group at 10.00 s, one at 9.97 is passed over and one at 9.94 is taken.
    if (time > next) continue;
    next = time - kInterval;
    newest.push_back(group);
    for (size_t i = 0; i < cameras.size(); ++i) found[i] += cameras[i]->samples[group].found;
  }
  // Collected newest first, so they are turned round to stand in order of time.
  for (const size_t group : std::views::reverse(newest)) SelectGroup(cameras, group, max_selected);
}
