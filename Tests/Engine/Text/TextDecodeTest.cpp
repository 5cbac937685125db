/*
 * Tests how encoded strings become text. An encoded string holds the number of a string and its
 * arguments as characters, and the strings come from files that the fixture writes, with eight
 * numbers to a file: file 0 starts at string 0 and file 1 at string 8. Decode returns the text
 * directly, while TextDecodeAsync reports it to a callback, which may have to wait for a file.
 * Other tests cover packed, encrypted and corrupt strings, and the limits on size and caching.
 */
#include "Tests/Engine/Text/TextFixture.h"

#include "Base/Crypt/Crypt.h"
#include "Engine/Text/TextFile.h"

using std::u16string;

TEST(TextDecode, InsertsValuesIntoStrings) {
    TextFixture fixture;
    fixture.WriteTexts(
        0, {u"?", u"%NUM1% of %num2%", u"%str1%", u"100%% %num3%%numx%|%str2%", u"a%num1", u"", u"<b>%str1%</b>[s]"});
    fixture.WriteTexts(1, {u"%str1%: %str2%!", u"[the] %str1%"});
    // Placeholders without a value vanish, and so does one without its closing percent sign.
    // Inserted plain text is not searched for placeholders or brackets again, unlike text from a
    // file, where "[the]" becomes "the". Strings 7 and 16 were not written and give an empty text.
    struct { const char16_t* encoded; u16string text; } cases[] = {
        {TextEncodeIdArgs(1, {{TextNum1, 1}, {TextNum2, 4'294'967'295}}), u"1 of 4,294,967,295"},
        {TextEncodeIdArgs(2, {{TextStr1, u"[sep]\\ %num1%"}}), u"[sep]\\ %num1%"},
        {TextEncodeIdArgs(3, {{TextNum1, 5}}), u"100% |"},
        {TextEncodeId(4), u"a"},
        {TextEncodeId(5), u""},
        {TextEncodeId(7), u""},
        {TextEncodeIdArgs(2, {{TextEncoded1, TextEncodeId(0)}, {TextStr1, u"second"}}), u"?"},
        {TextEncodeIdArgs(8, {{TextStr1, u"Ann"}, {TextEncoded2, TextEncodeIdArgs(9, {{TextStr1, u"end"}})}}),
         u"Ann: the end!"},
        {TextAppendId(TextEncodeId(0), 0), u"??"},
        {u"\x100\x3 and \x1\x2\x100", u"? and ?"},
        {u"", u""},
        {u"not encoded", u"?"},
        {TextEncodeId(16), u""},
        {TextEncodeIdArgs(2, {{TextEncoded1, u"\x104\x4"}}), u"?"},
    };
    for (const auto& c : cases)
        EXPECT_EQ(fixture.Decode(c.encoded), c.text) << testing::PrintToString(u16string(c.encoded));
    TextSetLanguage(12);
    EXPECT_EQ(fixture.Decode(TextEncodeId(0)), u"?");
}

TEST(TextDecode, UnpacksCodesOfDifferentSizes) {
    // The header has three 16-bit numbers: the size including these 6 bytes, a base character and
    // the bits per code. Codes are read from the lowest bit on. Code 0 ends the text, 1 to 31
    // select common characters, and larger ones count from the base: 33 with base 'a' gives 'a' +
    // 33 - 32 = 'b'. Text also ends with the data, and a last code cut short is filled up with
    // zeros.
    struct { std::string bytes; u16string text; } cases[] = {
        {{8, 0, 'a', 0, 8, 0, 33, 0}, u"b"},
        {{8, 0, 'a', 0, 8, 0, 33, 33}, u"bb"},
        {std::string("\032\0\0\0\5\0\101\014\122\314\101\111\055\326\334\203\121\116\132\355\305\131\157\336\375\007",
         26),
         u"0123456strnum()[]<>%#/:-'\" ,.!\n"},
        {std::string("\013\0\0\0\20\0A\0B\0C", 11), u"!\"#"},
    };
    for (const auto& c : cases) {
        TArray<char16_t> text;
        EXPECT_TRUE(TextUnpack({reinterpret_cast<const u8*>(c.bytes.data()), c.bytes.size()}, 0, text));
        EXPECT_EQ(u16string(text.begin(), text.end()), c.text);
    }
}

TEST(TextDecode, DecryptsStringsWithTheirKeys) {
    TextFixture fixture;
    // The key 0x1234 with its lowest byte first; the remaining bytes are 0.
    const u8 keyBytes[8] = {0x34, 0x12};
    TArray<u8> key, encrypted;
    CptKeyDerive(CptKeyRc4, 8, keyBytes, key);
    const HCryptKey cipher = CptKeyCreate(CptKeyRc4, key.Count(), key.Data());
    // The four bytes include the zero that ends the literal, so they form two 16-bit characters.
    // With the header this makes the size of 10 written below.
    CptCrypt(cipher, encrypted, 4, "a\0b");
    HandleClose(cipher);
    fixture.WriteBytes(0, std::string("\012\0\0\0\20\0", 6) + std::string(encrypted.begin(), encrypted.end()));
    // Numbers are stored with 0x100 added, so 0x1334 is the key 0x1234. The character before it is
    // a higher digit of 0, marked by 0x8000 as having another digit after it.
    EXPECT_EQ(fixture.Decode(u"\x100\x8100\x1334"), u"ab");
    EXPECT_NE(fixture.Decode(u"\x100\x8100\x1335"), u"ab");
}

TEST(TextDecode, WaitsForStringFiles) {
    TextFixture fixture;
    fixture.WriteTexts(0, {u"first %str1%"});
    TextFixture::Result both, cancelled, plain;
    // String 8 is in file 1, which doesn't exist yet, so this request has to wait although its
    // outer string is available.
    const u16string encoded = TextEncodeIdArgs(0, {{TextEncoded1, TextEncodeId(8)}});
    TextDecodeAsync(encoded.c_str(), fixture.StoreResult, &both);
    TextDecodeAsync(TextEncodeId(8), fixture.StoreResult, &cancelled);
    TextDecodeAsync(TextEncodeId(0), fixture.StoreResult, &plain);
    fixture.WaitFor(plain);
    EXPECT_EQ(plain.text, u"first ");
    EXPECT_EQ(both.callCount + cancelled.callCount, 0u);

    // A request is identified by its callback and pointer together, so `both` keeps waiting.
    TextCancelDecode(fixture.StoreResult, &cancelled);
    fixture.WriteTexts(1, {u"second"});
    fixture.WaitFor(both);
    EXPECT_EQ(both.text, u"first second");
    EXPECT_EQ(both.callCount, 1u);
    EXPECT_EQ(cancelled.callCount, 0u);
}

// A callback requests a string from the same file, and cancels a third request, which is still waiting.
TEST(TextDecode, CallbacksCanRequestAndCancelStrings) {
    TextFixture fixture;
    // Static because a lambda without captures, as a plain function pointer needs, can't reach
    // local variables. They are reset in case the test is repeated in the same process.
    static TextFixture::Result next, cancelled;
    next = cancelled = {};
    static u32 calls;
    calls = 0;
    const TextDecodeProc requestNext = [](void*, const char16_t* text) {
        ++calls;
        // Compared at the end, because the new request and the cancellation must leave the text of
        // the running callback untouched.
        const u16string copy = text;
        TextDecodeAsync(TextEncodeId(1), TextFixture::StoreResult, &next);
        TextCancelDecode(TextFixture::StoreResult, &cancelled);
        EXPECT_EQ(text, copy);
    };
    TextDecodeAsync(TextEncodeId(0), requestNext, nullptr);
    // Requested second, so it is still waiting when the first callback cancels it.
    TextDecodeAsync(TextEncodeId(0), TextFixture::StoreResult, &cancelled);
    fixture.WriteTexts(0, {u"first", u"second"});
    fixture.WaitFor(next);
    EXPECT_EQ(calls, 1u);
    EXPECT_EQ(next.text, u"second");
    EXPECT_EQ(next.callCount, 1u);
    EXPECT_EQ(cancelled.callCount, 0u);
}

TEST(TextDecode, ReadsValidStringsFromCorruptFiles) {
    const std::string good = TextFixture::Entry(u"good");
    // The sizes are 5, less than the header itself, and 200, more than the data has. The entries
    // with 17 and 0 bits are 8 bytes long as stated and fail because of their code size alone.
    struct { const char* description; std::string bytes; } cases[] = {
        {"short header", good + "\x07"}, {"size below the header", good + std::string("\5\0\0\0\20\0", 6)},
        {"size behind the end", good + std::string("\310\0\0\0\20\0a\0", 8)},
        {"17 bits", good + std::string("\10\0\0\0\21\0a\0", 8)}, {"0 bits", good + std::string("\10\0\0\0\0\0a\0", 8)},
        {"a tab", good + TextFixture::Entry(u"a\tb")}, {"a control character", good + TextFixture::Entry(u"a\xC" u"b")},
    };
    for (const auto& c : cases) {
        TextFixture fixture;
        fixture.WriteBytes(0, c.bytes + good);
        // Damage further back must not affect the strings before it.
        EXPECT_EQ(fixture.Decode(TextEncodeId(0)), u"good") << c.description;
        EXPECT_EQ(fixture.Decode(TextEncodeId(1)), u"") << c.description;
    }
}

TEST(TextDecode, RejectsStringsThatExpandExponentially) {
    TextFixture fixture;
    fixture.WriteTexts(0, {u"%str1%%str1%%str1%%str1%"});
    // The literal is split because the hexadecimal escape would otherwise take the 'a' as another
    // digit.
    u16string encoded = u"\x100\x107" u"a\x1";
    // The innermost string gives four letters and each layer multiplies them by four, so five
    // layers make 4 to the power of 6, or 4096. With fifty more, the text would be far too long to
    // build, and the result is empty.
    for (u32 i = 0; i < 5; ++i)
        encoded = u"\x100\x10A" + encoded + u"\x1";
    EXPECT_EQ(fixture.Decode(encoded.c_str()), u16string(4096, u'a'));
    for (u32 i = 0; i < 50; ++i)
        encoded = u"\x100\x10A" + encoded + u"\x1";
    EXPECT_EQ(fixture.Decode(encoded.c_str()), u"");
}

TEST(TextDecode, EvictsFilesUnusedForAMinute) {
    TextFixture fixture;
    fixture.WriteTexts(0, {u"old"});
    EXPECT_EQ(fixture.Decode(TextEncodeId(0)), u"old");
    fixture.WriteTexts(0, {u"new"});
    // A tick of exactly one minute keeps the file, so the old text is returned although the file
    // has changed. One millisecond more and it is read again.
    TextTick(60'000);
    EXPECT_EQ(fixture.Decode(TextEncodeId(0)), u"old");
    TextTick(60'001);
    EXPECT_EQ(fixture.Decode(TextEncodeId(0)), u"new");
}
