// Prints what a turn by 90 degrees makes of a point, the cameras of the network, and how the device
// console of one of them greets a client.
#include <cstdio>
#include <optional>
#include <string>

#include "camera-library/core/math/matrix.h"
#include "camera-library/devices/camera.h"
#include "camera-library/devices/camera_list.h"
#include "camera-library/devices/camera_manager.h"
#include "camera-library/devices/diagnostics/console.h"
#include "camera-library/devices/ethernet/net_socket.h"

int main() {
  Core::Matrix turn, turned;
  turn.CreateFromYPR(90, 0, 0);
  turned.Multiply(turn, Core::Matrix(Core::Vector(1, 2, 3)));
  std::printf("%.0f %.0f %.0f\n", turned[0], turned[1], turned[2]);

  Vistrel::CameraManager::X().WaitForInitialization();
  const Vistrel::CameraList cameras;
  for (int i = 0; i < cameras.Count(); ++i) std::printf("%d\n", cameras[i].Serial());

  if (Vistrel::Camera* const camera = Vistrel::CameraManager::X().GetCamera()) {
    Vistrel::cModuleConsole console;
    camera->AttachModule(&console);
    std::string greeting;
    for (std::optional<cNetSocket> client; greeting.find("help") == std::string::npos;) {
      if (!client) client.emplace().Connect("127.0.0.1", console.Port());
      const auto event = client->NextEvent();
      if (event && event->code == cNetSocket::kDisconnected) {
        client.reset();  // the console isn't listening yet
      } else if (event) {
        greeting += event->data;
      }
    }
    std::fputs(greeting.c_str(), stdout);
    camera->RemoveModule(&console);
    camera->Release();
  }
  Vistrel::CameraManager::DestroyInstance();
}
