/*
 * Checks the encoded form of strings, in which ids, argument tags and values are 16-bit units from
 * 0x100 upwards, and smaller units such as 1, 2 and 3 give the structure. The tests encode ids
 * with arguments, join and edit encoded strings, validate them, and replace player arguments. Each
 * one creates a TextFixture first if it calls more than the validation.
 */
#include "Tests/Engine/Text/TextFixture.h"

using std::u16string;

TEST(Text, EncodesIdsInServerFormat) {
    TextFixture fixture;
    // Numbers are written in base 0x7F00 with the highest digit first. Each digit is raised by
    // 0x100, and 0x8000 marks that another digit follows. For 40,000, the digits are 1 and 7,488,
    // which gives 0x8101 and 0x1E40.
    struct { u32 id; u16string encoded; } cases[] = {
        {0, u"\x100"}, {32'511, u"\x7FFF"}, {32'512, u"\x8101\x0100"}, {40'000, u"\x8101\x1E40"},
        {4'294'967'295, u"\x8104\x8908\x08FF"},
    };
    for (const auto& c : cases)
        EXPECT_EQ(TextEncodeId(c.id), c.encoded) << c.id;
}

TEST(Text, EncodesValuesAndConcatenatesStrings) {
    TextFixture fixture;
    const char16_t* number = TextEncodeIdArgs(TextIdNumber, {{TextNum1, 1}});
    const char16_t* plain = TextEncodeIdArgs(TextIdPlain, {{TextStr1, u"a[b]\\c\t"}});
    // Brackets and backslashes are escaped, and the tab is dropped. The literal is split after
    // \x107, because the "a" would otherwise count as another hexadecimal digit.
    EXPECT_EQ(plain, u16string(u"\x108\x107" u"a\\[b\\]\\\\c\x1"));
    EXPECT_EQ(TextAppendId(number, 2), u16string(u"\x104\x101\x101\x2\x102"));
    EXPECT_EQ(TextAppendId(u"", 2), u16string(u"\x102"));
    EXPECT_EQ(TextConcat(number, u"\x102"), u16string(u"\x104\x101\x101\x2\x102"));
    // A nested string ends with the unit 1, so that the next argument belongs to the outer string
    // again. The value 0 is still written, as 0x100.
    EXPECT_EQ(TextEncodeIdArgs(9, {{TextEncoded2, number}, {TextNum6, 0}}),
              u16string(u"\x109\x10B\x104\x101\x101\x1\x106\x100"));

    TArray<char16_t> array;
    TextAppendIdTo(array, 5);
    TextAppendCodedTo(array, number);
    // The unit 2 separates joined strings. Appending keeps what the array contains, while
    // TextEncodeIdTo below replaces it.
    EXPECT_EQ(TextAppendIdToArgs(array, 6, {{TextNum2, 7}}), u16string(u"\x105\x2\x104\x101\x101\x2\x106\x102\x107"));
    EXPECT_EQ(TextEncodeIdTo(array, 5), u16string(u"\x105"));
}

TEST(Text, ReplacingValuesKeepsEncryptionKey) {
    TextFixture fixture;
    // The units 0x8100 and 0x104 after the id are the key. Only the value 5 becomes 9, and the
    // string that was joined with the unit 2 is dropped.
    EXPECT_EQ(TextEncodeCodedArgs(u"\x8101\x109\x8100\x104\x101\x105\x2\x106", {{TextNum1, 9}}),
              u16string(u"\x8101\x109\x8100\x104\x101\x109"));
}

TEST(Text, RejectsMalformedStrings) {
    u16string deep(1, u'\x105'), tooDeep;
    // Wraps the string in 64 nested arguments, which is the deepest nesting that is accepted. One
    // more level has to be rejected.
    for (u32 i = 0; i < 64; ++i)
        deep = u"\x105\x10A" + deep + u"\x1";
    tooDeep = u"\x105\x10A" + deep + u"\x1";
    // Empty literals and empty nested strings are valid. Rejected are, among others, a number
    // whose last digit announces another one (0x8105), a literal without an end, and a value below
    // 0x100.
    struct { bool isValid; u16string encoded; } cases[] = {
        {true, u"\x105"}, {true, u"\x105\x10A\x3" u"ab\x1\x1"}, {true, u"\x105\x3\x1\x2\x106"},
        {true, u"\x105\x8100\x104\x101\x105"},
        {true, u"\x105\x10A\x1"}, {true, deep},
        {false, u""}, {false, u"\x3" u"a\x1"}, {false, u"\x2\x105"}, {false, u"\x105\x4"}, {false, u"\x105\x110\x105"},
        {false, u"\x105\x1"}, {false, u"\x105\x2"}, {false, u"\x8105"}, {false, u"\x105\x107" u"ab"},
        {false, u"\x105\x107\t\x1"},
        {false, u"\x105\x10A\x105"}, {false, u"\x105\x101\x10"}, {false, tooDeep}, {false, u"plain"},
    };
    for (const auto& c : cases)
        EXPECT_EQ(TextIsValidCoded(c.encoded.c_str()), c.isValid) << testing::PrintToString(c.encoded);
}

TEST(Text, ReplacesPlayerNumbersWithNames) {
    TextFixture fixture;
    // Player 5 has no name, which results in an empty literal argument. The name of player 6
    // becomes a nested string.
    const auto getName = [](u32 player) {
        return player == 5 ? nullptr : TextEncodeIdArgs(TextIdPlain, {{TextStr1, player == 6 ? u"Ann" : u"Bo"}});
    };
    // The number argument is also 6, but it is outside the range of player tags and has to stay
    // unchanged.
    const char16_t* encoded = TextEncodeIdArgs(9, {{TextPlayer1, 5}, {TextPlayer2, 6}, {TextNum1, 6}});
    EXPECT_EQ(TextMapArgs(encoded, TextPlayer1, TextPlayer3, getName),
              u16string(u"\x109\x107\x1\x10B\x108\x107" u"Ann\x1\x1\x101\x106"));
    // A callback result that isn't a valid encoded string turns the whole result into id 0.
    EXPECT_EQ(TextMapArgs(encoded, TextPlayer1, TextPlayer3, [](u32) { return u"bad"; }), u16string(u"\x100"));
}

TEST(Text, RefusesToEncodeEncryptedStrings) {
    TextFixture fixture;
    // Each bit stands for one id, so this marks id 9 alone. Encoding it gives id 0 with the
    // arguments kept, while id 10 is encoded as usual.
    const u32 secured[] = {1u << 9};
    TextSetStringTable(32, secured);
    EXPECT_EQ(TextEncodeIdArgs(9, {{TextNum1, 1}}), u16string(u"\x100\x101\x101"));
    EXPECT_EQ(TextEncodeId(10), u16string(u"\x10A"));
}
