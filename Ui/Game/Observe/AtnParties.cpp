#include "Base/Platform/Pr.h"
#include "Base/rtl/File.h"
#include "Base/rtl/Str.h"
#include "Engine/Controls/CtlDropList.h"
#include "Engine/Controls/CtlView.h"
#include "Engine/Frame/FrTip.h"
#include "Ui/Controls/UiCtlDropMenu.h"
#include "Ui/Controls/UiCtlGroupHeader.h"
#include "Ui/Controls/UiMenuFace.h"
#include "Ui/Controls/UiRowList.h"
#include "Ui/Controls/UiTip.h"
#include "Ui/Game/Observe/AtnPages.h"
#include "Ui/Game/Observe/ObArt.h"
#include "Ui/UiArt.h"
#include "Ui/UiCtl.h"
#include "Ui/UiCtlHelpers.h"
#include "Ui/UiMesh.h"

#include <cmath>
#include <deque>

namespace {

// A tournament accepts entries, then has its first rounds, and finally the rounds in which the losers are eliminated.
enum Stage { STAGE_ENTRIES, STAGE_FIRST_ROUNDS, STAGE_ELIMINATION, STAGE_OVER };
Stage GetStage(const MsCliTournamentRecord& tournament) {
    if (tournament.state == 1)
        return STAGE_ENTRIES;
    if (tournament.currentRound == 0)
        return STAGE_FIRST_ROUNDS;
    return tournament.currentRound >= tournament.roundsPlanned ? STAGE_OVER : STAGE_ELIMINATION;
}

enum Group : u32 { GROUP_ENTRIES, GROUP_ACTIVE, GROUP_ALL };      // all but the first can be collapsed
PrFlag GetCollapsedFlag(u32 group) {
    return group == GROUP_ACTIVE ? PrFlagTournamentActiveClosed : PrFlagTournamentAllClosed;
}
enum Order : u32 { ORDER_PAIRS, ORDER_PLAIN };

// The children of the header and of each row.
enum : u32 { COLUMN_RANK, COLUMN_NAME, COLUMN_SCORE, COLUMN_RESULTS, COLUMN_STATUS, COLUMN_COUNT };
constexpr f32 BRACKET_INDENT = 11;

// Places a row's labels or the header's titles in the same columns. The name gets the space that the others leave.
void PlaceColumns(HFrame frame, UiPlacer& placer) {
    constexpr f32 margin = 4, columnGap = 2;
    constexpr struct { u32 column, side; f32 width; } columns[] = {
        {COLUMN_RANK, MARGINS_LEFT, 40},
        {COLUMN_STATUS, MARGINS_RIGHT, 100},
        {COLUMN_RESULTS, MARGINS_RIGHT, 80},
        {COLUMN_SCORE, MARGINS_RIGHT, 80},
    };
    placer.AddGap(MARGINS_LEFT, BRACKET_INDENT);
    placer.AddGap(MARGINS_LEFT | MARGINS_RIGHT, margin);
    for (const auto& [column, side, width] : columns) {
        const FrameSize placedSize =
            placer.Place(FrameGetChild(frame, column), side | MARGINS_FULL_HEIGHT | MARGINS_TAKE_WIDTH,
                         {MARGINS_WIDTH_EXACT, width});
        if (placedSize.width)
            placer.AddGap(side, columnGap);
    }
    placer.Place(FrameGetChild(frame, COLUMN_NAME), MARGINS_FULL_WIDTH | MARGINS_FULL_HEIGHT);
}
constexpr u32 ColumnStyle(u32 column) {
    return column == COLUMN_NAME ? CTL_TEXT_SINGLE_LINE | CTL_TEXT_MIDDLE : UI_STYLE_CENTRED_LINE;
}

// The titles of the columns. Create parameter: the type of tournament.
class CHeader : public CUiPage {
public:
    void OnCreate(FrameArg kind) override {
        const bool isDaily = !kind;
        AddTitle(COLUMN_RANK, {59851, 61752});
        AddTitle(COLUMN_NAME, isDaily ? Title{59850, 61750} : Title{59849, 61749});
        AddTitle(COLUMN_SCORE, {59853, 61751});
        AddTitle(COLUMN_RESULTS, {59852, 61753});
        AddTitle(COLUMN_STATUS, {61754, 61755});
        FrameCreate(frame, 0, CHILD_LINE, UiCtlGroupSeparatorProc);
    }
    void OnMeasure(const FrameMeasureMsg& measure) override {
        UiCtlMeasureRow(frame, measure);
        measure.size->height += 4;
    }

private:
    static constexpr u32 CHILD_LINE = COLUMN_COUNT;
    struct Title { u32 text, tip; };

    void AddTitle(u32 column, Title title) {
        const HFrame text = AddText(column, TextEncodeId(title.text), ColumnStyle(column));
        UiStyleText(text, UI_FONT_LABEL, UI_COLOR_LABEL);
        FrameSetMouseFlags(text, FRAME_MOUSE_HOVER, 0);
        UiTipSetText(text, TextEncodeId(title.tip), UI_TIP_NARROW);
    }
    void Arrange(UiPlacer& placer) override {
        placer.Place(Child(CHILD_LINE), MARGINS_FULL_WIDTH | MARGINS_BOTTOM | MARGINS_TAKE_HEIGHT);
        PlaceColumns(frame, placer);
    }
};

// Create parameter of CPartyRow
struct PartyRow {
    const MsCliTournamentParty& party;
    AtnListEntry entry;
    Group group;
    Stage stage;
};

class CPartyRow : public CUiPage {
public:
    // Adds a label for each column. Before the first round, parties only have a name.
    void OnCreate(FrameArg param) override {
        const auto& row = param.Ref<const PartyRow>();
        m_entry = row.entry;
        // In the elimination rounds, the results of the first rounds are grey.
        m_isGrey = row.stage == STAGE_ELIMINATION && row.group == GROUP_ALL;
        UiIgnoreMouse(frame);
        AddColumn(COLUMN_NAME, FormatName(row.party, row.stage));
        if (row.stage != STAGE_ENTRIES)
            AddResults(row.party, row.group);
    }
    void OnMeasure(const FrameMeasureMsg& measure) override {
        UiCtlMeasureRow(frame, measure);
        measure.size->height += m_entry.kind == AtnListEntry::ALONE ? 0 : PAIR_GAP;
    }

    // Each row of a pair draws its half of the pair's background and bracket. The gap between two pairs is above the
    // first row and below the second one.
    void OnContentBuilt(const FrameContentMsg& content) override {
        enum : u32 { LAYER_BACKGROUND = 0, LAYER_BRACKET = 2 };
        constexpr f32 margin = 4, bracketWidth = 48;
        if (m_entry.kind == AtnListEntry::ALONE)
            return;
        const bool isFirst = m_entry.kind == AtnListEntry::FIRST_OF_PAIR;
        const f32 bottom = isFirst ? 0 : PAIR_GAP;
        const f32 top = bottom + content.height - PAIR_GAP;
        if (UiIsBuilding(content, LAYER_BACKGROUND)) {
            const auto material = UiMaterialFromColor(m_entry.isOddPair ? 0x20FFFFFF : 0x40FFFFFF);
            FrameAddImageQuad(frame, {margin, bottom, content.width - margin, top}, material.get(), {1, 1}, {},
                              LAYER_BACKGROUND);
        }
        if (UiIsBuilding(content, LAYER_BRACKET)) {
            // The two halves of the bracket are one above the other, at the right edge of the image.
            constexpr ImgSize imageSize = {64, 64};
            constexpr f32 halfHeight = 32, imageLeft = 16;
            const f32 imageTop = isFirst ? 0 : halfHeight;
            FrameAddTextureQuad(frame, {margin, bottom, margin + bracketWidth, top}, FileIdToName(OB_FILE_PAIR_BRACKET),
                                imageSize, {imageLeft, imageTop}, {bracketWidth, halfHeight}, UI_ART_BLEND,
                                UI_ART_TEXTURE, LAYER_BRACKET);
        }
    }

private:
    static constexpr f32 PAIR_GAP = 2;

    void AddColumn(u32 column, const char16_t* text) {
        UiStyleText(AddText(column, text, ColumnStyle(column)), UI_FONT_BODY,
                    m_isGrey ? UI_COLOR_GREY : UI_COLOR_TEXT);
    }
    // Returns the three digits after the decimal point.
    static std::u16string FormatThousandths(u32 thousandths) {
        const std::u16string digits = StrFormatW(u"%03u", thousandths);
        return digits.substr(0, 3);                 // the number comes from the server and may be too large
    }
    void AddResults(const MsCliTournamentParty& party, Group group) {
        enum : u32 { TEXT_SCORE = 59855, TEXT_RESULTS = 59857, TEXT_NO_RANK = 63455 };
        enum : u32 { FIGURES_ACTIVE, FIGURES_ALL };     // indices in `party.figures`
        const TournamentResults& results = party.figures[group == GROUP_ACTIVE ? FIGURES_ACTIVE : FIGURES_ALL];
        const std::u16string fraction = FormatThousandths(results.thousandths);
        const u32 wins = results.wins + results.byes;
        AddColumn(COLUMN_RANK, party.rank ? TextEncodeNumber(party.rank) : TextEncodeId(TEXT_NO_RANK));
        const char16_t* resultsText =
            TextEncodeIdArgs(TEXT_RESULTS, {{TextNum1, wins}, {TextNum2, results.losses}, {TextNum3, results.draws}});
        AddColumn(COLUMN_RESULTS, resultsText);
        const char16_t* score =
            TextEncodeIdArgs(TEXT_SCORE, {{TextNum1, results.points}, {TextStr1, fraction.c_str()}});
        AddColumn(COLUMN_SCORE, score);
        AddColumn(COLUMN_STATUS, GetStatusText(party.status));
    }
    // Returns null if there is no text for the status.
    static const char16_t* GetStatusText(u32 status) {
        static constexpr u32 texts[] = {0,     61760, 61761, 61762, 61763, 63121, 63126,
                                        61764, 61765, 63123, 63122, 0,     63125, 63247};
        const u32 text = status < std::size(texts) ? texts[status] : 0;
        return text ? TextEncodeId(text) : nullptr;
    }

    static const char16_t* FormatName(const MsCliTournamentParty& party, Stage stage) {
        enum : u32 { TEXT_WITH_TAG = 2654, TEXT_SEEDED = 61757, TEXT_UNSEEDED = 64873 };
        const char16_t* name = party.tag.empty()
            ? TextEncodePlain(party.name.c_str())
            : TextEncodeIdArgs(TEXT_WITH_TAG, {{TextStr1, party.name.c_str()}, {TextStr2, party.tag.c_str()}});
        if (party.seed)
            return TextEncodeIdArgs(TEXT_SEEDED, {{TextEncoded1, name}, {TextNum1, party.seed}});
        return stage == STAGE_ENTRIES ? name : TextEncodeIdArgs(TEXT_UNSEEDED, {{TextEncoded1, name}});
    }
    void Arrange(UiPlacer& placer) override {
        if (m_entry.kind != AtnListEntry::ALONE)
            placer.AddGap(m_entry.kind == AtnListEntry::FIRST_OF_PAIR ? MARGINS_TOP : MARGINS_BOTTOM, PAIR_GAP);
        PlaceColumns(frame, placer);
    }

    AtnListEntry m_entry = {};
    bool m_isGrey = false;
};

constexpr UiMenuFace ORDER_FACE = {OB_SORT_BUTTONS, 1, 2, OB_SORT_ICONS};
constexpr struct { u32 icon, name, tip; } ORDERS[] = {{1, 64051, 64052}, {0, 64053, 64054}};

class CViewParties : public CUiPage {
public:
    static constexpr auto Messages() {
        return UiMessages{
            On<&CViewParties::ShowBackButton>(ATN_SHOW_BACK_BUTTON),
            On<&CViewParties::SetTournament>(ATN_SET_TOURNAMENT),
            On<&CViewParties::OnRoundReceived>(UI_MSG_TOURNAMENT_ROUND),
            On<&CViewParties::Refresh>(UI_MSG_TOURNAMENTS_CHANGED),
            On<&CViewParties::OnEntriesChanged>(UI_MSG_TOURNAMENT_ENTRIES),
        };
    }

    void OnCreate(FrameArg) override {
        enum : u32 { TEXT_CLOSE = 40 };
        static constexpr UiDropMenuButton orderButton = {UiMenuFaceProc<ORDER_FACE>, {}};
        FrameCreate(frame, FRAME_STYLE_RELAYOUT_PARENT, CHILD_DETAIL, AtnTournamentDetailProc);
        FrameSetFont(AddText(CHILD_TITLE, nullptr, CTL_TEXT_SINGLE_LINE | CTL_TEXT_MIDDLE), UI_FONT_HEADING);
        FrameCreate(frame, FRAME_STYLE_RELAYOUT_PARENT, CHILD_ROUNDS, UiDropListProc);
        FrameCreate(frame, 0, CHILD_ORDER, UiCtlDropMenuProc, &orderButton);
        AddButton(CHILD_BACK, UI_TEXT_BACK);
        AddButton(CHILD_CLOSE, TEXT_CLOSE);
        // The list and the text are in the same place, each in a view with a border. The text is visible until the
        // parties have arrived.
        AddList(CHILD_LIST, CtlFrameListProc);
        AddList(CHILD_WAITING, CtlTextProc, CTL_TEXT_CENTRE);
    }
    void OnChildNotify(const FrameNotify& notify) override {
        if (notify.Is(CHILD_BACK, CTL_BTN_NOTIFY_CLICK)) {
            FrameNotifyParent(frame, ATN_NOTIFY_OPEN, 0);
        } else if (notify.Is(CHILD_CLOSE, CTL_BTN_NOTIFY_CLICK)) {
            FrameNotifyParent(frame, ATN_NOTIFY_CLOSE);
        } else if (notify.Is(CHILD_ROUNDS, CTL_DROP_LIST_NOTIFY_CHOSEN)) {
            const u32 round = notify.a.U32() + 1;   // the list begins with round 1
            FrameNotifyParent(frame, ATN_NOTIFY_OPEN, m_id, round);
        } else if (notify.Is(CHILD_ORDER, UI_MENU_NOTIFY_FILL)) {
            FillOrderMenu();
        } else if (notify.Is(CHILD_ORDER, UI_MENU_NOTIFY_CHOSEN)) {
            PrSetInt(PrIntAutoTournPartySort, notify.a.U32());
            Refresh();
        } else if (notify.childId == CHILD_LIST) {
            u32 group;
            bool isOpen;
            if (UiListIsGroupToggled(notify, group, isOpen))
                OnGroupToggled(group, isOpen);
        }
    }

    void ShowBackButton(bool isShown) { FrameShow(Child(CHILD_BACK), isShown); }
    void SetTournament(u32 id, u32 round) {
        m_id = id;
        m_round = round;
        m_listedRounds.reset();
        Send(CHILD_DETAIL, ATN_SET_TOURNAMENT, id);
        Refresh();
    }
    void OnRoundReceived(const TournamentRoundMsg& received) {
        if (received.tournament == m_id && received.round == m_round)
            Refresh();
    }
    void OnEntriesChanged() {
        if (const MsCliTournamentRecord* tournament = MsCliGetTournament(m_id))
            ShowRounds(*tournament);
    }
    void Refresh() {
        const MsCliTournamentRecord* tournament = m_id ? MsCliGetTournament(m_id) : nullptr;
        if (!tournament)
            return;
        const Order order = GetOrder();
        Send(CHILD_ORDER, UI_MENU_SET_STATE, ORDERS[order].icon);
        UiTipSetText(Child(CHILD_ORDER), TextEncodeId(ORDERS[order].tip));
        FrameShow(Child(CHILD_ORDER), GetStage(*tournament) != STAGE_ENTRIES && tournament->roundCount);
        ShowTitle(*tournament);
        ShowRounds(*tournament);
        ShowParties(*tournament);
        FrameInvalidateLayout(frame);
    }

private:
    enum : u32 {
        CHILD_DETAIL, CHILD_BACK, CHILD_CLOSE, CHILD_TITLE, CHILD_ROUNDS, CHILD_ORDER, CHILD_LIST, CHILD_WAITING,
    };

    void FillOrderMenu() const {
        for (u32 order : {ORDER_PLAIN, ORDER_PAIRS}) {
            const UiDropMenuItem item = {order, TextEncodeId(ORDERS[order].name),
                                         UiMenuFaceProc<ORDER_FACE, UI_MENU_BUTTON_PLAIN>, ORDERS[order].icon};
            Send(CHILD_ORDER, UI_MENU_ADD, &item);
        }
    }
    void OnGroupToggled(u32 group, bool isOpen) {
        PrSetFlag(GetCollapsedFlag(group), !isOpen);
        if (MsCliGetTournamentRoundParties(m_id, m_round))
            UpdateRows();
        else
            Refresh();                            // the results that are still shown are no longer available
    }

    void ShowTitle(const MsCliTournamentRecord& tournament) {
        enum : u32 { TEXT_ENTRIES = 59858, TEXT_STANDINGS = 59860, TEXT_ROUND = 73505 };
        u32 title = TEXT_ROUND;
        if (tournament.state == 1)
            title = TEXT_ENTRIES;
        else if (tournament.state % 5 == 0)       // not started or over
            title = TEXT_STANDINGS;
        CtlTextSetText(Child(CHILD_TITLE), TextEncodeIdArgs(title, {{TextEncoded1, AtnGetRoundText(tournament)}}));
    }

    // Lists the rounds that the player can choose. Only updates the list if it has changed, because the player may have
    // opened it.
    void ShowRounds(const MsCliTournamentRecord& tournament) {
        constexpr u32 maxRounds = 256;
        const u32 count = std::min(tournament.roundCount, maxRounds);
        const Stage stage = GetStage(tournament);
        const u32 ownRound = MsCliGetTournamentEntryRound(m_id);
        const std::tuple rounds = {count, stage, ownRound};
        if (m_listedRounds == rounds)
            return;
        m_listedRounds = rounds;
        Send(CHILD_ROUNDS, CTL_DROP_LIST_CLEAR);
        for (u32 round = 1; round <= count; ++round) {
            const u32 text = GetRoundText(stage, round == ownRound);
            CtlDropListAddItem(Child(CHILD_ROUNDS), TextEncodeIdArgs(text, {{TextNum1, round}}), round);
        }
        CtlDropListSelectValue(Child(CHILD_ROUNDS), m_round);
        FrameShow(Child(CHILD_ROUNDS), count);
    }
    static u32 GetRoundText(Stage stage, bool isOwnRound) {
        enum : u32 { TEXT_OTHER = 63059, TEXT_OWN = 63060, TEXT_LIST = 63454 };
        if (stage == STAGE_ENTRIES)
            return TEXT_LIST;
        return isOwnRound ? TEXT_OWN : TEXT_OTHER;
    }

    static Order GetOrder() { return PrGetInt(PrIntAutoTournPartySort) ? ORDER_PLAIN : ORDER_PAIRS; }

    // Shows the parties of the round, or that they are still being loaded.
    void ShowParties(const MsCliTournamentRecord& tournament) {
        enum : u32 { TEXT_LOADING_ENTRIES = 61758, TEXT_LOADING_RESULTS = 61759 };
        const MsCliTournamentParties* parties = MsCliGetTournamentRoundParties(m_id, m_round);
        const Stage stage = GetStage(tournament);
        HFrame list = Child(CHILD_LIST);
        FrameShow(list, parties);
        FrameShow(Child(CHILD_WAITING), !parties);
        CtlTextSetText(Child(CHILD_WAITING),
                       TextEncodeId(stage == STAGE_ENTRIES ? TEXT_LOADING_ENTRIES : TEXT_LOADING_RESULTS));
        UiListSetRows(GetList(CHILD_LIST), {});    // recreates the rows, because their text may have changed
        if (!parties)
            return;
        const HFrame header = CtlViewCreateExtra(list, 0, UiCtlInstance<CHeader>, tournament.kind);
        FrameShow(header, stage != STAGE_ENTRIES);
        UpdateRows();
    }
    // Updates the list. Which groups it has depends on the stage of the tournament.
    void UpdateRows() {
        enum : u32 { TEXT_ACTIVE = 73507, TEXT_FINAL = 73508, TEXT_FIRST_ROUNDS = 73509 };
        const bool inPairs = GetOrder() == ORDER_PAIRS;
        RowList list;
        switch (GetStage(*MsCliGetTournament(m_id))) {
        case STAGE_ENTRIES:
            AddGroup(list, GROUP_ENTRIES, 0, false);
            break;
        case STAGE_FIRST_ROUNDS:
            AddGroup(list, GROUP_ACTIVE, TEXT_ACTIVE, inPairs);
            break;
        case STAGE_ELIMINATION:
            AddGroup(list, GROUP_ACTIVE, TEXT_ACTIVE, inPairs);
            AddGroup(list, GROUP_ALL, TEXT_FIRST_ROUNDS, false);
            break;
        case STAGE_OVER:
            AddGroup(list, GROUP_ALL, TEXT_FINAL, inPairs);
            break;
        }
        UiListSetRows(GetList(CHILD_LIST), list.rows);
    }
    struct RowList {
        std::vector<UiRow> rows;
        std::deque<PartyRow> parties;             // the rows have pointers to these, which remain valid in a deque
    };
    // Adds the title and the parties of a group. A group without a title (0) can't be collapsed.
    void AddGroup(RowList& list, Group group, u32 title, bool inPairs) const {
        const MsCliTournamentParties& parties = *MsCliGetTournamentRoundParties(m_id, m_round);
        const Stage stage = GetStage(*MsCliGetTournament(m_id));
        const bool isOpen = !title || !PrGetFlag(GetCollapsedFlag(group));
        const std::vector<AtnListEntry> entries = AtnPlaceParties(parties, group == GROUP_ACTIVE, inPairs);
        if (title && !entries.empty())
            list.rows.push_back(UiGroupTitle(group, TextEncodeId(title), isOpen));
        for (const AtnListEntry& entry : entries) {
            list.parties.push_back({parties[entry.party], entry, group, stage});
            const u32 rowId = u32(list.parties.size());
            list.rows.push_back({UiCtlInstance<CPartyRow>, rowId, isOpen, 0, &list.parties.back()});
        }
    }

    // From the top: the tournament's details, the title, the list of parties, and the buttons.
    void Arrange(UiPlacer& placer) override {
        constexpr f32 buttonWidth = 120;
        const f32 gap = std::ceil(FontHeight() / 2);
        placer.Place(Child(CHILD_DETAIL), UiPlacer::STACK_WIDE);
        placer.PlaceButtons({Child(CHILD_CLOSE), Child(CHILD_BACK)}, buttonWidth);
        placer.AddGap(MARGINS_TOP | MARGINS_BOTTOM, gap);
        PlaceTitleRow(placer);
        placer.Place(Child(CHILD_LIST), FILL);
        placer.Place(Child(CHILD_WAITING), FILL);
    }
    // The title and the controls next to it share a row, which is as high as the list of rounds.
    void PlaceTitleRow(UiPlacer& placer) const {
        constexpr f32 gapBelow = 2, columnGap = 4, roundsWidth = 170;
        const f32 height = FrameGetDesiredSize(Child(CHILD_ROUNDS), {}).height;
        UiPlacer row = placer;
        row.remaining.bottom = std::max(row.remaining.bottom, row.remaining.top - height);
        placer.AddGap(MARGINS_TOP, row.remaining.Height() + gapBelow);
        row.Place(Child(CHILD_ORDER), ROW_RIGHT);
        row.AddGap(MARGINS_RIGHT, columnGap);
        row.Place(Child(CHILD_ROUNDS), ROW_RIGHT, {MARGINS_WIDTH_EXACT, roundsWidth});
        row.Place(Child(CHILD_TITLE), FILL);
    }

    u32 m_id = 0, m_round = 0;
    // The data that the list of rounds was built from: the number of rounds, the stage, and the player's round
    std::optional<std::tuple<u32, Stage, u32>> m_listedRounds;
};

// Returns true if the party and its opponent are a pair: each is the other's opponent, and they haven't both withdrawn.
bool IsInPair(const MsCliTournamentParties& parties, u32 index) {
    constexpr u32 statusWithdrawn = 5;
    const u32 opponent = parties[index].opponent;
    if (opponent >= parties.size() || opponent == index || parties[opponent].opponent != index)
        return false;
    return parties[index].status != statusWithdrawn || parties[opponent].status != statusWithdrawn;
}

}  // namespace

std::vector<AtnListEntry> AtnPlaceParties(const MsCliTournamentParties& parties, bool onlyActive, bool inPairs) {
    std::vector<AtnListEntry> entries;            // first the pairs, then the others
    std::vector<AtnListEntry> unpaired;
    std::vector<bool> isPlaced(parties.size());
    u32 pairCount = 0;
    for (u32 index = 0; index < parties.size(); ++index) {
        if (isPlaced[index] || (onlyActive && !parties[index].isActive))
            continue;
        if (!inPairs || !IsInPair(parties, index)) {
            unpaired.push_back({index});
            continue;
        }
        const u32 opponent = parties[index].opponent;
        const bool isOdd = pairCount % 2 != 0;
        entries.push_back({index, AtnListEntry::FIRST_OF_PAIR, isOdd});
        entries.push_back({opponent, AtnListEntry::SECOND_OF_PAIR, isOdd});
        isPlaced[opponent] = true;
        ++pairCount;
    }
    entries.insert(entries.end(), unpaired.begin(), unpaired.end());
    return entries;
}

intptr_t AtnViewPartiesProc(const FrameMsg& msg, FrameArg a, FrameArg b) {
    return UiCtlInstance<CViewParties>(msg, a, b);
}
