/*
 * Works out where a face's markers are at a moment of the loop, from a table of resting places and
 * the share that each marker has in the motion of jaw and brows. The result depends on nothing but
 * the struct's fields and the loop position, so any moment can be asked for in any order. Names
 * and positions come from the same table through the same filter, which is what keeps their orders
 * alike.
 */
#include "tools/simulated-cameras/face.h"

#include <algorithm>

namespace simulated_cameras {
namespace {

// Single bits, so that a marker can belong to several layouts; kAll is their sum.
enum FaceLayouts { k23 = 1, k33 = 2, k37 = 4, kAll = 7 };

struct FaceMarker {
  const char* name;
  Vector3 place;  // millimetres from the head's centre: to its right, up and forward
  int layouts;
  double jaw = 0;  // how much of that part's motion it shares
  double brows = 0;

  bool IsWornWith(int markers) const {
    // Any count other than 23 and 33 is treated as 37.
    return (layouts & (markers == 23 ? k23 : markers == 33 ? k33 : k37)) != 0;
  }
};

// Placed by hand, as on a real face: no marker is just where the instructions show it.
constexpr FaceMarker kFaceMarkers[] = {
    {"Head1", {-73, 98, 16}, kAll},
    {"Head2", {62, 117, 32}, kAll},
    {"Head3", {8, 136, 47}, kAll},
    {"Head4", {-26, 136, -55}, kAll},
    {"ForeheadUpper", {0, 93, 84}, k37, 0, 0.5},
    {"ForeheadLower", {0, 67, 92}, k37, 0, 0.5},
    {"LForeheadInner", {-25, 83, 88}, k33 | k37, 0, 0.5},
    {"LForeheadOuter", {-51, 79, 72}, k33 | k37, 0, 0.5},
    {"RForeheadInner", {25, 80, 85}, k33 | k37, 0, 0.5},
    {"RForeheadOuter", {51, 76, 72}, k33 | k37, 0, 0.5},
    {"LBrowInner", {-13, 50, 93}, kAll, 0, 1},
    {"LBrowMiddle", {-34, 55, 88}, k33 | k37, 0, 1},
    {"LBrowOuter", {-57, 49, 72}, kAll, 0, 1},
    {"RBrowInner", {17, 51, 93}, kAll, 0, 1},
    {"RBrowMiddle", {35, 54, 86}, k33 | k37, 0, 1},
    {"RBrowOuter", {54, 46, 72}, kAll, 0, 1},
    {"LCheekUpper", {-58, 3, 74}, kAll},
    {"LCheekLower", {-54, -25, 70}, kAll},
    {"RCheekUpper", {55, 2, 75}, kAll},
    {"RCheekLower", {51, -25, 68}, kAll},
    {"LUnderEye", {-31, 14, 86}, k33 | k37},
    {"LNostril", {-18, -11, 99}, kAll},
    {"NoseBridge", {-2, 25, 96}, kAll},
    {"NoseTip", {2, -7, 118}, k33 | k37},
    {"RUnderEye", {33, 14, 87}, k33 | k37},
    {"RNostril", {19, -10, 100}, kAll},
    {"LMouthCorner", {-30, -40, 90}, kAll, 0.3},
    {"LDimple", {-47, -51, 74}, k33 | k37, 0.3},
    {"LUpperLip", {-11, -33, 101}, kAll},
    {"RUpperLip", {11, -33, 103}, kAll},
    {"RMouthCorner", {29, -42, 88}, kAll, 0.3},
    {"RDimple", {47, -51, 71}, k33 | k37, 0.3},
    {"LLowerLip", {-9, -50, 98}, kAll, 1},
    {"RLowerLip", {8, -50, 99}, kAll, 1},
    {"LJawRear", {-62, -56, 36}, k37, 0.3},
    {"LJawFront", {-42, -77, 65}, k37, 0.7},
    {"RJawRear", {59, -53, 34}, k37, 0.3},
    {"RJawFront", {43, -75, 64}, k37, 0.7},
    {"LChin", {-18, -79, 89}, k23 | k37, 1},
    {"Chin", {1, -85, 95}, k33 | k37, 1},
    {"RChin", {18, -79, 88}, k23 | k37, 1},
    {"LEar", {-78, 6, 7}, k33},
    {"REar", {79, 4, 5}, k33},
    {"LJaw", {-44, -75, 63}, k23 | k33, 0.7},
    {"RJaw", {44, -76, 64}, k23 | k33, 0.7},
    {"LForehead", {-20, 81, 88}, k23, 0, 0.5},
    {"RForehead", {22, 79, 86}, k23, 0, 0.5},
};

// Millimetres at their widest.
constexpr Vector3 kOpenJaw{0, -14.5, -4};
constexpr Vector3 kRaisedBrows{0, 7, -1};
// Radians. The head swings in and out gently, and so reaches about two thirds of them.
constexpr double kHeadTurn = 0.6;
constexpr double kHeadNod = 0.12;

}  // namespace

std::vector<std::string> Face::MarkerNames() const {
  std::vector<std::string> names;
  for (const FaceMarker& marker : kFaceMarkers) {
    if (marker.IsWornWith(markers)) names.push_back(marker.name);
  }
  return names;
}

std::vector<Vector3> Face::MarkersAt(double loop) const {
  constexpr double kStill = 0.4;
  // Stays 0 for the still part and then runs from 0 towards 1. With 8 acts, loop 0.05 gives 0, and
  // loop 0.1 gives (0.8 - 0.4) / 0.6, about 0.67. A whole number of acts lets the loop's end meet
  // its beginning.
  const double moved = std::max(std::fmod(loop * acts, 1) - kStill, 0.0) / (1 - kStill);
  // Rises from 0 to 1 and falls back the given number of times in an act. As it is 0 at both ends,
  // the motion joins the still part without a jump.
  const auto swell = [moved](int times) { return (1 - std::cos(FullTurns(times * moved))) / 2; };
  // The product is greatest a third of the way through, at 0.75 * 0.87 = 0.65, so the head turns
  // by about 0.39 radians at most.
  const Vector3 angles{kHeadNod * swell(1) * std::sin(FullTurns(2 * moved)),
                       heading + kHeadTurn * swell(1) * std::sin(FullTurns(moved)), 0};
  std::vector<Vector3> positions;
  for (const FaceMarker& marker : kFaceMarkers) {
    if (!marker.IsWornWith(markers)) continue;
    // The jaw opens three times while the brows rise twice. At the widest, a marker with a share
    // of 0.7 sinks by 0.7 * 14.5, about 10 mm.
    const Vector3 place =
        marker.place + marker.jaw * swell(3) * kOpenJaw + marker.brows * swell(2) * kRaisedBrows;
    // Turned about the head's centre while still relative to it, then scaled from millimetres to
    // metres and moved into the room.
    positions.push_back(centre + 0.001 * RotateAboutZXY(place, angles));
  }
  return positions;
}

// However the head turns, a ball fits under its skin.
Solids Face::SolidsAt(double /*loop*/) const {
  // The offset lies along y, so turning the head doesn't move it, and a nod of less than 0.12
  // radians would shift it by under 2.4 mm. That is why the loop position can be ignored.
  const Vector3 middle = centre + Vector3{0, 0.02, 0};
  return {{middle, middle, 0.07}};
}

}  // namespace simulated_cameras
