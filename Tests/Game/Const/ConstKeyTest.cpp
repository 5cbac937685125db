#include "Game/Const/ConstKey.h"

#include "Engine/Text/Text.h"

#include <gtest/gtest.h>

#include <string>

using std::u16string;

TEST(ConstKey, NamesKeysAndCommands) {
    struct { u32 code; u16string name; } cases[] = {
        {9, TextEncodeId(1530)},
        {32, TextEncodeIdArgs(1553, {{TextNum1, 1}})},
        {43, TextEncodeIdArgs(1553, {{TextNum1, 12}})},
        {95, TextEncodeIdArgs(1584, {{TextNum1, 0}})},
        {106, TextEncodeId(1586)},
        {111, TextEncodeIdArgs(1587, {{TextNum1, 5}})},
        {115, TextEncodeId(1591)},
        {116, TextEncodeId(1)},
        {128, TextEncodeId(1417)},
        {132, TextEncodeIdArgs(1421, {{TextNum1, 4}})},
    };
    for (const auto& c : cases)
        EXPECT_EQ(ConstKeyGetName(c.code), c.name) << c.code;
    EXPECT_EQ(ConstKeyGetCommandName(129), u16string(TextEncodeIdArgs(1422, {{TextNum1, 1}})));
    // The names contain the numbers of the twelfth party member, and of the last hero's last skill.
    EXPECT_NE(u16string(ConstKeyGetName(201)).find(u"\x101\x10C"), u16string::npos);
    EXPECT_NE(u16string(ConstKeyGetName(293)).find(u"\x101\x108\x102\x107"), u16string::npos);
}

TEST(ConstKeyDeathTest, RejectsCodesBetweenKeysAndCommands) {
    EXPECT_EXIT(ConstKeyGetName(117), testing::ExitedWithCode(1), "");
}
