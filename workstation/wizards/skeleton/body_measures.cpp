/*
 * Converts body heights between centimetres, inches and percent, reads and writes feet and inches
 * as text, and gets or sets the height and shoulder width of a skeleton. Height is the skeleton's
 * scale times 180 cm, so setting and resetting it both go through Resize, which fits the bones to
 * the worn markers again. Shoulder width is held as the lengths of the two shoulder bones, half of
 * it in each.
 */
#include "workstation/wizards/skeleton/body_measures.h"

#include <cmath>
#include <vector>

#include "workstation/base/text.h"
#include "workstation/data/scene/marker_set_3d.h"
#include "workstation/tracking/model/skeleton.h"
#include "workstation/tracking/setup/skeleton_fit.h"

namespace {

constexpr int kTemplateCentimetres = 180;
constexpr int kInchesPerFoot = 12;
// An inch is 2.54 cm; counting by the hundred keeps the conversions in whole numbers.
constexpr int kCentimetresPer100Inches = 254;

// Null unless it leads to an upper arm.
CBone2* FindShoulder(const CSkeleton2& skeleton, SegmentCode side) {
  CBone2* const shoulder = skeleton.GetBones().FindByCode(side);
  const CBone2* const arm = shoulder != nullptr ? shoulder->GetFirstChild() : nullptr;
  // Only the first child is looked at, and an upper arm of either side will do.
  const bool is_arm = arm != nullptr && (arm->code == SegmentCode::kLeftUpperArm ||
                                         arm->code == SegmentCode::kRightUpperArm);
  return is_arm ? shoulder : nullptr;
}

// The markers stay where they are worn, and the bones are fitted into them anew; whatever somebody
// has changed in them is kept. Without a whole suit they can't be, so its markers grow with the
// bones.
void Resize(CSkeleton2& skeleton, float scale) {
  if (scale == skeleton.GetScale()) return;
  C3DMarkerSet worn;
  for (const auto& marker : skeleton.GetMarkers()) {
    // Added in the skeleton's own order, so that index i means the same marker in both when the
    // positions are put back at the end.
    worn.AddMarker(std::make_shared<C3DMarker>(worn.GetCount() + 1, marker->position));
  }
  // They were recognised at the height that it came with, whatever has been entered since.
  const int layout = skeleton.marker_layout;
  // Trials run on copies, so the skeleton is untouched if one of them fails.
  const std::shared_ptr<CSkeleton2> first = skeleton.Clone();
  first->SetScale(skeleton.loaded_scale.m[0][0]);
  TPoseGroups groups;
  const std::shared_ptr<CSkeleton2> fitted = skeleton.Clone();
  // Identifying fills the groups that the fit needs, so it has to come first.
  if (worn.GetCount() != layout ||
      IdentifyTPoseMarkers(layout, first.get(), &worn, &groups) != TPoseResult::kFound ||
      FitSkeletonToTPose(layout, fitted.get(), groups) != TPoseResult::kFound) {
    return skeleton.SetScale(scale);
  }

  // What was changed by hand is the difference between each bone and a plain fit at the present
  // scale. A bone at 0.12 where the fit puts it at 0.10 keeps 0.02, and ends at 0.13 if the new
  // fit says 0.11.
  std::vector<CVector3> changes;
  std::vector<CQuaternion> turns;
  for (int i = 0; i < skeleton.GetBoneCount(); ++i) {
    changes.push_back(skeleton.GetBone(i)->GetPosition() - fitted->GetBone(i)->GetPosition());
    turns.push_back(QuaternionProduct(skeleton.GetBone(i)->GetRotation(),
                                      fitted->GetBone(i)->GetRotation().Conjugate()));
  }
  skeleton.SetScale(scale);
  FitSkeletonToTPose(layout, &skeleton, groups);
  for (int i = 0; i < skeleton.GetBoneCount(); ++i) {
    CBone2& bone = *skeleton.GetBone(i);
    const CVector3 position = bone.GetPosition() + changes[i];
    bone.IsRoot() ? bone.SetPosePosition(position) : bone.SetScaledOffset(position, false);
    // The turn goes on the left because the fitted rotation was divided out on the right. If the
    // new fit gave the same rotation as before, the bone would get back exactly the one it had.
    bone.SetRotation(QuaternionProduct(turns[i], bone.GetRotation()));
  }
  // This comes after the bones have their final places, because each marker is captured against
  // them as they stand now.
  for (int i = 0; i < worn.GetCount(); ++i) {
    skeleton.GetMarker(i)->position = worn.GetAt(i)->position;
    skeleton.GetMarker(i)->CaptureWorldPosition();
  }
}

}  // namespace

BodyMeasure BodyMeasure::OfCentimetres(int centimetres) {
  // Multiplying before dividing keeps the precision: 175 cm gives 17500 / 254 = 68 inches and
  // 17500 / 180 = 97 percent.
  return {centimetres, centimetres * 100 / kCentimetresPer100Inches,
          centimetres * 100 / kTemplateCentimetres};
}

BodyMeasure BodyMeasure::OfInches(int inches) {
  BodyMeasure measure = OfCentimetres(inches * kCentimetresPer100Inches / 100);
  // The way back would lose one: 72 inches are cut to 182 cm, which make only 71 inches.
  measure.inches = inches;
  return measure;
}

BodyMeasure BodyMeasure::OfPercent(int percent) {
  BodyMeasure measure = OfCentimetres(percent * kTemplateCentimetres / 100);
  // Likewise, 97 percent are cut to 174 cm, which would read as 96.
  measure.percent = percent;
  return measure;
}

std::string FeetAndInchesText(int inches) {
  return Format("%d' %d''", inches / kInchesPerFoot, inches % kInchesPerFoot);
}

std::optional<int> ParseFeetAndInches(std::string_view text) {
  const auto number = [](std::string_view digits) -> std::optional<int> {
    constexpr int kMost = 9999;  // far beyond any body, and nothing overflows
    const std::optional<int> value = ParseInt(digits);
    // An empty optional compares as less than any number, so text that isn't a number fails the
    // first test too.
    return value >= 0 && value <= kMost ? value : std::nullopt;
  };
  text = Trim(text);
  const bool has_inch_mark = text.ends_with("''");
  // The inch mark is two feet marks in a row, so it has to go before the search for a feet mark.
  if (has_inch_mark) text.remove_suffix(2);
  const size_t feet_mark = text.find('\'');
  if (has_inch_mark && feet_mark == text.npos) return number(text);

  // Without any mark the whole text is feet, so "6" gives 72. Inches aren't held below 12: "5'13"
  // gives 73.
  const std::string_view rest = feet_mark == text.npos ? "" : text.substr(feet_mark + 1);
  const std::optional<int> feet = number(text.substr(0, feet_mark));
  const std::optional<int> inches = rest.empty() ? 0 : number(rest);
  if (!feet || !inches) return {};
  return *feet * kInchesPerFoot + *inches;
}

// 174.9999 becomes 175.0049 and so 175, while 174.99 stays at 174. The nudge takes the sign of the
// value, so negative ones work alike.
int CutOffToWhole(float value) { return static_cast<int>(value + std::copysign(0.005F, value)); }

int GetHeightInCentimetres(const CSkeleton2& skeleton) {
  return CutOffToWhole(skeleton.GetScale() * kTemplateCentimetres);
}

void SetHeightInCentimetres(CSkeleton2& skeleton, int centimetres) {
  Resize(skeleton, static_cast<float>(centimetres) / kTemplateCentimetres);
  skeleton.SetTrackCount(1);
}

void ResetHeight(CSkeleton2& skeleton) {
  Resize(skeleton, skeleton.loaded_scale.m[0][0]);
  // The shapes go back even if the height is already the loaded one and Resize has returned at
  // once.
  for (const auto& bone : skeleton.GetBones()) bone->ResetShape();
  skeleton.SetTrackCount(1);
  skeleton.BumpReaders();
}

std::optional<float> GetShoulderWidth(const CSkeleton2& skeleton) {
  const CBone2* const left = FindShoulder(skeleton, SegmentCode::kLeftShoulder);
  // The right side has to exist as well, although only the left one is measured.
  if (left == nullptr || FindShoulder(skeleton, SegmentCode::kRightShoulder) == nullptr) return {};
  return 2 * left->GetLength();
}

void SetShoulderWidth(CSkeleton2& skeleton, float width) {
  // This also makes sure that neither search in the loop gives null.
  if (!GetShoulderWidth(skeleton)) return;
  for (const SegmentCode side : {SegmentCode::kLeftShoulder, SegmentCode::kRightShoulder}) {
    FindShoulder(skeleton, side)->SetLength(width / 2);
  }
  skeleton.SetTrackCount(1);
}
