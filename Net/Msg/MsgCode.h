#pragma once
#include "Net/Msg/MsgProtocol.h"

#include <bit>
#include <optional>
#include <type_traits>
#include <vector>

// Encodes messages as bytes and decodes them, according to their MsgFormat.

// The value of a field in a list of arguments: a number, or the address of bytes or of a null-terminated string.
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

// These functions append the encoded fields of a message to `encoded`. They end the program if the record or the
// arguments don't match `format`.
void MsgEncodeRecord(const MsgFormat& format, const u32* record, u32 size, std::vector<u8>& encoded);
void MsgEncodeArgs(const MsgFormat& format, std::span<const MsgArg> args, std::vector<u8>& encoded);

// Ends the program because the message with this code doesn't match its description.
[[noreturn]] void MsgDefErr(u32 code);

constexpr u32 MsgFromClient = 0x8000;       // is set in the codes of messages from the client

constexpr u32 MsgDecoderBlockSize = 4096;   // the largest block that a decoder stores without reallocating memory

// Decodes a stream that arrives in blocks, and passes each message to its handler as soon as the message is complete.
class MsgDecoder {
public:
    // `codeFlag` is set in all codes that the other end sends.
    MsgDecoder(const MsgProtocol* protocol, u32 maxRecordSize, u32 codeFlag = 0);
    ~MsgDecoder();

    // Returns false if the stream is invalid or a handler returns false. The stream has then ended: don't call this
    // again.
    bool Decode(std::span<const u8> bytes, void* user);

private:
    std::optional<u32> DecodeNext(std::span<const u8> bytes, void* user);
    bool Fail();

    const MsgProtocol* m_protocol;
    const u32 m_codeFlag;
    std::vector<u32> m_record;
    std::vector<u8> m_incomplete;    // the start of a message that isn't complete yet
    u32 m_neededSize = 2;            // bytes that must be available before decoding continues
};
