#pragma once

// The build takes it from here, too.
inline constexpr char kProgramVersion[] = "1.8.5";
