#include "Base/Platform/Pr.h"
#include "Game/Client/AcctCli.h"
#include "Game/Client/ChCliAttrib.h"
#include "Game/Client/ChCliHero.h"
#include "Game/Client/ChCliRequest.h"
#include "Game/Client/ChCliServer.h"
#include "Game/Const/ConstSkill.h"
#include "Net/Conn/MsgNames.h"
#include "Practice/CharacterFiles.h"
#include "Practice/ServerHero.h"
#include "Practice/ServerSocial.h"
#include "Tests/Ui/Game/SkillPlayer.h"
#include "Ui/Game/Skill/GmCtlSkList.h"
#include "Ui/Game/Skill/SkListGrouping.h"
#include "Ui/UiContentFiles.h"

namespace {

using enum SkillPlayer::Skill;
constexpr u32 PLAYER_AGENT = SkillPlayer::PLAYER_AGENT;
constexpr char16_t NUMBER_AS_NAME[] = {0x100 + 30'001, 0};    // displayed as "30001"

}  // namespace

TEST(DeckBuilder, SpendsAttributePointsAndEquipsDraggedSkill) {
    SkillPlayer player(SERVER_TOWN);
    player.OpenWindow(GM_WINDOW_DECK_BUILDER);
    constexpr u32 illWishing = 7;
    const Vec2 raise = player.FindText("\"Ill Wishing\"") - Vec2{82, 0}, lower = {raise.x - 28, raise.y};
    for (const Vec2 button : {raise, raise, raise, lower})
        player.ClickAt(button);
    EXPECT_TRUE(player.WaitForText("57 of 60 points"));
    EXPECT_EQ(player.GetBuild().ranks[illWishing], 2u);

    // The answer to an earlier click arrives during this one. It sets the free points first to 0, then to 57.
    player.net.Window().Move(raise.x, raise.y);
    player.net.Window().Press();
    player.net.Window().Run();
    player.net.Do([] {
        for (u32 points : {0u, 57u})
            CharCliAttribSetFreePoints(PLAYER_AGENT, points);
    });
    player.net.Window().Release();
    EXPECT_EQ(player.GetBuild().ranks[illWishing], 3u);
    player.SaveScreenshot("DeckBuilder");

    // Collapse the attributes. The skill's group opened when its rank was raised.
    player.ClickText("\"Attributes (");
    player.Drag(player.FindText("\"Creeping Chill"), player.GetDeckSlot(7));
    EXPECT_EQ(player.GetSkills(), (SkillPlayer::Bar{REST, 0, FLEET, GLOW, SPARK, ONWARD, VIGIL, CHILL}));
}

TEST(DeckBuilder, LowersRanksOnMissionsOnlyIfServerAllowsIt) {
    SkillPlayer player(SERVER_MEADOW);
    player.OpenWindow(GM_WINDOW_DECK_BUILDER);
    constexpr u32 illWishing = 7, canLower = 1;
    const Vec2 raise = player.FindText("\"Ill Wishing\"") - Vec2{82, 0}, lower = {raise.x - 28, raise.y};
    player.ClickAt(raise);
    player.ClickAt(lower);
    EXPECT_EQ(player.GetBuild().ranks[illWishing], 1u);
    player.Receive(MSG_INSTANCE_FLAGS, canLower);
    player.Settle();
    player.ClickAt(lower);
    EXPECT_EQ(player.GetBuild().ranks[illWishing], 0u);
}

TEST(DeckBuilder, GroupingByCostListsAdrenalineBeforeEnergy) {
    SkillPlayer player(SERVER_TOWN);
    player.net.Do([] {
        const auto getGroup = [](u32 skill) { return SkListGetGroup(SKLIST_GROUP_COST, skill, PLAYER_AGENT); };
        ASSERT_TRUE(ConstSkillGet(CUT).adrenaline && !ConstSkillGet(CHILL).adrenaline);
        EXPECT_LT(getGroup(CUT).order, getGroup(CHILL).order);
        EXPECT_GT(getGroup(CUT).order, 0u);
    });
}

TEST(DeckBuilder, ChangingSecondaryProfessionUnequipsItsSkills) {
    SkillPlayer player(SERVER_TOWN);
    player.OpenWindow(GM_WINDOW_DECK_BUILDER);
    player.ClickText("\"Fighter / Bone mage");
    player.ClickText("\"Fighter / Healer");
    EXPECT_TRUE(player.WaitUntil([] { return CharCliGetSkillbarSlot(PLAYER_AGENT, 1).skill == 0; }));
    EXPECT_TRUE(player.WaitForText("\"Mending\""));
    EXPECT_FALSE(IsDrawn("\"Grave Lore\""));

    player.ClickText("\"Ill Wishing (1)");            // an attribute of the previous profession
    player.Drag(player.FindText("\"Ill Wishing (1)") - Vec2{0, 24}, player.GetDeckSlot(2));
    EXPECT_TRUE(player.WaitForText("That is not for your profession."));
    EXPECT_EQ(player.GetSkills()[2], u32(FLEET)) << "the previous skill has to stay";
}

TEST(DeckBuilder, NewSecondaryProfessionUnlocksItsFirstSkill) {
    SkillPlayer player(SERVER_TOWN);
    player.OpenWindow(GM_WINDOW_DECK_BUILDER);
    player.ClickText("\"Fighter / Bone mage");
    player.ClickText("\"Fighter / Healer");
    EXPECT_TRUE(player.WaitForText("\"Mending (1)"));
    for (u32 skill : player.GetBuild().learnt)
        EXPECT_TRUE(player.Query([=] { return AcctCliGetUnlockedSkills().Get(skill); })) << skill;
}

TEST(DeckBuilder, HeroCanUseAccountSkillsAndWindowSurvivesHeroRemoval) {
    SkillPlayer player(SERVER_TOWN);
    static constexpr u32 agent = 90, hero = 1, level = 12, healer = 3, name = 30'001, points = 20, mend = 3214;
    player.RunOnServer([](ServerLink& link) {
        constexpr u32 emptySlots[SKILLBAR_SLOTS] = {};
        u32 unlocked[SKILL_COUNT / 32 + 1] = {};
        unlocked[mend / 32] = 1u << mend % 32;
        link.Send(MSG_UNLOCKED_SKILLS, std::size(unlocked), unlocked);
        ServerAddCharacter(link, {agent, name, CHARACTER_GUARD_FILE, {-90, 20}});
        link.Send(MSG_HERO_AVAILABLE, hero, level, healer, 0, CHARACTER_GUARD_FILE, 0, 0, 0);
        link.Send(MSG_HERO_ACTIVATED, hero, agent, 0, 0);
        link.Send(MSG_ATTRIBUTES_BEGIN, agent, points, points);
        link.Send(MSG_PROFESSIONS, agent, healer, 0, 0);
        link.Send(MSG_SKILL_BAR, agent, std::size(emptySlots), emptySlots, std::size(emptySlots), emptySlots, 1);
        link.Send(MSG_HERO_JOINED, SERVER_PARTY, SERVER_PLAYER, agent, hero, level);
    });
    player.OpenWindow(GM_WINDOW_DECK_BUILDER, agent);
    player.ClickText("\"Attributes (20 of 20");
    player.ClickText("\"Mending (1)");
    player.Drag(player.FindText("\"Mending (1)") - Vec2{0, 24}, player.GetDeckSlot(0));
    EXPECT_TRUE(player.WaitUntil([] { return CharCliGetSkillbarSlot(agent, 0).skill == mend; }));

    player.Receive(MSG_HERO_LEFT, SERVER_PARTY, SERVER_PLAYER, agent);
    player.Receive(MSG_HERO_DEACTIVATED, agent);
    player.Receive(MSG_AGENT_LEFT_GAME, agent);
    EXPECT_TRUE(player.WaitForText("Practice's skills\""));
}

TEST(DeckBuilder, HeroKeepsSkillThatPlayerHasUnlocked) {
    SkillPlayer player(SERVER_TOWN);
    player.net.Do([] { CharCliRequestHeroAdd(2); });
    ASSERT_TRUE(player.WaitUntil([] { return CharCliFindHeroByAgent(SERVER_HERO) != nullptr; }));
    player.OpenWindow(GM_WINDOW_DECK_BUILDER, SERVER_HERO);
    player.ClickText("\"Attributes (");              // makes room for the skills
    player.ClickText("\"Marrow Craft (1)");
    player.Drag(player.FindText("\"Marrow Craft (1)") - Vec2{0, 24}, player.GetDeckSlot(7));
    player.Settle();
    player.net.Do([] { EXPECT_NE(CharCliGetSkillbarSlot(SERVER_HERO, 7).skill, 0u); });
}

TEST(DeckBuilder, RemembersScrollPositionOfSkillList) {
    const char* skillName = "\"Fleet of Foot\"";
    SkillPlayer player(SERVER_TOWN);
    player.OpenWindow(GM_WINDOW_DECK_BUILDER);
    const Vec2 before = player.FindText(skillName);
    player.net.Window().Move(before.x, before.y);
    player.net.Window().Wheel(-120);
    player.net.AdvanceTime(300);
    const f32 scrolled = player.FindText(skillName).y;
    EXPECT_GT(scrolled, before.y + 20);
    player.net.Do([] { GmViewCloseWindow(GM_WINDOW_DECK_BUILDER); });
    player.OpenWindow(GM_WINDOW_DECK_BUILDER);
    player.net.AdvanceTime(300);
    EXPECT_EQ(player.FindText(skillName).y, scrolled);
}

TEST(DeckBuilder, ChangingGroupingScrollsToTop) {
    SkillPlayer player(SERVER_TOWN);
    player.OpenWindow(GM_WINDOW_DECK_BUILDER);
    player.Settle();
    for (u32 grouping = SKLIST_GROUPING_COUNT; grouping-- > 0;) {
        player.net.Do([=] { PrSetInt(PrIntSkillListSortMethod, s32(grouping)); });
        player.Settle();
        player.net.Do([=] {
            constexpr u32 deck = 7, list = 3;
            const HFrame window = GmViewGetWindow(GM_WINDOW_DECK_BUILDER);
            EXPECT_EQ(FrameSendMessage(FrameGetChild(FrameGetChild(window, deck), list), SK_LIST_GET_SCROLL), 0)
                << grouping;
        });
    }
}

TEST(DeckBuilder, OpenedGroupStaysUnderPointer) {
    SkillPlayer player(SERVER_TOWN);
    player.OpenWindow(GM_WINDOW_DECK_BUILDER);
    player.ClickText("\"Fleet of Foot\"");
    const Vec2 group = player.FindText("\"Field Craft (");
    player.ClickAt(group);
    EXPECT_TRUE(player.WaitForText("\"Catch Your Breath\""));
    EXPECT_EQ(player.FindText("\"Field Craft (").y, group.y);
}

TEST(DeckBuilder, NewSkillGoesIntoSelectedSlot) {
    SkillPlayer player(SERVER_TOWN);
    player.Receive(MSG_SKILL_OFFERED, SERVER_WARDEN, CAMP);
    const Vec2 take = player.FindText("\"Take\"");
    player.ClickAt({take.x + 120, take.y + 76});
    player.SaveScreenshot("SkillPlace");
    player.ClickAt(take);
    EXPECT_TRUE(player.WaitForWindow(GM_WINDOW_SKILL_PLACE, false));
    EXPECT_TRUE(player.WaitUntilSent(REQUEST_PLACE_SKILL, "7"));
}

TEST(DeckBuilder, CapturesSelectedSkillOfFoe) {
    SkillPlayer player(SERVER_MEADOW);
    const u32 skills[] = {STAND_FIRM, CUT}, foes[] = {SERVER_FOE};
    player.Receive(MSG_SHORT_FIRST_LIST, std::size(skills), skills);
    player.Receive(MSG_SECOND_LIST, std::size(foes), foes);
    player.Receive(MSG_SKILLS_TO_CAPTURE);
    player.ClickText("\"Sweeping Cut");
    player.SaveScreenshot("SkillCapture");
    player.ClickText("\"Capture\"");
    EXPECT_TRUE(player.WaitUntilSent(REQUEST_CAPTURE_SKILL, "3211"));
}

TEST(CharacterSheet, DisplaysSelectedTitleAndListsFeats) {
    SkillPlayer player(SERVER_TOWN);
    player.OpenWindow(GM_WINDOW_ATTRIBUTES);
    EXPECT_TRUE(player.WaitForText("\"4,000 / 10,000\""));
    player.ClickText("\"Titles");
    EXPECT_TRUE(IsDrawn(StrFormat("@%u", UI_FILE_RADIO_MARKS))) << "only one title can be worn";
    player.DoubleClick(player.FindText("\"Stroller"));
    EXPECT_TRUE(player.WaitUntilSent(REQUEST_WEAR_TITLE));
    EXPECT_EQ(player.CountSent(REQUEST_REMOVE_TITLE), 0u)
        << "the second click must not remove the title";
    player.SaveScreenshot("CharacterSheet");

    constexpr u32 featsService = 2, set = 1, today = 0;
    player.Receive(MSG_SERVICE_OPENED, SERVER_WARDEN, featsService, set);
    for (u32 rank = 0; rank < 4; ++rank)
        player.Receive(MSG_FEAT, set, 0, today, rank, 1200 - rank, NUMBER_AS_NAME, 0);
    player.Receive(MSG_FEATS_END, set, today);
    for (const char* text : {"\"1,200\"", "\"30001\"", "\"4.\""})
        EXPECT_TRUE(player.WaitForText(text)) << text;
    player.Receive(MSG_SERVICE_OPENED, SERVER_WARDEN, featsService, set + 1);
    player.Settle();
    EXPECT_FALSE(IsDrawn("\"1,200\""));
}
