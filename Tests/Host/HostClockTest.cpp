/*
 * Checks the host's clocks, locale and text conversion against known values. Cases that depend on
 * environment variables run in child processes, which set the variables before their first call
 * into the host code. They report back through the exit code, or through stderr where the values
 * themselves are compared.
 */
#include "Host/HostClock.h"

#include <cstring>
#include <ctime>
#include <gtest/gtest.h>

TEST(HostClock, ClocksAgree) {
    EXPECT_EQ(HostClockFrequency(), 1'000'000'000u);
    const u64 before = HostClockCounter();
    const u32 ms = HostClockMs();
    // Unsigned differences stay right when the 32-bit milliseconds wrap: from 4294967295 to 0 is
    // 1. A value earlier than `before` would wrap to a huge difference and fail.
    EXPECT_LE(ms - u32(before / 1'000'000), u32(HostClockCounter() / 1'000'000) - u32(before / 1'000'000));
    // There are 369 years with 89 leap days between 1601 and 1970.
    constexpr u64 second = 10'000'000;
    // File times count 100 ns steps since 1601. The offset is 134,774 days or 11,644,473,600
    // seconds, too many for an int, hence the ull.
    const auto getSystemTime = [] { return (u64(std::time(nullptr)) + (369 * 365 + 89) * 86400ull) * second; };
    const u64 earliestTime = getSystemTime(), time = HostClockFileTime();
    EXPECT_GE(time, earliestTime);
    // std::time drops the fraction of a second, so the upper bound needs slack.
    EXPECT_LE(time, getSystemTime() + 2 * second);
}

// The locale is read only once, so each case runs in a separate process.
TEST(HostClockDeathTest, LocaleFollowsTheEnvironment) {
    // A non-empty LC_ALL wins over LC_MESSAGES, even if it is "C". Chinese needs the territory to
    // choose between 950 and 936.
    struct { const char *lcAll, *lcMessages, *language, *territory; u32 codePage; } cases[] = {
        {"", "", "en", "US", 1252},          {"C", "de_DE", "en", "US", 1252},
        {"de_AT.UTF-8", "", "de", "AT", 1252}, {"", "ko_KR", "ko", "KR", 949},
        {"zh_TW.UTF-8", "", "zh", "TW", 950},  {"zh_CN", "", "zh", "CN", 936},
        {"ru@x", "pl_PL", "ru", "", 1251},     {"", "sq_AL", "sq", "AL", 1250},
        {"nonsense_with_length", "", "en", "US", 1252},
    };
    for (const auto& c : cases) {
        EXPECT_EXIT({
            setenv("LC_ALL", c.lcAll, 1);
            setenv("LC_MESSAGES", c.lcMessages, 1);
            unsetenv("LANG");
            const HostLocale& locale = HostLocaleGet();
            std::fprintf(stderr, "%s %s %u %u", locale.language, locale.territory, locale.codePage, locale.clockFormat);
            std::exit(0);
        }, testing::ExitedWithCode(0),
            std::string(c.language) + " " + c.territory + " " + std::to_string(c.codePage) + " 5");
    }
}

// POSIX offsets count westwards, so -5:30 is east of UTC and local time is 19,800 seconds ahead.
TEST(HostClockDeathTest, LocalTimeFollowsTheTimeZone) {
    EXPECT_EXIT({
        setenv("TZ", "XST-5:30", 1);
        const u64 time = HostClockFileTime();
        std::exit(HostClockToLocal(time) - time == 19'800ull * 10'000'000 ? 0 : 1);
    }, testing::ExitedWithCode(0), "");
}

TEST(HostClockDeathTest, ConvertsTextToTheUsersCodePage) {
    struct { const char* locale; const char16_t* text; const char* bytes; const char16_t* textBack; } cases[] = {
        {"C", u"plain", "plain", u"plain"},
        {"de_DE", u"Größe €", "Gr\xF6\xDF" "e \x80", u"Größe €"},
        {"ko_KR", u"한a글", "\xC7\xD1" "a\xB1\xDB", u"한a글"},
        {"ru_RU", u"Мир 한 \U0001F600!", "\xCC\xE8\xF0 ? ?!", u"Мир ? ?!"},
    };
    // Lengths exclude the terminator: "한a글" has 5 bytes but 3 characters. The emoji's surrogate
    // pair becomes a single question mark.
    for (const auto& c : cases) {
        EXPECT_EXIT({
            setenv("LC_ALL", c.locale, 1);
            char bytes[32] = {};
            char16_t textBack[32] = {};
            const u32 byteCount = HostAnsiFromWide(bytes, sizeof bytes, c.text);
            const u32 length = HostAnsiToWide(textBack, 32, bytes);
            const bool isTextRight = std::string(c.bytes) == bytes && std::u16string(c.textBack) == textBack;
            const bool isLengthRight = byteCount == std::strlen(c.bytes) && length == std::u16string(textBack).size() &&
                                       HostAnsiFromWide(nullptr, 0, c.text) == byteCount;
            std::exit(isTextRight && isLengthRight ? 0 : 1);
        }, testing::ExitedWithCode(0), "") << c.locale;
    }
}
