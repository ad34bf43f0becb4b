// What clients ask of the streaming server, over the network.
#include <cstdio>
#include <cstdlib>

#include "tools/mutate-inputs/input_kind.h"
#include "workstation/base/log.h"
#include "workstation/streaming/server/packets.h"
#include "workstation/streaming/testing/streaming_for_tests.h"

namespace {

// Sends each input as raw bytes to a streaming server that runs in the same process, and judges by
// the server's answer how far the input got.
class RequestReader : public InputReader, private StreamingTest {
 public:
  RequestReader() {
    SetLogLevel(LogLevel::kError);
    Add(MakeStreamedArm("Arm"));
    DocListSkeleton(-1, StreamList::kBoth);
    // Without a server no input could be read at all, so the process ends here with the reason on
    // stderr.
    if (const std::string error = StartStreaming(); !error.empty()) {
      std::fprintf(stderr, "%s\n", error.c_str());
      std::abort();
    }
  }

  std::vector<SeedGroup> MakeSeeds() override {
    SeedGroup requests;
    const std::string client =
        std::string(kProtocolName) + std::string(247, '\0') + "\2\3\0\0\2\3\0\0";
    for (const auto& [id, payload] : std::initializer_list<std::pair<uint16_t, std::string>>{
             {kMessageConnect, client},
             {kMessageNamedRequest, "FrameRate"},
             {kMessageNamedRequest, "UnitsToMillimeters"},
             {kMessageDescriptionsRequest, ""},
             {kMessageFrameRequest, ""}}) {
      // Four bytes of header come first, both fields little-endian: the id at 0 and the size of
      // the payload at 2. "FrameRate" gives a size of 9.
      InputBytes request(4);
      WriteLittle(request, 0, id);
      WriteLittle(request, 2, static_cast<uint16_t>(payload.size()));
      request.insert(request.end(), payload.begin(), payload.end());
      requests.seeds.push_back(request);
    }
    return {requests};
  }

  Depth Read(std::span<const uint8_t> input) override {
    client_.SendBytes({reinterpret_cast<const char*>(input.data()), input.size()});
    // Not everything is answered. But once another client has its answer, the server is done with
    // the input.
    other_client_.Ask(kMessageConnect);
    const int answer = client_.Receive(0).message_id;
    // An id of -1 means that no answer has come. An answer that only says the message is
    // unrecognised counts as partly read, any other as wholly read.
    if (answer == -1) return Depth::kRefused;
    return answer == kMessageUnrecognised ? Depth::kPartly : Depth::kWhole;
  }

 private:
  // The test fixture is borrowed for its server and clients; this body only makes the class
  // concrete.
  void TestBody() override {}

  // Made after the base, which provides ports_, but before the constructor's body starts the
  // server.
  const RawClient other_client_{ports_.command};
};

}  // namespace

void AddStreamKinds(std::vector<InputKind>& kinds) {
  // The reader, and with it the server, is made only when this function is called, not when the
  // kind is registered.
  kinds.push_back({"requests", [] { return std::make_unique<RequestReader>(); }});
}
