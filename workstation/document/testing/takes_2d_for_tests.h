/*
 * Computes what four synthetic cameras would see of a moving prop, writes that as a 2D take file
 * and loads it into the document. A TakePlan bends the ideal recording: AddTake applies its
 * missing and late frames and its calibration, and MakeFrame decides which markers are seen.
 */
#pragma once

#include "workstation/base/mocap_archive.h"
#include "workstation/document/testing/document_for_tests.h"
#include "workstation/reconstruction/testing/settings_for_tests.h"
#include "workstation/tracking/solvers/testing/stage_for_tests.h"

// 2D takes of a prop that glides and turns beside a stray marker.
class PropTakesTest : public DocumentTest {
 protected:
  static constexpr int kRate = 120;
  static constexpr int kFrames = 60;

  // The defaults give a complete, punctual and calibrated take, so a test sets only what it wants
  // to disturb.
  struct TakePlan {
    std::function<bool(int frame)> has_frame = [](int) { return true; };
    std::function<double(int frame)> lateness = [](int) { return 0.0; };  // in frames
    std::function<bool(int frame)> has_newcomer = [](int) { return false; };
    std::function<int(int frame)> seen_markers = [](int) { return 4; };  // of the prop
    bool is_calibrated = true;
    // The four cameras get this serial and the next three; another start gives a take with other
    // cameras.
    int32_t first_serial = 1;
  };

  PropTakesTest() { DocAddSkeleton(prop_); }

  CVector3 MarkerAt(int marker, double frame) const {
    // A frame may be fractional. At frame 30 the time is 0.25 s, and the prop has glided 7.5 cm.
    const auto time = static_cast<float>(frame / kRate);
    const CVector3 turned = TransformPoint(markers_[marker], CMatrix4::RotationY(time));
    return turned + CVector3{0.3F * time, 1, 0};
  }

  void AddTake(const std::string& title, const TakePlan& plan) {
    std::vector<SyntheticCamera> views;
    std::vector<std::shared_ptr<CCameraBase>> cameras;
    C2DTakeBody take;
    take.frame_rate = kRate;
    for (const CVector3& place : {CVector3{4, 2, 0}, {0, 2.5F, 4}, {-4, 3, 1}, {1, 2, -4}}) {
      const int32_t serial = plan.first_serial + static_cast<int32_t>(views.size());
      views.emplace_back(place, CVector3{0, 1, 0}, SyntheticCamera::Optics());
      cameras.push_back(views.back().MakeCamera(serial));
      take.cameras.push_back({static_cast<uint32_t>(serial), 0, 832, 832});
    }
    for (int frame = 0; frame < kFrames; ++frame) {
      // A missing frame leaves no empty entry. At least one frame has to remain, because the
      // duration is read from the last.
      if (!plan.has_frame(frame)) continue;
      take.frames.push_back(MakeFrame(views, frame, plan));
      // Replaces only the time of the whole frame; the point sets inside keep the punctual one. A
      // lateness of 0.5 adds 1/240 s.
      take.frames.back()->SetTimeStamp((frame + plan.lateness(frame)) / kRate);
    }
    take.duration = take.frames.back()->GetTimeStamp();
    const std::string path = folder_ / (title + ".pt2");
    {
      // The block closes the archive before the document loads the file.
      CMoCapArchive archive(path, CArchive::store);
      Write2DTakeHeader(archive, {.title = title, .notes = ""});
      take.Store(archive);
      if (plan.is_calibrated) StoreTakeCameras(archive, cameras, StoreReconstructionSettings());
    }
    // The count as index puts the take behind those already there.
    document_->LoadFile(path, DocGet2DTakeCount());
  }

  std::shared_ptr<C2DPointSetArray> MakeFrame(const std::vector<SyntheticCamera>& views, int frame,
                                              const TakePlan& plan) const {
    // The stray marker comes first, so it is point 1 in every camera.
    std::vector<CVector3> shown = {{-0.8F, 0.4F, 0.5F}};
    // Another one is seen for ten frames, and later glints for three.
    if (frame < 10 || (frame >= 30 && frame < 33)) shown.push_back({0.5F, 1.7F, -0.6F});
    if (plan.has_newcomer(frame)) shown.emplace_back(-0.6F, 1.5F, 0.7F);
    // The plan may ask for 4 at most, the number of markers in markers_.
    for (int marker = 0; marker < plan.seen_markers(frame); ++marker) {
      shown.push_back(MarkerAt(marker, frame));
    }
    auto points = std::make_shared<C2DPointSetArray>();
    points->SetTimeStamp(static_cast<float>(frame) / kRate);
    // The timecode carries the frame number, so it jumps where a frame was left out and ignores
    // lateness.
    points->SetTimecode({.timeCodeWord = static_cast<uint32_t>(frame), .valid = true});
    for (int slot = 0; slot < std::ssize(views); ++slot) {
      auto set = std::make_unique<CS2DPointSet>(frame, points->GetTimeStamp());
      for (const CVector3& marker : shown) {
        const auto [x, y] = views[slot].Project(marker);
        // Points are numbered from 1 in the order of the list, so within a frame a number means
        // the same marker in all cameras.
        set->points.push_back(
            {set->GetCount() + 1, static_cast<float>(x), static_cast<float>(y), 20});
      }
      points->SetAt(slot, std::move(set));
    }
    return points;
  }

  const SettingsGuard settings_;
  const std::vector<CVector3> markers_ = {
      {0.21F, 0, -0.06F}, {-0.18F, 0.03F, -0.21F}, {-0.06F, -0.12F, 0.15F}, {0.03F, 0.15F, 0.09F}};
  // Has to stay below markers_, from which it is built, because members are initialised in the
  // order of their declaration.
  const std::shared_ptr<CSkeleton2> prop_ = MakeStageBody(markers_);
};
