#pragma once

#include <array>
#include <atomic>
#include <cstdint>
#include <string>
#include <vector>

#include "workstation/streaming/server/skyvel_server.h"

class CMoCapArchive;

// Frames are sent while it is set. Changed by the functions of streaming.h only.
inline std::atomic<bool> StreamingStarted{false};

// What is streamed, and how. As they are made, they are the defaults.
struct StreamingOptions {
  static constexpr int32_t kLeastScale = 1;
  static constexpr int32_t kMostScale = 10000;

  int32_t scale_percent = 100;       // 100 gives millimetres
  int32_t frame_rate_reduction = 0;  // so many frames are left out for each one that is sent
  bool right_handed = true;          // x and qx are negated

  bool marker_positions = true;         // the marker set "All"
  bool local_marker_positions = false;  // relative to their model's root bone
  bool unlabeled_markers = false;       // only together with the marker positions
  bool pause_when_markers_missing = false;

  bool rigid_body_data = false;   // rigid bodies and skeletons
  bool local_child_data = false;  // bones relative to their parents
  bool skeleton_as_rigid_bodies = false;
  bool rigid_body_marker_positions = false;
  bool pause_when_rigid_body_fails = false;

  bool operator==(const StreamingOptions&) const = default;
};

struct FrameRateChoice {
  const char* text;
  int32_t reduction;
};
inline constexpr std::array<FrameRateChoice, 8> kFrameRateChoices = {{
    {"100%", 0},
    {" 50%", 1},
    {" 33%", 2},
    {" 25%", 3},
    {" 20%", 4},
    {" 15%", 6},
    {" 10%", 9},
    {" 5%", 19},
}};

// Where the stream goes, as the user has typed it.
struct StreamingConnection {
  static constexpr const char* kThisComputer = "127.0.0.1";

  std::string local_address = kThisComputer;  // empty for the computer's first one
  // What isn't a number from 1 to 65,535 means the default.
  std::string command_port = std::to_string(SkyvelServer::kDefaultCommandPort);
  std::string data_port = std::to_string(SkyvelServer::kDefaultDataPort);
  bool multicast = true;
  std::string multicast_address = SkyvelServer::kDefaultMulticastAddress;
  // It is one computer's, as a project has it: nobody else's file sends the capture anywhere. The
  // user may, by typing it.
  bool is_address_refused = false;

  bool operator==(const StreamingConnection&) const = default;
};

// The port that such a text means.
uint16_t PortOrDefault(const std::string& text, uint16_t default_port);

// The program's own; any thread may read and change them. Options count from the next frame on, a
// connection from the next start.
StreamingOptions GetStreamingOptions();
void SetStreamingOptions(const StreamingOptions& options);
StreamingConnection GetStreamingConnection();
void SetStreamingConnection(const StreamingConnection& connection);
// Both are as at first: the local address is the one that was used last, and all else the default.
void ForgetStreamingSettings();

// The local addresses that the program has streamed from, the latest first. The connection's stands
// before them when it isn't among them.
std::vector<std::string> GetLocalAddressChoices();
// Makes it the first of them, also for later runs of the program. An empty one isn't kept.
void RememberLocalAddress(const std::string& address);

// The streaming page's block in a project file.
struct StreamingBlock {
  bool started = false;
  StreamingOptions options;
  StreamingConnection connection;

  // Loading leaves what the archive's version doesn't have as it is. Throws an ArchiveError when it
  // can't be done.
  void Serialize(CMoCapArchive& archive);
};
