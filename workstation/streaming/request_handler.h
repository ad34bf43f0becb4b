#pragma once

#include "workstation/streaming/server/records.h"

// The workstation's side of the conversation with clients, as a SkyvelServer's response callback.
// It tells who the workstation is, its units, frame rate and up axis, and what it streams. Returns
// 0 for a request that it doesn't serve. For descriptions it takes the streaming lock.
int HandleStreamRequest(sPacket* request, sPacket* response, void* user_value);
