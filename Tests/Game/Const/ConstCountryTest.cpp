#include "Game/Const/ConstCountry.h"
#include "Engine/Text/Text.h"
#include "Game/Const/ConstText.h"

#include <gtest/gtest.h>

#include <set>
#include <string>

TEST(ConstCountry, NamesDoNotDependOnPracticeWorldStrings) {
    std::set<std::u16string> practiceTexts;
    for (u32 id = ConstTextStringCount; id < ConstTextFileCount * ConstTextStringsPerFile; ++id)
        practiceTexts.insert(TextEncodeId(id));
    for (u32 i = 0; ConstCountryGetCode(i); ++i)
        EXPECT_FALSE(practiceTexts.contains(ConstCountryGetName(i))) << i;
}
