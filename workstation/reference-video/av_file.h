#pragma once

#include "workstation/reference-video/av_source.h"

// A recorded video. Its header may say from where it was filmed.
class CAVFile : public CAVSource {
 public:
  CAVFile();

  bool IsFile() const override { return true; }
  bool IsOwnCameraSource() const override { return false; }
  bool Open(const std::string& path, int32_t id) override;
  void SetFilmedFrom(const StoredCalibResult& calibration) override;
  // Whether its own header says from where it was filmed.
  bool TellsFilmedFrom() const { return tells_filmed_from_; }
  // Whether the file holds a video that can be shown. It is opened without a window for that.
  static bool IsPlayable(const std::string& path);

  int GetFrameCount();
  // Shows the frame; nothing until the file is open.
  void SetCurrentFrame(int frame);
  int GetCurrentFrame() const { return current_frame_; }
  double GetFrameRate() const { return frame_rate_; }  // frames per second
  // Shows the frame that belongs to this time of the take, by the frame rate, the decimation and
  // the frame offset.
  void Seek(float take_time);

 private:
  double frame_rate_ = 30.0;
  int current_frame_ = 0;
  bool tells_filmed_from_ = false;
  bool keeps_step_ = false;  // with the take with which it was recorded
  bool is_new_ = true;       // nobody can have set anything yet
};
