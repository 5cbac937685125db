/*
 * Checks the client's message tables against bytes written by hand, and checks that unknown codes
 * and oversized lists are refused. A Reader registers the formats of one server type and one
 * direction, decodes the bytes and returns the resulting log text or "rejected". Formats that the
 * client sends are registered as receive entries, so the same decoder can read both directions.
 * All Readers use one protocol number, so a Reader has to be destroyed before the next is created.
 */
#include "Net/Conn/GameMsg.h"
#include "Net/Conn/GcAuthMsg.h"
#include "Practice/ServerText.h"
#include "Tests/Net/Bytes.h"

#include <gtest/gtest.h>

#include <set>

namespace {

// Decodes bytes with the client's tables, either as the client or as a server.
class Reader {
public:
    // The server is "auth" or "game", and the first letter decides which tables are used. The
    // direction is '<' for messages from the client and '>' for messages to it. Only the pointer
    // to the name is kept, so the string has to outlive the Reader.
    Reader(const char* server, char direction) : m_server(server), m_direction(direction) {
        const bool isAuth = m_server[0] == 'a', fromClient = direction == '<';
        for (const MsgTables* tables : isAuth ? AuthMsgAllTables() : GameMsgAllTables()) {
            std::vector<MsgRecvEntry> entries;
            for (const MsgRecvEntry& entry : tables->receive)
                if (!fromClient)
                    entries.push_back({entry.format, DescribeMessage});
            // What the client sends is what a server receives, so for '<' these formats take the
            // place of the receive entries.
            for (const MsgSendEntry& entry : tables->send)
                if (fromClient)
                    entries.push_back({entry.format, DescribeMessage});
            MsgProtocolRegister(PROTOCOL, 0, {{}, entries});
        }
        // Has to follow the registration of all tables, because a protocol that is in use refuses
        // further entries. The call also fills in maxRecordSize, which the decoders need.
        m_protocol = MsgProtocolAcquire(PROTOCOL, 0, &maxRecordSize);
    }
    ~Reader() {
        // The protocol counts as in use until it is released, so this comes before it is
        // unregistered.
        MsgProtocolRelease(m_protocol);
        MsgProtocolUnregister(PROTOCOL, 0);
    }

    // Returns the text that the practice servers log for the message.
    std::string Read(const std::string& bytes) {
        // Bytes that end within a message aren't an error for the decoder, so they give an empty
        // text here instead of the previous description.
        m_description.clear();
        // Codes from the client have their top bit set: 0980 on the wire is 0x8009, which is
        // message 9. The flag tells the decoder to expect that.
        MsgDecoder decoder(m_protocol, maxRecordSize, m_direction == '<' ? MsgFromClient : 0);
        const std::span<const u8> data(reinterpret_cast<const u8*>(bytes.data()), bytes.size());
        return decoder.Decode(data, this) ? m_description : "rejected";
    }

    u32 maxRecordSize;

private:
    // The first word of a record is the code of the message, which leads back to its format. The
    // user pointer is the Reader that Read passes to Decode, since a static function has no object
    // of its own.
    static bool DescribeMessage(const u32* record, void* user) {
        Reader& reader = *static_cast<Reader*>(user);
        const MsgFormat& format = MsgProtocolGetRecvEntry(*reader.m_protocol, record[0])->format;
        reader.m_description = ServerDescribeMessage(reader.m_server, reader.m_direction, format, record);
        return true;
    }

    static constexpr u32 PROTOCOL = 0xC0;
    const char* const m_server;
    const char m_direction;
    MsgProtocol* m_protocol;
    std::string m_description;
};

std::string Repeat(const char* digits, u32 count) {
    std::string text;
    for (u32 i = 0; i < count; ++i)
        text += digits;
    return text;
}
const std::string ID = Repeat("AB", 16);
// A string is a 16-bit length and then its UTF-16 units, each with the low byte first: 3, 0x41,
// 0x64, 0x61.
const std::string NAME = "0300 4100 6400 6100";                     // "Ada"

}  // namespace

// The client and the practice servers use the same tables, so they would agree even on a wrong format. These bytes were
// written by hand.
TEST(WireFormat, MessagesMatchHandwrittenBytes) {
    // Numbers have their low byte first: in the system version, 06007217 is 0x17720006, or
    // 393347078. In the load map message, 340F0400 is 0x00040F34, or 266036, while 0000803F and
    // 000000C0 are the floats 1 and -2. Blocks of bytes are described by their length alone, so a
    // wrong byte within one wouldn't be noticed.
    const struct { const char* server; char direction; std::string bytes; const char* description; } cases[] = {
        {"auth", '<', "0080 FBFF0000", "auth <   0 heartbeat           65531"},
        {"auth", '<', "0180 0200 6D00 6500 0000", "auth <   1 introduction        \"me\", \"\""},
        {"auth", '<', "0280 DA8F0000" + ID, "auth <   2 build               36826, <16 bytes>"},
        {"auth", '<', "0780 05000000" + NAME, "auth <   7 delete character    5, \"Ada\""},
        {"auth", '<', "0980 05000000" + NAME + "0200 0102", "auth <   9 create character    5, \"Ada\", <2 bytes>"},
        {"auth", '<', "0A80 05000000" + NAME, "auth <  10 play character      5, \"Ada\""},
        {"auth", '<', "0B80 05000000 01000000 02000000 1C030000", "auth <  11 district counts     5, 1, 2, 796"},
        {"auth", '<', "0D80 00000000", "auth <  13 log out             0"},
        {"auth", '<', "0E80 01000000", "auth <  14 online status       1"},
        {"auth", '<', "0F80 5C00" + Repeat("00", 92) + ID, "auth <  15 system information  <92 bytes>, <16 bytes>"},
        {"auth", '<', "1380 06007217 08000000", "auth <  19 system version      393347078, 8"},
        {"auth", '<', "1680 03000000", "auth <  22 language            3"},
        {"auth", '<', "2080 05000000 0200 0800", "auth <  32 preferences         5, <2 bytes>"},
        {"auth", '<', "2180 05000000 02000000", "auth <  33 preferences size    5, 2"},
        {"auth", '<', "2380 78563412", "auth <  35 chat filter check   305419896"},
        {"auth", '<', "2580 05000000 02000000 00000000 00000000 00000000" + ID,
         "auth <  37 enter map           5, 2, 0, 0, 0, <16 bytes>"},
        {"auth", '<', "2980 05000000 01000000 1C030000 00000000 FEFFFFFF 00000000",
         "auth <  41 enter map           5, 1, 796, 0, 4294967294, 0"},
        {"auth", '<', "3880 05000000" + ID + ID + NAME + "0000",
         "auth <  56 log in              5, <16 bytes>, <16 bytes>, \"Ada\", \"\""},

        {"auth", '>', "0100 78563412 00000000 00000000 00000000", "auth >   1 hello               305419896, 0, 0, 0"},
        {"auth", '>', "0300 05000000 1A000000", "auth >   3 result              5, 26"},
        {"auth", '>', "0700 05000000" + ID + "00000000" + NAME + "0100 06",
         "auth >   7 character           5, <16 bytes>, 0, \"Ada\", <1 bytes>"},
        {"auth", '>', "0900 05000000 01000000 02000000" + Repeat("00", 24) + "07000000",
         "auth >   9 game server         5, 1, 2, <24 bytes>, 7"},
        {"auth", '>', "1100 05000000 00000000 00000000 3F00000000000000 0000000000000000" + ID + ID +
         "00000000 0400 01000200 11 00000000",
         "auth >  17 account             5, 0, 0, <8 bytes>, <8 bytes>, <16 bytes>, <16 bytes>, 0, <4 bytes>, 17, 0"},
        {"auth", '>', "1600 05000000 0200 0800", "auth >  22 preferences         5, <2 bytes>"},
        {"auth", '>', "1700 0000", "auth >  23 chat filter         <0 bytes>"},
        {"auth", '>', "1A00 05000000 02 0003 0104", "auth >  26 district counts     5, [(0, 3)(1, 4)]"},

        {"game", '<', "0980", "game <   9 leave game          "},
        {"game", '<', "0B80 28000000", "game <  11 report frame time   40"},
        {"game", '<', "8D80", "game < 141 map loaded          "},
        {"game", '>', "0B00 07000000", "game >  11 disconnect          7"},
        {"game", '>', "0C00", "game >  12 request frame time  "},
        {"game", '>', "0D00 50000000", "game >  13 latency             80"},
        {"game", '>', "7301 02", "game > 371 instance flags      2"},
        {"game", '>', "9701 340F0400 0000803F 000000C0 0100 00 00",
         "game > 407 load map            266036, 1, -2, 1, 0, 0"},
        {"game", '>', "9B01 01000000 1C03 01 01000000 00 00", "game > 411 instance            1, 796, 1, 1, 0, 0"},
    };
    std::unique_ptr<Reader> reader;
    std::string readerType;
    for (const auto& c : cases) {
        // The cases are grouped by this key, such as "auth<", so only four Readers are set up for
        // the whole list.
        const std::string neededType = std::string(c.server) + c.direction;
        if (neededType != readerType) {
            reader.reset();                         // before the next one, because they use the same protocol
            reader = std::make_unique<Reader>(c.server, c.direction);
            readerType = neededType;
        }
        EXPECT_EQ(reader->Read(Bytes(c.bytes)), c.description) << c.bytes;
    }
}

TEST(WireFormat, RejectsUnknownCodesAndTooManyElements) {
    Reader game("game", '>');
    // In the first two cases the count is the byte 40 or 41, which is 64 or 65 rows. Code 0x0167
    // allows three elements, so a count of 4 fails. The last case fails although the server has a
    // message 13, because the client's flag is set in the code.
    const struct { std::string bytes; bool isValid; } cases[] = {
        {"1A00 0100 00 40" + Repeat("00000000", 64), true},     // 64 rows are the maximum
        {"1A00 0100 00 41" + Repeat("00000000", 65), false},
        {"6701 0100 00000000 0300" + Repeat("00000000", 3), true},
        {"6701 0100 00000000 0400" + Repeat("00000000", 4), false},
        {"0D80 00000000", false},
    };
    for (const auto& c : cases)
        EXPECT_EQ(game.Read(Bytes(c.bytes)) != "rejected", c.isValid) << c.bytes;

    std::set<u32> codes;
    for (const MsgTables* tables : GameMsgAllTables())
        for (const MsgRecvEntry& entry : tables->receive)
            codes.insert(entry.format.words[0]);
    // Goes one past the highest known code, so the end of the table is covered as well as the
    // gaps. The code is written low byte first, as on the wire: 371 would be 73 01.
    for (u32 code = 0; code <= *codes.rbegin() + 1; ++code) {
        if (!codes.contains(code)) {
            EXPECT_EQ(game.Read({char(code), char(code >> 8)}), "rejected") << code;
        }
    }
}
