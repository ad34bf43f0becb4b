/*
 * Keeps the scene's video cameras and video files in two lists of the current document, with at
 * most one selected in each. Adding only enters a source in its list. Selecting closes the former
 * one in the host, opens the new one and then works out where it was filmed from, while
 * files_are_source tells which of the two selections is the active source. Removing mends the
 * selected index and makes the host let go. Saving a take also moves the videos recorded with it
 * next to the take and adds them to the files.
 */
#include <algorithm>
#include <cctype>
#include <cmath>
#include <filesystem>
#include <numbers>
#include <utility>

#include "workstation/base/app_mode.h"
#include "workstation/base/archive.h"
#include "workstation/base/file_version.h"
#include "workstation/base/log.h"
#include "workstation/base/text.h"
#include "workstation/base/timeline_values.h"
#include "workstation/cameras/recording.h"
#include "workstation/data/scene/marker_set_3d.h"
#include "workstation/data/takes-2d/stream_manager_2d.h"
#include "workstation/data/takes/take_file_name.h"
#include "workstation/document/avi_source_id.h"
#include "workstation/document/recording_of_take.h"
#include "workstation/document/scene_video_of_take.h"
#include "workstation/doors/doc.h"
#include "workstation/doors/host.h"
#include "workstation/reference-video/scene_av_sources.h"
#include "workstation/reference-video/video_recording.h"

namespace {

// Null when the document has no such sources, so callers test it before they use a list.
SceneAVSources* SceneAV() { return CurrentDocument().GetSceneAVSources(); }

// An index out of range gives null, not an error. The -1 of "none selected" and of "not found" can
// therefore be passed on unchecked, and loops can count up until they meet null.
template <typename Source>
std::shared_ptr<Source> SceneSourceAt(const std::vector<std::shared_ptr<Source>>& sources, int i) {
  return i >= 0 && i < std::ssize(sources) ? sources[i] : nullptr;
}

template <typename Source>
int FindSceneSource(const std::vector<std::shared_ptr<Source>>& sources, const std::string& name) {
  const auto found = std::ranges::find(sources, name, [](const auto& s) { return s->GetName(); });
  return found != sources.end() ? static_cast<int>(found - sources.begin()) : -1;
}

// --- Selecting ---

void CloseInHost(const std::shared_ptr<CAVSource>& source) {
  if (source != nullptr) GetHost().CloseSceneVideo(*source);
}

// Leaves selected at -1 when the host can't show the source, and untouched when i names none. A
// source that is already shown isn't opened a second time.
template <typename Source>
bool OpenSelected(const std::vector<std::shared_ptr<Source>>& sources, int& selected, int i) {
  const std::shared_ptr<Source> source = SceneSourceAt(sources, i);
  Host& host = GetHost();
  if (source == nullptr) return false;
  selected = i;  // the windows show it as soon as it is open
  if (host.IsSceneVideoShown(source->GetName()) || host.ShowSceneVideo(*source)) return true;
  selected = -1;
  return false;
}

// When the new one can't be opened, the former one comes back.
template <typename Source>
bool ExchangeSelected(const std::vector<std::shared_ptr<Source>>& sources, int& selected, int i) {
  // The selection is -1 while the former source closes, so whoever asks meanwhile finds none
  // selected. If there was no former one, the attempt to bring it back finds no source and the
  // selection stays at -1.
  const int former = std::exchange(selected, -1);
  CloseInHost(SceneSourceAt(sources, former));
  const bool is_done = i == -1 || OpenSelected(sources, selected, i);
  if (!is_done) OpenSelected(sources, selected, former);
  NoteChange(Change::kVideos);  // the tree marks the selected ones
  return is_done;
}

// A video camera that was calibrated as one that tracks markers stands where that stands.
void TakeOverMarkerCamera(CAVSource& source) {
  constexpr double kLeast = 0.01, kUsual = 46;  // degrees
  CCameraBase& calibration = source.GetCalibrationCamera();
  const std::shared_ptr<CCameraBase> camera = DocFindCamera(source.GetID(), true);
  if (camera != nullptr) calibration.CopySettings(*camera);
  if (camera == nullptr && !calibration.calibrated) return;  // it was placed by hand
  source.position = calibration.position;
  // The calibration keeps its angle in radians: 0.8 becomes about 45.8 degrees. An angle of nearly
  // zero would leave nothing to see, so 46 degrees take its place.
  const double degrees = calibration.field_of_view * 180 / std::numbers::pi;
  source.field_of_view = degrees < kLeast ? kUsual : degrees;
}

// The mean distance along z between the camera and the markers that are there now.
void MeasureViewPlane(CAVSource& source) {
  const std::shared_ptr<C3DMarkerSet> markers = DocGet3DMarkerSet(-1);
  if (markers == nullptr || markers->GetCount() == 0) return;
  double sum = 0;
  for (int i = 0; i < markers->GetCount(); ++i) sum += markers->GetAt(i)->position.z;
  constexpr double kMillimetres = 1000;  // in a metre
  source.view_plane_distance =
      std::abs(source.position.z - sum / markers->GetCount()) * kMillimetres;
}

// A file that doesn't tell was filmed from where the camera with its id stands.
void TakeOverSceneCamera(CAVFile& file) {
  const std::shared_ptr<CAVCamera> camera = DocFindSceneAVCameraById(file.GetID());
  if (camera != nullptr && !file.TellsFilmedFrom()) file.SetFilmedFrom(camera->GetFilmedFrom());
}

// Turns the frame into seconds: frame 250 at 100 frames a second seeks to 2.5. A rate below 1
// counts as 1, so the division can't fail.
void ShowPresentFrame(CAVFile& file) {
  file.Seek(static_cast<float>(CurrentFrame) / static_cast<float>(std::max(+TimelineFrameRate, 1)));
}

// --- Removing ---

// Whoever shows the sources lets go of them before they end.
template <typename Source>
void RemoveSceneSources(std::vector<std::shared_ptr<Source>>& sources, int& selected, int first,
                        int count) {
  if (first < 0 || first + count > std::ssize(sources)) return;
  const auto begin = sources.begin() + first;
  // These copies keep the sources alive after the erase, so the host can still close them. By then
  // the list and the selected index are already right for whoever looks at them.
  const std::vector<std::shared_ptr<Source>> doomed(begin, begin + count);
  sources.erase(begin, begin + count);
  if (selected >= first) selected = selected < first + count ? -1 : selected - count;
  for (const auto& source : doomed) CloseInHost(source);
  NoteChange(Change::kVideos);
  GetHost().RefreshViews(CurrentAppMode);
}

// --- Finding a take's video ---

// "walk" is the beginning of "walk-3.avi" and of "walk(2).avi", but not of "walk2-3.avi".
bool NamesVideoOf(const std::string& take, std::string video) {
  // A take given without a folder is compared with the file name alone, else a folder that
  // contains its name would match too.
  if (take.find('/') == std::string::npos) video = std::filesystem::path(video).filename();
  const size_t begin = video.find(take);
  if (begin == std::string::npos) return false;
  // If the name ends right after the take, c_str() gives the closing zero here, which counts as a
  // match. The cast is needed because isalnum is undefined for negative characters. A slash is
  // refused, as "/takes/walk" would then only be the folder of "/takes/walk/a.avi".
  const auto next = static_cast<unsigned char>(video.c_str()[begin + take.size()]);
  return std::isalnum(next) == 0 && next != '/';
}

// Goes through the adopted recordings and takes those that belong to this take and whose file is
// found. A failed move is logged and the loop goes on, so one video can't hold up the others or
// undo the saving of the take.
void BringVideosTo(const std::string& take_path, const std::string& take_recording) {
  for (const auto& video : VideoRecording::AdoptAll()) {
    if (video->GetTakeRecording() != take_recording || video->Find().empty()) continue;
    try {
      std::string path = TakeVideoPath(take_path, video->GetSourceId());
      // MoveTo answers the path to go on with, and that one is added to the scene and noted, not
      // the one that was asked for.
      GetHost().WaitForDisk(
          "The take's video is being saved.", [&] { path = video->MoveTo(path); },
          [] { return 0.0; });
      DocAddSceneAVFile(path);
      CurrentDocument().NoteNewFile(path);
    } catch (const ArchiveError& error) {
      LogWarning("%s", error.what());  // the next start tries it again
    }
  }
}

}  // namespace

// The recording's path is read before save() runs, while the take still counts as unsaved, and the
// take's own path after it, so that the videos follow the name it was saved under. When save()
// fails, no video is touched.
bool SaveTakeWithItsVideos(int take, const std::function<bool()>& save) {
  const C2DStreamManager& takes = *CurrentDocument().Get2DTakes();
  const std::string recording = takes.HasUnsavedRecording(take) ? takes.GetRecordingPath(take) : "";
  if (!save()) return false;
  if (!recording.empty()) BringVideosTo(TakeFilePath(takes.GetTakeFilePath(take)), recording);
  return true;
}

// --- Asking ---

int DocGetSceneAVCameraCount() {
  return SceneAV() ? static_cast<int>(SceneAV()->cameras.size()) : 0;
}
int DocGetSceneAVFileCount() { return SceneAV() ? static_cast<int>(SceneAV()->files.size()) : 0; }

std::shared_ptr<CAVCamera> DocGetSceneAVCamera(int i) {
  return SceneAV() ? SceneSourceAt(SceneAV()->cameras, i) : nullptr;
}
std::shared_ptr<CAVFile> DocGetSceneAVFile(int i) {
  return SceneAV() ? SceneSourceAt(SceneAV()->files, i) : nullptr;
}

std::shared_ptr<CAVCamera> DocGetCurrentSceneAVCamera() {
  return SceneAV() ? DocGetSceneAVCamera(SceneAV()->selected_camera) : nullptr;
}
std::shared_ptr<CAVFile> DocGetCurrentSceneAVFile() {
  return SceneAV() ? DocGetSceneAVFile(SceneAV()->selected_file) : nullptr;
}
// When files are the source but none is selected, the answer is null. It doesn't fall back to the
// camera.
std::shared_ptr<CAVSource> DocGetActiveSceneAVSource() {
  if (SceneAV() && SceneAV()->files_are_source) return DocGetCurrentSceneAVFile();
  return DocGetCurrentSceneAVCamera();
}

bool DocHasSceneAVFiles() { return DocGetSceneAVFileCount() > 0; }

std::shared_ptr<CAVCamera> DocFindSceneAVCameraById(int32_t id) {
  for (int i = 0; const auto camera = DocGetSceneAVCamera(i); ++i) {
    if (camera->GetID() == id) return camera;
  }
  return nullptr;
}

std::shared_ptr<CAVCamera> DocFindSceneAVCameraByName(const std::string& name) {
  return SceneAV() ? DocGetSceneAVCamera(FindSceneSource(SceneAV()->cameras, name)) : nullptr;
}

// The names are tried in the order RecordingNamesOf gives them, each against all files. A match
// for an earlier name therefore wins over one for a later name, wherever the files are in the
// list.
std::shared_ptr<CAVFile> DocFindSceneAVFile(const std::string& path) {
  for (const std::string& name : RecordingNamesOf(path)) {
    for (int i = 0; const auto file = DocGetSceneAVFile(i); ++i) {
      if (NamesVideoOf(name, file->GetName())) return file;
    }
  }
  return nullptr;
}

// --- Adding ---

int DocAddSceneAVCamera(const std::string& name, int32_t id) {
  SceneAVSources* const sources = SceneAV();
  if (sources == nullptr) return -1;
  const int known = FindSceneSource(sources->cameras, name);
  if (known >= 0) return known;
  auto camera = std::make_shared<CAVCamera>();
  camera->SetName(name);
  camera->SetID(id);
  sources->cameras.push_back(std::move(camera));
  NoteChange(Change::kVideos);
  GetHost().RefreshViews(CurrentAppMode);
  return DocGetSceneAVCameraCount() - 1;
}

int DocAddSceneAVFile(const std::string& path) {
  SceneAVSources* const sources = SceneAV();
  if (sources == nullptr) return -1;
  // The normalized absolute path is the file's identity. In the folder /takes, "x/../walk.avi" and
  // "walk.avi" both become "/takes/walk.avi", so the file is entered once.
  const std::string name = std::filesystem::absolute(path).lexically_normal();
  const int known = FindSceneSource(sources->files, name);
  if (known >= 0) return known;
  auto file = std::make_shared<CAVFile>();
  file->SetName(name);
  NoteFileVersion(name);
  file->SetID(ParseAviSourceId(name));
  sources->files.push_back(std::move(file));
  NoteChange(Change::kVideos);
  return DocGetSceneAVFileCount() - 1;
}

// --- Selecting ---

bool DocSelectSceneAVCamera(int i) {
  SceneAVSources* const sources = SceneAV();
  if (sources == nullptr || !Recording::Get().IsKept()) return false;
  const std::shared_ptr<CAVCamera> camera = DocGetSceneAVCamera(i);
  const bool is_selected = i == sources->selected_camera && !sources->files_are_source;
  if (i != -1 && (camera == nullptr || is_selected)) return false;
  if (i != sources->selected_camera &&
      !ExchangeSelected(sources->cameras, sources->selected_camera, i)) {
    return false;
  }
  if (camera == nullptr) return true;
  TakeOverMarkerCamera(*camera);
  MeasureViewPlane(*camera);
  sources->files_are_source = false;
  return true;
}

// Works like the selection of a camera, with -1 for none. If the file can't be opened, the former
// one is back by the time the views refresh, and files_are_source hasn't changed.
bool DocSelectSceneAVFile(int i) {
  SceneAVSources* const sources = SceneAV();
  if (sources == nullptr || !Recording::Get().IsKept()) return false;
  const std::shared_ptr<CAVFile> file = DocGetSceneAVFile(i);
  const bool is_selected = i == sources->selected_file && sources->files_are_source;
  if (i != -1 && (file == nullptr || is_selected)) return false;
  if (i != sources->selected_file) {
    const bool is_open = ExchangeSelected(sources->files, sources->selected_file, i);
    // Without windows nothing is opened, and then nothing is wrong.
    if (!is_open && !CAVFile::IsPlayable(file->GetName())) {
      GetHost().ShowMessage("The video " + file->GetName() + " can't be played.");
    }
    GetHost().RefreshViews(CurrentAppMode);
    RefreshTimelineOfImages();
    if (!is_open) return false;
  }
  if (file == nullptr) return true;
  TakeOverSceneCamera(*file);
  ShowPresentFrame(*file);
  sources->files_are_source = true;
  return true;
}

// Compares addresses, so a copy of a listed file selects nothing.
void DocSelectSceneAVFileObject(const CAVFile& file) {
  for (int i = 0; const auto known = DocGetSceneAVFile(i); ++i) {
    if (known.get() == &file) DocSelectSceneAVFile(i);
  }
}

// If the played take has no video, a selected video that belongs to some other take is deselected.
// One that belongs to no take was chosen for itself and stays.
void SelectSceneVideoOfCurrentTake() {
  if (const std::shared_ptr<CAVFile> video = DocFindSceneAVFile(GetFileOfPlayedTake())) {
    DocSelectSceneAVFileObject(*video);
    return;
  }
  const std::shared_ptr<CAVFile> selected = DocGetCurrentSceneAVFile();
  // The pointer taken before the loops still names the former file after it is deselected. A
  // second take that matches it only asks for -1 again, which changes nothing.
  const auto leave_that_of = [&](const std::string& take) {
    if (selected != nullptr && DocFindSceneAVFile(take) == selected) DocSelectSceneAVFile(-1);
  };
  for (int i = 0; i < DocGet2DTakeCount(); ++i) leave_that_of(DocGet2DTakeFilePath(i));
  for (int i = 0; i < DocGet3DTakeCount(true); ++i) leave_that_of(DocGet3DTakeFilePath(i));
}

// Only when there are no takes does the timeline depend on the videos.
void RefreshTimelineOfImages() {
  if (DocGet2DTakeCount() + DocGet3DTakeCount(false) == 0) GetHost().RefreshTimeline();
}

// --- Removing ---

void DocRemoveSceneAVCamera(int i) {
  SceneAVSources* const sources = SceneAV();
  if (sources == nullptr || !Recording::Get().IsKept()) return;
  RemoveSceneSources(sources->cameras, sources->selected_camera, i, 1);
}

// A negative index removes all files in one go, from 0 with the full count. The first test also
// makes sure that SceneAV() isn't null, as the count is 0 without it.
void DocRemoveSceneAVFile(int i) {
  if (!DocHasSceneAVFiles() || !Recording::Get().IsKept()) return;
  SceneAVSources& sources = *SceneAV();
  const int count = i < 0 ? DocGetSceneAVFileCount() : 1;
  RemoveSceneSources(sources.files, sources.selected_file, std::max(i, 0), count);
  RefreshTimelineOfImages();
}

void DocRemoveAllSceneAVCameras() {
  // Runs from the last to the first, so a removal doesn't shift those still to come. The count is
  // read once, so the loop ends even when the removals are refused.
  for (int i = DocGetSceneAVCameraCount(); i > 0; --i) DocRemoveSceneAVCamera(i - 1);
}

void DocRemoveAllSceneAVFiles() { DocRemoveSceneAVFile(-1); }
