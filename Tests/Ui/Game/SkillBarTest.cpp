#include "Engine/AgentView/AvApi.h"
#include "Engine/AgentView/AvEvent.h"
#include "Engine/Frame/FrEvent.h"
#include "Game/Client/CharProperty.h"
#include "Game/Client/ChCliRequest.h"
#include "Item/ItCli.h"
#include "Item/ItCliServer.h"
#include "Net/Conn/CharMsg.h"
#include "Net/Conn/MsgNames.h"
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
constexpr u32 PLAYER_AGENT = SkillPlayer::PLAYER_AGENT;

}  // namespace

TEST(SkillBar, KeyUsesSkillAndShowsItsEffect) {
    SkillPlayer player(SERVER_MEADOW);
    player.PointAt(player.GetSlot(1));
    EXPECT_TRUE(player.WaitForText("\"Creeping Chill\""));

    player.PressKey(EvtKey0 + 3);
    EXPECT_TRUE(player.WaitUntil([] { return CharCliSkillbarGetRecharge(PLAYER_AGENT, 2) > 0; }));
    player.PointAt(player.GetFirstIcon(GM_CHILD_EFFECTS));
    EXPECT_TRUE(player.WaitForText("\"Fleet of Foot\""));
    EXPECT_TRUE(player.WaitForText("#FF4E9C49")) << "the bar of the remaining time, in the colour of the skill's type";

    player.Receive(MSG_MORALE, PLAYER_AGENT, 85);
    player.Receive(MSG_ADRENALINE_GAINED, PLAYER_AGENT, 50);
    player.Receive(MSG_FLOAT_PROPERTY, PROPERTY_ACTIVATION, PLAYER_AGENT, 8.f);
    player.Receive(MSG_PROPERTY_WITH_TARGET, PROPERTY_SKILL, PLAYER_AGENT, PLAYER_AGENT, REST);
    player.PressKey(EvtKeyTab);
    player.Receive(MSG_PROPERTY_WITH_TARGET, PROPERTY_SKILL, SERVER_FOE, PLAYER_AGENT, SPARK);
    player.PointAt(player.GetSlot(1));
    for (const char* text : {"\"-15%\"", "\"Catch Your Breath\"", "\"Spark\""})
        EXPECT_TRUE(player.WaitForText(text)) << text;
    player.SaveScreenshot("SkillBar");
}

TEST(SkillBar, NewSkillReplacesNameOfPreviousOne) {
    SkillPlayer player(SERVER_MEADOW);
    player.net.Do([] { AgentViewSelect(SERVER_FOE);     });
    for (u32 agent : {PLAYER_AGENT, u32(SERVER_FOE)}) {    // in the casting bar, and below the target
        const auto startSkill = [&](u32 skill) {
            player.net.Do([=] { NotifyWindows(UI_MSG_SKILL_STARTED, SkillStartedMsg{agent, skill, 2, 2}); });
        };
        startSkill(REST);
        EXPECT_TRUE(player.WaitForText("\"Catch Your Breath\"")) << agent;
        startSkill(CHILL);
        EXPECT_TRUE(player.WaitForText("\"Creeping Chill\"")) << agent;
        EXPECT_FALSE(IsDrawn("\"Catch Your Breath\"")) << agent;
    }
}

TEST(SkillBar, NameOfReplacedEnemySkillDisappears) {
    SkillPlayer player(SERVER_MEADOW);
    for (const auto& [skill, seconds] : {std::pair(REST, 4.f), {CHILL, 0.5f}})
        player.net.Do([=] {
            NotifyWindows(UI_MSG_SKILL_STARTED, SkillStartedMsg{SERVER_FOE, skill, seconds, seconds});
        });
    player.AdvanceTime(7000, 1000);
    player.net.Do([] {
        const HFrame monitor = FrameGetChild(GmViewGetFrame(), GM_CHILD_SKILL_MONITOR);
        EXPECT_EQ(FrameGetRelative(FrameGetChild(monitor, SERVER_FOE), FRAME_FIRST), HFrame());
    });
}

TEST(SkillBar, SpellWithoutValidTargetCostsNothing) {
    SkillPlayer player(SERVER_MEADOW, {.lagMs = 300});
    constexpr u32 slot = 4, deadFoe = SERVER_FOE;
    player.RunOnServer([](ServerLink& link) { ServerDamageFoe(link, SERVER_FOE, SERVER_NPC_HEALTH); });
    for (u32 target : {0u, SERVER_WARDEN, deadFoe}) {
        player.net.Do([=] { AgentViewSelect(target); });
        player.net.ClearLog();
        player.PressKey(EvtKey0 + 1 + slot);
        EXPECT_TRUE(player.WaitUntilSent(REQUEST_USE_SKILL)) << target;
        player.Settle();
        player.RunOnServer([=](ServerLink& link) { EXPECT_TRUE(link.visit.busySkills.empty()) << target; });
        player.net.Do([=] {
            EXPECT_FALSE(CharCliSkillbarIsSlotPending(PLAYER_AGENT, slot)) << target;
            EXPECT_EQ(CharCliSkillbarGetRecharge(PLAYER_AGENT, slot), 0u) << target;
            EXPECT_EQ(AgentViewGetEnergyBar(PLAYER_AGENT).fraction, 1) << target;
        });
    }
    EXPECT_TRUE(player.WaitForText("\"Choose a foe first.\""));
}

TEST(SkillBar, WeaponSetShowsItsWeaponAndIsRequestedOnce) {
    SkillPlayer player(SERVER_MEADOW);
    const Vec2 firstSet = player.GetFirstIcon(GM_CHILD_WEAPON_BAR), thirdSet = firstSet + Vec2{84, 0};
    player.PointAt(firstSet);
    EXPECT_TRUE(player.WaitForText("\"Wayfarer's Blade"));
    constexpr u32 bundle = 9005;
    player.net.Do([] { ItCliOnItem(bundle, 0, ITEM_TYPE_BUNDLE, 0, 0, ITEM_NO_RECIPE, 0, 0, 1); });
    player.Receive(MSG_EQUIPMENT_PIECE, PLAYER_AGENT, 0, bundle);
    player.net.Window().Click(thirdSet.x, thirdSet.y);
    EXPECT_TRUE(player.WaitUntilSent(REQUEST_WEAPON_SET, "2"));
    player.Receive(MSG_EQUIPMENT_PIECE, PLAYER_AGENT, 0, bundle);       // the set's weapon has replaced it
    player.net.Window().Press(EvtButtonLeft, true);
    player.net.Window().Release();
    EXPECT_EQ(player.CountSent(REQUEST_DROP_BUNDLE), 0u) << "a double click only selects the set";
    player.ClickAt(thirdSet);
    EXPECT_EQ(player.CountSent(REQUEST_DROP_BUNDLE), 1u) << "a click on the current set drops the bundle";
}

TEST(SkillBar, LastRequestedWeaponSetWins) {
    const auto ignoreWeaponSets = [](ServerLink& link, const u32* record) {
        return link.Kind() == ServerKind::Game && record[0] == REQUEST_WEAPON_SET;
    };
    SkillPlayer player(SERVER_MEADOW, {.answer = ignoreWeaponSets});
    for (u32 set : {1, 2, 0})
        player.PressKey(EvtKeyF1 + set);
    const auto wasRequested = [&](const char* set) { return player.CountSent(REQUEST_WEAPON_SET, set) != 0; };
    EXPECT_TRUE(wasRequested("1") && !wasRequested("0")) << "requests are sent one at a time";
    player.Receive(MSG_WEAPON_SET_CHOSEN, SERVER_INVENTORY, 1);
    EXPECT_TRUE(player.WaitUntilSent(REQUEST_WEAPON_SET, "0"));
    EXPECT_FALSE(wasRequested("2"));
    player.Receive(MSG_WEAPON_SET_CHOSEN, SERVER_INVENTORY, 0);
    player.PressKey(EvtKeyF1 + 1);
    player.net.ClearLog();
    for (u32 i = 0; i < 6; ++i)
        player.Settle();
    player.PressKey(EvtKeyF1 + 1);
    EXPECT_TRUE(player.WaitUntilSent(REQUEST_WEAPON_SET, "1")) << "the previous request was never answered";
}

TEST(SkillBar, RemovedWeaponDisappearsFromItsSet) {
    SkillPlayer player(SERVER_MEADOW);
    const u32 weapon = player.Query([] { return ItCliGetWeaponSet(0).mainHand; });
    player.PointAt(player.GetFirstIcon(GM_CHILD_WEAPON_BAR));
    EXPECT_TRUE(player.WaitForText("\"Wayfarer's Blade\""));
    const std::string drawn = GetDrawing();
    player.Receive(MSG_ITEM_LEFT_INVENTORY, SERVER_INVENTORY, weapon);
    player.Settle();
    EXPECT_FALSE(IsDrawn("\"Wayfarer's Blade\"")) << drawn << "-----" << GetDrawing();
}

TEST(SkillBar, ManyEffectsFitWithoutOverlapping) {
    SkillPlayer player(SERVER_MEADOW);
    for (u32 count = 1; count <= 12; ++count) {
        player.Receive(MSG_BUFF_ADDED, PLAYER_AGENT, SERVER_FOE, REST + count, 0, count);
        player.net.Window().Run();
        player.net.Do([&] {
            const HFrame effects = FrameGetChild(GmViewGetFrame(), GM_CHILD_EFFECTS);
            const FrameSize available = FrameGetGeometry(effects).size;
            u32 visibleCount = 0;
            std::set<std::pair<f32, f32>> corners;
            CtlForEachChild(effects, [&](HFrame icon) {
                const auto [at, size, parent, anchors] = FrameGetGeometry(icon);
                visibleCount += size.width == 52 && at.x >= 0 && at.y >= 0 && at.x + size.width <= available.width &&
                                at.y + size.height <= available.height;
                corners.emplace(at.x, at.y);
            });
            EXPECT_EQ(visibleCount, count);
            EXPECT_EQ(corners.size(), count);
        });
    }
    player.SaveScreenshot("ManyEffects");
}

TEST(SkillBar, EffectIconShowsRemainingTimeOfLongestEffect) {
    constexpr u32 rank = 8, first = 8, image = 0, duration = 2, pop = 3;
    SkillPlayer player(SERVER_MEADOW);
    player.Receive(MSG_TIMED_BUFF_ADDED, PLAYER_AGENT, CHILL, rank, first, 40.f);
    player.Receive(MSG_TIMED_BUFF_ADDED, PLAYER_AGENT, CHILL, rank, first + 1, 20.f);
    const HFrame icon =
        player.Query([] { return FrameGetRelative(FrameGetChild(GmViewGetFrame(), GM_CHILD_EFFECTS), FRAME_FIRST); });
    // If the first effect is renewed, its icon moves past this one and swells.
    player.Receive(MSG_TIMED_BUFF_ADDED, PLAYER_AGENT, SPARK, rank, first + 2, 40.f);
    for (u32 i = 0; i < 10; ++i)
        player.Settle();
    const auto expectIcon = [&](s32 expected, bool isSwelling) {
        player.net.Do([=] {
            const HFrame bar = FrameGetChild(FrameGetChild(FrameGetChild(icon, image), duration), 0);
            EXPECT_NEAR(CtlQuery(bar, CTL_PROGRESS_GET_VALUE), expected, 100);
            EXPECT_EQ(FrameGetChild(icon, pop) != 0, isSwelling);
        });
    };
    player.Receive(MSG_BUFF_REMOVED, PLAYER_AGENT, first);
    expectIcon(5000, false);                        // ten of its twenty seconds
    player.Receive(MSG_TIMED_BUFF_ADDED, SERVER_WARDEN, CHILL, rank, first + 1, 20.f);
    player.Receive(MSG_BUFF_RENEWED, SERVER_WARDEN, rank, first + 1, 5.f);
    expectIcon(5000, false);                        // other agents' effects may have the same ids
    player.Receive(MSG_BUFF_RENEWED, PLAYER_AGENT, rank, first + 1, 5.f);
    expectIcon(10000, true);                        // all of the new, shorter duration
}

TEST(SkillBar, AdrenalineReappearsWhenItChanges) {
    SkillPlayer player(SERVER_MEADOW);
    const auto isAdrenalineVisible = [&] {          // the flames then have a second part
        player.Settle();
        return std::ranges::count_if(GetDrawnLines(),
                                     [](const std::string& line) { return line.ends_with("@143772"); }) > 1;
    };
    player.Receive(MSG_ADRENALINE_GAINED, PLAYER_AGENT, 50);
    EXPECT_TRUE(isAdrenalineVisible());
    for (u32 i = 0; i < 25; ++i)
        player.Settle();
    EXPECT_FALSE(isAdrenalineVisible());
    player.Receive(MSG_ADRENALINE, PLAYER_AGENT, ONWARD, 0, 25);
    EXPECT_TRUE(isAdrenalineVisible());
}

TEST(SkillBar, DoubleClickEndsMaintainedEffect) {
    SkillPlayer player(SERVER_MEADOW);
    const FrameRect upkeep = player.GetRect(GM_CHILD_UPKEEP);    // the first icon is at the edge of the screen
    const Vec2 firstUpkeep{upkeep.right - 20, upkeep.top - 20};
    player.ClickAt(player.GetSlot(6));
    EXPECT_TRUE(player.WaitForLog(StrFormat("43, %u, 0.04\n", PLAYER_AGENT)))
        << "the effect costs one of the four arrows in the energy bar";
    player.PointAt(firstUpkeep);
    EXPECT_TRUE(player.WaitForText("\"Lantern Vigil\""));
    player.net.ClearLog();
    player.DoubleClick(firstUpkeep);
    EXPECT_TRUE(player.WaitUntilSent(REQUEST_END_UPKEEP));
    EXPECT_TRUE(player.WaitForLog(StrFormat("43, %u, 0.0533", PLAYER_AGENT))) << "the arrow returns";
}

// A click on an effect selects its caster or, if the player maintains it, its target. Only the latter can be ended.
TEST(SkillBar, ClicksOnEffectsEndOnlyMaintainedOnes) {
    SkillPlayer player(SERVER_MEADOW);
    constexpr u32 rank = 8, ownEffect = 70, firstUpkeep = 71, secondUpkeep = 72, iconSize = 52;
    player.Receive(MSG_BUFF_ADDED, PLAYER_AGENT, SERVER_FOE, CHILL, rank, ownEffect);
    player.Receive(MSG_UPKEEP_ADDED, SERVER_WARDEN, PLAYER_AGENT, VIGIL, rank, firstUpkeep);
    player.Receive(MSG_UPKEEP_ADDED, SERVER_FOE, PLAYER_AGENT, GLOW, rank, secondUpkeep);
    const FrameRect upkeep = player.GetRect(GM_CHILD_UPKEEP);    // the first icon is at the edge of the screen
    const Vec2 first = {upkeep.right - 20, upkeep.top - 20};
    const struct { const char* name; Vec2 icon; u32 selected; std::string announcement, whenEnded; } cases[] = {
        {"effect on the player", player.GetFirstIcon(GM_CHILD_EFFECTS), SERVER_FOE,
         StrFormat("announce effect %u, 100", PLAYER_AGENT), ""},
        {"first upkeep", first, SERVER_WARDEN, StrFormat("announce upkeep %u, 71", PLAYER_AGENT), "end upkeep 71"},
        {"second upkeep", first - Vec2{iconSize, 0}, SERVER_FOE, StrFormat("announce upkeep %u, 72", PLAYER_AGENT),
         "end upkeep 72"},
    };
    for (const auto& [name, icon, selected, announcement, whenEnded] : cases) {
        player.net.Do([] { AgentViewSelect(0); });
        player.Settle();
        player.TakeAllSent();
        player.ClickAt(icon);
        EXPECT_EQ(player.Query(AgentViewGetSelection), selected) << name;
        EXPECT_EQ(player.TakeAllSent(), "") << name;
        player.net.Window().KeyDown(EvtKeyControl);
        player.ClickAt(icon);
        player.net.Window().KeyUp(EvtKeyControl);
        EXPECT_EQ(player.TakeAllSent(), announcement) << name;
        player.DoubleClick(icon);
        EXPECT_EQ(player.TakeAllSent(), whenEnded) << name;
    }
    player.Receive(MSG_UPKEEP_REMOVED, PLAYER_AGENT, firstUpkeep);
    player.Settle();
    player.DoubleClick(first);
    EXPECT_EQ(player.TakeAllSent(), "end upkeep 72") << "the second upkeep is the first one now";
}

TEST(SkillBar, QuickClicksOnSkillsAreNotDoubleClicks) {
    SkillPlayer player(SERVER_MEADOW);
    const Vec2 fleet = player.GetSlot(2);
    player.Receive(MSG_SKILL_DISABLED, PLAYER_AGENT, FLEET, 0);
    player.net.Window().Click(fleet.x, fleet.y);
    player.Receive(MSG_SKILL_READY, PLAYER_AGENT, FLEET, 0);
    player.net.ClearLog();
    player.net.Window().Press(EvtButtonLeft, 1);
    player.net.Window().Release();
    EXPECT_TRUE(player.WaitUntilSent(REQUEST_USE_SKILL)) << "the skill was ready for the second click";
}

TEST(SkillBar, DoubleClickOrdersHeroSkillOnce) {
    SkillPlayer player(SERVER_MEADOW);
    constexpr u32 heroBar = 5;
    const u32 skills[SKILLBAR_SLOTS] = {SPARK}, copies[SKILLBAR_SLOTS] = {};
    player.RunOnServer(SendFollowers);
    player.Receive(MSG_SKILL_BAR, HERO, std::size(skills), skills, std::size(copies), copies, 1);
    player.net.Do([] { NotifyWindows(UI_MSG_HERO_COMMANDER_OPEN, 1); });
    player.Settle();
    player.net.ClearLog();
    player.DoubleClick(player.GetCentre(player.FindFrame(GM_WINDOW_HERO_COMMANDER, {heroBar, 0})));
    EXPECT_EQ(player.CountSent(REQUEST_USE_HERO_SKILL), 1u) << player.net.Log();
    EXPECT_EQ(player.CountSent(CharMsgSend33.MsgCode), 0u) << "the second click must not cancel the order";
}

TEST(SkillBar, ClickInTownOpensDeckBuilderForDraggingSkills) {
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

TEST(SkillBar, ChangesRightAfterLoadingBuildAreKept) {
    SkillPlayer player(SERVER_TOWN);
    constexpr u32 tactics = 3, unknown = 700;
    const struct { const char* name; void (*change)(); SkillPlayer::Bar bar; } cases[] = {
        {"no change", [] {}, {REST, GLOW}},
        {"add a skill", [] { CharCliSkillbarChangeSlot(PLAYER_AGENT, 3, SPARK, 0); }, {REST, GLOW, 0, SPARK}},
        {"remove a skill", [] { CharCliSkillbarChangeSlot(PLAYER_AGENT, 0, 0, 0); }, {0, GLOW}},
        {"move a skill", [] { CharCliSkillbarMoveSlot(PLAYER_AGENT, 0, 5); }, {0, GLOW, 0, 0, 0, REST}},
        {"add a skill that is rejected", [] { CharCliSkillbarChangeSlot(PLAYER_AGENT, 3, unknown, 0); }, {REST, GLOW}},
        {"move a skill that is rejected",
         [] {
             CharCliSkillbarChangeAll(PLAYER_AGENT, std::array<u32, SKILLBAR_SLOTS>{REST, unknown});
             CharCliSkillbarMoveSlot(PLAYER_AGENT, 1, 5);
         },
         {REST}},
        {"swap a skill that is rejected",
         [] {
             CharCliSkillbarChangeAll(PLAYER_AGENT, std::array<u32, SKILLBAR_SLOTS>{REST, unknown, GLOW});
             CharCliSkillbarMoveSlot(PLAYER_AGENT, 1, 2);
         },
         {REST, GLOW}},
        {"add another skill after one that is rejected",
         [] {
             CharCliSkillbarChangeSlot(PLAYER_AGENT, 3, unknown, 0);
             CharCliSkillbarChangeSlot(PLAYER_AGENT, 4, SPARK, 0);
         },
         {REST, GLOW, 0, 0, SPARK}},
    };
    for (const auto& [name, change, bar] : cases) {
        player.net.Do([&] {
            constexpr u32 build[SKILLBAR_SLOTS] = {REST, GLOW};
            CharCliSendRequest71(PLAYER_AGENT, tactics);
            CharCliSkillbarChangeAll(PLAYER_AGENT, build);
            change();
        });
        EXPECT_EQ(player.GetBuild().bar, bar) << name;
        EXPECT_EQ(player.GetSkills(), bar) << name;
    }
}

// When the profession changes, a server may replace the whole skill bar, or empty single slots. A slow server does so
// after the player has made other changes.
TEST(SkillBar, ChangesSurviveLateAnswerToNewProfession) {
    using SendBar = void (*)(ServerLink& link);
    constexpr SendBar replaceBar = [](ServerLink& link) {
        constexpr u32 copies[SKILLBAR_SLOTS] = {}, create = 1;
        const std::span<const u32> bar = link.world.Build().bar;
        link.Send(MSG_SKILL_BAR, PLAYER_AGENT, bar.size(), bar.data(), std::size(copies), copies, create);
    };
    constexpr SendBar emptySlots = [](ServerLink& link) {
        for (u32 slot = 0; slot < SKILLBAR_SLOTS; ++slot)
            link.Send(MSG_SKILL_IN_SLOT, PLAYER_AGENT, slot, 0, 0);
    };
    constexpr auto loadBuild = [] {
        CharCliSkillbarChangeAll(PLAYER_AGENT, std::array<u32, SKILLBAR_SLOTS>{REST, GLOW});
    };
    constexpr auto removeFirstSkill = [] { CharCliSkillbarChangeSlot(PLAYER_AGENT, 0, 0, 0); };
    const struct { const char* name; SendBar sendBar; void (*change)(); SkillPlayer::Bar bar; } cases[] = {
        {"load a build, new bar", replaceBar, loadBuild, {REST, GLOW}},
        {"load a build, empty slots", emptySlots, loadBuild, {REST, GLOW}},
        {"remove a skill, new bar", replaceBar, removeFirstSkill, {0, GLOW}},
    };
    std::atomic<SendBar> sendBar = nullptr;
    const auto answer = [&](ServerLink& link, const u32* record) {
        const bool isNewProfession = link.Kind() == ServerKind::Game && record[0] == REQUEST_SET_SECONDARY_PROFESSION;
        if (isNewProfession)
            sendBar.load()(link);
        return isNewProfession;
    };
    SkillPlayer player(SERVER_TOWN, {.lagMs = 600, .answer = answer});
    constexpr u32 tactics = 3;
    for (const auto& testCase : cases) {
        player.net.Do([&] {
            sendBar = testCase.sendBar;
            CharCliSendRequest71(PLAYER_AGENT, tactics);
            testCase.change();
        });
        player.AdvanceTime(2000);
        EXPECT_EQ(player.GetBuild().bar, testCase.bar) << testCase.name;
        EXPECT_EQ(player.GetSkills(), testCase.bar) << testCase.name;
    }
}

TEST(SkillBar, RejectedChangeIsUndoneDespiteUnansweredRequest) {
    std::atomic<bool> isSilent = false;
    SkillPlayer player(SERVER_TOWN, {.answer = [&](ServerLink& link, const u32* record) {
                           return isSilent && link.Kind() == ServerKind::Game && record[0] == REQUEST_SKILL_BAR;
                       }});
    const SkillPlayer::Bar bar = player.GetSkills();
    isSilent = true;
    player.net.Do([&] { CharCliSkillbarChangeAll(PLAYER_AGENT, bar); });
    player.Settle();
    isSilent = false;
    constexpr u32 unknown = 700;
    player.net.Do([] { CharCliSkillbarChangeSlot(PLAYER_AGENT, 7, unknown, 0); });
    player.Settle();
    EXPECT_EQ(player.GetSkills(), bar);
}

// A curse can make a recharge longer than usual. The skill shines once the server reports that it can be used again.
TEST(SkillBar, RechargeClockRunsUntilRechargeEnds) {
    SkillPlayer player(SERVER_MEADOW);
    constexpr u32 slot = 1, clock = 4, shine = 7;
    const auto isOverlayShown = [&](u32 overlay) {
        return player.Query([=] {
            const HFrame bar = FrameGetChild(GmViewGetFrame(), GM_CHILD_SKILL_BAR);
            return FrameGetChild(FrameGetChild(FrameGetChild(bar, slot), 0), overlay) != 0;
        });
    };
    EXPECT_TRUE(isOverlayShown(shine));
    player.Receive(MSG_REMAINING_RECHARGE, PLAYER_AGENT, CHILL, 0, 3, 8.f);
    EXPECT_TRUE(isOverlayShown(clock));
    for (u32 i = 0; i < 5; ++i)
        player.Settle();
    EXPECT_TRUE(isOverlayShown(clock)) << "after five seconds";
    for (u32 i = 0; i < 5; ++i)
        player.Settle();
    EXPECT_FALSE(isOverlayShown(clock) || isOverlayShown(shine));
    player.Receive(MSG_SKILL_READY, PLAYER_AGENT, CHILL, 0);
    EXPECT_TRUE(isOverlayShown(shine));
}

TEST(SkillBar, DescriptionsDependOnRank) {
    SkillPlayer player(SERVER_MEADOW);
    player.net.Do([&] {
        const struct { const char16_t* encoded; std::string part; } cases[] = {
            {GmSkGetDescriptionAt(REST, 0), "60"},          {GmSkGetDescriptionAt(REST, 12), "132"},
            {GmSkGetDescriptionAt(REST, 20), "180"},        {GmSkGetDescriptionRange(CHILL, true), "15...27"},
            {GmSkGetDescriptionRange(CHILL, false), "Your foe takes"},
            {GmSkGetDescriptionAt(VIGIL, 0), "Elite Blessing"},
        };
        std::vector<std::u16string> encodedStrings;     // the returned pointers are temporary
        for (const auto& testCase : cases)
            encodedStrings.push_back(testCase.encoded);
        for (size_t i = 0; i < encodedStrings.size(); ++i)
            EXPECT_PRED_FORMAT2(testing::IsSubstring, cases[i].part, player.DecodeText(encodedStrings[i].c_str()));
    });
}

TEST(SkillBar, EvictsUnusedIconsInOrderOfLastUse) {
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
