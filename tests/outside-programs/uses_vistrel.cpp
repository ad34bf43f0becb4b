// Prints what a turn by 90 degrees makes of a point, and the cameras of the network.
#include <cstdio>

#include "camera-library/core/math/matrix.h"
#include "camera-library/devices/camera_list.h"
#include "camera-library/devices/camera_manager.h"

int main() {
  Core::Matrix turn, turned;
  turn.CreateFromYPR(90, 0, 0);
  turned.Multiply(turn, Core::Matrix(Core::Vector(1, 2, 3)));
  std::printf("%.0f %.0f %.0f\n", turned[0], turned[1], turned[2]);

  Vistrel::CameraManager::X().WaitForInitialization();
  const Vistrel::CameraList cameras;
  for (int i = 0; i < cameras.Count(); ++i) std::printf("%d\n", cameras[i].Serial());
  Vistrel::CameraManager::DestroyInstance();
}
