// Result codes inside the library, and their texts.
#pragma once

#include <string>

#include "av-library/api/filter_server.h"

namespace mediaweave {

using Result = MWResult;

inline constexpr Result kOk = MW_S_OK;
inline constexpr Result kFail = MW_E_FAIL;
inline constexpr Result kNoInterface = MW_E_NOINTERFACE;
inline constexpr Result kNullPointer = MW_E_POINTER;
inline constexpr Result kOutOfMemory = MW_E_OUTOFMEMORY;
inline constexpr Result kInvalidArgument = MW_E_INVALIDARG;
inline constexpr Result kNotConnected = MW_E_NOT_CONNECTED;
// Positive, so Failed counts it as a success, unlike the codes below.
inline constexpr Result kPartialRender = 0x00040242;
// The literal is too large for an int and is therefore unsigned; the cast makes it the negative
// number that Failed looks for.
inline constexpr Result kAborted = Result(0x80004004);
inline constexpr Result kNotFound = Result(0x80040216);
inline constexpr Result kCannotConnect = Result(0x80040217);
inline constexpr Result kNotStopped = Result(0x80040224);
inline constexpr Result kTimeout = Result(0x8004022E);
inline constexpr Result kUnknownFileType = Result(0x80040240);
inline constexpr Result kCannotLoadSource = Result(0x80040241);
inline constexpr Result kNotInGraph = Result(0x8004025F);

// The sign decides: 0x80040217 has its top bit set and is negative as a Result, 0x00040242 is not.
// Comparing with kOk instead would turn kPartialRender into a failure.
constexpr bool Failed(Result result) { return result < 0; }

// Empty for a success.
std::string GetErrorText(Result result);
std::string GetGraphErrorText(Result result);
std::string GetAddSourceErrorText(Result result);

}  // namespace mediaweave
