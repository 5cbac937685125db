#pragma once
#include "Net/Msg/MsgProtocol.h"

#include <bit>
#include <type_traits>
#include <vector>

// Messages to bytes and back, by their descriptions.

// A field's value in a list of arguments: a number, or the address of bytes or of a terminated text.
using MsgArg = uintptr_t;
template <typename T>
MsgArg MsgToArg(const T& value) {
    if constexpr (std::is_same_v<T, f32>)
        return std::bit_cast<u32>(value);
    else if constexpr (std::is_array_v<T> || std::is_pointer_v<T>)
        return reinterpret_cast<MsgArg>(&value[0]);
    else
        return MsgArg(value);
}

// Appends the message's fields. A record or list that is too short or too long for its description, or holds more than
// fits, is the program's own mistake.
void MsgEncodeRecord(const MsgFormat& format, const u32* record, u32 size, std::vector<u8>& out);
void MsgEncodeArgs(const MsgFormat& format, std::span<const MsgArg> args, std::vector<u8>& out);

[[noreturn]] void MsgDefErr(u32 code);

constexpr u32 MsgFromClient = 0x8000;       // the mark of the client

constexpr u32 MsgDecoderBlock = 4096;       // the size of the pieces that suits it

// Takes a stream in pieces and hands every message to its handler as soon as it is complete.
class MsgDecoder {
public:
    // codeMark is set in every code that the other end sends.
    MsgDecoder(const MsgProtocol* protocol, u32 largestRecord, u32 codeMark = 0);
    ~MsgDecoder();

    // False when the stream breaks a rule or a handler refuses a message: it is over, and must not be called again.
    bool Decode(std::span<const u8> bytes, void* user);

private:
    bool Fail();

    const MsgProtocol* m_protocol;
    const u32 m_codeMark;
    std::vector<u32> m_record;
    std::vector<u8> m_held;         // the beginning of a message
    u32 m_needed = 2;               // so many bytes before it is worth another look
};
