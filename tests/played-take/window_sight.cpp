/*
 * Compares what the main window displays with the take that is played, by turning each place into
 * a name or a frame number. FindWhatDoesNotBelongTogether makes a fresh WindowSight, picks its
 * looks by mode and fetches the faults at the end. LookAtTake first settles the name, the
 * performance and the start of the take, on which the looks after it build. Names come from the
 * beginnings of titles and file names, or from FindPerformance for markers and cameras.
 * FindOldTexts goes another way: it reads the controls, refreshes them and reads them again.
 */
#include "tests/played-take/window_sight.h"

#include <QPointer>
#include <QTreeWidgetItem>
#include <algorithm>
#include <cmath>
#include <filesystem>
#include <optional>
#include <set>

#include "tests/played-take/material.h"
#include "tools/simulated-video/testing/simulated_video.h"
#include "workstation/base/app_mode.h"
#include "workstation/base/text.h"
#include "workstation/base/timeline_values.h"
#include "workstation/cameras/capture_state.h"
#include "workstation/cameras/windows/camera_window.h"
#include "workstation/cameras/windows/video_pane.h"
#include "workstation/data/greyscale/stream_manager_grayscale.h"
#include "workstation/data/scene/marker_set_3d.h"
#include "workstation/data/takes-2d/stream_manager_2d.h"
#include "workstation/data/takes/take_file_name.h"
#include "workstation/data/trajectories/track_stream_array.h"
#include "workstation/document/edited_takes.h"
#include "workstation/document/items/data_item.h"
#include "workstation/document/mocap_doc.h"
#include "workstation/document/take_export.h"
#include "workstation/document/tracks/track_lists.h"
#include "workstation/editing/assets/asset_tree.h"
#include "workstation/editing/tracks/track_list.h"
#include "workstation/reconstruction/reconstruction_settings.h"
#include "workstation/reference-video/av_file.h"
#include "workstation/shell/bars/settings_tabs.h"
#include "workstation/shell/bars/status_bar.h"
#include "workstation/shell/frame/main_frame.h"
#include "workstation/shell/timeline/timeline.h"
#include "workstation/wizards/shared/current_markers.h"

namespace {

// What NameIn gives when no performance fits. ShownInScene and ShownByCameras don't put it in
// themselves; there it can only come from a performance that FindPerformance returns.
constexpr char kLive[] = "live";
constexpr char kNothing[] = "nothing";

// Whose name the text begins with. What is recorded here has titles of its own.
std::string NameIn(const std::string& text) {
  // The first name that fits wins, so a name that begins with another one would have to come
  // before it in the list.
  for (const Performance& performance : Performances()) {
    if (text.starts_with(performance.name)) return performance.name;
  }
  return kLive;
}
std::string NameOfTake(DataKind kind, int take) { return NameIn(GetItemTexts({kind, take}).title); }
bool HasTake(DataKind kind, const std::string& name) {
  return std::ranges::any_of(ListDataItems(kind),
                             [&](int take) { return NameOfTake(kind, take) == name; });
}

// Null for kLive and whatever else isn't in the list. The pointer goes into Performances() itself.
const Performance* FindByName(const std::string& name) {
  const auto found = std::ranges::find(Performances(), name, &Performance::name);
  return found != Performances().end() ? &*found : nullptr;
}

// --- What the window shows ---

std::vector<CVector3> MarkersInScene() {
  std::vector<CVector3> markers;
  for (const auto& marker : GetCurrentMarkers()->GetAll()) markers.push_back(marker->position);
  return markers;
}
std::string ShownInScene() {
  const std::vector<CVector3> markers = MarkersInScene();
  const Performance* const performance = FindPerformance(markers);
  // Markers that nobody knows must not pass for an empty scene, so they get a text that no look
  // expects.
  return performance != nullptr ? performance->name : markers.empty() ? kNothing : "something else";
}

// Qt itself doesn't tell apart what it has no macro in.
template <typename Widget>
std::vector<Widget*> FindWidgets() {
  std::vector<Widget*> found;
  for (QWidget* const each : GetMainFrame()->findChildren<QWidget*>()) {
    if (auto* const widget = dynamic_cast<Widget*>(each)) found.push_back(widget);
  }
  return found;
}

std::string ShownByCameras() {
  // The set names a performance once, however many cameras it has. Windows of two performances
  // make "a and b", which equals neither name and so is reported.
  std::set<std::string> names;
  for (const CCameraWnd* const window : FindWidgets<CCameraWnd>()) {
    const Performance* const performance = FindPerformance(window->GetCamera().GetId());
    names.insert(performance != nullptr ? performance->name : "something else");
  }
  std::string all;
  for (const std::string& name : names) all += (all.empty() ? "" : " and ") + name;
  return all.empty() ? kNothing : all;
}

// The frame number is read out of the picture itself, from bars in the last but one row of the
// buffer, at three bytes a pixel and without padding between rows. For 640 x 480 that row begins
// at 478 * 640 * 3 = 917760. An empty buffer has no such row and gives -1.
int ShownFrameOf(const CAVSource& film) {
  const std::lock_guard guard(film.GetLock());
  const auto [width, height] = film.GetFrameSize();
  if (film.GetFrameBuffer().empty()) return -1;
  return ReadBars(film.GetFrameBuffer().data() + (height - 2) * width * 3, width, 3);
}

std::string NameOfImages(int images) {
  return NameIn(std::filesystem::path(TakeFilePath(DocGetGrayscaleTakeFilePath(images))).stem());
}

// What a control shows, be it a label, a button, a field or a slider.
QString Read(const QWidget& control) {
  QString text;
  // A property that a control lacks gives an invalid QVariant and thus an empty text, so one list
  // serves all kinds of controls.
  for (const char* const property : {"text", "checked", "currentText", "value", "maximum"}) {
    text += control.property(property).toString() + " ";
  }
  return text + (control.isEnabled() ? "" : "(disabled)");
}

void RefreshControls() {
  GetMainFrame()->OnChange(Change::kProject);
  GetMainFrame()->ShowChanges();
  for (CToolTabDlg* const pages : FindWidgets<CToolTabDlg>()) {
    pages->NotifyPages(SettingsPage::kAll, false);
  }
}

// --- What belongs together ---

class WindowSight {
 public:
  // Moves the list out, so call it once, after all looks.
  std::vector<std::string> TakeFaults() { return std::move(faults_); }

  void LookWhileCapturing() {
    Expect("the camera windows show", ShownByCameras(), {kLive, kNothing});
    // With the cameras running, an empty scene is a fault. With them stopped it may be empty, and
    // while 3D data is active it isn't judged at all.
    if (CamerasRunning) return Expect("the scene shows", ShownInScene(), {kLive});
    if (!DocIs3DDataActive()) Expect("the scene shows", ShownInScene(), {kLive, kNothing});
  }

  // What the live cameras have seen last may stay.
  void LookWithoutTakes() { Expect("the scene shows", ShownInScene(), {kLive, kNothing}); }

  // Sets what the looks below share. LookAtTimeline must stay the first of them, because it sets
  // length_, which HasMarkersNow and LookAtScene read.
  void LookAtTake(const std::optional<std::string>& chosen_film) {
    is_3d_ = DocIs3DDataActive();
    kind_ = is_3d_ ? DataKind::k3DTake : DataKind::k2DTake;
    take_ = CurrentDataItem(kind_);
    if (take_ < 0) return Note("There are takes, but none is played.");
    name_ = NameOfTake(kind_, take_);
    performance_ = FindByName(name_);
    // CurrentTime counts from the beginning of the trajectories, which may lie later than that of
    // their recording; Time() adds the two. A 2D take needs no shift.
    start_ = is_3d_ ? GetDocument()->Get3DTakes()->GetTakeStartTime() : 0;
    has_recording_ = HasTake(DataKind::k2DTake, name_);

    LookAtTimeline();
    LookAtScene();
    if (has_recording_) LookAtCameras();
    // The user's choice goes before the take's own film. It may be "nothing" too, as GetShownFilm
    // uses the same word.
    chosen_film ? Expect("the film is", GetShownFilm(), {*chosen_film}) : LookForOwnFilm();
    LookAtFilmsFrame();
    LookAtImages();
    LookAtEditor();
  }

  void LookAtTree() {
    for (const AssetKind group : {AssetKind::k2DTakes, AssetKind::k3DTakes}) {
      const DataKind kind = group == AssetKind::k2DTakes ? DataKind::k2DTake : DataKind::k3DTake;
      const bool is_played = DocIs3DDataActive() == (kind == DataKind::k3DTake);
      // at(0) throws if the window has no AssetTree. A missing group leaves the shown list empty,
      // which is right just as long as there are no takes of that kind.
      const QTreeWidgetItem* const node = FindWidgets<AssetTree>().at(0)->Find({group});
      std::vector<std::string> shown, there;
      for (int i = 0; node != nullptr && i < node->childCount(); ++i) {
        const bool is_marked = node->child(i)->font(0).weight() > QFont::Normal;
        shown.push_back(node->child(i)->text(0).toStdString() + (is_marked ? " (current)" : ""));
      }
      for (const int take : ListDataItems(kind)) {
        // Both kinds can have a current take, but the mark belongs to the kind that is played.
        const bool is_current = is_played && take == CurrentDataItem(kind);
        there.push_back(GetItemTexts({kind, take}).title + (is_current ? " (current)" : ""));
      }
      if (shown != there) {
        Note("The tree shows " + Joined(shown) + ", but there are " + Joined(there) + ".");
      }
    }
  }

 private:
  static std::string Joined(const std::vector<std::string>& texts) {
    std::string all;
    for (const std::string& text : texts) all += (all.empty() ? "" : ", ") + text;
    return all.empty() ? kNothing : all;
  }
  void Note(const std::string& fault) { faults_.push_back(fault); }
  void Expect(const std::string& place_shows, const std::string& shown,
              const std::vector<std::string>& expected) {
    if (std::ranges::count(expected, shown) > 0) return;
    const std::string what = name_.empty() ? "no take is played" : name_ + " is played";
    Note("While " + what + ", " + place_shows + " " + shown + " in place of " + Joined(expected) +
         ".");
  }
  // One frame off is let through: where 40 is expected, 39 and 41 pass, and 42 is noted.
  void ExpectFrame(const std::string& place_is_at, int shown, int expected) {
    if (std::abs(shown - expected) <= 1) return;  // the same instant at another rate
    Note(Format("While %s is at %.3f s, %s frame %d in place of %d.", name_.c_str(), Time(),
                place_is_at.c_str(), shown, expected));
  }
  // Of the recording.
  double Time() const { return CurrentTime + start_; }
  // The cast cuts off, so 0.01 lifts products that fall just short of a whole number: 0.29 s at
  // 100 frames a second gives 28.999..., which would be frame 28 but becomes 29.
  int FrameAt(double rate) const { return static_cast<int>(Time() * rate + 0.01); }

  void LookAtTimeline() {
    constexpr int kLeastTotal = 100;
    const int total = Timeline::Get().GetTotal();
    length_ = is_3d_ ? DocGet3DFrameCount(-1) : DocGet2DTakeLength(-1);
    // A short take may leave room behind its end. With 40 frames a total from 40 to 100 is
    // accepted, with 250 frames it must be exactly 250.
    if (total < length_ || total > std::max(length_, kLeastTotal)) {
      Note(Format("The timeline has %d frames, but %s has %d.", total, name_.c_str(), length_));
    }
    const int rate = is_3d_ ? DocGet3DFrameRate() : DocGet2DFrameRate();
    if (TimelineFrameRate != rate) {
      Note(Format("The timeline counts %d frames a second, but %s has %d.",
                  TimelineFrameRate.load(), name_.c_str(), rate));
    }
    if (CurrentFrame < RangeStart || CurrentFrame > RangeEnd || RangeEnd > total) {
      Note("The timeline stands outside of its range.");
    }
  }

  // Where trajectories have no samples, no markers are to be seen. Behind its end a take stands
  // still.
  bool HasMarkersNow() const {
    if (!is_3d_) return true;
    // Behind the end the last frame counts: at frame 130 of a take with 100 frames, the samples of
    // frame 99 decide.
    const int frame = std::min<int>(CurrentFrame, length_ - 1);
    bool has_any = false;
    for (int track = 0; track < std::ssize(ListTracks()); ++track) {
      LookAtTrack(track, [&](const C3DTrackStream& t) { has_any |= t.HasTrack(frame); });
    }
    return has_any;
  }
  void LookAtScene() {
    Expect("the scene shows", ShownInScene(), {HasMarkersNow() ? name_ : kNothing});
    const std::optional<int> frame = FindFrame(MarkersInScene());
    // Behind the end the scene stands still while the time runs on, so the two can't be compared
    // there. Nor can they for a take recorded here, or for markers in which no frame is
    // recognised.
    if (performance_ == nullptr || !frame || CurrentFrame >= length_) return;
    ExpectFrame("the scene shows", *frame, FrameAt(performance_->rate));
  }

  void LookAtCameras() {
    Expect("the camera windows show", ShownByCameras(), {name_});
    // Without a performance nothing tells how the cameras were synchronised. With one, keeps_step
    // decides both the setting and the text in the status bar, so these two can't contradict each
    // other unnoticed.
    if (performance_ == nullptr) return;
    const bool by_id = GetReconstructionSettings().synchronisation == Synchronisation::kFrameId;
    Expect("frames are put together", by_id ? "by their IDs" : "by their times",
           {performance_->keeps_step ? "by their IDs" : "by their times"});
    const QString status = GetMainFrame()->GetStatusPanes().GetText(StatusPane::kSynchronisation);
    Expect("the status bar says", status.toStdString(),
           {performance_->keeps_step ? "Synch Status: Synchronized"
                                     : "Synch Status: Not Synchronized"});
  }

  // A film named after the take, such as "walk-1" for "walk", must be shown if it is loaded.
  // Otherwise a film is a fault just when its name belongs to another take that is open; a foreign
  // film or none at all is accepted.
  void LookForOwnFilm() {
    const std::string own = name_ + "-1";
    bool has_own = false;
    for (int i = 0; const auto film = DocGetSceneAVFile(i); ++i) {
      has_own |= std::filesystem::path(film->GetName()).stem() == own;
    }
    const std::string shown = GetShownFilm();
    if (has_own) return Expect("the film is", shown, {own});
    const std::string whose = NameIn(shown);
    const bool is_others = whose != kLive && whose != name_ &&
                           (HasTake(DataKind::k2DTake, whose) || HasTake(DataKind::k3DTake, whose));
    if (is_others) Expect("the film is", shown, {kNothing});
  }
  void LookAtFilmsFrame() {
    const auto film = DocGetCurrentSceneAVFile();
    if (film == nullptr) return;
    if (DocGetActiveSceneAVSource() != film) Note("The film isn't what the 3D windows show.");
    // The offset counts in frames of the film, and behind its end the last frame stays. At 25
    // frames a second, 2 s and an offset of 3 make frame 53; at 4 s it would be 103, which a film
    // of 60 frames cuts to 59.
    ExpectFrame(
        "the film shows", ShownFrameOf(*film),
        std::min(FrameAt(film->GetFrameRate()) + film->frame_offset, film->GetFrameCount() - 1));
  }

  void LookAtImages() {
    bool has_own = false;
    for (int i = 0; i < DocGetGrayscaleTakeCount(); ++i) has_own |= NameOfImages(i) == name_;
    const int current = DocGetGrayscaleCurrentTakeIndex();
    const std::string shown = current < 0 ? kNothing : NameOfImages(current);
    if (has_own) Expect("the images are those of", shown, {name_});
    const bool is_others = HasTake(DataKind::k2DTake, shown) || HasTake(DataKind::k3DTake, shown);
    if (!has_own && is_others) Expect("the images are those of", shown, {kNothing});
    if (!has_own || shown != name_ || performance_ == nullptr) return;
    const GrayscalePicture picture = GetDocument()->GetGrayscaleTakes()->GetPicture(0);
    const int last = (performance_->frames - 1) / kImageInterval;
    // The first pixel holds the performance's grey plus the number of the image, so the difference
    // is that number. Without pixels it is -1.
    const int number = picture.pixels ? picture.pixels->front() - performance_->grey : -1;
    // There is one image for kImageInterval frames. If that were 10, frame 57 would want image 5,
    // and a performance of 100 frames would end with image 9.
    ExpectFrame("the camera windows have image", number,
                std::min(FrameAt(performance_->rate) / kImageInterval, last));
  }

  void LookAtEditor() {
    const int trajectories = DocGet3DCurrentTakeIndex();
    // This holds while a 2D take is played as well: the trajectories being edited must bear its
    // name.
    if (trajectories >= 0 && GetEditedTakes() != nullptr) {
      Expect("the editor edits", NameOfTake(DataKind::k3DTake, trajectories), {name_});
    }
    std::vector<std::string> there, shown;
    for (const ListedTrack& track : ListTracks()) there.push_back(track.name);
    for (const QString& name : FindWidgets<TrackList>().at(0)->GetNames()) {
      shown.push_back(name.toStdString());
    }
    if (shown != there) {
      Note("The editor lists " + Joined(shown) + ", but there are " + Joined(there) + ".");
    }
    const int exported = FindPlayedTrajectories();
    // Without trajectories of this name there is nothing right to propose, so the proposal isn't
    // judged.
    if (HasTake(DataKind::k3DTake, name_)) {
      Expect("Export proposes", NameOfTake(DataKind::k3DTake, exported), {name_});
    }
  }

  std::vector<std::string> faults_;
  bool is_3d_ = false;
  DataKind kind_ = DataKind::k2DTake;
  int take_ = -1;
  std::string name_;
  const Performance* performance_ = nullptr;  // null for a take that was recorded here
  float start_ = 0;                           // of trajectories within their recording, seconds
  int length_ = 0;                            // frames
  bool has_recording_ = false;
};

bool HasTakes() { return DocGet2DTakeCount() + DocGet3DTakeCount(true) > 0; }

}  // namespace

std::string GetShownFilm() {
  const auto film = DocGetCurrentSceneAVFile();
  return film != nullptr ? std::filesystem::path(film->GetName()).stem().string() : kNothing;
}

std::vector<std::string> FindWhatDoesNotBelongTogether(
    const std::optional<std::string>& chosen_film) {
  WindowSight sight;
  // Capture is asked for first, since takes may be loaded in that mode too.
  if (CurrentAppMode == AppMode::kCapture) {
    sight.LookWhileCapturing();
  } else if (HasTakes()) {
    sight.LookAtTake(chosen_film);
  } else {
    sight.LookWithoutTakes();
  }
  sight.LookAtTree();
  return sight.TakeFaults();
}

std::vector<std::string> FindOldTexts() {
  // A QPointer turns null when its control is deleted, which the refresh may do; such controls are
  // skipped. Controls that the refresh creates aren't compared, having no earlier text.
  std::vector<std::pair<QPointer<QWidget>, QString>> shown;
  for (QWidget* const control : GetMainFrame()->findChildren<QWidget*>()) {
    shown.emplace_back(control, Read(*control));
  }
  // All texts have to be read before this, as the refresh overwrites those that are out of date.
  RefreshControls();
  std::vector<std::string> faults;
  for (const auto& [control, text] : shown) {
    if (control == nullptr || Read(*control) == text) continue;
    const QString fault =
        QString("A %1 (%2) still shows \"%3\" in place of \"%4\".")
            .arg(control->metaObject()->className(), control->objectName(), text, Read(*control));
    faults.push_back(fault.toStdString());
  }
  return faults;
}

int GetPlayedTakeId() {
  if (CurrentAppMode == AppMode::kCapture) return 0;
  CMoCapDoc& document = *GetDocument();
  return DocIs3DDataActive() ? document.Get3DTakes()->GetCurrentTakeId()
                             : document.Get2DTakes()->GetCurrentTakeId();
}
