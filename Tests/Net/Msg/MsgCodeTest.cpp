#include "Net/Msg/MsgTable.h"
#include "Tests/Net/Bytes.h"

#include <gtest/gtest.h>

namespace {

std::string s_heard;

void Hear(const std::string& line) { s_heard += line + "\n"; }
std::string Text(const char16_t* text) { return StrToUtf8(text); }

void OnNumbers(u32 a, u32 b, u32 c, f32 d) { Hear(StrFormat("numbers %u %u %u %g", a, b, c, d)); }
void OnPlaces(const MsgPair& a, const MsgTriple& b, MsgPoint c) {
    Hear(StrFormat("places %g %g, %g %g %g, %g %g on %u", a.x, a.y, b.x, b.y, b.z, c.x, c.y, c.plane));
}
void OnTexts(const char16_t* a, std::span<const u16> b, u64 c) {
    Hear(StrFormat("texts '%s' %u:%u %llx", Text(a).c_str(), u32(b.size()), b.empty() ? 0 : u32(b.back()), c));
}
void OnRows(u32 id, MsgRowList<u8, MsgText<4>> rows) {
    std::string line = StrFormat("rows of %u", id);
    for (auto [number, text] : rows)
        line += StrFormat(" %u%s", number, Text(text).c_str());
    Hear(line);
}
bool OnOwner(std::string* owner) {
    Hear("owner " + *owner);
    return *owner != "refuses";
}

constexpr u32 PROTOCOL = 100;
constexpr MsgOut<1, u8, u16, u32, f32> Numbers;
constexpr MsgOut<2, MsgPair, MsgTriple, MsgPoint> Places;
constexpr MsgOut<3, MsgText<6>, MsgList<u16, 4>, u64> Texts;
constexpr MsgOut<4, u32, MsgRows<3, u8, MsgText<4>>> Rows;
constexpr MsgSendEntry Send[] = {Numbers, Places, Texts, Rows, MsgOut<5>()};
constexpr MsgRecvEntry Receive[] = {
    MsgIn<1, u8, u16, u32, f32>::To<OnNumbers>,
    MsgIn<2, MsgPair, MsgTriple, MsgPoint>::To<OnPlaces>,
    MsgIn<3, MsgText<6>, MsgList<u16, 4>, u64>::To<OnTexts>,
    MsgIn<4, u32, MsgRows<3, u8, MsgText<4>>>::To<OnRows>,
    MsgIn<5>::To<OnOwner>,
    MsgIn<6, u32>(),
};

class MsgCode : public testing::Test {
protected:
    MsgCode() {
        MsgProtocolRegister(PROTOCOL, 0, {Send, Receive});
        protocol = MsgProtocolAcquire(PROTOCOL, 0, &largest);
        s_heard.clear();
    }
    ~MsgCode() {
        MsgProtocolRelease(protocol);
        MsgProtocolUnregister(PROTOCOL, 0);
    }
    MsgProtocol* protocol;
    u32 largest;
    std::string owner = "Ann";
};

// Every kind of field, byte by byte.
const std::string Stream = Bytes(R"(
    0100 FF FEFF 04030201 0000C03F
    0200 0000803F 00000040  00004040 00008040 0000A040  0000C0BF 00000000 0700
    0300 0500 4100 4200 4300 4400 4500  0400 0100 0200 0300 FFFF  8877665544332211
    0300 0000  0000  0000000000000000
    0400 09000000 02  01 0100 5800  02 0300 590059005900
    0400 0A000000 00
    0600 EEEEEEEE
    0500
)");
const char* const Heard =
    "numbers 255 65534 16909060 1.5\n"
    "places 1 2, 3 4 5, -1.5 0 on 7\n"
    "texts 'ABCDE' 4:65535 1122334455667788\n"
    "texts '' 0:0 0\n"
    "rows of 9 1X 2YYY\n"
    "rows of 10\n"
    "owner Ann\n";

std::span<const u8> AsBytes(std::string_view text) { return {reinterpret_cast<const u8*>(text.data()), text.size()}; }

}  // namespace

TEST_F(MsgCode, AStreamMeansTheSameHoweverItIsCut) {
    for (size_t step = 1; step <= Stream.size(); ++step) {
        for (size_t first = 0; first < step; ++first) {
            s_heard.clear();
            MsgDecoder decoder(protocol, largest);
            for (size_t at = 0, end = first; at < Stream.size(); at = end, end += step) {
                end = std::min(end, Stream.size());
                ASSERT_TRUE(decoder.Decode(AsBytes(std::string_view(Stream).substr(at, end - at)), &owner));
            }
            ASSERT_EQ(s_heard, Heard) << first << " bytes, then " << step << " at a time";
        }
    }
}

TEST_F(MsgCode, ABrokenStreamEnds) {
    const struct { const char* stream; const char* heard; } cases[] = {
        {"0700", ""},                                                   // no such message
        {"0180", ""},                                                   // the client's mark
        {"0500 0700", "owner Ann\n"},
        {"0300 0600", ""},                                              // a text longer than its room
        {"0300 0000 0500", ""},                                         // five of four
        {"0400 09000000 04", ""},
    };
    for (const auto& c : cases) {
        s_heard.clear();
        MsgDecoder decoder(protocol, largest);
        EXPECT_FALSE(decoder.Decode(AsBytes(Bytes(c.stream)), &owner)) << c.stream;
        EXPECT_EQ(s_heard, c.heard);
    }
    owner = "refuses";
    MsgDecoder decoder(protocol, largest);
    EXPECT_FALSE(decoder.Decode(AsBytes(Bytes("0500 0500")), &owner));
    EXPECT_EQ(s_heard, "owner refuses\n");
}

TEST_F(MsgCode, ArgumentsAndRecordsBecomeTheSameBytes) {
    auto address = [](const void* data) { return MsgArg(data); };
    const u16 list[] = {1, 0xFFFF};
    const u64 mask = 0x1122334455667788;
    const MsgArg texts[] = {3, address(u"AB"), 2, address(list), address(&mask)};
    const MsgArg rows[] = {4, 9, 2, 1, address(u"X"), 0xABCDEF02, address(u"")};    // of a u8 the low byte counts
    const MsgArg places[] = {2, 0x3F800000, 0, 1, 2, 3, 4, 5, 0xFFFF0007};
    const struct { std::span<const MsgArg> words; const char* bytes; std::vector<u32> record; } cases[] = {
        {texts, "0200 4100 4200 0200 0100 FFFF 8877665544332211",
         {3, 0x00420041, 0, 0, 2, 0xFFFF0001, 0, 0x55667788, 0x11223344}},
        {rows, "09000000 02 01 0100 5800 02 0000", {4, 9, 2, 1, 0x58, 0, 0xABCDEF02, 0, 0, 0, 0, 0}},
        {places, "0000803F 00000000 01000000 02000000 03000000 04000000 05000000 0700",
         {2, 0x3F800000, 0, 1, 2, 3, 4, 5, 0xFFFF0007}},
    };
    for (const auto& c : cases) {
        const MsgFormat& format = MsgProtocolGetSendEntry(*protocol, u32(c.words[0])).format;
        std::vector<u8> fromArgs, fromRecord;
        MsgEncodeArgs(format, c.words, fromArgs);
        MsgEncodeRecord(format, c.record.data(), u32(c.record.size() * 4), fromRecord);
        EXPECT_EQ(Hex({fromArgs.begin(), fromArgs.end()}), Hex(Bytes(c.bytes)));
        EXPECT_EQ(Hex({fromRecord.begin(), fromRecord.end()}), Hex(Bytes(c.bytes)));
    }
}

using MsgCodeDeathTest = MsgCode;
TEST_F(MsgCodeDeathTest, TheProgramSendsWhatIsDescribed) {
    std::vector<u8> out;
    const MsgFormat& format = MsgProtocolGetSendEntry(*protocol, 1).format;
    const u32 record[6] = {1, 2, 3, 4, 5, 6};
    EXPECT_EXIT(MsgEncodeRecord(format, record, 24, out), testing::ExitedWithCode(1), "");
    EXPECT_EXIT(MsgEncodeRecord(format, record, 16, out), testing::ExitedWithCode(1), "");
    EXPECT_EXIT(MsgProtocolGetSendEntry(*protocol, 77), testing::ExitedWithCode(1), "");
    EXPECT_EXIT(MsgProtocolRegister(PROTOCOL, 0, {}), testing::ExitedWithCode(1), "");     // it is in use
    EXPECT_EXIT(MsgProtocolRegister(PROTOCOL + 1, 0, {{}, std::array{Receive[0], Receive[0]}}),
                testing::ExitedWithCode(1), "code 1");
}
