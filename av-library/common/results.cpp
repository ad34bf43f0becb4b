/*
 * Turns result codes into English texts for logs and messages. Three tables can give the same code
 * different words, depending on whether a general call, the linking of filters or the opening of a
 * source failed. A shared lookup supplies the table's text or, for a code it lacks, the caller's
 * fallback.
 */
#include "av-library/common/results.h"

#include <map>

#include "av-library/common/texts.h"

namespace mediaweave {
namespace {

std::string TextOf(Result result, const std::map<Result, const char*>& texts, std::string other) {
  const auto found = texts.find(result);
  return found == texts.end() ? other : found->second;
}

}  // namespace

std::string GetErrorText(Result result) {
  if (!Failed(result)) return "";
  // The fallback keeps the number readable: kAborted has no entry here, so it gives "Unknown
  // Error: 0x80004004".
  return TextOf(result,
                {{kFail, "Unspecified error"},
                 {kNoInterface, "No such interface"},
                 {kNullPointer, "Invalid pointer"},
                 {kOutOfMemory, "Out of memory"},
                 {kInvalidArgument, "Invalid argument"},
                 {kNotConnected, "The filters are not connected"},
                 {kNotFound, "Not found"},
                 {kCannotConnect, "The filters have no format in common"},
                 {kTimeout, "The time ran out"},
                 {kUnknownFileType, "The file holds no video in a known format"},
                 {kCannotLoadSource, "The source cannot be read"}},
                Format("Unknown Error: 0x%2x", unsigned(result)));
}

// Doesn't ask Failed first, because kPartialRender is a success code with a text of its own. kOk
// gets "Unknown error.", so call this after a failure.
std::string GetGraphErrorText(Result result) {
  return TextOf(result,
                {{kPartialRender, "Partial render."},
                 {kNullPointer, "Null pin pointer."},
                 {kAborted, "Operation aborted."},
                 {kFail, "Failure."},
                 {kCannotConnect,
                  "No combination of intermediate filters could be found to make the connection.."},
                 {kNotStopped, "Graph not stopped."},
                 {kNotInGraph, "At least one of the filters is not in the filter graph."}},
                "Unknown error.");
}

// The recorder passes kNotFound for a path that names nothing, and kCannotLoadSource for something
// that is there but cannot be read.
std::string GetAddSourceErrorText(Result result) {
  return TextOf(
      result,
      {{kNoInterface, "The source filter does not support the IFileSourceFilter interface."},
       {kNullPointer, "NULL pointer argument."},
       {kNotFound, "File or object not found."},
       {kUnknownFileType, "VFW_E_UNKNOWN_FILE_TYPE"},
       {kCannotLoadSource, "The source filter for this file could not be loaded."},
       {kOutOfMemory, "Insufficient memory."}},
      "Unknown add source file failure.");
}

}  // namespace mediaweave
