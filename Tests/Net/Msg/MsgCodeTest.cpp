/*
 * Checks the conversion of messages between packed bytes, records of 32-bit words and the
 * arguments of typed handlers. The fixture registers one table of formats for each test. For
 * decoding, the handlers append lines to s_log, which is compared with the expected text; for
 * encoding, the bytes are compared with handwritten ones. The log is shared, so a test that
 * decodes repeatedly clears it before each run. Invalid streams make Decode return false, while
 * wrong use by the program itself ends the process.
 */
#include "Net/Msg/MsgTable.h"
#include "Tests/Net/Bytes.h"

#include <gtest/gtest.h>

namespace {

std::string s_log;                          // a line for each message that a handler has received

void Log(const std::string& line) { s_log += line + "\n"; }
std::string ToUtf8(const char16_t* text) { return StrToUtf8(text); }

void OnNumbers(u32 a, u32 b, u32 c, f32 d) { Log(StrFormat("numbers %u %u %u %g", a, b, c, d)); }
void OnPoints(const MsgPair& a, const MsgTriple& b, MsgPoint c) {
    Log(StrFormat("points %g %g, %g %g %g, %g %g on %u", a.x, a.y, b.x, b.y, b.z, c.x, c.y, c.plane));
}
void OnTexts(const char16_t* a, std::span<const u16> b, u64 c) {
    // The list may be empty, and back() needs at least one element.
    Log(StrFormat("texts '%s' %u:%u %llx", ToUtf8(a).c_str(), u32(b.size()), b.empty() ? 0 : u32(b.back()), c));
}
void OnRows(u32 id, MsgRowList<u8, MsgText<4>> rows) {
    std::string line = StrFormat("rows of %u", id);
    for (auto [number, text] : rows)
        line += StrFormat(" %u%s", number, ToUtf8(text).c_str());
    Log(line);
}
// Receives the pointer that the caller gave to Decode. A result of false makes Decode stop and
// fail.
bool OnOwner(std::string* owner) {
    Log("owner " + *owner);
    return *owner != "refuses";
}

constexpr u32 PROTOCOL = 100;
constexpr MsgOut<1, u8, u16, u32, f32> Numbers;
constexpr MsgOut<2, MsgPair, MsgTriple, MsgPoint> Points;
// The size of a text includes its terminator: five characters fit into MsgText<6>, and a length of
// 6 is rejected. The size of a list is the number of elements, so all four may be used.
constexpr MsgOut<3, MsgText<6>, MsgList<u16, 4>, u64> Texts;
constexpr MsgOut<4, u32, MsgRows<3, u8, MsgText<4>>> Rows;
constexpr MsgSendEntry Send[] = {Numbers, Points, Texts, Rows, MsgOut<5>()};
// The fields have to match those of the send entries with the same code. Message 6 has no handler:
// its field is still read, so that the next message is found, but nothing is logged.
constexpr MsgRecvEntry Receive[] = {
    MsgIn<1, u8, u16, u32, f32>::To<OnNumbers>,
    MsgIn<2, MsgPair, MsgTriple, MsgPoint>::To<OnPoints>,
    MsgIn<3, MsgText<6>, MsgList<u16, 4>, u64>::To<OnTexts>,
    MsgIn<4, u32, MsgRows<3, u8, MsgText<4>>>::To<OnRows>,
    MsgIn<5>::To<OnOwner>,
    MsgIn<6, u32>(),
};

class MsgCodeTest : public testing::Test {
protected:
    MsgCodeTest() {
        MsgProtocolRegister(PROTOCOL, 0, {Send, Receive});
        protocol = MsgProtocolAcquire(PROTOCOL, 0, &maxRecordSize);
        s_log.clear();
    }
    ~MsgCodeTest() {
        // The protocol is in use until this call, so it has to come before the protocol is
        // unregistered.
        MsgProtocolRelease(protocol);
        MsgProtocolUnregister(PROTOCOL, 0);
    }
    MsgProtocol* protocol;
    u32 maxRecordSize;
    std::string owner = "Ann";
};

// Messages with all types of fields, and what their handlers log.
const std::string STREAM = Bytes(R"(
    0100 FF FEFF 04030201 0000C03F
    0200 0000803F 00000040  00004040 00008040 0000A040  0000C0BF 00000000 0700
    0300 0500 4100 4200 4300 4400 4500  0400 0100 0200 0300 FFFF  8877665544332211
    0300 0000  0000  0000000000000000
    0400 09000000 02  01 0100 5800  02 0300 590059005900
    0400 0A000000 00
    0600 EEEEEEEE
    0500
)");
// The bytes 04030201 are the number 0x01020304, or 16909060. Message 6 is in the stream but has no
// line here.
const char* const EXPECTED_LOG =
    "numbers 255 65534 16909060 1.5\n"
    "points 1 2, 3 4 5, -1.5 0 on 7\n"
    "texts 'ABCDE' 4:65535 1122334455667788\n"
    "texts '' 0:0 0\n"
    "rows of 9 1X 2YYY\n"
    "rows of 10\n"
    "owner Ann\n";

// This is only a view, so the text has to outlive it. A temporary string from Bytes lasts until
// the end of the whole expression, which is long enough for a call of Decode.
std::span<const u8> AsBytes(std::string_view text) { return {reinterpret_cast<const u8*>(text.data()), text.size()}; }

}  // namespace

TEST_F(MsgCodeTest, DecodesStreamInPiecesOfAnySize) {
    for (size_t step = 1; step <= STREAM.size(); ++step) {
        for (size_t first = 0; first < step; ++first) {
            s_log.clear();
            MsgDecoder decoder(protocol, maxRecordSize);
            // The first piece has a length of its own, which shifts all later cuts: with a step of
            // 4 and a first piece of 1, the pieces end at 1, 5, 9 and so on. The first piece may
            // also be empty. The decoder has to keep an unfinished message from one call to the
            // next.
            for (size_t begin = 0, end = first; begin < STREAM.size(); begin = end, end += step) {
                end = std::min(end, STREAM.size());
                ASSERT_TRUE(decoder.Decode(AsBytes(std::string_view(STREAM).substr(begin, end - begin)), &owner));
            }
            ASSERT_EQ(s_log, EXPECTED_LOG) << first << " bytes, then " << step << " at a time";
        }
    }
}

TEST_F(MsgCodeTest, RejectsInvalidStreams) {
    // In the third case the first message is handled before the second one fails, so its line
    // stays in the log. The fourth and fifth end right after a count, so the count alone must
    // cause the rejection, before any of the elements arrive.
    const struct { const char* stream; const char* log; } cases[] = {
        {"0700", ""},                                                   // unknown code
        {"0180", ""},                                                   // the client's flag
        {"0500 0700", "owner Ann\n"},
        {"0300 0600", ""},                                              // a string that is too long
        {"0300 0000 0500", ""},                                         // five elements, but four are the maximum
        {"0400 09000000 04", ""},
    };
    for (const auto& c : cases) {
        s_log.clear();
        MsgDecoder decoder(protocol, maxRecordSize);
        EXPECT_FALSE(decoder.Decode(AsBytes(Bytes(c.stream)), &owner)) << c.stream;
        EXPECT_EQ(s_log, c.log);
    }
    // The stream has two messages but only one line is logged, so a refusal also stops the
    // messages after it.
    owner = "refuses";
    MsgDecoder decoder(protocol, maxRecordSize);
    EXPECT_FALSE(decoder.Decode(AsBytes(Bytes("0500 0500")), &owner));
    EXPECT_EQ(s_log, "owner refuses\n");
}

TEST_F(MsgCodeTest, EncodesArgumentsAndRecordsAlike) {
    auto addressOf = [](const void* data) { return MsgArg(data); };
    const u16 list[] = {1, 0xFFFF};
    const u64 mask = 0x1122334455667788;
    // A list takes two arguments, its count and its address, and a 64-bit number is passed by
    // address.
    const MsgArg texts[] = {3, addressOf(u"AB"), 2, addressOf(list), addressOf(&mask)};
    const MsgArg rows[] = {4, 9, 2, 1, addressOf(u"X"), 0xABCDEF02, addressOf(u"")};    // only the low byte is sent
    const MsgArg points[] = {2, 0x3F800000, 0, 1, 2, 3, 4, 5, 0xFFFF0007};
    // The expected bytes start after the code, which the encoders don't write. A record reserves
    // the full size of each field: the text "AB" takes three words for its six units, and the list
    // takes two words for its four elements, although only the used part is sent.
    const struct { std::span<const MsgArg> args; const char* bytes; std::vector<u32> record; } cases[] = {
        {texts, "0200 4100 4200 0200 0100 FFFF 8877665544332211",
         {3, 0x00420041, 0, 0, 2, 0xFFFF0001, 0, 0x55667788, 0x11223344}},
        {rows, "09000000 02 01 0100 5800 02 0000", {4, 9, 2, 1, 0x58, 0, 0xABCDEF02, 0, 0, 0, 0, 0}},
        {points, "0000803F 00000000 01000000 02000000 03000000 04000000 05000000 0700",
         {2, 0x3F800000, 0, 1, 2, 3, 4, 5, 0xFFFF0007}},
    };
    for (const auto& c : cases) {
        const MsgFormat& format = MsgProtocolGetSendEntry(*protocol, u32(c.args[0])).format;
        std::vector<u8> fromArgs, fromRecord;
        MsgEncodeArgs(format, c.args, fromArgs);
        MsgEncodeRecord(format, c.record.data(), u32(c.record.size() * 4), fromRecord);
        EXPECT_EQ(Hex({fromArgs.begin(), fromArgs.end()}), Hex(Bytes(c.bytes)));
        EXPECT_EQ(Hex({fromRecord.begin(), fromRecord.end()}), Hex(Bytes(c.bytes)));
    }
}

using MsgCodeDeathTest = MsgCodeTest;
TEST_F(MsgCodeDeathTest, MessagesMustMatchTheirDescription) {
    std::vector<u8> encoded;
    const MsgFormat& format = MsgProtocolGetSendEntry(*protocol, 1).format;
    // Message 1 takes five words, one for the code and one for each field, however small. That is
    // 20 bytes, so both 24 and 16 are refused.
    const u32 record[6] = {1, 2, 3, 4, 5, 6};
    EXPECT_EXIT(MsgEncodeRecord(format, record, 24, encoded), testing::ExitedWithCode(1), "");
    EXPECT_EXIT(MsgEncodeRecord(format, record, 16, encoded), testing::ExitedWithCode(1), "");
    EXPECT_EXIT(MsgProtocolGetSendEntry(*protocol, 77), testing::ExitedWithCode(1), "");
    EXPECT_EXIT(MsgProtocolRegister(PROTOCOL, 0, {}), testing::ExitedWithCode(1), "");     // it is in use
    // This protocol number isn't in use, so the failure must come from the code that occurs twice.
    EXPECT_EXIT(MsgProtocolRegister(PROTOCOL + 1, 0, {{}, std::array{Receive[0], Receive[0]}}),
                testing::ExitedWithCode(1), "code 1");
}
