#pragma once

#include <string>

#include "workstation/streaming/streaming_settings.h"

class CArchive;
class CMoCapArchive;

// The workstation's stream: every frame that the tracker solves goes to whichever clients listen.
// Everything here is for the user interface's thread. What starts something answers with one
// sentence for the user when it can't, and with an empty text when it has; after a failure nothing
// is streamed and no server runs.
//
//   CMoCapDoc document;
//   const StreamingLifetime streaming;
//   SetStreamingConnection(connection);
//   if (const std::string problem = StartStreaming(); !problem.empty()) Show(problem);

// Ends the stream when it goes, and forgets its settings. A program that streams makes one after
// its document, which the server's thread reads.
class StreamingLifetime {
 public:
  StreamingLifetime() = default;
  ~StreamingLifetime();
  StreamingLifetime(const StreamingLifetime&) = delete;
  StreamingLifetime& operator=(const StreamingLifetime&) = delete;
};

// Lists all models, starts a new server with the present connection and remembers its local
// address.
[[nodiscard]] std::string StartStreaming();
// No more frames are sent; the server goes on answering requests.
void StopStreaming();

// Puts all of the document's models into both streaming lists, and those that come later, too. From
// then on the lists hold what the user chooses, until the next start.
void ListStreamedModels();
bool AreStreamedModelsListed();

// For programs without a streaming page: streams markers and bodies of all models to clients on
// this computer, with these options.
[[nodiscard]] std::string StartLocalStream(SkyvelServer::ConnectionType type,
                                           StreamingOptions options = {});

// Only replaces the workstation's server; unicast clients have to connect again.
[[nodiscard]] std::string CreateStreamingServer(const StreamingConnection& connection);

// Stops streaming and returns to the default options, to all models and, if it is among the
// choices, to this computer's own address. Ports, transport and server stay.
void ResetStreamingSettings();

// The settings' block in a project file. A project that was saved while streaming starts streaming
// again, so its models are loaded first; when that fails, the user is told. Throws an ArchiveError
// when the block can't be stored or read, and then the settings are as they were.
void SerializeStreamingSettings(CMoCapArchive& archive);
