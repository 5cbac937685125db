#include "Ui/Game/Agent/GmPosseRoster.h"
#include "Game/Client/ChCliPlayer.h"
#include "Game/Client/MsCli.h"
#include "Game/Client/PyCli.h"
#include "Ui/Game/Agent/GmAgentDoll.h"
#include "Ui/Game/Item/GmDoll.h"
#include "Ui/UiPage.h"

namespace {

struct {
    u32 rosters = 0;
    u32 selected = 0;
} s_shared;

class CPosseRoster : public CUiPage {
public:
    void OnCreate(FrameArg) override {
        if (s_shared.rosters++ == 0)
            s_shared.selected = CharCliGetOwnAgentId();
        m_selected = s_shared.selected;
        Fill();
    }
    void OnDestroy() override { --s_shared.rosters; }

    void FollowOther() { Select(s_shared.selected); }
    intptr_t GetSelected(FrameArg, FrameArg b) { return CtlAnswer(b, m_selected); }

    void OnChildNotify(const FrameNotify& notify) override {
        if (!notify.childId)
            return;
        if (notify.code == GM_AGENT_DOLL_NOTIFY_HOVER)
            FrameSendMessage(notify.frame, GM_AGENT_DOLL_SET_HOVER, notify.a);
        if (notify.code == GM_AGENT_DOLL_NOTIFY_CLICK && notify.a.Ref<FrameMouseMsg>().button == EvtButtonLeft)
            Select(notify.childId);
    }

private:
    static constexpr size_t LEAST_DOLLS = 8;
    static constexpr GrColor CHOSEN = 0xFFF0D050, MEMBER = 0xFF100060;

    // A doll's id is its agent, 0 for an empty place.
    HFrame AddDoll(u32 agent) {
        constexpr DollMouse still = {false, false, DOLL_VIEW_NONE};
        constexpr DollFocus portrait = {DOLL_VIEW_PORTRAIT, true};
        const DollGlow glow = {!agent ? UI_BLACK : agent == m_selected ? CHOSEN : MEMBER, true};
        const HFrame doll =
            Add(agent, GmAgentDollProc, GM_AGENT_DOLL_BACKDROP | GM_AGENT_DOLL_FRAMED | GM_AGENT_DOLL_NAME_TIP);
        FrameSendMessage(doll, GM_AGENT_DOLL_SET_AGENT, agent);
        FrameSendMessage(doll, GM_AGENT_DOLL_SET_MOUSE, &still);
        FrameSendMessage(doll, GM_AGENT_DOLL_SET_POSE, &portrait);
        FrameSendMessage(doll, GM_AGENT_DOLL_SET_BACKDROP, &glow);
        FrameSendMessage(doll, GM_AGENT_DOLL_SET_SELECTED, agent && agent == m_selected);
        if (!agent)
            FrameSetAlpha(doll, 0.3f);
        return doll;
    }

    void Fill() {
        std::vector<u32> agents = {CharCliGetOwnAgentId()};
        for (const PartyHero& hero : PyCliGetHeroes(PARTY_OWN))
            if (hero.owner == MsCliGetPlayerNumber())
                agents.push_back(hero.agent);
        agents.resize(std::max(agents.size(), LEAST_DOLLS));

        std::vector<HFrame> old = std::exchange(m_dolls, {});
        for (u32 agent : agents) {
            const auto kept = std::ranges::find(old, agent, FrameGetChildId);
            m_dolls.push_back(kept == old.end() ? AddDoll(agent) : *kept);
            if (kept != old.end())
                old.erase(kept);
        }
        std::ranges::for_each(old, FrameDestroy);
        Rearrange();
        if (!m_selected || !Child(m_selected))
            Select(agents.front());
    }

    void Mark(u32 agent, bool isSelected) const {
        const DollGlow glow = {isSelected ? CHOSEN : MEMBER};
        if (!agent)
            return;
        Send(agent, GM_AGENT_DOLL_SET_BACKDROP, &glow);
        Send(agent, GM_AGENT_DOLL_SET_SELECTED, isSelected);
    }

    void Select(u32 agent) {
        if (agent == m_selected)
            return;
        Mark(std::exchange(m_selected, agent), false);
        Mark(agent, true);
        FrameNotifyParent(frame, GM_POSSE_NOTIFY_SELECTED, agent);
        if (std::exchange(s_shared.selected, agent) != agent)
            FrameBroadcastMessage(UI_MSG_POSSE_SELECTED);
    }

    void Arrange(UiPlacer& placer) override {
        constexpr f32 widest = 45, tallness = 1.5f;
        const f32 width = std::min(placer.remaining.Width() / f32(std::max(m_dolls.size(), LEAST_DOLLS)), widest);
        for (HFrame doll : m_dolls)
            placer.Place(doll, MARGINS_LEFT | MARGINS_TOP | MARGINS_TAKE_WIDTH, ExactSize(width, width * tallness));
    }

    std::vector<HFrame> m_dolls;
    u32 m_selected = 0;

public:
    static constexpr UiMessage<CPosseRoster> MESSAGES[] = {
        {GM_POSSE_GET_SELECTED, &CPosseRoster::GetSelected},
        {GM_POSSE_SELECT, &CPosseRoster::Select},
        {UI_MSG_POSSE_SELECTED, &CPosseRoster::FollowOther},
        UI_MSG_PARTY_SET, UI_MSG_PARTY_HERO_ADDED, {UI_MSG_PARTY_HERO_REMOVED, &CPosseRoster::Fill},
    };
};

}  // namespace

intptr_t GmPosseRosterProc(const FrameMsg& msg, FrameArg a, FrameArg b) {
    return UiCtlInstance<CPosseRoster>(msg, a, b);
}
