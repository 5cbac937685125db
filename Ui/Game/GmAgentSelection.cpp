/*
 * Shows the status of the targeted agent on a tinted panel, with a button that clears the target.
 * Refresh does all the updating: it runs at the end of OnCreate and on UI_MSG_SELECTION_CHANGED,
 * hands the agent and the colour to the child frames, and shows or hides them. A click on the
 * button only changes the selection and leaves the children to Refresh.
 */
#include "Ui/Game/GmAgentSelection.h"
#include "Engine/Agent/AgApi.h"
#include "Engine/AgentView/AvApi.h"
#include "Engine/AgentView/AvEvent.h"
#include "Engine/Controls/CtlBtn.h"
#include "Game/Client/ChCliPlayer.h"
#include "Game/Client/MsCli.h"
#include "Ui/Game/Agent/GmAgentStatus.h"
#include "Ui/Game/GmViewArt.h"
#include "Ui/UiCtlHelpers.h"
#include "Ui/UiMesh.h"
#include "Ui/UiPage.h"
#include "Ui/UiSkin.h"

namespace {

// Returns the colour of the panel for an agent, or 0 for the default one.
GrColor GetPanelColor(u32 agent) {
    constexpr u32 colorsOnlyEnemies = 0x20000;      // a flag of the map
    constexpr u32 neutralGroups[] = {0x6E6F6E63, 0x6E6F6E6E};       // 'nonc' and 'nonn': residents
    if (MsCliGetInstanceType() == MS_OUTPOST || AgentViewGetKind(agent) != AV_KIND_CHARACTER || !AgExists(agent))
        return 0;
    const bool isEnemy = AgentViewGetAllegiance(agent) == CHAR_RELATION_ENEMY;
    const bool isNeutral = std::ranges::count(neutralGroups, AgGetGroup(agent));
    // A neutral group keeps the default colour even if the agent is an enemy. With the map's flag,
    // everyone but enemies does too.
    if (isNeutral || (!isEnemy && MsCliGetMapFlags() & colorsOnlyEnemies))
        return 0;
    constexpr GrColor halfTransparent = 0x80000000;
    // Replaces the alpha, so 0xFF12AB34 becomes 0x8012AB34. The result is never 0, so even black
    // can't be mistaken for the default.
    return (AgentViewGetAllegianceColor(agent, false) & 0xFFFFFF) | halfTransparent;
}

// The button that clears the target.
intptr_t ClearButtonProc(const FrameMsg& msg, FrameArg a, FrameArg b) {
    if (UiCtlAnswerBase(msg, a, CtlBtnProc, CTL_BTN_NO_LABEL))
        return 0;
    if (msg.message == FRAME_MSG_MEASURE) {
        *a.Ref<const FrameMeasureMsg>().size = {16, 16};
        return 0;
    }
    if (msg.message != FRAME_MSG_CONTENT_BUILT)
        return FrameDefaultProc(msg, a, b);
    const auto& content = a.Ref<const FrameContentMsg>();
    if (!UiIsBuilding(content, 0))
        return 0;
    enum : u32 { NORMAL, HOVERED, PRESSED };        // the images in the file
    u32 image = FrameIsMouseOver(msg.frame) ? HOVERED : NORMAL;
    const bool isPressed = CtlQuery(msg.frame, CTL_BTN_IS_HIGHLIGHTED);
    // Set last because a pressed button can also be hovered; PRESSED starts at texel 32.
    if (isPressed)
        image = PRESSED;
    constexpr f32 side = 16;
    UiMesh mesh;
    mesh.AddRect(content.client, UiTexels({side * f32(image), 0}, {side, side}, {64, 16}));
    mesh.Draw(msg.frame, UiMaterialFromFile(GM_FILE_CLEAR_TARGET).get(), 0);
    return 0;
}

class CTargetPanel : public CUiPage {
public:
    static constexpr auto Messages() { return UiMessages{On<&CTargetPanel::Refresh>(UI_MSG_SELECTION_CHANGED)}; }

    void OnCreate(FrameArg) override {
        UiIgnoreMouse(frame);
        FrameCreate(frame, GM_STATUS_HEALTH, CHILD_STATUS, GmAgentStatusProc);
        // The panel fills the page through its style, so Arrange places only the other two
        // children.
        const HFrame panel = FrameCreate(frame, FRAME_STYLE_FILL, CHILD_PANEL, FrameDefaultProc);
        FrameAddProc(panel, UiCtlTipProc);
        FrameSetPriority(panel, -1);
        FrameSetPriority(FrameCreate(frame, FRAME_STYLE_RELAYOUT_PARENT, CHILD_CLEAR, ClearButtonProc), 1);
        // Must come after the children are created, because it sends messages to them.
        Refresh();
    }
    void OnGetInsets(FrameRect& insets) override { insets = {0, 1, 0, 2}; }
    void OnMeasure(const FrameMeasureMsg& measure) override {
        *measure.size = {measure.width, std::min(measure.height, 0.2f * measure.width)};
    }
    void OnChildNotify(const FrameNotify& notify) override {
        if (notify.Is(CHILD_CLEAR, CTL_BTN_NOTIFY_CLICK))
            AgentViewSelect(0);
    }

    void Refresh() {
        const u32 agent = AgentViewGetEffectiveTarget();
        const GrColor panelColor = GetPanelColor(agent);
        // The exchange comes first, so m_agent is updated even while the status is hidden. The
        // fade needs a status that is already visible, so this must run before the children are
        // shown below: switching targets fades, a first target doesn't.
        if (std::exchange(m_agent, agent) != agent && FrameIsShown(Child(CHILD_STATUS)))
            FrameAnimateAlpha(Child(CHILD_STATUS), FRAME_FADE_FROM_START, 0.65f, 1, 0.25f);
        Send(CHILD_STATUS, GM_STATUS_SET_AGENT, agent);
        Send(CHILD_PANEL, UI_MSG_SET_BACKGROUND, panelColor);
        // Visibility follows the selection, while the content follows the effective target.
        // Without a selection, everything is hidden, even if there is an effective target.
        CtlForEachChild(frame, [](HFrame child) { FrameShow(child, AgentViewGetSelection()); });
        FrameInvalidateLayout(frame);
    }

private:
    enum : u32 { CHILD_STATUS, CHILD_PANEL, CHILD_CLEAR };

    void Arrange(UiPlacer& placer) override {
        // Each step takes its space from what the earlier ones left, so the order matters. Of a
        // width of 200, the gaps leave 186, the button 170 and the next gap 166 for the status.
        placer.AddGap(MARGINS_LEFT | MARGINS_RIGHT, 7);
        placer.AddGap(MARGINS_TOP | MARGINS_BOTTOM, 9);
        placer.Place(Child(CHILD_CLEAR), MARGINS_RIGHT | MARGINS_CENTRE | MARGINS_TAKE_WIDTH);
        placer.AddGap(MARGINS_RIGHT, 4);
        placer.Place(Child(CHILD_STATUS), MARGINS_FULL_WIDTH | MARGINS_FULL_HEIGHT);
    }

    u32 m_agent = 0;
};

}  // namespace

intptr_t GmAgentSelectionProc(const FrameMsg& msg, FrameArg a, FrameArg b) {
    return UiCtlInstance<CTargetPanel>(msg, a, b);
}
