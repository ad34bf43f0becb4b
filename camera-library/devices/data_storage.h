#pragma once

namespace Core {
class cSerializer;
}
namespace Vistrel {
class Camera;
}

// The small permanent memory that some devices have for a file of the host's. The base has none.
//
// Both operations wait for the camera's command thread and must not run on it.
class cDeviceDataStorageBase {
 public:
  virtual ~cDeviceDataStorageBase() = default;
  // Appends the stored data; false when the device didn't deliver all of it.
  virtual bool ReadData(Core::cSerializer& /*destination*/) { return false; }
  // Stores all that is left to read in `source`; false when it is too large.
  virtual bool WriteData(Core::cSerializer& /*source*/) { return false; }
  virtual int MaximumSize() const { return 0; }  // bytes
};

class cDeviceDataStorageUSB : public cDeviceDataStorageBase {
 public:
  explicit cDeviceDataStorageUSB(Vistrel::Camera& camera) : camera_(camera) {}
  bool ReadData(Core::cSerializer& destination) override;
  bool WriteData(Core::cSerializer& source) override;
  int MaximumSize() const override;

 private:
  Vistrel::Camera& camera_;
};
