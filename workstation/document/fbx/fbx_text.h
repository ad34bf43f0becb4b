#pragma once

#include <cstdint>
#include <functional>
#include <initializer_list>
#include <string>
#include <string_view>

#include "workstation/base/math3d.h"
#include "workstation/data/scene/axis.h"

class CArchive;

// A second in the format's units of time.
inline constexpr int64_t kFbxSecond = 46'186'158'000;

inline constexpr size_t kLongestFbxName = 99;

// Windows-1252, without what would end a quoted text or its line.
std::string FbxName(std::string_view name, size_t longest = kLongestFbxName);

// From our world to the file's: x is negated, and metres become centimetres. Negating alone would
// make "-0.000" of a zero.
inline CVector3 FbxMirrored(const CVector3& place) { return {0 - place.x, place.y, place.z}; }
inline CVector3 FbxPlace(const CVector3& metres) { return FbxMirrored(metres * 100); }

struct FbxProperty {
  const char* name;
  const char* type;
  const char* value = "0";  // null for none
  const char* flags = "";
};

// The three channels of a model's animation, by their layer types.
enum class FbxChannel : int { kTranslation = 1, kRotation = 2, kScaling = 3 };

// The lines of an FBX file, which go straight into the archive. Each has so many blanks in front.
class FbxText {
 public:
  explicit FbxText(CArchive& archive) : archive_(archive) {}

  [[gnu::format(printf, 3, 4)]] void Line(int indent, const char* format, ...);
  void Lines(int indent, std::initializer_list<std::string_view> lines);

  // The pieces of a line.
  void Put(std::string_view text);
  void PutNumber(int64_t number);
  void PutValue(float value);  // with three decimals
  void Indent(int blanks);
  void EndLine() { Put("\r\n"); }

  // --- What all models have ---

  void Properties(std::initializer_list<FbxProperty> properties);
  // From "MultiLayer" on. Only a joint's rotations are active, and turn about z, then x, then y.
  void ModelProperties(const CVector3& translation, bool is_joint);
  // What follows the properties, up to the geometry's version.
  void ModelSettings(bool multi_take, const char* type, char shading);

  // A model's animation, behind the line that names it. The function writes the curve of one axis.
  void Transform(const std::function<void(FbxChannel channel, Axis axis)>& write_curve);
  // The keys of one curve, between its first and its last line of keys.
  void BeginKeys(int count);
  // Readers go on to the next key in a smooth curve, or straight.
  void PutKey(int64_t time, float value, bool is_straight = false);
  void EndKeys() { EndLine(); }

 private:
  CArchive& archive_;
  int keys_ = 0;  // of the present curve
};
