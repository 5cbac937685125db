/*
 * Shows the attributes of one agent as a sorted list of rows, each with a rank, a name and two
 * arrow buttons that lower or raise it. The list decides which rows exist, while each row keeps
 * its own numbers current. A click only calls the client's attribute functions; the row changes
 * when the resulting messages arrive, by way of a refresh that waits for the next pre-draw
 * message. Rows are tied to their agent for life, so another agent or a profession message means
 * building them anew.
 */
#include "Ui/Game/Character/AttribList.h"
#include "Engine/Controls/CtlFrameList.h"
#include "Engine/Controls/CtlView.h"
#include "Engine/Frame/FrTip.h"
#include "Engine/Graphics/FntColor.h"
#include "Game/Client/ChCliAttrib.h"
#include "Game/Client/ChCliEvent.h"
#include "Game/Client/CharData.h"
#include "Game/Client/MsCli.h"
#include "Game/Const/ConstAttrib.h"
#include "Game/Const/ConstMission.h"
#include "Ui/Controls/GmCharStat.h"
#include "Ui/UiCtl.h"
#include "Ui/UiCtlHelpers.h"
#include "Ui/UiSkin.h"

namespace {

// LOWER and RAISE have to stay 0 and 1: ArrowProc uses the child id as the row in the image with
// the arrows.
enum : u32 { LOWER, RAISE, RANK, NAME };            // children of a row

// The order is that of the images in a row of the sheet, and ARROW_STATES is their number.
enum ArrowState : u32 { NORMAL, HOVER, PRESSED, DISABLED, ARROW_STATES };
// The order of the tests matters: a disabled button never looks pressed, and a pressed one doesn't
// fall back to the hover look. Keyboard focus looks the same as the mouse being over the button.
ArrowState GetArrowState(HFrame button) {
    if (!FrameIsEnabledInTree(button))
        return DISABLED;
    if (CtlQuery(button, CTL_BTN_IS_HIGHLIGHTED))
        return PRESSED;
    return FrameIsMouseOver(button) || FrameHasFocus(button) ? HOVER : NORMAL;
}

void DrawArrowLabel(HFrame button, const FrameDrawMsg& label, const FrameRect& rect, ArrowState state) {
    GrColor color = UI_COLOR_LABEL_HIGHLIGHTED;
    if (state == DISABLED)
        color = UI_COLOR_GREY;
    else if (state == NORMAL)
        color = UI_COLOR_TEXT;
    // Lowers the label by one unit while the button is pressed. Top and bottom move together, so
    // the text keeps its height.
    const f32 offset = state == PRESSED ? 1 : 0;
    FrameAddText(button,
                 {.text = label.text,
                  .count = u32(label.length),
                  .rect = {rect.left, rect.bottom - offset, rect.right, rect.top - offset},
                  .flags = FRAME_TEXT_CENTRE | FRAME_TEXT_MIDDLE | FRAME_TEXT_SINGLE_LINE,
                  .color = color},
                 FrameTextLayer);
}

// Returns where the arrow is drawn: in the middle of the button.
FrameRect GetArrowRect(HFrame button) {
    // The size is fixed at 32 by 32, whatever the size of the button. A button of 40 by 40 gives
    // the range 4 to 36 in both directions.
    constexpr f32 halfSize = 16;
    const FrameSize size = FrameGetGeometry(button).size;
    return {size.width / 2 - halfSize, size.height / 2 - halfSize, size.width / 2 + halfSize,
            size.height / 2 + halfSize};
}

// A button with an arrow. Its label is the number of points that a click refunds or costs.
intptr_t ArrowProc(const FrameMsg& msg, FrameArg a, FrameArg b) {
    constexpr UiSheet arrows = {109042, {128, 64}, {32, 32}};       // a row of states for each button
    if (UiCtlAnswerBase(msg, a, CtlBtnProc))
        return 0;
    switch (msg.message) {
    case CTL_BTN_LABEL:
        DrawArrowLabel(msg.frame, a.Ref<FrameDrawMsg>(), GetArrowRect(msg.frame), GetArrowState(msg.frame));
        return 0;
    case FRAME_MSG_CONTENT_BUILT:
        if (UiIsBuilding(a.Ref<FrameContentMsg>(), 0)) {
            // The sheet is 128 by 64 with cells of 32 by 32, so 4 states in each of 2 rows. A
            // pressed RAISE button is 4 * 1 + 2 = image 6.
            const u32 firstState = ARROW_STATES * FrameGetChildId(msg.frame);
            arrows.Draw(msg.frame, GetArrowRect(msg.frame), firstState + GetArrowState(msg.frame), 0);
        }
        break;
    }
    return FrameDefaultProc(msg, a, b);
}

// One attribute of one agent. The messages only trigger a refresh; the numbers are read from the
// client's attribute entry each time.
class Row : public CUiPage {
public:
    static constexpr auto Messages() {
        return UiMessages{
            On<&Row::OnInstanceFlags>(UI_MSG_INSTANCE_FLAGS),
            On<&Row::OnAgentEvent<AgentValueMsg>>(UI_MSG_ATTRIBUTE_FREE_POINTS),
            On<&Row::OnAgentEvent<AttributeMsg>>(UI_MSG_ATTRIBUTE_CHANGED),
        };
    }

    void OnCreate(FrameArg key) override {
        // Has to come first: the name, the tooltips and Refresh all use the key.
        m_key = key.Ref<AttribKey>();
        FrameCreate(frame, 0, LOWER, ArrowProc, {}, u"BtnDec");
        FrameCreate(frame, 0, RAISE, ArrowProc, {}, u"BtnInc");
        UiStyleText(AddText(RANK, nullptr, UI_STYLE_CENTRED_LINE, u"Level"), UI_FONT_BODY, {}, FONT_SHADOW_SOFT);
        UiStyleText(AddText(NAME, TextEncodeId(ConstAttribGetName(m_key.attribute)),
                            CTL_TEXT_SINGLE_LINE | CTL_TEXT_MIDDLE, u"Name"),
                    UI_FONT_BODY, UI_COLOR_LABEL, FONT_SHADOW_SOFT);
        // Accept double clicks, so that the second of two quick clicks also moves a point.
        for (u32 child : {LOWER, RAISE})
            FrameSetDoubleClicks(Child(child), FRAME_DOUBLE_CLICKS_ACCEPT);
        // The tooltip of the name opens above it. The others open to the left of the row, so their offsets grow with
        // the distance of their columns from the left edge.
        constexpr f32 margin = 13, columnWidth = 33;
        // The offsets are -13, -46 and -79 for the first three columns.
        AddTooltip(LOWER, ATTRIB_TIP_LOWER, FRAME_TIP_RIGHT, -margin);
        AddTooltip(RAISE, ATTRIB_TIP_RAISE, FRAME_TIP_RIGHT, -margin - columnWidth);
        AddTooltip(RANK, ATTRIB_TIP_RANK, FRAME_TIP_RIGHT, -margin - 2 * columnWidth);
        AddTooltip(NAME, 0, FRAME_TIP_LEFT, 0);
        FrameApplyForm(frame, u"Attributes-ListItem");
        Refresh();
    }
    // The server answers a click with several messages. Only refresh once they have all arrived: in between, a button
    // might be disabled and ignore a click.
    void OnFrameUpdate(const FramePreDrawMsg&) override {
        // Makes this a single refresh. Staying registered would repeat it for every frame; the
        // next event registers again.
        FrameUnregisterMessage(frame, FRAME_MSG_PRE_DRAW);
        Refresh();
    }
    // Nothing is redrawn here. The numbers change when the messages about the attribute arrive. An
    // agent without attribute data is ignored.
    void OnChildNotify(const FrameNotify& notify) override {
        if (notify.code != CTL_BTN_NOTIFY_CLICK || !CharCliAttribHasAgent(m_key.agent))
            return;
        if (notify.childId == LOWER)
            CharCliAttribLower(m_key.agent, m_key.attribute);
        else if (notify.childId == RAISE)
            CharCliAttribRaise(m_key.agent, m_key.attribute);
    }

    // Serves both message types, as each has an `agent` member. Events of other agents are
    // dropped, and a matching one only requests the pre-draw message that leads to Refresh.
    template <typename Event>
    void OnAgentEvent(const Event& event) {
        if (event.agent == m_key.agent)
            RegisterMessages({FRAME_MSG_PRE_DRAW});
    }
    // This handler has no agent to compare, so every row refreshes.
    void OnInstanceFlags() { RegisterMessages({FRAME_MSG_PRE_DRAW}); }

private:
    // Adds a tooltip. Its lower left or lower right corner, depending on `side`, is at the child's upper left corner,
    // moved horizontally by `offset`.
    void AddTooltip(u32 child, u32 style, u32 side, f32 offset) {
        FrameSetMouseFlags(Child(child), FRAME_MOUSE_HOVER, 0);
        FrameSetTooltip(Child(child), style, GmTipCharAttribProc, &m_key, sizeof m_key);
        FrameSetTooltipPlacement(Child(child), FRAME_TIP_TOP | FRAME_TIP_LEFT, FRAME_TIP_BOTTOM | side, {offset, 0});
    }

    // Sets everything that can change in the row. If the agent has no attribute data, the row
    // keeps what it last showed.
    void Refresh() {
        constexpr GrColor weakened = 0xFFE65046, strengthened = 0xFF4BB3F6;
        if (!CharCliAttribHasAgent(m_key.agent))
            return;
        const AttributeEntry& entry = CharCliAttribGetEntry(m_key.agent, m_key.attribute);
        // Effects can push the effective rank below zero, but the row never shows less than 0. The
        // colour compares the number shown with the agent's own rank: 14 for a rank of 12 is
        // strengthened, 0 for a rank of 3 is weakened, and 0 for a rank of 0 stays plain even if
        // the effective rank is -2.
        const s32 rank = std::max(entry.effectiveRank, 0);
        GrColor color = UI_COLOR_TEXT;
        if (rank < entry.rank)
            color = weakened;
        else if (rank > entry.rank)
            color = strengthened;
        CtlTextSetText(Child(RANK), TextEncodeNumber(u32(rank)));
        CtlTextSetColor(Child(RANK), color);

        // Attributes can't be raised during a PvP match.
        const bool isInMatch = MsCliGetInstanceType() != MS_OUTPOST && MsCliGetMapFlags() & MAP_PVP;
        // This tests the agent's own rank, not the effective one: at 0 there is nothing to take
        // back, so the button is hidden.
        FrameShow(Child(LOWER), entry.rank);
        Enable(LOWER, AttribCanLowerHere());
        CtlBtnSetText(Child(LOWER), TextEncodeNumber(entry.refund));
        // The button disappears when there is no further rank to buy. If the points are merely too
        // few, such as 5 free for a cost of 6, it stays visible but disabled, with the cost in
        // grey.
        FrameShow(Child(RAISE), entry.cost != CHAR_NO_COST);
        Enable(RAISE, CharCliAttribGetFreePoints(m_key.agent) >= entry.cost && !isInMatch);
        CtlBtnSetText(Child(RAISE), TextEncodeNumber(entry.cost));
    }

    // Set once in OnCreate. It never changes, because the list makes new rows for another agent.
    AttribKey m_key = {};
};

class List : public CUiPage {
public:
    static constexpr auto Messages() {
        return UiMessages{
            On<&List::SetAgent>(ATTRIB_LIST_SET_AGENT), On<&List::OnRemoved>(UI_MSG_ATTRIBUTE_REMOVED),
            On<&List::OnChanged>(UI_MSG_ATTRIBUTE_CHANGED), On<&List::OnProfession>(UI_MSG_AGENT_PROFESSION_RECORD),
        };
    }

    void OnCreate(FrameArg) override {
        const CtlContent rows = {0, CtlFrameListProc};
        FrameCreate(frame, SIZES | u32(FRAME_STYLE_FILL) | CTL_VIEW_VERTICAL, VIEW, UiViewProc, &rows);
        // Set before there are any rows, so the list has its order from the first one on.
        CtlFrameListSetSortFunc(Child(VIEW), IsAfter);
        if (!HasStyle(ATTRIB_LIST_NO_BORDER))
            FrameAddProc(Child(VIEW), UiWindowFrameProc);
    }
    // The list is as large as its view wants to be, which is why each change of the rows is
    // followed by FrameUpdateSize.
    void OnMeasure(const FrameMeasureMsg& measure) override { UiCtlMeasureChild(frame, VIEW, measure); }

    // Setting the same agent again keeps the rows. As m_agent starts at 0, setting agent 0 first
    // does nothing either.
    void SetAgent(u32 agent) {
        if (std::exchange(m_agent, agent) != agent)
            UpdateRows();
    }
    void OnRemoved(const AgentValueMsg& event) {
        // The value is the attribute, which is also the child id of its row.
        if (event.agent == m_agent)
            Send(VIEW, CTL_FRAME_LIST_REMOVE, event.value);
    }
    // Only adds a row if the attribute has none yet. An existing row gets the same message and
    // refreshes itself.
    void OnChanged(const AttributeMsg& event) {
        if (event.agent == m_agent)
            AddAttribute(event.entry->attribute);
    }
    void OnProfession(const ProfessionMsg& event) {
        if (event.agent == m_agent)
            UpdateRows();
    }

private:
    enum : u32 { VIEW };

    static bool IsAfter(HFrame a, HFrame b) { return FrameGetChildId(a) > FrameGetChildId(b); }     // by attribute
    // The attribute becomes the child id, which gives the sort order and finds duplicates. Numbers
    // from ATTRIBUTE_COUNT up get no row.
    void AddAttribute(u32 attribute) {
        const AttribKey key = {m_agent, attribute};
        if (attribute < ATTRIBUTE_COUNT && !CtlFrameListGetItem(Child(VIEW), attribute))
            CtlFrameListAddItem(Child(VIEW), 0, attribute, UiCtlInstance<Row>, &key);
        FrameUpdateSize(frame);
    }
    void UpdateRows() {
        Send(VIEW, CTL_FRAME_LIST_CLEAR);
        // Update the size here too: an agent without attributes adds no rows, and the list would
        // otherwise keep its old size.
        FrameUpdateSize(frame);
        if (CharCliAttribHasAgent(m_agent))
            for (u32 cursor = 0; const AttributeEntry* entry = CharCliAttribNextListed(m_agent, cursor);)
                AddAttribute(entry->attribute);
    }

    u32 m_agent = 0;
};

}  // namespace

intptr_t AttribListProc(const FrameMsg& msg, FrameArg a, FrameArg b) { return UiCtlInstance<List>(msg, a, b); }
