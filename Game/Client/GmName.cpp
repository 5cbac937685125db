/*
 * Checks names, email addresses and chat lines, and brings names into a uniform form. Small tests
 * for ranges of UTF-16 units are combined into the rules for a script or region. CopyMarked
 * applies such a rule to a text and writes the copy with the refused characters marked; the three
 * checking functions share it and then judge length and structure themselves. NameGetScripts lists
 * the scripts of a region, and NameValidate tests a name against one script at a time. Nothing is
 * stored between calls.
 */
#include "Game/Client/GmName.h"
#include "Base/rtl/Str.h"
#include "Game/Client/Lang.h"

#include <algorithm>
#include <string>

namespace {

bool IsInRange(char16_t c, char16_t first, char16_t last) { return c >= first && c <= last; }
bool IsBlank(char16_t c) { return c == u' ' || IsInRange(c, u'\t', u'\r') || c == 0xA0 || c == 0x3000; }
// Setting bit 0x20 turns A to Z into a to z, for example 0x41 into 0x61. No other character lands
// in that range.
bool IsAsciiLetter(char16_t c) { return IsInRange(c | 0x20, u'a', u'z'); }
// 0xD7 and 0xF7 are the multiplication and division signs in the middle of the accented letters.
bool IsLatin(char16_t c) { return IsAsciiLetter(c) || (IsInRange(c, 0xC0, 0x24F) && c != 0xD7 && c != 0xF7); }
bool IsHangul(char16_t c) {
    return IsInRange(c, 0xAC00, 0xD7A3) || IsInRange(c, 0x1100, 0x11FF) || IsInRange(c, 0x3130, 0x318F);
}
bool IsKana(char16_t c) { return IsInRange(c, 0x3041, 0x30FF); }
// 0x3005 is the mark that repeats the previous character. Characters beyond 0xFFFF arrive as
// surrogate pairs and don't match.
bool IsHan(char16_t c) { return IsInRange(c, 0x4E00, 0x9FFF) || IsInRange(c, 0x3400, 0x4DBF) || c == 0x3005; }
bool IsCyrillic(char16_t c) { return IsInRange(c, 0x400, 0x52F); }
bool IsAsianPunctuation(char16_t c) { return IsInRange(c, 0x3000, 0x303F) || IsInRange(c, 0xFF00, 0xFFEF); }
bool IsControl(char16_t c) {
    return c < 0x20 || IsInRange(c, 0x7F, 0x9F) || IsInRange(c, 0xE000, 0xF8FF) || c >= 0xFFF0;
}

bool IsLetterOfScript(u32 script, char16_t c) {
    switch (script) {
    case GM_SCRIPT_CHINESE: return IsHan(c);
    case GM_SCRIPT_KOREAN: return IsHangul(c);
    case GM_SCRIPT_LATIN: return IsLatin(c);
    case GM_SCRIPT_JAPANESE: return IsKana(c) || IsHan(c);
    case GM_SCRIPT_LATIN_IN_ASIA: return IsAsciiLetter(c);
    default: return false;
    }
}

bool IsAllowedInName(u32 type, u32 script, char16_t c) {
    return IsLetterOfScript(script, c) || (c == u' ' && type != GM_NAME_GUILD_TAG);
}

// Copies as much of `text` as fits into `marked`, and replaces each character that isn't allowed with "#". Returns the
// number of replaced characters.
template <typename Predicate>
u32 CopyMarked(char16_t* marked, const char16_t* text, u32 capacity, const Predicate& isAllowed) {
    ASSERT(marked && text && capacity);
    u32 length = 0, invalidCount = 0;
    // One place is kept for the terminator. Characters that don't fit are neither copied nor
    // counted, so callers have to compare the length with the capacity or a limit themselves.
    for (; length < capacity - 1 && text[length]; ++length) {
        const bool isValid = isAllowed(text[length]);
        marked[length] = isValid ? text[length] : u'#';
        invalidCount += !isValid;
    }
    marked[length] = 0;
    return invalidCount;
}

// Removes the next word and the blanks before it from the beginning of `text`. Returns an empty word after the last
// one.
std::u16string_view TakeWord(const char16_t*& text) {
    while (IsBlank(*text))
        ++text;
    const char16_t* begin = text;
    while (*text && !IsBlank(*text))
        ++text;
    return {begin, text};
}

bool IsAddress(std::u16string_view text, u32 flags) {
    const size_t separator = text.find_first_of(flags & GM_EMAIL_BACKSLASH ? u"@\\" : u"@");
    if (separator == text.npos || separator == 0 || separator + 1 == text.size())
        return false;
    const size_t dot = text.rfind(u'.');
    return flags & GM_EMAIL_ANY_HOST || (dot != text.npos && dot > separator + 1 && dot + 1 < text.size());
}

bool IsChatCharacter(char16_t c, u32 region) {
    const bool isDashOrQuote = IsInRange(c, 0x2010, 0x2027);
    if ((IsInRange(c, 0x20, 0x24F) && !IsControl(c)) || isDashOrQuote || c == u'€')
        return true;
    switch (region) {
    case REGION_KOREA: return IsHangul(c);
    case REGION_EUROPE: return IsCyrillic(c);
    case REGION_TAIWAN:
    case REGION_CHINA_ONE:
    case REGION_CHINA_TWO: return IsHan(c) || IsAsianPunctuation(c);
    case REGION_JAPAN: return IsKana(c) || IsHan(c) || IsAsianPunctuation(c);
    default: return false;
    }
}

}  // namespace

u32 GmNameNormalize(char16_t* name) {
    constexpr char16_t fullWidthFirst = 0xFF01, fullWidthLast = 0xFF5E, fullWidthOffset = 0xFEE0;
    u32 length = 0;
    bool needsSpace = false;
    // Writing in place works because `length` never passes `source`: a space is written only after
    // at least one blank was skipped.
    for (const char16_t* source = name; *source; ++source) {
        if (IsBlank(*source)) {
            // Blanks before the first character are dropped. Those at the end are too, because a
            // pending space is only written before another character.
            needsSpace = length > 0;
            continue;
        }
        const bool isFullWidth = IsInRange(*source, fullWidthFirst, fullWidthLast);
        // For example, the full-width A, 0xFF21, becomes 0x41.
        const char16_t c = isFullWidth ? char16_t(*source - fullWidthOffset) : *source;
        if (needsSpace)
            name[length++] = u' ';
        needsSpace = false;
        name[length++] = c;
    }
    name[length] = 0;
    return length;
}

bool GmNameCharAllowed(char16_t c, u32 type) {
    if (type == GM_NAME_ACCOUNT)
        return IsAsciiLetter(c) || IsInRange(c, u'0', u'9') || c == u'@' || c == u'.' || c == u'_' || c == u'+' ||
               c == u'-';
    // The script isn't known here, so a character passes if it fits any script. NameValidate is
    // stricter and tests one script.
    for (u32 script = 0; script < GM_SCRIPT_COUNT; ++script)
        if (IsAllowedInName(type, script, c))
            return true;
    return false;
}

GmEmailResult GmNameValidateEmail(char16_t* marked, const char16_t* text, u32 capacity, u32 flags) {
    const u32 invalidCount = CopyMarked(marked, text, capacity, [flags](char16_t c) {
        return GmNameCharAllowed(c, GM_NAME_ACCOUNT) || (c == u'\\' && flags & GM_EMAIL_BACKSLASH);
    });
    // A cut address is reported as too long even if it also has invalid characters. `marked` is
    // filled in either case.
    if (StrLenW(text) >= capacity)
        return GM_EMAIL_TOO_LONG;
    if (invalidCount)
        return GM_EMAIL_BAD_CHARACTER;
    return IsAddress(text, flags) ? GM_EMAIL_VALID : GM_EMAIL_NO_ADDRESS;
}

GmNameLimits NameGetLengthLimits(u32 type, u32 script) {
    // By GmNameScript:
    constexpr u32 minimums[] = {4, 3, 3, 4, 3};
    constexpr u32 characterMaximums[] = {16, 16, 19, 16, 19}, guildMaximums[] = {16, 16, 31, 16, 31};
    // With these limits, NameValidate reports every name that isn't empty as too long.
    if (script >= GM_SCRIPT_COUNT)
        return {0, 0};
    if (type == GM_NAME_GUILD_TAG)
        return {2, 4};
    const u32 maximum = type == GM_NAME_GUILD ? guildMaximums[script] : characterMaximums[script];
    return {minimums[script], maximum};
}

// NameValidate only takes the part within GM_RULE_CHARACTERS from this, and tests the length
// itself.
u32 NameGetRuleSet(u32 type, u32 script) {
    constexpr u32 length = GM_RULE_TOO_LONG | GM_RULE_TOO_SHORT;
    if (type == GM_NAME_GUILD_TAG)
        return length | GM_RULE_CHARACTERS | GM_RULE_SERVER;
    if (script == GM_SCRIPT_LATIN)
        return length | GM_RULE_BLANKS_IN_A_ROW | GM_RULE_CHARACTERS;
    if (script == GM_SCRIPT_LATIN_IN_ASIA)
        return length | GM_RULE_OUTER_BLANKS | 0x10;          // one of the bits of GM_RULE_CHARACTERS
    return length | GM_RULE_OUTER_BLANKS | GM_RULE_CHARACTERS | GM_RULE_SERVER;
}

std::span<const GmNameScript> NameGetScripts(u32, s32 loginRegion) {
    static constexpr GmNameScript west[] = {GM_SCRIPT_LATIN}, korea[] = {GM_SCRIPT_KOREAN, GM_SCRIPT_LATIN_IN_ASIA},
                                  japan[] = {GM_SCRIPT_JAPANESE, GM_SCRIPT_LATIN_IN_ASIA},
                                  china[] = {GM_SCRIPT_CHINESE, GM_SCRIPT_LATIN_IN_ASIA};
    static constexpr std::span<const GmNameScript> scripts[REGION_COUNT] = {west,  korea, west, china,
                                                                            japan, china, china};
    // The cast turns a negative region into a large number, so it gets the scripts of the first
    // entry, like any other unknown region.
    return scripts[u32(loginRegion) < REGION_COUNT ? loginRegion : 0];
}

// Returns the rules that a name breaks. `marked` receives a copy of the name with "#" instead of invalid characters.
GmNameVerdict NameValidate(u32 type, char16_t* marked, const char16_t* text, u32 capacity, u32 script) {
    const auto isAllowed = [=](char16_t c) { return IsAllowedInName(type, script, c); };
    const u32 invalidCount = CopyMarked(marked, text, capacity, isAllowed);
    const GmNameLimits limits = NameGetLengthLimits(type, script);
    GmNameVerdict verdict = {};
    auto fail = [&](u32 rule) {
        verdict.failedRules |= rule;
        // Counts calls, not bits: invalid characters count once even if several rules are reported
        // for them.
        ++verdict.count;
    };
    // The maximum applies to the text as typed, the minimum to the normalized one: "ab" with four
    // spaces after it has length 6 here, but counts as 2 for the minimum.
    if (StrLenW(text) > limits.maximum)
        fail(GM_RULE_TOO_LONG);
    std::u16string normalized = text;                         // the spaces that this removes don't count
    if (GmNameNormalize(normalized.data()) < limits.minimum)
        fail(GM_RULE_TOO_SHORT);
    // GM_RULE_CHARACTERS contains several rules about characters. Report those that apply to this type of name.
    const u32 characterRules = NameGetRuleSet(type, script) & GM_RULE_CHARACTERS;
    if (invalidCount)
        fail(characterRules);
    return verdict;
}

// Unlike GmNameNormalize, which prepares a typed name, this removes the title from a displayed name. A title is in
// brackets after the name.
void ChatNormalizeName(char16_t* name, const char16_t* displayName, u32 capacity) {
    constexpr u32 maxNameLength = 20;
    ASSERT(name && displayName && capacity);
    const u32 maxLength = std::min(capacity - 1, maxNameLength);
    std::u16string words;
    while (words.size() < maxLength) {
        const std::u16string_view word = TakeWord(displayName);
        // Only a bracket at the start of a word begins the title: "Lina Star (Guard)" gives "Lina
        // Star".
        if (word.empty() || word[0] == u'(' || word[0] == u'[')
            break;
        if (!words.empty())
            words += u' ';
        words += word;
    }
    // The last word may have gone past the limit. With a limit of 20 and 19 characters before it,
    // only the space in front of that word is left.
    words.resize(std::min<size_t>(words.size(), maxLength));
    if (words.ends_with(u' '))                                // the next word didn't fit
        words.pop_back();
    std::ranges::copy(words, name);
    name[words.size()] = 0;
}

// Returns why text with this character can't be sent to the chat in this region.
static u32 GetChatProblem(char16_t c) {
    if (IsControl(c))
        return CHAT_TEXT_CONTROL;
    if (IsHangul(c) || IsKana(c) || IsHan(c))
        return CHAT_TEXT_ASIAN;
    return CHAT_TEXT_OTHER;
}

u32 ChatTextCheck(char16_t* marked, const char16_t* text, u32 capacity, u32 region, bool unrestricted, u32* flags) {
    ASSERT(flags);
    *flags = 0;
    const auto checkCharacter = [=](char16_t c) {
        if (unrestricted || IsChatCharacter(c, region))
            return true;
        *flags |= GetChatProblem(c);
        return false;
    };
    CopyMarked(marked, text, capacity, checkCharacter);
    // Characters after the cut haven't been tested, but this flag alone causes the text to be
    // refused.
    if (StrLenW(text) >= capacity)
        *flags |= CHAT_TEXT_CUT;
    return *flags ? CHAT_TEXT_REFUSED : 0;
}
