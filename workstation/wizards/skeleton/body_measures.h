#pragma once

#include <optional>
#include <string>
#include <string_view>

class CSkeleton2;

// A performer's height or shoulder width in the three ways in which it can be typed. The way in
// which it was given stays as it is; the others are cut off to whole numbers.
struct BodyMeasure {
  static BodyMeasure OfCentimetres(int centimetres);
  static BodyMeasure OfInches(int inches);
  static BodyMeasure OfPercent(int percent);

  int centimetres = 0;
  int inches = 0;
  int percent = 0;  // of the templates' 180 cm
};

// "5' 10''"
std::string FeetAndInchesText(int inches);
// Inches out of "5' 10''", "5'10", "70''", or "6" for feet. Nothing for any other text.
std::optional<int> ParseFeetAndInches(std::string_view text);

// Towards zero; what falls short of a whole number by a rounding error counts as that number.
int CutOffToWhole(float value);

// These are for a skeleton that nobody tracks meanwhile.

int GetHeightInCentimetres(const CSkeleton2& skeleton);
// It stands in its reference pose, or as the last height has left it.
void SetHeightInCentimetres(CSkeleton2& skeleton, int centimetres);
// Back to the size that it was loaded with.
void ResetHeight(CSkeleton2& skeleton);

// Between the shoulder joints, metres. Nothing for a skeleton without shoulders and upper arms,
// which the setter leaves alone.
std::optional<float> GetShoulderWidth(const CSkeleton2& skeleton);
void SetShoulderWidth(CSkeleton2& skeleton, float width);
