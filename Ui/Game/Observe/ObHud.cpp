/*
 * Shows two parts of the interface for a player who watches a match: a panel with two saved
 * options, and the rosters of the teams in view. The HUD frame creates its roster panel once the
 * client state or a message calls for it. That panel asks for a refresh, turns the team keys of
 * each message into parties, and creates a roster for each new one. Measuring and layout share one
 * rule for how many rosters fit.
 */
#include "Base/Platform/Pr.h"
#include "Game/Client/ChCliEvent.h"
#include "Game/Client/ChCliObserve.h"
#include "Game/Client/ChCliRequest.h"
#include "Game/Client/MsCliMission.h"
#include "Game/Client/PyCli.h"
#include "Ui/Controls/UiCtlHideUi.h"
#include "Ui/Controls/UiCtlSmall.h"
#include "Ui/Game/GmCam.h"
#include "Ui/Game/Observe/Observe.h"
#include "Ui/Game/Party/PtRoster.h"
#include "Ui/UiCtl.h"
#include "Ui/UiCtlHelpers.h"
#include "Ui/UiSkin.h"

#include <cmath>

namespace {

// Options for the camera.
class CAutoPanel : public CUiPage {
public:
    void OnCreate(FrameArg) override {
        constexpr u32 textLabel = 828;
        FrameAddProc(frame, UiWindowFrameProc, UI_FRAME_PANEL);
        FrameAddProc(frame, UiHoverFadeProc);
        FrameCreate(frame, CTL_BTN_CHECK | SIZES, CHILD_CAMERA, UiCtlBtnProc, TextEncodeId(textLabel));
        FrameCreate(frame, SIZES, CHILD_HIDE, UiCtlHideUiProc);
        // The box is checked only if the camera request is active and the saved flag is set.
        Send(CHILD_CAMERA, CTL_BTN_SET_CHECKED, GmCamGetRequest(GM_CAM_WATCH_GROUP) && PrGetFlag(PrFlagObserverCamera));
        Send(CHILD_HIDE, CTL_BTN_SET_CHECKED, PrGetFlag(PrFlagObserverHidesUi));
    }
    void OnChildNotify(const FrameNotify& notify) override {
        // Other notifications must stop here, because isOn would be false for them and a saved
        // flag would be cleared.
        if (notify.code != CTL_BTN_NOTIFY_CHECKED && notify.code != CTL_BTN_NOTIFY_UNCHECKED)
            return;
        const bool isOn = notify.code == CTL_BTN_NOTIFY_CHECKED;
        if (notify.childId == CHILD_CAMERA) {
            CharCliSendObserveRequest(isOn);
            GmCamSetRequest(GM_CAM_WATCH_GROUP, isOn);
        }
        PrSetFlag(notify.childId == CHILD_CAMERA ? PrFlagObserverCamera : PrFlagObserverHidesUi, isOn);
    }
    void OnMeasure(const FrameMeasureMsg& measure) override {
        CUiPage::OnMeasure(measure);
        measure.size->width = 130;
    }

private:
    enum : u32 { CHILD_CAMERA, CHILD_HIDE };

    void Arrange(UiPlacer& placer) override {
        placer.Place(Child(CHILD_CAMERA), UiPlacer::STACK);
        placer.Place(Child(CHILD_HIDE), UiPlacer::STACK);
    }
};

// The rosters of the visible teams, side by side. A roster's child id is its party. Rosters of teams that are no longer
// visible are hidden, not destroyed.
class CPartiesPanel : public CUiPage {
public:
    static constexpr auto Messages() { return UiMessages{On<&CPartiesPanel::OnTeamsChanged>(UI_MSG_OBSERVED_TEAMS)}; }

    void OnCreate(FrameArg) override {
        FrameShow(frame, false);
        RegisterMessages({UI_MSG_OBSERVED_TEAMS});    // CharCliObserverRefresh sends it immediately
        CharCliObserverRefresh();
    }
    void OnMeasure(const FrameMeasureMsg& measure) override {
        // With 1000 available, two teams ask for 560; with 500 they ask for all of it. Without
        // teams the count is 0 and the loop doesn't run, so nothing is divided by it.
        const f32 width = std::min(measure.width, MAX_WIDTH * m_parties.size());
        const size_t count = GetVisibleCount(width);
        f32 height = 0;
        for (u32 party : std::span(m_parties).first(count))
            height = std::max(height, FrameGetDesiredSize(Child(party), {width / count, measure.height}).height);
        *measure.size = {width, height};
    }
    // Shows as many rosters as fit next to each other, with the same width.
    void OnLayoutChildren(const FrameClientSizeMsg& client) override {
        constexpr f32 gap = 4;
        const std::span shown = std::span(m_parties).first(GetVisibleCount(client.width));
        // Goes through the child frames instead of m_parties, so that rosters kept from earlier
        // teams are hidden too.
        CtlForEachChild(frame, [&](HFrame roster) {
            FrameShow(roster, std::ranges::count(shown, FrameGetChildId(roster)));
        });
        UiPlacer placer(client.Size(), false);
        // Between n rosters there are n - 1 gaps, so one extra gap makes n equal slots. A width of
        // 560 with two rosters gives 564 / 2 - 4 = 278 for each.
        const f32 rosterWidth = std::floor((client.width + gap) / shown.size() - gap);
        for (u32 party : shown) {
            placer.Place(Child(party), MARGINS_LEFT | MARGINS_TOP | MARGINS_TAKE_WIDTH,
                         {MARGINS_WIDTH_EXACT, rosterWidth});
            placer.AddGap(MARGINS_LEFT, gap);
        }
    }

    // Shows the rosters of the teams that the observer can see now.
    void OnTeamsChanged(const IdListMsg& teams) {
        // This list is dropped, not kept for later. The rosters stay as they are until another
        // message comes while the pointer is elsewhere.
        if (IsPointerInside())
            return;                             // don't move anything under the pointer
        std::vector<u32> parties;
        for (u32 key : teams.ids)
            if (const u32 party = MsCliFindTeam(key, 0))
                parties.push_back(party);
        // The order counts too, so the same parties in another order are laid out again.
        if (parties == m_parties)
            return;
        m_parties = std::move(parties);
        constexpr u32 style = SIZES | PT_ROSTER_BRIEF | PT_ROSTER_TEAM_COLOR | PT_ROSTER_FAINT | PT_ROSTER_TEAM_NAME;
        // A party that was shown before still has its roster, which is used again. The layout
        // decides which ones are visible.
        for (u32 party : m_parties)
            if (!Child(party))
                FrameCreate(frame, style, party, PtRosterProc, party);
        FrameShow(frame, !m_parties.empty());
        Rearrange();
    }

private:
    static constexpr f32 USUAL_WIDTH = 220, MAX_WIDTH = 280;      // of a roster
    bool IsPointerInside() const {
        const HFrame hovered = FrameGetMouseOver();
        return hovered && (hovered == frame || FrameContains(frame, hovered));
    }
    size_t GetVisibleCount(f32 width) const {
        // Rounds up, so rosters may become narrower than usual: a width of 500 allows three of 164
        // each. A negative width is raised to 0 first, because it can't be converted to size_t.
        return std::min(m_parties.size(), size_t(std::ceil(std::max(width, 0.f) / USUAL_WIDTH)));
    }

    std::vector<u32> m_parties;
};

// Keeps the panel in the corner of this frame that is nearest to a corner of the screen. A panel that is taller than
// the frame sticks out on the opposite side.
class CPartiesHud : public CUiPage {
public:
    static constexpr auto Messages() { return UiMessages{On<&CPartiesHud::ShowPanel>(UI_MSG_PARTY_OBSERVED)}; }

    void OnCreate(FrameArg) override {
        UiIgnoreMouse(frame);
        // The state may have been set before this frame existed. Otherwise the message creates the
        // panel.
        if (PyCliStateHasFlag100())
            ShowPanel();
    }
    void OnLayout(const FramePlacedMsg& placed) override {
        // Compares the centre of the frame with the centre of its parent, doubled to avoid halves.
        // With x 100, width 300 and a parent of 1000, 500 < 1000 means left. A small y means the
        // bottom.
        const bool isLeft = 2 * placed.x + placed.width < placed.parentWidth,
                   isBottom = 2 * placed.y + placed.height < placed.parentHeight;
        const bool hasMoved = isLeft != m_isLeft || isBottom != m_isBottom;
        m_isLeft = isLeft;
        m_isBottom = isBottom;
        // Only a change of corner asks for a new layout, so a layout that changes nothing doesn't
        // cause another.
        if (hasMoved)
            FrameInvalidateLayout(frame);
    }
    void OnLayoutChildren(const FrameClientSizeMsg& client) override {
        if (!Child(0))
            return;
        const FrameSize size = FrameGetDesiredSize(Child(0), {client.width, 0});
        // At the top, a panel of 260 in a frame of 200 gets y = -60, so its upper edge stays
        // aligned.
        FrameSetRect(Child(0), {m_isLeft ? 0 : client.width - size.width, m_isBottom ? 0 : client.height - size.height},
                     size);
    }

    void ShowPanel() {
        if (!Child(0))
            FrameAddProc(FrameCreate(frame, SIZES, 0, UiCtlInstance<CPartiesPanel>), UiWindowFrameProc, UI_FRAME_PANEL);
    }

private:
    bool m_isLeft = false, m_isBottom = false;
};

}  // namespace

intptr_t ObAutoPanelProc(const FrameMsg& msg, FrameArg a, FrameArg b) { return UiCtlInstance<CAutoPanel>(msg, a, b); }
intptr_t PtObservedPartiesHudProc(const FrameMsg& msg, FrameArg a, FrameArg b) {
    return UiCtlInstance<CPartiesHud>(msg, a, b);
}
