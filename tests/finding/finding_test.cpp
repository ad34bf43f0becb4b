/*
 * Checks that ModelTracker finds the right performers in a simulated room, and nobody who isn't
 * there. A test makes models, puts performers with their paths into a CaptureRoom and then
 * alternates Film, which moves the room's time on by a frame, with Track, until a time limit is
 * reached. The tracker leaves its result in the shared models, from which FindWearer reads the
 * index of the performer that a model is on, or a negative number. The random generators have
 * fixed seeds, so that a failure can be repeated.
 */
#include <gtest/gtest.h>

#include "tools/common/testing/room_scripts.h"
#include "workstation/tracking/model_tracker.h"

namespace {

using simulated_cameras::Person;

// The share of the frames that show half of the markers in which the model is on its performer.
double TrackOne(CaptureRoom& room, int marker_count, CSkeleton2& model, ModelTracker& tracker,
                double seconds) {
  int shown = 0, tracked = 0;
  while (room.GetTime() < seconds) {
    const RoomFrame frame = room.Film();
    tracker.Track(*frame.ToFrame());
    // Such frames don't count but have been tracked all the same, so the tracker sees the sequence
    // without gaps. Of 41 markers, 20 seen are too few and 21 suffice.
    if (frame.CountSeen(0) * 2 < marker_count) continue;
    ++shown;
    tracked += FindWearer(model) == 0;
  }
  // If no frame counted, 0.0 / 0 is NaN, which isn't above the caller's limit, so the test fails.
  return static_cast<double>(tracked) / shown;
}

TEST(Finding, SomebodyWhoComesAndGoesWithFourMarkersMissing) {
  const Person person = DressPerson(1.72, 21);
  const auto model = MakeModelOf(person, "A");
  ASSERT_NE(model, nullptr);
  std::mt19937 random(4);
  CaptureRoom room({.cameras = 8, .rate = 60});
  room.Add(Performer{person, Walk(ComeAndGo(random, 50, 2), person.height), {2, 11, 17, 30}});
  ModelTracker tracker({model});
  // 50 s at 60 frames a second are 3000 frames. If all of them counted, the model would have to be
  // in place in more than 2850.
  EXPECT_GT(TrackOne(room, person.markers, *model, tracker, 50), 0.95);
}

// From the edge no camera sees the back, and some markers are gone: no bone shows three.
TEST(Finding, TwoMarkersOfTheHipAreEnoughOnTheWayInWhetherWalkingOrRunning) {
  const Person person = DressPerson(1.69, 12);
  const auto model = MakeModelOf(person, "A");
  ASSERT_NE(model, nullptr);
  std::vector<int> hidden;
  const std::vector<std::string> names = person.MarkerNames();
  for (int i = 0; i < person.markers; ++i) {
    for (const char* part : {"head-side", "back", "hip-right", "left-hand", "right-hand"}) {
      if (names[i].find(part) != std::string::npos) hidden.push_back(i);
    }
  }
  for (const double speed : {1.2, 5.0}) {  // metres per second
    CaptureRoom room({.rate = 120});
    room.Add(Performer{person,
                       [=](double time) {
                         // The path begins 2 m before the origin. The pose advances by 1 for each
                         // 1.4 m, so the steps fit the speed: at 5 m/s, 0.6 s make 3 m and a pose
                         // of 2.14.
                         return simulated_cameras::Stance{
                             .place = {speed * time - 2, 0, 0},
                             .facing = std::numbers::pi / 2,
                             .pose = simulated_cameras::WalkingPose(speed * time / 1.4)};
                       },
                       hidden});
    ModelTracker tracker({model});
    while (room.GetTime() < 0.6) tracker.Track(*room.Film().ToFrame());
    EXPECT_EQ(FindWearer(*model), 0) << speed;
  }
}

TEST(Finding, WhoeverATakeBeginsWithIsFoundWithinASecond) {
  const Person person = DressPerson(1.83, 5);
  const auto model = MakeModelOf(person, "A");
  ASSERT_NE(model, nullptr);
  for (const NamedStance& start : ListTakeStarts()) {
    CaptureRoom room({.cameras = 8, .rate = 60});
    // The performer stands still in the starting stance. Capturing start by reference is fine, as
    // the room ends with this round of the loop.
    room.Add(Performer{person, [&](double) { return start.stance; }});
    ModelTracker tracker({model});
    while (room.GetTime() < 1) tracker.Track(*room.Film().ToFrame());
    EXPECT_EQ(FindWearer(*model), 0) << start.name;
  }
}

TEST(Finding, AHipWithTwoMarkersCoveredIsEnoughForTheWayBack) {
  const Person person = DressPerson(1.78, 8);
  const auto model = MakeModelOf(person, "A");
  ASSERT_NE(model, nullptr);
  CaptureRoom room({.rate = 60});
  // Indices into the markers as DressPerson numbers them; they must follow if that order changes.
  const int hip_left = 11, hip_front = 12;
  room.Add(Performer{person,
                     [](double time) -> std::optional<simulated_cameras::Stance> {
                       // An empty stance takes the performer out of the room for half a second.
                       // The loop ends at 1.3 s, which leaves 0.3 s, or 18 frames, to find the
                       // model again.
                       if (time > 0.5 && time < 1) return {};
                       return simulated_cameras::Stance{
                           .place = {time, 0, 0}, .pose = simulated_cameras::WalkingPose(time)};
                     },
                     {hip_left, hip_front}});
  ModelTracker tracker({model});
  while (room.GetTime() < 1.3) tracker.Track(*room.Film().ToFrame());
  EXPECT_EQ(FindWearer(*model), 0);
}

// Nobody in the room has a model.
TEST(Finding, NeitherAbsentPropsNorAbsentPerformersAreSeenInOthers) {
  std::mt19937 random(9);
  CaptureRoom room({.rate = 60});
  for (int i = 0; i < 3; ++i) {
    const Person person = DressPerson(1.82 - 0.07 * i, 50 + i);
    room.Add(Performer{person, Walk(MillAbout(random, 20), person.height)});
  }
  std::vector<std::shared_ptr<CSkeleton2>> absent;
  // Two props each with 4, 5, 6 and 7 markers.
  for (int i = 0; i < 8; ++i) absent.push_back(MakeAnyProp(random, 4 + i % 4));
  // The performers are 1.82, 1.75 and 1.68 m tall, so these models come within a few centimetres
  // of them without matching one.
  for (const double height : {1.60, 1.71, 1.78, 1.90}) {
    absent.push_back(MakeModelOf(DressPerson(height, 90), "absent"));
    ASSERT_NE(absent.back(), nullptr);
  }
  ModelTracker tracker(absent);
  std::vector<bool> shown(absent.size());
  while (room.GetTime() < 20) {
    tracker.Track(*room.Film().ToFrame());
    for (size_t i = 0; i < absent.size(); ++i) {
      // One tracked frame in the 20 s is enough to fail; a later loss doesn't clear the flag.
      if (absent[i]->GetRootBone()->IsTracked()) shown[i] = true;
    }
  }
  EXPECT_EQ(std::ranges::count(shown, true), 0);
}

TEST(Finding, PerformersOfOneBuildComeBackAsThemselves) {
  std::mt19937 random(3);
  CaptureRoom room({.rate = 60});
  std::vector<std::shared_ptr<CSkeleton2>> models;
  const auto ways = MeetAndPart(random, 2);
  for (int i = 0; i < 4; ++i) {
    // The heights are 1.80, 1.78, 1.76 and 1.74 m, just 2 cm apart.
    const Person person = DressPerson(1.80 - 0.02 * i, 31 + i);
    room.Add(Performer{person, Walk(ways[i], person.height)});
    models.push_back(MakeModelOf(person, "performer"));
    ASSERT_NE(models.back(), nullptr);
  }
  ModelTracker tracker(models);
  int mistaken = 0, tracked = 0;
  while (room.GetTime() < 72) {
    tracker.Track(*room.Film().ToFrame());
    for (int i = 0; i < 4; ++i) {
      // A model that is on nobody counts neither as tracked nor as mistaken.
      const int wearer = FindWearer(*models[i]);
      (wearer == i ? tracked : mistaken) += wearer >= 0;
    }
  }
  // Without this a tracker that finds nobody would pass.
  EXPECT_GT(tracked, 0);
  // Counts models per frame: 60 would be one model on the wrong performer for a second, out of 72
  // s with four models.
  EXPECT_LT(mistaken, 60);
}

}  // namespace
