#pragma once
#include "Base/rtl/Types.h"

#include <span>

// Every message is described by data: its code, then a field code for each field, in the order in which they are sent.
// All code that encodes, decodes or logs messages uses these descriptions.
//
// On the network, a message is its code as u16, followed by its fields, little-endian, without length or padding. In
// memory, it is a record of u32 values with the code first. Every field begins at a new u32.

// The type of a field, in bits 0 to 3 of its field code. Bits 4 to 7 are log2 of the element size, and the higher bits
// are the maximum number of bytes, elements or rows.
enum class MsgType : u32 {
    Word = 0,           // 4 bytes
    OneWord = 1,        // same as Word
    TwoWords = 2,       // 8 bytes
    ThreeWords = 3,     // 12 bytes
    Integer = 4,        // as many bytes as the maximum, 1 to 4; a whole u32 in the record
    Blob = 5,           // as many bytes as the maximum
    Data = 6,           // as many elements as the Count before it says; the record has space for the maximum
    Text = 7,           // u16 length, then UTF-16; the record has space for the maximum, which includes the terminator
    Integer8 = 8,       // 8 to 10 are the same as 4 to 6
    Blob9 = 9,
    Data10 = 10,
    Count = 11,         // u16, followed by Data
    Rows = 12,          // u8 count, then all remaining fields of the message, that many times
    End = 13,
};
constexpr u32 MsgFieldCode(MsgType type, u32 elementLog2, u32 maximum) {
    return u32(type) | elementLog2 << 4 | maximum << 8;
}
constexpr MsgType MsgFieldType(u32 field) { return MsgType(field & 0xF); }
constexpr u32 MsgFieldElementSize(u32 field) { return 1u << (field >> 4 & 0xF); }    // the size of an element
constexpr u32 MsgFieldMaximum(u32 field) { return field >> 8; }

struct MsgFormat {
    const u32* words = nullptr;     // the message's code, then the field codes
    u32 count = 0;                  // 0 if there is no message
    std::span<const u32> Fields() const { return {words + 1, count - 1}; }
};

// Returns the size of the message's record in bytes. If the message has rows, the record has space for one more row
// than the maximum: the format requires it, but nothing uses it. No text, blob or list can be larger than
// `maxFieldSize` bytes. Ends the program if the description is invalid.
u32 MsgFormatRecordSize(const MsgFormat& format, u32 maxFieldSize);
