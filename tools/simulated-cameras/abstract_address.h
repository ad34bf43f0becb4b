#pragma once

#include <sys/socket.h>
#include <sys/un.h>

#include <string>

namespace simulated_cameras {

// A name that begins with a zero is no file: like the cameras' ports it belongs to the network.
inline sockaddr_un AbstractAddress(const std::string& name) {
  sockaddr_un address{.sun_family = AF_UNIX, .sun_path = {}};
  name.copy(address.sun_path + 1, sizeof(address.sun_path) - 1);
  return address;
}

}  // namespace simulated_cameras
