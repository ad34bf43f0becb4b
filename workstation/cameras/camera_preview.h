#pragma once

#include <memory>

#include "workstation/data/greyscale/decoder_camera.h"

class CCameraBase;
class CS2DPointSet;

// What there is to show of an active camera. For the user interface's thread.

// What the camera in this slot sees now, or saw at the place where the take stands. Null for
// nothing.
std::shared_ptr<const CS2DPointSet> GetShownPoints(int slot);
// Its latest greyscale picture; without pixels when there is none. Cheap enough for every window to
// ask with every frame: the pixels are the same object until there is a newer picture.
GrayscalePicture GetShownPicture(int slot);

// Whether it is live and has a device, so that it can be masked and asked for its image.
bool IsLiveCamera(const CCameraBase& camera);
// Whether it is live but its device has gone: a cable was pulled, or the power is off.
bool IsDisconnectedCamera(const CCameraBase& camera);
// Also counts a video camera that the running take goes on without.
int CountDisconnectedCameras();

// Makes a physical camera (-1: all) send its greyscale image, or objects again. While it sends
// images it gives no markers, and the images are only shown, never recorded.
void SetCameraImageMode(int camera, bool image);
bool IsInImageMode(const CCameraBase& camera);
