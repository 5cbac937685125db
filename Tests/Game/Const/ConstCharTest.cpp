#include "Game/Const/ConstChar.h"
#include "Engine/Model/CpsData.h"
#include "Game/Client/CharData.h"
#include "Game/Const/ConstColor.h"

#include <gtest/gtest.h>

namespace {

constexpr u32 CAMPAIGNS = 3;

// Returns how many components of each type a campaign has in the list of this test. Professions that belong to one
// campaign have none in the others.
u32 CountComponents(u32 campaign, u32 profession) {
    const u32 onlyCampaign = ConstCharGetProfessionChapter(profession);     // counted from 1; 0: all have it
    const bool hasProfession = !onlyCampaign || onlyCampaign == campaign + 1;
    return hasProfession ? 2 + campaign : 0;
}

std::vector<u8> MakeComponentList() {
    constexpr u32 types = 20, recordSize = 4;
    std::vector<u8> file = {CAMPAIGNS};
    for (u32 campaign = 0; campaign < CAMPAIGNS; ++campaign)
        for (u32 profession = 0; profession < PROFESSION_COUNT; ++profession)
            for (u32 type = 0; type < types; ++type) {
                const u32 count = CountComponents(campaign, profession);
                file.insert(file.end(), {u8(count), 0});
                for (u32 i = 0; i < count; ++i)
                    file.insert(file.end(), {1, 0});        // always component 1
            }
    file.resize(file.size() + 2 * recordSize);              // component 0, which stands for none, and component 1
    return file;
}

}  // namespace

// The game server and the window for new looks use these numbers.
TEST(AppearanceOptions, AreNumberedAcrossTheCampaignsThatHaveTheProfession) {
    constexpr u32 sex = 1;
    ASSERT_TRUE(CompositeDataParse(MakeComponentList()));
    for (u32 profession = 1; profession < PROFESSION_COUNT; ++profession) {
        u32 nextStyle = 0, nextHairColor = 0, nextSkinColor = 0;
        for (u32 campaign = 0; campaign < CAMPAIGNS; ++campaign) {
            SCOPED_TRACE(testing::Message() << "profession " << profession << ", campaign " << campaign);
            const u32 count = CountComponents(campaign, profession);
            EXPECT_EQ(ConstCharGetAppearanceCount(CHAR_FACE, campaign, profession, sex), count);
            if (!count)
                continue;
            EXPECT_EQ(ConstCharGetHairStyle(0, campaign, profession, sex), nextStyle);
            EXPECT_EQ(ConstCharMapHairStyle(nextStyle, profession, sex).campaign, campaign);
            EXPECT_EQ(ConstCharGetHairColor(0, campaign, profession), nextHairColor);
            EXPECT_EQ(ConstCharGetSkinColor(0, campaign, profession), nextSkinColor);
            nextStyle += count;
            nextHairColor += u32(ConstColorHairGetPalette(campaign, sex, profession).size());
            nextSkinColor += u32(ConstColorSkinGetPalette(campaign, sex, profession).size());
        }
        EXPECT_LE(nextHairColor, ConstCharGetHairColorTotal(profession)) << profession;
        EXPECT_LE(nextSkinColor, ConstCharGetSkinColorTotal(profession)) << profession;
    }
}
