/*
 * Parses a template's XML with Expat and builds a skeleton while the parser walks through the
 * text. Two callbacks pass each start and end tag, stripped of its namespace, to one
 * CXMLDocHandler, which keeps the model and a stack of the open bones. The top of that stack is
 * the parent of the next bone and the owner of the next marker. Attributes are handed by name to
 * the setters for skeleton, bone and limits, which leave the old value in place when the text
 * can't be used. The model is only given out if the whole text was well-formed.
 */
#include "workstation/tracking/files/template_reader.h"

#include <expat.h>

#include <array>
#include <cmath>
#include <limits>
#include <numbers>
#include <optional>
#include <vector>

#include "workstation/base/text.h"
#include "workstation/tracking/model/face_segment.h"
#include "workstation/tracking/model/skeleton.h"

namespace {

constexpr float kTemplateDegree = std::numbers::pi_v<float> / 180;
constexpr float kTemplateHeight = 180;  // centimetres at scale 1
constexpr char kNamespaceEnd = ' ';

// Expat joins the namespace and the name with the separator, so "urn:any Skeleton" becomes
// "Skeleton". Without a separator rfind gives npos, and npos + 1 wraps to 0, which keeps the whole
// name.
std::string_view LocalName(std::string_view name) {
  return name.substr(name.rfind(kNamespaceEnd) + 1);
}

std::optional<float> ParseTemplateFloat(std::string_view text) {
  const auto value = ParseDouble(text);
  // The comparison is negated so that a NaN fails it too, along with infinities and doubles that
  // are too large for a float.
  if (!value || !(std::abs(*value) <= std::numeric_limits<float>::max())) return {};
  return static_cast<float>(*value);
}

// "[1 2 3]"
template <typename Number, size_t kCount>
std::optional<std::array<Number, kCount>> ParseBracketed(
    std::string_view text, std::optional<Number> (*parse)(std::string_view)) {
  text = Trim(text);
  if (!text.starts_with('[') || !text.ends_with(']')) return {};
  text = Trim(text.substr(1, text.size() - 2));
  std::array<Number, kCount> numbers{};
  for (Number& number : numbers) {
    // After the last space find gives npos and the word is all that is left. When there are too
    // few numbers the word is empty and the parser is expected to refuse it.
    const std::string_view word = text.substr(0, text.find(' '));
    const std::optional<Number> value = parse(word);
    if (!value) return {};
    number = *value;
    // Trimming after each word lets several spaces stand between numbers, as in "[ 1  2 3 ]".
    text = Trim(text.substr(word.size()));
  }
  // Numbers left over spoil the whole value: "[1 2 3 4]" gives no vector, not its first three.
  if (!text.empty()) return {};
  return numbers;
}

std::optional<CVector3> ParseTemplateVector(std::string_view text) {
  const auto numbers = ParseBracketed<float, 3>(text, ParseTemplateFloat);
  if (!numbers) return {};
  return CVector3{(*numbers)[0], (*numbers)[1], (*numbers)[2]};
}

void SetSkeletonAttribute(CSkeleton2& skeleton, std::string_view name, std::string_view value) {
  if (name == "MeshID") {
    skeleton.mesh_id = ParseInt(value).value_or(skeleton.mesh_id);
  } else if (name == "Name") {
    skeleton.SetName(std::string(value));
  } else if (name == "File") {
    skeleton.file_name = value;
  } else if (name == "Height") {
    // The divisor is a float, so this is no integer division: a height of 90 gives a scale of 0.5.
    if (const auto height = ParseInt(value)) skeleton.SetScale(*height / kTemplateHeight);
    skeleton.loaded_scale = skeleton.GetScaleRef();
  } else if (name == "Type") {
    // This has to be known before the first bone is added, since AddBone chooses the bone's class
    // by it. Attributes of the skeleton's tag are all read before any element inside it.
    skeleton.face_kind = value == "3" ? FaceKind::k23Markers : FaceKind::kNone;
  }
}

void SetLimitAttribute(BoneLimits& limits, std::string_view name, std::string_view value) {
  if (name == "MaxRDist") {
    limits.max_rest_distance = ParseTemplateFloat(value).value_or(limits.max_rest_distance);
  } else if (name == "TRange") {
    const auto range = ParseBracketed<float, 2>(value, ParseTemplateFloat);
    // The upper limit comes first and the two must enclose 0. "[80 -40]" becomes 1.396 and -0.698
    // radians, while "[-10 20]" is passed over and both limits stay.
    if (!range || (*range)[0] < 0 || (*range)[1] > 0) return;
    limits.max_twist = (*range)[0] * kTemplateDegree;
    limits.min_twist = (*range)[1] * kTemplateDegree;
  } else if (name == "MaxFRot") {
    if (const auto turn = ParseTemplateFloat(value)) limits.max_squared_turn = *turn * *turn;
  } else if (name == "MIndex") {
    limits.marker_indices = ParseBracketed<int, 2>(value, ParseInt).value_or(limits.marker_indices);
  }
}

void SetBoneAttribute(CBone2& bone, std::string_view name, std::string_view value) {
  // Tried for every attribute, whatever its name. A "Pos", "Rot" or "MScale" that isn't a vector
  // falls through to SetLimitAttribute, which knows none of these names and ignores it.
  const std::optional<CVector3> vector = ParseTemplateVector(value);
  if (name == "Name") {
    bone.SetName(std::string(value));
  } else if (name == "Pos" && vector) {
    bone.SetPosePosition(*vector);
    bone.StoreReferencePose();
    bone.StoreRestPose();
  } else if (name == "Rot" && vector) {
    const CVector3 angles = *vector * kTemplateDegree;
    // The text gives the angles as x, y, z, but yaw, the turn about y, is the first argument.
    bone.SetRotation(QuaternionFromYawPitchRoll(angles.y, angles.x, angles.z));
    bone.StoreReferencePose();
  } else if (name == "Symm") {
    bone.mirror_bone_id = ParseInt(value).value_or(bone.mirror_bone_id);
  } else if (name == "MScale" && vector) {
    bone.SetShapeScale(*vector);
  } else {
    SetLimitAttribute(bone.limits, name, value);
  }
}

// Builds a model from the elements of one text.
class CXMLDocHandler {
 public:
  // Attributes come as names and values in turn, with a null behind them.
  void startElement(std::string_view element, const char** attributes) {
    if (element == "Skeleton") {
      StartSkeleton(attributes);
    } else if (element == "Bone" && in_skeleton_) {
      StartBone(attributes);
    } else if (element == "Mkr" && in_skeleton_ && CurrentBone() != nullptr) {
      ReadMarker(attributes);
    }
  }

  void endElement(std::string_view element) {
    if (element == "Skeleton") {
      in_skeleton_ = false;
      open_bones_.clear();
    } else if (element == "Bone" && !open_bones_.empty()) {
      open_bones_.pop_back();
    }
  }

  const std::shared_ptr<CSkeleton2>& GetSkeleton() const { return skeleton_; }

 private:
  CBone2* CurrentBone() const { return open_bones_.empty() ? nullptr : open_bones_.back(); }

  void StartSkeleton(const char** attributes) {
    // These point into the previous model, which the next line may destroy, so they have to go
    // first.
    open_bones_.clear();
    skeleton_ = std::make_shared<CSkeleton2>();
    in_skeleton_ = true;
    for (; *attributes != nullptr; attributes += 2) {
      SetSkeletonAttribute(*skeleton_, LocalName(attributes[0]), attributes[1]);
    }
  }

  // An element without an id makes no bone; what it holds goes to the bone around it.
  void StartBone(const char** attributes) {
    // Stays null until "ID" is met, so attributes that stand before it are lost.
    CBone2* bone = nullptr;
    for (; *attributes != nullptr; attributes += 2) {
      const std::string_view name = LocalName(attributes[0]);
      if (bone != nullptr) {
        SetBoneAttribute(*bone, name, attributes[1]);
      } else if (name == "ID") {
        // An id that can't be read still makes a bone, with the id 0.
        bone = AddBone(ParseInt(attributes[1]).value_or(0));
      }
    }
    // Something is pushed for every element, even a repeated or null pointer, because each end tag
    // pops one. Otherwise the end of a bone without an id would close the bone around it.
    open_bones_.push_back(bone != nullptr ? bone : CurrentBone());
  }

  CBone2* AddBone(int32_t id) {
    std::shared_ptr<CBone2> bone =
        skeleton_->IsFaceTemplate() ? std::make_shared<CFaceSegment>() : std::make_shared<CBone2>();
    bone->SetId(id);
    // The model takes ownership; the stack holds plain pointers that are good as long as the model
    // is. With no bone open the parent is null.
    return skeleton_->AddBone(std::move(bone), CurrentBone());
  }

  void ReadMarker(const char** attributes) {
    const char* name = nullptr;
    CVector3 offset;
    for (; *attributes != nullptr; attributes += 2) {
      if (LocalName(attributes[0]) == "Name") name = attributes[1];
      if (LocalName(attributes[0]) == "Pos") {
        offset = ParseTemplateVector(attributes[1]).value_or(offset);
      }
    }
    // A marker must have a name, whereas one without a readable position keeps the default offset.
    if (name == nullptr) return;
    skeleton_->AddMarker(std::make_shared<CBoneMarker>(name, CurrentBone(), offset), CurrentBone());
  }

  std::shared_ptr<CSkeleton2> skeleton_;  // the last one that was begun
  bool in_skeleton_ = false;
  std::vector<CBone2*> open_bones_;  // one for each "Bone" that hasn't ended
};

}  // namespace

std::shared_ptr<CSkeleton2> ReadSkeletonTemplate(std::string_view xml) {
  // Without a handler for them, Expat fetches no external entities.
  const std::unique_ptr<XML_ParserStruct, decltype(&XML_ParserFree)> parser(
      XML_ParserCreateNS(nullptr, kNamespaceEnd), XML_ParserFree);
  // XML_Parse takes the length as an int, so a longer text is refused before the cast.
  if (parser == nullptr || xml.size() > std::numeric_limits<int>::max()) return nullptr;

  CXMLDocHandler handler;
  XML_SetUserData(parser.get(), &handler);
  XML_SetElementHandler(
      parser.get(),
      [](void* self, const char* element, const char** attributes) {
        static_cast<CXMLDocHandler*>(self)->startElement(LocalName(element), attributes);
      },
      [](void* self, const char* element) {
        static_cast<CXMLDocHandler*>(self)->endElement(LocalName(element));
      });
  // XML_TRUE marks this as the last piece, which makes elements that are still open an error.
  const auto status = XML_Parse(parser.get(), xml.data(), static_cast<int>(xml.size()), XML_TRUE);
  // The handler may hold a half-built model after an error, as for "<Skeleton><Bone ID='1'>", and
  // it is dropped here.
  return status == XML_STATUS_OK ? handler.GetSkeleton() : nullptr;
}
