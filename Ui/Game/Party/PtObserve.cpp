#include "Engine/Controls/CtlView.h"
#include "Engine/Frame/FrTip.h"
#include "Game/Client/MsCliMission.h"
#include "Game/Const/ConstGuild.h"
#include "Ui/Controls/UiMenuFace.h"
#include "Ui/Controls/UiTabard.h"
#include "Ui/Controls/UiTip.h"
#include "Ui/Game/Party/PtBody.h"
#include "Ui/Game/Party/PtFrame.h"
#include "Ui/Game/Party/PtRoster.h"
#include "Ui/Game/Party/PtUtil.h"
#include "Ui/UiCtl.h"
#include "Ui/UiCtlHelpers.h"
#include "Ui/UiMesh.h"

namespace {

constexpr UiSheet TEAM_FRAMES = {PT_FILE_TEAM, {128, 32}, {32, 32}};
enum : u32 { CELL_FRAME, CELL_FRAME_LIT, CELL_NEW_WINDOW };

// A team's colour with its guild's emblem. Its id is the team.
intptr_t TeamButtonProc(const FrameMsg& msg, FrameArg a, FrameArg b) {
    constexpr u32 neutral = 7, emblemWord = 5;
    if (UiCtlAnswerBase(msg, a, CtlBtnProc, CTL_BTN_RADIO | CTL_BTN_BACKGROUND | CTL_BTN_NO_LABEL))
        return 0;
    if (msg.message != FRAME_MSG_DRAW_PART)
        return FrameDefaultProc(msg, a, b);
    const auto& part = a.Ref<FrameDrawPartMsg>();
    const FrameRect& r = part.rect;
    const u32 team = FrameGetChildId(msg.frame), color = MsCliGetTeamColorIndex(team);
    CtlFillRect(msg.frame, {r.left + 1, r.bottom + 1, r.right - 1, r.top - 1},
                PtUtilGetTeamColor(color ? color : neutral, 255), part.layer);
    const CapeDesign* design = MsCliGetTeamEmblem(team);
    if (const u32 file = design ? ConstGuildGetEmblem(design->words[emblemWord]) : 0)
        UiTabardDrawUpright(msg.frame, r, UiMaterialFromFile(file).get(), part.layer);
    TEAM_FRAMES.Draw(msg.frame, r, FrameSendMessage(msg.frame, CTL_BTN_IS_CHECKED) ? CELL_FRAME_LIT : CELL_FRAME,
                     part.layer);
    UiDrawButtonHover(msg.frame, r, part.layer);
    return 0;
}

class CObserve : public CUiPage {
public:
    void OnCreate(FrameArg) override {
        constexpr u32 newWindowTip = 1234;
        for (u32 key : MsCliGetTeams())
            if (const u32 team = MsCliFindTeam(key, 0))
                AddToRow(Add(team, TeamButtonProc), PtUtilGetTeamName(team));
        if (!m_row.empty())
            ShowTeam(FrameGetChildId(m_row.front()));
        AddToRow(AddIcon(NEW_WINDOW, {TEAM_FRAMES, CELL_NEW_WINDOW}, UI_CELL_BUTTON), TextEncodeId(newWindowTip));
    }

    void Observe(FrameArg a) { ShowTeam(a.Ref<const PtObserveRequest>().team); }
    intptr_t GetView(FrameArg, FrameArg) { return Child(VIEW); }
    static constexpr UiMessage<CObserve> MESSAGES[] = {
        {PT_BODY_GET_VIEW, &CObserve::GetView},
        {PT_FRAME_OBSERVE, &CObserve::Observe},
    };

    void OnChildNotify(const FrameNotify& notify) override {
        if (notify.code != CTL_BTN_NOTIFY_CLICK || notify.childId == VIEW)
            return;
        if (notify.childId != NEW_WINDOW)
            return ShowTeam(notify.childId);
        const FramePoint corner = FrameMapPoint(notify.frame, {0, 0}, 0);
        const PtObserveRequest request = {{corner.x, corner.y, corner.x + SIDE, corner.y + SIDE}, m_team};
        FrameNotifyParent(frame, PT_FRAME_NOTIFY_NEW_WINDOW, &request);
    }

private:
    enum : u32 { NEW_WINDOW = 0, VIEW = ~0u };      // the teams' buttons have their ids
    static constexpr f32 SIDE = 24;

    void AddToRow(HFrame button, const char16_t* tip) {
        UiTipSetText(button, tip);
        FrameSetTooltipPlacement(button, FRAME_TIP_TOP, FRAME_TIP_BOTTOM, {0, 0});
        m_row.push_back(button);
    }

    void ShowTeam(u32 team) {
        if (!team || std::exchange(m_team, team) == team)
            return;
        Send(team, CTL_BTN_SET_CHECKED, true);
        Close(VIEW);
        const CtlContent roster = {0, PtRosterProc, team};
        Add(VIEW, UiViewProc, CTL_VIEW_VERTICAL, &roster);
        FrameNotifyParent(frame, PT_OBSERVE_NOTIFY_TEAM, team);
    }

    void Arrange(UiPlacer& placer) override {
        constexpr f32 apart = 8;
        UiPlacer row = placer;
        for (HFrame button : m_row) {
            row.Gap(MARGINS_LEFT, FrameGetChildId(button) == NEW_WINDOW ? apart : 1);
            if (row.left.Width() < SIDE) {
                placer.Gap(MARGINS_TOP, SIDE + 1);
                row.left = placer.left;
            }
            row.Place(button, MARGINS_LEFT | MARGINS_TOP | MARGINS_TAKE_WIDTH, Exactly(SIDE, SIDE));
        }
        placer.Gap(MARGINS_TOP, SIDE + apart);
        placer.Place(Child(VIEW), FILL | MARGINS_TAKE_HEIGHT);
    }

    std::vector<HFrame> m_row;
    u32 m_team = 0;
};

}  // namespace

intptr_t PtObserveProc(const FrameMsg& msg, FrameArg a, FrameArg b) { return UiCtlInstance<CObserve>(msg, a, b); }
