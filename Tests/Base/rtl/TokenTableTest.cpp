/*
 * Tests a table that maps words to numbers, either for a whole text or for the start of one. Case
 * is ignored.
 */
#include "Base/rtl/TokenTable.h"

#include <gtest/gtest.h>

TEST(TokenTable, FindsWholeWordsAndPrefixes) {
    const TokenTable::Token tokens[] = {{u"me", 1}, {u"msg", 2}, {u"emote", 3}};
    TokenTable table;
    table.Init(tokens);
    struct { const char16_t* text; s32 wordValue, prefixValue; size_t prefixLength; } cases[] = {
        {u"MSG", 2, 2, 3}, {u"ms", -1, -1, 0}, {u"msg hello", -1, 2, 3}, {u"messages", -1, 1, 2}, {u"mx", -1, -1, 0},
        {u"", -1, -1, 0},
    };
    // Without a match the value is -1 and the cursor doesn't move. A prefix need not end at a word
    // boundary: "messages" matches "me" and the cursor moves by 2.
    for (const auto& c : cases) {
        s32 value;
        EXPECT_EQ(table.Find(c.text, &value), c.wordValue != -1);
        EXPECT_EQ(value, c.wordValue);
        const char16_t* cursor = c.text;
        EXPECT_EQ(table.MatchPrefix(&cursor, &value), c.prefixValue != -1);
        EXPECT_EQ(value, c.prefixValue);
        EXPECT_EQ(cursor, c.text + c.prefixLength);
    }
}
