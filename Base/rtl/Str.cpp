/*
 * Implements text routines for 8-bit and UTF-16 characters once, as templates, and exposes them
 * through thin functions that choose the character type and the case rule. The case rule is a
 * function object that is applied to each character before it is compared or hashed. Formatting
 * relies on FormatText returning the full length even if the buffer is too small, so the growing
 * variants format a second time after making room. UTF-8 conversion works character by character
 * through StrUtf8EncodeChar and StrUtf8DecodeChar. No state is kept between calls; tokenizing and
 * decoding continue from the caller's cursor.
 */
#include "Base/rtl/Str.h"

#include <charconv>
#include <cstdlib>

namespace {

// Returns the number by which a character is compared. 8-bit characters are signed.
s32 CharValue(char c) { return s8(c); }
// UTF-16 units stay unsigned. The byte 0xE9 counts as -23 and sorts before 'A', but the unit
// 0x00E9 counts as 233 and sorts after it.
s32 CharValue(char16_t c) { return c; }

template <typename Char>
constexpr Char ToLower(Char c) {
    return c >= 'A' && c <= 'Z' ? Char(c + 32) : c;
}

template <typename Char>
size_t Length(const Char* text) {
    return std::char_traits<Char>::length(text);
}

template <typename Char>
size_t Copy(Char* buffer, const Char* text, size_t capacity) {
    // There is no room even for a terminator. The check also keeps `capacity - 1` from wrapping
    // around.
    if (capacity == 0)
        return 0;
    size_t count = 0;
    // Copies forward and reads each character before writing it, so `buffer` and `text` may be the
    // same, as in StrLowerW.
    for (; count < capacity - 1 && text[count]; ++count)
        buffer[count] = text[count];
    buffer[count] = 0;
    return count;
}

template <typename Char>
Char* Append(Char* buffer, const Char* text, size_t capacity) {
    if (capacity == 0)
        return buffer;
    // The last place where the terminator can go. With capacity 4, appending "cde" to "ab" gives
    // "abc" and returns the address of index 3. If the buffer has no terminator within its
    // capacity, its last character is replaced by one.
    Char* last = buffer + capacity - 1;
    Char* end = buffer;
    while (end < last && *end)
        ++end;
    while (end < last && *text)
        *end++ = *text++;
    *end = 0;
    return end;
}

template <typename Char, typename ConvertCase>
int Compare(const Char* a, const Char* b, size_t maxLength, ConvertCase convertCase) {
    // Reaching `maxLength` without a difference counts as equal, which lets FindText compare just
    // the beginning of the remaining text.
    for (size_t i = 0; i < maxLength; ++i) {
        s32 valueA = CharValue(convertCase(a[i])), valueB = CharValue(convertCase(b[i]));
        if (valueA != valueB)
            return valueA < valueB ? -1 : 1;
        // The values are equal here, so both texts end at this point and nothing behind the
        // terminators is read.
        if (valueA == 0)
            return 0;
    }
    return 0;
}

template <typename Char>
const Char* FindChar(const Char* text, Char c, size_t maxLength) {
    for (size_t i = 0; i < maxLength; ++i) {
        // The match is tested before the end, so a search for 0 finds the terminator. FindCharRev
        // returns null for 0 instead.
        if (text[i] == c)
            return text + i;
        if (!text[i])
            break;
    }
    return nullptr;
}

template <typename Char>
const Char* FindCharRev(const Char* text, Char c) {
    const Char* found = nullptr;
    for (; *text; ++text)
        if (*text == c)
            found = text;
    return found;
}

template <typename Char, typename ConvertCase>
const Char* FindText(const Char* text, const Char* part, ConvertCase convertCase) {
    size_t partLength = Length(part);
    if (partLength == 0)
        return text;
    for (;; ++text) {
        // At the terminator of `text` this fails on the first character, because `part` isn't
        // empty. The comparison therefore never runs past the end, even if `part` is longer than
        // the rest.
        if (Compare(text, part, partLength, convertCase) == 0)
            return text;
        if (!*text)
            return nullptr;
    }
}

// Don't change the calculation or its constants: the archive stores some of the results, and map ids are calculated
// from others.
template <typename Char, typename ConvertCase>
u32 Hash(const Char* text, size_t maxLength, ConvertCase convertCase) {
    static constexpr u32 mixTable[16] = {0x92B9A528, 0x25D4FC88, 0xEDCBEFB8, 0x51063A80, 0x91341C61, 0x0261229D,
                                         0x726F48ED, 0xCE1C088C, 0x76253EB5, 0x31E3A0DE, 0xA2AAD215, 0xCA7D6D27,
                                         0xA5F98970, 0x0541C365, 0x3C14FF04, 0x5056AF4F};
    // An empty text returns the initial `result`. The sums are meant to wrap around at 32 bits.
    u32 result = 0x325D1EAE, hash = 0xE2C15C9D, sum = 0x2170A28A;
    for (size_t i = 0; i < maxLength && text[i]; ++i) {
        // A character is shifted out of `hash` after 11 more characters, but its effect remains in
        // `sum` and `result`. Signed 8-bit values matter here: a byte from 0x80 up also sets the
        // upper 24 bits. ASCII text has the same hash in both character types.
        hash = u32(CharValue(convertCase(text[i]))) ^ (hash << 3);
        sum += mixTable[hash & 15];
        result ^= sum + hash;
    }
    return result;
}

// These are objects rather than function templates, so they can be passed as arguments without
// naming the character type.
constexpr auto KeepCase = [](auto c) { return c; };
constexpr auto IgnoreCase = [](auto c) { return ToLower(c); };

template <typename Char>
bool IsSpace(Char c) {
    return c == ' ' || (c >= '\t' && c <= '\r');
}

// Returns the value of a digit or letter. For other characters, returns 36, which is more than any digit.
template <typename Char>
u32 DigitValue(Char c) {
    c = ToLower(c);
    if (c >= '0' && c <= '9')
        return u32(c - '0');
    return c >= 'a' && c <= 'z' ? u32(c - 'a' + 10) : 36;
}

// Returns the number without its sign, but not more than `maximum`. If `base` is 0, the prefix selects the base.
template <typename Char>
u64 ParseDigits(const Char* text, const Char** end, u32 base, u64 maximum, bool* isNegative) {
    const Char* position = text;
    while (IsSpace(*position))
        ++position;
    *isNegative = *position == '-';
    if (*position == '-' || *position == '+')
        ++position;

    // The prefix 0x belongs to base 16, and 0 to base 8.
    if ((base == 0 || base == 16) && *position == '0' && ToLower(position[1]) == 'x' && DigitValue(position[2]) < 16) {
        // A hexadecimal digit must follow the x. Otherwise only the zero is read: "0xg" gives 0,
        // and `end` points to the x. The conditions are checked in order, so nothing behind the
        // terminator is read.
        position += 2;
        base = 16;
    } else if (base == 0) {
        // The leading 0 is not skipped, because it is also a digit. So "0" is a valid number,
        // "010" gives 8, and "09" gives 0 and ends at the 9.
        base = *position == '0' ? 8 : 10;
    }

    u64 value = 0;
    const Char* digits = position;
    // Limiting the value at every step keeps the multiplication from overflowing 64 bits. Once the
    // maximum is reached the value stays there, but the remaining digits are still consumed, so
    // `end` lies behind the whole number.
    for (; DigitValue(*position) < base; ++position)
        value = std::min(value * base + DigitValue(*position), maximum);
    // Without digits, `end` is the original start, before any spaces and sign, so callers can
    // detect that nothing was read.
    if (end)
        *end = position == digits ? text : position;
    return value;
}

template <typename Char>
s32 ParseInt(const Char* text, const Char** end) {
    bool isNegative;
    // The limit is the magnitude of the smallest s32, which is one more than that of the largest.
    // "-3000000000" gives -2147483648, while "3000000000" is limited again below, to 2147483647.
    u64 value = ParseDigits(text, end, 0, 0x80000000, &isNegative);
    return isNegative ? s32(-s64(value)) : s32(std::min<u64>(value, 0x7FFFFFFF));
}

template <typename Char>
u32 ParseUint(const Char* text, const Char** end, int base) {
    bool isNegative;
    u64 value = ParseDigits(text, end, u32(base), 0xFFFFFFFF, &isNegative);
    // A negative number wraps around: "-1" gives 0xFFFFFFFF. The limit applies before the
    // negation, so "-5000000000" gives 1.
    return isNegative ? 0 - u32(value) : u32(value);
}

template <typename Char>
u32 Printf(Char* buffer, size_t capacity, const Char* format, FormatArgs arguments) {
    size_t length = FormatText(buffer, capacity, format, arguments);
    // Turns the full length into the length that fits: a text of 20 characters in a buffer of 8
    // returns 7.
    return capacity ? u32(std::min(length, capacity - 1)) : 0;
}

template <typename Char>
void ArrayAppend(TArray<Char>& text, const Char* format, FormatArgs arguments) {
    if (!text.IsEmpty()) {
        // The old terminator has to go, or the new text would be hidden behind it. Appending "de"
        // to "abc" shrinks the count from 4 to 3, writes at index 3 and ends with a count of 6.
        ASSERT(text.Last() == 0);
        text.Truncate(text.Count() - 1);
    }
    // Most strings fit into this space, so they are formatted only once.
    constexpr size_t usualLength = 128;
    size_t start = text.Count();
    text.Reserve(start + usualLength);
    size_t length = FormatText(text.Data() + start, text.Alloc() - start, format, arguments);
    // The terminator needs an element too, so a text that fills the space exactly was cut. With
    // 128 free elements, 127 characters fit.
    if (start + length >= text.Alloc()) {
        text.Reserve(start + length + 1);
        FormatText(text.Data() + start, length + 1, format, arguments);
    }
    // The text was written into reserved space beyond the count, so the count is set only now. It
    // includes the terminator.
    text.SetCount(start + length + 1);
}

template <typename Char>
std::basic_string<Char> FormatToString(const Char* format, FormatArgs arguments) {
    // With the string's own terminator this makes 128 characters of space, hence `size() + 1` as
    // the capacity.
    std::basic_string<Char> text(127, Char(0));
    size_t length = FormatText(text.data(), text.size() + 1, format, arguments);
    // Must be determined before the resize, which changes `size()`.
    bool isCut = length > text.size();
    text.resize(length);
    if (isCut)
        FormatText(text.data(), length + 1, format, arguments);
    return text;
}

// Finds the next token and passes each of its characters to `addChar`. Returns false if there is none.
template <typename AddChar>
bool TakeToken(const char16_t** cursor, const char16_t* separators, AddChar addChar) {
    const char16_t* position = *cursor;
    // FindChar also finds the terminator of `separators`, so 0 would count as a separator. The
    // loops below therefore test for the end of the text first.
    auto isSeparator = [&](char16_t c) { return FindChar(separators, c, STR_ALL) != nullptr; };
    bool isQuoted = false;
    // Skip the separators. If the quotation mark is one of them, it begins a token in quotes.
    while (*position && !isQuoted && isSeparator(*position)) {
        // Ends the loop, so a second quotation mark closes the token instead of being skipped.
        // With space, comma and quotation mark as separators, the text a,"b c",d yields a, then b
        // c, then d.
        isQuoted = *position == '"';
        ++position;
    }

    auto isTokenEnd = [&](char16_t c) { return isQuoted ? c == '"' : isSeparator(c); };
    const char16_t* start = position;
    while (*position && !isTokenEnd(*position))
        addChar(*position++);
    // An empty pair of quotation marks is a token, unlike an empty stretch between separators. A
    // token without a closing mark extends to the end of the text.
    bool isToken = isQuoted || position != start;
    if (isQuoted && *position)
        ++position;                                         // the closing quotation mark
    *cursor = position;
    return isToken;
}

}

char StrHexDigit(u32 value) { return "0123456789ABCDEF"[value & 15]; }

char16_t StrCharToLowerW(char16_t c) {
    // Lower-case letters in this range are 32 higher, as for A to Z: U+00C4 becomes U+00E4. U+00D7
    // is the multiplication sign.
    bool isAccented = c >= 0xC0 && c <= 0xDD && c != 0xD7 && c != 0xD8;
    return isAccented ? char16_t(c + 32) : ToLower(c);
}

size_t StrLen(const char* text) { return Length(text); }
size_t StrLenW(const char16_t* text) { return Length(text); }

void StrCopy(char* buffer, const char* text, size_t capacity) { Copy(buffer, text, capacity); }
void StrCopyW(char16_t* buffer, const char16_t* text, size_t capacity) { Copy(buffer, text, capacity); }
size_t StrCopyCountW(char16_t* buffer, const char16_t* text, size_t capacity) { return Copy(buffer, text, capacity); }
char* StrAppend(char* buffer, const char* text, size_t capacity) { return Append(buffer, text, capacity); }
char16_t* StrAppendW(char16_t* buffer, const char16_t* text, size_t capacity) { return Append(buffer, text, capacity); }
char* StrDuplicate(const char* text) { return static_cast<char*>(MemDup(text, StrBytes(text))); }
char16_t* StrDuplicateW(const char16_t* text) { return static_cast<char16_t*>(MemDup(text, StrBytesW(text))); }

void StrLowerW(char16_t* text, size_t capacity) { StrCopyLowerW(text, text, capacity); }

void StrCopyLowerW(char16_t* buffer, const char16_t* text, size_t capacity) {
    size_t count = Copy(buffer, text, capacity);
    // Changes only the copied characters, so a capacity of 0 leaves the buffer untouched.
    std::transform(buffer, buffer + count, buffer, ToLower<char16_t>);
}

int StrCompareN(const char* a, const char* b, size_t maxLength) { return Compare(a, b, maxLength, KeepCase); }
int StrCompareNW(const char16_t* a, const char16_t* b, size_t maxLength) { return Compare(a, b, maxLength, KeepCase); }
int StrCompareNI(const char* a, const char* b, size_t maxLength) { return Compare(a, b, maxLength, IgnoreCase); }
int StrCompareNIW(const char16_t* a, const char16_t* b, size_t maxLength) {
    return Compare(a, b, maxLength, IgnoreCase);
}

const char* StrFindCharN(const char* text, char c, size_t maxLength) { return FindChar(text, c, maxLength); }
const char16_t* StrFindCharNW(const char16_t* text, char16_t c, size_t maxLength) {
    return FindChar(text, c, maxLength);
}
const char* StrFindCharRev(const char* text, char c) { return FindCharRev(text, c); }
const char16_t* StrFindCharRevW(const char16_t* text, char16_t c) { return FindCharRev(text, c); }
const char* StrFind(const char* text, const char* part) { return FindText(text, part, KeepCase); }
const char16_t* StrFindW(const char16_t* text, const char16_t* part) { return FindText(text, part, KeepCase); }
const char* StrFindI(const char* text, const char* part) { return FindText(text, part, IgnoreCase); }
const char16_t* StrFindIW(const char16_t* text, const char16_t* part) { return FindText(text, part, IgnoreCase); }

u32 StrHash(const char* text, size_t maxLength) { return Hash(text, maxLength, KeepCase); }
u32 StrHashW(const char16_t* text, size_t maxLength) { return Hash(text, maxLength, KeepCase); }
u32 StrHashIW(const char16_t* text, size_t maxLength) {
    // Converts to upper case, while the comparisons convert to lower case. Using IgnoreCase here
    // would change the hashes of all texts with letters.
    return Hash(text, maxLength, [](char16_t c) { return c >= 'a' && c <= 'z' ? char16_t(c - 32) : c; });
}

s32 StrParseInt(const char* text, const char** end) { return ParseInt(text, end); }
s32 StrParseIntW(const char16_t* text, const char16_t** end) { return ParseInt(text, end); }
u32 StrParseUint(const char* text, const char** end, int base) { return ParseUint(text, end, base); }
u32 StrParseUintW(const char16_t* text, const char16_t** end, int base) { return ParseUint(text, end, base); }

f32 StrParseFloatW(const char16_t* text, const char16_t** end) {
    const char16_t* position = text;
    while (IsSpace(*position))
        ++position;
    if (*position == '+' && position[1] != '-')
        ++position;    // from_chars doesn't accept a plus; "+-5" has to stay invalid
    // from_chars reads only 8-bit text. Copying stops at the first non-ASCII unit, and each byte
    // stands for one unit, so offsets in `ascii` are also valid from `position`.
    std::string ascii;
    for (const char16_t* c = position; *c && *c < 0x80; ++c)
        ascii += char(*c);
    // Remains 0 if there is no number.
    f64 value = 0;
    auto [numberEnd, error] = std::from_chars(ascii.data(), ascii.data() + ascii.size(), value);
    // If the number is too small or too large for a double, from_chars returns no value, while strtod returns 0 or
    // infinity.
    if (error == std::errc::result_out_of_range)
        value = std::strtod(ascii.c_str(), nullptr);
    if (end)
        *end = numberEnd == ascii.data() ? text : position + (numberEnd - ascii.data());
    return f32(value);
}

u32 StrVPrintf(char* buffer, size_t capacity, const char* format, FormatArgs arguments) {
    return Printf(buffer, capacity, format, arguments);
}
u32 StrVPrintfW(char16_t* buffer, size_t capacity, const char16_t* format, FormatArgs arguments) {
    return Printf(buffer, capacity, format, arguments);
}
void StrArrayAppendVPrintf(TArray<char>& text, const char* format, FormatArgs arguments) {
    ArrayAppend(text, format, arguments);
}
void StrArrayAppendVPrintfW(TArray<char16_t>& text, const char16_t* format, FormatArgs arguments) {
    ArrayAppend(text, format, arguments);
}
std::string StrVFormat(const char* format, FormatArgs arguments) { return FormatToString(format, arguments); }
std::u16string StrVFormatW(const char16_t* format, FormatArgs arguments) { return FormatToString(format, arguments); }

bool StrTokenW(const char16_t** cursor, char16_t* buffer, size_t capacity, const char16_t* separators) {
    size_t count = 0;
    bool isToken = TakeToken(cursor, separators, [&](char16_t c) {
        // Characters that don't fit are dropped but still consumed, so the next call doesn't
        // return the rest of a long token. Written as `count + 1`, the test also holds for a
        // capacity of 0.
        if (count + 1 < capacity)
            buffer[count++] = c;
    });
    if (capacity)
        buffer[count] = 0;
    return isToken;
}

bool StrTokenArrayW(const char16_t** cursor, TArray<char16_t>& token, const char16_t* separators) {
    ASSERT(token.IsEmpty());
    bool isToken = TakeToken(cursor, separators, [&](char16_t c) { token.Add(c); });
    // Added even if there is no token, so the array then holds an empty text. The caller has to
    // empty it before the next call.
    token.Add(0);
    return isToken;
}

size_t StrUtf8EncodeChar(char* buffer, char16_t c) {
    if (c < 0x80) {
        buffer[0] = char(c);
        return 1;
    }
    if (c < 0x800) {
        // The first byte holds the upper bits and each later byte 6 more. U+00E9 becomes C3 A9,
        // and U+20AC becomes E2 82 AC. No terminator is written.
        buffer[0] = char(0xC0 | c >> 6);
        buffer[1] = char(0x80 | (c & 0x3F));
        return 2;
    }
    buffer[0] = char(0xE0 | c >> 12);
    buffer[1] = char(0x80 | (c >> 6 & 0x3F));
    buffer[2] = char(0x80 | (c & 0x3F));
    return 3;
}

// Decodes the first byte of a character. `bits` receives the part of the character that this byte contains, and
// `remainingBytes` the number of bytes that follow. Returns false if it can't be a first byte.
static bool ReadLeadByte(u8 lead, u32& bits, u32& remainingBytes) {
    if (lead < 0x80) {
        bits = lead;
        remainingBytes = 0;
        return true;
    }
    if ((lead & 0xE0) == 0xC0) {
        bits = lead & 0x1F;
        remainingBytes = 1;
        return true;
    }
    if ((lead & 0xF0) == 0xE0) {
        bits = lead & 0x0F;
        remainingBytes = 2;
        return true;
    }
    // Bytes from 0x80 to 0xBF only continue a character, and those from 0xF0 up begin sequences
    // that don't fit into one UTF-16 unit. StrUtf8DecodeChar skips such a four-byte sequence
    // completely, since none of its bytes is accepted as a first byte.
    return false;
}

char16_t StrUtf8DecodeChar(const char** cursor, const char* end) {
    // If `end` is null, the position never equals it, and only the terminator ends the text.
    const char* position = *cursor;
    u32 c = 0, remainingBytes = 0;
    bool hasLead = false;
    while (!hasLead && position != end && *position) {          // skips bytes that can't begin a character
        hasLead = ReadLeadByte(u8(*position), c, remainingBytes);
        ++position;
    }
    // Each of the following bytes contains 6 bits of the character. If the text is invalid, any other byte takes the
    // place of one of them, but contributes nothing.
    for (; remainingBytes > 0 && position != end && *position; --remainingBytes, ++position)
        if ((u8(*position) & 0xC0) == 0x80)
            c = c << 6 | (u8(*position) & 0x3F);
    *cursor = position;
    // Three bytes supply at most 4 + 6 + 6 = 16 bits, so nothing is lost.
    return char16_t(c);
}

size_t StrToUtf8(char* buffer, const char16_t* text, size_t capacity) {
    size_t length = 0;
    char bytes[3];
    for (; *text; ++text) {
        size_t count = StrUtf8EncodeChar(bytes, *text);
        // Leaves room for the terminator and never splits a character. A three-byte character
        // needs a capacity of at least 4.
        if (length + count >= capacity)
            break;
        MemCopy(buffer + length, bytes, count);
        length += count;
    }
    if (capacity)
        buffer[length] = 0;
    return length;
}

size_t StrFromUtf8(char16_t* buffer, const char* text, size_t capacity) {
    size_t length = 0;
    while (length + 1 < capacity && *text)
        if (char16_t c = StrUtf8DecodeChar(&text))
            buffer[length++] = c;
    if (capacity)
        buffer[length] = 0;
    return length;
}

std::string StrToUtf8(const char16_t* text) {
    // This is enough for the longest encoding and the terminator, so nothing is cut. For U+0061
    // U+20AC it reserves 7 bytes, of which the second resize keeps 4.
    std::string result(StrUtf8MaxBytes(text), '\0');
    result.resize(StrToUtf8(result.data(), text, result.size()));
    return result;
}

std::u16string StrFromUtf8(const char* text) {
    // Each decoded unit takes at least one byte, so the byte count is a sufficient upper limit.
    std::u16string result(StrLen(text) + 1, u'\0');
    result.resize(StrFromUtf8(result.data(), text, result.size()));
    return result;
}

const char16_t* ProductGetName() { return u"Tolvane"; }
const char16_t* ProductGetShortName() { return u"Tv"; }
u32 ProductGetBuildId() { return 36826; }
