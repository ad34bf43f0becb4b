#pragma once

#include <cmath>

#include "workstation/tracking/solvers/testing/stage_for_tests.h"

// Persons of 36 markers and then rigid bodies of 4, no two of one size.
inline void AddCrowd(Stage& stage, int persons, int bodies) {
  for (int i = 0; i < persons; ++i) stage.Add(MakeStagePerson(1 - 0.04f * static_cast<float>(i)));
  for (int i = 0; i < bodies; ++i) stage.Add(MakeStageProp(1 + 0.1f * static_cast<float>(i)));
}

// The persons dance in a ring, and the bodies tumble around them.
inline void MoveCrowd(Stage& stage, int persons, float time) {
  for (int i = 0; i < std::ssize(stage.actors); ++i) {
    const auto number = static_cast<float>(i);
    if (i < persons) {
      stage.actors[i].Dance(time,
                            {1.5f * std::sin(number * 1.26f), 0, 1.5f * std::cos(number * 1.26f)});
    } else {
      stage.actors[i].Place(
          {2 * std::sin(time + number), 0.1f * number, 2 * std::cos(time + number)},
          QuaternionFromAxis({1, number, 2}, time * 6));
    }
  }
}
