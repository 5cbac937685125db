#include "Bench/Compare.h"
#include "Net/Conn/GameMsg.h"

#include <cstring>

// What a game server says while much is going on: agents walk, turn, change their values and speak.
static std::vector<u8> MakeStream(const MsgProtocol& protocol, u32 messages) {
    std::vector<u8> stream;
    auto say = [&](std::initializer_list<MsgArg> words) {
        const u32 code = u32(*words.begin());
        stream.push_back(u8(code));
        stream.push_back(u8(code >> 8));
        MsgEncodeArgs(MsgProtocolGetRecvEntry(protocol, code)->format, {words.begin(), words.size()}, stream);
    };
    const u32 skills[] = {1, 2, 3, 4, 5, 6, 7, 8};
    for (u32 i = 0; i < messages; i += 8) {
        say({42, i, 0x45000000 + i, 0x44000000 + i, 0, 0});
        say({38, i, 0x3F000000, 0x3F000000, 1});
        say({160, 42, i, 480});
        say({55, i, 7});
        say({219, i, 8, MsgArg(skills), 8, MsgArg(skills), 1});
        say({93, MsgArg(u"\x108\x107Well met, traveller!\x1")});
        say({94, i & 0xFFFF, 3});
        say({31, 250});
    }
    return stream;
}

static void MessagesDecodedAndDispatched(benchmark::State& state) {
    constexpr u32 protocolId = 0x40, messages = 100'000;
    for (const MsgTables* tables : GameMsgAllTables())
        MsgProtocolRegister(protocolId, 0, *tables);
    u32 largest;
    MsgProtocol* protocol = MsgProtocolAcquire(protocolId, 0, &largest);
    const std::vector<u8> stream = MakeStream(*protocol, messages);
    MsgDecoder decoder(protocol, largest);
    std::vector<u8> copy(stream.size());
    BenchCompare(
        state, [&] { ASSERT(decoder.Decode(stream, nullptr)); },
        [&] {
            std::memcpy(copy.data(), stream.data(), stream.size());
            benchmark::DoNotOptimize(copy.data());
        });
    state.counters["bytes each"] = f64(stream.size()) / messages;
    state.counters["messages/s"] = messages / (state.counters["us"] / 1e6);
    MsgProtocolRelease(protocol);
    MsgProtocolUnregister(protocolId, 0);
}
BENCHMARK(MessagesDecodedAndDispatched)->UseManualTime()->Unit(benchmark::kMicrosecond);
