#include "Ui/Pregame/ActMotd.h"
#include "Base/Platform/OsTime.h"
#include "Base/rtl/Time.h"

#include <gtest/gtest.h>

TEST(ActMotd, NewsIsShownForMatchingLanguageAndRegion) {
    constexpr u32 englishInEurope = 0x1 | 0x40000;
    const struct { const char16_t *exact, *partial; bool isShown; } cases[] = {
        {u"", u"", true},
        {u"LangEnglish LocEurope", u"", true},
        {u"langenglishman", u"", true},
        {u"LangEnglish LocAmerica", u"", false},
        {u"", u"LangGerman LangEnglish", true},
        {u"", u"LangGerman LangFrench", false},
        {u"LocEurope", u"\"LangEnglish\"\tLangFrench", true},
    };
    for (const auto& c : cases) {
        u32 exact, partial;
        ASSERT_TRUE(MotdParseFlags(c.exact, &exact) && MotdParseFlags(c.partial, &partial));
        EXPECT_EQ(MotdFlagMatches(englishInEurope, exact, partial), c.isShown);
    }
    u32 mask;
    EXPECT_FALSE(MotdParseFlags(u"LangEnglish Lang", &mask));
}

TEST(ActMotd, EventsRepeatEveryYear) {
    const struct { OsCalendarTime time; u32 row; bool isOn; } cases[] = {
        {{2026, 12, 12, 0, 19, 0, 0}, 3, false}, {{2026, 12, 31, 0, 23, 0, 0}, 3, true},
        {{2027, 1, 1, 0, 10, 0, 0}, 3, false},   {{2027, 1, 1, 0, 10, 0, 0}, 4, true},
        {{2027, 4, 1, 0, 8, 0, 0}, 6, true},     {{2027, 4, 2, 0, 8, 0, 0}, 6, false},
    };
    for (const auto& c : cases)
        EXPECT_EQ(MotdFindEvent(c.row, TimeFileTimeToSeconds(OsTimeToFileTime(c.time))) != nullptr, c.isOn) << c.row;
}
