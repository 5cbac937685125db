#pragma once
#include "Base/Platform/Prop.h"
#include "Base/rtl/Random.h"
#include "Net/Conn/GameMsg.h"
#include "Net/Msg/MsgCode.h"

// Stands in for the game server without a network: its messages go through the client's own tables to their handlers.
// Starts with an empty state, unless an event context already provides one.
class TestGameServer {
public:
    explicit TestGameServer(bool hasContext = false) {
        if (!hasContext)
            PropSetThreadTable(m_table = PropTableCreate(PropEmpty));
        for (const MsgTables* tables : GameMsgAllTables())
            MsgProtocolRegister(MsgProtocolGame, 0, *tables);
        m_protocol = MsgProtocolAcquire(MsgProtocolGame, 0, &m_largest);
    }
    // For use inside the context of a client that is connected to a real server.
    struct Beside {};
    explicit TestGameServer(Beside) : m_isBeside(true) {
        m_protocol = MsgProtocolAcquire(MsgProtocolGame, 0, &m_largest);
    }
    ~TestGameServer() {
        if (m_table)
            PropTableDestroy(m_table);
        MsgProtocolRelease(m_protocol);
        if (!m_isBeside)
            MsgProtocolUnregister(MsgProtocolGame, 0);
    }

    // Sends a message by its code, with a number, text, list or address for each field.
    template <typename... T>
    void Send(u32 code, const T&... values) {
        std::vector<MsgArg> words = {code};
        (Put(words, values), ...);
        std::vector<u8> bytes = {u8(code), u8(code >> 8)};
        MsgEncodeArgs(Format(code), words, bytes);
        Decode(bytes);
    }

    // `wild` is the percentage of such values. The others are small numbers, which usually identify existing things.
    void SendRandomMessage(const MsgTables& tables, CRandom& random) { Decode(MakeRandomMessage(tables, random)); }
    // Sends a random message with values that fit its fields, mostly such as only a broken server would send.
    static std::vector<u8> MakeRandomMessage(const MsgTables& tables, CRandom& random, u32 wild = 100) {
        const MsgFormat& format = tables.receive[random.NextU32() % tables.receive.size()].format;
        std::vector<u8> bytes = {u8(format.words[0]), u8(format.words[0] >> 8)};
        Fill(format.Fields(), random, wild, bytes);
        return bytes;
    }
    void Decode(const std::vector<u8>& bytes) { ASSERT(MsgDecoder(m_protocol, m_largest).Decode(bytes, nullptr)); }

private:
    template <typename T>
    static void Put(std::vector<MsgArg>& words, const T& value) { words.push_back(MsgToArg(value)); }
    template <typename T>
    static void Put(std::vector<MsgArg>& words, const std::vector<T>& list) {
        words.insert(words.end(), {list.size(), reinterpret_cast<MsgArg>(list.data())});
    }

    const MsgFormat& Format(u32 code) const {
        const MsgRecvEntry* entry = MsgProtocolGetRecvEntry(*m_protocol, code);
        ASSERT(entry);
        return entry->format;
    }

    static bool IsWild(CRandom& random, u32 wild) { return wild == 100 || random.NextU32() % 100 < wild; }

    static void Number(CRandom& random, u32 wild, u32 size, std::vector<u8>& out) {
        static constexpr u32 values[] = {0, 1, 1, 2, 2, 3, 3, 4, 5, 7, 8, 50, 51, 100, 0xFFFF, 0x7FFFFFFF, 0xFFFFFFFF,
                                         0x3F800000, 0x42C80000, 0xC2C80000, 0x7F800000, 0x7FC00000, 0x20000001,
                                         0x30000001, 0x3E8, 0x10000};
        static constexpr u32 tameBelow[] = {2, 2, 3, 4, 8, 24};
        const auto Tame = [&] {
            const u32 limit = tameBelow[random.NextU32() % std::size(tameBelow)];
            return random.NextU32() % 4 ? random.NextU32() % limit : 1;
        };
        const u32 value = !IsWild(random, wild)  ? Tame()
                          : random.NextU32() % 8 ? values[random.NextU32() % std::size(values)]
                                                 : random.NextU32();
        for (u32 i = 0; i < size; ++i)
            out.push_back(u8(value >> (i % 4 * 8)));
    }

    static void Fill(std::span<const u32> fields, CRandom& random, u32 wild, std::vector<u8>& out) {
        u32 count = 0;
        for (size_t i = 0; i < fields.size(); ++i) {
            const u32 most = MsgFieldMaximum(fields[i]);
            const auto Count = [&](u32 limit) {
                limit = IsWild(random, wild) ? limit : std::min(limit, 8u);
                return count = random.NextU32() % 4 ? random.NextU32() % (limit + 1) : 0;
            };
            switch (MsgFieldType(fields[i])) {
            case MsgType::Word: case MsgType::OneWord: Number(random, wild, 4, out); break;
            case MsgType::TwoWords: Number(random, wild, 4, out), Number(random, wild, 4, out); break;
            case MsgType::ThreeWords:
                for (u32 n = 0; n < 3; ++n)
                    Number(random, wild, 4, out);
                break;
            case MsgType::Integer: case MsgType::Integer8: case MsgType::Blob: case MsgType::Blob9:
                Number(random, wild, most, out);
                break;
            case MsgType::Count:
                Count(most);
                out.insert(out.end(), {u8(count), u8(count >> 8)});
                break;
            case MsgType::Data: case MsgType::Data10:
                for (u32 n = 0; n < count; ++n)
                    Number(random, wild, MsgFieldElement(fields[i - 1]), out);
                break;
            case MsgType::Text:
                if (!IsWild(random, wild / 2)) {    // a valid text, which is passed on to the windows
                    const u32 id = 0x100 + random.NextU32() % 1400;
                    out.insert(out.end(), {1, 0, u8(id), u8(id >> 8)});
                    break;
                }
                Count(most - 1);
                out.insert(out.end(), {u8(count), u8(count >> 8)});
                for (u32 n = 0; n < count; ++n)
                    Number(random, wild, 2, out);
                break;
            case MsgType::Rows:
                out.push_back(u8(Count(most)));
                for (u32 n = count; n-- > 0;)
                    Fill(fields.subspan(i + 1), random, wild, out);
                return;
            case MsgType::End: return;
            }
        }
    }

    PropTable* m_table = nullptr;
    MsgProtocol* m_protocol = nullptr;
    u32 m_largest = 0;
    bool m_isBeside = false;
};
