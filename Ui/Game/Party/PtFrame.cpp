#include "Ui/Game/Party/PtFrame.h"
#include "Base/rtl/Random.h"
#include "Engine/Controls/CtlView.h"
#include "Game/Client/MsCli.h"
#include "Game/Client/MsCliMission.h"
#include "Ui/Game/GmCommand.h"
#include "Ui/Game/GmContext.h"
#include "Ui/Game/Party/PtBody.h"
#include "Ui/Game/Party/PtRoster.h"
#include "Ui/Game/Party/PtUtil.h"
#include "Ui/UiCtl.h"
#include "Ui/UiCtlHelpers.h"
#include "Ui/UiSkin.h"

namespace {

// A window that grows and shrinks with its rows. The player may make it lower, down to a few of them.
class CRosterWindow : public CUiPage {
public:
    void OnQueryClose(u32& refuse) override { FrameNotifyParent(frame, PT_FRAME_NOTIFY_QUERY_CLOSE, {}, &refuse); }
    void OnMeasure(const FrameMeasureMsg& measure) override { UiCtlMeasureChild(frame, BODY, measure); }
    void OnLayoutChildren(const FrameClientSizeMsg&) override { FitSoon(); }
    void OnChildNotify(const FrameNotify& notify) override {
        if (notify.code == FRAME_NOTIFY_SIZE)
            FitSoon();
    }

    void OnTimer(const FrameTimerMsg&) override {
        if (!m_heldHeight)
            Fit();
    }

    void BeginResize() { m_heldHeight = FrameGetGeometry(frame).size.height; }
    void EndResize() {
        const f32 height = FrameGetGeometry(frame).size.height;
        if (std::exchange(m_heldHeight, {}) != height) {
            const Needs needs = Measure();
            *m_shownRows = height < needs.height ? std::max(needs.rows - (needs.height - height), 1.f) : 0;
        }
        Fit();
    }
    static constexpr UiMessage<CRosterWindow> MESSAGES[] = {{FRAME_MSG_SIZE_BEGIN, &CRosterWindow::BeginResize},
                                                            {FRAME_MSG_SIZE_END, &CRosterWindow::EndResize}};

protected:
    enum : u32 { BODY };

    ~CRosterWindow() = default;
    void AddRoster(u32 style) {
        const CtlContent roster = {style, PtRosterProc, PARTY_OWN};
        Add(BODY, UiViewProc, u32(FRAME_STYLE_FILL) | CTL_VIEW_VERTICAL, &roster);
    }

    f32  m_leastWidth = 200;
    f32  m_ownShownRows = 0;
    f32* m_shownRows = &m_ownShownRows;           // see GmContext

private:
    struct Needs { f32 width, height, rows, least; };     // rows: their part of the height; least: with a few of them

    Needs Measure() const {
        constexpr f32 leastHeight = 50, leastMembers = 100;
        const f32 width = std::max(FrameGetGeometry(frame).size.width, m_leastWidth);
        const f32 height = std::max(FrameGetDesiredSize(frame, {width, 0}).height, leastHeight);
        const bool isAllRows = FrameHasProc(Child(BODY), CtlViewProc);
        const HFrame view = isAllRows ? Child(BODY) : HFrame(Send(BODY, PT_BODY_GET_VIEW));
        const f32 rows = view ? FrameGetDesiredSize(view, {width, 0}).height : 0;
        return {width, height, rows, isAllRows ? leastHeight : view ? height - rows + leastMembers : height};
    }

    void Fit() {
        const Needs needs = Measure();
        FrameSetDefSize(frame, {u16(m_leastWidth), u16(needs.least)});
        if (!FrameGetGeometry(frame).size.width)
            return;                               // again when it has its width, from its form or the player
        const f32 highest = std::min(std::max(needs.height, needs.least), FrameGetScreenSize().height);
        const f32 hidden = *m_shownRows ? std::max(needs.rows - *m_shownRows, 0.f) : 0;
        FrameSetSize(frame, {needs.width, std::clamp(needs.height - hidden, std::min(needs.least, highest), highest)});
    }
    void FitSoon() const { FrameSetTimer(frame, 0, 0); }

    std::optional<f32> m_heldHeight;              // before the player took hold of the border
};

class CMinionWindow : public CRosterWindow {
public:
    void OnCreate(FrameArg) override { AddRoster(PT_ROSTER_MINIONS); }
};

class CPartyWindow : public CRosterWindow {
public:
    void OnCreate(FrameArg) override {
        constexpr u32 sizable = UI_DIALOG_TITLE | UI_DIALOG_SIZE_X | UI_DIALOG_SIZE_Y;
        constexpr f32 smallWidth = 150;
        const bool isOutpost = MsCliGetInstanceType() == MS_OUTPOST;
        FrameAddProc(frame, UiCtlDlgProc, !isOutpost             ? sizable | UI_DIALOG_CLOSABLE | UI_DIALOG_NO_ESCAPE
                                          : PtUtilCanFormParty() ? sizable : u32(UI_DIALOG_TITLE));
        if (isOutpost && !PtUtilCanFormParty())
            m_leastWidth = smallWidth;
        if (MsCliIsObserving()) {
            m_state = PT_STATE_OBSERVING;
            Add(BODY, PtObserveProc, FRAME_STYLE_FILL);
        } else if (MsCliGetInstanceType() == MS_COMBAT) {
            AddRoster(0);
            Tint(MsCliGetTeamColorIndex(PyCliGetOwnPartyId()));
        } else {
            m_state = PT_STATE_FORMING;
            Add(BODY, PtFormationProc, FRAME_STYLE_FILL);
        }
        m_shownRows = &GmContextGet().partyRows[m_state];
        UpdateTitle();
    }

    void TintAnew() {
        constexpr u32 colors = 8;
        Tint(RandomU32() % colors + 1);
    }
    void PassOn(u32 message, FrameArg a, FrameArg) {
        if (m_state != PT_STATE_MEMBERS)
            Send(BODY, message, a);
    }
    intptr_t GetState(FrameArg, FrameArg b) {
        return CtlAnswer(b, m_state == PT_STATE_FORMING ? Send(BODY, PT_FRAME_GET_STATE) : intptr_t(m_state));
    }
    void OnChildNotify(const FrameNotify& notify) override {
        CRosterWindow::OnChildNotify(notify);
        if (m_state == PT_STATE_MEMBERS)
            return;
        if (notify.code == PT_OBSERVE_NOTIFY_TEAM) {
            m_observedTeam = notify.a.U32();
            Tint(MsCliGetTeamColorIndex(m_observedTeam));
            UpdateTitle();
        } else if (notify.code == PT_FRAME_NOTIFY_NEW_WINDOW || notify.code == PT_FRAME_NOTIFY_CHOOSE_MAP)
            FrameNotifyParent(frame, notify.code, notify.a);
    }

private:
    void Tint(u32 colorIndex) const {
        constexpr u32 alpha = 190;
        FrameSendMessage(frame, UI_MSG_SET_BACKGROUND, colorIndex ? PtUtilGetTeamColor(colorIndex, alpha) : 0);
    }

    void UpdateTitle() {
        enum : u32 { PLAIN = 1207, COUNTED = 52068 };
        if (m_observedTeam)
            FrameSetTitle(frame, PtUtilGetTeamName(m_observedTeam));
        else if (m_state == PT_STATE_FORMING && PtUtilCanFormParty())
            FrameSetTitle(frame, TextEncodeIdArgs(COUNTED, {{TextNum1, PtUtilGetPartySize(PARTY_OWN)},
                                                            {TextNum2, PtUtilGetMapPartyLimit()}}));
        else
            FrameSetTitle(frame, TextEncodeId(PLAIN));
        const char16_t* key = MsCliGetInstanceType() == MS_COMBAT ? GmCommandGetKeyName(GM_KEY_PARTY) : nullptr;
        FrameSetHotkeyText(frame, key ? key : TextEncodeId(UI_TEXT_EMPTY));
    }

    PtFrameState m_state = PT_STATE_MEMBERS;
    u32 m_observedTeam = 0;

public:
    static constexpr UiMessage<CPartyWindow> MESSAGES[] = {
        {FRAME_MSG_SIZE_BEGIN, &CPartyWindow::BeginResize}, {FRAME_MSG_SIZE_END, &CPartyWindow::EndResize},
        {PT_FRAME_GET_STATE, &CPartyWindow::GetState},
        PT_FRAME_ENTER_MAP, PT_FRAME_OBSERVE, {PT_FRAME_SET_CHOOSING, &CPartyWindow::PassOn},
        {UI_MSG_PARTY_RANDOM_TINT, &CPartyWindow::TintAnew},
        UI_MSG_PARTY_HENCHMAN_ADDED, UI_MSG_PARTY_HENCHMAN_REMOVED, UI_MSG_PARTY_HENCHMEN_CLEARED,
        UI_MSG_PARTY_HERO_ADDED, UI_MSG_PARTY_HERO_REMOVED, UI_MSG_PARTY_PLAYER_ADDED, UI_MSG_PARTY_PLAYER_REMOVED,
        UI_MSG_PARTY_EXTRA_MEMBERS, {FRAME_MSG_KEY_MAP, &CPartyWindow::UpdateTitle},
    };
};

class CRedirect : public CUiPage {
public:
    void OnCreate(FrameArg) override {
        AddButton(BUTTON, TEXT_GO, 0, u"BtnRedirect");
        AddText(TEXT, nullptr, CTL_TEXT_CENTRE | CTL_TEXT_MIDDLE, u"TxtRedirect");
        Update();
        FrameApplyForm(frame, u"PtRedirect");
    }
    void Update() {
        CtlTextSetText(Child(TEXT), TextEncodeId(PyCliIsLeader() ? TEXT_FOR_LEADER : TEXT_FOR_MEMBER));
        Show(BUTTON, PyCliIsLeader());
    }
    static constexpr UiMessage<CRedirect> MESSAGES[] = {{UI_MSG_PARTY_LEADER, &CRedirect::Update}};
    void OnChildNotify(const FrameNotify& notify) override {
        if (notify.childId == BUTTON && notify.code == CTL_BTN_NOTIFY_CLICK)
            PyCliRequestRedirect();
    }

private:
    enum : u32 { BUTTON, TEXT };
    enum : u32 { TEXT_FOR_LEADER = 1224, TEXT_FOR_MEMBER, TEXT_GO };
};

}  // namespace

intptr_t PtFrameProc(const FrameMsg& msg, FrameArg a, FrameArg b) { return UiCtlInstance<CPartyWindow>(msg, a, b); }
intptr_t PtMinionWindowProc(const FrameMsg& msg, FrameArg a, FrameArg b) {
    return UiCtlInstance<CMinionWindow>(msg, a, b);
}
intptr_t PtRedirectProc(const FrameMsg& msg, FrameArg a, FrameArg b) { return UiCtlInstance<CRedirect>(msg, a, b); }
