#include "Engine/AgentView/AvApi.h"
#include "Engine/AgentView/AvEvent.h"
#include "Game/Client/ChCliRequest.h"
#include "Game/Client/CharProperty.h"
#include "Game/Client/NotifyWindows.h"
#include "Item/ItCli.h"
#include "Item/ItCliServer.h"
#include "Practice/ServerCodes.h"
#include "Practice/ServerFight.h"
#include "Tests/Stage/Drawn.h"
#include "Tests/Ui/Game/Followers.h"
#include "Tests/Ui/Game/SkillPlayer.h"
#include "Ui/Controls/UiCtlProgress.h"
#include "Ui/Game/Skill/GmCtlTextureCache.h"
#include "Ui/Game/Skill/GmSkHelpers.h"
#include "Ui/UiCtlHelpers.h"
#include "Ui/UiGame.h"

#include <set>

namespace {

using enum SkillPlayer::Skill;
constexpr u32 OWN = SkillPlayer::OWN;

}  // namespace

TEST(SkillBar, ASkillIsUsedByItsKeyAndShowsItsEffectUntilThatEnds) {
    SkillPlayer player(SERVER_MEADOW);
    player.PointAt(player.GetSlot(1));
    EXPECT_TRUE(player.WaitForText("\"Creeping Chill\""));

    player.PressKey(EvtKey0 + 3);
    EXPECT_TRUE(player.WaitUntil([] { return CharCliSkillbarGetRecharge(OWN, 2) > 0; }));
    player.PointAt(player.GetFirstIcon(GM_CHILD_EFFECTS));
    EXPECT_TRUE(player.WaitForText("\"Fleet of Foot\""));
    EXPECT_TRUE(player.WaitForText("#FF4E9C49")) << "the bar of its time, in the colour of its type";

    constexpr u32 morale = 157, adrenaline = 208;
    player.Receive(morale, OWN, 85);
    player.Receive(adrenaline, OWN, 50);
    player.Receive(MSG_FLOAT_PROPERTY, PROPERTY_ACTIVATION, OWN, 8.f);
    player.Receive(MSG_PROPERTY_WITH_TARGET, PROPERTY_SKILL, OWN, OWN, REST);
    player.PressKey(EvtKeyTab);
    player.Receive(MSG_PROPERTY_WITH_TARGET, PROPERTY_SKILL, SERVER_FOE, OWN, SPARK);
    player.PointAt(player.GetSlot(1));
    for (const char* text : {"\"-15%\"", "\"Catch Your Breath\"", "\"Spark\""})
        EXPECT_TRUE(player.WaitForText(text)) << text;
    player.SaveScreenshot("SkillBar");
}

TEST(SkillBar, ANewSkillHidesTheNameOfTheLastOne) {
    SkillPlayer player(SERVER_MEADOW);
    player.net.Do([] { AgentViewSelect(SERVER_FOE); });
    for (u32 agent : {OWN, u32(SERVER_FOE)}) {      // in the casting bar, and below the target
        const auto starts = [&](u32 skill) {
            player.net.Do([=] { NotifyWindows(UI_MSG_SKILL_STARTED, SkillStartedMsg{agent, skill, 2, 2}); });
        };
        starts(REST);
        EXPECT_TRUE(player.WaitForText("\"Catch Your Breath\"")) << agent;
        starts(CHILL);
        EXPECT_TRUE(player.WaitForText("\"Creeping Chill\"")) << agent;
        EXPECT_FALSE(IsDrawn("\"Catch Your Breath\"")) << agent;
    }
}

TEST(SkillBar, BelowTheTargetNoOldSkillOutlastsTheNewOne) {
    SkillPlayer player(SERVER_MEADOW);
    for (const auto& [skill, seconds] : {std::pair(REST, 4.f), {CHILL, 0.5f}})
        player.net.Do([=] {
            NotifyWindows(UI_MSG_SKILL_STARTED, SkillStartedMsg{SERVER_FOE, skill, seconds, seconds});
        });
    for (u32 second = 0; second < 7; ++second)
        player.net.AdvanceTime(1000);
    player.net.Do([] {
        const HFrame monitor = FrameGetChild(GmViewGetFrame(), GM_CHILD_SKILL_MONITOR);
        EXPECT_EQ(FrameGetRelative(FrameGetChild(monitor, SERVER_FOE), FRAME_FIRST), HFrame());
    });
}

TEST(SkillBar, ASpellForAFoeCostsNothingWithoutOne) {
    SkillPlayer player(SERVER_MEADOW, {.lagMs = 300});
    constexpr u32 slot = 4, fallen = SERVER_FOE;
    player.RunOnServer([](ServerLink& link) { ServerHurtFoe(link, SERVER_FOE, SERVER_NPC_HEALTH); });
    for (u32 target : {0u, SERVER_WARDEN, fallen}) {
        player.net.Do([=] { AgentViewSelect(target); });
        player.net.ClearLog();
        player.PressKey(EvtKey0 + 1 + slot);
        EXPECT_TRUE(player.WaitForLog("<  76")) << target;
        player.Settle();
        player.RunOnServer([=](ServerLink& link) { EXPECT_TRUE(link.visit.busySkills.empty()) << target; });
        player.net.Do([=] {
            EXPECT_FALSE(CharCliSkillbarIsSlotPending(OWN, slot)) << target;
            EXPECT_EQ(CharCliSkillbarGetRecharge(OWN, slot), 0u) << target;
            EXPECT_EQ(AgentViewGetEnergyBar(OWN).fraction, 1) << target;
        });
    }
    EXPECT_TRUE(player.WaitForText("\"Choose a foe first.\""));
}

TEST(SkillBar, AWeaponSetTellsItsWeaponAndAnotherIsAskedForOnce) {
    SkillPlayer player(SERVER_MEADOW);
    const Vec2 first = player.GetFirstIcon(GM_CHILD_WEAPON_BAR), third = first + Vec2{84, 0};
    player.PointAt(first);
    EXPECT_TRUE(player.WaitForText("\"Wayfarer's Blade"));
    constexpr u32 burden = 9005;
    player.net.Do([] { ItCliOnItem(burden, 0, ITEM_TYPE_BUNDLE, 0, 0, ITEM_NO_RECIPE, 0, 0, 1); });
    player.Receive(MSG_EQUIPMENT_PIECE, OWN, 0, burden);
    player.DoubleClick(third);
    EXPECT_TRUE(player.WaitForLog("<  56 weapon set          2"));
    EXPECT_EQ(player.net.Log().find("<  52"), std::string::npos) << "he only drops a burden with the set that he has";
}

TEST(SkillBar, TheLastWeaponSetThatWasAskedForCounts) {
    const auto keepsSilent = [](ServerLink& link, const u32* record) {
        return link.Kind() == ServerKind::Game && record[0] == REQUEST_WEAPON_SET;
    };
    SkillPlayer player(SERVER_MEADOW, {.answer = keepsSilent});
    for (u32 set : {1, 2, 0})
        player.PressKey(EvtKeyF1 + set);
    player.RunOnServer([](ServerLink&) {});
    const auto has = [&](const char* set) {
        return player.net.Log().find(std::string("<  56 weapon set          ") + set) != std::string::npos;
    };
    EXPECT_TRUE(has("1") && !has("0")) << "one at a time";
    player.Receive(MSG_WEAPON_SET_CHOSEN, SERVER_INVENTORY, 1);
    EXPECT_TRUE(player.WaitForLog("<  56 weapon set          0"));
    EXPECT_FALSE(has("2"));
    player.Receive(MSG_WEAPON_SET_CHOSEN, SERVER_INVENTORY, 0);
    player.PressKey(EvtKeyF1 + 1);
    player.net.ClearLog();
    for (u32 i = 0; i < 6; ++i)
        player.Settle();
    player.PressKey(EvtKeyF1 + 1);
    EXPECT_TRUE(player.WaitForLog("<  56 weapon set          1")) << "none has ever come";
}

TEST(SkillBar, AWeaponThatIsGoneLeavesItsSet) {
    SkillPlayer player(SERVER_MEADOW);
    u32 weapon = 0;
    player.net.Do([&] { weapon = ItCliGetWeaponSet(0).mainHand; });
    player.PointAt(player.GetFirstIcon(GM_CHILD_WEAPON_BAR));
    EXPECT_TRUE(player.WaitForText("\"Wayfarer's Blade\""));
    const std::string drawn = GetDrawing();
    player.Receive(MSG_ITEM_TAKEN, SERVER_INVENTORY, weapon);
    player.Settle();
    EXPECT_FALSE(IsDrawn("\"Wayfarer's Blade\"")) << drawn << "-----" << GetDrawing();
}

TEST(SkillBar, ManyEffectsStayInTheirPlace) {
    SkillPlayer player(SERVER_MEADOW);
    for (u32 count = 1; count <= 12; ++count) {
        player.Receive(MSG_BUFF_ADDED, OWN, SERVER_FOE, REST + count, 0, count);
        player.net.Window().Run();
        player.net.Do([&] {
            const HFrame effects = FrameGetChild(GmViewGetFrame(), GM_CHILD_EFFECTS);
            const FrameSize room = FrameGetGeometry(effects).size;
            u32 inside = 0;
            std::set<std::pair<f32, f32>> corners;
            CtlForEachChild(effects, [&](HFrame icon) {
                const auto [at, size, parent, anchors] = FrameGetGeometry(icon);
                inside += size.width == 52 && at.x >= 0 && at.y >= 0 && at.x + size.width <= room.width &&
                          at.y + size.height <= room.height;
                corners.emplace(at.x, at.y);
            });
            EXPECT_EQ(inside, count);
            EXPECT_EQ(corners.size(), count);
        });
    }
    player.SaveScreenshot("ManyEffects");
}

TEST(SkillBar, AnIconShowsThePartThatIsLeftOfItsLongestEffect) {
    constexpr u32 cursed = 8, first = 8, image = 0, duration = 2, pop = 3;
    SkillPlayer player(SERVER_MEADOW);
    player.Receive(MSG_TIMED_BUFF_ADDED, OWN, CHILL, cursed, first, 40.f);
    player.Receive(MSG_TIMED_BUFF_ADDED, OWN, CHILL, cursed, first + 1, 20.f);
    HFrame icon = 0;
    player.net.Do([&] { icon = FrameGetRelative(FrameGetChild(GmViewGetFrame(), GM_CHILD_EFFECTS), FRAME_FIRST); });
    player.Receive(MSG_TIMED_BUFF_ADDED, OWN, SPARK, cursed, first + 2,
                   40.f);    // one that is renewed passes it, and swells
    for (u32 i = 0; i < 10; ++i)
        player.Settle();
    const auto shows = [&](s32 expected, bool swells) {
        player.net.Do([=] {
            const HFrame bar = FrameGetChild(FrameGetChild(FrameGetChild(icon, image), duration), 0);
            EXPECT_NEAR(CtlGetMsg(bar, CTL_PROGRESS_GET_VALUE), expected, 100);
            EXPECT_EQ(FrameGetChild(icon, pop) != 0, swells);
        });
    };
    player.Receive(MSG_BUFF_REMOVED, OWN, first);
    shows(5000, false);                                 // ten of its twenty seconds
    player.Receive(MSG_TIMED_BUFF_ADDED, SERVER_WARDEN, CHILL, cursed, first + 1, 20.f);
    player.Receive(MSG_BUFF_RENEWED, SERVER_WARDEN,   cursed, first + 1, 5.f);
    shows(5000, false);                               // another's effects have the same numbers
    player.Receive(MSG_BUFF_RENEWED, OWN, cursed,   first + 1, 5.f);
    shows(10000, true);                             // all of what is fewer than before
}

TEST(SkillBar, AdrenalineThatHasFadedIsSeenAgainWhenItChanges) {
    SkillPlayer player(SERVER_MEADOW);
    const auto isSeen = [&] {                       // as a second part of the flames
        player.Settle();
        return std::ranges::count_if(GetDrawnLines(),
                                     [](const std::string& line) { return line.ends_with("@143772"); }) > 1;
    };
    player.Receive(MSG_ADRENALINE_GAINED, OWN, 50);
    EXPECT_TRUE(isSeen());
    for (u32 i = 0; i < 25; ++i)
        player.Settle();
    EXPECT_FALSE(isSeen());
    player.Receive(MSG_ADRENALINE, OWN, ONWARD, 0, 25);
    EXPECT_TRUE(isSeen());
}

TEST(SkillBar, ADoubleClickEndsWhatIsMaintained) {
    SkillPlayer player(SERVER_MEADOW);
    const FrameRect upkeep = player.GetRect(GM_CHILD_UPKEEP);    // the first one lies where the screen's edge is near
    const Vec2 firstUpkeep{upkeep.right - 20, upkeep.top - 20};
    player.ClickAt(player.GetSlot(6));
    EXPECT_TRUE(player.WaitForLog("43, 1, 0.04\n")) << "it costs one of the four arrows in the energy bar";
    player.PointAt(firstUpkeep);
    EXPECT_TRUE(player.WaitForText("\"Lantern Vigil\""));
    player.net.ClearLog();
    player.DoubleClick(firstUpkeep);
    EXPECT_TRUE(player.WaitForLog("<  47"));
    EXPECT_TRUE(player.WaitForLog("43, 1, 0.0533")) << "that arrow has returned";
}

TEST(SkillBar, EachQuickClickOnAnOwnSkillCounts) {
    SkillPlayer player(SERVER_MEADOW);
    const Vec2 fleet = player.GetSlot(2);
    player.Receive(MSG_SKILL_DISABLED, OWN, FLEET, 0);
    player.net.Window().Click(fleet.x, fleet.y);
    player.Receive(MSG_SKILL_READY, OWN, FLEET, 0);
    player.net.ClearLog();
    player.net.Window().Press(EvtButtonLeft, 1);
    player.net.Window().Release();
    EXPECT_TRUE(player.WaitForLog("<  76")) << "it was ready for the second one";
}

TEST(SkillBar, ADoubleClickOrdersAHerosSkillOnce) {
    SkillPlayer player(SERVER_MEADOW);
    constexpr u32 bar = 219, heroBar = 5;
    const u32 skills[SKILLBAR_SLOTS] = {SPARK}, copies[SKILLBAR_SLOTS] = {};
    player.RunOnServer(SendFollowers);
    player.Receive(bar, HERO, std::size(skills), skills, std::size(copies), copies, 1);
    player.net.Do([] { NotifyWindows(UI_MSG_HERO_COMMANDER_OPEN, 1); });
    player.Settle();
    Vec2 slot;
    player.net.Do([&] {
        const HFrame frame = FrameGetChild(FrameGetChild(GmViewGetWindow(GM_WINDOW_HERO_COMMANDER), heroBar), 0);
        const FrameSize size = FrameGetGeometry(frame).size;
        slot = FrameMapPoint(frame, {size.width / 2, size.height / 2}, 0);
    });
    player.net.ClearLog();
    player.DoubleClick(slot);
    const std::string log = player.net.Log();
    const size_t order = log.find("game <  32 ");
    EXPECT_NE(order, log.npos) << log;
    EXPECT_EQ(log.find("game <  32 ", order + 1), log.npos) << log;
    EXPECT_EQ(log.find("game <  33 "), log.npos) << log;
}

TEST(SkillBar, InATownAClickOpensTheWindowWhereSkillsAreDragged) {
    SkillPlayer player(SERVER_TOWN);
    player.ClickAt(player.GetSlot(0));
    ASSERT_TRUE(player.WaitForWindow(GM_WINDOW_DECK_BUILDER));
    player.Drag(player.GetDeckSlot(0), player.GetDeckSlot(2));
    player.Drag(player.GetDeckSlot(1), player.GetDeckSlot(7));
    player.Drag(player.GetDeckSlot(4), {700, 400});
    const SkillPlayer::Bar expected = {FLEET, 0, REST, GLOW, 0, ONWARD, VIGIL, CHILL};
    EXPECT_EQ(player.GetSkills(), expected);
    EXPECT_EQ(player.GetBuild().bar, expected);
}

TEST(SkillBar, WhatIsChangedRightAfterLoadingABuildStays) {
    SkillPlayer player(SERVER_TOWN);
    constexpr u32 tactics = 3, unknown = 700;
    const struct { const char* name; void (*change)(); SkillPlayer::Bar bar; } cases[] = {
        {"nothing", [] {}, {REST, GLOW}},
        {"a skill is placed", [] { CharCliSkillbarChangeSlot(OWN, 3, SPARK, 0); }, {REST, GLOW, 0, SPARK}},
        {"one is taken away", [] { CharCliSkillbarChangeSlot(OWN, 0, 0, 0); }, {0, GLOW}},
        {"one is moved", [] { CharCliSkillbarMoveSlot(OWN, 0, 5); }, {0, GLOW, 0, 0, 0, REST}},
        {"one is refused", [] { CharCliSkillbarChangeSlot(OWN, 3, unknown, 0); }, {REST, GLOW}},
        {"one that is refused is moved",
         [] {
             CharCliSkillbarChangeAll(OWN, std::array<u32, SKILLBAR_SLOTS>{REST, unknown});
             CharCliSkillbarMoveSlot(OWN, 1, 5);
         },
         {REST}},
        {"one that is refused is exchanged",
         [] {
             CharCliSkillbarChangeAll(OWN, std::array<u32, SKILLBAR_SLOTS>{REST, unknown, GLOW});
             CharCliSkillbarMoveSlot(OWN, 1, 2);
         },
         {REST, GLOW}},
        {"another one is placed after one that is refused",
         [] {
             CharCliSkillbarChangeSlot(OWN, 3, unknown, 0);
             CharCliSkillbarChangeSlot(OWN, 4, SPARK, 0);
         },
         {REST, GLOW, 0, 0, SPARK}},
    };
    for (const auto& [name, change, bar] : cases) {
        player.net.Do([&] {
            constexpr u32 build[SKILLBAR_SLOTS] = {REST, GLOW};
            CharCliSendRequest71(OWN, tactics);
            CharCliSkillbarChangeAll(OWN, build);
            change();
        });
        EXPECT_EQ(player.GetBuild().bar, bar) << name;
        EXPECT_EQ(player.GetSkills(), bar) << name;
    }
}

TEST(SkillBar, ARefusalIsHeardAfterARequestThatHadNoAnswer) {
    std::atomic<bool> isSilent = false;
    SkillPlayer player(SERVER_TOWN, {.answer = [&](ServerLink& link, const u32* record) {
                           return isSilent && link.Kind() == ServerKind::Game && record[0] == REQUEST_SKILL_BAR;
                       }});
    const SkillPlayer::Bar bar = player.GetSkills();
    isSilent = true;
    player.net.Do([&] { CharCliSkillbarChangeAll(OWN, bar); });
    player.Settle();
    isSilent = false;
    constexpr u32 unknown = 700;
    player.net.Do([] { CharCliSkillbarChangeSlot(OWN, 7, unknown, 0); });
    player.Settle();
    EXPECT_EQ(player.GetSkills(), bar);
}

// A curse can make it longer than it usually is. It shines once it can be used again, which the server tells.
TEST(SkillBar, TheClockOfARechargeRunsUntilItsEnd) {
    SkillPlayer player(SERVER_MEADOW);
    constexpr u32 recharge = 233, slot = 1, clock = 4, shine = 7;
    const auto shows = [&](u32 overlay) {
        bool isShown = false;
        player.net.Do([&] {
            const HFrame bar = FrameGetChild(GmViewGetFrame(), GM_CHILD_SKILL_BAR);
            isShown = FrameGetChild(FrameGetChild(FrameGetChild(bar, slot), 0), overlay) != 0;
        });
        return isShown;
    };
    EXPECT_TRUE(shows(shine));
    player.Receive(recharge, OWN, CHILL, 0, 3, 8.f);
    EXPECT_TRUE(shows(clock));
    for (u32 i = 0; i < 5; ++i)
        player.Settle();
    EXPECT_TRUE(shows(clock)) << "after five seconds";
    for (u32 i = 0; i < 5; ++i)
        player.Settle();
    EXPECT_FALSE(shows(clock) || shows(shine));
    player.Receive(MSG_SKILL_READY, OWN, CHILL, 0);
    EXPECT_TRUE(shows(shine));
}

TEST(SkillBar, DescriptionsFollowTheRank) {
    SkillPlayer player(SERVER_MEADOW);
    player.net.Do([&] {
        const struct { const char16_t* coded; std::string part; } cases[] = {
            {GmSkGetDescriptionAt(REST, 0), "60"},          {GmSkGetDescriptionAt(REST, 12), "132"},
            {GmSkGetDescriptionAt(REST, 20), "180"},        {GmSkGetDescriptionRange(CHILL, true), "15...27"},
            {GmSkGetDescriptionRange(CHILL, false), "Your foe takes"},
            {GmSkGetDescriptionAt(VIGIL, 0), "Elite Blessing"},
        };
        std::vector<std::u16string> kept;           // coded texts are temporary
        for (const auto& row : cases)
            kept.push_back(row.coded);
        for (size_t i = 0; i < kept.size(); ++i)
            EXPECT_PRED_FORMAT2(testing::IsSubstring, cases[i].part, player.DecodeText(kept[i].c_str()));
    });
}

TEST(SkillBar, IconsThatNobodyShowsGoInTheOrderOfTheirLastUse) {
    SkillPlayer player(SERVER_MEADOW);
    player.net.Do([] {
        constexpr u32 shown = 915'001, older = 915'002, newer = 915'003;
        GmCtlTextureCache cache;
        cache.Acquire(shown);
        cache.Preload(newer);
        cache.Preload(older);
        cache.Acquire(newer);
        HandleClose(cache.Get(newer));
        cache.Release(newer);
        cache.Trim(2);
        EXPECT_TRUE(cache.Has(shown) && cache.Has(newer) && !cache.Has(older));
        cache.Trim(0);
        EXPECT_TRUE(cache.Has(shown) && !cache.Has(newer));
        cache.Release(shown);
    });
}
