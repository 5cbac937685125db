#pragma once
#include "Base/Platform/Prop.h"
#include "Base/rtl/Random.h"
#include "Net/Conn/GameMsg.h"
#include "Net/Msg/MsgCode.h"
#include "Practice/ServerAgents.h"

// Replaces the game server without a network: messages go through the client's own tables to their handlers. Starts
// with an empty state, unless an event context already provides one.
class TestGameServer {
public:
    explicit TestGameServer(bool hasContext = false) {
        if (!hasContext)
            PropSetThreadTable(m_table = PropTableCreate(PropEmpty));
        for (const MsgTables* tables : GameMsgAllTables())
            MsgProtocolRegister(MsgProtocolGame, 0, *tables);
        m_protocol = MsgProtocolAcquire(MsgProtocolGame, 0, &m_maxRecordSize);
    }
    // For a client that is already connected to another server. Only use it inside that client's event context.
    struct Beside {};
    explicit TestGameServer(Beside) : m_isClientConnected(true) {
        m_protocol = MsgProtocolAcquire(MsgProtocolGame, 0, &m_maxRecordSize);
    }
    ~TestGameServer() {
        if (m_table)
            PropTableDestroy(m_table);
        MsgProtocolRelease(m_protocol);
        if (!m_isClientConnected)
            MsgProtocolUnregister(MsgProtocolGame, 0);
    }

    // Sends a message by its code, with a number, text, list or address for each field.
    template <typename... T>
    void Send(u32 code, const T&... values) {
        std::vector<MsgArg> args = {code};
        (AddArg(args, values), ...);
        std::vector<u8> bytes = {u8(code), u8(code >> 8)};
        MsgEncodeArgs(GetFormat(code), args, bytes);
        Decode(bytes);
    }
    // Handles an encoded message.
    void Decode(const std::vector<u8>& bytes) {
        ASSERT(MsgDecoder(m_protocol, m_maxRecordSize).Decode(bytes, nullptr));
    }

    // Sends one of the messages in `tables` with random values. They fit the fields' types, but only a faulty server
    // would send most of them.
    void SendRandomMessage(const MsgTables& tables, CRandom& random) { Decode(MakeRandomMessage(tables, random)); }
    // Returns such a message. A third of the values identify the player, or the player's agent, group, inventory, party
    // or guild, in the practice world. `wildPercent` of the others are arbitrary. The rest are small numbers, which
    // usually identify existing objects.
    static std::vector<u8> MakeRandomMessage(const MsgTables& tables, CRandom& random, u32 wildPercent = 100) {
        const MsgFormat& format = tables.receive[random.NextU32() % tables.receive.size()].format;
        std::vector<u8> bytes = {u8(format.words[0]), u8(format.words[0] >> 8)};
        AddRandomFields(format.Fields(), random, wildPercent, bytes);
        return bytes;
    }

private:
    template <typename T>
    static void AddArg(std::vector<MsgArg>& args, const T& value) { args.push_back(MsgToArg(value)); }
    template <typename T>
    static void AddArg(std::vector<MsgArg>& args, const std::vector<T>& list) {
        args.insert(args.end(), {list.size(), reinterpret_cast<MsgArg>(list.data())});
    }

    const MsgFormat& GetFormat(u32 code) const {
        const MsgRecvEntry* entry = MsgProtocolGetRecvEntry(*m_protocol, code);
        ASSERT(entry);
        return entry->format;
    }

    static bool ChooseWild(CRandom& random, u32 wildPercent) {
        return wildPercent == 100 || random.NextU32() % 100 < wildPercent;
    }

    static u32 ChooseNumber(CRandom& random, u32 wildPercent) {
        // Numbers, flags and floats at which errors are likely, such as 100.0f, infinity and NaN
        static constexpr u32 wildNumbers[] = {0, 1, 1, 2, 2, 3, 3, 4, 5, 7, 8, 50, 51, 100, 0xFFFF, 0x7FFFFFFF,
                                              0xFFFFFFFF, 0x3F800000, 0x42C80000, 0xC2C80000, 0x7F800000, 0x7FC00000,
                                              0x20000001, 0x30000001, 0x3E8, 0x10000};
        static constexpr u32 smallLimits[] = {2, 2, 3, 4, 8, 24};
        static constexpr u32 ownNumbers[] = {SERVER_PLAYER,    SERVER_PLAYER_AGENT, SERVER_PLAYER_GROUP,
                                             SERVER_INVENTORY, SERVER_PARTY,        SERVER_GUILD};
        if (random.NextU32() % 3 == 0)
            return ownNumbers[random.NextU32() % std::size(ownNumbers)];
        if (ChooseWild(random, wildPercent))
            return random.NextU32() % 8 ? wildNumbers[random.NextU32() % std::size(wildNumbers)] : random.NextU32();
        const u32 limit = smallLimits[random.NextU32() % std::size(smallLimits)];
        return random.NextU32() % 4 ? random.NextU32() % limit : 1;
    }
    static u32 ChooseCount(CRandom& random, u32 wildPercent, u32 maximum) {
        constexpr u32 maxSmallCount = 8;
        const u32 limit = ChooseWild(random, wildPercent) ? maximum : std::min(maximum, maxSmallCount);
        return random.NextU32() % 4 ? random.NextU32() % (limit + 1) : 0;
    }

    // Appends a number with this many bytes. More than four repeat it.
    static void AddNumber(CRandom& random, u32 wildPercent, u32 size, std::vector<u8>& bytes) {
        const u32 value = ChooseNumber(random, wildPercent);
        for (u32 i = 0; i < size; ++i)
            bytes.push_back(u8(value >> (i % 4 * 8)));
    }

    static void AddRandomFields(std::span<const u32> fields, CRandom& random, u32 wildPercent, std::vector<u8>& bytes) {
        u32 count = 0;                              // from a field of type Count, for the Data after it
        const auto addNumbers = [&](u32 numberCount, u32 size) {
            for (u32 n = 0; n < numberCount; ++n)
                AddNumber(random, wildPercent, size, bytes);
        };
        for (size_t i = 0; i < fields.size(); ++i) {
            const u32 maximum = MsgFieldMaximum(fields[i]);
            switch (MsgFieldType(fields[i])) {
            case MsgType::Word: case MsgType::OneWord: addNumbers(1, 4); break;
            case MsgType::TwoWords: addNumbers(2, 4); break;
            case MsgType::ThreeWords: addNumbers(3, 4); break;
            case MsgType::Integer: case MsgType::Integer8: case MsgType::Blob: case MsgType::Blob9:
                addNumbers(1, maximum);
                break;
            case MsgType::Count:
                count = ChooseCount(random, wildPercent, maximum);
                bytes.insert(bytes.end(), {u8(count), u8(count >> 8)});
                break;
            case MsgType::Data: case MsgType::Data10: addNumbers(count, MsgFieldElementSize(fields[i - 1])); break;
            case MsgType::Text: {
                if (!ChooseWild(random, wildPercent / 2)) {         // a valid encoded string, which reaches the windows
                    const u32 textId = 0x100 + random.NextU32() % 1400;
                    bytes.insert(bytes.end(), {1, 0, u8(textId), u8(textId >> 8)});
                    break;
                }
                const u32 length = ChooseCount(random, wildPercent, maximum - 1);
                bytes.insert(bytes.end(), {u8(length), u8(length >> 8)});
                addNumbers(length, 2);
                break;
            }
            case MsgType::Rows: {
                const u32 rowCount = ChooseCount(random, wildPercent, maximum);
                bytes.push_back(u8(rowCount));
                for (u32 row = 0; row < rowCount; ++row)
                    AddRandomFields(fields.subspan(i + 1), random, wildPercent, bytes);
                return;
            }
            case MsgType::End: return;
            }
        }
    }

    PropTable* m_table = nullptr;
    MsgProtocol* m_protocol = nullptr;
    u32 m_maxRecordSize = 0;
    bool m_isClientConnected = false;
};
