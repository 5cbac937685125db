/*
 * Shows a row of portraits for the player's character and heroes, and keeps the selected agent the
 * same in the rows that exist. Each row has its own m_selected, and s_shared holds the common
 * value. A click leads to Select, which updates the row, tells the parent, stores the common value
 * and broadcasts a message, on which the other rows call Select too. Changes to the party go
 * through UpdateDolls, which may also select another agent.
 */
#include "Ui/Game/Agent/GmPosseRoster.h"
#include "Game/Client/ChCliPlayer.h"
#include "Game/Client/MsCli.h"
#include "Game/Client/PyCli.h"
#include "Ui/Game/Agent/GmAgentDoll.h"
#include "Ui/Game/Item/GmDoll.h"
#include "Ui/UiPage.h"

namespace {

// The selection outlives a single row, but is set back to the player's character when a row is
// created while no other exists.
struct {
    u32 rosterCount = 0;
    u32 selected = 0;
} s_shared;

class CPosseRoster : public CUiPage {
public:
    static constexpr auto Messages() {
        return UiMessages{
            On<&CPosseRoster::GetSelected>(GM_POSSE_GET_SELECTED), On<&CPosseRoster::Select>(GM_POSSE_SELECT),
            On<&CPosseRoster::FollowSelection>(UI_MSG_POSSE_SELECTED),
            On<&CPosseRoster::UpdateDolls>(UI_MSG_PARTY_SET, UI_MSG_PARTY_HERO_ADDED, UI_MSG_PARTY_HERO_REMOVED),
        };
    }

    void OnCreate(FrameArg) override {
        if (s_shared.rosterCount++ == 0)
            s_shared.selected = CharCliGetOwnAgentId();
        // This must come before UpdateDolls, since new dolls take their glow from m_selected.
        m_selected = s_shared.selected;
        UpdateDolls();
    }
    void OnDestroy() override { --s_shared.rosterCount; }

    void FollowSelection() { Select(s_shared.selected); }
    intptr_t GetSelected(FrameArg, FrameArg b) { return CtlAnswer(b, m_selected); }

    void OnChildNotify(const FrameNotify& notify) override {
        // Empty places have the id 0, so hovering over them or clicking them has no effect.
        if (!notify.childId)
            return;
        if (notify.code == GM_AGENT_DOLL_NOTIFY_HOVER)
            FrameSendMessage(notify.frame, GM_AGENT_DOLL_SET_HOVER, notify.a);
        if (notify.code == GM_AGENT_DOLL_NOTIFY_CLICK && notify.a.Ref<FrameMouseMsg>().button == EvtButtonLeft)
            Select(notify.childId);
    }

private:
    static constexpr size_t MIN_DOLLS = 8;
    static constexpr GrColor COLOR_SELECTED = 0xFFF0D050, COLOR_USUAL = 0xFF100060;

    GrColor GetGlowColor(u32 agent) const {
        if (!agent)
            return UI_BLACK;
        return agent == m_selected ? COLOR_SELECTED : COLOR_USUAL;
    }

    // A doll's id is its agent, or 0 for an empty place.
    HFrame AddDoll(u32 agent) {
        constexpr DollMouse noMouse = {false, false, DOLL_VIEW_NONE};
        constexpr DollFocus portrait = {DOLL_VIEW_PORTRAIT, true};
        const DollGlow glow = {.color = GetGlowColor(agent), .isImmediate = true};
        const HFrame doll =
            Add(agent, GmAgentDollProc, GM_AGENT_DOLL_BACKDROP | GM_AGENT_DOLL_FRAMED | GM_AGENT_DOLL_NAME_TIP);
        FrameSendMessage(doll, GM_AGENT_DOLL_SET_AGENT, agent);
        FrameSendMessage(doll, GM_AGENT_DOLL_SET_MOUSE, &noMouse);
        FrameSendMessage(doll, GM_AGENT_DOLL_SET_POSE, &portrait);
        FrameSendMessage(doll, GM_AGENT_DOLL_SET_BACKDROP, &glow);
        FrameSendMessage(doll, GM_AGENT_DOLL_SET_SELECTED, agent && agent == m_selected);
        if (!agent)
            FrameSetAlpha(doll, 0.3f);
        return doll;
    }

    // Creates a doll for the player's character and for each hero, and removes those of heroes that have left.
    void UpdateDolls() {
        // The player's character comes first, which also makes it the fallback for the selection
        // below.
        std::vector<u32> agents = {CharCliGetOwnAgentId()};
        for (const PartyHero& hero : PyCliGetHeroes(PARTY_OWN))
            if (hero.owner == MsCliGetPlayerNumber())
                agents.push_back(hero.agent);
        // A character with three heroes gets four zeros, for example. Nine or more agents are all
        // kept.
        agents.resize(std::max(agents.size(), MIN_DOLLS));          // adds zeros, which are empty places

        // Keep the dolls of the characters that are still there.
        std::vector<HFrame> oldDolls = std::exchange(m_dolls, {});
        // Each reused doll is taken out of oldDolls. So several empty places, which all have the
        // id 0, each find a different doll, and whatever is left at the end is surplus and can be
        // destroyed.
        for (u32 agent : agents) {
            const auto existing = std::ranges::find(oldDolls, agent, FrameGetChildId);
            if (existing == oldDolls.end()) {
                m_dolls.push_back(AddDoll(agent));
            } else {
                m_dolls.push_back(*existing);
                oldDolls.erase(existing);
            }
        }
        std::ranges::for_each(oldDolls, FrameDestroy);
        Rearrange();
        // This check follows the removal of old dolls, so that it notices when the selected hero's
        // doll has gone.
        if (!m_selected || !Child(m_selected))
            Select(agents.front());
    }

    // Without the check for 0, a call for an empty selection would be addressed to the id that the
    // empty places use.
    void ShowSelection(u32 agent, bool isSelected) const {
        const DollGlow glow = {isSelected ? COLOR_SELECTED : COLOR_USUAL};
        if (!agent)
            return;
        Send(agent, GM_AGENT_DOLL_SET_BACKDROP, &glow);
        Send(agent, GM_AGENT_DOLL_SET_SELECTED, isSelected);
    }

    void Select(u32 agent) {
        if (agent == m_selected)
            return;
        // The old doll loses its highlight while m_selected still names it.
        ShowSelection(m_selected, false);
        m_selected = agent;
        ShowSelection(agent, true);
        FrameNotifyParent(frame, GM_POSSE_NOTIFY_SELECTED, agent);
        // The common value is stored before the message goes out. Rows that follow find it already
        // equal to their new agent and send nothing, and this row returns at the top of Select, so
        // the broadcast doesn't repeat.
        if (std::exchange(s_shared.selected, agent) != agent)
            NotifyWindows(UI_MSG_POSSE_SELECTED);
    }

    void Arrange(UiPlacer& placer) override {
        constexpr f32 maxWidth = 45, heightPerWidth = 1.5f;
        // The width is shared among at least 8 dolls, which also avoids dividing by zero. A width
        // of 320 gives dolls of 40 x 60, and 400 gives 45 x 67.5 because of the limit.
        const f32 width = std::min(placer.remaining.Width() / f32(std::max(m_dolls.size(), MIN_DOLLS)), maxWidth);
        for (HFrame doll : m_dolls)
            placer.Place(doll, MARGINS_LEFT | MARGINS_TOP | MARGINS_TAKE_WIDTH,
                         ExactSize(width, width * heightPerWidth));
    }

    std::vector<HFrame> m_dolls;
    u32 m_selected = 0;
};

}  // namespace

intptr_t GmPosseRosterProc(const FrameMsg& msg, FrameArg a, FrameArg b) {
    return UiCtlInstance<CPosseRoster>(msg, a, b);
}
