#include "Base/rtl/File.h"
#include "Engine/Controls/CtlView.h"
#include "Engine/Frame/FrTip.h"
#include "Engine/Graphics/GrTex.h"
#include "Game/Client/MsCliMission.h"
#include "Game/Const/ConstColor.h"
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

constexpr UiSheet TEAM_FRAMES = {PT_FILE_TEAM, {128, 64}, {32, 32}};
enum : u32 { CELL_PLAIN, CELL_CHOSEN, CELL_PRESSED, CELL_POINTED_AT, CELL_NEW_WINDOW, CELL_NEW_WINDOW_PRESSED };

// A dark ground in a team's colour with the emblem of its guild in a light one. Its id is the team. The same button
// without a team opens another window.
class CTeamButton : public CUiPage {
public:
    void OnCreate(FrameArg) override {
        constexpr u32 neutral = 7, emblemWord = 5, red = 0xFFFF0000, ownCopy = 0x50;
        const u32 team = FrameGetChildId(frame), color = MsCliGetTeamColorIndex(team);
        if (!team)
            return;
        const ColorTransform tint = ConstColorGetTeamTint(color ? color : neutral);
        const auto make = [&](HGrTexture texture, f32 brightness) {
            const HandlePtr<HGrTexture> owned(texture);
            GrTextureAdjust(texture, tint.brightness + brightness, tint.contrast, tint.hue, tint.saturation,
                            tint.lightness);
            return UiMaterialFromTexture(texture);
        };
        m_ground = make(GrTextureCreateSolid(red, ownCopy), -0.3f);
        const CapeDesign* design = MsCliGetTeamEmblem(team);
        if (const u32 file = design ? ConstGuildGetEmblem(design->words[emblemWord]) : 0) {
            const HGrTexture emblem = GrTextureCreateFromFile(FileIdToName(file), ownCopy);
            GrTextureUnpack(emblem, 1);
            m_emblem = make(emblem, 0.6f);
        }
    }
    intptr_t Draw(FrameArg a, FrameArg) {
        constexpr f32 grows = 4, edge = 2;
        const auto& part = a.Ref<FrameDrawPartMsg>();
        const bool isChosen = Is(CTL_BTN_IS_CHECKED), isPressed = Is(CTL_BTN_IS_LIT);
        const f32 by = isChosen ? grows : 0;
        const FrameRect r = {part.rect.left - by, part.rect.bottom - by, part.rect.right + by, part.rect.top + by};
        const FrameRect face = {r.left + edge, r.bottom + edge, r.right - edge, r.top - edge};
        u32 cell = isChosen ? CELL_CHOSEN : isPressed ? CELL_PRESSED : FrameIsMouseOver(frame) ? CELL_POINTED_AT : CELL_PLAIN;
        if (m_ground)
            UiTabardDrawUpright(frame, face, m_ground.get(), part.layer);
        else
            cell = isPressed ? CELL_NEW_WINDOW_PRESSED : CELL_NEW_WINDOW;
        if (m_emblem)
            UiTabardDrawUpright(frame, face, m_emblem.get(), part.layer);
        TEAM_FRAMES.Draw(frame, r, cell, part.layer);
        UiDrawButtonHover(frame, r, part.layer);
        return 0;
    }
    static constexpr UiMessage<CTeamButton> MESSAGES[] = {{FRAME_MSG_DRAW_PART, &CTeamButton::Draw}};

private:
    bool Is(u32 question) const { return FrameSendMessage(frame, question) != 0; }

    UiMaterial m_ground, m_emblem;
};
intptr_t TeamButtonProc(const FrameMsg& msg, FrameArg a, FrameArg b) {
    return UiCtlInstanceOn<CTeamButton>(CtlBtnProc, msg, a, b, CTL_BTN_BACKGROUND | CTL_BTN_NO_LABEL);
}

class CObserve : public CUiPage {
public:
    void OnCreate(FrameArg) override {
        constexpr u32 newWindowTip = 1234;
        for (u32 key : MsCliGetTeams())
            if (const u32 team = MsCliFindTeam(key, 0))
                AddToRow(Add(team, TeamButtonProc, CTL_BTN_RADIO), PtUtilGetTeamName(team));
        if (!m_row.empty())
            ShowTeam(FrameGetChildId(m_row.front()));
        AddToRow(Add(NEW_WINDOW, TeamButtonProc), TextEncodeId(newWindowTip));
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
        for (HFrame button : m_row)                 // the chosen one is larger, and lies over its neighbours
            FrameSetPriority(button, FrameGetChildId(button) == team);
        Close(VIEW);
        const CtlContent roster = {0, PtRosterProc, team};
        Add(VIEW, UiViewProc, CTL_VIEW_VERTICAL, &roster);
        FrameNotifyParent(frame, PT_OBSERVE_NOTIFY_TEAM, team);
    }

    void Arrange(UiPlacer& placer) override {
        constexpr f32 apart = 8;
        UiPlacer row = placer;
        for (HFrame button : m_row) {
            row.AddGap(MARGINS_LEFT, FrameGetChildId(button) == NEW_WINDOW ? apart : 1);
            if (row.remaining.Width() < SIDE) {
                placer.AddGap(MARGINS_TOP, SIDE + 1);
                row.remaining = placer.remaining;
            }
            row.Place(button, MARGINS_LEFT | MARGINS_TOP | MARGINS_TAKE_WIDTH, ExactSize(SIDE, SIDE));
        }
        placer.AddGap(MARGINS_TOP, SIDE + apart);
        placer.Place(Child(VIEW), FILL | MARGINS_TAKE_HEIGHT);
    }

    std::vector<HFrame> m_row;
    u32 m_team = 0;
};

}  // namespace

intptr_t PtObserveProc(const FrameMsg& msg, FrameArg a, FrameArg b) { return UiCtlInstance<CObserve>(msg, a, b); }
