#pragma once
#include "Base/rtl/Types.h"

// The arguments of each command in a cinematic script.

enum class CiEncoding : u32 { Byte, Half, Word, Text, Number };     // 1, 2 and 4 bytes, a string, and an f32
constexpr u32 CiPositionOptional = 23;      // a marker in the list: all arguments after it are optional
constexpr u32 CiPositionEnd = 24;
constexpr u32 CiCommandCount = 95;

struct CiArgument {
    u32 position;                           // the argument's number in the command, or a marker
    u32 slot;                               // index in the command's record, where the value is stored
    CiEncoding encoding;
};

// Returns the command's arguments in their order, up to CiPositionEnd, or null if the command doesn't exist. `command`
// must be less than CiCommandCount, so check numbers from scripts first.
const CiArgument* CiCommandGet(u32 command);
