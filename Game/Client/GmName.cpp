#include "Game/Client/GmName.h"
#include "Base/rtl/Str.h"
#include "Game/Client/Lang.h"

#include <algorithm>
#include <string>

namespace {

bool IsIn(char16_t c, char16_t first, char16_t last) { return c >= first && c <= last; }
bool IsBlank(char16_t c) { return c == u' ' || IsIn(c, u'\t', u'\r') || c == 0xA0 || c == 0x3000; }
bool IsAsciiLetter(char16_t c) { return IsIn(c | 0x20, u'a', u'z'); }
bool IsLatin(char16_t c) { return IsAsciiLetter(c) || (IsIn(c, 0xC0, 0x24F) && c != 0xD7 && c != 0xF7); }
bool IsHangul(char16_t c) { return IsIn(c, 0xAC00, 0xD7A3) || IsIn(c, 0x1100, 0x11FF) || IsIn(c, 0x3130, 0x318F); }
bool IsKana(char16_t c) { return IsIn(c, 0x3041, 0x30FF); }
bool IsHan(char16_t c) { return IsIn(c, 0x4E00, 0x9FFF) || IsIn(c, 0x3400, 0x4DBF) || c == 0x3005; }
bool IsCyrillic(char16_t c) { return IsIn(c, 0x400, 0x52F); }
bool IsControl(char16_t c) { return c < 0x20 || IsIn(c, 0x7F, 0x9F) || IsIn(c, 0xE000, 0xF8FF) || c >= 0xFFF0; }

bool IsLetterOf(u32 script, char16_t c) {
    switch (script) {
    case GM_SCRIPT_CHINESE: return IsHan(c);
    case GM_SCRIPT_KOREAN: return IsHangul(c);
    case GM_SCRIPT_LATIN: return IsLatin(c);
    case GM_SCRIPT_JAPANESE: return IsKana(c) || IsHan(c);
    case GM_SCRIPT_LATIN_IN_ASIA: return IsAsciiLetter(c);
    default: return false;
    }
}

bool IsAllowed(u32 type, u32 script, char16_t c) {
    return IsLetterOf(script, c) || (c == u' ' && type != GM_NAME_GUILD_TAG);
}

// Copies as much as fits and puts "#" in the place of what is not allowed; how many those were.
template <typename Allowed>
u32 Mark(char16_t* marked, const char16_t* text, u32 capacity, const Allowed& allowed) {
    ASSERT(marked && text && capacity);
    u32 length = 0, bad = 0;
    for (; length < capacity - 1 && text[length]; ++length) {
        const bool good = allowed(text[length]);
        marked[length] = good ? text[length] : u'#';
        bad += !good;
    }
    marked[length] = 0;
    return bad;
}

bool IsAddress(std::u16string_view text, u32 flags) {
    const size_t at = text.find_first_of(flags & GM_EMAIL_BACKSLASH ? u"@\\" : u"@");
    if (at == text.npos || at == 0 || at + 1 == text.size())
        return false;
    const size_t dot = text.rfind(u'.');
    return flags & GM_EMAIL_ANY_HOST || (dot != text.npos && dot > at + 1 && dot + 1 < text.size());
}

bool IsChatCharacter(char16_t c, u32 region) {
    if ((IsIn(c, 0x20, 0x24F) && !IsControl(c)) || IsIn(c, 0x2010, 0x2027) || c == u'€')      // with dashes and quotes
        return true;
    switch (region) {
    case REGION_KOREA: return IsHangul(c);
    case REGION_EUROPE: return IsCyrillic(c);
    case REGION_TAIWAN:
    case REGION_CHINA_ONE:
    case REGION_CHINA_TWO: return IsHan(c) || IsIn(c, 0x3000, 0x303F) || IsIn(c, 0xFF00, 0xFFEF);
    case REGION_JAPAN: return IsKana(c) || IsHan(c) || IsIn(c, 0x3000, 0x303F) || IsIn(c, 0xFF00, 0xFFEF);
    default: return false;
    }
}

}  // namespace

u32 GmNameNormalize(char16_t* name) {
    constexpr char16_t wideFirst = 0xFF01, wideLast = 0xFF5E, wideToPlain = 0xFEE0;
    u32 length = 0;
    bool blankIsDue = false;
    for (const char16_t* from = name; *from; ++from) {
        if (IsBlank(*from)) {
            blankIsDue = length > 0;
            continue;
        }
        const char16_t c = IsIn(*from, wideFirst, wideLast) ? char16_t(*from - wideToPlain) : *from;
        if (std::exchange(blankIsDue, false))
            name[length++] = u' ';
        name[length++] = c;
    }
    name[length] = 0;
    return length;
}

bool GmNameCharAllowed(char16_t c, u32 type) {
    if (type == GM_NAME_ACCOUNT)
        return IsAsciiLetter(c) || IsIn(c, u'0', u'9') || c == u'@' || c == u'.' || c == u'_' || c == u'+' || c == u'-';
    for (u32 script = 0; script < GM_SCRIPT_COUNT; ++script)
        if (IsAllowed(type, script, c))
            return true;
    return false;
}

GmEmailResult GmNameValidateEmail(char16_t* marked, const char16_t* text, u32 capacity, u32 flags) {
    const u32 bad = Mark(marked, text, capacity, [flags](char16_t c) {
        return GmNameCharAllowed(c, GM_NAME_ACCOUNT) || (c == u'\\' && flags & GM_EMAIL_BACKSLASH);
    });
    if (StrLenW(text) >= capacity)
        return GM_EMAIL_TOO_LONG;
    return bad ? GM_EMAIL_BAD_CHARACTER : IsAddress(text, flags) ? GM_EMAIL_VALID : GM_EMAIL_NO_ADDRESS;
}

GmNameLimits NameGetLengthLimits(u32 type, u32 script) {
    constexpr u32 minima[] = {4, 3, 3, 4, 3};
    constexpr u32 characterMaxima[] = {16, 16, 19, 16, 19}, guildMaxima[] = {16, 16, 31, 16, 31};
    if (script >= GM_SCRIPT_COUNT)
        return {0, 0};
    if (type == GM_NAME_GUILD_TAG)
        return {2, 4};
    return {minima[script], (type == GM_NAME_GUILD ? guildMaxima : characterMaxima)[script]};
}

u32 NameGetRuleSet(u32 type, u32 script) {
    if (type == GM_NAME_GUILD_TAG)
        return 0x73;
    return script == GM_SCRIPT_LATIN ? 0x3B : script == GM_SCRIPT_LATIN_IN_ASIA ? 0x17 : 0x77;
}

std::span<const GmNameScript> NameGetScripts(u32, s32 loginRegion) {
    static constexpr GmNameScript west[] = {GM_SCRIPT_LATIN}, korea[] = {GM_SCRIPT_KOREAN, GM_SCRIPT_LATIN_IN_ASIA},
                                  japan[] = {GM_SCRIPT_JAPANESE, GM_SCRIPT_LATIN_IN_ASIA},
                                  china[] = {GM_SCRIPT_CHINESE, GM_SCRIPT_LATIN_IN_ASIA};
    static constexpr std::span<const GmNameScript> scripts[REGION_COUNT] = {west,  korea, west, china,
                                                                            japan, china, china};
    return scripts[u32(loginRegion) < REGION_COUNT ? loginRegion : 0];
}

GmNameVerdict NameValidate(u32 type, char16_t* marked, const char16_t* text, u32 capacity, u32 script) {
    const u32 bad = Mark(marked, text, capacity, [=](char16_t c) { return IsAllowed(type, script, c); });
    const GmNameLimits limits = NameGetLengthLimits(type, script);
    std::u16string sent = text;
    GmNameVerdict verdict = {};
    auto fail = [&](u32 rule) {
        verdict.failedRules |= rule;
        ++verdict.count;
    };
    if (sent.size() > limits.maximum)
        fail(GM_RULE_TOO_LONG);
    if (GmNameNormalize(sent.data()) < limits.minimum)        // blanks that go before it is sent don't count
        fail(GM_RULE_TOO_SHORT);
    if (bad)
        fail(NameGetRuleSet(type, script) & GM_RULE_CHARACTERS);
    return verdict;
}

void ChatNormalizeName(char16_t* out, const char16_t* name, u32 capacity) {
    constexpr u32 longest = 20;
    ASSERT(out && name && capacity);
    const u32 room = std::min(capacity - 1, longest);
    u32 length = 0;
    bool wordBegins = true;
    for (; *name && length < room; ++name) {
        if (IsBlank(*name)) {
            wordBegins = true;
            continue;
        }
        if (std::exchange(wordBegins, false)) {
            if (*name == u'(' || *name == u'[')
                break;
            if (length > 0)
                out[length++] = u' ';
            if (length == room)
                break;
        }
        out[length++] = *name;
    }
    if (length > 0 && out[length - 1] == u' ')
        --length;
    out[length] = 0;
}

u32 ChatTextCheck(char16_t* out, const char16_t* text, u32 capacity, u32 region, bool unrestricted, u32* flags) {
    ASSERT(flags);
    if (region > REGION_COUNT)
        region = 0;
    *flags = 0;
    Mark(out, text, capacity, [=](char16_t c) {
        if (unrestricted || IsChatCharacter(c, region))
            return true;
        const bool isAsian = IsHangul(c) || IsKana(c) || IsHan(c);
        *flags |= IsControl(c) ? CHAT_TEXT_CONTROL : isAsian ? CHAT_TEXT_ASIAN : CHAT_TEXT_OTHER;
        return false;
    });
    if (StrLenW(text) >= capacity)
        *flags |= CHAT_TEXT_CUT;
    return *flags ? CHAT_TEXT_REFUSED : 0;
}
