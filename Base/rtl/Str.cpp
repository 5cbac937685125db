#include "Base/rtl/Str.h"

#include <charconv>
#include <cstdlib>

namespace {

// 8-bit characters compare signed.
s32 Order(char c) { return s8(c); }
s32 Order(char16_t c) { return c; }

template <typename Char>
constexpr Char Lower(Char c) {
    return c >= 'A' && c <= 'Z' ? Char(c + 32) : c;
}

template <typename Char>
size_t Length(const Char* text) {
    return std::char_traits<Char>::length(text);
}

template <typename Char>
size_t Copy(Char* out, const Char* text, size_t n) {
    if (n == 0)
        return 0;
    size_t count = 0;
    for (; count < n - 1 && text[count]; ++count)
        out[count] = text[count];
    out[count] = 0;
    return count;
}

template <typename Char>
Char* Append(Char* out, const Char* text, size_t n) {
    if (n == 0)
        return out;
    Char* last = out + n - 1;
    while (out < last && *out)
        ++out;
    while (out < last && *text)
        *out++ = *text++;
    *out = 0;
    return out;
}

template <typename Char, typename Fold>
int Compare(const Char* a, const Char* b, size_t n, Fold fold) {
    for (; n > 0; --n, ++a, ++b) {
        s32 x = Order(fold(*a)), y = Order(fold(*b));
        if (x != y)
            return x < y ? -1 : 1;
        if (x == 0)
            return 0;
    }
    return 0;
}

template <typename Char>
const Char* FindChar(const Char* text, Char c, size_t n) {
    for (; n > 0; --n, ++text) {
        if (*text == c)
            return text;
        if (!*text)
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

template <typename Char, typename Fold>
const Char* Find(const Char* text, const Char* part, Fold fold) {
    size_t length = Length(part);
    for (; length; ++text) {
        if (Compare(text, part, length, fold) == 0)
            return text;
        if (!*text)
            return nullptr;
    }
    return text;
}

template <typename Char, typename Fold>
u32 Hash(const Char* text, size_t n, Fold fold) {
    static constexpr u32 mix[16] = {0x92B9A528, 0x25D4FC88, 0xEDCBEFB8, 0x51063A80, 0x91341C61, 0x0261229D,
                                    0x726F48ED, 0xCE1C088C, 0x76253EB5, 0x31E3A0DE, 0xA2AAD215, 0xCA7D6D27,
                                    0xA5F98970, 0x0541C365, 0x3C14FF04, 0x5056AF4F};
    u32 result = 0x325D1EAE, hash = 0xE2C15C9D, sum = 0x2170A28A;
    for (; n > 0 && *text; --n, ++text) {
        hash = u32(Order(fold(*text))) ^ (hash << 3);
        sum += mix[hash & 15];
        result ^= sum + hash;
    }
    return result;
}

constexpr auto AsItIs = [](auto c) { return c; };
constexpr auto Folded = [](auto c) { return Lower(c); };

template <typename Char>
bool IsSpace(Char c) {
    return c == ' ' || (c >= '\t' && c <= '\r');
}

template <typename Char>
u32 DigitValue(Char c) {
    c = Lower(c);
    return c >= '0' && c <= '9' ? u32(c - '0') : c >= 'a' && c <= 'z' ? u32(c - 'a' + 10) : 36;
}

// The number's size, no larger than `most`, and its sign. Base 0 stands for the base of the prefix.
template <typename Char>
u64 ParseDigits(const Char* text, const Char** end, u32 base, u64 most, bool* negative) {
    const Char* at = text;
    while (IsSpace(*at))
        ++at;
    *negative = *at == '-';
    if (*at == '-' || *at == '+')
        ++at;
    if ((base == 0 || base == 16) && *at == '0' && Lower(at[1]) == 'x' && DigitValue(at[2]) < 16) {
        at += 2;
        base = 16;
    } else if (base == 0) {
        base = *at == '0' ? 8 : 10;
    }

    u64 value = 0;
    const Char* digits = at;
    for (u32 digit; (digit = DigitValue(*at)) < base; ++at)
        value = std::min(value * base + digit, most);
    if (end)
        *end = at == digits ? text : at;
    return value;
}

template <typename Char>
s32 ParseInt(const Char* text, const Char** end) {
    bool negative;
    u64 value = ParseDigits(text, end, 0, 0x80000000, &negative);
    return negative ? s32(-s64(value)) : s32(std::min<u64>(value, 0x7FFFFFFF));
}

template <typename Char>
u32 ParseUint(const Char* text, const Char** end, int base) {
    bool negative;
    u64 value = ParseDigits(text, end, u32(base), 0xFFFFFFFF, &negative);
    return negative ? 0 - u32(value) : u32(value);
}

template <typename Char>
u32 Printf(Char* out, size_t n, const Char* format, FormatArgs arguments) {
    size_t length = FormatText(out, n, format, arguments);
    return n ? u32(std::min(length, n - 1)) : 0;
}

template <typename Char>
void ArrayAppend(TArray<Char>& out, const Char* format, FormatArgs arguments) {
    if (!out.IsEmpty()) {
        ASSERT(out.Last() == 0);
        out.Truncate(out.Count() - 1);
    }
    // Most texts fit the first window.
    constexpr size_t window = 128;
    size_t start = out.Count();
    out.Reserve(start + window);
    size_t length = FormatText(out.Data() + start, out.Alloc() - start, format, arguments);
    if (start + length >= out.Alloc()) {
        out.Reserve(start + length + 1);
        FormatText(out.Data() + start, length + 1, format, arguments);
    }
    out.SetCount(start + length + 1);
}

template <typename Char>
std::basic_string<Char> ToString(const Char* format, FormatArgs arguments) {
    std::basic_string<Char> text(127, Char(0));
    size_t length = FormatText(text.data(), text.size() + 1, format, arguments);
    bool cut = length > text.size();
    text.resize(length);
    if (cut)
        FormatText(text.data(), length + 1, format, arguments);
    return text;
}

// Calls put for each character of the token.
template <typename Put>
bool TakeToken(const char16_t** cursor, const char16_t* separators, Put put) {
    const char16_t* at = *cursor;
    auto isSeparator = [&](char16_t c) { return FindChar(separators, c, STR_ALL) != nullptr; };
    bool quoted = false;
    while (*at && !quoted && isSeparator(*at))
        quoted = *at++ == '"';
    const char16_t* start = at;
    while (*at && (quoted ? *at != '"' : !isSeparator(*at)))
        put(*at++);
    bool taken = quoted || at != start;
    if (quoted && *at)
        ++at;
    *cursor = at;
    return taken;
}

}

char StrHexDigit(u32 value) { return "0123456789ABCDEF"[value & 15]; }

char16_t StrCharToLowerW(char16_t c) {
    bool accented = c >= 0xC0 && c <= 0xDD && c != 0xD7 && c != 0xD8;
    return accented ? char16_t(c + 32) : Lower(c);
}

size_t StrLen(const char* text) { return Length(text); }
size_t StrLenW(const char16_t* text) { return Length(text); }

void StrCopy(char* out, const char* text, size_t n) { Copy(out, text, n); }
void StrCopyW(char16_t* out, const char16_t* text, size_t n) { Copy(out, text, n); }
size_t StrCopyCountW(char16_t* out, const char16_t* text, size_t n) { return Copy(out, text, n); }
char* StrAppend(char* out, const char* text, size_t n) { return Append(out, text, n); }
char16_t* StrAppendW(char16_t* out, const char16_t* text, size_t n) { return Append(out, text, n); }
char* StrDuplicate(const char* text) { return static_cast<char*>(MemDup(text, StrBytes(text))); }
char16_t* StrDuplicateW(const char16_t* text) { return static_cast<char16_t*>(MemDup(text, StrBytesW(text))); }

void StrLowerW(char16_t* text, size_t n) { StrCopyLowerW(text, text, n); }

void StrCopyLowerW(char16_t* out, const char16_t* text, size_t n) {
    size_t count = Copy(out, text, n);
    std::transform(out, out + count, out, Lower<char16_t>);
}

int StrCompareN(const char* a, const char* b, size_t n) { return Compare(a, b, n, AsItIs); }
int StrCompareNW(const char16_t* a, const char16_t* b, size_t n) { return Compare(a, b, n, AsItIs); }
int StrCompareNI(const char* a, const char* b, size_t n) { return Compare(a, b, n, Folded); }
int StrCompareNIW(const char16_t* a, const char16_t* b, size_t n) { return Compare(a, b, n, Folded); }

const char* StrFindCharN(const char* text, char c, size_t n) { return FindChar(text, c, n); }
const char16_t* StrFindCharNW(const char16_t* text, char16_t c, size_t n) { return FindChar(text, c, n); }
const char* StrFindCharRev(const char* text, char c) { return FindCharRev(text, c); }
const char16_t* StrFindCharRevW(const char16_t* text, char16_t c) { return FindCharRev(text, c); }
const char* StrFind(const char* text, const char* part) { return Find(text, part, AsItIs); }
const char16_t* StrFindW(const char16_t* text, const char16_t* part) { return Find(text, part, AsItIs); }
const char* StrFindI(const char* text, const char* part) { return Find(text, part, Folded); }
const char16_t* StrFindIW(const char16_t* text, const char16_t* part) { return Find(text, part, Folded); }

u32 StrHash(const char* text, size_t n) { return Hash(text, n, AsItIs); }
u32 StrHashW(const char16_t* text, size_t n) { return Hash(text, n, AsItIs); }
u32 StrHashIW(const char16_t* text, size_t n) {
    return Hash(text, n, [](char16_t c) { return c >= 'a' && c <= 'z' ? char16_t(c - 32) : c; });
}

s32 StrParseInt(const char* text, const char** end) { return ParseInt(text, end); }
s32 StrParseIntW(const char16_t* text, const char16_t** end) { return ParseInt(text, end); }
u32 StrParseUint(const char* text, const char** end, int base) { return ParseUint(text, end, base); }
u32 StrParseUintW(const char16_t* text, const char16_t** end, int base) { return ParseUint(text, end, base); }

f32 StrParseFloatW(const char16_t* text, const char16_t** end) {
    const char16_t* at = text;
    while (IsSpace(*at))
        ++at;
    if (*at == '+' && at[1] != '-')
        ++at;
    std::string ascii;
    for (const char16_t* c = at; *c && *c < 0x80; ++c)
        ascii += char(*c);
    f64 value = 0;
    auto [stop, error] = std::from_chars(ascii.data(), ascii.data() + ascii.size(), value);
    if (error == std::errc::result_out_of_range)
        value = std::strtod(ascii.c_str(), nullptr);
    if (end)
        *end = stop == ascii.data() ? text : at + (stop - ascii.data());
    return f32(value);
}

u32 StrVPrintf(char* out, size_t n, const char* format, FormatArgs arguments) {
    return Printf(out, n, format, arguments);
}
u32 StrVPrintfW(char16_t* out, size_t n, const char16_t* format, FormatArgs arguments) {
    return Printf(out, n, format, arguments);
}
void StrArrayAppendVPrintf(TArray<char>& out, const char* format, FormatArgs arguments) {
    ArrayAppend(out, format, arguments);
}
void StrArrayAppendVPrintfW(TArray<char16_t>& out, const char16_t* format, FormatArgs arguments) {
    ArrayAppend(out, format, arguments);
}
std::string StrVFormat(const char* format, FormatArgs arguments) { return ToString(format, arguments); }
std::u16string StrVFormatW(const char16_t* format, FormatArgs arguments) { return ToString(format, arguments); }

bool StrTokenW(const char16_t** cursor, char16_t* out, size_t n, const char16_t* separators) {
    size_t count = 0;
    bool taken = TakeToken(cursor, separators, [&](char16_t c) {
        if (count + 1 < n)
            out[count++] = c;
    });
    if (n)
        out[count] = 0;
    return taken;
}

bool StrTokenArrayW(const char16_t** cursor, TArray<char16_t>& out, const char16_t* separators) {
    ASSERT(out.IsEmpty());
    bool taken = TakeToken(cursor, separators, [&](char16_t c) { out.Add(c); });
    out.Add(0);
    return taken;
}

size_t StrUtf8Put(char* out, char16_t c) {
    if (c < 0x80) {
        out[0] = char(c);
        return 1;
    }
    if (c < 0x800) {
        out[0] = char(0xC0 | c >> 6);
        out[1] = char(0x80 | (c & 0x3F));
        return 2;
    }
    out[0] = char(0xE0 | c >> 12);
    out[1] = char(0x80 | (c >> 6 & 0x3F));
    out[2] = char(0x80 | (c & 0x3F));
    return 3;
}

char16_t StrUtf8Take(const char** cursor, const char* end) {
    const char* at = *cursor;
    u32 c = 0, more = 0;
    for (; at != end && *at; ++at) {
        u8 lead = u8(*at);
        if (lead < 0x80)
            c = lead;
        else if ((lead & 0xE0) == 0xC0)
            c = lead & 0x1F, more = 1;
        else if ((lead & 0xF0) == 0xE0)
            c = lead & 0x0F, more = 2;
        else
            continue;    // no character starts with this byte
        ++at;
        break;
    }
    for (; more > 0 && at != end && *at; --more, ++at)
        if ((u8(*at) & 0xC0) == 0x80)
            c = c << 6 | (u8(*at) & 0x3F);
    *cursor = at;
    return char16_t(c);
}

size_t StrToUtf8(char* out, const char16_t* text, size_t n) {
    size_t length = 0;
    char bytes[3];
    for (; *text; ++text) {
        size_t count = StrUtf8Put(bytes, *text);
        if (length + count >= n)
            break;
        MemCopy(out + length, bytes, count);
        length += count;
    }
    if (n)
        out[length] = 0;
    return length;
}

size_t StrFromUtf8(char16_t* out, const char* text, size_t n) {
    size_t length = 0;
    while (length + 1 < n && *text)
        if (char16_t c = StrUtf8Take(&text))
            out[length++] = c;
    if (n)
        out[length] = 0;
    return length;
}

std::string StrToUtf8(const char16_t* text) {
    std::string out(StrUtf8MaxBytes(text), '\0');
    out.resize(StrToUtf8(out.data(), text, out.size()));
    return out;
}

std::u16string StrFromUtf8(const char* text) {
    std::u16string out(StrLen(text) + 1, u'\0');
    out.resize(StrFromUtf8(out.data(), text, out.size()));
    return out;
}

const char16_t* ProductGetName() { return u"Tolvane"; }
const char16_t* ProductGetShortName() { return u"Tv"; }
u32 ProductGetBuildId() { return 36826; }
