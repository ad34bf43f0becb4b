/*
 * Formats FBX text and passes it on to the archive piece by piece. Line and Lines write whole
 * lines, while Put, Indent and EndLine build one from parts; they all end up in Put. Since nothing
 * is held back, counts have to be known before the items they announce. For a model, the caller
 * opens the property block, adds ModelProperties and its own properties, and has ModelSettings
 * close the block. A curve is BeginKeys, the keys, then EndKeys.
 */
#include "workstation/document/fbx/fbx_text.h"

#include <algorithm>
#include <charconv>
#include <cstdarg>
#include <iterator>

#include "workstation/base/archive.h"
#include "workstation/base/text.h"

std::string FbxName(std::string_view name, size_t longest) {
  // The name is cut after the conversion, when a character is one byte, so the limit can't split
  // one.
  std::string text = Utf8ToWindows1252(name).substr(0, longest);
  std::ranges::replace_if(
      text, [](char c) { return c == '"' || c == '\r' || c == '\n'; }, '_');
  return text;
}

void FbxText::Line(int indent, const char* format, ...) {
  va_list arguments;
  va_start(arguments, format);
  const std::string text = FormatList(format, arguments);
  va_end(arguments);
  Lines(indent, {text});
}

void FbxText::Lines(int indent, std::initializer_list<std::string_view> lines) {
  for (const std::string_view line : lines) {
    Indent(indent);
    Put(line);
    EndLine();
  }
}

void FbxText::Put(std::string_view text) { archive_.WriteBytes(text.data(), text.size()); }

void FbxText::PutNumber(int64_t number) {
  // Room for the 20 characters of the longest 64-bit number with its sign. The text's length comes
  // from the end pointer, so no terminator is needed.
  char digits[24];
  Put({digits, std::to_chars(digits, std::end(digits), number).ptr});
}

void FbxText::PutValue(float value) {
  // With a sign, the point and three decimals that makes 44.
  char digits[48];  // the largest float has 39 before its point
  Put({digits, std::to_chars(digits, std::end(digits), value, std::chars_format::fixed, 3).ptr});
}

void FbxText::Indent(int blanks) {
  constexpr std::string_view kBlanks = "                                ";
  // A count beyond the length of the constant is cut to it.
  Put(kBlanks.substr(0, blanks));
}

void FbxText::Properties(std::initializer_list<FbxProperty> properties) {
  for (const auto& [name, type, value, flags] : properties) {
    // The flags go ahead of the value, unlike in the struct: "Size", "double" and "100" end in
    // "double", "",100. A null value drops the comma too.
    Line(12, R"(Property: "%s", "%s", "%s"%s%s)", name, type, flags, value != nullptr ? "," : "",
         value != nullptr ? value : "");
  }
}

// Writes neither the opening nor the closing line of the block, so that callers can put properties
// of their own before and after.
void FbxText::ModelProperties(const CVector3& translation, bool is_joint) {
  constexpr const char* kZeros = "0,0,0";
  constexpr const char* kOnes = "1,1,1";
  const auto vectors = [this](std::initializer_list<const char*> names, const char* value) {
    for (const char* const name : names) Properties({{name, "Vector3D", value}});
  };
  const auto by_axis = [this](std::initializer_list<std::string> names, const char* type) {
    for (const std::string& name : names) {
      // The joined name is a temporary that lasts until the call returns, which is long enough
      // because Properties writes it at once.
      for (const char axis : {'X', 'Y', 'Z'}) Properties({{(name + axis).c_str(), type}});
    }
  };
  const std::string place =
      Format("%0.3f,%0.3f,%0.3f", translation.x, translation.y, translation.z);

  Properties({{"MultiLayer", "bool"},
              {"ManipulationMode", "enum"},
              {"QuaternionInterpolate", "bool"},
              {"Visibility", "Visibility", "1", "A"},
              {"Lcl Translation", "Lcl Translation", place.c_str(), "A+"},
              {"Lcl Rotation", "Lcl Rotation", kZeros, "A+"},
              {"Lcl Scaling", "Lcl Scaling", kOnes, "A+"}});
  vectors({"RotationOffset", "RotationPivot", "ScalingOffset", "ScalingPivot",
           "ScalingPivotUpdateOffset"},
          kZeros);

  Properties({{"TranslationActive", "bool"}});
  vectors({"TranslationMin", "TranslationMax"}, kZeros);
  by_axis({"TranslationMin", "TranslationMax"}, "bool");

  Properties({{"RotationOrder", "enum", is_joint ? "4" : "0"},
              {"RotationSpaceForLimitOnly", "bool"},
              {"AxisLen", "double", "10"}});
  vectors({"PreRotation", "PostRotation"}, kZeros);
  Properties({{"RotationActive", "bool", is_joint ? "1" : "0"}});
  vectors({"RotationMin", "RotationMax"}, kZeros);
  by_axis({"RotationMin", "RotationMax"}, "bool");
  by_axis({"RotationStiffness", "MinDampRange", "MaxDampRange", "MinDampStrength",
           "MaxDampStrength", "PreferedAngle"},
          "double");
  Properties({{"SetPreferedAngle", "Action"}, {"InheritType", "enum"}, {"ScalingActive", "bool"}});
  vectors({"ScalingMin", "ScalingMax"}, kOnes);
  by_axis({"ScalingMin", "ScalingMax"}, "bool");

  vectors({"GeometricTranslation", "GeometricRotation"}, kZeros);
  Properties({{"GeometricScaling", "Vector3D", kOnes},
              {"PivotsVisibility", "enum", "1"},
              {"RotationLimitsVisibility", "bool"},
              {"LocalTranslationRefVisibility", "bool"},
              {"RotationRefVisibility", "bool"},
              {"RotationAxisVisibility", "bool"},
              {"ScalingRefVisibility", "bool"},
              {"HierarchicalCenterVisibility", "bool"},
              {"GeometricCenterVisibility", "bool"},
              {"ReferentialSize", "double", "12"},
              {"LookAtProperty", "object", nullptr},
              {"UpVectorProperty", "object", nullptr},
              {"Show", "bool", "1"},
              {"Pickable", "bool", "1"},
              {"Transformable", "bool", "1"},
              {"CullingMode", "enum"},
              {"ShowTrajectories", "bool"},
              {"NegativePercentShapeSupport", "bool", "1"}});
}

// The first brace closes the caller's property block, so properties can't follow. The model itself
// stays open for the caller to close.
void FbxText::ModelSettings(bool multi_take, const char* type, char shading) {
  Lines(8, {"}", "MultiLayer: 0"});
  if (multi_take) Line(8, "MultiTake: 1");
  Line(8, "Version: 232");
  Line(8, R"(TypeFlags: "%s")", type);
  Line(8, "Shading: %c", shading);
  Lines(8, {R"(Culling: "CullingOff")", "Limits:  {"});
  Lines(12, {"TAuto: 1", "RAuto: 1", "SAuto: 1"});
  Lines(8, {"}", "GeometryVersion: 124"});
}

// Calls the function nine times: x, y and z of translation, then of rotation, then of scaling. It
// has to write the curve's default or its keys, since only the colour and the closing brace are
// added here.
void FbxText::Transform(const std::function<void(FbxChannel, Axis)>& write_curve) {
  Lines(12, {"Version: 1.1", R"(Channel: "Transform" {)"});
  for (int layer = 1; layer <= 3; ++layer) {
    // The layer number is also the channel's enum value; less one, it is the index of the letter.
    Line(16, R"(Channel: "%c" {)", "TRS"[layer - 1]);
    for (int axis = 0; axis < 3; ++axis) {
      Line(20, R"(Channel: "%c" {)", "XYZ"[axis]);
      write_curve(FbxChannel{layer}, Axis{axis});
      // The comparisons print as 0 or 1, so x gets 1,0,0 and y gets 0,1,0.
      Line(24, "Color: %d,%d,%d", axis == 0, axis == 1, axis == 2);
      Line(20, "}");
    }
    Line(20, "LayerType: %d", layer);
    Line(16, "}");
  }
  Line(12, "}");
  // Closes the model's line, which the caller wrote before the call.
  Line(8, "}");
}

// The count has to match the PutKey calls that follow, as it is written before them. Resetting
// keys_ lets the next key start without a comma.
void FbxText::BeginKeys(int count) {
  Lines(24, {"Default: 0", "KeyVer: 4005"});
  Line(24, "KeyCount: %d", count);
  Indent(24);
  Put("Key: ");
  keys_ = 0;
}

void FbxText::PutKey(int64_t time, float value, bool is_straight) {
  constexpr int kKeysInLine = 4;
  if (keys_ > 0 && keys_ % kKeysInLine == 0) {
    EndLine();
    // The 24 blanks of the first line and the five characters of "Key: " make 29, so the keys line
    // up. The fifth key starts such a line, with its comma in front.
    Indent(29);
  }
  if (keys_++ > 0) Put(",");
  PutNumber(time);
  Put(",");
  PutValue(value);
  Put(is_straight ? ",L" : ",U,a,n");
}
