#include "Game/Const/ConstFilterChat.h"

#include <gtest/gtest.h>

#include <string>

using std::u16string;

TEST(ConstFilterChat, ReplacesWordsInAllSpellings) {
    struct { const char16_t* text; u32 level; const char16_t* filtered; } cases[] = {
        {u"shit happens", 1, u"---- happens"},
        {u"Shitake", 1, u"Shitake"},
        {u"Shitake", 2, u"----ake"},
        {u"mishit", 3, u"mi----"},
        {u"s.h i.t", 3, u"s.h i.t"},
        {u"oh F.U c-K!", 1, u"oh -.- ---!"},
        {u"\uFF26\uFF35\uFF23\uFF2B", 1, u"----"},
        {u"motherfucker", 1, u"----------er"},
        {u"fuc", 3, u"fuc"},
        {u"fuck", 0, u"fuck"},
        {u"fuck", 4, u"fuck"},
        {u"", 3, u""},
    };
    for (const auto& c : cases) {
        u16string text = c.text;
        ConstFilterChatApply(text.data(), c.level);
        EXPECT_EQ(text, c.filtered) << "level " << c.level;
    }
}
