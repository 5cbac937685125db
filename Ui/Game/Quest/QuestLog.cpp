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

// The rows of the list have the numbers of their quests, and the mission has this one.
constexpr u32 ROW_MISSION = UI_NO_ROW - 1;
bool IsQuest(u32 row) { return row < ROW_MISSION; }

enum QuestLogFlag : u32 {
    QUEST_NAME_MARKED = 0x2, QUEST_LISTED_FIRST = 0x4, QUEST_MUST_STAY = 0x8, QUEST_OF_THIS_MAP = 0x10,
    QUEST_PRIMARY = 0x20, QUEST_OF_CHAPTER = 0x40,
};
u32 FlagsOf(u32 row) { return IsQuest(row) ? CharCliGetQuestInfo(row).flags : u32(QUEST_OF_THIS_MAP); }

struct Group {
    u32 id, rank;
    std::u16string title, shown;                  // coded, and as it reads once it has come
    u32 ListId() const { return StrHashW(title.c_str()); }
};
std::set<u32> s_closedGroups;                     // by the player, for as long as the program runs

Group GroupOf(u32 row) {
    enum : u32 { THIS_MAP = 1123, PRIMARY = 1124, CATEGORY = 1125, CHAPTER = 71288 };
    const u32 flags = FlagsOf(row);
    if (flags & QUEST_OF_THIS_MAP) {
        const u32 name = MapGetCurrentRecord().name;
        return {0, 0, TextEncodeIdArgs(
                          THIS_MAP, {{TextCoded1, TextEncodeId(name == TextIdNone ? u32(TextIdUnknown) : name)}})};
    }
    if (flags & QUEST_PRIMARY)
        return {1, 1, TextEncodeId(PRIMARY)};
    const bool isChapter = flags & QUEST_OF_CHAPTER;
    const char16_t* category = CharCliGetQuestInfo(row).category;
    return {StrHashW(category), isChapter ? 2u : 3u,
            TextEncodeIdArgs(isChapter ? CHAPTER : CATEGORY, {{TextCoded1, category}})};
}

const char16_t* NameOf(u32 row) {
    constexpr u32 mission = 1122;
    return IsQuest(row) ? CharCliGetQuestInfo(row).name : TextEncodeId(mission);
}

class CQuestEntry : public CUiPage {
public:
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

    void OnChanged(FrameArg a) {
        if (a.Ref<const QuestMsg>().quest == m_row)
            Refresh();
    }
    static constexpr UiMessage<CQuestEntry> MESSAGES[] = {{UI_MSG_QUEST_MARKER_MOVED, &CQuestEntry::OnChanged},
                                                          {UI_MSG_QUEST_UPDATED, &CQuestEntry::OnChanged},
                                                          {UI_MSG_QUEST_ADDED, &CQuestEntry::OnChanged}};

private:
    void Refresh() {
        constexpr u32 marked = 1121;
        const char16_t* name = NameOf(m_row);
        CtlTextMlSetText(Child(UI_ROW_TEXT), FlagsOf(m_row) & QUEST_NAME_MARKED
                                                 ? TextEncodeIdArgs(marked, {{TextCoded1, name}}) : name);
    }
    void Arrange(UiPlacer& placer) override {
        placer.AddGap(MARGINS_LEFT, 20);
        placer.Place(Child(UI_ROW_TEXT), MARGINS_FULL_WIDTH | MARGINS_CENTRE);
    }

    u32 m_row = 0;
};
intptr_t QuestEntryProc(const FrameMsg& msg, FrameArg a, FrameArg b) {
    return UiCtlInstanceOn<CQuestEntry>(UiCtlRowProc, msg, a, b);
}

class CQuestLog : public CUiPage {
public:
    void OnCreate(FrameArg) override {
        enum : u32 { ABANDON = 1117, QUESTS = 1120, SUMMARY = 1128 };
        FrameSetProcFlags(AddButton(CHILD_ABANDON, ABANDON, SIZES), UiCtlBtnProc, UI_BUTTON_SLIM, 0);
        AddList(CHILD_LIST, CtlFrameListProc);
        for (const auto& [id, text] : {std::pair{CHILD_LIST_TITLE, QUESTS}, {CHILD_DETAILS_TITLE, SUMMARY}})
            UiStyleText(AddText(id, TextEncodeId(text), CTL_TEXT_SINGLE_LINE | SIZES), UI_FONT_HEADING, UI_COLOR_LABEL);
        FrameCreate(frame, CTL_VIEW_VERTICAL, CHILD_DETAILS, UiViewProc);

        for (u32 cursor = 0, quest; (quest = CharCliNextQuestId(cursor)) != QUEST_NONE;)
            Add(quest);
        u32 cursor = 0;
        const bool hasMission = CharCliNextTitledEntry(cursor) != OBJECTIVE_NONE;
        if (hasMission)
            Add(ROW_MISSION);
        const CurrentQuest active = CharCliGetCurrentQuest();
        Select(active.quest && (active.point.IsSet() || !hasMission) ? active.quest
               : hasMission                                          ? ROW_MISSION
                                                                     : UI_NO_ROW);
    }

    void OnChildNotify(const FrameNotify& notify) override {
        u32 group;
        bool isOpen;
        if (notify.childId == CHILD_ABANDON && notify.code == CTL_BTN_NOTIFY_CLICK) {
            AskAbandon();
        } else if (notify.childId == CHILD_QUESTION && notify.code == DLG_MSG_NOTIFY_OK) {
            CharCliSendQuestLogAction(FrameGetUserData(notify.frame).U32());
        } else if (notify.childId == CHILD_LIST && UiListIsChosen(notify, m_selected)) {
            if (m_rows.contains(m_selected))      // its row goes a little later than the quest
                Follow(m_selected);
        } else if (notify.childId == CHILD_LIST && UiListIsGroupToggled(notify, group, isOpen)) {
            if (isOpen)
                s_closedGroups.erase(group);
            else
                s_closedGroups.insert(group);
            Refill();
        }
    }
    void OnLanguageChanged(const FrameLanguageMsg&) override {
        for (const auto& [id, group] : m_groups)
            AskTitle(group);
        for (const auto& [row, entry] : m_rows)
            AskName(row);
    }
    void OnTextReady(const FrameTextMsg& text) override {
        const bool isTitle = text.key >= TITLE_KEYS;
        if (const auto group = m_groups.find(u32(text.key)); isTitle && group != m_groups.end())
            group->second.shown = text.text;
        if (const auto row = m_rows.find(u32(text.key)); !isTitle && row != m_rows.end())
            row->second.name = text.text;
        Refill();
    }
    void OnFrameUpdate(const FramePreDrawMsg&) override {
        FrameUnregisterMessage(frame, FRAME_MSG_PRE_DRAW);
        Fill();
    }

    void OnQuest(FrameArg a) {
        const u32 quest = a.Ref<const QuestMsg>().quest;
        if (!IsQuest(quest))
            return;
        const bool isNew = !m_rows.contains(quest);
        Add(quest);
        if (isNew || CharCliGetCurrentQuest().quest == quest)
            Follow(quest);
        else if (quest == m_shown)
            UpdateAbandon();
    }
    void OnRemoved(FrameArg quest) {
        if (!IsQuest(quest.U32()))
            return;
        m_rows.erase(quest.U32());
        Refill();
        if (Child(CHILD_QUESTION) && FrameGetUserData(Child(CHILD_QUESTION)).U32() == quest.U32())
            Close(CHILD_QUESTION);
        if (quest.U32() == m_shown)
            Select(UI_NO_ROW);
    }
    void OnObjective() {
        Add(ROW_MISSION);
        if (m_shown == UI_NO_ROW)
            Select(ROW_MISSION);
    }
    static constexpr UiMessage<CQuestLog> MESSAGES[] = {
        {UI_MSG_QUEST_ADDED, &CQuestLog::OnQuest}, {UI_MSG_QUEST_UPDATED, &CQuestLog::OnQuest},
        {UI_MSG_QUEST_REMOVED, &CQuestLog::OnRemoved}, {UI_MSG_OBJECTIVE_ADDED, &CQuestLog::OnObjective},
    };

private:
    enum : u32 { CHILD_ABANDON, CHILD_QUESTION, CHILD_LIST = 3, CHILD_LIST_TITLE, CHILD_DETAILS_TITLE, CHILD_DETAILS };

    static constexpr uintptr_t TITLE_KEYS = uintptr_t(1) << 32;        // + a group, among those of the rows' names

    void AskTitle(const Group& group) { FrameTextSetKeyed(frame, group.title.c_str(), TITLE_KEYS + group.id); }
    void AskName(u32 row) { FrameTextSetKeyed(frame, NameOf(row), row); }

    // Quests of one category are one group, whose title is that of the first of them.
    void Add(u32 row) {
        const Group group = GroupOf(row);
        m_rows[row].group = group.id;
        if (const auto [known, isNew] = m_groups.try_emplace(group.id, group); isNew)
            AskTitle(known->second);
        AskName(row);
        Refill();
    }

    // Once before the next picture, for many quests and their texts can come at the same time.
    void Refill() { RegisterMessages({FRAME_MSG_PRE_DRAW}); }
    void Fill() {
        std::erase_if(m_groups, [this](const auto& group) {
            return std::ranges::none_of(m_rows, [&](const auto& row) { return row.second.group == group.first; });
        });
        std::vector<std::tuple<u32, std::u16string_view, u32, bool, std::u16string_view, u32>> order;
        for (const auto& [row, entry] : m_rows) {
            const Group& group = m_groups.at(entry.group);
            order.emplace_back(group.rank, group.shown, group.id, !(FlagsOf(row) & QUEST_LISTED_FIRST), entry.name,
                               row);
        }
        std::ranges::sort(order);
        std::vector<UiRow> rows;
        const Group* last = nullptr;
        for (const auto& place : order) {
            const u32 row = std::get<5>(place);
            const Group& group = m_groups.at(m_rows.at(row).group);
            const bool isOpen = !s_closedGroups.contains(group.ListId());
            if (std::exchange(last, &group) != &group)
                rows.push_back(UiGroupTitle(group.ListId(), group.title.c_str(), isOpen));
            rows.push_back({QuestEntryProc, row, isOpen});
        }
        UiListSetRows(GetList(CHILD_LIST), rows);
        UiListSelect(GetList(CHILD_LIST), m_selected, m_shown);
    }

    void Select(u32 row) {
        UiListSelect(GetList(CHILD_LIST), m_selected, row);
        const bool isNew = std::exchange(m_shown, row) != row;
        UpdateAbandon();
        if (isNew)
            CtlViewCreateContent(Child(CHILD_DETAILS), 0,
                                 IsQuest(row) ? QuestChallengeProc : row == ROW_MISSION ? QuestMissionProc : nullptr,
                                 row);
    }
    // The compass leads to what the player selects, and to what is new.
    void Follow(u32 row) {
        Select(row);
        if (row == ROW_MISSION)
            CharCliClearCurrentQuest();
        else if (IsQuest(row) && CharCliGetCurrentQuest().quest != row)
            CharCliSetCurrentQuest(row);
    }

    void UpdateAbandon() {
        enum : u32 { ONLY_IN_OUTPOSTS = 1119, NEVER = 73947 };
        const u32 flags = FlagsOf(m_shown);
        const u32 refusal = flags & QUEST_MUST_STAY                ? NEVER
                            : MsCliGetInstanceType() != MS_OUTPOST ? ONLY_IN_OUTPOSTS
                                                                   : 0u;
        HFrame button = Child(CHILD_ABANDON);
        FrameShow(button, !(flags & QUEST_OF_THIS_MAP));
        FrameEnable(button, !refusal);
        FrameInvalidateLayout(frame);
        if (!refusal)
            return FrameClearTooltip(button);
        UiTipSetText(button, TextEncodeId(refusal));
        FrameSetTooltipPlacement(button, FRAME_TIP_RIGHT, FRAME_TIP_LEFT, {});
    }

    void AskAbandon() {
        constexpr u32 reallyAbandon = 1118;
        FrameSetUserData(
            UiAsk(frame, CHILD_QUESTION, TextEncodeId(reallyAbandon), UI_ASK_OK_CANCEL | FRAME_STYLE_MODAL), m_shown);
    }

    void Arrange(UiPlacer& placer) override {
        constexpr f32 gap = 4, row = 26;
        placer.Place(Child(CHILD_LIST_TITLE), UiPlacer::STACK_WIDE);
        placer.AddGap(MARGINS_TOP, gap);
        placer.Place(Child(CHILD_LIST), UiPlacer::STACK_WIDE,
                     {MARGINS_HEIGHT_EXACT, 0, std::max(placer.remaining.Height() * 0.4f, 80.f)});
        placer.AddGap(MARGINS_TOP, gap);
        UiPlacer line = placer;
        line.remaining.bottom = std::max(line.remaining.bottom, line.remaining.top - row);
        line.Place(Child(CHILD_ABANDON), MARGINS_RIGHT | MARGINS_CENTRE | MARGINS_TAKE_WIDTH,
                   {MARGINS_WIDTH_MIN, 100});
        line.Place(Child(CHILD_DETAILS_TITLE), UiPlacer::ROW);
        placer.AddGap(MARGINS_TOP, row + gap);
        placer.Place(Child(CHILD_DETAILS), UI_LAYOUT_FILL);
    }

    struct Entry {
        u32 group = 0;
        std::u16string name;                      // as it reads
    };
    std::map<u32, Group> m_groups;
    std::map<u32, Entry> m_rows;
    u32 m_selected = UI_NO_ROW, m_shown = UI_NO_ROW;
};

}  // namespace

intptr_t QuestLogProc(const FrameMsg& msg, FrameArg a, FrameArg b) { return UiCtlInstance<CQuestLog>(msg, a, b); }
