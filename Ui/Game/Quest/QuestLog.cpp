#include "Ui/Game/Quest/QuestLog.h"
#include "Base/rtl/Str.h"
#include "Engine/Controls/CtlTextMl.h"
#include "Engine/Controls/CtlView.h"
#include "Engine/Frame/FrTip.h"
#include "Game/Client/ChCliEvent.h"
#include "Game/Client/ChCliMap.h"
#include "Game/Client/ChCliQuest.h"
#include "Game/Client/MsCli.h"
#include "Ui/Controls/UiRowList.h"
#include "Ui/Controls/UiTip.h"
#include "Ui/Game/Map/GmMapHelpers.h"
#include "Ui/Game/Quest/QuestPages.h"
#include "Ui/UiCtl.h"
#include "Ui/UiCtlHelpers.h"
#include "Ui/UiPage.h"
#include "Ui/UiSkin.h"

#include <map>
#include <set>

namespace {

// The id of a quest's row in the list is the quest's number. The mission's row has this id.
constexpr u32 ROW_MISSION = UI_NO_ROW - 1;
bool IsQuest(u32 row) { return row < ROW_MISSION; }

enum QuestLogFlag : u32 {
    QUEST_NAME_MARKED = 0x2, QUEST_LISTED_FIRST = 0x4, QUEST_MUST_STAY = 0x8, QUEST_OF_THIS_MAP = 0x10,
    QUEST_PRIMARY = 0x20, QUEST_OF_CHAPTER = 0x40,
};
u32 GetFlags(u32 row) { return IsQuest(row) ? CharCliGetQuestInfo(row).flags : u32(QUEST_OF_THIS_MAP); }

// The rows are listed in groups.
struct Group {
    u32 id;
    u32 rank;                                     // lower ranks are listed first
    std::u16string title;                         // encoded string
    std::u16string displayedTitle;                // empty until the text is loaded
    u32 GetListId() const { return StrHashW(title.c_str()); }
};
std::set<u32> s_collapsedGroups;                  // collapsed by the player; kept until the program exits

const char16_t* GetThisMapTitle() {
    constexpr u32 textThisMap = 1123;
    const u32 name = MapGetCurrentRecord().name;
    const char16_t* mapName = TextEncodeId(name == TextIdNone ? u32(TextIdUnknown) : name);
    return TextEncodeIdArgs(textThisMap, {{TextEncoded1, mapName}});
}

// Returns the group of a quest or of the mission. Quests of the current map are first, then the primary ones, then
// those of each category.
Group MakeGroup(u32 row) {
    enum : u32 { TEXT_PRIMARY = 1124, TEXT_CATEGORY = 1125, TEXT_CHAPTER = 71288 };
    enum : u32 { RANK_THIS_MAP, RANK_PRIMARY, RANK_CHAPTER, RANK_CATEGORY };
    enum : u32 { ID_THIS_MAP, ID_PRIMARY };       // the ids of the other groups are hashes
    const u32 flags = GetFlags(row);
    if (flags & QUEST_OF_THIS_MAP)
        return {.id = ID_THIS_MAP, .rank = RANK_THIS_MAP, .title = GetThisMapTitle()};
    if (flags & QUEST_PRIMARY)
        return {.id = ID_PRIMARY, .rank = RANK_PRIMARY, .title = TextEncodeId(TEXT_PRIMARY)};
    const char16_t* category = CharCliGetQuestInfo(row).category;
    const u32 id = StrHashW(category);
    if (flags & QUEST_OF_CHAPTER)
        return {.id = id, .rank = RANK_CHAPTER, .title = TextEncodeIdArgs(TEXT_CHAPTER, {{TextEncoded1, category}})};
    return {.id = id, .rank = RANK_CATEGORY, .title = TextEncodeIdArgs(TEXT_CATEGORY, {{TextEncoded1, category}})};
}

const char16_t* GetName(u32 row) {
    constexpr u32 missionText = 1122;
    return IsQuest(row) ? CharCliGetQuestInfo(row).name : TextEncodeId(missionText);
}

class CQuestEntry : public CUiPage {
public:
    static constexpr UiBase BASE = {UiCtlRowProc};
    static constexpr auto Messages() {
        return UiMessages{
            On<&CQuestEntry::OnQuestChanged>(UI_MSG_QUEST_MARKER_MOVED, UI_MSG_QUEST_UPDATED, UI_MSG_QUEST_ADDED),
        };
    }

    void OnCreate(FrameArg row) override {
        m_row = row.U32();
        FrameSetMouseFlags(AddMarkup(UI_ROW_TEXT, nullptr, CTL_TEXT_ML_SINGLE_LINE, u"TxtName"), 0, ~0u);
        ApplyForm(u"GmQuestLog-Entry");
        Refresh();
    }
    void OnMeasure(const FrameMeasureMsg& measure) override {
        if (!HasForm())
            UiCtlMeasureRow(frame, measure);
    }

    void OnQuestChanged(const QuestMsg& event) {
        if (event.quest == m_row)
            Refresh();
    }

private:
    void Refresh() {
        constexpr u32 markedNameText = 1121;
        const char16_t* name = GetName(m_row);
        if (GetFlags(m_row) & QUEST_NAME_MARKED)
            name = TextEncodeIdArgs(markedNameText, {{TextEncoded1, name}});
        CtlTextMlSetText(Child(UI_ROW_TEXT), name);
    }
    void Arrange(UiPlacer& placer) override {
        placer.AddGap(MARGINS_LEFT, 20);
        placer.Place(Child(UI_ROW_TEXT), MARGINS_FULL_WIDTH | MARGINS_CENTRE);
    }

    u32 m_row = 0;
};

class CQuestLog : public CUiPage {
public:
    static constexpr auto Messages() {
        return UiMessages{
            On<&CQuestLog::OnQuestChanged>(UI_MSG_QUEST_ADDED, UI_MSG_QUEST_UPDATED),
            On<&CQuestLog::OnQuestRemoved>(UI_MSG_QUEST_REMOVED),
            On<&CQuestLog::OnObjectiveAdded>(UI_MSG_OBJECTIVE_ADDED),
        };
    }

    void OnCreate(FrameArg) override {
        enum : u32 { TEXT_ABANDON = 1117, TEXT_QUESTS = 1120, TEXT_SUMMARY = 1128 };
        FrameSetProcFlags(AddButton(CHILD_ABANDON, TEXT_ABANDON), UiCtlBtnProc, UI_BUTTON_SLIM, 0);
        AddList(CHILD_LIST, CtlFrameListProc);
        AddTitle(CHILD_LIST_TITLE, TEXT_QUESTS);
        AddTitle(CHILD_DETAILS_TITLE, TEXT_SUMMARY);
        FrameCreate(frame, CTL_VIEW_VERTICAL, CHILD_DETAILS, UiViewProc);

        u32 cursor = 0;
        for (u32 quest = CharCliNextQuestId(cursor); quest != QUEST_NONE; quest = CharCliNextQuestId(cursor))
            AddRow(quest);
        const bool hasMission = HasMission();
        if (hasMission)
            AddRow(ROW_MISSION);
        Select(GetInitialRow(hasMission));
    }

    void OnChildNotify(const FrameNotify& notify) override {
        if (notify.Is(CHILD_ABANDON, CTL_BTN_NOTIFY_CLICK))
            AskWhetherToAbandon();
        else if (notify.Is(CHILD_QUESTION, DLG_MSG_NOTIFY_OK))
            CharCliSendQuestLogAction(FrameGetUserData(notify.frame).U32());    // abandons it
        else if (notify.childId == CHILD_LIST)
            OnListNotify(notify);
    }
    void OnLanguageChanged(const FrameLanguageMsg&) override {
        for (const auto& [id, group] : m_groups)
            RequestTitle(group);
        for (const auto& [row, entry] : m_rows)
            RequestName(row);
    }
    // The name of a quest or the title of a group has been loaded, so the rows can be sorted by it.
    void OnTextReady(const FrameTextMsg& text) override {
        const bool isGroupTitle = text.key >= TITLE_KEYS;
        if (isGroupTitle) {
            const auto group = m_groups.find(u32(text.key - TITLE_KEYS));
            if (group != m_groups.end())
                group->second.displayedTitle = text.text;
        } else {
            const auto row = m_rows.find(u32(text.key));
            if (row != m_rows.end())
                row->second.name = text.text;
        }
        FillLater();
    }
    void OnFrameUpdate(const FramePreDrawMsg&) override {
        FrameUnregisterMessage(frame, FRAME_MSG_PRE_DRAW);
        Fill();
    }

    // Called when a quest is added or changed. The compass switches to a new quest immediately.
    void OnQuestChanged(const QuestMsg& event) {
        const u32 quest = event.quest;
        if (!IsQuest(quest))
            return;
        const bool isNew = !m_rows.contains(quest);
        AddRow(quest);
        if (isNew || CharCliGetCurrentQuest().quest == quest)
            Follow(quest);
        else if (quest == m_detailsRow)
            UpdateAbandonButton();
    }
    void OnQuestRemoved(u32 quest) {
        if (!IsQuest(quest))
            return;
        m_rows.erase(quest);
        FillLater();
        if (Child(CHILD_QUESTION) && FrameGetUserData(Child(CHILD_QUESTION)).U32() == quest)
            Close(CHILD_QUESTION);
        if (quest == m_detailsRow)
            Select(UI_NO_ROW);
    }
    void OnObjectiveAdded() {
        AddRow(ROW_MISSION);
        if (m_detailsRow == UI_NO_ROW)
            Select(ROW_MISSION);
    }

private:
    enum : u32 { CHILD_ABANDON, CHILD_QUESTION, CHILD_LIST = 3, CHILD_LIST_TITLE, CHILD_DETAILS_TITLE, CHILD_DETAILS };

    // Each string is loaded under a key. For a quest's name, that is its row; for a group's title, it is TITLE_KEYS
    // plus the group's id.
    static constexpr uintptr_t TITLE_KEYS = uintptr_t(1) << 32;

    void AddTitle(u32 id, u32 text) {
        const HFrame title = AddText(id, TextEncodeId(text), CTL_TEXT_SINGLE_LINE);
        UiStyleText(title, UI_FONT_HEADING, UI_COLOR_LABEL);
    }
    // The mission is listed if it has an objective.
    static bool HasMission() {
        u32 cursor = 0;
        return CharCliNextTitledEntry(cursor) != OBJECTIVE_NONE;
    }

    void OnListNotify(const FrameNotify& notify) {
        const bool isOtherSelected = UiListUpdateChosen(notify, m_selectedRow);         // updates m_selectedRow
        if (isOtherSelected) {
            if (m_rows.contains(m_selectedRow))   // a removed quest's row is removed a little later
                Follow(m_selectedRow);
            return;
        }
        u32 group;
        bool isOpen;
        if (!UiListIsGroupToggled(notify, group, isOpen))
            return;
        if (isOpen)
            s_collapsedGroups.erase(group);
        else
            s_collapsedGroups.insert(group);
        FillLater();
    }

    void RequestTitle(const Group& group) { FrameTextSetKeyed(frame, group.title.c_str(), TITLE_KEYS + group.id); }
    void RequestName(u32 row) { FrameTextSetKeyed(frame, GetName(row), row); }

    // Returns the row of the active quest or, if there is none, of the mission. That is what the compass leads to.
    static u32 GetInitialRow(bool hasMission) {
        const CurrentQuest active = CharCliGetCurrentQuest();
        if (active.quest && (active.point.IsSet() || !hasMission))
            return active.quest;
        return hasMission ? ROW_MISSION : UI_NO_ROW;
    }

    // Adds or updates a row. Quests of the same category are in one group.
    void AddRow(u32 row) {
        const Group group = MakeGroup(row);
        m_rows[row].group = group.id;
        const auto [entry, isNewGroup] = m_groups.try_emplace(group.id, group);
        if (isNewGroup)
            RequestTitle(entry->second);
        RequestName(row);
        FillLater();
    }

    // Fills the list before the next frame is drawn, because many quests and their strings can arrive at the same time.
    void FillLater() { RegisterMessages({FRAME_MSG_PRE_DRAW}); }
    void RemoveEmptyGroups() {
        std::erase_if(m_groups, [this](const auto& group) {
            return std::ranges::none_of(m_rows, [&](const auto& row) { return row.second.group == group.first; });
        });
    }
    // Updates the list, and highlights the row whose details are shown.
    void Fill() {
        RemoveEmptyGroups();
        std::vector<UiRow> rows;
        const Group* previousGroup = nullptr;
        for (const SortedRow& sorted : GetSortedRows()) {
            const Group& group = m_groups.at(sorted.groupId);
            const bool isOpen = !s_collapsedGroups.contains(group.GetListId());
            if (&group != previousGroup)
                rows.push_back(UiGroupTitle(group.GetListId(), group.title.c_str(), isOpen));
            previousGroup = &group;
            rows.push_back({UiCtlInstance<CQuestEntry>, sorted.row, isOpen});
        }
        UiListSetRows(GetList(CHILD_LIST), rows);
        UiListSelect(GetList(CHILD_LIST), m_selectedRow, m_detailsRow);
    }

    // The rows are sorted by these members, in this order.
    struct SortedRow {
        u32 groupRank;
        std::u16string_view groupTitle;
        u32 groupId;
        bool isListedLater;
        std::u16string_view name;
        u32 row;
        auto operator<=>(const SortedRow&) const = default;
    };
    std::vector<SortedRow> GetSortedRows() const {
        std::vector<SortedRow> sortedRows;
        for (const auto& [row, entry] : m_rows) {
            const Group& group = m_groups.at(entry.group);
            const bool isListedLater = !(GetFlags(row) & QUEST_LISTED_FIRST);
            sortedRows.push_back({group.rank, group.displayedTitle, group.id, isListedLater, entry.name, row});
        }
        std::ranges::sort(sortedRows);
        return sortedRows;
    }

    // Selects a row and shows its details. If the list doesn't contain the row yet, Fill highlights it later.
    void Select(u32 row) {
        UiListSelect(GetList(CHILD_LIST), m_selectedRow, row);      // updates m_selectedRow
        const bool isNew = m_detailsRow != row;
        m_detailsRow = row;
        UpdateAbandonButton();
        if (!isNew)
            return;
        FrameProc detailsProc = nullptr;
        if (IsQuest(row))
            detailsProc = QuestChallengeProc;
        else if (row == ROW_MISSION)
            detailsProc = QuestMissionProc;
        CtlViewCreateContent(Child(CHILD_DETAILS), 0, detailsProc, row);
    }
    // Selects a row, and makes the compass lead to that quest or mission.
    void Follow(u32 row) {
        Select(row);
        if (row == ROW_MISSION)
            CharCliClearCurrentQuest();
        else if (IsQuest(row) && CharCliGetCurrentQuest().quest != row)
            CharCliSetCurrentQuest(row);
    }

    // Some quests can't be abandoned. The tooltip of the disabled button says why. For the current map's quests and the
    // mission, there is no button at all.
    void UpdateAbandonButton() {
        enum : u32 { TEXT_ONLY_IN_OUTPOSTS = 1119, TEXT_NEVER = 73947 };
        const u32 flags = GetFlags(m_detailsRow);
        u32 refusalText = 0;
        if (flags & QUEST_MUST_STAY)
            refusalText = TEXT_NEVER;
        else if (MsCliGetInstanceType() != MS_OUTPOST)
            refusalText = TEXT_ONLY_IN_OUTPOSTS;
        HFrame button = Child(CHILD_ABANDON);
        FrameShow(button, !(flags & QUEST_OF_THIS_MAP));
        FrameEnable(button, !refusalText);
        FrameInvalidateLayout(frame);
        if (!refusalText)
            return FrameClearTooltip(button);
        UiTipSetText(button, TextEncodeId(refusalText));
        FrameSetTooltipPlacement(button, FRAME_TIP_RIGHT, FRAME_TIP_LEFT, {});
    }

    void AskWhetherToAbandon() {
        constexpr u32 questionText = 1118;
        const HFrame box =
            UiAsk(frame, CHILD_QUESTION, TextEncodeId(questionText), UI_ASK_OK_CANCEL | FRAME_STYLE_MODAL);
        FrameSetUserData(box, m_detailsRow);      // the quest that the question is about
    }

    // The list is above the details. Between them is a row with a title and the button for abandoning the quest.
    void Arrange(UiPlacer& placer) override {
        constexpr f32 gap = 4, rowHeight = 26, minButtonWidth = 100, listShare = 0.4f, minListHeight = 80;
        placer.Place(Child(CHILD_LIST_TITLE), UiPlacer::STACK_WIDE);
        placer.AddGap(MARGINS_TOP, gap);
        const f32 listHeight = std::max(placer.remaining.Height() * listShare, minListHeight);
        placer.Place(Child(CHILD_LIST), UiPlacer::STACK_WIDE, {MARGINS_HEIGHT_EXACT, 0, listHeight});
        placer.AddGap(MARGINS_TOP, gap);
        UiPlacer row = placer;
        row.remaining.bottom = std::max(row.remaining.bottom, row.remaining.top - rowHeight);
        row.Place(Child(CHILD_ABANDON), ROW_RIGHT, {MARGINS_WIDTH_MIN, minButtonWidth});
        row.Place(Child(CHILD_DETAILS_TITLE), UiPlacer::ROW);
        placer.AddGap(MARGINS_TOP, rowHeight + gap);
        placer.Place(Child(CHILD_DETAILS), FILL);
    }

    struct Entry {
        u32 group = 0;
        std::u16string name;                      // as displayed; empty until the text is loaded
    };
    std::map<u32, Group> m_groups;
    std::map<u32, Entry> m_rows;
    u32 m_detailsRow = UI_NO_ROW;                 // the row whose details are shown
    u32 m_selectedRow = UI_NO_ROW;                // the same, once the list contains it
};

}  // namespace

intptr_t QuestLogProc(const FrameMsg& msg, FrameArg a, FrameArg b) { return UiCtlInstance<CQuestLog>(msg, a, b); }
