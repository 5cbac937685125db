/*
 * Checks how much memory a decoded message needs at its largest, and that a malformed field
 * description ends the program instead of giving a size.
 */
#include "Net/Msg/MsgTable.h"

#include <gtest/gtest.h>

TEST(MsgFormat, RecordHasSpaceForMaximumSizes) {
    // A record starts with 4 bytes, as the message without fields shows. Small integers are
    // widened to 4 bytes each, so four of them give 4 + 16 = 20. A list adds a 4-byte count: 4 + 4
    // + 16 * 4 = 72.
    const struct { MsgRecvEntry message; u32 size; } cases[] = {
        {MsgIn<28>(), 4},
        {MsgIn<1, u8, u16, u32, MsgWord>(), 20},
        {MsgIn<1, MsgPair, MsgTriple>(), 24},
        {MsgIn<1, MsgText<32>>(), 68},
        {MsgIn<1, MsgList<u32, 16>>(), 72},
        {MsgIn<1, u64, MsgBlob<16>>(), 28},
        {MsgIn<1, MsgRows<11, u8, u8>>(), 4 + 4 + 12 * 8},
    };
    for (const auto& c : cases)
        EXPECT_EQ(MsgFormatRecordSize(c.message.format, 4096), c.size);
}

TEST(MsgFormatDeathTest, InvalidDescriptionEndsProgram) {
    constexpr u32 u8Field = MsgFieldCode(MsgType::Integer, 0, 1);
    constexpr u32 count = MsgFieldCode(MsgType::Count, 2, 16), data = MsgFieldCode(MsgType::Data, 0, 0);
    const std::vector<u32> invalidFormats[] = {
        {1, count},                                             // a Count without Data
        {1, count, u8Field, data},
        {1, data},
        {1, MsgFieldCode(MsgType::Text, 1, 33)},
        {1, MsgFieldCode(MsgType::Text, 1, 258)},               // 516 bytes
        {1, MsgFieldCode(MsgType::Integer, 0, 5)},
        {1, MsgFieldCode(MsgType::Rows, 0, 3)},                 // rows without fields
        {1, MsgFieldCode(MsgType::Rows, 0, 129), u8Field},
        {1, MsgFieldCode(MsgType::End, 0, 0)},
    };
    for (const auto& words : invalidFormats) {
        // The format only points into words, which must outlive it. EXPECT_EXIT runs the call in a
        // child process, so the exit does not end the test run.
        const MsgFormat format = {words.data(), u32(words.size())};
        EXPECT_EXIT(MsgFormatRecordSize(format, 512), testing::ExitedWithCode(1), "") << words[1];
    }
}
