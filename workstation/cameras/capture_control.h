#pragma once

#include <optional>

// Starting and stopping the cameras, and recording takes with them. For the user interface's
// thread; what is going on now stands in capture_state.h.

// Starts or stops every active camera for capturing. Stopping ends a take that is being recorded,
// and therefore asks MayInterruptTake first. False when the cameras go on; whoever wanted them to
// rest then leaves everything as it was.
bool StartStopAllCameras(bool start);

// The one guard in front of all that would end a running take, but for the user's own order to end
// it, which is SetRecordingState(false). Commands that stop the cameras have it by that. Asks the
// user; false when the take goes on. A scratch take ends without a question.
[[nodiscard]] bool MayInterruptTake();
// What is masked during a take would be missing in the rest of it. A scratch take is made by a
// wizard, which masks what disturbs it.
bool MayMaskCameras();
// Asked by the windows beside the main one before they change how the cameras are set, masked or
// calibrated, which would spoil a running take. False, with a message, until that has ended. A
// scratch take is their own.
[[nodiscard]] bool MayChangeCameras();

// Begins a take with the next thing that the cameras see, or ends it. A take gets the next title
// and is saved at its end. One without markers leaves what was filmed with it, if anything was; the
// user is told. A scratch take stays in memory
// until the next one or until somebody saves it. False when nothing is being recorded now although
// it should be: the cameras don't run, or the user was told why.
bool SetRecordingState(bool on, bool scratch = false);

// Whether a signal at the synchronisation device begins and ends the takes.
bool TriggerTimesTakes();
// How long the take that is being recorded has lasted, in seconds; nothing while it waits for its
// trigger.
std::optional<double> GetTimeInTake();

// A take has one rate from its first frame to its last: whoever would change the frame rate of the
// cameras or their synchronisation asks first.
bool MayChangeFrameRate();
// Whether the cameras follow a signal from outside at whatever rate that has.
bool ExternalSignalSetsFrameRate();
// That rate in frames per second, as it is measured while the cameras run; nothing until then, or
// when the cameras run at a rate of their own. Any thread may ask.
std::optional<int> GetRateOfExternalSignal();
// Tells the synchroniser how to find the time of a group, which depends on the cameras' rates. The
// groups' time goes on without a leap.
void SetUpFrameTimes();

// To be called when the synchronisation settings have changed. The time of a take that is being
// recorded goes on without a leap, and follows its frames at whatever rate they come now.
void FollowSyncSettings();
