/*
 * Makes the people, props and ways that a CaptureRoom is filled with. ComeAndGo, MeetAndPart and
 * MillAbout draw timed stops, Walk turns such stops into a table of stances, and a Performer can
 * look itself up there for each frame. DressPerson gives the body with its misplaced markers,
 * MakeModelOf the skeleton fitted to that body, and FindWearer tells from marker ids whom a model
 * follows. The chance in the ways and props comes from the engine passed in, so an added draw
 * changes all that follows it.
 */
#pragma once

#include <algorithm>
#include <cmath>
#include <map>
#include <numbers>
#include <optional>
#include <random>
#include <string>
#include <utility>
#include <vector>

#include "tools/common/testing/capture_room.h"

// --- Poses ---

inline simulated_cameras::Pose BothSides(const simulated_cameras::Pose::Side& side,
                                         double spine = 0) {
  return {.spine = {spine, 0, 0}, .head = {}, .right = side, .left = side};
}
inline simulated_cameras::Pose StandingPose() {
  return BothSides({.shoulder = {0, 0, -1.35}, .elbow = {0, -0.2, 0}});
}
inline simulated_cameras::Pose HuggingPose() {
  return BothSides({.shoulder = {0, -1.15, -0.1}, .elbow = {0, -0.9, 0}}, 0.1);
}

struct NamedStance {
  const char* name;
  simulated_cameras::Stance stance;
};
// In which a take may begin. Arms hang down, lie on the thighs or hold the head.
inline std::vector<NamedStance> ListTakeStarts() {
  using simulated_cameras::Vector3;
  const Vector3 hanging{0, 0, -1.35}, reaching{-0.9, 0, -1.25};
  // MillAbout picks entries 0, 4 and 5 by their position, so a new entry belongs at the end.
  return {
      {"squatting",
       {.lean = 0.35,
        .pose = BothSides({.shoulder = reaching,
                           .elbow = {0, -0.6, 0},
                           .hip = {-2.2, 0.25, 0},
                           .knee = {2.45, 0, 0},
                           .ankle = {-0.6, 0, 0}},
                          0.4)}},
      {"kneeling",
       {.pose = BothSides({.shoulder = {-0.4, 0, -1.3},
                           .elbow = {0, -0.8, 0},
                           .hip = {-1.35, 0.1, 0},
                           .knee = {2.65, 0, 0},
                           .ankle = {0.9, 0, 0}})}},
      {"on the back",
       {.lean = -1.57, .pose = BothSides({.shoulder = {0, 0, -1.1}, .elbow = {0, -0.3, 0}})}},
      {"on the belly",
       {.lean = 1.57,
        .pose = BothSides({.shoulder = {0, 0, 0.3}, .elbow = {0, -1.2, 0}, .ankle = {1.0, 0, 0}})}},
      {"hands behind the head",
       {.pose = BothSides({.shoulder = {-2.2, 0, 0.35}, .elbow = {0, -2.5, 0}})}},
      {"sitting",
       {.pose = BothSides({.shoulder = {-0.5, 0, -1.3},
                           .elbow = {0, -0.9, 0},
                           .hip = {-1.5, 0.1, 0},
                           .knee = {1.5, 0, 0}})}},
      {"sitting on the floor",
       {.lean = -0.15,
        .pose = BothSides({.shoulder = hanging,
                           .elbow = {0, -0.5, 0},
                           .hip = {-1.6, 0.3, 0},
                           .knee = {0.4, 0, 0}},
                          0.35)}},
  };
}

// --- Ways through the room ---

struct RoomStop {
  double time = 0;  // seconds
  double x = 0;
  double z = 0;
  // While they stand there.
  std::optional<double> look = {};  // radians as a Stance's facing
  simulated_cameras::Pose pose = StandingPose();
};

// Walks from stop to stop, and is out of the room beyond the walls.
class Walk {
 public:
  // Nearer than the 7 metres at which ComeAndGo and MeetAndPart put their outer stops, so that
  // whoever stands at one of those is out of the room.
  static constexpr double kWalls = 5.5;  // metres from the middle

  // Steps through the whole way once, carrying facing, pose and share of walking from sample to
  // sample so that none of them jumps. It needs at least two stops in rising order of time, the
  // last later than 0; otherwise there is no pair to move between or no sample to return.
  explicit Walk(const std::vector<RoomStop>& stops, double height = 1.8) {
    double facing = 0, distance = 0, share = 0, x = stops[0].x, z = stops[0].z;
    simulated_cameras::Pose pose = stops[0].pose;
    size_t next = 1;
    for (double time = 0; time < stops.back().time; time += kStep) {
      while (next + 1 < stops.size() && stops[next].time <= time) ++next;
      const RoomStop &from = stops[next - 1], &to = stops[next];
      // Clamped because a way may begin after time 0, as for those who come late in MeetAndPart:
      // until then the first stop is held.
      const double part = std::clamp((time - from.time) / (to.time - from.time), 0.0, 1.0);
      // Starts and ends each leg at rest: a quarter of the time covers 0.156 of the way, half of
      // it 0.5.
      const double eased = part * part * (3 - 2 * part);
      const double new_x = from.x + eased * (to.x - from.x);
      const double new_z = from.z + eased * (to.z - from.z);
      const double speed = std::hypot(new_x - x, new_z - z) / kStep;
      const RoomStop& nearest = part < 0.5 ? from : to;
      // Below 0.25 metres per second the direction of movement says little, so the nearer stop's
      // look counts, or the facing stays as it is. Facing 0 is towards positive z.
      const double heading =
          speed > 0.25 ? std::atan2(new_x - x, new_z - z) : nearest.look.value_or(facing);
      // The first sample has nothing to turn from and takes its heading at once.
      if (samples_.empty()) facing = heading;
      // The remainder picks the shorter way round: from 3.0 to -3.0 it turns by 0.28 radians, not
      // by -6. At 4 radians per second half a turn takes about 0.8 seconds.
      facing +=
          std::clamp(std::remainder(heading - facing, 2 * std::numbers::pi), -4 * kStep, 4 * kStep);
      distance += speed * kStep;
      // From 0.6 metres per second on it is all walking. The share changes by at most 3 per
      // second, so going over from standing takes a third of a second or more.
      share += std::clamp(std::min(speed / 0.6, 1.0) - share, -3 * kStep, 3 * kStep);
      pose = Blend(pose, nearest.pose, 3 * kStep);
      x = new_x;
      z = new_z;
      // The stride follows the distance covered and not the time, so the legs rest when the person
      // does. At a height of 1.8, each 1.44 metres add 1 to the argument of WalkingPose.
      samples_.push_back(
          {{x, 0, z},
           facing,
           0,
           Blend(pose, simulated_cameras::WalkingPose(distance / height / 0.8), share)});
    }
  }

  std::optional<simulated_cameras::Stance> operator()(double time) const {
    // Rounds down to a sample, so 0.51 seconds reads number 122, and holds the last one after the
    // end. The time must not be negative.
    const auto index = std::min(static_cast<size_t>(time / kStep), samples_.size() - 1);
    const simulated_cameras::Stance& stance = samples_[index];
    if (std::hypot(stance.place.x, stance.place.z) > kWalls) return {};
    return stance;
  }

 private:
  static constexpr double kStep = 1.0 / 240;  // seconds

  std::vector<simulated_cameras::Stance> samples_;
};

// --- Who they are ---

// Markers worn as people wear them, some millimetres from where they belong, by someone whose
// joints aren't quite where the wizard expects them: those of a limb are off together.
inline simulated_cameras::Person DressPerson(double height, uint32_t seed, double slip = 0.007,
                                             int markers = 36) {
  constexpr double kJointMiss = 0.008;  // metres
  constexpr const char* kLimbs[] = {"head",  "hip",   "back", "shoulder", "upper-arm",
                                    "elbow", "wrist", "hand", "thigh",    "knee",
                                    "shin",  "ankle", "toe",  "heel"};
  // Runs parallel to kLimbs and joins parts that share a miss: upper-arm and elbow are both 3,
  // wrist and hand both 4. Each marker's name must contain one of the parts, as there is no entry
  // for a name without any.
  constexpr int kLimbOf[] = {0, 1, 2, 2, 3, 3, 4, 4, 5, 5, 6, 6, 7, 7};
  simulated_cameras::Person person{.height = height, .markers = markers};
  std::mt19937 random(seed);
  std::normal_distribution<double> normal;
  const auto any = [&](double deviation) {
    return deviation * simulated_cameras::Vector3{normal(random), normal(random), normal(random)};
  };
  // By side and limb. They are drawn before any marker's own slip, so a seed gives the same misses
  // whatever the slip and the number of markers.
  simulated_cameras::Vector3 misses[2][8];
  for (auto& side : misses) {
    for (auto& miss : side) miss = any(kJointMiss);
  }
  for (const std::string& name : person.MarkerNames()) {
    const auto limb = std::ranges::find_if(
        kLimbs, [&](const char* part) { return name.find(part) != std::string::npos; });
    // Row 1 is for names that start with "left"; all others, also those without a side, share row
    // 0.
    person.slips.push_back(any(slip) +
                           misses[name.starts_with("left")][kLimbOf[limb - std::begin(kLimbs)]]);
  }
  return person;
}

// As the wizard makes it of the performer's T-pose; null when it finds none.
inline std::shared_ptr<CSkeleton2> MakeModelOf(const simulated_cameras::Person& person,
                                               const std::string& name) {
  C3DMarkerSet frame;
  for (const simulated_cameras::Vector3& place : person.MarkersIn({})) {
    frame.AddMarker(std::make_shared<C3DMarker>(frame.GetCount() + 1, ToWorkstation(place)));
  }
  // For 36 markers MakeSkeleton does it all. For other numbers the fit has to succeed before the
  // markers are assigned, and the name is set only on a model that passed both.
  if (person.markers == 36) return MakeSkeleton(name, frame).model;
  auto model = CreateWizardSkeleton(person.markers);
  if (FitTPose(person.markers, *model, &frame) != TPoseResult::kFound ||
      AutoAssignMarkers(person.markers, *model, &frame) != TPoseResult::kFound) {
    return nullptr;
  }
  model->SetName(name);
  return model;
}

// --- What happens ---

// Comes in by any door, walks about, stands now and then, leaves by another one, and comes back by
// that.
inline std::vector<RoomStop> ComeAndGo(std::mt19937& random, double seconds, int times) {
  std::uniform_real_distribution<double> any(0, 1);
  std::vector<RoomStop> stops;
  const auto go = [&](double time, double distance) {
    const double angle = simulated_cameras::FullTurns(any(random));
    stops.push_back({time, distance * std::sin(angle), distance * std::cos(angle)});
  };
  constexpr double kOutside = 7;  // metres from the middle
  for (int i = 0; i < times; ++i) {
    double time = i * seconds / times;
    // Each visit has an equal slot, which must be longer than 8 seconds for the stops to stay in
    // order. With 60 seconds and 2 visits, the first ends its wandering around 22, is outside at
    // 26.5 and starts again at 30.
    const double end = time + seconds / times - 8;
    if (stops.empty()) {
      go(time, kOutside);
    } else {
      // Waits at the door it left by, as the same place at a later time.
      stops.push_back(stops.back());
      stops.back().time = time;
    }
    go(time += 4.5, 0.6);
    // One turn adds at most 3.5 seconds and a stand of 1, so time passes end by no more than half
    // a second and at least 4 seconds remain for the way out.
    while (time + 4 < end) {
      go(time += 1.5 + 2 * any(random), 2 * any(random));
      if (any(random) < 0.4) {
        stops.push_back(stops.back());
        stops.back().time = time += 1;
      }
    }
    go(end + 4.5, kOutside);
  }
  return stops;
}

// Four people come in one after the other, hug in pairs, cross and leave; then once more, with
// others. Each element is the way of one.
inline std::vector<std::vector<RoomStop>> MeetAndPart(std::mt19937& random, int rounds) {
  constexpr double kRound = 36;  // seconds
  constexpr double kOutside = 7;
  std::uniform_real_distribution<double> any(0, 1);
  std::vector<std::vector<RoomStop>> ways(4);
  std::vector<int> order{0, 1, 2, 3};
  for (int round = 0; round < rounds; ++round) {
    std::ranges::shuffle(order, random);
    for (int i = 0; i < 4; ++i) {
      std::vector<RoomStop>& way = ways[order[i]];
      // The first in the order is never late and the fourth by up to 7.5 seconds. Even then the
      // stop at late + 5 comes by 12.5, before all meet at 15.5.
      const double start = round * kRound, late = 2.5 * i * any(random);
      const auto go = [&](double time, double distance, double turns) {
        const double angle = simulated_cameras::FullTurns(turns);
        way.push_back({start + time, distance * std::sin(angle), distance * std::cos(angle)});
      };
      // Corners are a quarter turn apart and shift by up to 0.15, so two of them stay at least 0.1
      // of a turn from each other.
      const double corner = i / 4.0 + 0.15 * any(random);
      go(late, kOutside, any(random));
      go(late + 5, 1.5, corner);
      // Face to face.
      const double x = i < 2 ? -0.8 : 0.8, side = i % 2 == 0 ? -1 : 1;
      // Whoever stands at positive z looks towards negative z and the partner the other way. They
      // stand 0.38 metres apart, then 0.34 in the hug; the pairs are 1.6 metres from each other.
      const double look = side > 0 ? std::numbers::pi : 0;
      way.push_back({start + 15.5, x, 0.19 * side, look});
      way.push_back({start + 16.5, x, 0.17 * side, look, HuggingPose()});
      way.push_back({start + 19, x, 0.17 * side, look, HuggingPose()});
      // Half a turn from their own corner, all at the same moment, so that the four ways cross
      // near the middle.
      go(22, 1.4, corner + 0.5);
      go(24.5 + any(random), 1.6, any(random));
      go(30 + 3 * any(random), kOutside, any(random));
    }
  }
  return ways;
}

// Walks about, and now and then squats, sits down or stands with the hands behind the head.
inline std::vector<RoomStop> MillAbout(std::mt19937& random, double seconds) {
  std::uniform_real_distribution<double> any(0, 1);
  std::vector<RoomStop> stops;
  // A step is shorter than 3.5 seconds, so running to seconds + 4 puts the last stop beyond the
  // time asked for.
  for (double time = 0; time < seconds + 4; time += 1.5 + 2 * any(random)) {
    const double angle = simulated_cameras::FullTurns(any(random)), distance = 2.2 * any(random);
    stops.push_back({time, distance * std::sin(angle), distance * std::cos(angle)});
    if (any(random) < 0.5) continue;
    // Squatting, hands behind the head and sitting. Only the pose is taken, without the lean that
    // squatting has in the list.
    constexpr int kUpright[] = {0, 4, 5};
    stops.push_back(stops.back());
    // Same place, 2 seconds on. Walk goes by the nearer stop, so the pose begins to change after
    // the first of them.
    stops.back().time = time += 2;
    stops.back().pose = ListTakeStarts()[kUpright[random() % 3]].stance.pose;
  }
  return stops;
}

// Four to seven markers, no two nearer than 3.5 cm.
inline std::shared_ptr<CSkeleton2> MakeAnyProp(std::mt19937& random, int marker_count) {
  std::normal_distribution<float> normal;
  const float size = std::uniform_real_distribution<float>(0.05F, 0.17F)(random);
  C3DMarkerSet frame;
  while (frame.GetCount() < marker_count) {
    const CVector3 place =
        size * CVector3{normal(random), 0.7F * normal(random), 0.5F * normal(random)};
    // A place too near to an earlier marker is dropped and another drawn, until the count is
    // reached.
    if (frame.FindNearest(place, 0.035F) == nullptr) {
      frame.AddMarker(std::make_shared<C3DMarker>(frame.GetCount() + 1, place));
    }
  }
  return MakeRigidBody("prop", frame).model;
}

// Whose markers a model has, by the ids of RoomFrame::ToFrame. -1 when it has none, or only
// phantoms.
inline int FindWearer(const CSkeleton2& model) {
  std::map<int, int> counts;
  for (const auto& marker : model.GetMarkers()) {
    const C3DMarker* const seen = marker->GetAssignedMarker();
    // Id 2017 is marker 17 of actor 2. A phantom has -1001 and is passed over.
    if (seen != nullptr && seen->GetId() >= 0) ++counts[seen->GetId() / 1000];
  }
  // On a tie the lowest actor wins, since the map is in order and the first maximum is taken.
  const auto most =
      std::ranges::max_element(counts, {}, [](const auto& entry) { return entry.second; });
  return most == counts.end() ? -1 : most->first;
}
