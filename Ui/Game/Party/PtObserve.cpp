#include "Base/rtl/File.h"
#include "Engine/Controls/CtlView.h"
#include "Engine/Frame/FrTip.h"
#include "Engine/Graphics/GrTex.h"
#include "Engine/Model/CpsApi.h"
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
enum : u32 {                                        // cells of TEAM_FRAMES
    CELL_PLAIN, CELL_SELECTED, CELL_PRESSED, CELL_HOVERED, CELL_NEW_WINDOW, CELL_NEW_WINDOW_PRESSED,
};

// A button that selects a team, whose number is the frame's id. It shows the emblem of the team's guild on a dark
// background, both tinted in the team's colour. The button with id 0 has no team: it opens another party window.
class CTeamButton : public CUiPage {
public:
    static constexpr UiBase BASE = {CtlBtnProc, CTL_BTN_BACKGROUND | CTL_BTN_NO_LABEL};
    static constexpr auto Messages() { return UiMessages{On<&CTeamButton::Draw>(FRAME_MSG_DRAW_PART)}; }

    // Creates the emblem and its background. Both get the colour of the team, but the emblem is brighter.
    void OnCreate(FrameArg) override {
        constexpr u32 neutralColor = 7, red = 0xFFFF0000, createOwnCopy = 0x50, unpackCoverage = 1;
        constexpr f32 backgroundBrightness = -0.3f, emblemBrightness = 0.6f;
        const u32 team = FrameGetChildId(frame), colorIndex = MsCliGetTeamColorIndex(team);
        if (!team)
            return;
        const ColorTransform tint = ConstColorGetTeamTint(colorIndex ? colorIndex : neutralColor);
        // The background is red at first, and the tint turns this into the team's colour.
        const HandlePtr<HGrTexture> background(GrTextureCreateSolid(red, createOwnCopy));
        m_background = MakeTintedMaterial(background.get(), tint, backgroundBrightness);

        const CapeDesign* design = MsCliGetTeamEmblem(team);
        if (!design)
            return;
        const u32 emblemFile = ConstGuildGetEmblem(std::bit_cast<CompositeEmblemDesign>(*design).symbol);
        if (!emblemFile)
            return;
        const HandlePtr<HGrTexture> emblem(GrTextureCreateFromFile(FileIdToName(emblemFile), createOwnCopy));
        GrTextureUnpack(emblem.get(), unpackCoverage);
        m_emblem = MakeTintedMaterial(emblem.get(), tint, emblemBrightness);
    }
    // Draws the emblem on its background, with a border that shows the state of the button.
    intptr_t Draw(const FrameDrawPartMsg& part) {
        constexpr f32 selectedGrowth = 4, border = 2;
        const FrameRect rect = Grow(part.rect, IsState(CTL_BTN_IS_CHECKED) ? selectedGrowth : 0);
        const FrameRect inside = Grow(rect, -border);
        if (m_background)
            UiTabardDrawUpright(frame, inside, m_background.get(), part.layer);
        if (m_emblem)
            UiTabardDrawUpright(frame, inside, m_emblem.get(), part.layer);
        TEAM_FRAMES.Draw(frame, rect, GetBorderCell(), part.layer);
        UiDrawButtonHover(frame, rect, part.layer);
        return 0;
    }

private:
    static UiMaterial MakeTintedMaterial(HGrTexture texture, const ColorTransform& tint, f32 brightness) {
        GrTextureAdjust(texture, tint.brightness + brightness, tint.contrast, tint.hue, tint.saturation,
                        tint.lightness);
        return UiMaterialFromTexture(texture);
    }
    static FrameRect Grow(const FrameRect& rect, f32 distance) {
        return {rect.left - distance, rect.bottom - distance, rect.right + distance, rect.top + distance};
    }
    bool IsState(u32 message) const { return FrameSendMessage(frame, message) != 0; }
    // Returns the cell of TEAM_FRAMES for the state of the button.
    u32 GetBorderCell() const {
        const bool isPressed = IsState(CTL_BTN_IS_HIGHLIGHTED);
        if (!m_background)                              // the button for another window
            return isPressed ? CELL_NEW_WINDOW_PRESSED : CELL_NEW_WINDOW;
        if (IsState(CTL_BTN_IS_CHECKED))
            return CELL_SELECTED;
        if (isPressed)
            return CELL_PRESSED;
        return FrameIsMouseOver(frame) ? CELL_HOVERED : CELL_PLAIN;
    }

    UiMaterial m_background, m_emblem;
};

// The party window's content for an observer: a button for each team, above the members of the selected team.
class CObserve : public CUiPage {
public:
    static constexpr auto Messages() {
        return UiMessages{
            On<&CObserve::GetView>(PT_BODY_GET_VIEW), On<&CObserve::Observe>(PT_FRAME_OBSERVE),
        };
    }

    void OnCreate(FrameArg) override {
        constexpr u32 newWindowTip = 1234;
        for (u32 key : MsCliGetTeams())
            if (const u32 team = MsCliFindTeam(key, 0))
                AddButtonToRow(Add(team, UiCtlInstance<CTeamButton>, CTL_BTN_RADIO), PtUtilGetTeamName(team));
        if (!m_buttons.empty())
            ShowTeam(FrameGetChildId(m_buttons.front()));
        AddButtonToRow(Add(NEW_WINDOW, UiCtlInstance<CTeamButton>), TextEncodeId(newWindowTip));
    }

    void Observe(const PtObserveRequest& request) { ShowTeam(request.team); }
    intptr_t GetView() { return Child(VIEW); }

    void OnChildNotify(const FrameNotify& notify) override {
        if (notify.code != CTL_BTN_NOTIFY_CLICK || notify.childId == VIEW)
            return;
        if (notify.childId != NEW_WINDOW)
            return ShowTeam(notify.childId);
        const FramePoint corner = FrameMapPoint(notify.frame, {0, 0}, 0);
        const PtObserveRequest request = {{corner.x, corner.y, corner.x + BUTTON_SIZE, corner.y + BUTTON_SIZE}, m_team};
        FrameNotifyParent(frame, PT_FRAME_NOTIFY_NEW_WINDOW, &request);
    }

private:
    enum : u32 { NEW_WINDOW = 0, VIEW = ~0u };      // the other buttons have their team as id
    static constexpr f32 BUTTON_SIZE = 24;

    void AddButtonToRow(HFrame button, const char16_t* tip) {
        UiTipSetText(button, tip);
        FrameSetTooltipPlacement(button, FRAME_TIP_TOP, FRAME_TIP_BOTTOM, {0, 0});
        m_buttons.push_back(button);
    }

    void ShowTeam(u32 team) {
        if (!team || team == m_team)
            return;
        m_team = team;
        Send(team, CTL_BTN_SET_CHECKED, true);
        for (HFrame button : m_buttons)             // the selected button is larger and overlaps its neighbours
            FrameSetPriority(button, FrameGetChildId(button) == team);
        Close(VIEW);
        const CtlContent roster = {0, PtRosterProc, team};
        Add(VIEW, UiViewProc, CTL_VIEW_VERTICAL, &roster);
        FrameNotifyParent(frame, PT_OBSERVE_NOTIFY_TEAM, team);
    }

    // The buttons are above the roster, in as many rows as necessary.
    void Arrange(UiPlacer& placer) override {
        constexpr f32 gap = 1, wideGap = 8;
        UiPlacer row = placer;                      // right of the last button; `placer` is at the top of the row
        for (HFrame button : m_buttons) {
            row.AddGap(MARGINS_LEFT, FrameGetChildId(button) == NEW_WINDOW ? wideGap : gap);
            const bool isRowFull = row.remaining.Width() < BUTTON_SIZE;
            if (isRowFull) {
                placer.AddGap(MARGINS_TOP, BUTTON_SIZE + gap);
                row.remaining = placer.remaining;
            }
            row.Place(button, MARGINS_LEFT | MARGINS_TOP | MARGINS_TAKE_WIDTH, ExactSize(BUTTON_SIZE, BUTTON_SIZE));
        }
        placer.AddGap(MARGINS_TOP, BUTTON_SIZE + wideGap);
        placer.Place(Child(VIEW), FILL | MARGINS_TAKE_HEIGHT);
    }

    std::vector<HFrame> m_buttons;
    u32 m_team = 0;
};

}  // namespace

intptr_t PtObserveProc(const FrameMsg& msg, FrameArg a, FrameArg b) { return UiCtlInstance<CObserve>(msg, a, b); }
