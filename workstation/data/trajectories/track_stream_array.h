#pragma once

#include <atomic>
#include <cstdint>
#include <functional>
#include <optional>
#include <string>
#include <unordered_map>
#include <vector>

#include "camera-library/core/frames/time_code.h"
#include "camera-library/core/toolkit/lock_item.h"
#include "workstation/base/event.h"
#include "workstation/base/frame_queue.h"
#include "workstation/data/scene/map_status.h"
#include "workstation/data/takes/take_id.h"
#include "workstation/data/trajectories/track_take.h"

class C3DMarkerSet;
class CArchive;
class CModel;
struct C3dOptions;
struct ExportReport;
struct TakeSpan;

// Which pairs of trajectories a search for swaps looks at.
enum class SwapSearch : int { kGivenPair = 0, kSelectedPairs = 1, kAllPairs = 2 };

// The document's 3D takes. Of one of them, the current take, the trajectories have their samples in
// memory; the others know their names and are read from their files when they are selected.
//
//   tracks.ProcessTake(true, start_time, frame_count);
//   tracks.AddFrame(frame, time, model);  // and AddUnlabeledFrame, for every frame
//   tracks.ProcessTake(false);
//   tracks.SaveTake(-1, path);
//
// A take index of -1 means the current take, and a take that isn't there has nothing: the answer is
// 0, null or empty, and changes do nothing.
//
// One thread at a time changes the set. Others may look at it while they hold its lock, which comes
// before that of any model. Whoever edits a trajectory that others may be looking at holds it, too.
class C3DTrackStreamArray {
 public:
  C3DTrackStreamArray() = default;
  C3DTrackStreamArray(const C3DTrackStreamArray&) = delete;
  C3DTrackStreamArray& operator=(const C3DTrackStreamArray&) = delete;

  LockItem& GetLock() const { return lock_; }

  // --- Takes ---

  int GetTakeCount() const { return static_cast<int>(takes_.size()); }
  int GetCurrentTake() const { return current_take_; }  // -1 for none
  int GetCurrentTakeId() const;                         // 0 for none
  // Adds an empty take and makes it the current one. Returns its index.
  int NewTake();
  // Reads the take's samples from its file, in place of those of the take that was current; changes
  // that weren't saved are lost. -1 leaves no take current. False, with a message, when the file
  // can't be read; of a damaged one the take shows what there is.
  bool SelectTake(int take);
  // Also false when the take had to be read and turned out to be damaged.
  bool SelectWholeTake(int take);
  // Drop samples, cameras, unlabelled tracks and timecodes from memory.
  void UnloadTake(int take);
  void ClearTrajectories();
  // Removes the take from the set; its file stays. When it was the current one, its neighbour
  // becomes current, and with `reload` is read from its file.
  void RemoveTake(int take, bool reload);
  void RemoveCurrentTake() { RemoveTake(-1, false); }
  void RemoveAll();

  // The place of the take's trajectories among those of all takes. Both throw std::out_of_range for
  // a take that isn't there.
  int GetTakeFirstTrack(int take) const;
  int GetTakeTrackCount(int take) const;
  // By its place among those of all takes; null when there is none.
  C3DTrackStream* GetAt(int index) const;

  std::string GetTakeFilePath(int take) const;
  std::string GetTakeName(int take) const;
  std::string GetTakeNotes(int take) const;
  void SetTakeFilePath(int take, const std::string& path);
  void SetTakeName(int take, const std::string& name);
  void SetTakeNotes(int take, const std::string& notes);
  // Whether its name, its notes or its samples differ from those in its file. Unlike samples, the
  // former two stay when the take is unloaded.
  bool IsTakeModified(int take) const;
  bool IsTakeInMemory(int take) const;
  // Whether its file is damaged, so that only a part of it is in memory.
  bool IsTakeIncomplete(int take) const;
  // The part to be played and exported, in hundredths of a second. False when none is marked.
  bool GetTakeRange(int take, int& start, int& end) const;
  void SetTakeRange(int take, int start, int end);
  // Of the longest trajectory, in frames.
  int GetTakeLength(int take) const;
  // With the unlabelled tracks, and also while the take isn't in memory.
  int GetTakeFrameCount(int take) const;
  int GetTakeFrameRate(int take) const;

  // --- Recording ---

  // Opens a take for the markers of all enabled models, or closes it. The start time is that of the
  // take within what it is made from.
  bool ProcessTake(bool on, float start_time = 0, int frame_count = 0);
  // Takes a model's markers over as they stand. Returns the take's length, 0 when nothing is being
  // recorded.
  int AddFrame(int frame, float time, CModel& model);
  // Frames after its last sample in which an unlabelled trajectory falls silent: then any marker
  // may take it over.
  static constexpr int kSilence = 5;
  // Continues the trajectory whose last marker had the same id. For others it is the one that comes
  // nearest within five frames before (or behind, when frames come in reverse) and the distance,
  // else the unlabelled one whose marker would have got there while frames were lost, else one that
  // has fallen silent, else a new one.
  // Returns the number of unlabelled tracks, 0 when nothing is being recorded.
  int AddUnlabeledFrame(int frame, float time, const C3DMarkerSet& markers, float max_distance,
                        bool forward);
  // For a marker of the model that nobody had recognised in this earlier frame: its unlabelled
  // sample at exactly this place becomes the marker's. False when there is none or the marker has a
  // sample there.
  bool LabelSample(int frame, const CVector3& position, CModel& model, int marker);
  void SetFrameTimecode(int frame, const Vistrel::sTimeCode& timecode);
  bool IsRecording() const { return recording_; }

  // Adds a trajectory to the current take, or to a new one when there is none. Returns its place
  // among those of all takes.
  int AppendToCurrentTake(std::unique_ptr<C3DTrackStream> track);
  // Gives every trajectory of the current take so many frames.
  void SetTakeLength(int frames);
  void RebuildAllSegments();
  // Removes runs of up to so many samples from the unlabelled tracks.
  void ApplyToUnlabeled(int longest_run);
  // Joins unlabelled tracks that never share a frame, drops those with no more samples than this
  // and numbers the rest.
  void MergeUnlabeledTracks(int most_samples);

  // Finds out which trajectories belong to which of the document's models.
  void BindTakeModels(int take = -1);

  // --- The current take ---

  // Null behind the last one. Trajectories stay where they are until the take is unloaded.
  C3DTrackStream* GetTrackStream(int index) const;
  // The trajectories of a model's markers, in the order of the markers; null for a marker without
  // one, nothing for a model that the take doesn't know. They tell their markers by id, because
  // markers come and go in a model that has trajectories already. Only where no id fits do they
  // belong to the markers by their places.
  std::vector<C3DTrackStream*> GetTracksOf(CModel& model) const;
  // The document's model that a trajectory belongs to, or null.
  CModel* FindModelOf(const C3DTrackStream& track) const;
  int GetUnlabeledCount() const;
  C3DTrackStream* GetUnlabeledTrack(int index) const;
  int GetMaxUnlabeledLength() const;  // frames
  // Adds the unlabelled markers of a frame with the ids -1, -2 and so on. Returns the set's count.
  int GetUnlabeledMarkers(int frame, C3DMarkerSet& markers) const;
  // How many models the take has, going by the names along its trajectories.
  int CountDistinctNames() const;

  // In the order of the cameras when the take was recorded. False when there is no such camera.
  bool GetCameraPosition(int index, CVector3& position) const;
  // Replaces one; the place right behind the last one appends, and any other does nothing.
  void SetCameraPosition(int index, const CVector3& position);
  // One that isn't valid when the frame has none.
  Vistrel::sTimeCode GetFrameTimecode(int frame) const;
  float GetTakeStartTime() const;  // seconds

  // Frames per second; less than 1 counts as 100.
  int GetFrameRate() const { return frame_rate_; }
  void SetFrameRate(int value);

  // Whether its samples differ from those that were loaded or saved last. Edits that have all been
  // undone don't count.
  bool IsModified() const;
  void SetModified(bool value);

  // Trajectories that are chosen for editing, the unlabelled ones counted on behind the others.
  void SetSelected(int index, bool value);
  bool IsSelected(int index) const;

  // --- Playing ---

  // Whether trajectories drive the playback, and not the 2D data: see DocPlay. While they don't, no
  // frame can be made current.
  bool IsActive() const { return active_; }
  void SetActive(bool value) { active_ = value; }
  int GetCurrentFrame() const { return current_frame_; }
  float GetCurrentTime() const { return current_time_; }  // seconds

  // In seconds; below 0 for a frame without samples. A frame below 0 means the last one.
  float GetFrameTime(int frame) const;
  // The two frames that a time lies between, and how far it has got from one to the other. False
  // when there are no such frames or one of them has no samples.
  bool FindFrameAtTime(float time, int& first, int& second, float& fraction) const;
  // The frame to show at this time.
  int FindNearestFrame(float time) const;
  void SeekTime(float time);
  void SetCurrentFrame(int frame);

  // While it is on, the timecode is that of the current frame.
  void SetTimecodeTracking(bool on);
  bool GetTimecode(Vistrel::sTimeCode& timecode) const;

  // Has the models put onto the current frame once more, because its samples have changed.
  void ShowFrameAnew();

  // For the tracker. Signalled whenever the set seeks or shows its frame anew.
  CEvent& GetTrackChangeEvent() { return track_change_event_; }
  // The next frame that it sought and nobody has taken, or the one to be shown anew, if any.
  std::optional<int> TakeShownFrame();
  void ForgetShownFrames();
  // See CMapStatus::HasChanges.
  bool HasNewFrames(CMapStatus::Reader reader, int minimum = 1, bool reset = false) {
    return readers_.HasChanges(reader, minimum, reset);
  }
  void BumpReaders() { readers_.IncrementAll(); }

  // --- Searching the current take ---

  // The nearest start of a gap behind or in front of a frame, -1 when there is none. Trajectories
  // that were never selected nor deselected count as selected.
  int FirstGapAfter(int frame) const;
  int LastGapBefore(int frame, bool selected_only) const;
  // The nearest frame behind or in front of this one at which two trajectories have changed places
  // since the last one, up to ten frames ago, in which both were seen, and which two: each goes on
  // where the other would have. Without such a frame both are -1 and the answer is the last or the
  // first frame.
  int FindNextSwap(int frame, SwapSearch mode, int& track_a, int& track_b) const;
  int FindPrevSwap(int frame, SwapSearch mode, int& track_a, int& track_b) const;

  // --- Files ---

  // Saves a take; the old file stays until the new one is complete. A take that isn't in memory is
  // copied from its own file, under its present name and notes. False when there is nothing to
  // save, and then nothing is written. Throws an ArchiveError when it can't be saved; the take is
  // then as it was.
  bool SaveTake(int take, const std::string& path);
  // Loading: adds the take and makes it the current one. When the file is damaged it throws, but
  // adds what could be read; that take can't be saved over its file. Storing: writes the take that
  // the archive names; call MarkTakeSaved when the file is complete. False when nothing was
  // written.
  bool Serialize(CMoCapArchive& archive);
  void MarkTakeSaved(int take, const std::string& path);
  // Writes the current take as a C3D file. False when it has no trajectories, and then nothing is
  // written. Throws an ArchiveError when the format can't hold it.
  bool ExportC3D(CArchive& archive, const C3dOptions& options, const TakeSpan& span,
                 ExportReport& report) const;

 private:
  struct Take {
    int id = MakeTakeId();
    C3DTakeContent content;
    std::string path;
    int range_start = -1;  // hundredths of a second
    int range_end = -1;
    int frame_count = 0;      // when it was last in memory
    bool loaded = false;      // the frames are in memory, as they can be for the current take only
    bool incomplete = false;  // because its file is damaged
    bool retitled = false;    // its file has another name or other notes
    std::vector<bool> selected;  // by trajectory, as far as anybody has chosen
  };
  // The trajectories of one model in the current take.
  struct ModelBinding {
    int32_t model_id = 0;
    int first_track = 0;
    int track_count = 0;
  };

  int Resolve(int take) const { return take == -1 ? current_take_ : take; }
  const Take* FindTake(int take) const;
  Take* FindTake(int take) {
    return const_cast<Take*>(static_cast<const C3DTrackStreamArray*>(this)->FindTake(take));
  }
  // The current take, or an empty one to look at.
  const C3DTakeContent& Current() const;

  void OpenTake(float start_time, int frame_count);
  void ForgetFrames(Take& take);

  void LoadCurrentTake();
  void AddLoadedTake(CMoCapArchive& archive);
  void AdoptContent(Take& take, C3DTakeContent content, bool complete);
  bool StoreTake(CMoCapArchive& archive) const;

  void BindRuns(
      const C3DTakeContent& content,
      const std::function<bool(const C3DTrackStream& first, int count, CModel& model)>& is_own);
  const ModelBinding* FindBinding(int32_t model_id) const;

  int GetExpectedFrame(float time) const;
  void MoveTracks(int frame, float time);
  void FollowTimecode();
  float TakeTime(float time) const;
  C3DTrackStream& FindTrackToContinue(int frame, const CVector3& position, float max_distance,
                                      bool forward);
  // Whether an unlabelled marker there may be the trajectory's as far as its model knows.
  bool MayContinue(const C3DTrackStream& track, const CVector3& position) const;
  C3DTrackStream* FindTrackOnCourse(int frame, const CVector3& position, float max_distance,
                                    bool forward) const;

  // Of the current take, the unlabelled ones last.
  template <typename Function>
  void ForEachTrack(Function function) const {
    for (const auto& track : Current().tracks) function(*track);
    for (const auto& track : Current().unlabeled_tracks) function(*track);
  }
  bool CountsAsSelected(int index) const;
  bool FindSwapAt(int frame, SwapSearch mode, int& track_a, int& track_b) const;

  mutable LockItem lock_;
  std::vector<Take> takes_;
  int current_take_ = -1;
  std::vector<ModelBinding> model_map_;

  int frame_rate_ = C3DTakeContent::kDefaultFrameRate;
  bool recording_ = false;
  // Of the unlabelled markers in the last frame that was added, by trajectory.
  std::unordered_map<const C3DTrackStream*, int32_t> recorded_ids_;
  // Where tracked models have the markers that they miss in the frame at hand, by trajectory.
  std::unordered_map<const C3DTrackStream*, CVector3> missed_places_;
  std::atomic<bool> active_{false};
  int current_frame_ = 0;
  float current_time_ = 0;  // seconds
  bool timecode_tracking_ = false;
  Vistrel::sTimeCode timecode_;

  CEvent track_change_event_;
  FrameQueue<const int> sought_frames_{"Tracking"};
  std::atomic<bool> is_to_be_shown_anew_{false};
  CMapStatus readers_;
};
