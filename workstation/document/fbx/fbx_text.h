#pragma once

#include <cstdint>
#include <functional>
#include <initializer_list>
#include <string>
#include <string_view>

#include "workstation/base/math3d.h"
#include "workstation/data/scene/axis.h"

class CArchive;

// A hundredth of a second in the format's units of time. Keys lie one tick apart, whatever the rate
// at which a take is sampled.
inline constexpr int64_t kFbxTick = 461'861'580;

// Windows-1252, without what would end a quoted text or its line.
std::string FbxName(std::string_view name, size_t longest = 99);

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
  // A curve up to where its first key is put. The caller ends the last line of keys.
  void BeginKeys(int count);
  void PutKey(int64_t time, float value);
  // Lines hold four samples' keys, the first one three.
  void WrapKeysBehind(int sample);

 private:
  CArchive& archive_;
};
