#include "Engine/Agent/AgApi.h"
#include "Engine/AgentView/AtBase.h"
#include "Engine/AgentView/AvChar.h"
#include "Engine/AgentView/AvEvent.h"
#include "Engine/AgentView/AvFiles.h"
#include "Engine/AgentView/AvFootprint.h"
#include "Engine/AgentView/AvGadget.h"
#include "Engine/AgentView/AvManager.h"
#include "Engine/Graphics/GrModelInt.h"
#include "Engine/Graphics/GrTrans.h"
#include "Engine/Model/CpsData.h"
#include "Engine/Model/CpsTex.h"
#include "Engine/Model/MdlInstance.h"
#include "Engine/Text/Text.h"
#include "Game/Client/ChCliServer.h"
#include "Game/Client/NotifyWindows.h"
#include "Game/Client/GdCli.h"
#include "Game/Const/ConstEffect.h"
#include "Host/HostThread.h"
#include "Item/ItCli.h"
#include "Item/ItCliServer.h"
#include "Practice/CharacterFiles.h"
#include "Practice/ServerAgents.h"
#include "Practice/ServerCodes.h"
#include "Practice/ServerSocial.h"
#include "Practice/Things.h"
#include "Tests/Base/rtl/DelayedFile.h"
#include "Tests/Stage/Watcher.h"
#include "Tests/Ui/Player.h"
#include "Ui/Game/GmCam.h"

#include <random>

// The figures of the practice meadow: the player's at (0, 0), a warden's and a foe's further along y.

using namespace IAgentView;

namespace {

constexpr u32 OWN = SERVER_PLAYER_AGENT, WARDEN = SERVER_WARDEN, FOE = SERVER_FOE;
constexpr u32 NEAR_FOE = 901, FAR_FOE = 902, CHEST = 903, LOOT = 904;
constexpr u32 SWORD = 9001, SHIELD = 9002, BOW = 9003, BAG = 9004;

std::string s_heard;
intptr_t Listener(const FrameMsg& msg, FrameArg a, FrameArg b) {
    const auto hear = [](const std::string& text) { s_heard += (s_heard.empty() ? "" : "; ") + text; };
    switch (msg.message) {
    case UI_MSG_FLOAT_NUMBER: hear(StrFormat("number %d", a.Ref<AtModelNumberRecord>().value)); break;
    case UI_MSG_DAMAGE_TAKEN: hear(StrFormat("taken %u", a.Ref<DamageTakenMsg>().points)); break;
    case UI_MSG_SKILL_STARTED: hear(StrFormat("started %g", a.Ref<SkillStartedMsg>().seconds)); break;
    case UI_MSG_SKILL_HIT: hear(StrFormat("hit %u", a.Ref<AgentValueMsg>().value)); break;
    case UI_MSG_SKILL_CANCELLED: hear(StrFormat("cancelled %u", a.Ref<AgentValueMsg>().value)); break;
    case UI_MSG_FOCUS_DIED: hear("died"); break;
    case UI_MSG_FOCUS_REVIVED: hear("revived"); break;
    case UI_MSG_ITEM_PICKED_UP: hear(StrFormat("picked %u", a.Ref<ItemPickedUpMsg>().item)); break;
    default: return FrameDefaultProc(msg, a, b);
    }
    return 0;
}

class Figures : public testing::Test {
protected:
    Figures() {
        player.EnterWorld();
        Do([] {
            const HFrame listener = FrameCreate(0, FRAME_STYLE_HIDDEN, 0x7777, Listener);
            for (u32 event : {UI_MSG_FLOAT_NUMBER, UI_MSG_DAMAGE_TAKEN, UI_MSG_SKILL_STARTED, UI_MSG_SKILL_HIT,
                              UI_MSG_SKILL_CANCELLED, UI_MSG_FOCUS_DIED, UI_MSG_FOCUS_REVIVED, UI_MSG_ITEM_PICKED_UP})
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
        Pass(0.1f);
        Heard();
    }

    void Do(const std::function<void()>& what) { player.net.Do(what); }
    template <typename F>
    auto Ask(F question) {
        decltype(question()) answer = {};
        Do([&] { answer = question(); });
        return answer;
    }
    // In frames of 20 ms, until the figures' own clock has gone on so far.
    void Pass(f32 seconds) {
        for (const f64 end = ClockNow() + seconds; ClockNow() < end - 0.005;)
            player.net.AdvanceTime(20);
    }
    void AddFoe(u32 agent, Vec2 place, u32 figure = CHARACTER_VILLAGER_FILE) {
        constexpr u32 name = 100'901;
        player.RunOnServer([&](ServerLink& link) {
            ServerAddCharacter(link, {agent, name, figure, place, CHAR_LEAVES_CORPSE, SERVER_FOE_GROUP, 5});
        });
        Pass(0.1f);
    }
    void AddChest(Vec2 place) {
        Do([] { GdCliOnDefinition(77, THING_CHEST, 0x2, 100, TextEncodePlain(u"Chest")); });
        player.RunOnServer([&](ServerLink& link) { ServerAddAgent(link, CHEST, AG_GADGET, 77, place, 0); });
    }
    void AddLoot(Vec2 place) {
        player.RunOnServer([&](ServerLink& link) { ServerAddAgent(link, LOOT, AG_ITEM, BAG, place, 0); });
    }
    std::vector<u32> All(u32 mask) {
        std::vector<u32> agents;
        Do([&] { AgentViewCollectAgents(mask, agents); });
        std::erase_if(agents, [](u32 agent) { return agent > FOE && (agent < NEAR_FOE || agent > LOOT); });
        return agents;
    }
    size_t ModelsOf(u32 agent) {
        std::vector<HGrModel> models;
        Do([&] { FindAgent(agent)->Render(false, 0, models); });
        return models.size();
    }
    static AnimSlot SlotOf(u32 agent) { return Find<CChar>(agent)->Slot(); }
    static f32 Health(u32 agent) { return AgentViewGetHealthBar(agent).fraction; }
    static std::string Heard() { return std::exchange(s_heard, {}); }

    Player player;
};
using Agents = std::vector<u32>;

}  // namespace

TEST_F(Figures, ABlowShowsWhenItLands) {
    static bool hasRun;
    Do([] {
        AgentViewCharAttack(OWN, FOE, 0);
        AgentViewCharHitTimed(OWN);
        AgentViewCharDamage(FOE, OWN, -0.3f, 0, 0);
        hasRun = false;
        AgentViewRunAfterActions([] { hasRun = true; });
    });
    Pass(0.3f);
    EXPECT_EQ(SlotOf(OWN), SLOT_ATTACK_WAIT);
    Pass(0.6f);                                         // it lands after half of the attack's two seconds
    EXPECT_EQ(SlotOf(OWN), SLOT_ATTACK);
    EXPECT_EQ(Health(FOE), 1);
    EXPECT_EQ(Heard(), "");
    EXPECT_FALSE(hasRun);
    Pass(0.2f);
    EXPECT_FLOAT_EQ(Health(FOE), 0.7f);
    EXPECT_EQ(Heard(), "number -30");
    EXPECT_TRUE(hasRun);

    Pass(1);
    EXPECT_TRUE(SlotOf(OWN) == SLOT_GUARD || SlotOf(OWN) == SLOT_GUARD_VARIED);
    Pass(4);
    EXPECT_TRUE(SlotOf(OWN) == SLOT_IDLE || SlotOf(OWN) == SLOT_IDLE_VARIED);

    Do([] { AgentViewCharDamage(OWN, FOE, -0.3f, 0, 0); });     // without an action it doesn't wait
    Pass(0.04f);
    EXPECT_EQ(Heard(), "taken 150; number -150");
}

TEST_F(Figures, AnArrowHurtsWhenItArrives) {
    Do([] {
        AgentViewCharEquip(OWN, MAIN_HAND, BOW);
        AgentViewCharAttack(OWN, FOE, 0);
        AgentViewCharProjectile(OWN, AgGetPosition(FOE), 0.5f, EFFECT_ARROW, 7);
        AgentViewCharProjectileHit(OWN, 7, 0);
        AgentViewCharDamage(FOE, OWN, -0.1f, 0, 0);
    });
    Pass(1.4f);
    EXPECT_EQ(Health(FOE), 1);
    Pass(0.25f);
    EXPECT_EQ(Heard(), "number -10");
}

TEST_F(Figures, ASkillIsCastOrBrokenOff) {
    constexpr u32 skill = 100;
    const auto cast = [] {
        AgentViewCharActivationOverride(OWN, 1);
        AgentViewCharSkillUse(OWN, 0, skill);
    };
    Do(cast);
    Do([] { AgentViewCharSkillHit22(OWN); });
    Pass(0.5f);
    EXPECT_EQ(SlotOf(OWN), SLOT_CAST_WAIT_SELF);
    EXPECT_EQ(Heard(), "started 1");
    Pass(0.6f);
    EXPECT_EQ(SlotOf(OWN), SLOT_CAST_SELF);
    EXPECT_EQ(Heard(), "hit 100");

    Do(cast);
    Pass(0.2f);
    Do([] { AgentViewCharSkillInterrupted(OWN); });
    Pass(0.6f);
    EXPECT_EQ(Heard(), "started 1; cancelled 100");
    EXPECT_LE(SlotOf(OWN), SLOT_GUARD_VARIED);
}

TEST_F(Figures, ItFallsDiesAndRises) {
    Do([] { AgentViewCharKnockDown(OWN, 3); });
    Pass(1.9f);
    EXPECT_EQ(SlotOf(OWN), SLOT_FALL);
    Pass(0.3f);                                         // getting up takes its last second
    EXPECT_EQ(SlotOf(OWN), SLOT_GET_UP);
    Pass(1);

    // The blow that it had begun still lands.
    Do([] {
        AgentViewCharAttack(OWN, FOE, 0);
        AgentViewCharHitTimed(OWN);
        AgentViewCharDamage(FOE, OWN, -0.5f, 0, 0);
        AgentViewCharCancelAttack(WARDEN);
        AgentViewCharGesture(WARDEN, 0, 0);
        AgentViewCharStateFlagsQueued(OWN, AV_STATE_DEAD);
    });
    Pass(0.1f);
    EXPECT_EQ(SlotOf(OWN), SLOT_DIE);
    EXPECT_EQ(Heard(), "number -50");
    const AvBar bar = AgentViewGetHealthBar(OWN);
    EXPECT_EQ(std::tuple(bar.fraction, bar.rate, bar.cap), std::tuple(0, 0, 1));
    Pass(1.2f);
    EXPECT_EQ(Heard(), "died");
    EXPECT_EQ(All(AV_ALLIES | AV_NO_DEAD), Agents{});

    Do([] { AgentViewCharStateFlagsQueued(OWN, 0); });
    Pass(0.1f);
    EXPECT_EQ(SlotOf(OWN), SLOT_RISE);
    EXPECT_EQ(Heard(), "revived");
    EXPECT_EQ(All(AV_ALLIES | AV_NO_DEAD), Agents{OWN});
}

TEST_F(Figures, GesturesPutAwayThePropsOfTheLastOne) {
    constexpr u32 juggling = 0x3730E023, cheering = 0x3730E013, withProps = 0x1;
    const size_t withoutProps = ModelsOf(OWN);
    for (const auto gesture : {AgentViewCharGesture, AgentViewCharGradedSequence7, AgentViewCharGradedSequence8}) {
        Do([] { AgentViewCharNamedSequence(OWN, juggling, withProps, 0); });
        Pass(0.1f);
        EXPECT_GT(ModelsOf(OWN), withoutProps);
        Do([=] { gesture(OWN, cheering, 1); });
        Pass(0.1f);
        EXPECT_EQ(ModelsOf(OWN), withoutProps);
    }
}

// The pictures that far creatures are drawn as stand.
TEST_F(Figures, TheDeadLieFromAfarToo) {
    AddFoe(FAR_FOE, {0, 2900});
    const auto isPicture = [&] {
        std::vector<HGrModel> models;
        Do([&] { FindAgent(FAR_FOE)->Render(false, 0.1f, models); });
        constexpr u32 ofPictures = 0xC;
        return !models.empty() && GrModelGet(models[0])->debugId >> 28 == ofPictures;
    };
    for (const u32 state : {0u, u32(AV_STATE_DEAD), 0u}) {
        Do([&] { AgentViewCharStateFlagsQueued(FAR_FOE, state); });
        Pass(1);
        EXPECT_EQ(isPicture(), !state);
    }
}

// He is struck down or killed himself, before the server tells that it has hit.
TEST_F(Figures, WhatHeHasStruckOrSentLandsInTimeAfterHisFall) {
    constexpr void (*falls[])() = {[] { AgentViewCharKnockDown(OWN, 3); },
                                   [] { AgentViewCharStateFlagsQueued(OWN, AV_STATE_DEAD); }};
    for (const bool isShot : {false, true})
        for (const auto fall : falls) {
            Do([=] {
                AgentViewCharStateFlagsQueued(OWN, 0);
                AgentViewCharPoolValue(FOE, AG_POOL_HEALTH, 1);
                AgentViewCharEquip(OWN, MAIN_HAND, isShot ? BOW : SWORD);
            });
            Pass(3);
            Heard();
            Do([=] {
                AgentViewCharAttack(OWN, FOE, 0);
                if (isShot)
                    AgentViewCharProjectile(OWN, AgGetPosition(FOE), 0.5f, EFFECT_ARROW, 7);
            });
            Pass(isShot ? 1.2f : 0.9f);
            Do(fall);
            Pass(isShot ? 0.3f : 0.1f);
            Do([=] {
                AgentViewCharCancelAttack(OWN);
                isShot ? AgentViewCharProjectileHit(OWN, 7, 0) : AgentViewCharHitTimed(OWN);
                AgentViewCharDamage(FOE, OWN, -0.1f, 0, 0);
            });
            Pass(0.15f);
            EXPECT_EQ(Heard(), "number -10") << isShot;
            EXPECT_FLOAT_EQ(Health(FOE), 0.9f) << isShot;
            Pass(4);
            EXPECT_EQ(Heard().find("number"), std::string::npos) << "it came once";
        }
}

TEST_F(Figures, ItsLooksChangeWhileItFalls) {
    for (const bool isDisguised : {false, true}) {
        Do([=] {
            AgentViewCharSetComposite(OWN, isDisguised ? CHAR_DEFINITION_NPC + FOE : 0);
            AgentViewCharEquip(OWN, MAIN_HAND, SWORD);
            AgentViewCharStateFlagsQueued(OWN, AV_STATE_DEAD);
        });
        Pass(0.3f);
        Do([] {
            AgentViewCharClearComposite(OWN);
            AgentViewCharEquip(OWN, MAIN_HAND, BOW);
        });
        Pass(0.3f);
        EXPECT_EQ(SlotOf(OWN), SLOT_DIE);
        u32 weapon = BOW;
        while (SlotOf(OWN) == SLOT_DIE) {               // up to the last frame
            weapon = weapon == BOW ? SWORD : BOW;
            Do([=] { AgentViewCharEquip(OWN, MAIN_HAND, weapon); });
            player.net.AdvanceTime(20);
        }
        Pass(0.1f);
        EXPECT_EQ(Heard(), "died");
        Do([=] {
            HModel model;
            HComposite composite;
            AgentViewCharGetModels(OWN, &model, &composite);
            EXPECT_EQ(CompositeGetSlotItem(composite, MAIN_HAND), weapon);
            HandleClose(model);
            HandleClose(composite);
            AgentViewCharStateFlagsQueued(OWN, 0);
        });
        Pass(2);
        Heard();
    }
    Do([] { AgentViewCharKnockDown(OWN, 3); });
    for (const u32 form : {CHAR_DEFINITION_NPC + FOE, 0u}) {        // while it falls, and when it lies
        Pass(0.7f);
        Do([=] { AgentViewCharSetComposite(OWN, form); });
    }
    Pass(0.4f);
    EXPECT_EQ(SlotOf(OWN), SLOT_FALL);
}

TEST_F(Figures, ANewFormGoesOnWithTheFall) {
    const auto headHeight = [&] {
        return Ask([] { return AgentViewGetPosition(OWN).z - Find<CChar>(OWN)->GetAttachPoint(MODEL_AT_HEAD).z; });
    };
    const auto setForms = [&](std::initializer_list<u32> forms) {       // within one frame
        Do([&] {
            for (u32 form : forms)
                AgentViewCharSetComposite(OWN, form);
        });
    };
    constexpr u32 disguise = CHAR_DEFINITION_NPC + FOE;
    for (const auto& forms : {std::initializer_list<u32>{0}, {0, disguise, 0}}) {
        setForms({disguise});
        Do([] { AgentViewCharStateFlagsQueued(OWN, AV_STATE_DEAD); });
        Pass(0.8f);
        const f32 before = headHeight();
        setForms(forms);
        player.net.AdvanceTime(20);
        EXPECT_NEAR(headHeight(), before, 3) << forms.size();
        Pass(0.6f);
        EXPECT_EQ(SlotOf(OWN), SLOT_DEAD) << forms.size();
        Do([] { AgentViewCharStateFlagsQueued(OWN, 0); });
        Pass(3);
    }
}

TEST_F(Figures, TheSameSecondsReachTheSameAtAnyFrameRate) {
    const std::vector<u32> rates[] = {{4}, {17}, {33}, {143}, {5, 300}, {7, 41, 16, 90, 12}};     // ms of the frames
    for (const std::vector<u32>& frames : rates) {
        constexpr f32 blow = 1, healing = 0.02f;
        const f32 longest = f32(std::ranges::max(frames)) / 1000, late = 0.05f + 3 * longest;
        Do([] {
            AgentViewCharPoolValue(FOE, AG_POOL_HEALTH, 1);
            AgentViewCharPoolValue(OWN, AG_POOL_HEALTH, 0.3f);
            AgentViewCharPoolRate(OWN, AG_POOL_HEALTH, healing);
            AgentViewCharAttack(OWN, FOE, 0);
            AgentViewCharHitTimed(OWN);
            AgentViewCharDamage(FOE, OWN, -0.3f, 0, 0);
        });
        const f64 begun = ClockNow();
        f32 passed = 0;
        for (u32 frame = 0; passed < 7; ++frame) {
            player.net.AdvanceTime(frames[frame % frames.size()]);
            passed = f32(ClockNow() - begun);
            if (passed < blow)
                EXPECT_EQ(Health(FOE), 1) << longest << " after " << passed;
            else if (passed > blow + late)
                EXPECT_FLOAT_EQ(Health(FOE), 0.7f) << longest << " after " << passed;
            EXPECT_NEAR(Health(OWN), 0.3f + healing * passed, 0.001f) << longest;
        }
        EXPECT_EQ(Heard(), "number -30") << longest;
        EXPECT_LE(SlotOf(OWN), SLOT_IDLE_VARIED) << longest;
    }
}

// Behind the camera, and while the window is minimised
TEST_F(Figures, WhatNobodySeesGoesOnAndEnds) {
    const auto hanging = [](u32 agent) {
        size_t count = 0;
        for (const MdlLocationState& location : MdlGet(FindAgent(agent)->Model())->locations)
            count += location.children.size();
        return count;
    };
    AddFoe(FAR_FOE, {0, -2500});
    for (const bool isMinimised : {false, true}) {
        const u32 fighter = isMinimised ? FOE : FAR_FOE;
        const size_t before = hanging(fighter);
        if (isMinimised)
            player.net.Window().Resize(0, 0);
        Do([=] {
            AgentViewCharPoolValue(WARDEN, AG_POOL_HEALTH, 1);
            AgentViewCharSetAttackTiming(fighter, 1, 1);
            AgentViewCharKnockDown(fighter, 1);
            AgentViewCharAttachGhost(fighter, 0, EFFECT_GATHERING);
        });
        ASSERT_TRUE(player.WaitUntil([&] { return hanging(fighter) > before; }));
        Do([=] {
            AgentViewCharAttack(fighter, WARDEN, 0);
            AgentViewCharHitTimed(fighter);
            AgentViewCharDamage(WARDEN, fighter, -0.1f, 0, 0);
        });
        Pass(3);
        EXPECT_FALSE(IsVisible(*FindAgent(fighter)) && !isMinimised);
        EXPECT_EQ(hanging(fighter), before) << isMinimised;
        EXPECT_FLOAT_EQ(Health(WARDEN), 0.9f) << isMinimised;
    }
}

TEST_F(Figures, APetOutOfSightKeepsItsHealth) {
    AddFoe(NEAR_FOE, {0, 300});
    player.Receive(MSG_TEAMS, 1, SERVER_PARTY, SERVER_PLAYER_GROUP);
    for (const u32 agent : {OWN, NEAR_FOE})         // it is charmed
        player.Receive(MSG_KNOWN_CHARACTER, agent, SERVER_PLAYER_GROUP, CHAR_DEFINITION_NPC + NEAR_FOE);
    Do([] { AgentViewCharPoolValue(NEAR_FOE, AG_POOL_HEALTH, 0.5f); });
    Pass(0.1f);
    ASSERT_FLOAT_EQ(Ask([] { return Health(NEAR_FOE); }), 0.5f);
    player.Receive(MSG_AGENT_REMOVED, NEAR_FOE);
    EXPECT_FLOAT_EQ(Ask([] { return Health(NEAR_FOE); }), 0.5f);
}

TEST_F(Figures, ItRunsWhileItsAgentMoves) {
    player.Receive(MSG_AGENT_WALK, OWN, 300.0f, 0.0f, 0, 0);         // from the path onto the grass
    const auto comesTo = [&](AnimSlot slot) {
        for (u32 frame = 0; frame < 300 && SlotOf(OWN) != slot; ++frame) {
            player.Receive(MSG_TICK, 20);                            // the server's clock
            Pass(0.02f);
        }
        return SlotOf(OWN) == slot;
    };
    EXPECT_TRUE(comesTo(SLOT_RUN));
    EXPECT_TRUE(comesTo(SLOT_IDLE));
    EXPECT_NEAR(AgentViewGetPosition(OWN).x, 300, 1);
    EXPECT_NEAR(AgentViewGetDirection(OWN).x, 1, 0.01f);
    std::vector<HGrModel> prints;
    Do([&] { AvFootprintCollect({}, prints); });
    EXPECT_FALSE(prints.empty());
    EXPECT_EQ(std::ranges::count_if(AgentViewGetFootprintGrid().cells, [](u16 cell) { return cell != 0; }), 1);
}

TEST_F(Figures, NonsenseFromAServerStopsNothing) {
    constexpr f32 notANumber = std::numeric_limits<f32>::quiet_NaN();
    Do([] {
        for (f32 bad : {notANumber, NEVER, -NEVER, 1e30f}) {
            AgentViewCharSetAttackTiming(OWN, bad, 1);
            AgentViewCharDamage(OWN, FOE, bad, 0, 0);
            AgentViewCharPoolRate(OWN, AG_POOL_HEALTH, bad);
            AgentViewCharKnockDown(OWN, bad);
            AgentViewCharActivationOverride(OWN, bad);
            AgentViewCharProjectile(OWN, {bad, 0, 0}, 1, EFFECT_ARROW, 1);
            AgentViewPlayFloatingEffect({0, 0, 0}, EFFECT_FLAMES, bad, 0, OWN);
        }
        AgentViewCharDamage(OWN, FOE, 0.5f, 0, 0);
        AgentViewCharAttack(WARDEN, 12345, 0);
        AgentViewCharSkillUse(OWN, 0, ~0u);
        AgentViewCharAttachGhost(OWN, 12345, ~0u);
        AgentViewCharAura(OWN, ~0u, true);
        AgentViewCharShowMarker(OWN, ~0u);
        AgentViewCharEquip(OWN, MAIN_HAND, 54321);
        for (u32 i = 0; i < 2000; ++i)                  // as after a stall
            AgentViewCharCancelAttack(OWN);
        AgentViewCharAttack(OWN, FOE, 0);
        AgentViewCharHitTimed(OWN);
        AgentViewCharDamage(FOE, OWN, -0.2f, ~0u, 0);
    });
    Pass(1.3f);
    EXPECT_EQ(Heard(), "number -20");
    EXPECT_EQ(Health(OWN), 1);
}

// A server may say anything in any order, also about those who have just gone.
TEST_F(Figures, ReportsComeInAnyOrder) {
    std::mt19937 random(1);
    const auto below = [&](u32 limit) { return u32(random() % limit); };
    const auto any = [&](std::initializer_list<u32> values) { return values.begin()[below(u32(values.size()))]; };
    const auto who = [&] { return any({OWN, OWN, WARDEN, FOE, NEAR_FOE, CHEST, LOOT, 12345}); };
    const auto number = [&] { return below(4) ? below(12) : below(2) ? below(300) : u32(random()); };
    const auto name = [&] { return any({0x31939CBB, 0x8985FC38, 0x305009BE, 0x300025FB, 0, number()}); };
    const auto share = [&] { return f32(below(300)) / 100 - 1; };
    const auto place = [&] { return MapPoint{300 * share(), 300 * share(), 0}; };
    const auto state = [&] { return u32(random() & random()); };

    using One = void (*)(u32);
    using Two = void (*)(u32, u32);
    using Three = void (*)(u32, u32, u32);
    constexpr One plain[] = {
        AgentViewCharHitTimed, AgentViewCharReleaseTimed, AgentViewCharCancelAttack, AgentViewMarkSecondAttack,
        AgentViewCharSkillHit17, AgentViewCharSkillHit18, AgentViewCharSkillHit22, AgentViewCharSkillInterrupted,
        AgentViewCharSkillFinished, AgentViewCharShake, AgentViewCharHideMarker, AgentViewCharClearComposite,
        AgentViewCharRedress, AgentViewCharCompositeChanged, AgentViewCharRestartState, AgentViewGadgetLaunch,
        AgentViewItemRefresh, AgentViewSelect, AgentViewSetHighlightTarget, AgentViewCharRefreshPartyFlag};
    constexpr Two withNumber[] = {
        AgentViewCharLevelUp, AgentViewCharSetTeamColor, AgentViewCharSetPose, AgentViewCharSetGlow,
        AgentViewCharSetGuildIndex, AgentViewCharReaction, AgentViewCharShowMarker, AgentViewCharStatusByte,
        AgentViewCharUnequip, AgentViewGadgetActivate, AgentViewGadgetDeactivate, AgentViewGadgetSetTint,
        AgentViewGadgetSetEmblem};
    constexpr Three withOther[] = {AgentViewCharAttack, AgentViewCharSkillActivate, AgentViewCharSkillUse,
                                    AgentViewCharHitKind, AgentViewCharAttachGhost};
    constexpr Three withTwo[] = {AgentViewCharSetProfessions, AgentViewCharFloatingNumber, AgentViewCharProjectileHit,
                                  AgentViewGadgetProjectileHit};
    constexpr Three withName[] = {AgentViewCharGesture, AgentViewCharGradedSequence7, AgentViewCharGradedSequence8};
    const auto report = [&](u32 agent) {
        switch (below(28)) {
        case 0 ... 4: return plain[below(std::size(plain))](agent);
        case 5 ... 7: return withNumber[below(std::size(withNumber))](agent, number());
        case 8 ... 10: return withOther[below(std::size(withOther))](agent, who(), number());
        case 11: return withTwo[below(std::size(withTwo))](agent, number(), number());
        case 12: return withName[below(std::size(withName))](agent, name(), number());
        case 13: return AgentViewCharNamedSequence(agent, name(), number(), number());
        case 14: return AgentViewCharStateFlagsQueued(agent, state());
        case 15: return AgentViewCharDamage(agent, who(), share(), number(), number());
        case 16: return AgentViewCharKnockDown(agent, share());
        case 17: return AgentViewCharAura(agent, number(), below(2));
        case 18: return AgentViewCharEquip(agent, below(2), any({0, SWORD, SHIELD, BOW, BAG}));
        case 19: return CharCliSetShownDefinition(any({OWN, NEAR_FOE}), any({0, WARDEN, FOE}));
        case 20: return AgentViewCharProjectile(agent, place(), share(), number(), number());
        case 21: return AgentViewGadgetFire(CHEST, place(), share(), number(), number());
        case 22: return AgentViewPlayFloatingEffect(place(), number(), 100 * share(), number(), agent);
        case 23: return AgentViewCharSetAllegiance(agent, number());
        case 24: return AgentViewCharSetAttackTiming(agent, share(), share());
        case 25: return AgentViewItemSetOwner(LOOT, agent);
        case 26: return AgentViewSetShadowPref(below(5));
        case 27:
            AgentViewDestroyChar(NEAR_FOE);
            return AgentViewCreateChar(NEAR_FOE, CHAR_DEFINITION_NPC + NEAR_FOE);
        }
    };
    AddFoe(NEAR_FOE, {75, 30});
    AddChest({-110, 60});
    AddLoot({-70, 0});
    const u32 shadows = AgentViewGetShadowPref();
    for (u32 round = 0; round < 150; ++round) {
        Do([&] {
            for (u32 count = below(12); count--;)
                report(who());
        });
        player.net.AdvanceTime(10 + below(100));
    }

    // Nothing is left stuck.
    static bool hasRun;
    Do([&] {
        AgentViewSetShadowPref(shadows);
        hasRun = false;
        AgentViewRunAfterActions([] { hasRun = true; });
    });
    for (u32 round = 0; round < 200 && !hasRun; ++round)
        player.net.AdvanceTime(100);
    EXPECT_TRUE(hasRun);
}

TEST_F(Figures, WhatCameBeforeTheFigureIsShownByIt) {
    Do([] {
        AgentViewCharSetProfessions(NEAR_FOE, 3, 4);
        AgentViewCharStateFlags(NEAR_FOE, AV_STATE_DEAD);
    });
    AddFoe(NEAR_FOE, {0, 200});
    EXPECT_EQ(AgentViewGetProfessions(NEAR_FOE).secondary, 4u);
    EXPECT_EQ(SlotOf(NEAR_FOE), SLOT_DEAD);
    EXPECT_EQ(All(AV_ENEMIES), (Agents{FOE, NEAR_FOE}));
    EXPECT_EQ(All(AV_ENEMIES | AV_NO_DEAD), Agents{FOE});
    EXPECT_EQ(All(AV_ENEMIES | AV_NO_LIVING), Agents{NEAR_FOE});
    EXPECT_EQ(All(AV_PLAYERS | AV_RESIDENTS), (Agents{OWN, WARDEN}));
    EXPECT_EQ(All(AV_PLAYERS | AV_NO_FOCUS), Agents{});
}

TEST_F(Figures, AMarkOverAHeadStaysWithItsBearer) {
    constexpr struct { const char* after; void (*what)(); u32 marks; } steps[] = {
        {"is shown", [] { AgentViewCharShowMarker(WARDEN, 0); }, 1},
        {"a disguise", [] { AgentViewCharSetComposite(WARDEN, CHAR_DEFINITION_NPC + FOE); }, 1},
        {"death", [] { AgentViewCharStateFlagsQueued(WARDEN, AV_STATE_DEAD); }, 0},
        {"revival", [] { AgentViewCharStateFlagsQueued(WARDEN, 0); }, 1},
        {"its own look", [] { AgentViewCharClearComposite(WARDEN); }, 1},
        {"its end", [] { AgentViewCharHideMarker(WARDEN); }, 0},
        {"a disguise", [] { AgentViewCharSetComposite(WARDEN, CHAR_DEFINITION_NPC + FOE); }, 0},
    };
    for (const auto& [after, what, marks] : steps) {
        Do(what);
        Pass(2);
        EXPECT_EQ(MdlGet(FindAgent(WARDEN)->Model())->childCount, marks) << after;
    }
}

TEST_F(Figures, AGainWithoutItsNumberMovesTheBarToo) {
    Do([] { AgentViewCharPoolChange(OWN, OWN, AG_POOL_HEALTH, -0.5f, 0, POOL_CHANGE_ONLY_SHOWN); });
    Pass(0.2f);
    EXPECT_EQ(Health(OWN), 0.5f);
}

TEST_F(Figures, TargetsAreFoundInTurnAndKept) {
    AddFoe(NEAR_FOE, {0, 200});
    AddFoe(FAR_FOE, {0, -800});
    Do([] {
        EXPECT_EQ(AgentViewTargetNearest(AV_ENEMIES), NEAR_FOE);
        for (u32 next : {FOE, FAR_FOE, NEAR_FOE, FOE})
            EXPECT_EQ(AgentViewTargetNext(AV_ENEMIES), next);
        for (u32 before : {NEAR_FOE, FAR_FOE, FOE})
            EXPECT_EQ(AgentViewTargetPrev(AV_ENEMIES), before);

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

        AgentViewSetAutoTarget(true);                   // the one in front
        EXPECT_EQ(AgentViewGetSecondaryTarget(), NEAR_FOE);
        EXPECT_EQ(AgentViewGetEffectiveTarget(), FAR_FOE);
        AgentViewSelect(0);
        EXPECT_EQ(AgentViewGetEffectiveTarget(), NEAR_FOE);
    });
}

TEST_F(Figures, TheRoundGoesOnFromWhomThePlayerHasSelected) {
    AddFoe(NEAR_FOE, {0, 200});
    AddFoe(FAR_FOE, {0, -800});
    Do([] {
        AgentViewSelect(NEAR_FOE);
        EXPECT_EQ(AgentViewTargetNext(AV_ENEMIES), FOE);
        AgentViewSelect(NEAR_FOE);
        EXPECT_EQ(AgentViewTargetNext(AV_ENEMIES), FOE);
        AgentViewSelect(WARDEN);
        EXPECT_EQ(AgentViewTargetNext(AV_ENEMIES), FAR_FOE) << "who is no foe is no part of it";
    });
}

TEST_F(Figures, ThePointerFindsWhoIsUnderIt) {
    Do([] {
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

TEST_F(Figures, EachOfTwoShotsHurtsWhenItArrives) {
    AddChest({60, 80});
    Do([] {
        AgentViewGadgetFire(CHEST, AgGetPosition(FOE), 2, EFFECT_ARROW, 1);
        AgentViewGadgetFire(CHEST, AgGetPosition(FOE), 0.5f, EFFECT_ARROW, 2);
    });
    Pass(0.7f);
    Do([] {
        AgentViewGadgetProjectileHit(CHEST, 2, 0);
        AgentViewCharDamage(FOE, OWN, -0.1f, 0, 0);
    });
    Pass(0.1f);
    EXPECT_EQ(Heard(), "number -10");
}

TEST_F(Figures, LootComesOutOfAChestAndGoesIntoAHand) {
    AddChest({60, 80});
    Do([] {
        AgentViewGadgetActivate(CHEST, AV_GADGET_SHOW_OPENING);
        AgentViewGadgetDeactivate(CHEST, 0);            // before it is open
    });
    Pass(0.6f);
    Do([] { AgentViewLinkItem(LOOT, CHEST); });
    AddLoot({30, 40});
    Do([] {
        AgentViewItemRefresh(LOOT);
        AgentViewGadgetActivate(CHEST, AV_GADGET_SHOW_OPENING);
    });
    Pass(0.4f);
    EXPECT_EQ(ModelsOf(LOOT), 0u);
    Pass(0.2f);
    Do([] { AgentViewItemRefresh(LOOT); });             // as when its pictures come meanwhile
    EXPECT_EQ(ModelsOf(LOOT), 2u) << "also what throws it up";
    Do([] { AgentViewGadgetSetDisabled(CHEST, true); });
    EXPECT_EQ(All(AV_KIND_ITEM | AV_KIND_GADGET), Agents{LOOT});

    Do([] {
        AgentViewCharReaction(OWN, LOOT);
        AgentViewDestroyItem(LOOT);
    });
    Pass(0.3f);
    EXPECT_EQ(AgentViewGetKind(LOOT), AV_KIND_ITEM);
    EXPECT_EQ(All(AV_KIND_ITEM), Agents{});
    Pass(0.2f);
    EXPECT_EQ(AgentViewGetKind(LOOT), 0u);
    EXPECT_EQ(Heard(), "picked 9004");
}

TEST_F(Figures, LootComesFromWhoFallsThere) {
    AddFoe(NEAR_FOE, {75, 30});
    Do([] {
        AgentViewCharAttack(OWN, NEAR_FOE, 0);
        AgentViewCharHitTimed(OWN);
        AgentViewCharDamage(NEAR_FOE, OWN, -1, 0, 0);
        AgentViewCharStateFlagsQueued(NEAR_FOE, AV_STATE_DEAD);
    });
    AddLoot({115, 30});
    Pass(0.9f);
    EXPECT_EQ(ModelsOf(LOOT), 0u) << "he still stands";
    EXPECT_EQ(All(AV_KIND_ITEM), Agents{LOOT}) << "it can be picked up";
    Pass(0.2f);
    EXPECT_GT(ModelsOf(LOOT), 0u);
}

TEST_F(Figures, LootHasItsNameInWhateverOrderItIsTold) {
    constexpr u32 tonic = 100'947, first = 9101, second = 9102, third = 9103;
    Do([] { AgentViewSetLabelMask(AV_KIND_ITEM); });
    player.RunOnServer([&](ServerLink& link) {
        ServerSendItem(link, first, {.name = tonic, .info = {.model = THING_BAG, .type = 9}, .quantity = 5});
        ServerAddAgent(link, first, AG_ITEM, first, {40, 90}, 0);
        ServerAddAgent(link, second, AG_ITEM, second, {-40, 90}, 0);
        ServerSendItem(link, second, {.name = tonic, .info = {.model = THING_BAG, .type = 9}, .quantity = 3});
        ServerAddAgent(link, third, AG_ITEM, third, {0, 90}, 0);
        link.Send(MSG_ITEM_WITHOUT_DETAILS, third, THING_BAG, 9, 0, 0, 0, 0, 0, 0);
    });
    EXPECT_TRUE(player.WaitForText("5 Nettle Tonics"));
    EXPECT_TRUE(player.WaitForText("3 Nettle Tonics")) << "where it lies was told before what it is";
    player.Receive(MSG_ITEM_QUANTITY, first, 9);
    EXPECT_TRUE(player.WaitForText("9 Nettle Tonics"));
    Do([] {
        std::vector<u32> lying;
        AgentViewCollectAgents(AV_KIND_ITEM, lying);
        EXPECT_EQ(lying, (Agents{first, second, third}));
    });
}

// The first one's pictures come only when it lies there.
TEST_F(Figures, ArmourOnTheGroundHasItsColours) {
    constexpr u32 item = 9101, dyes[] = {2 | 2 << 4, 5 | 5 << 4};               // blue, red
    const u32 armor = CharacterGetArmor(4, CharacterPart::Torso);     // nobody wears it
    std::vector<DelayedFile> late;
    Do([&] {
        for (u32 sex : {0, 1})
            for (u32 size : {0, 1})
                late.emplace_back(CompositeDataFind(armor)->fields[sex * COMPOSITE_PER_SEX + COMPOSITE_ARMOR] + size);
    });
    const auto redness = [&](u32 i) {
        Pass(2);
        const std::vector<u32> pixels = StageSaveNextFrame(player.net.Window(), "FiguresArmour" + std::to_string(i));
        s32 sum = 0;
        for (u32 y = 400; y < 435; ++y)
            for (u32 x = 595; x < 625; ++x)
                sum += s32(pixels[y * 1024 + x] >> 16 & 0xFF) - s32(pixels[y * 1024 + x] & 0xFF);
        return sum;
    };
    s32 seen[2];
    for (u32 i = 0; i < 2; ++i) {
        player.RunOnServer([&](ServerLink& link) {
            link.Send(MSG_ITEM_WITHOUT_DETAILS, item + i, armor, ITEM_TYPE_CHEST, 1, dyes[i], ITEM_NO_RECIPE, 4,
                      ITEM_COMPOSITE | ITEM_IS_DYED, 0);
            ServerAddAgent(link, item + i, AG_ITEM, item + i, {60, 0}, 0);
        });
        Pass(1);
        Do([&] {
            for (const DelayedFile& file : std::exchange(late, {}))
                file.Arrive();
        });
        seen[i] = redness(i);
        player.Receive(MSG_AGENT_REMOVED, item + i);
    }
    EXPECT_GT(seen[1], seen[0] + 30'000);
}

TEST_F(Figures, NamesAreAlwaysThoseOfNow) {
    AddChest({60, 180});
    Do([] { AgentViewSetLabelMask(AV_KIND_CHARACTER | AV_KIND_GADGET); });
    ASSERT_TRUE(player.WaitForText("\"Chest\""));
    Do([] {
        GdCliOnName(CHEST, TextEncodePlain(u"Coffer"));
        CharCliSetAgentName(WARDEN, TextEncodePlain(u"Master Orrin"));
    });
    EXPECT_TRUE(player.WaitForText("Coffer"));
    EXPECT_TRUE(player.WaitForText("Master Orrin"));
}

TEST_F(Figures, NamesBalloonsAndGainsComeAndGo) {
    const auto shows = [](const char* text) { return IsDrawn(text); };
    Do([] { AgentViewSetLabelMask(0), AgentViewSetNearLabelMask(0); });
    AddChest({60, 180});
    Pass(3);                                            // the camera comes to rest
    EXPECT_FALSE(shows("\"Chest\""));
    Do([] { AgentViewSetLabelMask(AV_KIND_GADGET); });
    player.Click("\"Chest\"");
    EXPECT_EQ(AgentViewGetSelection(), CHEST);

    Do([] {
        const AtMonologRecord words = {WARDEN, TextEncodePlain(u"Mind the step")};
        NotifyWindows(UI_MSG_AGENT_BUBBLE, AgentTextMsg{words.agent, words.text});
        AgentViewCharNumberText4(OWN, 25);
    });
    EXPECT_TRUE(player.WaitForText("Mind the step"));
    EXPECT_TRUE(player.WaitForText("+25 experience"));
    Pass(3.5f);
    EXPECT_FALSE(shows("Mind the step"));
    EXPECT_FALSE(shows("+25 experience"));
}

// Also while one runs in a circle on a slow machine.
TEST_F(Figures, GainsStandBesideEachOther) {
    constexpr u32 slowMs = 100;
    const auto find = [](const char* text) {
        FrameRect box = {};
        for (const std::string& line : GetDrawnLines())
            if (line.find(text) != std::string::npos)
                std::sscanf(line.c_str(), "%f %f %f %f", &box.left, &box.bottom, &box.right, &box.top);
        return box;
    };
    for (u32 key : {'W', 'D'})
        player.net.Window().KeyDown(key);
    Pass(1);
    for (s32 gain : {25, 30}) {
        Do([=] { AgentViewCharNumberText4(OWN, gain); });
        for (u32 frame = 0; frame < 3; ++frame)
            player.net.AdvanceTime(slowMs);
    }
    const FrameRect first = find("+25 experience"), second = find("+30 experience");
    EXPECT_GT(first.Width(), 0);
    EXPECT_GT(second.Width(), 0);
    EXPECT_TRUE(first.right <= second.left || second.right <= first.left)
        << testing::PrintToString(first) << testing::PrintToString(second);
}

// Whichever hand the server tells first, and though a bow or two daggers take the other hand's place
TEST_F(Figures, EachWeaponIsSeenAfterAnyOther) {
    constexpr u32 ROD = 9011, FOCUS = 9012, DAGGERS = 9013;
    constexpr struct { u32 hands[2], models; } sets[] = {
        {{SWORD, SHIELD}, 2}, {{ROD, FOCUS}, 2}, {{BOW, 0}, 1}, {{DAGGERS, 0}, 2}, {{0, FOCUS}, 1}};
    Do([&] {
        constexpr struct { u32 item, type; } items[] = {{ROD, WEAPON_ROD}, {FOCUS, 12}, {DAGGERS, WEAPON_DAGGERS}};
        for (const auto& row : items)
            ItCliOnItem(row.item, THING_STAFF, row.type, 0, 57400, ITEM_NO_RECIPE, 0, 0, 1);
        for (const auto& from : sets)
            for (const auto& to : sets)
                for (const u32 first : {0, 1}) {
                    HModel model;
                    const HandlePtr<HComposite> figure(
                        CompositeCreate(CHARACTER_VILLAGER_FILE, 0, {}, &model, nullptr));
                    const HandlePtr<HModel> owned(model);
                    for (const auto& set : {from, to}) {
                        for (const u32 slot : {first, 1 - first})
                            CompositeSetSlotItem(figure.get(), slot, set.hands[slot], 0);
                        CompositePollPending();
                    }
                    EXPECT_EQ(MdlGet(model)->childCount, to.models)
                        << &from - sets << " to " << &to - sets << ", hand " << first;
                }
    });
}

// A model that is dyed in part has the texture for it, and a mask.
TEST_F(Figures, WeaponsTakeDyes) {
    Do([] {
        for (u32 file : {THING_SWORD, THING_SHIELD, THING_BOW, THING_STAFF}) {
            HGrTexture mask = nullptr;
            const HandlePtr<HModel> model = ModelOfFile(file, {});
            const HandlePtr<HGrTexture> texture(ModelGetTexture(model.get(), COMPOSITE_BLIT_ARMOR, &mask));
            EXPECT_TRUE(texture && HandlePtr<HGrTexture>(mask)) << file;
        }
    });
}

// A number means another creature on the next map, and one can have a colour of its own.
TEST_F(Figures, CreaturesWearTheirOwnSkin) {
    constexpr u32 number = 950, fullSize = 100 << 24, blue = 50, plain = 1, colored = 2;
    constexpr struct { u32 agent, skin, colors, like; } cases[] = {
        {plain, COMPOSITE_ARMOR, 0, 0},    {colored, COMPOSITE_ARMOR, 0, 1},     {plain, COMPOSITE_ARMOR, 0, 0},
        {plain, COMPOSITE_DYE_MASK, 0, 3}, {plain, COMPOSITE_DYE_MASK, blue, 4}, {plain, COMPOSITE_ARMOR, blue, 1}};
    Do([&] {
        CharCliSetAgentModelWord(colored, fullSize | blue);
        std::vector<HandlePtr<HGrTexture>> skins;
        std::vector<HandlePtr<HComposite>> creatures;
        for (const auto& c : cases) {
            const u32 skinFile = CompositeDataFind(CharacterGetArmor(1, CharacterPart::Torso))->fields[c.skin];
            CharCliStoreNpcDefinition(number, CHARACTER_VILLAGER_FILE, skinFile, fullSize | c.colors, 0, 0, 0, 1, u"");
            HModel model;
            creatures.emplace_back(CompositeMonsterCreate(c.agent, CHAR_DEFINITION_NPC + number, {}, &model, nullptr));
            skins.emplace_back(ModelGetTexture(HandlePtr<HModel>(model).get(), COMPOSITE_BLIT_SKIN, nullptr));
            ASSERT_TRUE(skins.back());
            for (size_t other = 0; other < skins.size(); ++other)
                EXPECT_EQ(skins[other]->object == skins.back()->object, cases[other].like == c.like)
                    << &c - cases << " and " << other;
        }
    });
}

// Who comes before the file of his figure stands as a block, and turns into a person.
TEST_F(Figures, MayComeBeforeTheirFiles) {
    constexpr u32 marker = 0, figure = 940'999;         // that nobody else has
    Do([] { ExeFileLinkId(FileGetBacking(nullptr), figure, CHARACTER_VILLAGER_FILE); });
    std::vector<DelayedFile> files;
    const auto add = [&] {
        Do([] { ModelFlushCaches(); });
        AddFoe(NEAR_FOE, {75, 30}, figure);
        AddChest({-110, 60});
        AddLoot({-70, 0});
        Do([] {
            AgentViewGadgetActivate(CHEST, AV_GADGET_SHOW_OPENING);
            AgentViewCharShowMarker(NEAR_FOE, marker);
            AgentViewPlaceFlag(1, {75, 90, 0});
        });
    };
    const auto look = [&] {
        Pass(1);
        return Ask([] {
            std::string look;
            for (u32 agent : {NEAR_FOE, CHEST, LOOT}) {
                const CAgent& view = *FindAgent(agent);
                std::vector<HGrModel> models;
                ModelRender(view.Model(), &models, 0, 0);
                look += StrFormat("%d %g %zu; ", ModelIsLoaded(view.Model()), view.Height(), models.size());
            }
            std::vector<HGrModel> flag;
            GhostCollectModels(flag, 0);
            return look + StrFormat("%zu, ", flag.size()) + (Find<CGadget>(CHEST)->IsOpen() ? "open" : "closed");
        });
    };
    const auto lookUntil = [&](const std::function<bool(const std::string& seen)>& isIt) {
        std::string seen = look();                                  // the files are read on other threads
        for (u32 tries = 0; tries < 50 && !isIt(seen); ++tries)
            seen = look();
        return seen;
    };
    add();
    const std::string whole =
        lookUntil([](const std::string& seen) { return seen[0] == '1' && seen.find("; 0") == std::string::npos; });
    for (u32 agent : {NEAR_FOE, CHEST, LOOT})
        player.Receive(MSG_AGENT_REMOVED, agent);                   // it is gone
    Pass(0.1f);
    Do([&] {
        for (u32 file :
             {figure, u32(THING_CHEST), u32(THING_BAG), ConstNpcBangGet(marker).files[0], u32(AV_FILE_FLAG_1)})
            files.emplace_back(file);
    });
    add();
    EXPECT_NE(look(), whole);
    Do([&] {
        for (const DelayedFile& file : files)
            file.Arrive();
    });
    EXPECT_EQ(lookUntil([&](const std::string& seen) { return seen == whole; }), whole);
}

TEST_F(Figures, SidesGlowInTheirColors) {
    Do([] {
        AgentViewCharSetGlow(FOE, 3);
        AgentViewCharSetGlow(OWN, 2);
    });
    Pass(0.1f);
    for (const auto& [agent, glow] : {std::pair{FOE, 3u}, {OWN, 2u}}) {
        std::vector<HGrModel> models;
        Do([&] { FindAgent(agent)->Render(false, 0, models); });
        ASSERT_FALSE(models.empty());
        EXPECT_EQ(GrModelGet(models[0])->At(0).color, ConstGlowGet(glow).Argb());
    }
}

TEST_F(Figures, AnEffectWaitsForItsFile) {
    const auto isSeen = [] {
        std::vector<HGrModel> models;
        GhostCollectModels(models, 0);
        return !models.empty();
    };
    std::optional<DelayedFile> file;
    Do([&] {
        ModelFlushCaches();
        file.emplace(THING_FLAMES);
        AgentViewPlayFloatingEffect({50, 50, 0}, EFFECT_FLAMES, 100, 0, 0);
    });
    Pass(5);
    EXPECT_FALSE(Ask(isSeen));
    Do([&] { file->Arrive(); });
    EXPECT_TRUE(player.WaitUntil(isSeen));
}

TEST_F(Figures, Look) {
    AddFoe(NEAR_FOE, {75, 30});
    AddChest({-110, 60});
    AddLoot({-70, 0});
    Do([] {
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
    player.SaveScreenshot("Figures");
    Do([] {
        const auto words = TextEncodePlain(u"You will regret that, stranger!");
        NotifyWindows(UI_MSG_AGENT_BUBBLE, AgentTextMsg{NEAR_FOE, words});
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
        Pass(0.02f);
    const std::vector<u32> fight = StageSaveNextFrame(player.net.Window(), "FiguresFight");
    for (const char* text : {"+120 experience", "Blocked", "You will regret that, stranger!"})
        EXPECT_TRUE(IsDrawn(text)) << text;
    Do([] {
        for (u32 agent : {OWN, NEAR_FOE})
            AgentViewDestroyChar(agent);
    });
    const std::vector<u32> empty = StageSaveNextFrame(player.net.Window(), "FiguresGone");
    Do([] { GmCamZoom(-2); });                          // which the next player would begin with
    size_t changed = 0;    // pixels whose green is another; a quarter is the fight going on
    for (size_t i = 0; i < fight.size(); ++i)
        changed += std::abs(s32(fight[i] >> 8 & 0xFF) - s32(empty[i] >> 8 & 0xFF)) > 24;
    EXPECT_GT(changed, 25'000u);
}
