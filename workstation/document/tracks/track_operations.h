#pragma once

#include "workstation/data/trajectories/track_stream.h"
#include "workstation/document/tracks/frame_selection.h"
#include "workstation/document/tracks/stroke.h"

// The edits of the current take's trajectories, for the user interface's thread. A track is a
// trajectory's index, the unlabelled ones counted behind the others; one that isn't there is passed
// over. Each edit returns whether it has changed anything, and only then is it a step for Undo.

enum class TrackChoice : int { kShown = 0, kAll = 1 };

struct GapFilling {
  int longest = 10;  // frames
  GapFill mode = GapFill::kCubic;
  TrackChoice tracks = TrackChoice::kShown;
};
bool FillGaps(const GapFilling& filling);
// Only those that the frame lies in or directly in front of.
bool FillGapsAt(int frame, const GapFilling& filling);
// The length of the shortest gap between two samples that there is to fill; with a frame, of those
// that FillGapsAt is about. Frames.
std::optional<int> FindShortestGap(TrackChoice tracks, std::optional<int> frame = {});

// Hertz; the filter has no meaning outside. The greatest is below half the take's frame rate.
inline constexpr int kLeastCutoff = 1;
int GetGreatestCutoff();
// Up to, but not including, the end; one below 0 means each trajectory's own.
bool SmoothTracks(int cutoff, int first, int end, TrackChoice tracks);

// In place of a target: the track whose selection begins first, or ends last.
inline constexpr int kFirstSelection = -1;
inline constexpr int kLastSelection = -2;
// The selected samples of the other tracks go to the target, which gives them its own in return.
bool LabelSelection(const FrameSelection& selection, int target);
// The same with the sample that the source has in the frame that is being played.
bool LabelCurrentSample(int source, const FrameSelection& selection, int target);

bool FixSwap(int track_a, int track_b, FrameSpan frames);
bool DeleteSelection(const FrameSelection& selection);
// A drag is many moves and one step for Undo, which its first move makes. Metres.
bool MoveSelection(Axis axis, float distance, const FrameSelection& selection, bool is_first_move);
// Samples that are missing are made, between the stroke's neighbours. A single point is no line.
bool DrawLine(int track, Axis axis, const Stroke& stroke);
