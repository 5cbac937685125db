/*
 * Tests the text functions for 8-bit and 16-bit characters: copying, comparing, searching,
 * hashing, parsing, formatting, splitting and conversion to and from UTF-8. Most cases are tables
 * of input and expected output that concentrate on the limits. Buffer sizes include the
 * terminator, and parsers and tokenizers report through a pointer how far they have read.
 */
#include "Base/rtl/Str.h"

#include <cmath>
#include <gtest/gtest.h>

TEST(Str, CopyingTruncatesAndTerminates) {
    char text[16] = "xxxxxxx";
    // A size of 0 leaves no room even for the terminator, so nothing is written.
    StrCopy(text, "abcdef", 0);
    EXPECT_STREQ(text, "xxxxxxx");
    StrCopy(text, "abcdef", 4);
    EXPECT_STREQ(text, "abc");
    // Only one more character fits into 5. The result points to the new terminator, where a
    // further append could continue.
    EXPECT_EQ(StrAppend(text, "def", 5), text + 4);
    EXPECT_STREQ(text, "abcd");
    char16_t wide[] = u"MiXed \u00C9";
    StrLowerW(wide, std::size(wide));
    EXPECT_EQ(std::u16string(wide), u"mixed \u00C9");
}

TEST(Str, ComparesText) {
    EXPECT_EQ(StrCompareN("Abc", "abc"), -1);
    EXPECT_EQ(StrCompareNI("Abc", "abc"), 0);
    EXPECT_EQ(StrCompareN("abX", "abY", 2), 0);
    EXPECT_EQ(StrCompareN("ab", "abc"), -1);
    // 8-bit characters are compared as signed numbers, so \xE9 is -23 and comes before 'a'. 16-bit
    // characters are unsigned and give the opposite order.
    EXPECT_EQ(StrCompareN("\xE9", "a"), -1);
    EXPECT_EQ(StrCompareNW(u"\u00E9", u"a"), 1);
}

TEST(Str, FindsTextAndCharacters) {
    const char* text = "abcabc";
    EXPECT_EQ(StrFind(text, ""), text);
    EXPECT_EQ(StrFind(text, "ca"), text + 2);
    EXPECT_EQ(StrFind("abc", "cd"), nullptr);
    EXPECT_EQ(StrFindI(text, "CA"), text + 2);
    // The 'c' is at index 2, just behind the two characters that are searched.
    EXPECT_EQ(StrFindCharN(text, 'c', 2), nullptr);
    EXPECT_EQ(StrFindCharN(text, 'x'), nullptr);
    EXPECT_EQ(StrFindCharRev(text, 'b'), text + 4);
}

// Only 0xC9 and 'Z' have a lower-case form here; the other three codes must stay as they are.
TEST(Str, ConvertsAccentedLettersToLowerCase) {
    struct { char16_t from, to; } cases[] = {{0xC9, 0xE9}, {'Z', 'z'}, {0xD8, 0xD8}, {0xD7, 0xD7}, {0xDE, 0xDE}};
    for (const auto& c : cases)
        EXPECT_EQ(StrCharToLowerW(c.from), c.to) << int(c.from);
}

TEST(Str, HashesTextWithAndWithoutCase) {
    EXPECT_EQ(StrHash(""), 0x325D1EAEu);
    EXPECT_EQ(StrHashIW(u"abc"), StrHashIW(u"ABC"));
    EXPECT_NE(StrHashW(u"abc"), StrHashW(u"ABC"));
    // With a limit of 3 the hash must not depend on the fourth character.
    EXPECT_EQ(StrHashW(u"abcd", 3), StrHashW(u"abc"));
    EXPECT_NE(StrHash("\xE9"), StrHashW(u"\u00E9"));    // 8-bit characters are signed
}

// StrParseInt detects the base: "0x1F" is hexadecimal and "010" octal, so 8. Numbers that are too
// large become the nearest limit, but all their digits are consumed. In "0x" only the zero is a
// number, hence length 1.
TEST(Str, ParsesNumbers) {
    struct { const char* text; s32 value; size_t length; } numbers[] = {
        {"  -12x", -12, 5}, {"0x1F", 31, 4}, {"010", 8, 3}, {"0x", 0, 1}, {"abc", 0, 0}, {"+7", 7, 2},
        {"99999999999", 0x7FFFFFFF, 11}, {"-99999999999", s32(0x80000000), 12},
    };
    for (const auto& c : numbers) {
        const char* end;
        EXPECT_EQ(StrParseInt(c.text, &end), c.value) << c.text;
        // The length includes leading blanks and the sign. Without a number it is 0, so a caller
        // can tell "abc" from a real zero.
        EXPECT_EQ(end - c.text, ptrdiff_t(c.length)) << c.text;
    }
    EXPECT_EQ(StrParseUintW(u"ffFF", nullptr, 16), 0xFFFFu);
    // Unlike StrParseInt, this doesn't treat a leading zero as octal: the result is 10, not 8.
    EXPECT_EQ(StrParseUint("010"), 10u);
    EXPECT_EQ(StrParseUint("4294967296"), 0xFFFFFFFF);

    struct { const char16_t* text; f32 value; size_t length; } floats[] = {
        {u" 1.5e2;", 150, 6}, {u"+.25", 0.25f, 4}, {u"-3", -3, 2}, {u"x", 0, 0}, {u"1e999", INFINITY, 5},
    };
    for (const auto& c : floats) {
        const char16_t* end;
        EXPECT_EQ(StrParseFloatW(c.text, &end), c.value);
        EXPECT_EQ(end - c.text, ptrdiff_t(c.length));
    }
}

// The result is the number of characters stored, not the length the full text would have. The text
// has 10 characters, so it needs a size of 11; with 10 the last digit is lost and the result is 9.
TEST(Str, TruncatesFormattedTextToBufferSize) {
    struct { size_t size; u32 result; const char* text; } cases[] = {
        {11, 10, "0123456789"}, {10, 9, "012345678"}, {8, 7, "0123456"}, {0, 0, "unchanged"},
    };
    for (const auto& c : cases) {
        char text[16] = "unchanged";
        EXPECT_EQ(StrPrintf(text, c.size, "%u%s", 0u, "123456789"), c.result);
        EXPECT_STREQ(text, c.text);
    }
}

TEST(Str, FormatsAllArgumentTypes) {
    u8 small = 200;
    enum class Color : u32 { Red = 3 };
    struct { std::string text; const char* expected; } cases[] = {
        {StrFormat("%d|%5d|%-5d|%05d|%+d|% d", -1, 42, 42, 42, 42, 42), "-1|   42|42   |00042|+42| 42"},
        {StrFormat("%u|%d|%i", 0xFFFFFFFF, 0xFFFFFFFF, small), "4294967295|-1|-56"},
        {StrFormat("%x|%#X|%08x|%o", 0xABCu, 0xABC, s8(-1), 8), "abc|0XABC|000000ff|10"},
        {StrFormat("%I64u|%llx|%hd|%.3u|%.0d", ~u64(0), u64(1) << 40, 7, 5, 0),
         "18446744073709551615|10000000000|7|005|"},
        {StrFormat("%f|%.2f|%8.1f|%-8.0f|%08.2f", 1.5, 2.675f, -3.25, 4.0, -1.0),
         "1.500000|2.67|    -3.2|4       |-0001.00"},
        {StrFormat("%g|%e|%G", 0.0001, 12345.678, 1e-10), "0.0001|1.234568e+04|1E-10"},
        {StrFormat("%s|%S|%5s|%-5s|%.2s|%*s", "a", u"b\u00E9", "c", "d", "efg", 3, u"\u00E9"),
         "a|b\xC3\xA9|    c|d    |ef| \xC3\xA9"},
        {StrFormat("%c%c|%%|%s", 'x', u'y', static_cast<const char*>(nullptr)), "xy|%|(null)"},
        {StrFormat("%p|%p", reinterpret_cast<void*>(0xBEEF), nullptr), "0000BEEF|00000000"},
        {StrFormat("%s %u %d", 5, "text", Color::Red), "5 text 3"},    // a wrong letter does no harm
        {StrFormat("%d %d"), " "},
        {StrFormat("100%"), "100"},
    };
    for (const auto& c : cases)
        EXPECT_EQ(c.text, c.expected);
    EXPECT_EQ(StrFormatW(u"%s%u%s.%S.%s", u"Auth", 2, u"", "play", u"net"), u"Auth2.play.net");
}

TEST(Str, AppendsFormattedTextToArrays) {
    TArray<char> text;
    std::string expected;
    // The lengths lie closely around 128 and go up to 5000, so both short and long results are
    // appended to existing text.
    for (size_t length : {0, 1, 126, 127, 128, 129, 5000}) {
        std::string part(length, char('a' + length % 26));
        StrArrayAppendPrintf(text, "<%s>", part);
        expected += "<" + part + ">";
        ASSERT_EQ(text.Data(), expected);
        // The array counts the terminator, and there must be just one: an append has to overwrite
        // the previous one.
        ASSERT_EQ(text.Count(), expected.size() + 1);
    }
}

// Quotes keep blanks inside a token and also end the token before them, so a"b"c gives three. An
// empty pair of quotes is an empty token, but blanks alone give none. A missing closing quote is
// tolerated, and the token reaches to the end.
TEST(Str, SplitsTextIntoTokens) {
    struct { const char16_t* text; std::vector<std::u16string> tokens; } cases[] = {
        {u"a \"b c\" d", {u"a", u"b c", u"d"}},
        {u"\"\"", {u""}},
        {u" \t ", {}},
        {u"a\"b\"c", {u"a", u"b", u"c"}},
        {u"\"open end", {u"open end"}},
    };
    for (const auto& c : cases) {
        const char16_t* cursor = c.text;
        const char16_t* arrayCursor = c.text;
        std::vector<std::u16string> tokens;
        char16_t token[32];
        while (StrTokenW(&cursor, token, std::size(token), u" \"\t\r\n\x1A")) {
            tokens.push_back(token);
            TArray<char16_t> array;
            // The variant with an array must find the same tokens, so both cursors advance
            // together.
            EXPECT_TRUE(StrTokenArrayW(&arrayCursor, array, u" \"\t\r\n\x1A"));
            EXPECT_EQ(std::u16string(array.Data()), token);
        }
        EXPECT_EQ(tokens, c.tokens);
    }
    const char16_t* cursor = u"abcdef g";
    char16_t token[4];
    // The token is cut to 3 characters, but the cursor skips the whole word. Otherwise the rest,
    // "def", would look like the next token.
    EXPECT_TRUE(StrTokenW(&cursor, token, 4, u" "));
    EXPECT_EQ(std::u16string(token), u"abc");
    EXPECT_EQ(std::u16string(cursor), u" g");
}

TEST(Str, ConvertsUtf8) {
    EXPECT_EQ(StrToUtf8(u"\u00E9\u20AC"), "\xC3\xA9\xE2\x82\xAC");
    char small[3];
    // The character takes 2 bytes and the terminator one, which just fits.
    EXPECT_EQ(StrToUtf8(small, u"\u00E9", 3), 2u);
    // This one needs 3 bytes and a terminator. It is left out completely, as a part of it would be
    // invalid text.
    EXPECT_EQ(StrToUtf8(small, u"\u20AC", 3), 0u);

    // Only the first case is valid and in range. A stray continuation byte and a sequence of 4
    // bytes disappear. An incomplete sequence gives the bits of its first byte: \xE2 becomes 2,
    // and \xC3 becomes 3 and also consumes the 'A' after it.
    struct { const char* bytes; std::u16string text; } cases[] = {
        {"\xE2\x82\xAC", u"\u20AC"}, {"\x80\x41", u"A"}, {"\xE2", u"\u0002"}, {"\xF0\x9F\x98\x80z", u"z"},
        {"\xC3\x41z", u"\u0003z"},
    };
    for (const auto& c : cases)
        EXPECT_EQ(StrFromUtf8(c.bytes), c.text);
}
