#pragma once
#include "Engine/Text/Text.h"
#include "Game/Client/ChCliSkill.h"
#include "Practice/ServerWorld.h"
#include "Tests/Ui/Player.h"

#include <array>

// A player with the skills of the practice character.
struct SkillPlayer : Player {
    enum Skill : u32 {
        REST = 1, CHILL = 100, FLEET = 3201, GLOW, SPARK, ONWARD, VIGIL, CAMP, CUT = 3211, STAND_FIRM,
    };
    using Bar = std::array<u32, SKILLBAR_SLOTS>;
    static constexpr u32 PLAYER_AGENT = SERVER_PLAYER_AGENT;

    explicit SkillPlayer(u32 map, ServerOptions server = {}) : Player(0, std::move(server)) {
        EnterWorld(map);
        Settle();
    }

    bool WaitForWindow(u32 window, bool isOpen = true) {
        return WaitUntil([=] { return (GmViewGetWindow(window) != 0) == isOpen; });
    }
    // Waits until strings are loaded and the next click can't count as the second of a double click.
    void Settle() {
        for (u32 i = 0; i < 4; ++i) {
            RunOnServer([](ServerLink&) {});
            net.Do([] { TextTick(1); });
            net.AdvanceTime(250);
        }
    }
    void PointAt(Vec2 position) {
        net.Window().Move(position.x, position.y);
        Settle();
    }
    void ClickAt(Vec2 position) {
        net.Window().Click(position.x, position.y);
        Settle();
    }
    // Like Click, but settles before and after it.
    void ClickText(const std::string& text) {
        Settle();
        ClickAt(FindText(text));
    }
    void DoubleClick(Vec2 position) {
        net.Window().Click(position.x, position.y);
        net.AdvanceTime(100);                       // the first click may have replaced the frame
        net.Window().Run();
        net.Window().Press(EvtButtonLeft, true);
        net.Window().Release();
        Settle();
    }
    ServerBuild GetBuild() {                        // as stored by the server
        Settle();
        ServerBuild build;
        RunOnServer([&](ServerLink& link) { build = link.world.builds[link.world.player.name]; });
        return build;
    }
    FrameRect GetRect(u32 viewChild) {
        return Query([=] {
            const HFrame child = FrameGetChild(GmViewGetFrame(), viewChild);
            const FramePoint corner = FrameMapPoint(child, {0, 0}, 0);
            const FrameSize size = FrameGetGeometry(child).size;
            return FrameRect{corner.x, corner.y, corner.x + size.width, corner.y + size.height};
        });
    }
    Vec2 GetFirstIcon(u32 viewChild) {
        const FrameRect rect = GetRect(viewChild);
        return {rect.left + 20, rect.top - 20};
    }
    Vec2 GetSlot(u32 slot, u32 viewChild = GM_CHILD_SKILL_BAR, f32 margin = 0, f32 height = 28) {
        const FrameRect bar = GetRect(viewChild);
        const f32 width = (bar.Width() - 2 * margin) / SKILLBAR_SLOTS;
        return {bar.left + margin + (f32(slot) + 0.5f) * width, bar.bottom + height};
    }
    Vec2 GetDeckSlot(u32 slot) { return GetSlot(slot, GM_CHILD_WINDOW + u32(GM_WINDOW_DECK_BUILDER), 15, 45); }
    void SwapSlots(u32 from, u32 to) {
        net.Do([=] { CharCliSkillbarMoveSlot(PLAYER_AGENT, from, to); });
    }
    Bar GetSkills() {
        return Query([] {
            Bar bar;
            for (u32 slot = 0; slot < bar.size(); ++slot)
                bar[slot] = CharCliGetSkillbarSlot(PLAYER_AGENT, slot).skill;
            return bar;
        });
    }
};
