#pragma once
#include "Engine/Text/Text.h"
#include "Game/Client/ChCliSkill.h"
#include "Practice/ServerWorld.h"
#include "Tests/Ui/Player.h"
#include "Ui/Game/GmView.h"

#include <array>

// A player with the practice character's skills.
struct SkillPlayer : Player {
    enum Skill : u32 {
        REST = 1, CHILL = 100, FLEET = 3201, GLOW, SPARK, ONWARD, VIGIL, CAMP, CUT = 3211, STAND_FIRM,
    };
    using Bar = std::array<u32, SKILLBAR_SLOTS>;
    static constexpr u32 OWN = SERVER_OWN_AGENT;

    explicit SkillPlayer(u32 map) { EntersWorld(map); }

    void Opens(u32 window, FrameArg param = {}) {
        net.Do([&] { GmViewOpenWindow(window, param); });
    }
    bool HasOpen(u32 window, bool isOpen = true) {
        return Until([=] { return (GmViewGetWindow(window) != 0) == isOpen; });
    }
    void Settles() {                                // until texts are there, and the next click is no double one
        for (u32 i = 0; i < 4; ++i) {
            AtGameServer([](ServerLink&) {});
            net.Do([] { TextTick(1); });
            net.Pass(250);
        }
    }
    void Points(Vec2 at) {
        net.Window().Move(at.x, at.y);
        Settles();
    }
    void ClicksAt(Vec2 at) {
        net.Window().Click(at.x, at.y);
        Settles();
    }
    void Chooses(const std::string& text) {
        Settles();
        ClicksAt(Finds(text));
    }
    void DoubleClicks(Vec2 at) {
        net.Window().Click(at.x, at.y);
        net.Window().Press(EvtButtonLeft, true);
        net.Window().Release();
        Settles();
    }
    ServerBuild Build() {                           // as the server has it
        Settles();
        ServerBuild build;
        AtGameServer([&](ServerLink& link) { build = link.world.builds[link.world.player.name]; });
        return build;
    }
    Vec2 Slot(u32 slot) {                           // of the bar at the bottom of the screen
        constexpr Vec2 first = {316, 42};
        return {first.x + 56 * f32(slot), first.y};
    }
    Vec2 DeckSlot(u32 slot) {                       // of the one in the skills window
        constexpr Vec2 first = {80, 150};
        return {first.x + 51.5f * f32(slot), first.y};
    }
    void SwapsSlots(u32 a, u32 b) {
        net.Do([=] { CharCliSkillbarMoveSlot(OWN, a, b); });
    }
    Bar Skills() {
        Bar bar;
        net.Do([&] {
            for (u32 slot = 0; slot < bar.size(); ++slot)
                bar[slot] = CharCliGetSkillbarSlot(OWN, slot).skill;
        });
        return bar;
    }
};
