/*
 * Answers what clients ask of the streaming server. HandleStreamRequest goes by the message's id
 * and fills in the response; named requests are told apart once more by the text they carry.
 * Rates, options and descriptions are looked up for each request, so an answer holds for that
 * moment only. The result is 1 for an answered request, also one with an unknown name, and 0 for
 * an unrecognised message or when there is no server to describe the models.
 */
#include "workstation/streaming/request_handler.h"

#include <algorithm>
#include <cstdio>
#include <cstring>
#include <string_view>

#include "workstation/base/app_mode.h"
#include "workstation/base/program_version.h"
#include "workstation/base/text.h"
#include "workstation/base/timeline_values.h"
#include "workstation/cameras/capture_control.h"
#include "workstation/cameras/capture_state.h"
#include "workstation/streaming/server/packets.h"
#include "workstation/streaming/server_slot.h"
#include "workstation/streaming/stream_descriptions.h"
#include "workstation/streaming/streaming_settings.h"

namespace {

constexpr std::string_view kWorkstationName = "Kinetra";
constexpr int32_t kUpAxisY = 1;

StreamVersion GetWorkstationVersion() {
  // Starts as zeros, so parts that the text lacks stay 0: "2.5" would give 2, 5, 0.
  StreamVersion version{};
  std::sscanf(kProgramVersion, "%hhu.%hhu.%hhu", &version[0], &version[1], &version[2]);
  return version;
}

double GetFrameRate() {
  if (CurrentAppMode != AppMode::kCapture) return PlaybackSpeed;
  // The rate of an external signal, when there is one, goes before the one that is set.
  return GetRateOfExternalSignal().value_or(CaptureFrameRate);
}

float StreamedFrameRate() {
  const double rate = GetFrameRate();
  const int32_t reduction = GetStreamingOptions().frame_rate_reduction;
  const bool is_offered =
      std::ranges::count(kFrameRateChoices, reduction, &FrameRateChoice::reduction) > 0;
  // A reduction of n leaves out n frames for each one sent: 100 frames a second with a reduction
  // of 1 are streamed as 50.
  return static_cast<float>(is_offered ? rate / (reduction + 1) : rate);
}

template <typename Value>
void WriteNamedResponse(Value value, sPacket& response) {
  response.message_id = kMessageNamedResponse;
  // The value goes out as its bare bytes, with nothing to tell its type, so the type passed in is
  // part of the answer.
  response.nDataBytes = sizeof(value);
  std::memcpy(response.payload, &value, sizeof(value));
}

void AnswerNamedRequest(const sPacket& request, sPacket& response) {
  // A name that fills the payload has no terminating zero, so the search for its end stops at the
  // capacity.
  const std::string_view name(request.payload, strnlen(request.payload, sPacket::kCapacity));
  if (CaselessStringEqual(name, "UnitsToMillimeters")) {
    // The F matters: a double would send eight bytes instead of four.
    WriteNamedResponse(1.0F, response);
  } else if (CaselessStringEqual(name, "FrameRate")) {
    WriteNamedResponse(StreamedFrameRate(), response);
  } else if (CaselessStringEqual(name, "UpAxis")) {
    WriteNamedResponse(kUpAxisY, response);
  } else {
    WriteUnrecognised(response);
  }
}

// False while the server is being replaced.
bool AnswerDescriptionsRequest(sPacket& response) {
  const ServerSlot slot;
  if (slot.server == nullptr) return false;
  // Kept in a variable because the packet is written from the record inside it.
  const StreamDescriptions descriptions(GetStreamingOptions());
  slot.server->PacketizeDataDescriptions(&descriptions.GetRecord(), &response);
  return true;
}

}  // namespace

int HandleStreamRequest(sPacket* request, sPacket* response, void* /*user_value*/) {
  switch (request->message_id) {
    case kMessageConnect:
      WriteServerInformation(kWorkstationName, GetWorkstationVersion(), *response);
      return 1;
    case kMessageNamedRequest:
      AnswerNamedRequest(*request, *response);
      return 1;
    case kMessageDescriptionsRequest:
      return AnswerDescriptionsRequest(*response) ? 1 : 0;
    default:  // also a request for a frame: those only come through the data socket
      // The response is written here too, although the result is 0.
      WriteUnrecognised(*response);
      return 0;
  }
}
