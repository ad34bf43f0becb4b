#pragma once

#include <memory>
#include <set>
#include <string>

#include "workstation/data/scene/camera_base.h"
#include "workstation/data/takes-2d/point_set_take.h"

// The calibration wizard's pages. After the first three the routes are
//
//   three markers:  preview, wand module,               lines, ground plane, review, save
//   one marker:     preview, wand capture, calculation, lines, ground plane, review, save
//   recorded data:                         calculation, lines, ground plane, review, save
//   floor only:     preview,                                   ground plane, review, save
namespace CalPage {
enum : int {
  kWelcome = 222,
  kDataSource = 226,
  kCaptureVolume = 410,
  kPreview = 227,
  kWandModule = 428,
  kWandCapture = 228,
  kCalculation = 229,
  kLines = 234,
  kGroundPlane = 230,
  kReview = 231,
  kSave = 232,
};
}

// The waved marker as it was captured or chosen.
struct WandTake {
  C2DTakeBody body;
  bool match_frame_ids = true;
  std::string path;  // empty for a capture
};

// One run of the wizard: the cameras, what is waved before them, what they saw of it, and whether
// their calibration comes from that. Whatever no longer fits is dropped when one of them changes,
// so no page has to know what the others hold.
//
// Pages don't ask the document for the take, since its current one changes with the mode. What was
// seen of three markers, and the result, are with the wand module.
class CalibrationRun {
 public:
  enum class Source { kThreeMarkers, kOneMarker, kRecordedMarker };
  using Cameras = std::set<std::shared_ptr<CCameraBase>>;
  static constexpr int kCustomWand = -1;

  Source GetSource() const { return source_; }
  void SetSource(Source source);
  bool IsLive() const { return source_ != Source::kRecordedMarker; }
  int GetMarkerCount() const { return source_ == Source::kThreeMarkers ? 3 : 1; }

  // Between the ends of the three-marker wand, millimetres; 0 while none has ever been chosen. It
  // can also be corrected in the wand module's own panel. Samples stay, and are solved anew.
  int GetWandSize() const;
  void SetWandSize(int millimetres);

  void SetCameras(const Cameras& cameras);

  const WandTake& GetTake() const { return take_; }
  void SetTake(WandTake take);
  // The cameras have got the calibration that was calculated from the take.
  void TakeIsCalculated() {
    awaits_calculation_ = false;
    lacks_floor_ = true;
  }
  // "Apply Result" was pressed.
  void NoteWandResult();

  // No samples wait for being calculated or applied, nor were such ones dropped.
  bool IsCalibrated() const;

  void FloorIsSet() { lacks_floor_ = false; }
  // The cameras were calibrated in this run, and their origin is still somewhere in the wave. What
  // they had before has its floor, also once it is refined.
  bool LacksFloor() const { return lacks_floor_; }

 private:
  void DropSamples();

  Source source_ = Source::kThreeMarkers;
  bool has_set_wand_ = false;
  Cameras cameras_;
  WandTake take_;
  bool awaits_calculation_ = false;
  bool lacks_floor_ = false;
};
