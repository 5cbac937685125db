#include "Ui/Game/Quest/QuestPages.h"
#include "Base/rtl/Log.h"
#include "Base/rtl/Str.h"
#include "Engine/Controls/CtlFrameList.h"
#include "Engine/Controls/CtlTextMl.h"
#include "Engine/Graphics/FntColor.h"
#include "Game/Client/ChCliEvent.h"
#include "Game/Client/ChCliMap.h"
#include "Game/Client/ChCliQuest.h"
#include "Game/Const/ConstMission.h"
#include "Ui/Controls/UiCtlMarks.h"
#include "Ui/UiCtlHelpers.h"

namespace {

constexpr u32 TEXT_EMPTY = 1;

// A line for an objective, with an optional bullet. It is grey and struck through once the objective is done. Create
// parameter: Objective.
class CTask : public CUiPage {
public:
    void OnCreate(FrameArg objective) override {
        if (objective.Ref<const Objective>().flags & OBJECTIVE_BULLET)
            FrameCreate(frame, 0, CHILD_BULLET, UiCtlBulletProc);
        FrameCreate(frame, SIZES, CHILD_TEXT, CtlTextMlProc);
        SetObjective(objective.Ref<const Objective>());
    }
    void OnGetInsets(FrameRect& insets) override { insets = {0, 1, 0, 1}; }

    void SetObjective(const Objective& objective) {
        const auto [text, flags] = objective;
        const bool isDone = flags & OBJECTIVE_DONE;
        CtlTextMlSetText(Child(CHILD_TEXT), *text ? text : TextEncodeId(TEXT_EMPTY));
        if (isDone) {
            CtlTextMlSetColor(Child(CHILD_TEXT), UI_COLOR_GREY);
            Send(CHILD_TEXT, CTL_TEXT_ML_SET_EFFECTS, FONT_STRIKEOUT);
        } else {
            CtlTextMlSetColor(Child(CHILD_TEXT), UI_COLOR_TEXT);
            Send(CHILD_TEXT, CTL_TEXT_ML_SET_EFFECTS, 0);
        }
        Send(CHILD_BULLET, UI_BULLET_SET_DONE, isDone);
    }

private:
    enum : u32 { CHILD_BULLET, CHILD_TEXT };
    void Arrange(UiPlacer& placer) override {
        constexpr f32 bulletSize = 10, indent = 14;
        if (Child(CHILD_BULLET)) {
            if (!placer.isMeasuring)              // next to the first line
                FrameSetRect(Child(CHILD_BULLET), {0, placer.remaining.top - (FontHeight() + bulletSize) / 2},
                             {bulletSize + 2, bulletSize});
            placer.AddGap(MARGINS_LEFT, indent);
        }
        placer.Place(Child(CHILD_TEXT), UiPlacer::STACK_WIDE);
    }
};

// Describes where the quest was given, or returns null if that isn't known.
const char16_t* GetLocationText(const QuestDetails& details) {
    enum : u32 { GIVEN_IN = 1126, GIVEN_BY_IN = 1127 };
    const char16_t* map = details.map < MAP_COUNT ? TextEncodeId(ConstMissionGet(details.map).name) : nullptr;
    const bool hasPlace = *details.place;
    if (map && hasPlace)
        return TextEncodeIdArgs(GIVEN_BY_IN, {{TextEncoded1, details.place}, {TextEncoded2, map}});
    if (map || hasPlace)
        return TextEncodeIdArgs(GIVEN_IN, {{TextEncoded1, map ? map : details.place}});
    return nullptr;
}

class CQuestPage : public CUiPage {
public:
    static constexpr auto Messages() {
        return UiMessages{
            On<&CQuestPage::OnDetails>(UI_MSG_QUEST_DETAILS), On<&CQuestPage::OnQuestAdded>(UI_MSG_QUEST_ADDED),
        };
    }

    void OnCreate(FrameArg quest) override {
        m_quest = quest.U32();
        FrameCreate(frame, SIZES, CHILD_TASKS, CtlFrameListProc);
        UiStyleText(AddText(CHILD_LOCATION, nullptr), UI_FONT_BODY, UI_COLOR_LABEL);
        FrameCreate(frame, SIZES, CHILD_DESCRIPTION, CtlTextMlProc);
        FillOrRequestDetails();
    }
    void OnLanguageChanged(const FrameLanguageMsg&) override { Fill(); }
    void OnTextReady(const FrameTextMsg& objective) override {
        Send(CHILD_TASKS, CTL_FRAME_LIST_CLEAR);
        for (const QuestTask& task : QuestParseTasks(objective.text)) {
            const Objective line = {TextEncodePlain(task.text.c_str()),
                                    OBJECTIVE_BULLET | (task.isDone ? u32(OBJECTIVE_DONE) : 0)};
            CtlFrameListAddItem(Child(CHILD_TASKS), 0, 0, UiCtlInstance<CTask>, &line);
        }
    }

    void OnDetails(const QuestMsg& event) {
        if (event.quest == m_quest)
            Fill();
    }
    // Also called when the location of this quest changes, or when its texts have been discarded.
    void OnQuestAdded(const QuestMsg& event) {
        if (event.quest == m_quest)
            FillOrRequestDetails();
    }

private:
    enum : u32 { CHILD_TASKS, CHILD_DESCRIPTION, CHILD_LOCATION };

    void FillOrRequestDetails() {
        if (!Fill())
            CharCliSendQuestChallengeAction(m_quest);
    }
    // Returns false if the quest's strings haven't been received yet.
    bool Fill() {
        QuestDetails details;
        if (!CharCliGetQuestDetails(m_quest, details))
            return false;
        const char16_t* location = GetLocationText(details);
        FrameShow(Child(CHILD_LOCATION), location);
        CtlTextSetText(Child(CHILD_LOCATION), location);
        // The objective is passed to OnTextReady, which splits it into tasks.
        FrameTextSetKeyed(frame, GetTextOrEmpty(details.objective), 0);
        if (!*details.description)
            LogPrintf(LOG_ERROR, "No description text found for challenge %u", m_quest);
        CtlTextMlSetText(Child(CHILD_DESCRIPTION), GetTextOrEmpty(details.description));
        return true;
    }
    static const char16_t* GetTextOrEmpty(const char16_t* text) { return *text ? text : TextEncodeId(TEXT_EMPTY); }

    void Arrange(UiPlacer& placer) override {
        for (u32 id : {CHILD_TASKS, CHILD_LOCATION})
            if (placer.Place(Child(id), UiPlacer::STACK_WIDE).height > 0)
                placer.AddGap(MARGINS_TOP, FontHeight());
        placer.Place(Child(CHILD_DESCRIPTION), UiPlacer::STACK_WIDE);
    }

    u32 m_quest = 0;
};

class CMissionPage : public CUiPage {
public:
    static constexpr auto Messages() {
        return UiMessages{
            On<&CMissionPage::OnObjectiveAdded>(UI_MSG_OBJECTIVE_ADDED),
            On<&CMissionPage::ShowObjective>(UI_MSG_OBJECTIVE_DONE, UI_MSG_OBJECTIVE_TEXT),
        };
    }

    void OnCreate(FrameArg) override {
        // Sort the objectives by their ids, because the server can send them in any order.
        CtlFrameListSetSortFunc(FrameCreate(frame, SIZES, 0, CtlFrameListProc),
                                [](HFrame a, HFrame b) { return FrameGetChildId(a) > FrameGetChildId(b); });
        for (u32 cursor = 0, id; (id = CharCliNextTitledEntry(cursor)) != OBJECTIVE_NONE;)
            ShowObjective(id);
    }

    void OnObjectiveAdded(const ObjectiveMsg& event) { ShowObjective(event.objective); }
    void ShowObjective(u32 id) {
        const Objective objective = CharCliGetTitledEntry(id);
        if (HFrame line = CtlFrameListGetItem(Child(0), id))
            UiCall(line, &CTask::SetObjective, objective);
        else
            CtlFrameListAddItem(Child(0), 0, id, UiCtlInstance<CTask>, &objective);
    }

private:
    void Arrange(UiPlacer& placer) override { placer.Place(Child(0), UiPlacer::STACK_WIDE); }
};

// Removes the marker from the beginning of the text. Returns false if the text doesn't begin with it.
bool SkipMarker(std::u16string_view& text, std::u16string_view marker) {
    if (StrCompareNIW(text.data(), marker.data(), marker.size()) != 0)
        return false;
    text.remove_prefix(marker.size());
    return true;
}

// Removes all markers from the beginning of the text. Returns true if the last one marks a task that is done.
bool SkipTaskMarkers(std::u16string_view& text) {
    bool isDone = false;
    for (;;) {
        if (SkipMarker(text, u"{s}"))
            isDone = false;
        else if (SkipMarker(text, u"{sc}"))
            isDone = true;
        else
            return isDone;
    }
}

}  // namespace

std::vector<QuestTask> QuestParseTasks(const char16_t* objective) {
    std::vector<QuestTask> tasks;
    std::u16string_view remaining = objective;
    for (;;) {
        const bool isDone = SkipTaskMarkers(remaining);
        if (remaining.empty())
            return tasks;
        // A task extends to the next marker. The search skips the first character: a brace there is part of the text,
        // as all markers have been removed.
        const size_t length = std::min(remaining.find('{', 1), remaining.size());
        tasks.push_back({std::u16string(remaining.substr(0, length)), isDone});
        remaining.remove_prefix(length);
    }
}

intptr_t QuestChallengeProc(const FrameMsg& msg, FrameArg a, FrameArg b) {
    return UiCtlInstance<CQuestPage>(msg, a, b);
}
intptr_t QuestMissionProc(const FrameMsg& msg, FrameArg a, FrameArg b) {
    return UiCtlInstance<CMissionPage>(msg, a, b);
}
