#pragma once

class CLumoraCam;

// How fast a camera really runs. Only Ethernet cameras and the Osprey take the chosen frame rate as
// it is. The other USB cameras count frame IDs at the rate of their hardware, or of the hub that
// paces them, and get slower by leaving IDs out; a bar ignores the choice.
struct CameraPace {
  float ids_per_second = 0;
  int frames_per_second = 0;
  // False when the synchroniser can't tell from two frame IDs how much time lies between them.
  bool ids_tell_time = true;
  bool counts_as_chosen = true;  // else by its hardware
  bool is_adjustable = true;     // by the choice of a frame rate
};

// With the present synchronisation settings. The rate of an external signal isn't known here.
CameraPace GetCameraPace(const CLumoraCam& camera);

// Makes it the pace of the synchroniser and of the stream, unless the camera isn't in use or only
// films the scene.
void FollowCameraPace(const CLumoraCam& camera);
