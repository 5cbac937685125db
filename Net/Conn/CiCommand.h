#pragma once
#include "Base/rtl/Types.h"

// What follows each command in a cinematic script.

enum class CiEncoding : u32 { Byte, Half, Word, Text, Number };     // 1, 2 and 4 bytes, a text, 4 bytes of a fraction
constexpr u32 CiPositionOptional = 23;      // in place of an argument: from here on they may be missing
constexpr u32 CiPositionEnd = 24;
constexpr u32 CiCommandCount = 95;

struct CiArgument {
    u32 position;
    u32 slot;                               // of the command's record, where the value goes
    CiEncoding encoding;
};

// The arguments in their order, up to CiPositionEnd; null for a command that has none. A number from a script is
// checked against CiCommandCount first.
const CiArgument* CiCommandGet(u32 command);
