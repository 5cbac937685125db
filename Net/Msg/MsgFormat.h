#pragma once
#include "Base/rtl/Types.h"

#include <span>

// Every message is described by data: its code, then a field code for each field in the order in which they travel.
// Whoever encodes, decodes or logs a message walks its description; nothing else about it is written down anywhere.
//
// On the wire a message is its code as u16 and its fields, little-endian, without length or padding. In memory it is a
// record of 32-bit words, the code first, in which every field begins a new word.

// Bits 0 to 3 of a field code. Bits 4 to 7 hold the logarithm of an element's size, the others the maximum.
enum class MsgType : u32 {
    Word = 0,           // 4 bytes
    OneWord = 1,        // the same
    TwoWords = 2,
    ThreeWords = 3,
    Integer = 4,        // as many bytes as the maximum, 1 to 4; widened in the record
    Blob = 5,           // as many bytes as the maximum
    Data = 6,           // the elements of the count before it; the record keeps room for all that there could be
    Text = 7,           // u16 length, then UTF-16; in the record as long as the maximum, which counts the terminator
    Integer8 = 8,       // 8 to 10 are the same as 4 to 6
    Blob9 = 9,
    Data10 = 10,
    Count = 11,         // u16, followed by Data
    Rows = 12,          // u8 count, then so often all fields behind it, to the end of the message
    End = 13,
};
constexpr u32 MsgFieldCode(MsgType type, u32 elementLog2, u32 maximum) {
    return u32(type) | elementLog2 << 4 | maximum << 8;
}
constexpr MsgType MsgFieldType(u32 field) { return MsgType(field & 0xF); }
constexpr u32 MsgFieldElement(u32 field) { return 1u << (field >> 4 & 0xF); }
constexpr u32 MsgFieldMaximum(u32 field) { return field >> 8; }

struct MsgFormat {
    const u32* words = nullptr;     // the code, then the fields
    u32 count = 0;                  // 0: no message
    std::span<const u32> Fields() const { return {words + 1, count - 1}; }
};

// What room the record needs, with one repetition of the rows to spare. A description that breaks a rule is the
// program's own mistake. areaLimit bounds the bytes of a text, a blob or a counted area.
u32 MsgFormatRecordSize(const MsgFormat& format, u32 areaLimit);
