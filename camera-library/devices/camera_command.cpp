#include "camera-library/devices/camera_command.h"

#include <algorithm>

#include "camera-library/core/frames/camera_traits.h"

namespace Vistrel {
namespace {

constexpr int kStorageReplyHeader = 4;  // bytes in front of the data

UsbCamera& AsUsb(Camera& camera) { return dynamic_cast<UsbCamera&>(camera); }

}  // namespace

void cCommand_ReadConfigData::Execute() { AsUsb(*camera_).Internal_ReadConfigData(); }

void cCommand_ReadConfigData::CameraResponse(Bytes reply) {
  AsUsb(*camera_).Internal_ParseConfigData(reply);
  ForceComplete();
}

void cCommand_ReadCameraStatus::Execute() { camera_->Internal_ReadCameraStatus(); }

void cCommand_ReadCameraStatus::CameraResponse(Bytes reply) {
  camera_->Internal_ParseCameraStatus(reply);
  ForceComplete();
}

void cCommand_ValidateFPGA::CameraResponse(Bytes reply) {
  AsUsb(*camera_).Internal_ValidateFPGA(reply);
  ForceComplete();
}

void cCommand_ValidateImagerConfig::CameraResponse(Bytes reply) {
  AsUsb(*camera_).Internal_ValidateImagerConfig(reply);
  ForceComplete();
}

void cCommand_InitializeCamera::Execute() { camera_->Internal_InitializeCamera(); }

bool cCommand_InitializeCamera::IsComplete() {
  if (!complete_ && camera_->IsCommandQueueEmpty()) {
    ForceComplete();
    camera_->Internal_InitializeCameraComplete();
  }
  return complete_;
}

cCommand_StorageReadChunk::cCommand_StorageReadChunk(int offset, int length)
    : offset_(offset), length_(std::clamp(length, 0, static_cast<int>(data_.size()))) {}

int cCommand_StorageReadChunk::ReplyLength() const {
  const int usual = TraitsOf(camera_->Revision()).storage_reply;
  return usual != 0 ? usual : length_;
}

std::size_t cCommand_StorageReadChunk::MinimumReplySize() const {
  return kStorageReplyHeader + ReplyLength();
}

void cCommand_StorageReadChunk::Execute() { camera_->Internal_StorageReadChunk(offset_, length_); }

void cCommand_StorageReadChunk::CameraResponse(Bytes reply) {
  if (reply.size() < MinimumReplySize()) return;
  length_ = ReplyLength();
  std::copy_n(reply.begin() + kStorageReplyHeader, length_, data_.begin());
  has_data_ = true;
  ForceComplete();
}

void cCommand_RegRead::Execute() {
  const std::uint8_t message[] = {0x1F, static_cast<std::uint8_t>(register_)};
  camera_->WriteToInput(message);
}

void cCommand_RegRead::CameraResponse(Bytes reply) {
  if (reply.size() < MinimumReplySize()) return;
  value_ = reply[3] << 8 | reply[4];
  ForceComplete();
}

void cCommand_Echo::Execute() { camera_->Internal_Echo(data_); }

void cCommand_Echo::CameraResponse(Bytes reply) {
  constexpr std::size_t kHeader = 4;
  camera_->Message(reply.size() == data_.size() + kHeader ? "PacketTestedSuccess"
                                                          : "PacketTestedFail");
  ForceComplete();
}

}  // namespace Vistrel
