#include "Engine/Controls/CtlTextMl.h"
#include "Engine/Graphics/FntColor.h"
#include "Game/Const/ConstTime.h"
#include "Game/Const/ConstTournament.h"
#include "Ui/Controls/UiRowList.h"
#include "Ui/Game/Observe/AtnPages.h"
#include "Ui/UiCtlHelpers.h"

#include <chrono>
#include <cmath>
#include <set>

namespace {

const char16_t* FormatDate(u32 format, u32 seconds) {
    return ConstTimeFormatDate(format, TimeSecondsToFileTime(seconds));
}
const char16_t* FormatTime(u32 seconds) { return ConstTimeFormatTimeOfDay(2, TimeSecondsToFileTime(seconds)); }

const char16_t* FormatWithThreeTexts(u32 text, const char16_t* a, const char16_t* b, const char16_t* c) {
    return TextEncodeIdArgs(text, {{TextCoded1, a}, {TextCoded2, b}, {TextCoded3, c}});
}

// Describes where the tournament is played. For monthly tournaments, the arenas depend on the month: one for the first
// rounds, three for the middle ones, and one for the final. The tournament's times are in seconds since 2001.
const char16_t* FormatArenas(const MsCliTournamentRecord& tournament) {
    static constexpr u32 arenasByMonth[12][5] = {
        {41160, 39732, 10696, 10690, 10666}, {39738, 22084, 22072, 22078, 10696}, {10660, 10666, 41564, 39732, 10690},
        {10702, 41564, 22078, 22084, 39738}, {39738, 22078, 22072, 10690, 10666}, {22066, 22084, 10690, 22078, 39732},
        {10660, 22078, 39732, 41564, 39738}, {10702, 10690, 22072, 10666, 41160}, {41564, 10696, 41160, 22066, 39732},
        {22072, 39732, 22084, 10702, 41564}, {41160, 22078, 10678, 22072, 22084}, {10660, 10696, 10690, 10666, 39732},
    };
    constexpr u32 threeArenas = 88057;
    enum : u32 { DAILY_ARENA_1 = 76871, DAILY_ARENA_2 = 76873, DAILY_ARENA_3 = 76875 };
    constexpr u32 daily = 0;
    if (tournament.kind == daily)
        return FormatWithThreeTexts(tournament.scheduleText, TextEncodeId(DAILY_ARENA_1), TextEncodeId(DAILY_ARENA_2),
                                    TextEncodeId(DAILY_ARENA_3));
    using namespace std::chrono;
    const year_month_day end = floor<days>(sys_days(2001y / January / 1) + seconds(tournament.end));
    const auto getArena = [&](u32 index) { return TextEncodeId(arenasByMonth[u32(end.month()) - 1][index]); };
    return FormatWithThreeTexts(tournament.scheduleText, getArena(0),
                                FormatWithThreeTexts(threeArenas, getArena(1), getArena(2), getArena(3)), getArena(4));
}

// Describes the current state, with its times or its round.
const char16_t* FormatState(const MsCliTournamentRecord& tournament) {
    enum : u32 {
        TEXT_ANNOUNCED = 59861, TEXT_ACCEPTS_ENTRIES = 59862, TEXT_HAS_ENDED = 59879, TEXT_PLAYING = 73510,
        TEXT_BETWEEN_ROUNDS = 73511,
    };
    // The remaining states are those in which a round is being played.
    enum : u32 { ANNOUNCED = 0, ACCEPTS_ENTRIES = 1, BETWEEN_ROUNDS = 4, OVER = 5 };
    switch (tournament.state) {
    case ANNOUNCED:
        return FormatWithThreeTexts(TEXT_ANNOUNCED, FormatTime(tournament.start), FormatDate(1, tournament.start),
                                    FormatTime(tournament.end));
    case ACCEPTS_ENTRIES:
        return TextEncodeIdArgs(TEXT_ACCEPTS_ENTRIES, {{TextCoded1, FormatTime(tournament.thirdTime)},
                                                       {TextCoded2, FormatDate(1, tournament.thirdTime)}});
    case BETWEEN_ROUNDS: return TextEncodeIdArgs(TEXT_BETWEEN_ROUNDS, {{TextCoded1, AtnGetRoundText(tournament)}});
    case OVER: return TextEncodeId(TEXT_HAS_ENDED);
    default: return TextEncodeIdArgs(TEXT_PLAYING, {{TextCoded1, AtnGetRoundText(tournament)}});
    }
}

class CDetail : public CUiPage {
public:
    void OnCreate(FrameArg) override {
        UiStyleText(AddText(TITLE, nullptr, SIZES), UI_FONT_HEADING, UI_COLOR_LABEL);
        for (u32 id = SCHEDULE; id < CHILD_COUNT; ++id)
            FrameCreate(frame, SIZES, id, CtlTextMlProc);
        Refresh({}, {});
    }

    intptr_t SetTournament(FrameArg id, FrameArg) {
        m_id = id.U32();
        return Refresh({}, {});
    }
    // Shows the texts that apply to the tournament. Without a tournament, all are hidden.
    intptr_t Refresh(FrameArg, FrameArg) {
        const MsCliTournamentRecord* tournament = m_id ? MsCliGetTournament(m_id) : nullptr;
        const Texts texts = tournament ? FormatTexts(*tournament) : Texts();
        for (u32 id = 0; id < CHILD_COUNT; ++id) {
            FrameShow(Child(id), texts[id]);
            if (texts[id])
                Send(id, id == TITLE ? u32(CTL_TEXT_SET) : u32(CTL_TEXT_ML_SET), texts[id]);
        }
        Rearrange();
        return 0;
    }
    static constexpr UiMessage<CDetail> MESSAGES[] = {{ATN_SET_TOURNAMENT, &CDetail::SetTournament},
                                                      {UI_MSG_TOURNAMENTS_CHANGED, &CDetail::Refresh}};

private:
    enum : u32 { TITLE, SCHEDULE, STATE, KIND, EXTRA, FEE, CHILD_COUNT };
    using Texts = std::array<const char16_t*, CHILD_COUNT>;         // null: the text doesn't apply

    static Texts FormatTexts(const MsCliTournamentRecord& tournament) {
        enum : u32 {
            TEXT_DAILY = 59856, TEXT_MONTHLY = 61748, TEXT_STATE = 62465, TEXT_EXTRA = 63452, TEXT_FEE = 69946,
        };
        Texts texts = {};
        texts[TITLE] = AtnGetTitle(tournament);
        if (tournament.scheduleText != TextIdNone)
            texts[SCHEDULE] = FormatArenas(tournament);
        texts[STATE] = TextEncodeIdArgs(TEXT_STATE, {{TextCoded1, FormatState(tournament)}});
        texts[KIND] = TextEncodeIdArgs(tournament.kind ? TEXT_MONTHLY : TEXT_DAILY,
                                       {{TextNum1, tournament.kindNumbers[0]}, {TextNum2, tournament.kindNumbers[1]}});
        if (tournament.extraNumber)
            texts[EXTRA] = TextEncodeIdArgs(TEXT_EXTRA, {{TextNum1, tournament.extraNumber}});
        texts[FEE] = TextEncodeIdArgs(TEXT_FEE, {{TextNum1, tournament.namedNumber},
                                                 {TextCoded1, AtnGetFeeName(tournament)}});
        return texts;
    }

    void Arrange(UiPlacer& placer) override {
        for (u32 id = 0; id < CHILD_COUNT; ++id)
            if (placer.Place(Child(id), UiPlacer::STACK_WIDE).height)
                placer.AddGap(MARGINS_TOP, id == SCHEDULE ? FontHeight() : id == TITLE ? 6 : 2);
    }

    u32 m_id = 0;
};

// A tournament in the list. Create parameter: its id.
class CTournamentRow : public CUiPage {
public:
    void OnCreate(FrameArg id) override {
        constexpr u32 textEntered = 65453, lineStyle = CTL_TEXT_SINGLE_LINE | CTL_TEXT_MIDDLE;
        m_id = id.U32();
        UiStyleText(AddText(UI_ROW_TEXT, nullptr, lineStyle), UI_FONT_BODY, {}, FONT_SHADOW_SOFT);
        FrameSetFont(AddText(CHILD_ENTERED, TextEncodeId(textEntered), lineStyle | FRAME_STYLE_RELAYOUT_PARENT),
                     UI_FONT_FAINT);
        Refresh();
    }
    void OnMeasure(const FrameMeasureMsg& measure) override { UiCtlMeasureRow(frame, measure); }

    void Refresh() {
        if (const MsCliTournamentRecord* tournament = MsCliGetTournament(m_id)) {
            CtlTextSetText(Child(UI_ROW_TEXT), AtnGetTitle(*tournament));
            FrameShow(Child(CHILD_ENTERED), MsCliGetTournamentEntryRound(tournament->id));
            FrameInvalidateLayout(frame);
        }
    }
    static constexpr UiMessage<CTournamentRow> MESSAGES[] = {{UI_MSG_TOURNAMENTS_CHANGED, &CTournamentRow::Refresh},
                                                             {UI_MSG_TOURNAMENT_ENTRIES, &CTournamentRow::Refresh}};

private:
    static constexpr u32 CHILD_ENTERED = 2;
    void Arrange(UiPlacer& placer) override {
        placer.AddGap(MARGINS_LEFT | MARGINS_RIGHT, 6);
        placer.Place(Child(CHILD_ENTERED), MARGINS_RIGHT | MARGINS_FULL_HEIGHT | MARGINS_TAKE_WIDTH);
        placer.Place(Child(UI_ROW_TEXT), UI_LAYOUT_FILL);
    }

    u32 m_id = 0;
};
intptr_t AtnTournamentRowProc(const FrameMsg& msg, FrameArg a, FrameArg b) {
    return UiCtlInstanceOn<CTournamentRow>(UiCtlRowProc, msg, a, b);
}

class CListPage : public CUiPage {
public:
    void OnCreate(FrameArg) override {
        enum : u32 { TEXT_CLOSE = 40, TEXT_INTRODUCTION = 59773, TEXT_OPEN = 59774 };
        AddButton(CHILD_CLOSE, TEXT_CLOSE);
        AddButton(CHILD_OPEN, TEXT_OPEN);
        AddText(CHILD_INTRODUCTION, TextEncodeId(TEXT_INTRODUCTION), FRAME_STYLE_RELAYOUT_PARENT);
        AddList(CHILD_LIST, CtlFrameListSelectProc, CTL_FRAME_LIST_SELECT_FIRST | CTL_FRAME_LIST_SELECT_NEXT);
        FrameCreate(frame, FRAME_STYLE_RELAYOUT_PARENT, CHILD_DETAIL, AtnTournamentDetailProc);
        Refresh();
    }
    void OnChildNotify(const FrameNotify& notify) override {
        const auto isFrom = [&](u32 child, u32 code) { return notify.childId == child && notify.code == code; };
        if (isFrom(CHILD_LIST, CTL_FRAME_LIST_NOTIFY_SELECTED) || isFrom(CHILD_LIST, CTL_FRAME_LIST_NOTIFY_DESELECTED))
            ShowSelected();
        if (isFrom(CHILD_CLOSE, CTL_BTN_NOTIFY_CLICK))
            FrameNotifyParent(frame, ATN_NOTIFY_CLOSE);
        else if (isFrom(CHILD_OPEN, CTL_BTN_NOTIFY_CLICK) ||
                 (notify.childId == CHILD_LIST && UiListIsDoubleClick(notify)))
            FrameNotifyParent(frame, ATN_NOTIFY_OPEN, GetSelectedTournament());
    }

    void Refresh() {
        std::set<std::pair<u32, u32>> tournaments;                    // start and id, so that they are sorted by start
        for (u32 cursor = 0; const MsCliTournamentRecord* tournament = MsCliNextTournament(cursor);)
            if (tournament->id)
                tournaments.emplace(tournament->start, tournament->id);
        std::vector<UiRow> rows;
        for (const auto& [start, id] : tournaments)
            rows.push_back({AtnTournamentRowProc, id});
        UiListSetRows(GetList(CHILD_LIST), rows);
        ShowSelected();
    }
    static constexpr UiMessage<CListPage> MESSAGES[] = {{UI_MSG_TOURNAMENTS_CHANGED, &CListPage::Refresh}};

private:
    enum : u32 { CHILD_CLOSE, CHILD_OPEN, CHILD_INTRODUCTION, CHILD_LIST, CHILD_DETAIL };

    u32 GetSelectedTournament() const {           // 0: none
        u32 id = 0;
        CtlFrameListGetSelection(GetList(CHILD_LIST), &id);
        return id;
    }
    void ShowSelected() {
        Enable(CHILD_OPEN, GetSelectedTournament());
        Send(CHILD_DETAIL, ATN_SET_TOURNAMENT, GetSelectedTournament());
        FrameInvalidateLayout(frame);
    }
    // The list is between the introduction and the details of the selected tournament.
    void Arrange(UiPlacer& placer) override {
        const f32 gap = std::ceil(FontHeight() / 2);
        placer.Place(Child(CHILD_INTRODUCTION), UiPlacer::STACK_WIDE);
        placer.PlaceButtons({Child(CHILD_CLOSE), Child(CHILD_OPEN)}, 120);
        placer.AddGap(MARGINS_TOP | MARGINS_BOTTOM, gap);
        HFrame detail = Child(CHILD_DETAIL);
        const FrameSize available = {placer.remaining.Width(), placer.remaining.Height()};
        // Hide the details if they would need more than half of the space.
        if (!placer.isMeasuring)
            FrameShow(detail, FrameGetDesiredSize(detail, available).height <= available.height / 2);
        if (placer.Place(detail, MARGINS_FULL_WIDTH | MARGINS_BOTTOM | MARGINS_TAKE_HEIGHT).height)
            placer.AddGap(MARGINS_BOTTOM, gap);
        placer.Place(Child(CHILD_LIST), UI_LAYOUT_FILL);
    }
};

}  // namespace

const char16_t* AtnGetTitle(const MsCliTournamentRecord& tournament) {
    constexpr u32 textNameAndDay = 61756;
    return TextEncodeIdArgs(textNameAndDay, {{TextCoded1, TextEncodeId(tournament.nameText)},
                                             {TextCoded2, FormatDate(0, tournament.start)}});
}

const char16_t* AtnGetRoundText(const MsCliTournamentRecord& tournament) {
    return ConstTournamentRoundText({tournament.roundTextKind, tournament.roundsPlanned, tournament.currentRound});
}

const char16_t* AtnGetFeeName(const MsCliTournamentRecord& tournament) {
    constexpr u32 nameCount = 32;
    return TextEncodeId(tournament.nameIndex < nameCount ? ConstTournamentGetName(tournament.nameIndex)
                                                         : TextIdUnknown);
}

intptr_t AtnTournamentDetailProc(const FrameMsg& msg, FrameArg a, FrameArg b) {
    return UiCtlInstance<CDetail>(msg, a, b);
}
intptr_t AtnListPageProc(const FrameMsg& msg, FrameArg a, FrameArg b) { return UiCtlInstance<CListPage>(msg, a, b); }
