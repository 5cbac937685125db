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

// A window that grows and shrinks with its rows. The player can reduce its height, down to a few rows.
class CRosterWindow : public CUiPage {
public:
    static constexpr auto Messages() {
        return UiMessages{
            On<&CRosterWindow::BeginResize>(FRAME_MSG_SIZE_BEGIN), On<&CRosterWindow::EndResize>(FRAME_MSG_SIZE_END),
        };
    }

    void OnQueryClose(u32& refuse) override { FrameNotifyParent(frame, PT_FRAME_NOTIFY_QUERY_CLOSE, {}, &refuse); }
    void OnMeasure(const FrameMeasureMsg& measure) override { UiCtlMeasureChild(frame, BODY, measure); }
    void OnLayoutChildren(const FrameClientSizeMsg&) override { FitLater(); }
    void OnChildNotify(const FrameNotify& notify) override {
        if (notify.code == FRAME_NOTIFY_SIZE)
            FitLater();
    }

    void OnTimer(const FrameTimerMsg&) override {
        if (!m_heightBeforeResize)
            Fit();
    }

    void BeginResize() { m_heightBeforeResize = FrameGetGeometry(frame).size.height; }
    // If the player has changed the height, remembers how much of the rows is visible.
    void EndResize() {
        const f32 height = FrameGetGeometry(frame).size.height;
        const bool hasChanged = m_heightBeforeResize != height;
        m_heightBeforeResize.reset();
        if (hasChanged) {
            const RequiredSize required = Measure();
            const f32 hiddenHeight = required.height - height;
            // A limit of 0 would mean that all rows are shown.
            *m_maxRowsHeight = hiddenHeight > 0 ? std::max(required.rowsHeight - hiddenHeight, 1.f) : 0;
        }
        Fit();
    }

protected:
    enum : u32 { BODY };

    ~CRosterWindow() = default;
    void AddRoster(u32 style) {
        const CtlContent roster = {style, PtRosterProc, PARTY_OWN};
        Add(BODY, UiViewProc, u32(FRAME_STYLE_FILL) | CTL_VIEW_VERTICAL, &roster);
    }

    f32  m_minWidth = 200;
    f32  m_defaultRowsHeight = 0;
    f32* m_maxRowsHeight = &m_defaultRowsHeight;  // how much of the rows is shown, 0: all; see GmContext

private:
    struct RequiredSize {
        f32 width, height;
        f32 rowsHeight;                           // part of `height`
        f32 minHeight;                            // with only a few rows
    };

    // Returns the size that the window needs to show all rows, and the height to which the player can reduce it.
    RequiredSize Measure() const {
        constexpr f32 minViewHeight = 50, minRowsHeight = 100;
        const f32 width = std::max(FrameGetGeometry(frame).size.width, m_minWidth);
        const f32 height = std::max(FrameGetDesiredSize(frame, {width, 0}).height, minViewHeight);
        const bool hasOnlyRows = FrameHasProc(Child(BODY), CtlViewProc);
        if (hasOnlyRows) {
            const f32 rowsHeight = FrameGetDesiredSize(Child(BODY), {width, 0}).height;
            return {.width = width, .height = height, .rowsHeight = rowsHeight, .minHeight = minViewHeight};
        }
        // Otherwise, the body is a page that may contain a view with the rows.
        const HFrame view = HFrame(Send(BODY, PT_BODY_GET_VIEW));
        if (!view)
            return {.width = width, .height = height, .rowsHeight = 0, .minHeight = height};
        const f32 rowsHeight = FrameGetDesiredSize(view, {width, 0}).height;
        const f32 minHeight = height - rowsHeight + minRowsHeight;
        return {.width = width, .height = height, .rowsHeight = rowsHeight, .minHeight = minHeight};
    }

    // Gives the window the size that it needs, minus the rows that the player has hidden.
    void Fit() {
        const RequiredSize required = Measure();
        FrameSetDefSize(frame, {u16(m_minWidth), u16(required.minHeight)});
        if (!FrameGetGeometry(frame).size.width)
            return;                               // called again once the form or the player has set the width
        const f32 maxHeight = std::min(std::max(required.height, required.minHeight), FrameGetScreenSize().height);
        const f32 minHeight = std::min(required.minHeight, maxHeight);
        const f32 hiddenHeight = *m_maxRowsHeight ? std::max(required.rowsHeight - *m_maxRowsHeight, 0.f) : 0;
        FrameSetSize(frame, {required.width, std::clamp(required.height - hiddenHeight, minHeight, maxHeight)});
    }
    void FitLater() const { FrameSetTimer(frame, 0, 0); }

    std::optional<f32> m_heightBeforeResize;      // set while the player resizes the window
};

class CMinionWindow : public CRosterWindow {
public:
    void OnCreate(FrameArg) override { AddRoster(PT_ROSTER_MINIONS); }
};

class CPartyWindow : public CRosterWindow {
public:
    static constexpr auto Messages() {
        return UiMessages{
            On<&CPartyWindow::GetState>(PT_FRAME_GET_STATE), On<&CPartyWindow::EnterMap>(PT_FRAME_ENTER_MAP),
            On<&CPartyWindow::Observe>(PT_FRAME_OBSERVE), On<&CPartyWindow::SetChoosing>(PT_FRAME_SET_CHOOSING),
            On<&CPartyWindow::TintRandomly>(UI_MSG_PARTY_RANDOM_TINT),
            On<&CPartyWindow::UpdateTitle>(PT_MEMBERSHIP_EVENTS, FRAME_MSG_KEY_MAP), CRosterWindow::Messages(),
        };
    }

    // The content of the window depends on the situation, and so does whether it can be resized or closed.
    void OnCreate(FrameArg) override {
        constexpr f32 smallWidth = 150;
        const u32 dialogStyle = GetDialogStyle();
        FrameAddProc(frame, UiCtlDlgProc, dialogStyle);
        if (!(dialogStyle & UI_DIALOG_SIZE_X))
            m_minWidth = smallWidth;
        if (MsCliIsObserving()) {
            m_state = PT_STATE_OBSERVING;
            Add(BODY, PtObserveProc, FRAME_STYLE_FILL);
        } else if (MsCliGetInstanceType() == MS_COMBAT) {
            constexpr u32 noSpecialStyle = 0;
            m_state = PT_STATE_MEMBERS;
            AddRoster(noSpecialStyle);
            Tint(MsCliGetTeamColorIndex(PyCliGetOwnPartyId()));
        } else {
            m_state = PT_STATE_FORMING;
            Add(BODY, PtFormationProc, FRAME_STYLE_FILL);
        }
        m_maxRowsHeight = &GmContextGet().partyListHeights[m_state];
        UpdateTitle();
    }

    void TintRandomly() {
        constexpr u32 colorCount = 8;
        Tint(RandomU32() % colorCount + 1);
    }
    void EnterMap(const PtMapChoice& choice) { ForwardToBody(PT_FRAME_ENTER_MAP, &choice); }
    void Observe(const PtObserveRequest& request) { ForwardToBody(PT_FRAME_OBSERVE, &request); }
    void SetChoosing(bool isChoosing) { ForwardToBody(PT_FRAME_SET_CHOOSING, isChoosing); }
    void ForwardToBody(u32 message, FrameArg a) {
        if (m_state != PT_STATE_MEMBERS)
            Send(BODY, message, a);
    }
    intptr_t GetState(FrameArg, FrameArg b) {
        const intptr_t state = m_state == PT_STATE_FORMING ? Send(BODY, PT_FRAME_GET_STATE) : intptr_t(m_state);
        return CtlAnswer(b, state);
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
    // Outside outposts, the player can resize and close the window. In an outpost, it can't be closed, and it can only
    // be resized if parties can be formed there.
    static u32 GetDialogStyle() {
        constexpr u32 sizableStyle = UI_DIALOG_TITLE | UI_DIALOG_SIZE_X | UI_DIALOG_SIZE_Y;
        if (MsCliGetInstanceType() != MS_OUTPOST)
            return sizableStyle | UI_DIALOG_CLOSABLE | UI_DIALOG_NO_ESCAPE;
        return PtUtilCanFormParty() ? sizableStyle : u32(UI_DIALOG_TITLE);
    }

    void Tint(u32 colorIndex) const {
        constexpr u32 alpha = 190;
        FrameSendMessage(frame, UI_MSG_SET_BACKGROUND, colorIndex ? PtUtilGetTeamColor(colorIndex, alpha) : 0);
    }

    void UpdateTitle() {
        enum : u32 { TEXT_TITLE = 1207, TEXT_TITLE_WITH_SIZE = 52068 };
        if (m_observedTeam)
            FrameSetTitle(frame, PtUtilGetTeamName(m_observedTeam));
        else if (m_state == PT_STATE_FORMING && PtUtilCanFormParty())
            FrameSetTitle(frame, TextEncodeIdArgs(TEXT_TITLE_WITH_SIZE, {{TextNum1, PtUtilGetPartySize(PARTY_OWN)},
                                                                         {TextNum2, PtUtilGetMapPartyLimit()}}));
        else
            FrameSetTitle(frame, TextEncodeId(TEXT_TITLE));
        UpdateHotkeyText();
    }
    // The title bar shows the window's hotkey, but only in combat.
    void UpdateHotkeyText() const {
        const char16_t* key = MsCliGetInstanceType() == MS_COMBAT ? GmCommandGetKeyName(GM_KEY_PARTY) : nullptr;
        FrameSetHotkeyText(frame, key ? key : TextEncodeId(UI_TEXT_EMPTY));
    }

    PtFrameState m_state = PT_STATE_MEMBERS;
    u32 m_observedTeam = 0;
};

// A page that tells the party that it can travel to a district chosen by the server. Only the leader gets a button for
// this.
class CRedirect : public CUiPage {
public:
    static constexpr auto Messages() {
        return UiMessages{
            On<&CRedirect::Update>(UI_MSG_PARTY_LEADER, UI_MSG_PARTY_REQUEST),
        };
    }

    void OnCreate(FrameArg) override {
        AddButton(BUTTON, TEXT_GO, 0, u"BtnRedirect");
        AddText(TEXT, nullptr, CTL_TEXT_CENTRE | CTL_TEXT_MIDDLE, u"TxtRedirect");
        Update();
        FrameApplyForm(frame, u"PtRedirect");
    }
    void Update() {
        CtlTextSetText(Child(TEXT), TextEncodeId(PyCliIsLeader() ? TEXT_FOR_LEADER : TEXT_FOR_MEMBER));
        Show(BUTTON, PyCliIsLeader());
        Enable(BUTTON, !PyCliIsRequestPending());
    }
    void OnChildNotify(const FrameNotify& notify) override {
        if (notify.Is(BUTTON, CTL_BTN_NOTIFY_CLICK))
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
