/*
 * Turns the marker positions that a derived fixture gives for each frame into what calibrated
 * cameras would see. Tests call PlaceCameras first, then either write a take file with WriteTake
 * or attach simulated devices with ConnectCameras and feed them through Film and Record. Both ways
 * project MarkersAt through the same views_, so Select and KeepsLabels can compare what the
 * program reconstructs with the known positions.
 */
#pragma once

#include "workstation/base/mocap_archive.h"
#include "workstation/data/scene/marker_set_3d.h"
#include "workstation/data/testing/cameras_for_tests.h"
#include "workstation/tracking/model/skeleton.h"
#include "workstation/view3d/selection/select_list.h"
#include "workstation/wizards/shared/current_markers.h"
#include "workstation/wizards/testing/wizard_fixture.h"

// Markers before calibrated cameras, as a take's file or from devices.
class ModelWizardTest : public WizardTest {
 protected:
  static constexpr int kFrames = 60;
  static constexpr int kRate = 100;

  // The order must be the same for every frame, since tests name a marker by its index here. Calls
  // come repeatedly and in no fixed order of frames, so the result must depend on the frame alone.
  virtual std::vector<CVector3> MarkersAt(int frame) = 0;

  void PlaceCameras(const std::vector<CVector3>& places, const CVector3& target) {
    for (const CVector3& place : places) {
      views_.emplace_back(place, target, SyntheticCamera::Optics());
    }
  }

  std::string WriteTake() {
    C2DTakeBody take;
    take.frame_rate = kRate;
    std::vector<std::shared_ptr<CCameraBase>> cameras;
    for (const SyntheticCamera& view : views_) {
      cameras.push_back(view.MakeCamera(static_cast<int>(cameras.size()) + 1));
      // The camera has just been added, so the size equals the number it was made with: 1 for the
      // first.
      take.cameras.push_back({static_cast<uint32_t>(cameras.size()), 0, 832, 832});
    }
    for (int frame = 0; frame < kFrames; ++frame) {
      // This copy of the pointer shares its object with the take, so what is filled in below ends
      // up in the take's frame.
      const auto points = take.frames.emplace_back(std::make_shared<C2DPointSetArray>());
      points->SetTimeStamp(static_cast<float>(frame) / kRate);
      for (int slot = 0; slot < std::ssize(views_); ++slot) {
        auto set = std::make_unique<CS2DPointSet>(frame, points->GetTimeStamp());
        // Points are numbered from 1 within each camera's set, in the order of MarkersAt.
        for (const auto [x, y] : Seen(slot, frame))
          set->points.push_back({set->GetCount() + 1, x, y, 20});
        points->SetAt(slot, std::move(set));
      }
    }
    // The duration is the time of the last frame: 0.59 s for 60 frames at 100 per second.
    take.duration = take.frames.back()->GetTimeStamp();
    // The counter gives each take of a test its own file, so a later one doesn't overwrite an
    // earlier one.
    const std::string path = folder_ / ("take-" + std::to_string(++takes_) + ".pt2");
    CMoCapArchive archive(path, CArchive::store);
    Write2DTakeHeader(archive, {.title = "Markers", .notes = ""});
    take.Store(archive);
    StoreTakeCameras(archive, cameras, StoreReconstructionSettings());
    return path;
  }

  void ConnectCameras() {
    for (const SyntheticCamera& view : views_) {
      // Film pairs devices_ with views_ by index, so this should run once, after PlaceCameras and
      // with no devices there yet.
      const int serial = static_cast<int>(devices_.size()) + 1;
      devices_.push_back(std::make_unique<MarkerDevice>(serial));
      DocActivateCamera(serial);
      DocFindCamera(serial, true)->ApplyCalibResult(view.Result());
    }
    // The active cameras are rebuilt once, after all of them have their calibration.
    DocRebuildActiveCameras();
  }

  // The cameras run and see the markers once.
  void Film() {
    // All cameras deliver under the same new id, which marks their pictures as one moment. The
    // markers are those of frame 0 each time.
    ++frame_id_;
    for (int slot = 0; slot < std::ssize(views_); ++slot) {
      devices_[slot]->Deliver(frame_id_, Seen(slot, 0));
    }
  }

  // On the capture page; the take goes on.
  void Record() {
    Press(CaptureBar::kStartButton);
    Press(CaptureBar::kRecordButton);
    // Frames arrive only while Film is called, so the condition itself films until the take has
    // 20.
    ASSERT_TRUE(WorkUntil([this] {
      Film();
      return DocGet2DTakeFrameCount(-1) >= 20;
    }));
  }

  // Goes there and waits until the view has its markers, and not those of a frame just like it:
  // what is selected of these would be gone with them.
  void ShowFrame(int frame) {
    const std::vector<CVector3> markers = MarkersAt(frame);
    ASSERT_TRUE(WorkUntil([&] {
      Wizard().GoToFrame(frame);
      QThread::msleep(5);
      const auto shown = GetCurrentMarkers();
      // Half a frame is 0.005 s, while neighbouring frames are 0.01 s apart, so a neighbour with
      // identical markers doesn't pass.
      return std::abs(shown->GetTimeStamp() - DocGet2DFrameTime(frame)) < 0.5 / kRate &&
             std::ranges::all_of(markers, [&](const CVector3& place) {
               return shown->DistanceToNearest(place) < 2e-4F;
             });
    }));
  }
  // Only the markers at these places in MarkersAt, of the frame that is shown.
  void Select(const std::vector<int>& places, int frame = 0) {
    // The selection is replaced and keeps the order of the places. The frame must be the one on
    // view, as given to ShowFrame, or the nearest marker may be another one.
    GetSelectList().RemoveAll();
    for (const int place : places) {
      GetSelectList().AddNew(*GetCurrentMarkers()->FindNearestAny(MarkersAt(frame)[place]));
    }
  }
  // Whether the tracker gets each marker of the model onto the one at that place in MarkersAt.
  bool KeepsLabels(CSkeleton2& model, const std::vector<int>& places, int frame) {
    const std::vector<CVector3> truth = MarkersAt(frame);
    return WorkUntil([&] {
      Wizard().GoToFrame(frame);
      // The lock is taken anew for each try and released between tries, so the tracker can update
      // the model meanwhile.
      const std::lock_guard guard(model.GetLock());
      // The comparison also fails if the model has more or fewer markers than there are places.
      return std::ranges::equal(model.GetMarkers(), places, [&](const auto& marker, int place) {
        const C3DMarker* const seen = marker->GetAssignedMarker();
        return seen != nullptr && Distance(seen->position, truth[place]) < 0.001F;
      });
    });
  }
  std::vector<std::string> TakeMessages() { return std::exchange(prompt_.told, {}); }

 private:
  // Each camera sees every marker: nothing is hidden or left out, and the points keep the order of
  // MarkersAt.
  std::vector<MarkerDevice::Point> Seen(int camera, int frame) {
    std::vector<MarkerDevice::Point> points;
    for (const CVector3& marker : MarkersAt(frame)) {
      const auto [x, y] = views_[camera].Project(marker);
      points.push_back({static_cast<float>(x), static_cast<float>(y)});
    }
    return points;
  }

  std::vector<SyntheticCamera> views_;
  int takes_ = 0;
  int32_t frame_id_ = 0;
};
