#include "Engine/Controls/CtlFrameList.h"
#include "Engine/Controls/CtlView.h"
#include "Engine/Frame/FrTip.h"
#include "Game/Client/ChCliCounter.h"
#include "Game/Client/ChCliEvent.h"
#include "Game/Client/ChCliPlayer.h"
#include "Game/Client/ChCliRequest.h"
#include "Game/Client/CharData.h"
#include "Game/Client/MsCli.h"
#include "Game/Const/ConstChar.h"
#include "Game/Const/ConstTitle.h"
#include "Ui/Controls/UiCtlGroupHeader.h"
#include "Ui/Controls/UiCtlProgress.h"
#include "Ui/Controls/UiTip.h"
#include "Ui/Game/Character/AttribPages.h"
#include "Ui/UiCtl.h"
#include "Ui/UiPage.h"
#include "Ui/UiSkin.h"

// The pages for factions and titles: rows with a name and a bar, and separators between them.

namespace {

// The base class of all rows. The child id is the faction or title.
class Row : public CUiPage {
public:
    static constexpr auto Messages() { return UiMessages{On<&Row::Refresh>(FRAME_MSG_CREATED)}; }

    virtual void Refresh() = 0;
    void ShowSeparator(bool isShown) { Show(SEPARATOR, isShown); }

protected:
    enum : u32 { MARK, SEPARATOR, BAR, NAME };
    static constexpr f32 MARK_SIZE = 32;

    u32 Id() const { return FrameGetChildId(frame); }

    void CreateChildren(UiTipObjectFactory tipFactory) {
        FrameSetAlpha(UiIgnoreMouse(FrameCreate(frame, SIZES, SEPARATOR, UiCtlGroupSeparatorProc)), 0.5f);
        UiIgnoreMouse(FrameCreate(frame, SIZES, BAR, UiCtlProgressStyleProc));
        Send(BAR, UI_BAR_SET_STYLE, UI_BAR_RANK);
        AddText(NAME, nullptr, CTL_TEXT_SINGLE_LINE);
        UiTipSetObject(frame, {tipFactory, Id()});
        FrameSetTooltipPlacement(frame, FRAME_TIP_TOP | FRAME_TIP_LEFT, FRAME_TIP_BOTTOM | FRAME_TIP_LEFT,
                                 {MARK_SIZE, 0});
    }
    void ShowBar(u32 value, u32 maximum, const char16_t* caption) {
        Send(BAR, CTL_PROGRESS_SET_MAXIMUM, maximum);
        Send(BAR, CTL_PROGRESS_SET_VALUE, std::min(value, maximum));
        Send(BAR, CTL_PROGRESS_SET_CAPTION, caption);
    }
    // The mark is on the left. Next to it are the name and, below that, the bar.
    void Arrange(UiPlacer& placer) override {
        constexpr f32 gap = 6;
        if (placer.Place(Child(SEPARATOR), UiPlacer::STACK_WIDE).height)
            placer.AddGap(MARGINS_TOP, gap);
        UiPlacer mark = placer;
        mark.remaining = {0, std::max(placer.remaining.top - MARK_SIZE, 0.f), MARK_SIZE, placer.remaining.top};
        mark.Place(Child(MARK), MARGINS_CENTRE);
        placer.AddGap(MARGINS_LEFT, MARK_SIZE + 4);
        f32 heightBesideMark = placer.Place(Child(NAME), UiPlacer::STACK_WIDE).height;
        heightBesideMark += placer.Place(Child(BAR), UiPlacer::STACK_WIDE).height;
        const f32 remainingMarkHeight = std::max(MARK_SIZE - heightBesideMark, 0.f);
        placer.AddGap(MARGINS_TOP, remainingMarkHeight + gap);
    }
};

class Page : public CUiPage {
protected:
    void CreateList() {
        const CtlContent rows = {0, CtlFrameListProc};
        m_rows = FrameCreate(frame, u32(FRAME_STYLE_FILL) | CTL_VIEW_VERTICAL, 0, UiViewProc, &rows);
        FrameAddProc(m_rows, UiWindowFrameProc);
    }
    // Updates all rows. The first visible one has no separator above it.
    void RefreshRows() {
        u32 id = 0;
        HFrame row = 0;
        bool isFirst = true;
        while (CtlFrameListGetAdjacentVisible(m_rows, isFirst ? CTL_FIRST : CTL_NEXT, id, &row, &id)) {
            UiCall(row, &Row::ShowSeparator, !isFirst);
            UiCall(row, &Row::Refresh);
            isFirst = false;
        }
    }

    HFrame m_rows = 0;
};

// Factions

constexpr struct { u32 counter, total, tip, iconFile; } FACTIONS[] = {
    {COUNTER_FACTION_1, COUNTER_FACTION_1_TOTAL, 695, 191406},
    {COUNTER_FACTION_2, COUNTER_FACTION_2_TOTAL, 696, 191408},
    {COUNTER_REWARD, COUNTER_REWARD_TOTAL, 27708, 191412},
    {COUNTER_FACTION_3, COUNTER_FACTION_3_TOTAL, 95124, 369945},
};

class FactionTip : public UiTipObject {
public:
    explicit FactionTip(const UiTipSource& source) : m_faction(source.id) {}
    const char16_t* GetText() override {
        return TextEncodeIdArgs(FACTIONS[m_faction].tip, {{TextNum1, CharCliGetCounter(FACTIONS[m_faction].total)}});
    }
    void CollectEvents(std::vector<u32>& events) override { events.push_back(UI_MSG_COUNTER_CHANGED); }
    bool IsInvalidatedBy(const FrameMsg& msg, FrameArg a, FrameArg) override {
        return msg.message == UI_MSG_COUNTER_CHANGED && UI_MSG_COUNTER_CHANGED.Read(a) == FACTIONS[m_faction].total;
    }

private:
    u32 m_faction;
};

class FactionIcon : public CUiPage {
public:
    void OnCreate(FrameArg file) override { m_file = file.U32(); }
    void OnMeasure(const FrameMeasureMsg& measure) override { *measure.size = measure.Available(); }
    void OnContentBuilt(const FrameContentMsg& content) override {
        if (UiIsBuilding(content, 0))
            UiDrawImage(frame, content.client, m_file, {32, 32}, 0);
    }

private:
    u32 m_file = 0;
};

class FactionRow : public Row {
public:
    void OnCreate(FrameArg) override {
        CreateChildren(UiTipMake<FactionTip>);
        UiIgnoreMouse(FrameCreate(frame, 0, MARK, UiCtlInstance<FactionIcon>, FACTIONS[Id()].iconFile));
        CtlTextSetText(Child(NAME), TextEncodeId(ConstCharGetFactionName(Id())));
        CtlTextSetColor(Child(NAME), UI_COLOR_LABEL);
    }

private:
    void Refresh() override {
        constexpr u32 textOutOf = 31262;
        const u32 points = CharCliGetCounter(FACTIONS[Id()].counter), maximum = CharCliGetServerTotal(Id() + 1);
        ShowBar(points, maximum, TextEncodeIdArgs(textOutOf, {{TextNum1, points}, {TextNum2, maximum}}));
    }
};

class FactionPage : public Page {
public:
    static constexpr auto Messages() {
        return UiMessages{
            On<&FactionPage::Refresh>(UI_MSG_COUNTER_CHANGED, UI_MSG_FACTION_MAXIMUM_1, UI_MSG_FACTION_MAXIMUM_2,
                                      UI_MSG_FACTION_MAXIMUM_3, UI_MSG_FACTION_MAXIMUM_4),
        };
    }

    void OnCreate(FrameArg) override {
        CreateList();
        for (u32 faction = 0; faction < std::size(FACTIONS); ++faction)
            CtlFrameListAddItem(m_rows, 0, faction, UiCtlInstance<FactionRow>);
        Refresh();
    }

    // Three of the factions belong to one continent. They are shown on that continent, and everywhere once the player
    // has earned points with any of them.
    void Refresh() {
        constexpr u32 regionalWorld = 2, regional[] = {0, 1, 3};
        const bool areVisible = MsCliGetMapWorld() == regionalWorld || std::ranges::any_of(regional, [](u32 faction) {
            return CharCliGetCounter(FACTIONS[faction].total) != 0;
        });
        for (u32 faction : regional) {
            const CtlFrameListShow show = {faction, areVisible};
            FrameSendMessage(m_rows, CTL_FRAME_LIST_SHOW, &show);
        }
        RefreshRows();
    }
};

// Titles

// Flags of TitleEntry: the points are tenths of a per cent; the label names the points of the next rank, too.
constexpr u32 TITLE_IN_TENTHS = 0x1, TITLE_SHOWS_GOAL = 0x2;
constexpr u32 NO_NEXT_RANK = ~0u;

bool IsFemale() {
    return CharCliUnpackAppearance(CHAR_SEX, CharCliGetPlayerDefinition(MsCliGetPlayerNumber()).appearance);
}
const char16_t* GetTrackName(u32 track) { return CharCliGetTitleTrackText(track, IsFemale(), true); }
const char16_t* GetTitleName(u32 title) {
    return TextEncodeId(title < TITLE_COUNT ? ConstTitleGetName(title) : TextIdUnknown);
}

struct Progress { u32 value, maximum; };
Progress AttribTitleProgress(const TitleEntry& title) {
    constexpr u32 maxTenths = 1000;                 // 100 per cent
    if (title.flags & TITLE_IN_TENTHS)
        return {std::min(title.points, maxTenths), maxTenths};
    if (title.nextStart == NO_NEXT_RANK || title.nextStart <= title.trackStart)
        return {1, 1};
    return {title.points - std::min(title.points, title.trackStart), title.nextStart - title.trackStart};
}

// Returns true if row `a` comes after row `b`. Completed titles come first, then titles counted in points, then those
// counted in per cent, and those without a rank last. Within each group, the highest rank and the most progress come
// first.
bool AttribTitleCompare(HFrame a, HFrame b) {
    const auto getKey = [](HFrame row) {
        const TitleEntry& title = CharCliGetTitleEntry(FrameGetChildId(row));
        const u32 rank = CharCliGetTitleTrack(title.track).rank;
        const auto [value, maximum] = AttribTitleProgress(title);
        const bool isIncomplete = title.nextStart != NO_NEXT_RANK;
        enum Group : u32 { IN_POINTS, IN_PER_CENT, WITHOUT_RANK };
        Group group = title.flags & TITLE_IN_TENTHS ? IN_PER_CENT : IN_POINTS;
        if (!rank)
            group = WITHOUT_RANK;
        return std::tuple(isIncomplete, group, -s64(rank), -f64(value) / maximum);
    };
    return getKey(a) > getKey(b);
}

class TitleTip : public UiTipObject {
public:
    explicit TitleTip(const UiTipSource& source) : m_title(source.id) {}
    // Returns the name of a title that the player has no points for. For others, returns what the next rank requires.
    const char16_t* GetText() override {
        constexpr u32 textParagraph = 7, textHighest = 27531, textWornFrom = 32619;
        if (!CharCliGetTitleEntryValue(m_title))
            return GetTitleName(m_title);
        const TitleEntry& title = CharCliGetTitleEntry(m_title);
        if (title.nextStart == NO_NEXT_RANK)
            return TextEncodeIdArgs(textHighest,
                                    {{TextEncoded1, GetTrackName(title.track)}, {TextEncoded2, GetTitleName(m_title)}});
        const char16_t* requirements =
            TextEncodeCodedArgs(CharCliGetTitleEntryText(m_title, TitleText::Tooltip),
                                {{TextEncoded1, GetTrackName(title.nextTrack)},
                                 {TextEncoded2, CharCliFormatTitleValue(title.flags, title.nextStart)}});
        const bool hasRank = title.trackStart > 0, canBeWorn = title.track >= title.firstWearableTrack;
        if (!hasRank || canBeWorn)
            return requirements;
        // The current rank can't be worn yet, so also name the first one that can.
        return TextAppendIdArgs(TextAppendId(requirements, textParagraph), textWornFrom,
                                {{TextEncoded1, GetTrackName(title.firstWearableTrack)}});
    }
    void CollectEvents(std::vector<u32>& events) override { events.push_back(UI_MSG_TITLE_CHANGED); }
    bool IsInvalidatedBy(const FrameMsg& msg, FrameArg a, FrameArg) override {
        return msg.message == UI_MSG_TITLE_CHANGED && UI_MSG_TITLE_CHANGED.Read(a) == m_title;
    }

private:
    u32 m_title;
};

class TitleRow : public Row {
public:
    void OnCreate(FrameArg) override {
        CreateChildren(UiTipMake<TitleTip>);
        FrameCreate(frame, CTL_BTN_CHECK | CTL_BTN_NO_LABEL, MARK, UiCtlBtnProc);
        for (HFrame clickable : {frame, Child(MARK)})
            FrameSetDoubleClicks(clickable, FRAME_DOUBLE_CLICKS_IGNORE);    // the second would undo the first
        FrameSetProcFlags(Child(MARK), UiCtlBtnProc, UI_BUTTON_ROUND_MARK, 0);    // one title is worn at a time
    }
    void OnMouseDown(const FrameMouseMsg& mouse) override {
        if (mouse.button == EvtButtonLeft && mouse.inside)
            Send(MARK, CTL_BTN_CLICK);
    }
    void OnChildNotify(const FrameNotify& notify) override {
        if (notify.Is(MARK, CTL_BTN_NOTIFY_CHECKED))
            CharCliSendRequest93(Id());
        else if (notify.Is(MARK, CTL_BTN_NOTIFY_UNCHECKED))
            CharCliSendRequest94();
    }

private:
    void Refresh() override {
        const TitleEntry& title = CharCliGetTitleEntry(Id());
        // A title can only be worn once it has reached a certain rank. The mark shows whether the player wears it.
        const bool canBeWorn = title.track >= title.firstWearableTrack;
        const u32 wornTrack = CharCliGetPlayerGroupValue(MsCliGetPlayerNumber());
        Send(MARK, CTL_BTN_SET_CHECKED, wornTrack == title.track);
        Enable(MARK, canBeWorn);
        FrameShow(Child(MARK), canBeWorn);
        FrameInvalidateLayout(frame);

        const auto [value, maximum] = AttribTitleProgress(title);
        const char16_t* label = CharCliGetTitleEntryText(Id(), TitleText::Label);
        ShowBar(value, maximum, TextEncodeCodedArgs(label, {{TextEncoded1, FormatPoints(title)}}));
        CtlTextSetText(Child(NAME), FormatName(title));
    }

    // Returns the name of the current rank or, if there is none, the name of the title.
    const char16_t* FormatName(const TitleEntry& title) const {
        constexpr u32 textNoRank = 30909;
        if (CharCliGetTitleTrack(title.track).rank)
            return GetTrackName(title.track);
        return TextEncodeIdArgs(textNoRank, {{TextEncoded1, GetTitleName(Id())}});
    }

    // Returns the points. For some titles, they are followed by the number that the next rank needs.
    static const char16_t* FormatPoints(const TitleEntry& title) {
        constexpr u32 textOutOf = 32924;
        if (title.flags & TITLE_IN_TENTHS || !(title.flags & TITLE_SHOWS_GOAL))
            return CharCliFormatTitleValue(title.flags, title.points);
        const u32 goal = title.nextStart == NO_NEXT_RANK ? title.trackStart : title.nextStart;
        return TextEncodeIdArgs(textOutOf, {{TextNum1, title.points}, {TextNum2, goal}});
    }
};

class TitlesPage : public Page {
public:
    static constexpr auto Messages() {
        return UiMessages{
            On<&TitlesPage::Refresh>(UI_MSG_TITLE_CHANGED), On<&TitlesPage::OnWorn>(UI_MSG_PLAYER_TITLE),
        };
    }

    void OnCreate(FrameArg) override {
        CreateList();
        CtlFrameListSetSortFunc(m_rows, AttribTitleCompare);
        Refresh();
    }

    void Refresh() {
        RemoveEmptyRows();
        constexpr u32 noTitle = ~0u;
        u32 cursor = 0;
        for (u32 title = CharCliNextTitleEntry(cursor); title != noTitle; title = CharCliNextTitleEntry(cursor))
            if (!CtlFrameListGetItem(m_rows, title))
                CtlFrameListAddItem(m_rows, 0, title, UiCtlInstance<TitleRow>);
        FrameSendMessage(m_rows, CTL_FRAME_LIST_SORT);
        RefreshRows();
    }
    void OnWorn(const PlayerValueMsg& event) {
        if (event.player == MsCliGetPlayerNumber())
            Refresh();
    }

private:
    // Rows for titles that the server hasn't sent can't be sorted, so remove them before adding others. The value of
    // such a title is 0.
    void RemoveEmptyRows() const {
        std::vector<HFrame> emptyRows;
        CtlForEachChild(CtlViewGetContent(m_rows), [&](HFrame row) {
            if (!CharCliGetTitleEntryValue(FrameGetChildId(row)))
                emptyRows.push_back(row);
        });
        std::ranges::for_each(emptyRows, FrameDestroy);
    }
};

}  // namespace

intptr_t AttribFactionPageProc(const FrameMsg& msg, FrameArg a, FrameArg b) {
    return UiCtlInstance<FactionPage>(msg, a, b);
}
intptr_t AttribTitlesPageProc(const FrameMsg& msg, FrameArg a, FrameArg b) {
    return UiCtlInstance<TitlesPage>(msg, a, b);
}
