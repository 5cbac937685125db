/*
 * Shows skills as a scrollable list of groups that can be collapsed, with menus for grouping and
 * view and a card for the selected skill. Messages add and remove records, which are kept apart
 * from the frames that display them: a new entry is only counted as pending, and its frame and
 * group are created in small batches before the screen is redrawn. Another grouping or agent
 * discards the groups and sends the same entries through that path again. The selection is a
 * pointer to an entry, so whatever removes entries has to replace it. The functions at the end
 * wrap the messages for other windows.
 */
#include "Ui/Game/Skill/GmCtlSkList.h"
#include "Base/Platform/Pr.h"
#include "Engine/Controls/CtlFrameList.h"
#include "Engine/Controls/CtlView.h"
#include "Game/Client/ChCliEvent.h"
#include "Game/Client/MsCli.h"
#include "Game/Const/ConstSealedDeck.h"
#include "Game/Const/ConstSkill.h"
#include "Ui/Controls/UiCtlDropMenu.h"
#include "Ui/Controls/UiCtlLabels.h"
#include "Ui/Controls/UiMenuFace.h"
#include "Ui/Controls/UiTip.h"
#include "Ui/Game/Skill/GmCtlSkCard.h"
#include "Ui/Game/Skill/GmCtlSkListContext.h"
#include "Ui/Game/Skill/GmCtlSkListGroup.h"
#include "Ui/Game/Skill/SkListGrouping.h"
#include "Ui/UiCtl.h"
#include "Ui/UiPage.h"
#include "Ui/UiSkin.h"

#include <list>
#include <map>
#include <set>

namespace {

// Ids of the child frames. The three menus have to stay next to each other, because OnChildNotify
// recognizes them by the range from MENU_DECK to MENU_VIEW.
enum : u32 { GROUPS, MENU_DECK, MENU_GROUPING, MENU_VIEW, CARD, TITLE };

constexpr UiMenuFace FACE = {{293022, {64, 64}, {24, 24}}, 1, 2, {277156, {256, 128}, {24, 24}}};

// An item of a drop-down menu. The button takes over the icon and the tooltip of the item that is
// in effect. The tooltip's text usually follows the label's, so label 57816 has tooltip 57817.
struct Choice {
    u32 menu, value, icon;
    u32 label, tip = label + 1;
};
// Both FillMenu and UpdateMenuButton search this table, so a value without a row is neither
// offered nor shown on the button.
constexpr Choice CHOICES[] = {
    {MENU_GROUPING, SKLIST_GROUP_ATTRIBUTE, 9, 901, 57811},
    {MENU_GROUPING, SKLIST_GROUP_PROFESSION, 12, 57816},
    {MENU_GROUPING, SKLIST_GROUP_TYPE, 14, 57825},
    {MENU_GROUPING, SKLIST_GROUP_COST, 11, 57814},
    {MENU_GROUPING, SKLIST_GROUP_ACTIVATION, 15, 57827},
    {MENU_GROUPING, SKLIST_GROUP_RECHARGE, 13, 57823},
    {MENU_GROUPING, SKLIST_GROUP_RARITY, 6, 59867},
    {MENU_GROUPING, SKLIST_GROUP_CHAPTER, 10, 57812},
    {MENU_VIEW, SK_VIEW_ROWS, 0, 57751},
    {MENU_VIEW, SK_VIEW_SMALL_ICONS, 1, 57755},
    {MENU_VIEW, SK_VIEW_LARGE_ICONS, 2, 57753},
    {MENU_DECK, true, 17, 89070},
    {MENU_DECK, false, 16, 89072},
};

// Returns the next item of the same list, or else the previous one. Returns 0 if there is no other item.
HFrame FindNeighbour(HFrame item) {
    HFrame neighbour = 0;
    for (CtlAdjacent direction : {CTL_NEXT, CTL_PREVIOUS})
        if (CtlFrameListGetAdjacentItem(FrameGetParent(item), direction, FrameGetChildId(item), &neighbour, nullptr))
            break;
    return neighbour;
}

// Frames and m_selected hold pointers to entries and groups. These are therefore in a std::list
// and a std::map, whose elements stay where they are when others are added or removed.
class List : public CUiPage {
public:
    static constexpr auto Messages() {
        return UiMessages{
            On<&List::GetScroll>(SK_LIST_GET_SCROLL), On<&List::SetScroll>(SK_LIST_SET_SCROLL),
            On<&List::IsEmpty>(SK_LIST_IS_EMPTY), On<&List::Count>(SK_LIST_COUNT), On<&List::Clear>(SK_LIST_CLEAR),
            On<&List::Add>(SK_LIST_ADD), On<&List::Remove>(SK_LIST_REMOVE),
            On<&List::GetSelectedEntry>(SK_LIST_GET_SELECTED), On<&List::SelectSkill>(SK_LIST_SELECT),
            On<&List::SetAgent>(SK_LIST_SET_AGENT), On<&List::SetKind>(SK_LIST_SET_KIND),
            On<&List::SetTitle>(SK_LIST_SET_TITLE), On<&List::Select>(SK_LIST_ENTRY_CLICKED),
            On<&List::ToggleGroup>(SK_LIST_GROUP_TOGGLED), On<&List::OnGroupToggled>(UI_MSG_SKILL_GROUP_TOGGLED),
            On<&List::OnProfessionsChanged>(UI_MSG_AGENT_PROFESSION_RECORD), On<&List::ApplyPreferences>(PrMessageInt),
        };
    }

    void GetSelectedEntry(FrameArg, SkListEntryRecord& entry) { entry = GetSelected(); }
    void SetKind(u32 kind) {
        m_kind = kind;
        // The kind is part of the key under which a group's expanded state is looked up, so each
        // group has to look it up again.
        UpdateAll();
    }
    void SetTitle(const char16_t* title) { Send(TITLE, CTL_TEXT_SET, title); }
    void OnProfessionsChanged(const ProfessionMsg& professions) {
        if (professions.agent == m_shared.agent && m_grouping == SKLIST_GROUP_PROFESSION)
            Regroup();
    }
    intptr_t IsEmpty(FrameArg, FrameArg b) { return CtlAnswer(b, m_entries.empty()); }
    intptr_t GetScroll(FrameArg, FrameArg b) { return CtlAnswer(b, CtlViewGetVertScroll(Child(GROUPS)).position); }
    // Only remembered here, because the entries may not have frames yet. RestoreScroll applies it
    // when the content is long enough.
    void SetScroll(s32 position) { m_pendingScroll = position; }
    // The answer is the return value, too. SkListSetFlags uses that and passes no `b`.
    intptr_t Count(u32 skill, FrameArg b) { return CtlAnswer(b, std::ranges::count(m_entries, skill, GetSkill)); }

    void OnCreate(FrameArg) override {
        constexpr u32 scrollStep = 64;
        m_shared.list = frame;
        AddList(GROUPS, CtlFrameListProc);
        Send(GROUPS, CTL_VIEW_SET_STEP, scrollStep);
        CtlFrameListSetSortFunc(Child(GROUPS), SkListGroupIsAfter);
        if (ConstSealedDeckIsSealedMap(MsCliGetMapId()))
            AddMenu(MENU_DECK);
        AddMenu(MENU_GROUPING);
        AddMenu(MENU_VIEW);
        // A list without selection has no card, so code that sends something to the card checks
        // Child(CARD) first.
        if (!HasStyle(SK_LIST_NO_SELECTION))
            FrameCreate(frame, 0, CARD, GmCtlSkCardProc);
        FrameCreate(frame, u32(FRAME_STYLE_RELAYOUT_PARENT) | CTL_TEXT_SINGLE_LINE, TITLE, UiCtlHeadingProc);
        ApplyPreferences();
        // ApplyPreferences only updates the buttons of preferences that differ from the defaults.
        UpdateMenuButton(MENU_DECK, false);
        UpdateMenuButton(MENU_GROUPING, m_grouping);
        UpdateMenuButton(MENU_VIEW, m_shared.viewMode);
    }
    void OnChildNotify(const FrameNotify& notify) override {
        if (notify.code < FRAME_NOTIFY_USER)
            return;
        // The content has changed, so a pending scroll position may be within reach now.
        if (notify.Is(GROUPS, CTL_VIEW_NOTIFY_CONTENT))
            RestoreScroll();
        else if (notify.childId == CARD)
            FrameNotifyParent(frame, notify.code, notify.a, notify.b);
        else if (notify.childId >= MENU_DECK && notify.childId <= MENU_VIEW)
            OnMenuNotify(notify);
    }
    void OnMeasure(const FrameMeasureMsg& measure) override { *measure.size = measure.Available(); }
    void OnFrameUpdate(const FramePreDrawMsg&) override {
        // With 150 new entries, three redraws create 64, 64 and 22 frames.
        constexpr u32 maxCount = 64;                // takes a few milliseconds
        CreateEntryFrames(maxCount);
    }

private:
    static u32 GetSkill(const SkListEntryState& entry) { return entry.record.skill; }
    SkListEntryRecord GetSelected() const { return m_selected ? m_selected->record : SkListEntryRecord{}; }

    // The title and the menus are above the groups. The card is below them, if there is enough space.
    void Arrange(UiPlacer& placer) override {
        constexpr f32 headerGap = 2;
        // PlaceHeader works on a copy of the placer, so the height that it has used must be taken
        // off here.
        placer.AddGap(MARGINS_TOP, PlaceHeader(placer) + headerGap);
        if (Child(CARD))
            PlaceCard(placer);
        placer.Place(Child(GROUPS), MARGINS_FULL_WIDTH | MARGINS_FULL_HEIGHT);
    }
    // Places the title and the menus in a row at the top, and returns its height.
    f32 PlaceHeader(UiPlacer header) const {
        f32 height = 0;
        // Each menu is placed at the right edge of what is left, so the view menu is the
        // outermost.
        for (u32 menu : {MENU_VIEW, MENU_GROUPING, MENU_DECK}) {
            const FrameSize size = header.Place(Child(menu), MARGINS_TOP | MARGINS_RIGHT | MARGINS_TAKE_WIDTH);
            height = std::max(height, size.height);
        }
        // Reduces the copy to a row that is as high as the tallest menu. The title gets the width
        // that the menus have left over.
        header.remaining.bottom = header.remaining.top - height;
        header.Place(Child(TITLE), UiPlacer::ROW);
        return height;
    }
    void PlaceCard(UiPlacer& placer) const {
        constexpr f32 cardHeight = 145, gap = 3, minListHeight = 60;
        const HFrame card = Child(CARD);
        // The card needs 145 + 3 + 60 = 208 below the header. With less than that, the groups
        // would have less than 60 beside it, so it is hidden.
        FrameShow(card, placer.remaining.Height() >= cardHeight + gap + minListHeight);
        const FrameSize placedSize = placer.Place(card, MARGINS_BOTTOM | MARGINS_FULL_WIDTH | MARGINS_TAKE_HEIGHT,
                                                  {MARGINS_HEIGHT_EXACT, 0, cardHeight});
        if (placedSize.height)
            placer.AddGap(MARGINS_BOTTOM, gap);
    }

    void AddMenu(u32 id) const {
        const UiDropMenuButton button = {UiMenuFaceProc<FACE>, {}};
        FrameCreate(frame, FRAME_STYLE_RELAYOUT_PARENT, id, UiCtlDropMenuProc, &button);
    }
    void OnMenuNotify(const FrameNotify& notify) {
        if (notify.code == UI_MENU_NOTIFY_FILL) {
            FillMenu(notify.childId);
        } else if (notify.childId == MENU_DECK) {
            // The deck filter isn't stored as a preference, so ApplyPreferences won't update this
            // button.
            UpdateMenuButton(MENU_DECK, notify.a.U32());
            NotifyWindows(UI_MSG_SEALED_DECK_FILTER_CHANGED, bool(notify.a));
        } else {
            // Only stores the choice. ApplyPreferences, which handles PrMessageInt, compares the
            // stored values with the current ones and updates the button and the list.
            PrSetInt(notify.childId == MENU_VIEW ? PrIntSkillListViewMode : PrIntSkillListSortMethod, notify.a.S32());
        }
    }
    void FillMenu(u32 menu) const {
        for (const Choice& choice : CHOICES) {
            if (choice.menu != menu)
                continue;
            const UiDropMenuItem item = {choice.value, TextEncodeId(choice.label),
                                         UiMenuFaceProc<FACE, UI_MENU_BUTTON_PLAIN>, choice.icon};
            Send(menu, UI_MENU_ADD, &item);
        }
    }
    void UpdateMenuButton(u32 menu, u32 value) {
        for (const Choice& choice : CHOICES)
            if (choice.menu == menu && choice.value == value && Child(menu)) {
                Send(menu, UI_MENU_SET_STATE, choice.icon);
                UiTipSetText(HFrame(Send(menu, UI_MENU_GET_BUTTON)), TextEncodeId(choice.tip));
            }
    }
    // Updates the list if the player has chosen another grouping or view mode.
    void ApplyPreferences() {
        // Both values are read whichever preference has changed, and the comparisons below skip
        // what is still the same. As u32, a negative value becomes very large, so the range checks
        // reject it as well.
        const u32 grouping = u32(PrGetInt(PrIntSkillListSortMethod)), viewMode = u32(PrGetInt(PrIntSkillListViewMode));
        if (grouping < SKLIST_GROUPING_COUNT && grouping != m_grouping) {
            m_grouping = grouping;
            UpdateMenuButton(MENU_GROUPING, grouping);
            Regroup();
        }
        if (viewMode < SK_VIEW_MODE_COUNT && viewMode != m_shared.viewMode) {
            m_shared.viewMode = viewMode;
            UpdateMenuButton(MENU_VIEW, viewMode);
            // The view mode doesn't affect the groups, so the frames are kept and only updated.
            UpdateAll();
        }
    }

    // Restores the scroll position as soon as the list is long enough for it.
    void RestoreScroll() {
        const CtlViewScroll scroll = CtlViewGetVertScroll(Child(GROUPS));
        // With a maximum of 999 and a page of 300, the last position is 700. A pending 650 is
        // applied, while 800 waits until more entries have frames.
        if (!m_pendingScroll || scroll.maximum - scroll.page + 1 < *m_pendingScroll)
            return;
        const s32 position = *m_pendingScroll;
        // Cleared before the view is moved, so that a notification during the call couldn't
        // restore the position a second time.
        m_pendingScroll.reset();
        CtlViewSetVertScrollPos(Child(GROUPS), position);
    }

    void SetAgent(u32 agent) {
        if (m_shared.agent == agent)
            return;
        m_shared.agent = agent;
        if (Child(CARD))
            Send(CARD, SK_CARD_SET_AGENT, agent);
        // Both an entry's group and the expanded state of groups are looked up by agent, so
        // everything is sorted again.
        Regroup();
    }

    void Add(const SkListEntryRecord& record) {
        // Skill 0 and numbers from SKILL_COUNT on are dropped silently.
        if (!record.skill || record.skill >= SKILL_COUNT)
            return;
        // New entries must go to the end. CreateEntryFrames takes the last m_pendingCount entries
        // to be those without frames.
        m_entries.emplace_back(m_shared, record);
        ++m_pendingCount;
        RegisterMessages({FRAME_MSG_PRE_DRAW});
        // The first entry becomes the selection at once, although it has no frame yet. The parent
        // is notified of it during this call.
        if (m_entries.size() == 1)
            Select(&m_entries.front());
    }
    // There may be hundreds of new entries, so only a few of their UI frames are created each time the screen is
    // redrawn.
    void CreateEntryFrames(u32 maxCount) {
        // Collects the groups, so that each is updated once per batch and not once per entry.
        std::set<HFrame> changedGroups;
        // The entries without frames are at the end.
        auto entry = std::prev(m_entries.end(), s32(m_pendingCount));
        for (u32 createdCount = 0; createdCount < maxCount && m_pendingCount > 0; ++createdCount) {
            changedGroups.insert(CreateEntryFrame(*entry++));
            --m_pendingCount;
        }
        for (HFrame group : changedGroups)
            FrameSendMessage(group, SK_ITEM_UPDATE);
        // This also ends the messages after Clear, which sets the count to 0 but leaves the
        // message registered.
        if (!m_pendingCount)
            FrameUnregisterMessage(frame, FRAME_MSG_PRE_DRAW);
    }
    // Adds the entry's frame to its group, which is created if necessary. Returns the group's frame.
    HFrame CreateEntryFrame(SkListEntryState& entry) {
        SkListGroupState& group = FindOrAddGroup(entry.record.skill);
        // Ids keep counting up, even after Clear or Regroup, so none is used twice in this list
        // before the counter wraps around.
        const u32 id = ++m_lastId;
        entry.frame = CtlFrameListAddItem(SkListGroupGetEntries(group.frame), 0, id, GmCtlSkListEntryProc, &entry);
        // The entry may have been selected before it had a frame, by Add or SelectSkill, or may
        // have lost its frame in Regroup. The scrolling is made up for here.
        if (&entry == m_selected)
            ScrollTo(entry.frame);
        ++group.count;
        return group.frame;
    }
    SkListGroupState& FindOrAddGroup(u32 skill) {
        const auto [key, order, label] = SkListGetGroup(m_grouping, skill, m_shared.agent);
        // If the key exists already, try_emplace leaves the group as it is. A new group gets its
        // expanded state before its frame is created, because the frame receives a pointer to the
        // group.
        const auto [found, isNew] = m_groups.try_emplace(key, m_shared, order, label);
        SkListGroupState& group = found->second;
        if (isNew) {
            group.isExpanded = GmCtlSkListContextIsExpanded(m_shared.agent, {m_kind, m_grouping, key});
            group.frame = CtlFrameListAddItem(Child(GROUPS), 0, key, GmCtlSkListGroupProc, &group);
        }
        return group;
    }

    // Removes the skill's newest entry. If it was selected, selects its successor.
    void Remove(u32 skill) {
        const auto newest = FindNewest(skill);
        if (newest == m_entries.end())
            return;
        // This also brings m_pendingCount to 0, so erasing an entry can't make the count wrong.
        CreateEntryFrames(m_pendingCount);          // the entry and its neighbours may have no frames yet
        // The entry's parent is the group's inner list, and the parent of that is the group's
        // frame, whose child id is the group's key.
        const HFrame groupFrame = FrameGetParent(FrameGetParent(newest->frame));
        // Has to be found before the entry's frame is destroyed, because the search starts from
        // that frame's place in the list.
        const HFrame successor = FindSuccessor(newest->frame, groupFrame);
        const bool wasSelected = m_selected == &*newest;
        FrameDestroy(newest->frame);
        m_entries.erase(newest);
        RemoveFromGroup(FrameGetChildId(groupFrame));
        // Select can't be used here: it would remove the highlight from the old entry, which no
        // longer exists. Without a successor, the selection becomes empty.
        if (wasSelected)
            ReplaceSelection(successor ? FrameGetUserData(successor).Ptr<SkListEntryState>() : nullptr);
    }
    // Returns the skill's last entry, or the end of the list.
    std::list<SkListEntryState>::iterator FindNewest(u32 skill) {
        auto newest = m_entries.end();
        for (auto entry = m_entries.begin(); entry != m_entries.end(); ++entry)
            if (entry->record.skill == skill)
                newest = entry;
        return newest;
    }
    // Returns the entry's neighbour in its group, or else the first entry of a neighbouring group, or 0.
    static HFrame FindSuccessor(HFrame entry, HFrame group) {
        HFrame successor = FindNeighbour(entry);
        if (successor)
            return successor;
        const HFrame neighbouringGroup = FindNeighbour(group);
        // RemoveFromGroup deletes groups that become empty, so a neighbouring group has a first
        // entry to offer.
        if (neighbouringGroup)
            CtlFrameListGetAdjacentItem(SkListGroupGetEntries(neighbouringGroup), CTL_FIRST, 0, &successor, nullptr);
        return successor;
    }
    // Updates the group's count, and removes the group if it is empty.
    void RemoveFromGroup(u32 key) {
        SkListGroupState& group = m_groups.at(key);
        --group.count;
        if (group.count > 0) {
            FrameSendMessage(group.frame, SK_ITEM_UPDATE);
            return;
        }
        // The frame goes first, since it was created with a pointer to the group that `erase`
        // destroys. `group` must not be used after that.
        FrameDestroy(group.frame);
        m_groups.erase(key);
    }

    void ClearGroups() {
        Send(GROUPS, CTL_FRAME_LIST_CLEAR);
        m_groups.clear();
        m_pendingCount = 0;
    }
    void Clear() {
        ClearGroups();
        m_entries.clear();
        if (m_selected)
            ReplaceSelection(nullptr);
    }
    // Sorts all entries into new groups, whose frames are created later.
    void Regroup() {
        m_pendingScroll.reset();                    // it was a position among the previous groups
        ClearGroups();
        // The entries and m_selected survive, so the selection stays the same. The old frames are
        // gone, however, and UpdateAll and Highlight would send messages to them if the handles
        // weren't reset.
        for (SkListEntryState& entry : m_entries)
            entry.frame = 0;
        m_pendingCount = u32(m_entries.size());
        RegisterMessages({FRAME_MSG_PRE_DRAW});
    }
    // Called when the player has clicked on a group's title. Other lists are notified, too.
    void ToggleGroup(u32 key) {
        m_pendingScroll.reset();                    // the player is looking at this group now
        Expand(key, !m_groups.at(key).isExpanded);
        GmCtlSkListContextToggle(m_shared.agent, {m_kind, m_grouping, key});
    }
    // Called when a group has been toggled in any list. If this list has the same groups, expands or collapses that
    // group, too.
    void OnGroupToggled(const SkListGroupMsg& toggled) {
        const auto& [agent, key, isExpanded] = toggled;
        const bool hasSameGroups = agent == m_shared.agent && key.kind == m_kind && key.grouping == m_grouping;
        // The message carries the new state and not a request to flip it, so applying it twice
        // does no harm. Groups that this list doesn't have are skipped, because at() in Expand
        // would throw an exception.
        if (hasSameGroups && m_groups.contains(key.group))
            Expand(key.group, isExpanded);
    }
    void Expand(u32 key, bool isExpanded) {
        m_groups.at(key).isExpanded = isExpanded;
        FrameSendMessage(m_groups.at(key).frame, SK_ITEM_UPDATE);
    }
    void UpdateAll() {
        // Pending entries have no frame to update yet.
        for (const SkListEntryState& entry : m_entries)
            if (entry.frame)
                FrameSendMessage(entry.frame, SK_ITEM_UPDATE);
        for (const auto& [key, group] : m_groups)
            Expand(key, GmCtlSkListContextIsExpanded(m_shared.agent, {m_kind, m_grouping, key}));
    }

    void ScrollTo(HFrame entry) const {
        if (!HasStyle(SK_LIST_NO_SELECTION))
            CtlViewFollow(entry);
    }
    void Highlight(bool isOn) {
        if (!m_selected)
            return;
        // With SK_LIST_NO_SELECTION, an entry is still selected and reported to the parent, but it
        // is never marked.
        m_selected->isHighlighted = isOn && !HasStyle(SK_LIST_NO_SELECTION);
        // The flag is kept in the entry itself, so it isn't lost if the frame doesn't exist yet.
        if (m_selected->frame)
            FrameSendMessage(m_selected->frame, SK_ITEM_UPDATE);
    }
    void SelectSkill(u32 skill) {
        const auto entry = std::ranges::find(m_entries, skill, GetSkill);
        // A skill that isn't in the list leaves the selection as it is.
        if (entry != m_entries.end())
            Select(&*entry);
    }
    void Select(SkListEntryState* entry) {
        // Another click on the selected entry has no effect, and the parent isn't notified again.
        if (entry == m_selected)
            return;
        Highlight(false);
        ReplaceSelection(entry);
    }
    // Doesn't access the entry that was selected, because it may have been removed.
    void ReplaceSelection(SkListEntryState* entry) {
        m_selected = entry;
        ScrollTo(entry ? entry->frame : 0);
        Highlight(true);
        // This is a copy, so it remains valid if the parent reacts to the notification by removing
        // the entry. It ends with this function, so a receiver can't keep the pointer. If nothing
        // is selected, it is an empty record.
        const SkListEntryRecord record = GetSelected();
        if (Child(CARD)) {
            Send(CARD, SK_CARD_SET_SKILL, record.skill);
            Send(CARD, SK_CARD_SET_FLAGS, record.flags);
        }
        FrameNotifyParent(frame, SK_LIST_NOTIFY_SELECTED, &record);
    }

    SkListShared m_shared;
    u32 m_kind = SK_LIST_NO_KIND, m_grouping = SKLIST_GROUP_ATTRIBUTE;
    std::list<SkListEntryState> m_entries;
    u32 m_pendingCount = 0;                         // entries at the end of the list that have no frames yet
    std::map<u32, SkListGroupState> m_groups;       // by key
    SkListEntryState* m_selected = nullptr;
    std::optional<s32> m_pendingScroll;             // scroll position to restore
    u32 m_lastId = 0;
};

}  // namespace

intptr_t GmCtlSkListProc(const FrameMsg& msg, FrameArg a, FrameArg b) { return UiCtlInstance<List>(msg, a, b); }

void SkListAdd(HFrame list, const SkListEntryRecord& entry) { FrameSendMessage(list, SK_LIST_ADD, &entry); }

SkListEntryRecord SkListGetSelected(HFrame list) {
    SkListEntryRecord entry;
    FrameSendMessage(list, SK_LIST_GET_SELECTED, {}, &entry);
    return entry;
}

void SkListSetFlags(HFrame list, u32 skill, u32 flags) {
    // Without this check, a skill that isn't in the list would be added to it.
    if (!FrameSendMessage(list, SK_LIST_COUNT, skill))
        return;
    const bool wasSelected = SkListGetSelected(list).skill == skill;
    // The record isn't changed in place. The new entry goes to the end and waits for a frame like
    // any other. If the old one was selected, its removal moves the selection to a neighbour
    // first, or clears it if there is none.
    FrameSendMessage(list, SK_LIST_REMOVE, skill);
    SkListAdd(list, {skill, flags});
    if (wasSelected)                                // otherwise, another click on "Learn" would buy its neighbour
        FrameSendMessage(list, SK_LIST_SELECT, skill);
}
