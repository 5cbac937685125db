/*
 * Encodes a stream of 100,000 messages with the protocol's own formats and times its decoding
 * against a memcpy of the same bytes. MakeStream needs an acquired protocol, so the tables are
 * registered first.
 */
#include "Bench/Compare.h"
#include "Game/Client/CharProperty.h"
#include "Net/Conn/GameMsg.h"
#include "Net/Conn/MsgNames.h"

#include <cstring>

// Returns messages as a game server sends them during a fight: characters walk, turn, speak and change their values.
static std::vector<u8> MakeStream(const MsgProtocol& protocol, u32 messageCount) {
    std::vector<u8> stream;
    auto addMessage = [&](u32 code, std::initializer_list<MsgArg> fields) {
        std::vector<MsgArg> arguments = {code};
        arguments.insert(arguments.end(), fields);
        // The code comes first in the stream, low byte first, and is also the first argument for
        // the encoder.
        stream.push_back(u8(code));
        stream.push_back(u8(code >> 8));
        MsgEncodeArgs(MsgProtocolGetRecvEntry(protocol, code)->format, arguments, stream);
    };
    const u32 skills[] = {1, 2, 3, 4, 5, 6, 7, 8};
    // Floats are passed as their bits: the positions are near (2048, 512).
    for (u32 i = 0; i < messageCount; i += 8) {
        addMessage(MSG_AGENT_WALK, {i, 0x45000000 + i, 0x44000000 + i, 0, 0});
        addMessage(MSG_AGENT_FACING, {i, 0x3F000000, 0x3F000000, 1});
        addMessage(MSG_PROPERTY, {PROPERTY_HEALTH_MAXIMUM, i, 480});
        addMessage(MSG_ATTRIBUTE_CHANGE_CONFIRMED, {i, 7});
        // The arrays are passed as pointers, each after its count of 8.
        addMessage(MSG_SKILL_BAR, {i, 8, MsgArg(skills), 8, MsgArg(skills), 1});
        addMessage(MSG_TEXT, {MsgArg(u"\x108\x107Well met, traveller!\x1")});    // the encoded form of a literal text
        // i goes up to 99,992, so it is cut to 16 bits.
        addMessage(MSG_TEXT_IS_CHAT_LINE, {i & 0xFFFF, 3});
        addMessage(MSG_TICK, {250});
    }
    return stream;
}

static void MessageDecoding(benchmark::State& state) {
    constexpr u32 protocolId = 0x40, messageCount = 100'000;
    for (const MsgTables* tables : GameMsgAllTables())
        MsgProtocolRegister(protocolId, 0, *tables);
    u32 maxSize;
    // Also fills in maxSize, which the decoder needs.
    MsgProtocol* protocol = MsgProtocolAcquire(protocolId, 0, &maxSize);
    const std::vector<u8> stream = MakeStream(*protocol, messageCount);
    MsgDecoder decoder(protocol, maxSize);
    std::vector<u8> copy(stream.size());
    BenchCompare(
        state, [&] { ASSERT(decoder.Decode(stream, nullptr)); },
        [&] {
            std::memcpy(copy.data(), stream.data(), stream.size());
            benchmark::DoNotOptimize(copy.data());
        });
    state.counters["bytes per message"] = f64(stream.size()) / messageCount;
    // Reads the "us" counter, so it must come after BenchCompare. 500 us would give 200 million
    // messages per second.
    state.counters["messages/s"] = messageCount / (state.counters["us"] / 1e6);
    // The reference is given back before the protocol is unregistered.
    MsgProtocolRelease(protocol);
    MsgProtocolUnregister(protocolId, 0);
}
BENCHMARK(MessageDecoding)->UseManualTime()->Unit(benchmark::kMicrosecond);
