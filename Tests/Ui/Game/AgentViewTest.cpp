#include "Engine/Agent/AgApi.h"
#include "Engine/AgentView/AtBase.h"
#include "Engine/AgentView/AvChar.h"
#include "Engine/AgentView/AvEvent.h"
#include "Engine/AgentView/AvFiles.h"
#include "Engine/AgentView/AvFootprint.h"
#include "Engine/AgentView/AvGadget.h"
#include "Engine/AgentView/AvManager.h"
#include "Engine/Frame/FrEvent.h"
#include "Engine/Graphics/GrModelInt.h"
#include "Engine/Graphics/GrTrans.h"
#include "Engine/Model/CpsData.h"
#include "Engine/Model/CpsTex.h"
#include "Engine/Model/MdlDraw.h"
#include "Engine/Model/MdlInstance.h"
#include "Engine/Text/Text.h"
#include "Game/Client/ChCliServer.h"
#include "Game/Client/GdCli.h"
#include "Game/Const/ConstEffect.h"
#include "Host/HostThread.h"
#include "Item/ItCli.h"
#include "Item/ItCliServer.h"
#include "Net/Conn/MsgNames.h"
#include "Practice/CharacterFiles.h"
#include "Practice/ServerAgents.h"
#include "Practice/ServerSocial.h"
#include "Practice/Things.h"
#include "Tests/Base/rtl/DelayedFile.h"
#include "Tests/Stage/Watcher.h"
#include "Tests/Ui/Player.h"
#include "Ui/Game/GmCam.h"
#include "Ui/Game/Item/GmDoll.h"

#include <random>

// The characters of the practice meadow: the player's at (0, 0), then a warden and a foe further along y.

using namespace IAgentView;

namespace {

constexpr u32 OWN = SERVER_PLAYER_AGENT, WARDEN = SERVER_WARDEN, FOE = SERVER_FOE;
constexpr u32 NEAR_FOE = 901, FAR_FOE = 902, CHEST = 903, LOOT = 904;
constexpr u32 SWORD = 9001, SHIELD = 9002, BOW = 9003, BAG = 9004;

std::string s_events;                               // for windows, since the last call of TakeEvents
intptr_t RecordEvents(const FrameMsg& msg, FrameArg a, FrameArg b) {
    const auto add = [](const std::string& text) { s_events += (s_events.empty() ? "" : "; ") + text; };
    switch (msg.message) {
    case UI_MSG_FLOAT_NUMBER: add(StrFormat("number %d", a.Ref<AtModelNumberRecord>().value)); break;
    case UI_MSG_DAMAGE_TAKEN: add(StrFormat("taken %u", a.Ref<DamageTakenMsg>().points)); break;
    case UI_MSG_SKILL_STARTED: add(StrFormat("started %g", a.Ref<SkillStartedMsg>().seconds)); break;
    case UI_MSG_SKILL_HIT: add(StrFormat("hit %u", a.Ref<AgentValueMsg>().value)); break;
    case UI_MSG_SKILL_CANCELLED: add(StrFormat("cancelled %u", a.Ref<AgentValueMsg>().value)); break;
    case UI_MSG_FOCUS_DIED: add("died"); break;
    case UI_MSG_FOCUS_REVIVED: add("revived"); break;
    case UI_MSG_ITEM_PICKED_UP: add(StrFormat("picked %u", a.Ref<ItemPickedUpMsg>().item)); break;
    default: return FrameDefaultProc(msg, a, b);
    }
    return 0;
}

class AgentViewTest : public testing::Test, protected Player {
protected:
    AgentViewTest() {
        EnterWorld();
        net.Do([] {
            const HFrame listener = FrameCreate(0, FRAME_STYLE_HIDDEN, 0x7777, RecordEvents);
            for (u32 event : std::initializer_list<u32>{UI_MSG_FLOAT_NUMBER, UI_MSG_DAMAGE_TAKEN, UI_MSG_SKILL_STARTED,
                                                        UI_MSG_SKILL_HIT, UI_MSG_SKILL_CANCELLED, UI_MSG_FOCUS_DIED,
                                                        UI_MSG_FOCUS_REVIVED, UI_MSG_ITEM_PICKED_UP})
                FrameRegisterMessage(listener, event);
            AgentViewSetAutoTarget(false);
            AgentViewSetAutoTargetNear(false);
            AgentViewCharSetAttackTiming(OWN, 2, 1);
            AgentViewCharPoolMax(OWN, AG_POOL_HEALTH, 500);
            constexpr struct { u32 item, model, type; } items[] = {
                {SWORD, THING_SWORD, WEAPON_SWORD}, {SHIELD, THING_SHIELD, WEAPON_SHIELD}, {BOW, THING_BOW, WEAPON_BOW},
                {BAG, THING_BAG, 3}};
            for (const auto& row : items)
                ItCliOnItem(row.item, row.model, row.type, 0, 57400, ITEM_NO_RECIPE, 0, 0, 1);
        });
        AdvanceView(0.1f);
        TakeEvents();
    }

    // Runs frames of 20 ms until the clock of the agent views has advanced this far.
    void AdvanceView(f32 seconds) {
        for (const f64 end = ClockNow() + seconds; ClockNow() < end - 0.005;)
            net.AdvanceTime(20);
    }
    void AddFoe(u32 agent, Vec2 position, u32 modelFile = CHARACTER_VILLAGER_FILE) {
        constexpr u32 name = 100'901;
        RunOnServer([&](ServerLink& link) {
            ServerAddCharacter(link, {agent, name, modelFile, position, CHAR_LEAVES_CORPSE, SERVER_FOE_GROUP, 5});
        });
        AdvanceView(0.1f);
    }
    void AddChest(Vec2 position) {
        constexpr u32 definition = 77;
        net.Do([] { GdCliOnDefinition(definition, THING_CHEST, 0x2, 100, TextEncodePlain(u"Chest")); });
        RunOnServer([&](ServerLink& link) { ServerAddAgent(link, CHEST, AG_GADGET, definition, position, 0); });
    }
    void AddLoot(Vec2 position) {
        RunOnServer([&](ServerLink& link) { ServerAddAgent(link, LOOT, AG_ITEM, BAG, position, 0); });
    }
    // Leaves out the map's other agents, such as the merchant.
    std::vector<u32> CollectAgents(u32 mask) {
        std::vector<u32> agents;
        net.Do([&] { AgentViewCollectAgents(mask, agents); });
        std::erase_if(agents, [](u32 agent) {
            const bool isUsedInTests = agent == OWN || agent <= FOE || (agent >= NEAR_FOE && agent <= LOOT);
            return !isUsedInTests;
        });
        return agents;
    }
    size_t CountModels(u32 agent) {
        std::vector<HGrModel> models;
        net.Do([&] { FindAgent(agent)->Render(false, 0, models); });
        return models.size();
    }
    static AnimSlot GetAnimSlot(u32 agent) { return Find<CChar>(agent)->Slot(); }
    static f32 GetHealth(u32 agent) { return AgentViewGetHealthBar(agent).fraction; }
    static std::string TakeEvents() { return std::exchange(s_events, {}); }
};
using Agents = std::vector<u32>;

}  // namespace

TEST_F(AgentViewTest, AttackDamageIsShownWhenTheBlowLands) {
    static bool hasRun;
    net.Do([] {
        AgentViewCharAttack(OWN, FOE, 0);
        AgentViewCharHitTimed(OWN);
        AgentViewCharDamage(FOE, OWN, -0.3f, 0, 0);
        hasRun = false;
        AgentViewRunAfterActions([] { hasRun = true; });
    });
    AdvanceView(0.3f);
    EXPECT_EQ(GetAnimSlot(OWN), SLOT_ATTACK_WAIT);
    AdvanceView(0.6f);                                  // the blow lands after half of the attack's two seconds
    EXPECT_EQ(GetAnimSlot(OWN), SLOT_ATTACK);
    EXPECT_EQ(GetHealth(FOE), 1);
    EXPECT_EQ(TakeEvents(), "");
    EXPECT_FALSE(hasRun);
    AdvanceView(0.2f);
    EXPECT_FLOAT_EQ(GetHealth(FOE), 0.7f);
    EXPECT_EQ(TakeEvents(), "number -30");
    EXPECT_TRUE(hasRun);

    AdvanceView(1);
    EXPECT_TRUE(GetAnimSlot(OWN) == SLOT_GUARD || GetAnimSlot(OWN) == SLOT_GUARD_VARIED);
    AdvanceView(4);
    EXPECT_TRUE(GetAnimSlot(OWN) == SLOT_IDLE || GetAnimSlot(OWN) == SLOT_IDLE_VARIED);

    net.Do([] { AgentViewCharDamage(OWN, FOE, -0.3f, 0, 0); });     // damage without an action is shown immediately
    AdvanceView(0.04f);
    EXPECT_EQ(TakeEvents(), "taken 150; number -150");
}

TEST_F(AgentViewTest, ProjectileDamageIsShownOnImpact) {
    net.Do([] {
        AgentViewCharEquip(OWN, MAIN_HAND, BOW);
        AgentViewCharAttack(OWN, FOE, 0);
        AgentViewCharProjectile(OWN, AgGetPosition(FOE), 0.5f, EFFECT_ARROW, 7);
        AgentViewCharProjectileHit(OWN, 7, 0);
        AgentViewCharDamage(FOE, OWN, -0.1f, 0, 0);
    });
    AdvanceView(1.4f);
    EXPECT_EQ(GetHealth(FOE), 1);
    AdvanceView(0.25f);
    EXPECT_EQ(TakeEvents(), "number -10");
}

TEST_F(AgentViewTest, SkillsReportHitOrCancellation) {
    constexpr u32 skill = 100;
    const auto cast = [] {
        AgentViewCharActivationOverride(OWN, 1);
        AgentViewCharSkillUse(OWN, 0, skill);
    };
    net.Do(cast);
    net.Do([] { AgentViewCharSkillHit22(OWN); });
    AdvanceView(0.5f);
    EXPECT_EQ(GetAnimSlot(OWN), SLOT_CAST_WAIT_SELF);
    EXPECT_EQ(TakeEvents(), "started 1");
    AdvanceView(0.6f);
    EXPECT_EQ(GetAnimSlot(OWN), SLOT_CAST_SELF);
    EXPECT_EQ(TakeEvents(), "hit 100");

    net.Do(cast);
    AdvanceView(0.2f);
    net.Do([] { AgentViewCharSkillInterrupted(OWN); });
    AdvanceView(0.6f);
    EXPECT_EQ(TakeEvents(), "started 1; cancelled 100");
    EXPECT_LE(GetAnimSlot(OWN), SLOT_GUARD_VARIED);
}

TEST_F(AgentViewTest, PlaysKnockdownDeathAndRevival) {
    net.Do([] { AgentViewCharKnockDown(OWN, 3); });
    AdvanceView(1.9f);
    EXPECT_EQ(GetAnimSlot(OWN), SLOT_FALL);
    AdvanceView(0.3f);                                  // getting up takes the last second of a knockdown
    EXPECT_EQ(GetAnimSlot(OWN), SLOT_GET_UP);
    AdvanceView(1);

    // An attack that began before the character's death still hits.
    net.Do([] {
        AgentViewCharAttack(OWN, FOE, 0);
        AgentViewCharHitTimed(OWN);
        AgentViewCharDamage(FOE, OWN, -0.5f, 0, 0);
        AgentViewCharCancelAttack(WARDEN);
        AgentViewCharGesture(WARDEN, 0, 0);
        AgentViewCharStateFlagsQueued(OWN, AV_STATE_DEAD);
    });
    AdvanceView(0.1f);
    EXPECT_EQ(GetAnimSlot(OWN), SLOT_DIE);
    EXPECT_EQ(TakeEvents(), "number -50");
    const AvBar bar = AgentViewGetHealthBar(OWN);
    EXPECT_EQ(std::tuple(bar.fraction, bar.rate, bar.cap), std::tuple(0, 0, 1));
    AdvanceView(1.2f);
    EXPECT_EQ(TakeEvents(), "died");
    EXPECT_EQ(CollectAgents(AV_ALLIES | AV_NO_DEAD), Agents{});

    net.Do([] { AgentViewCharStateFlagsQueued(OWN, 0); });
    AdvanceView(0.1f);
    EXPECT_EQ(GetAnimSlot(OWN), SLOT_RISE);
    EXPECT_EQ(TakeEvents(), "revived");
    EXPECT_EQ(CollectAgents(AV_ALLIES | AV_NO_DEAD), Agents{OWN});
}

TEST_F(AgentViewTest, NextEmoteRemovesPropsOfThePreviousOne) {
    constexpr u32 juggling = 0x3730E023, cheering = 0x3730E013, withProps = 0x1;
    const size_t countWithoutProps = CountModels(OWN);
    for (const auto playEmote : {AgentViewCharGesture, AgentViewCharGradedSequence7, AgentViewCharGradedSequence8}) {
        net.Do([] { AgentViewCharNamedSequence(OWN, juggling, withProps, 0); });
        AdvanceView(0.1f);
        EXPECT_GT(CountModels(OWN), countWithoutProps);
        net.Do([=] { playEmote(OWN, cheering, 1); });
        AdvanceView(0.1f);
        EXPECT_EQ(CountModels(OWN), countWithoutProps);
    }
}

// Distant characters are drawn as impostors: images of a standing character.
TEST_F(AgentViewTest, DistantCorpsesAreNotDrawnAsImpostors) {
    AddFoe(FAR_FOE, {0, 2900});
    const auto isImpostor = [&] {
        std::vector<HGrModel> models;
        net.Do([&] { FindAgent(FAR_FOE)->Render(false, 0.1f, models); });
        constexpr u32 impostorId = 0xC;
        return !models.empty() && GrModelGet(models[0])->debugId >> 28 == impostorId;
    };
    for (const u32 state : {0u, u32(AV_STATE_DEAD), 0u}) {
        net.Do([&] { AgentViewCharStateFlagsQueued(FAR_FOE, state); });
        AdvanceView(1);
        EXPECT_EQ(isImpostor(), !state);
    }
}

// The camera of a portrait needs the position of the head. The portrait is at the map's origin, far from the player.
TEST_F(AgentViewTest, PortraitsArePosedWhileTheirModelIsAlsoDrawnAsImpostor) {
    AddFoe(FAR_FOE, {0, 2900});
    AdvanceView(1);                                 // draws the impostor's image
    net.Do([] {
        HModel model = nullptr;
        HComposite composite = nullptr;
        ASSERT_TRUE(AgentViewCharGetModels(FAR_FOE, &model, &composite));
        const HandlePtr<HModel> modelToClose(model);
        const HandlePtr<HComposite> compositeToClose(composite);
        const HFrame doll = FrameCreate(0, 0, 0x7778, GmDollProc);
        FrameSendMessage(doll, DOLL_SET_COMPOSITE, composite);
        ModelPushView();
        ModelViewChanged({0, -3000, 0}, {0, 1, 0});
        constexpr DollFocus portrait = {DOLL_VIEW_PORTRAIT, true};
        FrameSendMessage(doll, DOLL_FOCUS, &portrait);
        ModelPopView();
        EXPECT_TRUE(ModelIsPosed(model));
        FrameDestroy(doll);
    });
}

// The attacker is knocked down or killed before the server reports the hit.
TEST_F(AgentViewTest, AttacksStillHitAfterTheAttackerFalls) {
    constexpr void (*waysToFall[])() = {[] { AgentViewCharKnockDown(OWN, 3); },
                                        [] { AgentViewCharStateFlagsQueued(OWN, AV_STATE_DEAD); }};
    for (const bool isShot : {false, true})
        for (const auto makeFall : waysToFall) {
            net.Do([=] {
                AgentViewCharStateFlagsQueued(OWN, 0);
                AgentViewCharPoolValue(FOE, AG_POOL_HEALTH, 1);
                AgentViewCharEquip(OWN, MAIN_HAND, isShot ? BOW : SWORD);
            });
            AdvanceView(3);
            TakeEvents();
            net.Do([=] {
                AgentViewCharAttack(OWN, FOE, 0);
                if (isShot)
                    AgentViewCharProjectile(OWN, AgGetPosition(FOE), 0.5f, EFFECT_ARROW, 7);
            });
            AdvanceView(isShot ? 1.2f : 0.9f);
            net.Do(makeFall);
            AdvanceView(isShot ? 0.3f : 0.1f);
            net.Do([=] {
                AgentViewCharCancelAttack(OWN);
                isShot ? AgentViewCharProjectileHit(OWN, 7, 0) : AgentViewCharHitTimed(OWN);
                AgentViewCharDamage(FOE, OWN, -0.1f, 0, 0);
            });
            AdvanceView(0.15f);
            EXPECT_EQ(TakeEvents(), "number -10") << isShot;
            EXPECT_FLOAT_EQ(GetHealth(FOE), 0.9f) << isShot;
            AdvanceView(4);
            EXPECT_EQ(TakeEvents().find("number"), std::string::npos) << "the damage must be shown once";
        }
}

TEST_F(AgentViewTest, AppearanceChangesDoNotInterruptAFall) {
    for (const bool isDisguised : {false, true}) {
        net.Do([=] {
            AgentViewCharSetComposite(OWN, isDisguised ? CHAR_DEFINITION_NPC + FOE : 0);
            AgentViewCharEquip(OWN, MAIN_HAND, SWORD);
            AgentViewCharStateFlagsQueued(OWN, AV_STATE_DEAD);
        });
        AdvanceView(0.3f);
        net.Do([] {
            AgentViewCharClearComposite(OWN);
            AgentViewCharEquip(OWN, MAIN_HAND, BOW);
        });
        AdvanceView(0.3f);
        EXPECT_EQ(GetAnimSlot(OWN), SLOT_DIE);
        u32 weapon = BOW;
        while (GetAnimSlot(OWN) == SLOT_DIE) {           // up to the last frame
            weapon = weapon == BOW ? SWORD : BOW;
            net.Do([=] { AgentViewCharEquip(OWN, MAIN_HAND, weapon); });
            net.AdvanceTime(20);
        }
        AdvanceView(0.1f);
        EXPECT_EQ(TakeEvents(), "died");
        net.Do([=] {
            HModel model;
            HComposite composite;
            AgentViewCharGetModels(OWN, &model, &composite);
            EXPECT_EQ(CompositeGetSlotItem(composite, MAIN_HAND), weapon);
            HandleClose(model);
            HandleClose(composite);
            AgentViewCharStateFlagsQueued(OWN, 0);
        });
        AdvanceView(2);
        TakeEvents();
    }
    net.Do([] { AgentViewCharKnockDown(OWN, 3); });
    for (const u32 definition : {CHAR_DEFINITION_NPC + FOE, 0u}) {      // during the fall, and on the ground
        AdvanceView(0.7f);
        net.Do([=] { AgentViewCharSetComposite(OWN, definition); });
    }
    AdvanceView(0.4f);
    EXPECT_EQ(GetAnimSlot(OWN), SLOT_FALL);
}

TEST_F(AgentViewTest, DeathAnimationContinuesAfterAFormChange) {
    const auto getHeadHeight = [&] {
        return Query([] { return AgentViewGetPosition(OWN).z - Find<CChar>(OWN)->GetAttachPoint(MODEL_AT_HEAD).z; });
    };
    const auto setForms = [&](std::initializer_list<u32> forms) {       // all within one frame
        net.Do([&] {
            for (u32 form : forms)
                AgentViewCharSetComposite(OWN, form);
        });
    };
    constexpr u32 disguise = CHAR_DEFINITION_NPC + FOE;
    for (const auto& forms : {std::initializer_list<u32>{0}, {0, disguise, 0}}) {
        setForms({disguise});
        net.Do([] { AgentViewCharStateFlagsQueued(OWN, AV_STATE_DEAD); });
        AdvanceView(0.8f);
        const f32 previousHeight = getHeadHeight();
        setForms(forms);
        net.AdvanceTime(20);
        EXPECT_NEAR(getHeadHeight(), previousHeight, 3) << forms.size();
        AdvanceView(0.6f);
        EXPECT_EQ(GetAnimSlot(OWN), SLOT_DEAD) << forms.size();
        net.Do([] { AgentViewCharStateFlagsQueued(OWN, 0); });
        AdvanceView(3);
    }
}

TEST_F(AgentViewTest, CombatTimingDoesNotDependOnFrameRate) {
    const std::vector<u32> patterns[] = {{4}, {17}, {33}, {143}, {5, 300}, {7, 41, 16, 90, 12}};        // ms per frame
    for (const std::vector<u32>& frameTimes : patterns) {
        constexpr f32 hitSeconds = 1, healthPerSecond = 0.02f;
        const f32 maxFrameSeconds = f32(std::ranges::max(frameTimes)) / 1000, tolerance = 0.05f + 3 * maxFrameSeconds;
        net.Do([] {
            AgentViewCharPoolValue(FOE, AG_POOL_HEALTH, 1);
            AgentViewCharPoolValue(OWN, AG_POOL_HEALTH, 0.3f);
            AgentViewCharPoolRate(OWN, AG_POOL_HEALTH, healthPerSecond);
            AgentViewCharAttack(OWN, FOE, 0);
            AgentViewCharHitTimed(OWN);
            AgentViewCharDamage(FOE, OWN, -0.3f, 0, 0);
        });
        const f64 startTime = ClockNow();
        f32 passed = 0;
        for (u32 frame = 0; passed < 7; ++frame) {
            net.AdvanceTime(frameTimes[frame % frameTimes.size()]);
            passed = f32(ClockNow() - startTime);
            if (passed < hitSeconds)
                EXPECT_EQ(GetHealth(FOE), 1) << maxFrameSeconds << " after " << passed;
            else if (passed > hitSeconds + tolerance)
                EXPECT_FLOAT_EQ(GetHealth(FOE), 0.7f) << maxFrameSeconds << " after " << passed;
            EXPECT_NEAR(GetHealth(OWN), 0.3f + healthPerSecond * passed, 0.001f) << maxFrameSeconds;
        }
        EXPECT_EQ(TakeEvents(), "number -30") << maxFrameSeconds;
        EXPECT_LE(GetAnimSlot(OWN), SLOT_IDLE_VARIED) << maxFrameSeconds;
    }
}

// The fighter is behind the camera, or the window is minimised.
TEST_F(AgentViewTest, ActionsAndEffectsFinishOffScreen) {
    const auto countAttachedModels = [](u32 agent) {
        size_t count = 0;
        for (const MdlLocationState& location : MdlGet(FindAgent(agent)->Model())->locations)
            count += location.children.size();
        return count;
    };
    AddFoe(FAR_FOE, {0, -2500});
    for (const bool isMinimised : {false, true}) {
        const u32 fighter = isMinimised ? FOE : FAR_FOE;
        const size_t previousCount = countAttachedModels(fighter);
        if (isMinimised)
            net.Window().Resize(0, 0);
        net.Do([=] {
            AgentViewCharPoolValue(WARDEN, AG_POOL_HEALTH, 1);
            AgentViewCharSetAttackTiming(fighter, 1, 1);
            AgentViewCharKnockDown(fighter, 1);
            AgentViewCharAttachGhost(fighter, 0, EFFECT_GATHERING);
        });
        ASSERT_TRUE(WaitUntil([&] { return countAttachedModels(fighter) > previousCount; }));
        net.Do([=] {
            AgentViewCharAttack(fighter, WARDEN, 0);
            AgentViewCharHitTimed(fighter);
            AgentViewCharDamage(WARDEN, fighter, -0.1f, 0, 0);
        });
        AdvanceView(3);
        EXPECT_FALSE(IsVisible(*FindAgent(fighter)) && !isMinimised);
        EXPECT_EQ(countAttachedModels(fighter), previousCount) << isMinimised;
        EXPECT_FLOAT_EQ(GetHealth(WARDEN), 0.9f) << isMinimised;
    }
}

TEST_F(AgentViewTest, PetOutOfSightKeepsItsHealth) {
    AddFoe(NEAR_FOE, {0, 300});
    Receive(MSG_TEAMS, 1, SERVER_PARTY, SERVER_PLAYER_GROUP);
    for (const u32 agent : {OWN, NEAR_FOE})         // the player charms the foe, which becomes a pet
        Receive(MSG_KNOWN_CHARACTER, agent, SERVER_PLAYER_GROUP, CHAR_DEFINITION_NPC + NEAR_FOE);
    net.Do([] { AgentViewCharPoolValue(NEAR_FOE, AG_POOL_HEALTH, 0.5f); });
    AdvanceView(0.1f);
    ASSERT_FLOAT_EQ(Query([] { return GetHealth(NEAR_FOE); }), 0.5f);
    Receive(MSG_AGENT_REMOVED, NEAR_FOE);
    EXPECT_FLOAT_EQ(Query([] { return GetHealth(NEAR_FOE); }), 0.5f);
}

TEST_F(AgentViewTest, CharacterRunsAndLeavesFootprints) {
    Receive(MSG_AGENT_WALK, OWN, 300.0f, 0.0f, 0, 0);                // from the path onto the grass
    const auto waitForSlot = [&](AnimSlot slot) {
        for (u32 frame = 0; frame < 300 && GetAnimSlot(OWN) != slot; ++frame) {
            Receive(MSG_TICK, 20);                                   // the server's clock
            AdvanceView(0.02f);
        }
        return GetAnimSlot(OWN) == slot;
    };
    EXPECT_TRUE(waitForSlot(SLOT_RUN));
    EXPECT_TRUE(waitForSlot(SLOT_IDLE));
    EXPECT_NEAR(AgentViewGetPosition(OWN).x, 300, 1);
    EXPECT_NEAR(AgentViewGetDirection(OWN).x, 1, 0.01f);
    std::vector<HGrModel> footprints;
    net.Do([&] { AvFootprintCollect({}, footprints); });
    EXPECT_FALSE(footprints.empty());
    EXPECT_EQ(std::ranges::count_if(AgentViewGetFootprintGrid().cells, [](u16 cell) { return cell != 0; }), 1);
}

TEST_F(AgentViewTest, IgnoresInvalidValuesFromTheServer) {
    constexpr f32 notANumber = std::numeric_limits<f32>::quiet_NaN();
    net.Do([] {
        for (f32 invalid : {notANumber, NEVER, -NEVER, 1e30f}) {
            AgentViewCharSetAttackTiming(OWN, invalid, 1);
            AgentViewCharDamage(OWN, FOE, invalid, 0, 0);
            AgentViewCharPoolRate(OWN, AG_POOL_HEALTH, invalid);
            AgentViewCharKnockDown(OWN, invalid);
            AgentViewCharActivationOverride(OWN, invalid);
            AgentViewCharProjectile(OWN, {invalid, 0, 0}, 1, EFFECT_ARROW, 1);
            AgentViewPlayFloatingEffect({0, 0, 0}, EFFECT_FLAMES, invalid, 0, OWN);
        }
        AgentViewCharDamage(OWN, FOE, 0.5f, 0, 0);
        AgentViewCharAttack(WARDEN, 12345, 0);
        AgentViewCharSkillUse(OWN, 0, ~0u);
        AgentViewCharAttachGhost(OWN, 12345, ~0u);
        AgentViewCharAura(OWN, ~0u, true);
        AgentViewCharShowMarker(OWN, ~0u);
        AgentViewCharEquip(OWN, MAIN_HAND, 54321);
        for (u32 i = 0; i < 2000; ++i)                  // as many as after a stall
            AgentViewCharCancelAttack(OWN);
        AgentViewCharAttack(OWN, FOE, 0);
        AgentViewCharHitTimed(OWN);
        AgentViewCharDamage(FOE, OWN, -0.2f, ~0u, 0);
    });
    AdvanceView(1.3f);
    EXPECT_EQ(TakeEvents(), "number -20");
    EXPECT_EQ(GetHealth(OWN), 1);
}

// The server may send any message in any order, also about agents that have just been removed.
TEST_F(AgentViewTest, SurvivesRandomMessages) {
    std::mt19937 random(1);
    const auto pick = [&](u32 limit) { return u32(random() % limit); };
    const auto pickFrom = [&](std::initializer_list<u32> values) { return values.begin()[pick(u32(values.size()))]; };
    const auto pickAgent = [&] { return pickFrom({OWN, OWN, WARDEN, FOE, NEAR_FOE, CHEST, LOOT, 12345}); };
    const auto pickNumber = [&] { return pick(4) ? pick(12) : pick(2) ? pick(300) : u32(random()); };
    const auto pickSequence = [&] {
        return pickFrom({0x31939CBB, 0x8985FC38, 0x305009BE, 0x300025FB, 0, pickNumber()});
    };
    const auto pickFraction = [&] { return f32(pick(300)) / 100 - 1; };
    const auto pickPoint = [&] { return MapPoint{300 * pickFraction(), 300 * pickFraction(), 0}; };
    const auto pickFlags = [&] { return u32(random() & random()); };

    // The functions under test, grouped by the number and type of the arguments after the agent.
    using AgentFunction = void (*)(u32);
    using ValueFunction = void (*)(u32, u32);
    using TwoValueFunction = void (*)(u32, u32, u32);
    constexpr AgentFunction withoutValue[] = {
        AgentViewCharHitTimed, AgentViewCharReleaseTimed, AgentViewCharCancelAttack, AgentViewMarkSecondAttack,
        AgentViewCharSkillHit17, AgentViewCharSkillHit18, AgentViewCharSkillHit22, AgentViewCharSkillInterrupted,
        AgentViewCharSkillFinished, AgentViewCharShake, AgentViewCharHideMarker, AgentViewCharClearComposite,
        AgentViewCharRedress, AgentViewCharCompositeChanged, AgentViewCharRestartState, AgentViewGadgetLaunch,
        AgentViewItemRefresh, AgentViewSelect, AgentViewSetHighlightTarget, AgentViewCharRefreshPartyFlag};
    constexpr ValueFunction withNumber[] = {
        AgentViewCharLevelUp, AgentViewCharSetTeamColor, AgentViewCharSetPose, AgentViewCharSetGlow,
        AgentViewCharSetGuildIndex, AgentViewCharReaction, AgentViewCharShowMarker, AgentViewCharStatusByte,
        AgentViewCharUnequip, AgentViewGadgetActivate, AgentViewGadgetDeactivate, AgentViewGadgetSetTint,
        AgentViewGadgetSetEmblem};
    constexpr TwoValueFunction withOtherAgent[] = {
        AgentViewCharAttack, AgentViewCharSkillActivate, AgentViewCharSkillUse, AgentViewCharHitKind,
        AgentViewCharAttachGhost};
    constexpr TwoValueFunction withTwoNumbers[] = {
        AgentViewCharSetProfessions, AgentViewCharFloatingNumber, AgentViewCharProjectileHit,
        AgentViewGadgetProjectileHit};
    constexpr TwoValueFunction withSequence[] = {
        AgentViewCharGesture, AgentViewCharGradedSequence7, AgentViewCharGradedSequence8};
    const auto callRandomFunction = [&](u32 agent) {
        switch (pick(28)) {
        case 0 ... 4: return withoutValue[pick(std::size(withoutValue))](agent);
        case 5 ... 7: return withNumber[pick(std::size(withNumber))](agent, pickNumber());
        case 8 ... 10: return withOtherAgent[pick(std::size(withOtherAgent))](agent, pickAgent(), pickNumber());
        case 11: return withTwoNumbers[pick(std::size(withTwoNumbers))](agent, pickNumber(), pickNumber());
        case 12: return withSequence[pick(std::size(withSequence))](agent, pickSequence(), pickNumber());
        case 13: return AgentViewCharNamedSequence(agent, pickSequence(), pickNumber(), pickNumber());
        case 14: return AgentViewCharStateFlagsQueued(agent, pickFlags());
        case 15: return AgentViewCharDamage(agent, pickAgent(), pickFraction(), pickNumber(), pickNumber());
        case 16: return AgentViewCharKnockDown(agent, pickFraction());
        case 17: return AgentViewCharAura(agent, pickNumber(), pick(2));
        case 18: return AgentViewCharEquip(agent, pick(2), pickFrom({0, SWORD, SHIELD, BOW, BAG}));
        case 19: return CharCliSetShownDefinition(pickFrom({OWN, NEAR_FOE}), pickFrom({0, WARDEN, FOE}));
        case 20: return AgentViewCharProjectile(agent, pickPoint(), pickFraction(), pickNumber(), pickNumber());
        case 21: return AgentViewGadgetFire(CHEST, pickPoint(), pickFraction(), pickNumber(), pickNumber());
        case 22:
            return AgentViewPlayFloatingEffect(pickPoint(), pickNumber(), 100 * pickFraction(), pickNumber(), agent);
        case 23: return AgentViewCharSetAllegiance(agent, pickNumber());
        case 24: return AgentViewCharSetAttackTiming(agent, pickFraction(), pickFraction());
        case 25: return AgentViewItemSetOwner(LOOT, agent);
        case 26: return AgentViewSetShadowPref(pick(5));
        case 27:
            AgentViewDestroyChar(NEAR_FOE);
            return AgentViewCreateChar(NEAR_FOE, CHAR_DEFINITION_NPC + NEAR_FOE);
        }
    };
    AddFoe(NEAR_FOE, {75, 30});
    AddChest({-110, 60});
    AddLoot({-70, 0});
    const u32 shadowQuality = AgentViewGetShadowPref();
    for (u32 round = 0; round < 150; ++round) {
        net.Do([&] {
            for (u32 count = pick(12); count--;)
                callRandomFunction(pickAgent());
        });
        net.AdvanceTime(10 + pick(100));
    }

    // All queued actions still finish.
    static bool hasRun;
    net.Do([&] {
        AgentViewSetShadowPref(shadowQuality);
        hasRun = false;
        AgentViewRunAfterActions([] { hasRun = true; });
    });
    for (u32 round = 0; round < 200 && !hasRun; ++round)
        net.AdvanceTime(100);
    EXPECT_TRUE(hasRun);
}

TEST_F(AgentViewTest, AppliesStateThatArrivesBeforeTheCharacter) {
    net.Do([] {
        AgentViewCharSetProfessions(NEAR_FOE, 3, 4);
        AgentViewCharStateFlags(NEAR_FOE, AV_STATE_DEAD);
    });
    AddFoe(NEAR_FOE, {0, 200});
    EXPECT_EQ(AgentViewGetProfessions(NEAR_FOE).secondary, 4u);
    EXPECT_EQ(GetAnimSlot(NEAR_FOE), SLOT_DEAD);
    EXPECT_EQ(CollectAgents(AV_ENEMIES), (Agents{FOE, NEAR_FOE}));
    EXPECT_EQ(CollectAgents(AV_ENEMIES | AV_NO_DEAD), Agents{FOE});
    EXPECT_EQ(CollectAgents(AV_ENEMIES | AV_NO_LIVING), Agents{NEAR_FOE});
    EXPECT_EQ(CollectAgents(AV_PLAYERS | AV_RESIDENTS), (Agents{WARDEN, OWN}));
    EXPECT_EQ(CollectAgents(AV_PLAYERS | AV_NO_FOCUS), Agents{});
}

TEST_F(AgentViewTest, OverheadMarkerSurvivesDisguiseAndRevival) {
    constexpr struct { const char* step; void (*action)(); u32 markerCount; } steps[] = {
        {"marker shown", [] { AgentViewCharShowMarker(WARDEN, 0); }, 1},
        {"disguised", [] { AgentViewCharSetComposite(WARDEN, CHAR_DEFINITION_NPC + FOE); }, 1},
        {"dead", [] { AgentViewCharStateFlagsQueued(WARDEN, AV_STATE_DEAD); }, 0},
        {"revived", [] { AgentViewCharStateFlagsQueued(WARDEN, 0); }, 1},
        {"disguise removed", [] { AgentViewCharClearComposite(WARDEN); }, 1},
        {"marker hidden", [] { AgentViewCharHideMarker(WARDEN); }, 0},
        {"disguised without a marker", [] { AgentViewCharSetComposite(WARDEN, CHAR_DEFINITION_NPC + FOE); }, 0},
    };
    for (const auto& [step, action, markerCount] : steps) {
        net.Do(action);
        AdvanceView(2);
        EXPECT_EQ(MdlGet(FindAgent(WARDEN)->Model())->childCount, markerCount) << step;
    }
}

TEST_F(AgentViewTest, HealthBarFollowsChangesWithoutAFloatingNumber) {
    net.Do([] { AgentViewCharPoolChange(OWN, OWN, AG_POOL_HEALTH, -0.5f, 0, POOL_CHANGE_ONLY_EFFECT); });
    AdvanceView(0.2f);
    EXPECT_EQ(GetHealth(OWN), 0.5f);
}

TEST_F(AgentViewTest, CyclesTargetsAndRestoresTheSelection) {
    AddFoe(NEAR_FOE, {0, 200});
    AddFoe(FAR_FOE, {0, -800});
    net.Do([] {
        EXPECT_EQ(AgentViewTargetNearest(AV_ENEMIES), NEAR_FOE);
        for (u32 next : {FOE, FAR_FOE, NEAR_FOE, FOE})
            EXPECT_EQ(AgentViewTargetNext(AV_ENEMIES), next);
        for (u32 previous : {NEAR_FOE, FAR_FOE, FOE})
            EXPECT_EQ(AgentViewTargetPrev(AV_ENEMIES), previous);

        AgentViewHideAll();
        AgentViewHideAll();
        AgentViewShowAll();
        EXPECT_EQ(AgentViewGetSelection(), 0u);
        AgentViewShowAll();
        EXPECT_EQ(AgentViewGetSelection(), FOE);

        AgentViewSelect(FAR_FOE);
        AgentViewDestroyChar(FAR_FOE);
        EXPECT_EQ(AgentViewGetSelection(), 0u);
        AgentViewCreateChar(FAR_FOE, CHAR_DEFINITION_NPC + FAR_FOE);
        EXPECT_EQ(AgentViewGetSelection(), FAR_FOE);

        AgentViewSetAutoTarget(true);                   // selects the foe in front of the player
        EXPECT_EQ(AgentViewGetSecondaryTarget(), NEAR_FOE);
        EXPECT_EQ(AgentViewGetEffectiveTarget(), FAR_FOE);
        AgentViewSelect(0);
        EXPECT_EQ(AgentViewGetEffectiveTarget(), NEAR_FOE);
    });
}

TEST_F(AgentViewTest, TargetCyclingContinuesFromTheSelectedFoe) {
    AddFoe(NEAR_FOE, {0, 200});
    AddFoe(FAR_FOE, {0, -800});
    net.Do([] {
        AgentViewSelect(NEAR_FOE);
        EXPECT_EQ(AgentViewTargetNext(AV_ENEMIES), FOE);
        AgentViewSelect(NEAR_FOE);
        EXPECT_EQ(AgentViewTargetNext(AV_ENEMIES), FOE);
        AgentViewSelect(WARDEN);
        EXPECT_EQ(AgentViewTargetNext(AV_ENEMIES), FAR_FOE) << "selecting an ally must not restart the cycle";
    });
}

TEST_F(AgentViewTest, PicksTheCharacterUnderThePointer) {
    net.Do([] {
        for (u32 stack : {GR_TRANS_VIEW, GR_TRANS_PROJECTION})
            GrTransIdentity(stack);
        GrTransPerspective(GR_TRANS_PROJECTION, 1, 1, 10000);
        GrTransLookAt(GR_TRANS_VIEW, GmCamGetView().eye, FindAgent(FOE)->Centre(), UP);
        EXPECT_EQ(AgentViewPick(AV_KIND_CHARACTER, {0, 0}), FOE);
        EXPECT_TRUE(FindAgent(FOE)->Has(VIEW_HOVERED));
        EXPECT_EQ(AgentViewPick(AV_RESIDENTS, {0, 0}), 0u);
        EXPECT_EQ(AgentViewPick(AV_KIND_CHARACTER, {0, 0.5f}), 0u);
        EXPECT_FALSE(FindAgent(FOE)->Has(VIEW_HOVERED));
    });
}

TEST_F(AgentViewTest, EachProjectileDealsItsDamageOnImpact) {
    AddChest({60, 80});
    net.Do([] {
        AgentViewGadgetFire(CHEST, AgGetPosition(FOE), 2, EFFECT_ARROW, 1);
        AgentViewGadgetFire(CHEST, AgGetPosition(FOE), 0.5f, EFFECT_ARROW, 2);
    });
    AdvanceView(0.7f);
    net.Do([] {
        AgentViewGadgetProjectileHit(CHEST, 2, 0);
        AgentViewCharDamage(FOE, OWN, -0.1f, 0, 0);
    });
    AdvanceView(0.1f);
    EXPECT_EQ(TakeEvents(), "number -10");
}

TEST_F(AgentViewTest, ChestLootAppearsAndCanBePickedUp) {
    AddChest({60, 80});
    net.Do([] {
        AgentViewGadgetActivate(CHEST, AV_GADGET_SHOW_OPENING);
        AgentViewGadgetDeactivate(CHEST, 0);            // while the chest is still opening
    });
    AdvanceView(0.6f);
    net.Do([] { AgentViewLinkItem(LOOT, CHEST); });
    AddLoot({30, 40});
    net.Do([] {
        AgentViewItemRefresh(LOOT);
        AgentViewGadgetActivate(CHEST, AV_GADGET_SHOW_OPENING);
    });
    AdvanceView(0.4f);
    EXPECT_EQ(CountModels(LOOT), 0u);
    AdvanceView(0.2f);
    net.Do([] { AgentViewItemRefresh(LOOT); });             // as when its textures arrive now
    EXPECT_EQ(CountModels(LOOT), 2u) << "the item and the effect that throws it up";
    net.Do([] { AgentViewGadgetSetDisabled(CHEST, true); });
    EXPECT_EQ(CollectAgents(AV_KIND_ITEM | AV_KIND_GADGET), Agents{LOOT});

    net.Do([] {
        AgentViewCharReaction(OWN, LOOT);
        AgentViewDestroyItem(LOOT);
    });
    AdvanceView(0.3f);
    EXPECT_EQ(AgentViewGetKind(LOOT), AV_KIND_ITEM);
    EXPECT_EQ(CollectAgents(AV_KIND_ITEM), Agents{});
    AdvanceView(0.2f);
    EXPECT_EQ(AgentViewGetKind(LOOT), 0u);
    EXPECT_EQ(TakeEvents(), "picked 9004");
}

TEST_F(AgentViewTest, LootAppearsWhenTheFoeHasFallen) {
    AddFoe(NEAR_FOE, {75, 30});
    net.Do([] {
        AgentViewCharAttack(OWN, NEAR_FOE, 0);
        AgentViewCharHitTimed(OWN);
        AgentViewCharDamage(NEAR_FOE, OWN, -1, 0, 0);
        AgentViewCharStateFlagsQueued(NEAR_FOE, AV_STATE_DEAD);
    });
    AddLoot({115, 30});
    AdvanceView(0.9f);
    EXPECT_EQ(CountModels(LOOT), 0u) << "the foe still stands";
    EXPECT_EQ(CollectAgents(AV_KIND_ITEM), Agents{LOOT}) << "it can already be picked up";
    AdvanceView(0.2f);
    EXPECT_GT(CountModels(LOOT), 0u);
}

TEST_F(AgentViewTest, LabelsLootRegardlessOfMessageOrder) {
    constexpr u32 tonic = 100'947, first = 9101, second = 9102, third = 9103;
    net.Do([] { AgentViewSetLabelMask(AV_KIND_ITEM); });
    RunOnServer([&](ServerLink& link) {
        ServerSendItem(link, first, {.name = tonic, .info = {.model = THING_BAG, .type = 9}, .quantity = 5});
        ServerAddAgent(link, first, AG_ITEM, first, {40, 90}, 0);
        ServerAddAgent(link, second, AG_ITEM, second, {-40, 90}, 0);
        ServerSendItem(link, second, {.name = tonic, .info = {.model = THING_BAG, .type = 9}, .quantity = 3});
        ServerAddAgent(link, third, AG_ITEM, third, {0, 90}, 0);
        link.Send(MSG_ITEM_WITHOUT_DETAILS, third, THING_BAG, 9, 0, 0, 0, 0, 0, 0);
    });
    EXPECT_TRUE(WaitForText("5 Nettle Tonics"));
    EXPECT_TRUE(WaitForText("3 Nettle Tonics")) << "the agent arrived before the item";
    Receive(MSG_ITEM_QUANTITY, first, 9);
    EXPECT_TRUE(WaitForText("9 Nettle Tonics"));
    net.Do([] {
        std::vector<u32> agents;
        AgentViewCollectAgents(AV_KIND_ITEM, agents);
        EXPECT_EQ(agents, (Agents{first, second, third}));
    });
}

// The textures of the first piece arrive after it was dropped.
TEST_F(AgentViewTest, DroppedArmourIsDyed) {
    constexpr u32 item = 9101, dyes[] = {2 | 2 << 4, 5 | 5 << 4};               // blue, red
    const u32 armor = CharacterGetArmor(4, CharacterPart::Torso);           // worn by no character
    std::vector<DelayedFile> textures;
    net.Do([&] {
        const auto& fields = CompositeDataFind(armor)->fields;
        for (u32 sex : {0, 1})
            for (u32 size : {0, 1})
                textures.emplace_back(fields[sex * COMPOSITE_PER_SEX + COMPOSITE_ARMOR] + size);
    });
    const auto measureRedness = [&](u32 i) {
        AdvanceView(2);
        const std::vector<u32> pixels = StageSaveNextFrame(net.Window(), "DroppedArmour" + std::to_string(i));
        s32 redness = 0;
        for (u32 y = 400; y < 435; ++y)
            for (u32 x = 595; x < 625; ++x)
                redness += s32(pixels[y * 1024 + x] >> 16 & 0xFF) - s32(pixels[y * 1024 + x] & 0xFF);
        return redness;
    };
    s32 redness[2];
    for (u32 i = 0; i < 2; ++i) {
        RunOnServer([&](ServerLink& link) {
            link.Send(MSG_ITEM_WITHOUT_DETAILS, item + i, armor, ITEM_TYPE_CHEST, 1, dyes[i], ITEM_NO_RECIPE, 4,
                      ITEM_COMPOSITE | ITEM_IS_DYED, 0);
            ServerAddAgent(link, item + i, AG_ITEM, item + i, {60, 0}, 0);
        });
        AdvanceView(1);
        net.Do([&] {
            for (const DelayedFile& file : std::exchange(textures, {}))
                file.Arrive();
        });
        redness[i] = measureRedness(i);
        Receive(MSG_AGENT_REMOVED, item + i);
    }
    EXPECT_GT(redness[1], redness[0] + 30'000);
}

TEST_F(AgentViewTest, NameLabelsFollowRenames) {
    AddChest({60, 180});
    net.Do([] { AgentViewSetLabelMask(AV_KIND_CHARACTER | AV_KIND_GADGET); });
    ASSERT_TRUE(WaitForText("\"Chest\""));
    net.Do([] {
        GdCliOnName(CHEST, TextEncodePlain(u"Coffer"));
        CharCliSetAgentName(WARDEN, TextEncodePlain(u"Master Orrin"));
    });
    EXPECT_TRUE(WaitForText("Coffer"));
    EXPECT_TRUE(WaitForText("Master Orrin"));
}

TEST_F(AgentViewTest, SpeechBubblesAndExperienceGainsDisappear) {
    net.Do([] { AgentViewSetLabelMask(0), AgentViewSetNearLabelMask(0); });
    AddChest({60, 180});
    AdvanceView(3);                                     // until the camera is at rest
    EXPECT_FALSE(IsDrawn("\"Chest\""));
    net.Do([] { AgentViewSetLabelMask(AV_KIND_GADGET); });
    Click("\"Chest\"");
    EXPECT_EQ(AgentViewGetSelection(), CHEST);

    net.Do([] {
        const AtMonologRecord speech = {WARDEN, TextEncodePlain(u"Mind the step")};
        NotifyWindows(UI_MSG_AGENT_BUBBLE, AgentTextMsg{speech.agent, speech.text});
        AgentViewCharNumberText4(OWN, 25);
    });
    EXPECT_TRUE(WaitForText("Mind the step"));
    EXPECT_TRUE(WaitForText("+25 experience"));
    AdvanceView(3.5f);
    EXPECT_FALSE(IsDrawn("Mind the step"));
    EXPECT_FALSE(IsDrawn("+25 experience"));
}

// The player runs in a circle on a slow machine.
TEST_F(AgentViewTest, ExperienceGainsDoNotOverlap) {
    constexpr u32 slowFrameMs = 100;
    const auto findTextBox = [](const char* text) {
        FrameRect box = {};
        for (const std::string& line : GetDrawnLines())
            if (line.find(text) != std::string::npos)
                std::sscanf(line.c_str(), "%f %f %f %f", &box.left, &box.bottom, &box.right, &box.top);
        return box;
    };
    for (u32 key : {'W', 'D'})
        net.Window().KeyDown(key);
    AdvanceView(1);
    for (s32 gain : {25, 30}) {
        net.Do([=] { AgentViewCharNumberText4(OWN, gain); });
        for (u32 frame = 0; frame < 3; ++frame)
            net.AdvanceTime(slowFrameMs);
    }
    const FrameRect first = findTextBox("+25 experience"), second = findTextBox("+30 experience");
    EXPECT_GT(first.Width(), 0);
    EXPECT_GT(second.Width(), 0);
    EXPECT_TRUE(first.right <= second.left || second.right <= first.left)
        << testing::PrintToString(first) << testing::PrintToString(second);
}

// The server may send either hand first. A bow or a pair of daggers also occupies the other hand.
TEST_F(AgentViewTest, EveryWeaponSwapShowsTheNewWeapons) {
    constexpr u32 ROD = 9011, FOCUS = 9012, DAGGERS = 9013;
    constexpr struct { u32 hands[2], modelCount; } sets[] = {
        {{SWORD, SHIELD}, 2}, {{ROD, FOCUS}, 2}, {{BOW, 0}, 1}, {{DAGGERS, 0}, 2}, {{0, FOCUS}, 1}};
    net.Do([&] {
        constexpr struct { u32 item, type; } items[] = {{ROD, WEAPON_ROD}, {FOCUS, 12}, {DAGGERS, WEAPON_DAGGERS}};
        for (const auto& row : items)
            ItCliOnItem(row.item, THING_STAFF, row.type, 0, 57400, ITEM_NO_RECIPE, 0, 0, 1);
        for (const auto& oldSet : sets)
            for (const auto& newSet : sets)
                for (const u32 firstHand : {0, 1}) {
                    HModel model;
                    const HandlePtr<HComposite> composite(
                        CompositeCreate(CHARACTER_VILLAGER_FILE, 0, {}, &model, nullptr));
                    const HandlePtr<HModel> modelOwner(model);
                    for (const auto& set : {oldSet, newSet}) {
                        for (const u32 slot : {firstHand, 1 - firstHand})
                            CompositeSetSlotItem(composite.get(), slot, set.hands[slot], 0);
                        CompositePollPending();
                    }
                    EXPECT_EQ(MdlGet(model)->childCount, newSet.modelCount)
                        << &oldSet - sets << " to " << &newSet - sets << ", hand " << firstHand;
                }
    });
}

// A model with parts that can be dyed has a texture for them, and a mask.
TEST_F(AgentViewTest, WeaponsHaveDyeMasks) {
    net.Do([] {
        for (u32 file : {THING_SWORD, THING_SHIELD, THING_BOW, THING_STAFF}) {
            HGrTexture mask = nullptr;
            const HandlePtr<HModel> model = ModelFromFile(file, {});
            const HandlePtr<HGrTexture> texture(ModelGetTexture(model.get(), COMPOSITE_BLIT_ARMOR, &mask));
            EXPECT_TRUE(texture && HandlePtr<HGrTexture>(mask)) << file;
        }
    });
}

// A definition can be another creature on the next map, and an agent can have a colour of its own.
TEST_F(AgentViewTest, CreaturesHaveTheirOwnSkinAndColour) {
    constexpr u32 npc = 950, fullSize = 100 << 24, blue = 50, plain = 1, colored = 2;
    constexpr struct { u32 agent, skin, colors, appearance; } cases[] = {       // equal appearances share a texture
        {plain, COMPOSITE_ARMOR, 0, 0},    {colored, COMPOSITE_ARMOR, 0, 1},     {plain, COMPOSITE_ARMOR, 0, 0},
        {plain, COMPOSITE_DYE_MASK, 0, 3}, {plain, COMPOSITE_DYE_MASK, blue, 4}, {plain, COMPOSITE_ARMOR, blue, 1}};
    net.Do([&] {
        CharCliSetAgentModelWord(colored, fullSize | blue);
        std::vector<HandlePtr<HGrTexture>> skins;
        std::vector<HandlePtr<HComposite>> creatures;
        for (const auto& c : cases) {
            const u32 skinFile = CompositeDataFind(CharacterGetArmor(1, CharacterPart::Torso))->fields[c.skin];
            CharCliStoreNpcDefinition(npc, CHARACTER_VILLAGER_FILE, skinFile, fullSize | c.colors, 0, 0, 0, 1, u"");
            HModel model;
            creatures.emplace_back(CompositeMonsterCreate(c.agent, CHAR_DEFINITION_NPC + npc, {}, &model, nullptr));
            skins.emplace_back(ModelGetTexture(HandlePtr<HModel>(model).get(), COMPOSITE_BLIT_SKIN, nullptr));
            ASSERT_TRUE(skins.back());
            for (size_t other = 0; other < skins.size(); ++other)
                EXPECT_EQ(skins[other]->object == skins.back()->object, cases[other].appearance == c.appearance)
                    << &c - cases << " and " << other;
        }
    });
}

// A character that arrives before its model file is drawn as a block until the file has been loaded.
TEST_F(AgentViewTest, PlaceholdersAreReplacedWhenFilesArrive) {
    constexpr u32 marker = 0, modelFile = 940'999;      // used by no other character
    net.Do([] { ExeFileLinkId(FileGetBacking(nullptr), modelFile, CHARACTER_VILLAGER_FILE); });
    std::vector<DelayedFile> files;
    const auto addAgents = [&] {
        net.Do([] { ModelFlushCaches(); });
        AddFoe(NEAR_FOE, {75, 30}, modelFile);
        AddChest({-110, 60});
        AddLoot({-70, 0});
        net.Do([] {
            AgentViewGadgetActivate(CHEST, AV_GADGET_SHOW_OPENING);
            AgentViewCharShowMarker(NEAR_FOE, marker);
            AgentViewPlaceFlag(1, {75, 90, 0});
        });
    };
    const auto describe = [&] {
        AdvanceView(1);
        return Query([] {
            std::string description;
            for (u32 agent : {NEAR_FOE, CHEST, LOOT}) {
                const CAgent& view = *FindAgent(agent);
                std::vector<HGrModel> models;
                ModelRender(view.Model(), &models, 0, 0);
                description += StrFormat("%d %g %zu; ", ModelIsLoaded(view.Model()), view.Height(), models.size());
            }
            std::vector<HGrModel> flag;
            GhostCollectModels(flag, 0);
            return description + StrFormat("%zu, ", flag.size()) + (Find<CGadget>(CHEST)->IsOpen() ? "open" : "closed");
        });
    };
    const auto describeUntil = [&](const std::function<bool(const std::string& description)>& isExpected) {
        std::string description = describe();                           // the files are read on other threads
        for (u32 attempt = 0; attempt < 50 && !isExpected(description); ++attempt)
            description = describe();
        return description;
    };
    addAgents();
    const std::string complete = describeUntil([](const std::string& description) {
        return description[0] == '1' && description.find("; 0") == std::string::npos;       // all models are loaded
    });
    for (u32 agent : {NEAR_FOE, CHEST, LOOT})
        Receive(MSG_AGENT_REMOVED, agent);
    AdvanceView(0.1f);
    net.Do([&] {
        for (u32 file :
             {modelFile, u32(THING_CHEST), u32(THING_BAG), ConstNpcBangGet(marker).files[0], u32(AV_FILE_FLAG_1)})
            files.emplace_back(file);
    });
    addAgents();
    EXPECT_NE(describe(), complete);
    net.Do([&] {
        for (const DelayedFile& file : files)
            file.Arrive();
    });
    EXPECT_EQ(describeUntil([&](const std::string& description) { return description == complete; }), complete);
}

TEST_F(AgentViewTest, GlowsInTheRequestedColour) {
    net.Do([] {
        AgentViewCharSetGlow(FOE, 3);
        AgentViewCharSetGlow(OWN, 2);
    });
    AdvanceView(0.1f);
    for (const auto& [agent, glow] : {std::pair{FOE, 3u}, {OWN, 2u}}) {
        std::vector<HGrModel> models;
        net.Do([&] { FindAgent(agent)->Render(false, 0, models); });
        ASSERT_FALSE(models.empty());
        EXPECT_EQ(GrModelGet(models[0])->At(0).color, ConstGlowGet(glow).Argb());
    }
}

TEST_F(AgentViewTest, EffectAppearsWhenItsFileArrives) {
    const auto isEffectDrawn = [] {
        std::vector<HGrModel> models;
        GhostCollectModels(models, 0);
        return !models.empty();
    };
    std::optional<DelayedFile> file;
    net.Do([&] {
        ModelFlushCaches();
        file.emplace(THING_FLAMES);
        AgentViewPlayFloatingEffect({50, 50, 0}, EFFECT_FLAMES, 100, 0, 0);
    });
    AdvanceView(5);
    EXPECT_FALSE(Query(isEffectDrawn));
    net.Do([&] { file->Arrive(); });
    EXPECT_TRUE(WaitUntil(isEffectDrawn));
}

TEST_F(AgentViewTest, DrawsCharactersAndCombatText) {
    AddFoe(NEAR_FOE, {75, 30});
    AddChest({-110, 60});
    AddLoot({-70, 0});
    net.Do([] {
        AgentViewCharEquip(OWN, MAIN_HAND, SWORD);
        AgentViewCharEquip(OWN, OFF_HAND, SHIELD);
        AgentViewCharEquip(WARDEN, MAIN_HAND, BOW);
        AgentViewCharSetAttackTiming(WARDEN, 1.5f, 1);
        AgentViewCharShowMarker(WARDEN, 0);
        AgentViewGadgetActivate(CHEST, AV_GADGET_SHOW_OPENING);
        AgentViewSetLabelMask(AV_KIND_CHARACTER | AV_KIND_GADGET | AV_KIND_ITEM);
        AgentViewSelect(NEAR_FOE);
        AgentViewPlaceFlag(1, {200, 200, 0});
        AgentViewCharKnockDown(FOE, 20);
        AgentViewSetShadowPref(3);
        MannequinPlace(3, {-420, 520, AgentViewGetPosition(OWN).z}, {0, -1});
        MannequinSetLook(3, AgentViewGetPlayerRecord(OWN)->appearance, {}, {}, {});
        AgSetFacing(OWN, Vec2Normalize({75, 30}), AG_FACING_FORWARD);
        for (u32 i = 0; i < 8; ++i)
            AvFootprintAdd({110 + f32(i % 2) * 10, -40 + 20 * f32(i), 0}, {0, 1}, 1, i % 2, false);
        GmCamZoom(2);
    });
    SaveScreenshot("AgentView");
    net.Do([] {
        const auto speech = TextEncodePlain(u"You will regret that, stranger!");
        NotifyWindows(UI_MSG_AGENT_BUBBLE, AgentTextMsg{NEAR_FOE, speech});
        AgentViewCharAttack(WARDEN, FOE, 0);
        AgentViewCharProjectile(WARDEN, {100, 0, 0}, 0.6f, EFFECT_ARROW, 1);
        AgentViewCharAttack(OWN, NEAR_FOE, 0);
        AgentViewCharAttachGhost(FOE, OWN, EFFECT_FLAMES);
        AgentViewCharDamage(NEAR_FOE, OWN, -0.27f, 0, 0);
        AgentViewCharDamage(OWN, NEAR_FOE, -0.12f, 100, 0);
        AgentViewCharHitKind(NEAR_FOE, OWN, 0);
        AgentViewCharLevelUp(OWN, 2);
        AgentViewCharNumberText4(OWN, 120);
        AgentViewCharHitTimed(OWN);
        AgentViewCharDamage(NEAR_FOE, OWN, -0.34f, 0, 1);
    });
    for (u32 i = 0; i < 48; ++i)
        AdvanceView(0.02f);
    const std::vector<u32> fight = StageSaveNextFrame(net.Window(), "AgentViewFight");
    for (const char* text : {"+120 experience", "Blocked", "You will regret that, stranger!"})
        EXPECT_TRUE(IsDrawn(text)) << text;
    net.Do([] {
        for (u32 agent : {OWN, NEAR_FOE})
            AgentViewDestroyChar(agent);
    });
    const std::vector<u32> empty = StageSaveNextFrame(net.Window(), "AgentViewEmpty");
    size_t changed = 0;    // pixels whose green value differs; the fight itself causes a quarter of them
    for (size_t i = 0; i < fight.size(); ++i)
        changed += std::abs(s32(fight[i] >> 8 & 0xFF) - s32(empty[i] >> 8 & 0xFF)) > 24;
    EXPECT_GT(changed, 25'000u);
}
