#pragma once

#include <array>
#include <cstdint>
#include <optional>
#include <string_view>

#include "workstation/streaming/server/records.h"

// The stream's messages as they are on the wire. Nothing here allocates.

// Major, minor, build, revision.
using StreamVersion = std::array<uint8_t, 4>;
inline constexpr StreamVersion kProtocolVersion{2, 3, 0, 0};

// The name by which clients identify themselves, and servers that don't give another.
inline constexpr std::string_view kProtocolName = "SkyvelLib";

// The version of a client that identifies itself in this request, whatever the request is for.
std::optional<StreamVersion> ReadClientVersion(const sPacket& request);

void WriteServerInformation(std::string_view name, StreamVersion application, sPacket& packet);
void WriteUnrecognised(sPacket& packet);

// These write what a client of this version understands; major version 0 gets everything. The
// packet is always well-formed: an entry that doesn't fit any more is left out whole and isn't
// counted, and then the answer is false.
bool WriteFrame(const sFrameOfMocapData& frame, StreamVersion client, sPacket& packet);
bool WriteDescriptions(const sDataDescriptions& descriptions, StreamVersion client,
                       sPacket& packet);
