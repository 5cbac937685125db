#include "Ui/Game/Quest/QuestLog.h"
#include "Base/rtl/Str.h"
#include "Engine/Controls/CtlTextMl.h"
#include "Engine/Controls/CtlView.h"
#include "Engine/Controls/DlgMsg.h"
#include "Engine/Frame/FrTip.h"
#include "Game/Client/ChCliEvent.h"
#include "Game/Client/ChCliMap.h"
#include "Game/Client/ChCliQuest.h"
#include "Game/Client/MsCli.h"
#include "Ui/Controls/UiCtlGroupedList.h"
#include "Ui/Controls/UiTip.h"
#include "Ui/Game/Map/GmMapHelpers.h"
#include "Ui/Game/Quest/QuestPages.h"
#include "Ui/UiCtl.h"
#include "Ui/UiCtlHelpers.h"
#include "Ui/UiSkin.h"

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

// The coded titles of the groups that the player has closed, for as long as the program runs.
std::set<std::u16string> s_closedGroups;

UiListGroup GroupOf(u32 row) {
    enum : u32 { THIS_MAP = 1123, PRIMARY = 1124, CATEGORY = 1125, CHAPTER = 71288 };
    const u32 flags = FlagsOf(row);
    UiListGroup group;
    if (flags & QUEST_OF_THIS_MAP) {
        const u32 name = MapGetCurrentRecord().name;
        group = {
            0, 0,
            TextEncodeIdArgs(THIS_MAP, {{TextCoded1, TextEncodeId(name == TextIdNone ? u32(TextIdUnknown) : name)}})};
    } else if (flags & QUEST_PRIMARY) {
        group = {1, 1, TextEncodeId(PRIMARY)};
    } else {
        const char16_t* category = CharCliGetQuestInfo(row).category;
        const bool isChapter = flags & QUEST_OF_CHAPTER;
        group = {StrHashW(category), isChapter ? 2u : 3u,
                 TextEncodeIdArgs(isChapter ? CHAPTER : CATEGORY, {{TextCoded1, category}})};
    }
    group.isOpen = !s_closedGroups.contains(group.title);
    return group;
}

// Its user data tells whether it is listed first.
class CQuestEntry : public CUiPage {
public:
    void OnCreate(FrameArg row) override {
        m_row = row.U32();
        FrameSetMouseFlags(FrameCreate(frame, CTL_TEXT_ML_SINGLE_LINE, UI_ROW_TEXT, CtlTextMlProc), 0, ~0u);
        Refresh();
    }
    void OnChildNotify(const FrameNotify& notify) override {
        if (notify.childId == UI_ROW_TEXT && notify.code == CTL_TEXT_ML_NOTIFY_SHOWN)
            FrameNotifyParent(frame, UI_ROW_NOTIFY_RESORT);
    }
    void OnMeasure(const FrameMeasureMsg& measure) override { UiCtlMeasureRow(frame, measure); }

    void OnChanged(FrameArg a) {
        if (a.Ref<const QuestMsg>().quest == m_row)
            Refresh();
    }
    static constexpr UiMessage<CQuestEntry> MESSAGES[] = {{UI_MSG_QUEST_MARKER_MOVED, &CQuestEntry::OnChanged},
                                                          {UI_MSG_QUEST_ADDED, &CQuestEntry::OnChanged}};

private:
    void Refresh() {
        enum : u32 { MARKED = 1121, MISSION = 1122 };
        const u32 flags = FlagsOf(m_row);
        const char16_t* name = IsQuest(m_row) ? CharCliGetQuestInfo(m_row).name : TextEncodeId(MISSION);
        FrameSetUserData(frame, bool(flags & QUEST_LISTED_FIRST));
        CtlTextMlSetText(Child(UI_ROW_TEXT),
                         flags & QUEST_NAME_MARKED ? TextEncodeIdArgs(MARKED, {{TextCoded1, name}}) : name);
    }
    void Arrange(UiPlacer& placer) override {
        placer.Gap(MARGINS_LEFT, 20);
        placer.Place(Child(UI_ROW_TEXT), MARGINS_FULL_WIDTH | MARGINS_CENTRE);
    }

    u32 m_row = 0;
};
intptr_t QuestEntryProc(const FrameMsg& msg, FrameArg a, FrameArg b) {
    return UiCtlAnswerBase(msg, a, UiCtlRowProc) ? 0 : UiCtlInstance<CQuestEntry>(msg, a, b);
}

bool IsEntryBehind(HFrame a, HFrame b) {
    auto order = [](HFrame entry) {
        TArray<char16_t> name;
        CtlTextMlGetLiteral(FrameGetChild(entry, UI_ROW_TEXT), name);
        return std::pair(!FrameGetUserData(entry), std::u16string(name.begin(), name.end()));
    };
    return order(a) > order(b);
}

class CQuestLog : public CUiPage {
public:
    void OnCreate(FrameArg) override {
        enum : u32 { ABANDON = 1117, QUESTS = 1120, SUMMARY = 1128 };
        FrameSetProcFlags(AddButton(CHILD_ABANDON, ABANDON, SIZES), UiCtlBtnProc, UI_BUTTON_SLIM, 0);
        UiCtlCreateListView(frame, CHILD_LIST, 0, UiCtlGroupedListProc, CtlFromFunction(IsEntryBehind));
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
        if (notify.childId == CHILD_ABANDON && notify.code == CTL_BTN_NOTIFY_CLICK) {
            AskAbandon();
        } else if (notify.childId == CHILD_QUESTION && notify.code == DLG_MSG_NOTIFY_OK) {
            CharCliSendQuestLogAction(FrameGetUserData(notify.frame).U32());
        } else if (notify.childId == CHILD_LIST && notify.code == UI_GROUPED_LIST_NOTIFY_SELECTED) {
            Select(notify.a.U32());
        } else if (notify.childId == CHILD_LIST && notify.code == UI_GROUPED_LIST_NOTIFY_TOGGLED) {
            const auto& group = notify.a.Ref<const UiListGroup>();
            if (group.isOpen)
                s_closedGroups.erase(group.title);
            else
                s_closedGroups.insert(group.title);
        }
    }

    void OnQuest(FrameArg a) {
        if (const u32 quest = a.Ref<const QuestMsg>().quest; IsQuest(quest)) {
            Add(quest);
            Select(quest);
        }
    }
    void OnRemoved(FrameArg quest) {
        if (!IsQuest(quest.U32()))
            return;
        UiGroupedListRemove(Child(CHILD_LIST), quest.U32());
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

    void Add(u32 row) { UiGroupedListAdd(Child(CHILD_LIST), GroupOf(row), row, QuestEntryProc, row); }

    // What is selected is what the compass leads to.
    void Select(u32 row) {
        UiGroupedListSelect(Child(CHILD_LIST), row);
        const bool isNew = std::exchange(m_shown, row) != row;
        UpdateAbandon();
        if (!isNew)
            return;
        CtlViewCreateContent(Child(CHILD_DETAILS), 0,
                             IsQuest(row) ? QuestChallengeProc : row == ROW_MISSION ? QuestMissionProc : nullptr, row);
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
        enum : u32 { OK = 23, CANCEL = 24, QUESTION = 1118 };
        Close(CHILD_QUESTION);
        HFrame box = FrameCreate(frame, DLG_MSG_HAS_OK | DLG_MSG_HAS_CANCEL | DLG_MSG_ICON_2, CHILD_QUESTION,
                                 UiDlgFrameProc, TextEncodeId(QUESTION));
        FrameAddProc(box, UiCtlDlgProc);
        FrameSetUserData(box, m_shown);
        FrameSendMessage(box, DLG_MSG_LABEL_OK, TextEncodeId(OK));
        FrameSendMessage(box, DLG_MSG_LABEL_CANCEL, TextEncodeId(CANCEL));
    }

    void Arrange(UiPlacer& placer) override {
        constexpr f32 gap = 4, row = 26;
        placer.Place(Child(CHILD_LIST_TITLE), UiPlacer::STACK_WIDE);
        placer.Gap(MARGINS_TOP, gap);
        placer.Place(Child(CHILD_LIST), UiPlacer::STACK_WIDE,
                     {MARGINS_HEIGHT_EXACT, 0, std::max(placer.left.Height() * 0.4f, 80.f)});
        placer.Gap(MARGINS_TOP, gap);
        UiPlacer line = placer;
        line.left.bottom = std::max(line.left.bottom, line.left.top - row);
        line.Place(Child(CHILD_ABANDON), MARGINS_RIGHT | MARGINS_CENTRE | MARGINS_TAKE_WIDTH,
                   {MARGINS_WIDTH_AT_LEAST, 100});
        line.Place(Child(CHILD_DETAILS_TITLE), UiPlacer::ROW);
        placer.Gap(MARGINS_TOP, row + gap);
        placer.Place(Child(CHILD_DETAILS), UI_PLACE_FILL);
    }

    u32 m_shown = UI_NO_ROW;
};

}  // namespace

intptr_t QuestLogProc(const FrameMsg& msg, FrameArg a, FrameArg b) { return UiCtlInstance<CQuestLog>(msg, a, b); }
