#pragma once

#include <cstdint>

enum class WandState : int {
  kReady = 0,  // never entered
  kWanding = 1,
  kWandingComplete = 2,  // or paused
  kInitialPosition = 3,
  kRefineInitialSolution = 4,
  kGlobalInitial = 5,
  kGlobalPhase2 = 6,  // never entered
  kGlobalFinal = 7,
  kComplete = 8,
  kError = 9,
};

enum class WandError : int {
  kNone = 0,
  kNotSynchronised = 1,
  kDuplicateCameraId = 2,
  kTooFewSamples = 3,
  kNoData = 4,
  kCameraIdChanged = 5,
  kTimeGoesBack = 6,  // never set
  kNoHierarchy = 7,
  kCameraBar = 8,
  kNoCameras = 9,
  kCameraTurned = 10,
};

// How well the least covered camera is covered; from 0 on the level that it suffices for.
inline constexpr int kGradeBeginWanding = -2;
inline constexpr int kGradeContinueWanding = -1;

const char* WandStateName(WandState state);
const char* WandErrorText(WandError error);
// "Low" to "Very High" for 0 to 3, else empty.
const char* WandLevelName(int level);
// "Excellent" to "Poor".
const char* WandErrorRating(double pixels);
const char* WandLengthRating(double millimetres);

// Colours are 0x00BBGGRR. The shade is the value of the channels that aren't full.
using WandColour = uint32_t;
inline constexpr int kOuterShade = 0xDC;
inline constexpr int kInnerShade = 0xAA;

// From one colour at the low value and below to the other at the high value and above.
WandColour BlendColour(double value, double low, double high, WandColour to, WandColour from);
// Of an error in pixels: green, from 0.2 on towards yellow, from 0.4 on towards grey. Grey for 0.
WandColour CoverageColour(double value, int shade);
// Grey for a grade below 0, yellow for one below the wanted level, else green.
WandColour GradeColour(int grade, int wanted_level, int shade);
