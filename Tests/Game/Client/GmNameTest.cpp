/*
 * Runs tables of typed text through the checks for email addresses, names and chat, and through
 * two functions that normalize names. Each check also fills a buffer with a copy of the text in
 * which refused characters are replaced by #, so a row pins both the verdict and the marked copy.
 * The functions are called directly, without a fixture.
 */
#include "Base/rtl/Str.h"
#include "Game/Client/GmName.h"

#include <gtest/gtest.h>

#include <string>

TEST(GmName, ValidatesEmailAddresses) {
    constexpr u32 account = GM_EMAIL_ANY_HOST | GM_EMAIL_BACKSLASH;
    // The flags decide as much as the text: a backslash is valid with both account flags but
    // marked # without them, and a host without a dot, as in a.player@practice, is refused when
    // the flags are 0.
    const struct { const char16_t* text; u32 flags, result; const char16_t* marked; } cases[] = {
        {u"player@practice", account, GM_EMAIL_VALID, u"player@practice"},
        {u"player\\practice", account, GM_EMAIL_VALID, u"player\\practice"},
        {u"player\\practice.org", 0, GM_EMAIL_BAD_CHARACTER, u"player#practice.org"},
        {u"player", account, GM_EMAIL_NO_ADDRESS, u"player"},
        {u"@practice", account, GM_EMAIL_NO_ADDRESS, u"@practice"},
        {u"player@", account, GM_EMAIL_NO_ADDRESS, u"player@"},
        {u"", account, GM_EMAIL_NO_ADDRESS, u""},
        {u"a.player@practice", 0, GM_EMAIL_NO_ADDRESS, u"a.player@practice"},
        {u"a.player+1@practice.org", 0, GM_EMAIL_VALID, u"a.player+1@practice.org"},
        {u"pl ay\u00E9r@practice.org", 0, GM_EMAIL_BAD_CHARACTER, u"pl#ay#r@practice.org"},
        {u"a.much.longer.name@practice.org", 0, GM_EMAIL_TOO_LONG, u"a.much.longer.name@pract"},
    };
    for (const auto& c : cases) {
        // Holds 24 characters and the terminator, so the copy of the address that is too long
        // stops after @pract.
        char16_t marked[25];
        EXPECT_EQ(GmNameValidateEmail(marked, c.text, std::size(marked), c.flags), c.result) << StrToUtf8(c.text);
        EXPECT_EQ(std::u16string(marked), c.marked);
    }
}

TEST(GmName, ValidatesNamesByTypeAndScript) {
    // Spaces at the ends do not count towards the length: " Al  " has five characters and is too
    // short. The count is of failed rules and not of bits, since 0x30 adds 1 to it just as 0x10
    // does.
    const struct { u32 type, script; const char16_t* text; u32 failedRules, count; const char16_t* marked; } cases[] = {
        {GM_NAME_CHARACTER, GM_SCRIPT_LATIN, u"Ada Practice", 0, 0, u"Ada Practice"},
        {GM_NAME_CHARACTER, GM_SCRIPT_LATIN, u"Zo\u00EB", 0, 0, u"Zo\u00EB"},
        {GM_NAME_CHARACTER, GM_SCRIPT_LATIN, u"Ed", GM_RULE_TOO_SHORT, 1, u"Ed"},
        {GM_NAME_CHARACTER, GM_SCRIPT_LATIN, u"    ", GM_RULE_TOO_SHORT, 1, u"    "},
        {GM_NAME_GUILD, GM_SCRIPT_LATIN, u" Al  ", GM_RULE_TOO_SHORT, 1, u" Al  "},
        {GM_NAME_CHARACTER, GM_SCRIPT_LATIN, u"Twenty characters are.", GM_RULE_TOO_LONG | 0x30, 2,
         u"Twenty characters are#"},
        {GM_NAME_CHARACTER, GM_SCRIPT_LATIN_IN_ASIA, u"Zo\u00EBs", 0x10, 1, u"Zo#s"},
        {GM_NAME_CHARACTER, GM_SCRIPT_KOREAN, u"\uAC00\uB098A", 0x30, 1, u"\uAC00\uB098#"},
        {GM_NAME_GUILD, GM_SCRIPT_LATIN, u"A guild of twenty-one", 0x30, 1, u"A guild of twenty#one"},
        {GM_NAME_GUILD_TAG, GM_SCRIPT_LATIN, u"A B", 0x30, 1, u"A#B"},
        {GM_NAME_GUILD_TAG, GM_SCRIPT_LATIN, u"Five!", GM_RULE_TOO_LONG | 0x30, 2, u"Five#"},
    };
    for (const auto& c : cases) {
        char16_t marked[33];
        const GmNameVerdict verdict = NameValidate(c.type, marked, c.text, std::size(marked), c.script);
        EXPECT_EQ(verdict.failedRules, c.failedRules) << StrToUtf8(c.text);
        EXPECT_EQ(verdict.count, c.count) << StrToUtf8(c.text);
        EXPECT_EQ(std::u16string(marked), c.marked);
    }
    // Starts at -1, so a negative region must give a list of scripts too.
    for (s32 region = -1; region < 9; ++region)
        EXPECT_FALSE(NameGetScripts(GM_NAME_CHARACTER, region).empty());
}

TEST(GmName, NormalizesTypedAndDisplayedNames) {
    for (const auto& [typed, expected] : {std::pair{u"  Ada \t  Practice ", u"Ada Practice"},
                                       {u"\uFF21\uFF44\uFF41", u"Ada"}, {u"  ", u""}}) {
        std::u16string name = typed;
        // GmNameNormalize works in place and returns the new length; what is left behind that
        // length is cut off here.
        name.resize(GmNameNormalize(name.data()));
        EXPECT_EQ(name, expected);
    }
    // A bracketed part is dropped where it follows a space or begins the text, so Ada(x) keeps its
    // own. The long name ends after 19 characters although the buffer has room for 39.
    const std::pair<const char16_t*, const char16_t*> displayNames[] = {
        {u"Ada  Practice (away)", u"Ada Practice"},
        {u"Ada(x) [Tag]", u"Ada(x)"},
        {u"A name of nineteen. And more", u"A name of nineteen."},
        {u"[Tag]", u""},
    };
    for (const auto& [displayName, expected] : displayNames) {
        char16_t name[40];
        ChatNormalizeName(name, displayName, std::size(name));
        EXPECT_EQ(std::u16string(name), expected);
    }
}

TEST(GmName, ChatAcceptsOnlyLettersOfPlayersRegion) {
    const struct { const char16_t* text; u32 region; bool unrestricted; u32 flags; const char16_t* marked; } cases[] = {
        {u"Hi \u00E9", 0, false, 0, u"Hi \u00E9"},
        {u"\u201E5 \u20AC\u201C\u2026", 0, false, 0, u"\u201E5 \u20AC\u201C\u2026"},
        {u"\u0416", 2, false, 0, u"\u0416"},
        {u"\u0416", 0, false, CHAT_TEXT_OTHER, u"#"},
        {u"\uAC00", 1, false, 0, u"\uAC00"},
        {u"\uAC00", 99, false, CHAT_TEXT_ASIAN, u"#"},
        {u"\uAC00\n", 0, true, 0, u"\uAC00\n"},
        {u"a\nb", 0, false, CHAT_TEXT_CONTROL, u"a#b"},
        {u"12345678", 0, false, CHAT_TEXT_CUT, u"1234567"},
    };
    for (const auto& c : cases) {
        char16_t marked[8];
        // A value that no case expects, so the check has to write the flags even when it accepts
        // the text.
        u32 flags = 99;
        const u32 result = ChatTextCheck(marked, c.text, std::size(marked), c.region, c.unrestricted, &flags);
        // Text that was merely cut to fit the buffer is refused as well.
        EXPECT_EQ(result, c.flags ? CHAT_TEXT_REFUSED : 0);
        EXPECT_EQ(flags, c.flags);
        EXPECT_EQ(std::u16string(marked), c.marked);
    }
}
