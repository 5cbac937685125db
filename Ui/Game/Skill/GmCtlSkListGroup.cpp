/*
 * Shows the groups of a skill list and the entries in them, from states that the list owns. Each
 * frame keeps a pointer to its state and reads it again on SK_ITEM_UPDATE. Clicks and toggles go
 * the other way, as messages to the list. Decoded texts are written back into the states, where
 * the sort functions read them, and the item is then sorted again. In the icon modes, a group
 * gives its frame list the grid functions for measuring and layout.
 */
#include "Ui/Game/Skill/GmCtlSkListGroup.h"
#include "Engine/Controls/CtlCaption.h"
#include "Engine/Controls/CtlFrameList.h"
#include "Engine/Frame/FrTip.h"
#include "Game/Const/ConstSkill.h"
#include "Ui/Controls/GmCtlSelection.h"
#include "Ui/Controls/UiCtlGroupHeader.h"
#include "Ui/Game/Skill/GmCtlSkCard.h"
#include "Ui/Game/Skill/GmCtlSkImage.h"
#include "Ui/Game/Skill/GmCtlSkStat.h"
#include "Ui/Game/Skill/GmTipSkill.h"
#include "Ui/UiPage.h"

namespace {

// Sorts an item again when its text has been decoded. An item that is still being created has no frame in its state
// yet, and the list will insert it at the right position anyway.
template <typename State>
void ResortItem(const State& state) {
    if (state.frame)
        CtlFrameListResortItem(FrameGetParent(state.frame), FrameGetChildId(state.frame));
}

// One skill, as a row or an icon. The frame itself handles the mouse and the tooltip, while its
// children only display the skill and may not exist yet. Whatever sends to a child therefore
// checks for IMAGE first.
class Entry : public CUiPage {
public:
    static constexpr auto Messages() {
        return UiMessages{
            On<&Entry::Update>(SK_ITEM_UPDATE), On<&Entry::OnDragEnd>(FRAME_MSG_DRAG_END),
        };
    }

    void OnTextReady(const FrameTextMsg& text) override { UpdateName({frame, FRAME_MSG_TEXT}, &text); }
    void OnLanguageChanged(const FrameLanguageMsg& change) override {
        UpdateName({frame, FRAME_MSG_LANGUAGE}, &change);
    }
    void OnDragEnd() { FrameDetachFromCursor(); }

    void OnCreate(FrameArg state) override {
        m_state = state.Ptr<SkListEntryState>();
        FrameSetUserData(frame, state);
        m_name.Set(frame, TextEncodeId(ConstSkillGet(m_state->record.skill).name));
        Update();
    }
    void OnMouseOver(bool over) override {
        if (!Child(IMAGE))
            return;
        if (IsRow())
            Send(HIGHLIGHT, SELECTION_SET_HOVER, over);
        else
            Send(IMAGE, SK_IMAGE_SET_HOVER, over);
    }
    void OnMouseDown(const FrameMouseMsg& mouse) override {
        if (mouse.button != EvtButtonLeft)
            return;
        // Copy what is needed below: the list's owner may react by clearing the list, which destroys this entry.
        const SkListShared shared = m_state->shared;
        const SkListEntryRecord record = m_state->record;
        FrameSendMessage(shared.list, SK_LIST_ENTRY_CLICKED, m_state);
        // Dragging comes after the click has been handled, and only if this entry has survived it.
        // From here on, only the local copies are used, not m_state.
        if (IsAlive())
            SkListDragIfAllowed(shared.list, frame, record, shared.agent);
    }
    void OnContentBuilt(const FrameContentMsg&) override { CreateChildren(); }
    void OnLayout(const FramePlacedMsg& placed) override {
        CreateChildren();
        // Compares the middle of the row with the middle of the screen. On a screen 1600 wide, a
        // row centred at x = 1000 is in the right half, as 1000 > 800, and gets the placement on
        // the left first.
        const bool isInRightHalf = FrameMapPoint(frame, {placed.width / 2, 0}, 0).x > FrameGetScreenSize().width / 2;
        if (!IsRow())
            FrameSetTooltipPlacement(frame, FRAME_TIP_TOP | FRAME_TIP_RIGHT, FRAME_TIP_BOTTOM | FRAME_TIP_LEFT, {});
        else if (isInRightHalf)
            FrameSetTooltipPlacement(frame, FRAME_TIP_BOTTOM | FRAME_TIP_LEFT, FRAME_TIP_TOP | FRAME_TIP_RIGHT, {});
        else
            FrameSetTooltipPlacement(frame, FRAME_TIP_BOTTOM | FRAME_TIP_RIGHT, FRAME_TIP_TOP | FRAME_TIP_LEFT, {});
    }
    void OnMeasure(const FrameMeasureMsg& measure) override {
        // Indexed by SkListViewMode, so the order must match that enum. OnCreate calls Update,
        // which replaces the initial SK_VIEW_MODE_COUNT before it could be used as an index here.
        const FrameSize sizes[SK_VIEW_MODE_COUNT] = {{84, 84}, {44, 44}, {measure.width, 26}};    // the last one: a row
        *measure.size = sizes[m_viewMode];
    }

private:
    // The stats take a run of SK_STAT_COLUMNS ids from FIRST_STAT, which is 2, so column 1 has the
    // id 3. A new child must not get an id inside this run.
    enum : u32 { HIGHLIGHT, IMAGE, FIRST_STAT, NAME = FIRST_STAT + SK_STAT_COLUMNS, TAG };
    static constexpr u32 ALL_SIDES = MARGINS_LEFT | MARGINS_RIGHT | MARGINS_TOP | MARGINS_BOTTOM;

    bool IsRow() const { return m_viewMode == SK_VIEW_ROWS; }

    void UpdateName(const FrameMsg& msg, FrameArg a) {
        // Goes on only if the caption reports a change. The name must be in the state before the
        // item is sorted again, because EntryIsAfter reads it from there.
        if (!m_name.OnMessage(msg, a))
            return;
        m_state->name = m_name.Text();
        ResortItem(*m_state);
    }

    void Update() {
        // Always true on the first call, since m_viewMode starts with a value that is no real
        // mode. After a change of mode there are no children, so UpdateHighlight below does
        // nothing, and CreateChildren applies the highlight once they exist again.
        if (m_viewMode != m_state->shared.viewMode) {
            m_viewMode = m_state->shared.viewMode;
            FrameDestroyChildren(frame);            // rows and icons have different children
            FrameInvalidate(frame);
            Rearrange();
        }
        GmTipSkillSetFor(frame, m_state->record.skill, m_state->shared.agent);
        UpdateHighlight();
    }
    void UpdateHighlight() {
        if (!Child(IMAGE))
            return;
        if (IsRow())
            Send(HIGHLIGHT, SELECTION_SET_SELECTED, m_state->isHighlighted);
        else
            Send(IMAGE, SK_IMAGE_SET_SELECTED, m_state->isHighlighted);
    }

    // There may be hundreds of entries, so their children are only created when an entry first becomes visible.
    void CreateChildren() {
        // IMAGE shows whether the children exist, because it is the one child that both rows and
        // icons have. This makes it harmless to call this function on every layout.
        if (Child(IMAGE) || !FrameIsVisible(frame))
            return;
        // The image ignores the mouse, so that clicks and hovering reach the entry.
        SkEntryShowImage(UiIgnoreMouse(FrameCreate(frame, 0, IMAGE, GmCtlSkImageProc)), m_state->record);
        if (IsRow())
            AddRowChildren();
        // The state may have been highlighted while there was no child to show it.
        UpdateHighlight();
        Rearrange();
    }

    // A skill's tag says whether it is known or unlocked. Dimmed skills show the tag in place of the costs and times.
    // Other skills show it after the name.
    void AddRowChildren() {
        const auto [skill, flags] = m_state->record;
        const u32 tag = SkEntryGetTagText(flags);
        const bool hasTag = tag != TextIdNone;
        const bool isDim = flags & SK_ENTRY_DIM;
        FrameSetPriority(FrameCreate(frame, 0, HIGHLIGHT, GmCtlSelectionProc), -1);
        AddName(skill, isDim ? u32(TextIdNone) : tag);
        // A dimmed skill without a tag still gets its costs and times.
        if (isDim && hasTag)
            AddTag(tag);
        else
            AddStats(skill);
    }
    // Adds the name, followed by the tag unless that is TextIdNone.
    void AddName(u32 skill, u32 tag) {
        constexpr u32 textNameAndTag = 31485;
        constexpr GrColor eliteColor = 0xFFE6B932;
        const char16_t* name = TextEncodeId(ConstSkillGet(skill).name);
        if (tag != TextIdNone)
            name = TextEncodeIdArgs(textNameAndTag, {{TextEncoded1, name}, {TextEncoded2, TextEncodeId(tag)}});
        AddText(NAME, name, CTL_TEXT_SINGLE_LINE);
        if (ConstSkillGet(skill).flags & SKILL_ELITE)
            CtlTextSetColor(Child(NAME), eliteColor);
    }
    void AddTag(u32 tag) {
        const HFrame text = AddText(TAG, TextEncodeId(tag), CTL_TEXT_SINGLE_LINE);
        FrameSetFont(text, UI_FONT_FAINT);
    }
    void AddStats(u32 skill) const {
        for (u32 column = 0; column < SK_STAT_COLUMNS; ++column) {
            const SkStat stat = {skill, SkStatGetKindInColumn(skill, column)};
            // A column without a stat gets no child, and PlaceStats handles the hole that this
            // leaves.
            if (stat.kind == SK_STAT_NONE)
                continue;
            const u32 id = FIRST_STAT + column;
            UiIgnoreMouse(FrameCreate(frame, FRAME_STYLE_RELAYOUT_PARENT, id, GmCtlSkStatProc, &stat));
        }
    }

    // An icon fills the entry.
    void Arrange(UiPlacer& placer) override {
        constexpr f32 iconMargin = 2;
        if (IsRow())
            return PlaceRow(placer);
        placer.AddGap(ALL_SIDES, iconMargin);
        placer.Place(Child(IMAGE), FILL);
    }
    // A row has the icon and the name on the left, and the costs and times on the right. The highlight is behind them,
    // and ends one pixel above the lower edge of the row.
    void PlaceRow(UiPlacer& placer) {
        constexpr f32 lineBelow = 1, margin = 1, imageGap = 3;
        placer.AddGap(MARGINS_BOTTOM, lineBelow);
        placer.Place(Child(HIGHLIGHT), FILL);
        placer.AddGap(ALL_SIDES, margin);
        // With the measured row height of 26, the line below leaves 25 and the two margins leave
        // 23, so the image is a square of 23.
        const f32 side = placer.remaining.Height();
        placer.Place(Child(IMAGE), UiPlacer::ROW, {MARGINS_WIDTH_EXACT | MARGINS_HEIGHT_EXACT, side, side});
        placer.AddGap(MARGINS_LEFT | MARGINS_RIGHT, imageGap);
        placer.Place(Child(TAG), ROW_RIGHT);
        if (!Child(TAG))
            PlaceStats(placer);
        // The name comes last, so that the tag or the stats have already taken their space from
        // the right.
        placer.Place(Child(NAME), UiPlacer::ROW);
    }
    // Places the costs and times in columns, from the right.
    void PlaceStats(UiPlacer& placer) {
        // Counts down to 0 without wrapping below it, because the test is made before the
        // decrement. An empty column still takes up SK_STAT_WIDTH, which keeps the stats of
        // different rows aligned.
        for (u32 column = SK_STAT_COLUMNS; column-- > 0;) {
            if (Child(FIRST_STAT + column))
                placer.Place(Child(FIRST_STAT + column), ROW_RIGHT, {MARGINS_WIDTH_MIN, SK_STAT_WIDTH});
            else if (column)                        // few skills use the first column, so it only takes space for them
                placer.AddGap(MARGINS_RIGHT, SK_STAT_WIDTH);
        }
    }

    SkListEntryState* m_state = nullptr;
    CtlCaption m_name;
    u32 m_viewMode = SK_VIEW_MODE_COUNT;
};

// Compares UTF-16 code units, not the alphabetical order of a language. A name is empty until it
// has been decoded, so such entries sort first until ResortItem moves them.
bool EntryIsAfter(HFrame a, HFrame b) {
    return FrameGetUserData(a).Ref<SkListEntryState>().name > FrameGetUserData(b).Ref<SkListEntryState>().name;
}

// Icons of the same size, in centred rows.
struct Grid {
    Grid(HFrame list, f32 width) {
        u32 id = 0;
        // Starts with the first item and then continues from the id of the previous one, until the
        // list has no more.
        for (HFrame item = 0; CtlFrameListGetAdjacentItem(list, item ? CTL_NEXT : CTL_FIRST, id, &item, &id);)
            items.push_back(item);
        if (items.empty())
            return;
        // The first item's size stands for all, which works because all entries of a list share
        // one view mode.
        cell = FrameGetDesiredSize(items[0], {});
        // A width of 300 holds 3 columns of 84. A width below one cell would give 0, so at least 1
        // is used, as the grid functions divide by this.
        columns = std::max(1u, u32(width / cell.width));
    }
    std::vector<HFrame> items;
    FrameSize cell;
    u32 columns = 1;
};
FrameSize MeasureGrid(HFrame list, FrameSize available) {
    const Grid grid(list, available.width);
    // The number of rows is rounded up: 7 icons in 3 columns need (7 + 3 - 1) / 3 = 3 rows. An
    // empty list has 0 rows.
    return {f32(grid.columns) * grid.cell.width,
            f32((grid.items.size() + grid.columns - 1) / grid.columns) * grid.cell.height};
}
void LayoutGrid(HFrame list, FrameSize size) {
    const Grid grid(list, size.width);
    // Centres the columns as a block: 3 columns of 84 in a width of 300 leave 24 on each side. A
    // last row that isn't full starts at the same left edge as the others.
    const f32 margin = (size.width - f32(grid.columns) * grid.cell.width) / 2;
    for (u32 i = 0; i < grid.items.size(); ++i)
        FrameSetRect(grid.items[i],
                     {margin + f32(i % grid.columns) * grid.cell.width,
                      size.height - f32(i / grid.columns + 1) * grid.cell.height},
                     grid.cell);
}

enum : u32 { GROUP_HEADER, GROUP_ENTRIES };

// A header with a frame list of entries below it. Unlike Entry, it doesn't call Update when
// created, so the header gets its text with the first SK_ITEM_UPDATE.
class Group : public CUiPage {
public:
    static constexpr auto Messages() { return UiMessages{On<&Group::Update>(SK_ITEM_UPDATE)}; }

    void OnCreate(FrameArg state) override {
        m_state = state.Ptr<SkListGroupState>();
        FrameSetUserData(frame, state);
        FrameCreate(frame, SIZES, GROUP_HEADER, UiCtlGroupHeaderProc);
        CtlFrameListSetSortFunc(FrameCreate(frame, SIZES, GROUP_ENTRIES, CtlFrameListProc), EntryIsAfter);
    }
    void OnChildNotify(const FrameNotify& notify) override {
        if (notify.childId != GROUP_HEADER)
            return;
        if (notify.code == UI_GROUP_HEADER_NOTIFY_OPEN) {
            // The frame's child id is the group's key. The state isn't changed here: the group
            // opens or closes when Update reads a new isExpanded.
            FrameSendMessage(m_state->shared.list, SK_LIST_GROUP_TOGGLED, FrameGetChildId(frame));
        } else if (notify.code == UI_GROUP_HEADER_NOTIFY_DECODED) {
            // The groups are sorted by their titles, and this one's is only known now.
            TArray<char16_t> title;
            FrameSendMessage(notify.frame, UI_GROUP_HEADER_GET_TEXT, &title);
            m_state->title = title.Data();
            ResortItem(*m_state);
        }
    }
    void Update() {
        constexpr u32 textLabelAndCount = 59833;
        const bool isGrid = m_state->shared.viewMode != SK_VIEW_ROWS;
        Send(GROUP_HEADER, UI_GROUP_HEADER_SET_TEXT,
             TextEncodeIdArgs(textLabelAndCount, {{TextEncoded1, m_state->label.c_str()}, {TextNum1, m_state->count}}));
        Send(GROUP_HEADER, UI_GROUP_HEADER_SET_OPEN, m_state->isExpanded);
        // Layout and measure must change together, or the height of the list wouldn't fit the
        // arrangement of its items. For rows, an empty argument replaces the grid functions.
        Send(GROUP_ENTRIES, CTL_FRAME_LIST_SET_LAYOUT, isGrid ? CtlFromFunction(LayoutGrid) : FrameArg());
        Send(GROUP_ENTRIES, CTL_FRAME_LIST_SET_MEASURE, isGrid ? CtlFromFunction(MeasureGrid) : FrameArg());
        FrameShow(Child(GROUP_ENTRIES), m_state->isExpanded);
        Rearrange();
    }

private:
    void Arrange(UiPlacer& placer) override {
        placer.Place(Child(GROUP_HEADER), UiPlacer::STACK_WIDE);
        MarginsShrink(MARGINS_LEFT, placer.remaining, 10);
        placer.Place(Child(GROUP_ENTRIES), UiPlacer::STACK_WIDE);
    }

    SkListGroupState* m_state = nullptr;
};

}  // namespace

intptr_t GmCtlSkListGroupProc(const FrameMsg& msg, FrameArg a, FrameArg b) { return UiCtlInstance<Group>(msg, a, b); }
intptr_t GmCtlSkListEntryProc(const FrameMsg& msg, FrameArg a, FrameArg b) { return UiCtlInstance<Entry>(msg, a, b); }

HFrame SkListGroupGetEntries(HFrame group) { return FrameGetChild(group, GROUP_ENTRIES); }

bool SkListGroupIsAfter(HFrame a, HFrame b) {
    const auto &firstGroup = FrameGetUserData(a).Ref<SkListGroupState>(),
               &secondGroup = FrameGetUserData(b).Ref<SkListGroupState>();
    // The order decides first, so a group with order 2 and title "A" comes after one with order 1
    // and title "B". Titles only matter between groups of equal order, and are empty until
    // decoded.
    return std::tie(firstGroup.order, firstGroup.title) > std::tie(secondGroup.order, secondGroup.title);
}
