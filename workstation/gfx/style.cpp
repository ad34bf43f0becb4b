/*
 * Builds the matrix that projects row vectors onto a plane along the direction to a light.
 */
#include "workstation/gfx/style.h"

namespace gfx {

CMatrix4 ShadowMatrix(const CPlane& plane, const CVector3& towards_light) {
  const float p[4] = {plane.a, plane.b, plane.c, plane.d};
  const float light[4] = {towards_light.x, towards_light.y, towards_light.z, 0};
  const float facing = Dot({plane.a, plane.b, plane.c}, towards_light);
  CMatrix4 shadow;
  for (int row = 0; row < 4; ++row) {
    for (int column = 0; column < 4; ++column) {
      // For the plane y = 0 and light (0, 1, 0), y's column becomes zero.
      shadow.m[row][column] = (row == column ? facing : 0) - p[row] * light[column];
    }
  }
  return shadow;
}

}  // namespace gfx
