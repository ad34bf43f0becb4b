#pragma once

#include <functional>
#include <memory>
#include <optional>
#include <vector>

#include "camera-library/core/toolkit/lock_item.h"
#include "camera-library/core/toolkit/singleton.h"
#include "camera-library/core/toolkit/thread_info.h"
#include "camera-library/devices/ethernet/ethernet_adapter.h"
#include "camera-library/devices/ethernet/input_ethernet.h"
#include "camera-library/devices/ethernet/network_adapters.h"
#include "camera-library/devices/input.h"

// Finds the Ethernet devices on every network of this computer, from construction on.
//
// The listener hears DeviceConnected on the discovery thread of an adapter, and DeviceRemoved on
// the scan thread: never on a connection's own thread, so that it may close any connection then.
// Only the lock of Attach is held meanwhile, and calls come one at a time. Destroying the manager
// waits for a running call; so the listener must not do that, nor anybody who holds a lock that the
// listener takes.
class InputManagerEthernet : public InputManager, public Vistrel::Singleton<InputManagerEthernet> {
 public:
  // Empty when the adapters can't be told at the moment.
  using AdapterSource = std::function<std::optional<std::vector<NetworkAdapter>>()>;

  explicit InputManagerEthernet(AdapterSource list_adapters = ListNetworkAdapters,
                                int device_port = Vistrel::Discovery::kDevicePort);
  // Leaves the connections of device objects as they are, which may well be shut down later.
  ~InputManagerEthernet() override;

  cInputBase* GetInput(int index) override;
  int GetInputCount() override;
  void GetInputInfo(int index, cInputObject& info) override;
  const char* DefaultDeviceName() const override { return "Ethernet Device"; }

 private:
  void AdapterScanProc(ThreadInfo& thread);
  void ReportLosses();
  void RefreshAdapters();
  void AddInput(std::unique_ptr<cInputEthernet> input);
  cInputEthernet* FindWaitingInput(int index);

  const AdapterSource list_adapters_;
  const int device_port_;

  LockItem input_lock_;  // of the list; never held while anything is called
  std::vector<std::unique_ptr<cInputEthernet>> inputs_;  // in order of confirmation; never shrinks

  std::vector<std::unique_ptr<cEthernetAdapter>> adapters_;  // of the scan thread
  ThreadInfo scan_thread_;
};
