#include "Game/Const/ConstTxtEmb.h"

#include "Base/Platform/OsStr.h"

#include <gtest/gtest.h>

#include <cstdlib>
#include <string>

// The language is determined only once, so each case runs in a separate process.
TEST(ConstTxtEmbDeathTest, EmbeddedTextsAreInUsersLanguage) {
    struct { const char* locale; const char16_t* yes; } cases[] = {
        {"C", u"Yes"}, {"ko_KR", u"예"}, {"fr_FR", u"Oui"}, {"de_CH", u"Ja"}, {"it_IT", u"Sì"}, {"es_MX", u"Sí"},
        {"zh_TW", u"是"}, {"zh_CN", u"是"}, {"ja_JP", u"はい"}, {"pl_PL", u"Tak"}, {"ru_RU", u"Да"}, {"cs_CZ", u"Yes"},
    };
    for (const auto& c : cases) {
        EXPECT_EXIT({
            setenv("LC_ALL", c.locale, 1);
            char16_t text[16];
            OsStrToWide(text, ConstTxtEmbGetText(53), 16);
            std::exit(std::u16string(text) == c.yes ? 0 : 1);
        }, testing::ExitedWithCode(0), "") << c.locale;
    }
}
