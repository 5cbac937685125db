/*
 * Shows the known tournaments as a list sorted by start, with the details of the selected one
 * below. CListPage collects the records, creates a CTournamentRow for each, and sends the selected
 * id to its CDetail child, where 0 means none. Rows and details store only the id and look up the
 * record whenever they refresh, so they hold no pointer to a record that may change. The change
 * event refreshes page, rows and details alike. Requests to close the page or open a tournament go
 * to the parent as notifications.
 */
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

constexpr u32 KIND_DAILY = 0;                       // of a tournament; the others are monthly
enum : u32 { DATE_FOR_TITLE = 0, DATE_FOR_STATE = 1 };      // forms of ConstTimeFormatDate

const char16_t* FormatDate(u32 form, u32 seconds) {
    return ConstTimeFormatDate(form, TimeSecondsToFileTime(seconds));
}
const char16_t* FormatTime(u32 seconds) { return ConstTimeFormatTimeOfDay(2, TimeSecondsToFileTime(seconds)); }

const char16_t* FormatWithThreeTexts(u32 text, const char16_t* a, const char16_t* b, const char16_t* c) {
    return TextEncodeIdArgs(text, {{TextEncoded1, a}, {TextEncoded2, b}, {TextEncoded3, c}});
}

// Returns the month of a time in seconds since 2001, starting from 0.
u32 GetMonth(u32 time) {
    using namespace std::chrono;
    // Rounding down to days drops the time of day. 2678399 is the last second of January 2001 and
    // gives 0; 2678400, exactly 31 days, gives 1 for February.
    const year_month_day date = floor<days>(sys_days(2001y / January / 1) + seconds(time));
    return u32(date.month()) - 1;
}

const char16_t* FormatDailyArenas(u32 scheduleText) {
    enum : u32 { ARENA_1 = 76871, ARENA_2 = 76873, ARENA_3 = 76875 };
    return FormatWithThreeTexts(scheduleText, TextEncodeId(ARENA_1), TextEncodeId(ARENA_2), TextEncodeId(ARENA_3));
}

// In each month, there is one arena for the first rounds, three for the middle ones, and one for the final.
const char16_t* FormatMonthlyArenas(u32 scheduleText, u32 month) {
    // The row is the month from GetMonth, which is always 0 to 11. Column 0 is for the first
    // rounds, 1 to 3 for the middle ones and 4 for the final. For February, that is 39738, then
    // 22084, 22072 and 22078, then 10696.
    static constexpr u32 arenasByMonth[12][5] = {       // their names
        {41160, 39732, 10696, 10690, 10666}, {39738, 22084, 22072, 22078, 10696}, {10660, 10666, 41564, 39732, 10690},
        {10702, 41564, 22078, 22084, 39738}, {39738, 22078, 22072, 10690, 10666}, {22066, 22084, 10690, 22078, 39732},
        {10660, 22078, 39732, 41564, 39738}, {10702, 10690, 22072, 10666, 41160}, {41564, 10696, 41160, 22066, 39732},
        {22072, 39732, 22084, 10702, 41564}, {41160, 22078, 10678, 22072, 22084}, {10660, 10696, 10690, 10666, 39732},
    };
    constexpr u32 threeArenas = 88057;
    const auto getArena = [&](u32 index) { return TextEncodeId(arenasByMonth[month][index]); };
    // The schedule text takes three arguments, so the three middle arenas are first joined into
    // one.
    const char16_t* middleArenas = FormatWithThreeTexts(threeArenas, getArena(1), getArena(2), getArena(3));
    return FormatWithThreeTexts(scheduleText, getArena(0), middleArenas, getArena(4));
}

// Describes where the tournament is played.
const char16_t* FormatArenas(const MsCliTournamentRecord& tournament) {
    if (tournament.kind == KIND_DAILY)
        return FormatDailyArenas(tournament.scheduleText);
    // The month in which the tournament ends counts: one that runs from January 30 to February 2
    // uses the arenas of February.
    return FormatMonthlyArenas(tournament.scheduleText, GetMonth(tournament.end));
}

// Describes the current state, with its times or its round.
const char16_t* FormatState(const MsCliTournamentRecord& tournament) {
    enum : u32 {
        TEXT_ANNOUNCED = 59861, TEXT_ACCEPTS_ENTRIES = 59862, TEXT_HAS_ENDED = 59879, TEXT_PLAYING = 73510,
        TEXT_BETWEEN_ROUNDS = 73511,
    };
    // The remaining states are those in which a round is being played.
    enum : u32 { ANNOUNCED = 0, ACCEPTS_ENTRIES = 1, BETWEEN_ROUNDS = 4, OVER = 5 };
    const u32 start = tournament.start;
    const u32 entryTime = tournament.thirdTime;
    switch (tournament.state) {
    case ANNOUNCED:
        // The start is given with its date, but the end only as a time of day.
        return FormatWithThreeTexts(TEXT_ANNOUNCED, FormatTime(start), FormatDate(DATE_FOR_STATE, start),
                                    FormatTime(tournament.end));
    case ACCEPTS_ENTRIES:
        return TextEncodeIdArgs(TEXT_ACCEPTS_ENTRIES, {{TextEncoded1, FormatTime(entryTime)},
                                                       {TextEncoded2, FormatDate(DATE_FOR_STATE, entryTime)}});
    case BETWEEN_ROUNDS: return TextEncodeIdArgs(TEXT_BETWEEN_ROUNDS, {{TextEncoded1, AtnGetRoundText(tournament)}});
    case OVER: return TextEncodeId(TEXT_HAS_ENDED);
    // Any state without a case of its own ends up here, such as 2 and 3.
    default: return TextEncodeIdArgs(TEXT_PLAYING, {{TextEncoded1, AtnGetRoundText(tournament)}});
    }
}

class CDetail : public CUiPage {
public:
    static constexpr auto Messages() {
        return UiMessages{
            On<&CDetail::SetTournament>(ATN_SET_TOURNAMENT), On<&CDetail::Refresh>(UI_MSG_TOURNAMENTS_CHANGED),
        };
    }

    void OnCreate(FrameArg) override {
        UiStyleText(AddText(TITLE, nullptr), UI_FONT_HEADING, UI_COLOR_LABEL);
        // Relies on TITLE being the first id and CHILD_COUNT the last. The title is a plain text
        // control and the others are markup controls, which is why Refresh sends them different
        // messages.
        for (u32 id = SCHEDULE; id < CHILD_COUNT; ++id)
            FrameCreate(frame, SIZES, id, CtlTextMlProc);
        // m_id is still 0 here, so this hides all children until a tournament is set.
        Refresh();
    }

    void SetTournament(u32 id) {
        m_id = id;
        Refresh();
    }
    // Shows the texts that apply to the tournament. Without a tournament, all are hidden.
    void Refresh() {
        // The lookup can also return null for an id that was valid before. The details then become
        // empty, as they are without a selection.
        const MsCliTournamentRecord* tournament = m_id ? MsCliGetTournament(m_id) : nullptr;
        const Texts texts = tournament ? FormatTexts(*tournament) : Texts();
        for (u32 id = 0; id < CHILD_COUNT; ++id) {
            FrameShow(Child(id), texts[id]);
            // The text only needs to be sent to a visible child. A hidden one gets its new text in
            // the same call that shows it again.
            if (texts[id])
                Send(id, id == TITLE ? u32(CTL_TEXT_SET) : u32(CTL_TEXT_ML_SET), texts[id]);
        }
        Rearrange();
    }

private:
    // The order matters: each value is a child's id, its index in Texts and its position from top
    // to bottom.
    enum : u32 { TITLE, SCHEDULE, STATE, ALLOWED_RATINGS, REQUIRED_POINTS, FEE, CHILD_COUNT };
    using Texts = std::array<const char16_t*, CHILD_COUNT>;         // null: the text doesn't apply

    // Returns the text of each child. A child without one remains empty.
    static Texts FormatTexts(const MsCliTournamentRecord& tournament) {
        enum : u32 {
            TEXT_RATINGS = 59856, TEXT_GUILD_RATINGS = 61748, TEXT_STATE = 62465, TEXT_REQUIRED_POINTS = 63452,
            TEXT_FEE = 69946,
        };
        const u32 ratingsText = tournament.kind == KIND_DAILY ? TEXT_RATINGS : TEXT_GUILD_RATINGS;
        // The first number is the lower limit and the second the upper one.
        const auto [minRating, maxRating] = tournament.kindNumbers;
        const u32 requiredPoints = tournament.extraNumber, fee = tournament.namedNumber;
        Texts texts = {};
        texts[TITLE] = AtnGetTitle(tournament);
        // The schedule is itself a text id that takes the arenas as arguments. Without it, there
        // is no line for them.
        if (tournament.scheduleText != TextIdNone)
            texts[SCHEDULE] = FormatArenas(tournament);
        texts[STATE] = TextEncodeIdArgs(TEXT_STATE, {{TextEncoded1, FormatState(tournament)}});
        texts[ALLOWED_RATINGS] = TextEncodeIdArgs(ratingsText, {{TextNum1, minRating}, {TextNum2, maxRating}});
        // 0 means that no points are required, so the line is left out. A fee of 0, in contrast,
        // is still shown.
        if (requiredPoints)
            texts[REQUIRED_POINTS] = TextEncodeIdArgs(TEXT_REQUIRED_POINTS, {{TextNum1, requiredPoints}});
        texts[FEE] = TextEncodeIdArgs(TEXT_FEE, {{TextNum1, fee}, {TextEncoded1, AtnGetFeeName(tournament)}});
        return texts;
    }

    // Stacks the texts. The gap follows only a child that takes up height, so hidden lines leave
    // no double gaps. It is 6 below the title, a line's height below the schedule and 2 elsewhere.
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
    static constexpr UiBase BASE = {UiCtlRowProc};
    static constexpr auto Messages() {
        return UiMessages{
            On<&CTournamentRow::Refresh>(UI_MSG_TOURNAMENTS_CHANGED, UI_MSG_TOURNAMENT_ENTRIES),
        };
    }

    void OnCreate(FrameArg id) override {
        constexpr u32 textEntered = 65453, lineStyle = CTL_TEXT_SINGLE_LINE | CTL_TEXT_MIDDLE;
        m_id = id.U32();
        UiStyleText(AddText(UI_ROW_TEXT, nullptr, lineStyle), UI_FONT_BODY, {}, FONT_SHADOW_SOFT);
        FrameSetFont(AddText(CHILD_ENTERED, TextEncodeId(textEntered), lineStyle), UI_FONT_FAINT);
        Refresh();
    }
    void OnMeasure(const FrameMeasureMsg& measure) override { UiCtlMeasureRow(frame, measure); }

    // If the record no longer exists, the row keeps its last text. The page replaces its rows on
    // the same change event.
    void Refresh() {
        if (const MsCliTournamentRecord* tournament = MsCliGetTournament(m_id)) {
            CtlTextSetText(Child(UI_ROW_TEXT), AtnGetTitle(*tournament));
            // The round is used as a yes or no: 0 hides the label, and any other round shows it.
            FrameShow(Child(CHILD_ENTERED), MsCliGetTournamentEntryRound(tournament->id));
            FrameInvalidateLayout(frame);
        }
    }

private:
    static constexpr u32 CHILD_ENTERED = 2;
    void Arrange(UiPlacer& placer) override {
        placer.AddGap(MARGINS_LEFT | MARGINS_RIGHT, 6);
        // Placed before the title, which then fills the width that is left. The other way round,
        // the title would take the whole row.
        placer.Place(Child(CHILD_ENTERED), MARGINS_RIGHT | MARGINS_FULL_HEIGHT | MARGINS_TAKE_WIDTH);
        placer.Place(Child(UI_ROW_TEXT), FILL);
    }

    u32 m_id = 0;
};

class CListPage : public CUiPage {
public:
    static constexpr auto Messages() { return UiMessages{On<&CListPage::Refresh>(UI_MSG_TOURNAMENTS_CHANGED)}; }

    void OnCreate(FrameArg) override {
        enum : u32 { TEXT_CLOSE = 40, TEXT_INTRODUCTION = 59773, TEXT_OPEN = 59774 };
        AddButton(CHILD_CLOSE, TEXT_CLOSE);
        AddButton(CHILD_OPEN, TEXT_OPEN);
        AddText(CHILD_INTRODUCTION, TextEncodeId(TEXT_INTRODUCTION));
        AddList(CHILD_LIST, CtlFrameListSelectProc, CTL_FRAME_LIST_SELECT_FIRST | CTL_FRAME_LIST_SELECT_NEXT);
        FrameCreate(frame, FRAME_STYLE_RELAYOUT_PARENT, CHILD_DETAIL, AtnTournamentDetailProc);
        // Must come last, because it uses the list, the button and the details created above.
        Refresh();
    }
    void OnChildNotify(const FrameNotify& notify) override {
        // Losing the selection matters as well: the id is then 0, which disables the open button
        // and empties the details.
        if (notify.Is(CHILD_LIST, CTL_FRAME_LIST_NOTIFY_SELECTED) ||
            notify.Is(CHILD_LIST, CTL_FRAME_LIST_NOTIFY_DESELECTED))
            ShowSelected();
        if (notify.Is(CHILD_CLOSE, CTL_BTN_NOTIFY_CLICK))
            FrameNotifyParent(frame, ATN_NOTIFY_CLOSE);
        else if (notify.Is(CHILD_OPEN, CTL_BTN_NOTIFY_CLICK) ||
                 (notify.childId == CHILD_LIST && UiListIsDoubleClick(notify)))
            FrameNotifyParent(frame, ATN_NOTIFY_OPEN, GetSelectedTournament());
    }

    void Refresh() {
        // The id also keeps apart tournaments that start together: (500, 7) and (500, 3) both
        // stay, with 3 first. With the start alone as the key, one would be lost.
        std::set<std::pair<u32, u32>> tournaments;                    // start and id, so that they are sorted by start
        for (u32 cursor = 0; const MsCliTournamentRecord* tournament = MsCliNextTournament(cursor);)
            if (tournament->id)
                tournaments.emplace(tournament->start, tournament->id);
        std::vector<UiRow> rows;
        for (const auto& [start, id] : tournaments)
            rows.push_back({UiCtlInstance<CTournamentRow>, id});
        UiListSetRows(GetList(CHILD_LIST), rows);
        // Replacing the rows can change or remove the selection, so the button and the details are
        // brought in line with it here.
        ShowSelected();
    }

private:
    enum : u32 { CHILD_CLOSE, CHILD_OPEN, CHILD_INTRODUCTION, CHILD_LIST, CHILD_DETAIL };

    u32 GetSelectedTournament() const {           // 0: none
        // The list may have no selection to write, so the value starts as 0.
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
        constexpr f32 buttonWidth = 120;
        // Rounded up to a whole number: a font height of 15 gives 7.5, which becomes 8.
        const f32 gap = std::ceil(FontHeight() / 2);
        placer.Place(Child(CHILD_INTRODUCTION), UiPlacer::STACK_WIDE);
        placer.PlaceButtons({Child(CHILD_CLOSE), Child(CHILD_OPEN)}, buttonWidth);
        placer.AddGap(MARGINS_TOP | MARGINS_BOTTOM, gap);
        PlaceDetail(placer, gap);
        placer.Place(Child(CHILD_LIST), FILL);
    }
    // Places the details at the bottom. They are hidden if they would need more than half of the space.
    void PlaceDetail(UiPlacer& placer, f32 gap) const {
        const HFrame detail = Child(CHILD_DETAIL);
        const FrameSize available = {placer.remaining.Width(), placer.remaining.Height()};
        // Visibility is decided only when the children are really being placed, since a measuring
        // pass may be given a different space. The desired height is asked for each time, so
        // hidden details come back once there is room. With 300 left, 150 is shown and 151 is
        // hidden.
        if (!placer.isMeasuring) {
            const f32 height = FrameGetDesiredSize(detail, available).height;
            FrameShow(detail, height <= available.height / 2);
        }
        // If nothing was placed, the gap is left out too and the list gets the whole space.
        const FrameSize placedSize = placer.Place(detail, MARGINS_FULL_WIDTH | MARGINS_BOTTOM | MARGINS_TAKE_HEIGHT);
        if (placedSize.height)
            placer.AddGap(MARGINS_BOTTOM, gap);
    }
};

}  // namespace

// Used for both the row and the heading of the details, so that the two always match.
const char16_t* AtnGetTitle(const MsCliTournamentRecord& tournament) {
    constexpr u32 textNameAndDay = 61756;
    return TextEncodeIdArgs(textNameAndDay, {{TextEncoded1, TextEncodeId(tournament.nameText)},
                                             {TextEncoded2, FormatDate(DATE_FOR_TITLE, tournament.start)}});
}

const char16_t* AtnGetRoundText(const MsCliTournamentRecord& tournament) {
    return ConstTournamentRoundText({tournament.roundTextKind, tournament.roundsPlanned, tournament.currentRound});
}

const char16_t* AtnGetFeeName(const MsCliTournamentRecord& tournament) {
    constexpr u32 nameCount = 32;
    // Index 31 is the last one that is looked up. From 32 on, the text for an unknown name is
    // used.
    return TextEncodeId(tournament.nameIndex < nameCount ? ConstTournamentGetName(tournament.nameIndex)
                                                         : TextIdUnknown);
}

intptr_t AtnTournamentDetailProc(const FrameMsg& msg, FrameArg a, FrameArg b) {
    return UiCtlInstance<CDetail>(msg, a, b);
}
intptr_t AtnListPageProc(const FrameMsg& msg, FrameArg a, FrameArg b) { return UiCtlInstance<CListPage>(msg, a, b); }
