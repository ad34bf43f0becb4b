#pragma once

#include <array>

#include "camera-library/core/client-modules/driven_module.h"
#include "camera-library/core/math/angle.h"
#include "camera-library/core/math/matrix.h"

namespace Vistrel {

class cModuleVector;

// Lengths are in the unit of the clip's markers.
struct cVectorProcessingSettings {
  bool rotatePosition = true;       // the position is turned by the scaled angles
  bool displayPoints = true;        // the results also show the clip in its scaled pose
  bool clearBeforeDisplay = false;  // and only that
  bool headPoint = true;            // follows the markers in the results
  std::array<double, 4> smoothing{0.5, 0.5, 1.0, 0.5};  // for Smooth
  Core::Vector3 positionGain{4, 4, 4};
  Core::Vector3 angleGain{4, 4, 1};
  Core::Vector3 headOffset{0, -120, 160};  // from the clip's origin
  double displayScale = 2;
  // The pose that counts as neutral; set by Recenter.
  Core::Vector3 centre{0, -50, 450};
  Core::Matrix recentreMatrix;
};

// Turns the three markers of a clip on somebody's head into the head's position and angles,
// relative to a neutral pose and enlarged by gains. The results are the markers and the head point,
// then the same for display.
class cModuleVectorProcessing : public cPointModule {
 public:
  // The caller deletes it.
  static cModuleVectorProcessing* Create() { return new cModuleVectorProcessing; }

  cVectorProcessingSettings* Settings() { return &settings_; }
  virtual void SetSettings(const cVectorProcessingSettings& settings) { settings_ = settings; }
  // The last pose becomes the neutral one.
  virtual void Recenter();
  // A subclass may filter each pose here, before the gains. The angles are in degrees.
  virtual void Smooth(float /*parameter1*/, float /*parameter2*/, float /*parameter3*/,
                      float /*parameter4*/, double& /*x*/, double& /*y*/, double& /*z*/,
                      double& /*angle1*/, double& /*angle2*/, double& /*angle3*/) {}

  // Without exactly three markers, or with three in a line, there are no results and the last pose
  // stays. An arrangement that is no clip's gives a head at the origin that isn't turned.
  void PushData(cModuleVector* vector);
  void PushData(int arrangement, float x0, float y0, float z0, float x1, float y1, float z1,
                float x2, float y2, float z2);

  void GetPosition(double& x, double& y, double& z) const;
  // Degrees, in (-180, 180].
  void GetOrientation(double& angle1, double& angle2, double& angle3) const;

 private:
  using Markers = std::array<Core::Vector3, 3>;

  // Sets the angles and the position, and returns the rotation of those angles.
  Core::Matrix ScalePose(Core::Vector3 head, const Core::Matrix& turn);
  void AddPoints(const Markers& markers, const Core::Vector3& head);

  cVectorProcessingSettings settings_;
  Core::Matrix clip_orientation_;
  Core::Vector3 pivot_;  // the head point, were the last pose the neutral one
  Core::Vector3 position_;
  std::array<Core::Angle, 3> angles_;
};

}  // namespace Vistrel
