#pragma once

// The numbers by which the streaming classes tell their callers what went wrong with a socket. They
// are the same on every system that clients and servers run on.

inline constexpr int kSocketAccessDenied = 10013;
inline constexpr int kSocketInvalidArgument = 10022;
inline constexpr int kSocketAddressInUse = 10048;
inline constexpr int kSocketAddressNotAvailable = 10049;
inline constexpr int kSocketSystemCallFailure = 10107;  // whatever has no number of its own

// From an errno value; 0 stays 0.
int SocketErrorFromSystem(int system_error);
// For example "WSAEADDRINUSE"; "Unknown error" for a number without a name.
const char* SocketErrorName(int code);
