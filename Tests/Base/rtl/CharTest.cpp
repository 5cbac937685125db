/*
 * Looks up a table of characters in both functions, where -1 means no range. Neighbours such as
 * 0xFFE6 (range 16) and 0xFFE7 (none) show where a range ends.
 */
#include "Base/rtl/Char.h"

#include <gtest/gtest.h>

TEST(Char, RecognizesLettersAndFindsUnicodeRanges) {
    struct { u32 character; s32 range; bool isLetter; } cases[] = {
        {0x41, 1, true},    {0x30, 1, false},    {0xA0, -1, false},   {0xD7, 2, true},      {0x4E00, 11, true},
        {0xFFE6, 16, false}, {0xFFE7, -1, false}, {0xFF5B, 14, false}, {0xFA6A, 13, false}, {0, 0, false},
    };
    for (const auto& c : cases) {
        EXPECT_EQ(CharRangeIndex(c.character), c.range) << c.character;
        EXPECT_EQ(CharIsLetter(c.character), c.isLetter) << c.character;
    }
}
