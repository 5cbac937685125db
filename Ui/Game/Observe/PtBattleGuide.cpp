/*
 * Shows the battles that a party can join from the current outpost, and sends the request to join
 * one. The parties on the map are filtered by FindBattleInfo, sorted, and turned into rows whose
 * ids are party ids. The window remembers only the id of the selected party and looks the party up
 * again for each action, so a party that disappears simply leaves nothing selected. A changed
 * selection or password passes through UpdateControls, which decides what can be clicked and
 * stores the battle type in the game context. The next window starts from that type and from the
 * stored password.
 */
#include "Ui/Game/Observe/PtBattleGuide.h"
#include "Base/rtl/Str.h"
#include "Engine/Controls/CtlEdit.h"
#include "Engine/Controls/CtlTextMl.h"
#include "Game/Client/ChCliEvent.h"
#include "Game/Client/MsCliMatch.h"
#include "Game/Const/ConstMission.h"
#include "Ui/Controls/UiRowList.h"
#include "Ui/Game/GmContext.h"
#include "Ui/Game/GmViewEvent.h"
#include "Ui/Game/Observe/AtnPages.h"
#include "Ui/Game/Observe/ObArt.h"
#include "Ui/Game/Party/PtUtil.h"
#include "Ui/UiCtl.h"
#include "Ui/UiPage.h"
#include "Ui/UiSkin.h"

#include <cmath>

namespace {

// Values of MapParty::battleType that need special treatment. BATTLE_NONE has no entry in
// BATTLE_INFOS and stands for an empty selection.
enum BattleType : u32 {
    BATTLE_WITH_PASSWORD = 3, BATTLE_TOURNAMENT_ENTRY = 6, BATTLE_TOURNAMENT_MATCH = 7, BATTLE_TOURNAMENT_CLOSED = 10,
    BATTLE_NONE = 11,
};
// How one type of battle is presented: its place in the list, its cell in OB_BATTLE_IMAGES, and
// the caption that the join button gets while it is selected.
struct BattleInfo {
    u32 type, order, image, joinText;
    struct { u32 title, description; } texts[2];  // in a guild hall, and in other outposts; 0: not available there
};
// A party whose type has no entry, such as 8 or 9, isn't listed. Type 1 has no texts for guild
// halls, so it appears only in other outposts. Entry and closed tournaments share order 0, at the
// top of the list.
constexpr BattleInfo BATTLE_INFOS[] = {
    {0, 2, 1, 59871, {{59785, 59786}, {59787, 59788}}},
    {1, 3, 0, 59871, {{}, {59892, 59893}}},
    {2, 5, 0, 59871, {{59807, 59808}, {59811, 59812}}},
    {BATTLE_WITH_PASSWORD, 4, 0, 63140, {{59805, 59806}, {59809, 59810}}},
    {4, 7, 0, 59871, {{59791, 59792}, {59874, 59875}}},
    {5, 6, 0, 63140, {{59789, 59790}, {59872, 59873}}},
    {BATTLE_TOURNAMENT_ENTRY, 0, 2, 59783, {{59795, 59796}, {59801, 59802}}},
    {BATTLE_TOURNAMENT_MATCH, 1, 3, 59784, {{59797, 59798}, {59803, 59804}}},
    {BATTLE_TOURNAMENT_CLOSED, 0, 2, 59783, {{63135, 63136}, {63137, 63138}}},
};

// Returns the index in BattleInfo::texts for the current outpost: the first strings are for guild halls, and the second
// ones for all others.
u32 GetOutpostIndex() { return PtUtilGetMap().kind == MAP_KIND_GUILD_HALL ? 0 : 1; }
// BATTLE_TOURNAMENT_CLOSED is not included: such a party is listed without looking for a
// tournament record, and its row gets the texts of an ordinary party.
bool NeedsTournament(const MapParty& party) {
    return party.battleType == BATTLE_TOURNAMENT_ENTRY || party.battleType == BATTLE_TOURNAMENT_MATCH;
}

// Returns null for parties that don't appear in the list of battles.
const BattleInfo* FindBattleInfo(const MapParty* party) {
    // Because of this check, code that has got a non-null result for an entry or a match can
    // dereference MsCliGetTournament without testing it again.
    if (!party || (NeedsTournament(*party) && !MsCliGetTournament(party->tournament)))
        return nullptr;
    // A title of 0 hides the battle here. For example, type 1 in a guild hall finds its entry, but
    // texts[0].title is 0, so the result is null.
    const auto info = std::ranges::find(BATTLE_INFOS, party->battleType, &BattleInfo::type);
    return info != std::end(BATTLE_INFOS) && info->texts[GetOutpostIndex()].title ? info : nullptr;
}

// Returns the first match of the tournament in map order, or null if there is none.
const MapParty* FindTournamentMatch(u32 tournament) {
    for (u32 cursor = 0; const MapParty* party = PyCliNextMapParty(cursor);)
        if (party->battleType == BATTLE_TOURNAMENT_MATCH && party->tournament == tournament)
            return party;
    return nullptr;
}

// A row of the battle list. Create parameter: the MapParty that it shows.
class CBattleEntry : public CUiPage {
public:
    static constexpr UiBase BASE = {UiCtlRowProc};
    void OnCreate(FrameArg param) override {
        const auto& party = param.Ref<const MapParty>();
        // Never null here, because UpdateList creates rows only for parties that FindBattleInfo
        // accepts. The other methods use m_info unchecked.
        m_info = FindBattleInfo(&party);
        if (NeedsTournament(party))
            AddTournamentTexts(*MsCliGetTournament(party.tournament));
        else
            AddPartyTexts(party);
        FrameSetFont(Child(UI_ROW_TEXT), UI_FONT_HEADING);
    }
    // The base class measures the texts first, and then the height is raised if the image needs
    // more. With a font height of 15 the padding is 8, so a row is at least 64 + 2 * 8 = 80 high.
    void OnMeasure(const FrameMeasureMsg& measure) override {
        CUiPage::OnMeasure(measure);
        *measure.size = {measure.width, std::max(measure.size->height, IMAGE_SIZE + 2 * GetPadding())};
    }
    void OnContentBuilt(const FrameContentMsg& content) override {
        constexpr u32 layer = 2;
        // Vertical positions grow upwards, so the image hangs from the top edge. In a row of
        // height 80 with padding 8, it reaches from 8 to 72.
        const f32 top = content.height - GetPadding();
        if (UiIsBuilding(content, layer))
            OB_BATTLE_IMAGES.Draw(frame, {GetPadding(), top - IMAGE_SIZE, GetPadding() + IMAGE_SIZE, top},
                                  m_info->image, layer);
    }

private:
    static constexpr u32 CHILD_DESCRIPTION = 2;
    static constexpr f32 IMAGE_SIZE = 64;

    // The title contains the tournament's name. The description contains the entry fee and the points that a team needs
    // to enter.
    void AddTournamentTexts(const MsCliTournamentRecord& tournament) {
        const auto [title, description] = m_info->texts[GetOutpostIndex()];
        const char16_t* name = TextEncodeId(tournament.nameText);
        // The fee is only a number; AtnGetFeeName supplies the words that go with it in the
        // description.
        const u32 fee = tournament.namedNumber, requiredPoints = tournament.extraNumber;
        AddMarkupText(UI_ROW_TEXT, TextEncodeIdArgs(title, {{TextEncoded1, name}}));
        AddMarkupText(CHILD_DESCRIPTION, TextEncodeIdArgs(description, {{TextNum1, fee},
                                                                        {TextEncoded1, AtnGetFeeName(tournament)},
                                                                        {TextNum2, requiredPoints}}));
    }
    // Both strings contain what the party itself has written.
    void AddPartyTexts(const MapParty& party) {
        const auto [title, description] = m_info->texts[GetOutpostIndex()];
        // The rows display markup, so the party's own text is quoted to appear literally. The
        // string must outlive both calls below, which receive pointers into it.
        const std::u16string text = CtlTextMlQuote(party.text);
        AddMarkupText(UI_ROW_TEXT, TextEncodeIdArgs(title, {{TextStr1, text.c_str()}}));
        AddMarkupText(CHILD_DESCRIPTION,
                      TextEncodeIdArgs(description, {{TextStr1, text.c_str()}, {TextNum1, party.number}}));
    }

    f32 GetPadding() const { return std::ceil(FontHeight() / 2); }
    void AddMarkupText(u32 id, const char16_t* text) {
        FrameSetMouseFlags(FrameCreate(frame, SIZES, id, CtlTextMlProc, text), 0, ~0u);
    }
    void Arrange(UiPlacer& placer) override {
        placer.AddGap(MARGINS_LEFT | MARGINS_RIGHT | MARGINS_TOP | MARGINS_BOTTOM, GetPadding());
        // Keeps the texts to the right of the image. With padding 8 they start at 8 + 64 + 8 = 80.
        placer.AddGap(MARGINS_LEFT, IMAGE_SIZE + GetPadding());
        placer.Place(Child(UI_ROW_TEXT), UiPlacer::STACK_WIDE);
        placer.AddGap(MARGINS_TOP, GetPadding());
        placer.Place(Child(CHILD_DESCRIPTION), UiPlacer::STACK_WIDE);
    }

    // Points into the constant table, so it stays valid even when the party is gone.
    const BattleInfo* m_info = nullptr;
};

class CBattleGuide : public CUiPage {
public:
    static constexpr auto Messages() {
        // Tournament changes matter as much as party changes, since FindBattleInfo hides entries
        // and matches whose tournament record is absent.
        return UiMessages{
            On<&CBattleGuide::OnPartiesChanged>(UI_MSG_MAP_PARTIES_CHANGED, UI_MSG_TOURNAMENTS_CHANGED),
        };
    }

    void OnCreate(FrameArg) override {
        constexpr u32 textInformation = 63141;
        // These depend on the outpost: the first ones are for guild halls.
        constexpr u32 titles[] = {61770, 61771}, passwordLabels[] = {59813, 59814}, passwordCapacities[] = {32, 20};
        // Must be set before anything below: the texts, the password's capacity and StoredPassword
        // all use it as an index. Guild halls and other outposts therefore keep separate
        // passwords.
        m_outpostIndex = GetOutpostIndex();
        FrameSetTitle(frame, TextEncodeId(titles[m_outpostIndex]));
        AddButton(CHILD_JOIN, TEXT_CHOOSE);
        AddButton(CHILD_CANCEL, UI_TEXT_CANCEL);
        AddButton(CHILD_INFORMATION, textInformation);
        AddText(CHILD_PASSWORD_LABEL, TextEncodeId(passwordLabels[m_outpostIndex]));
        const HFrame password = AddEdit(CHILD_PASSWORD, passwordCapacities[m_outpostIndex], CTL_EDIT_INPUT_METHODS);
        CtlEditSetText(password, StoredPassword().c_str());
        AddList(CHILD_LIST, CtlFrameListProc);

        const u32 lastBattleType = GmContextGet().guideBattleType;       // selecting a row would change it
        // The rows have to exist before one can be selected. The final UpdateControls also covers
        // the case in which no battle of the last type is available.
        UpdateList();
        SelectBattleOfType(lastBattleType);
        UpdateControls();
    }
    void OnQueryClose(u32&) override { PyCliPartyBattleCancel(); }
    void OnChildNotify(const FrameNotify& notify) override {
        if (notify.childId == CHILD_LIST) {
            OnListNotify(notify);
        } else if (notify.Is(CHILD_JOIN, CTL_BTN_NOTIFY_CLICK)) {
            JoinSelected();
        } else if (notify.Is(CHILD_QUESTION, DLG_MSG_NOTIFY_YES)) {
            // The match is looked up again because the parties may have changed while the question
            // was open. Join ignores null.
            Join(FindTournamentMatch(m_questionTournament));
        } else if (notify.Is(CHILD_CANCEL, CTL_BTN_NOTIFY_CLICK)) {
            FrameClose(frame);
        } else if (notify.Is(CHILD_INFORMATION, CTL_BTN_NOTIFY_CLICK)) {
            OpenSelectedTournament();
        } else if (notify.Is(CHILD_PASSWORD, CTL_EDIT_NOTIFY_CHANGED)) {
            // Stored first, because UpdateControls reads the stored password to decide whether
            // joining is possible.
            StoredPassword() = CtlEditGetText(Child(CHILD_PASSWORD));
            UpdateControls();
        } else if (notify.Is(CHILD_PASSWORD, CTL_EDIT_NOTIFY_ENTER)) {
            // Enter, like a double click in the list, presses the button instead of calling
            // JoinSelected, so all three take the same route.
            Send(CHILD_JOIN, CTL_BTN_CLICK);
        }
    }

    void OnPartiesChanged() {
        UpdateList();
        UpdateControls();
        // Withdraws the question when its match has disappeared. The number is 0 before the first
        // question and isn't reset after an answer, so this can also run with no question open.
        if (!FindTournamentMatch(m_questionTournament))
            Close(CHILD_QUESTION);
    }

private:
    enum : u32 {
        CHILD_JOIN, CHILD_CANCEL, CHILD_INFORMATION, CHILD_QUESTION, CHILD_PASSWORD, CHILD_LIST, CHILD_PASSWORD_LABEL,
    };
    static constexpr u32 TEXT_CHOOSE = 59780;

    // The password is kept while the window is closed.
    std::u16string& StoredPassword() const { return GmContextGet().guideTexts[m_outpostIndex]; }
    // Returns null if nothing is selected, or if the party has gone or is no longer available
    // here. A non-null result guarantees that FindBattleInfo succeeds, which UpdateControls relies
    // on.
    const MapParty* GetSelectedParty() const {
        const MapParty* party = m_selected == UI_NO_ROW ? nullptr : PyCliFindParty(m_selected);
        return FindBattleInfo(party) ? party : nullptr;
    }

    void OnListNotify(const FrameNotify& notify) {
        const bool isOtherSelected = UiListUpdateChosen(notify, m_selected);    // updates m_selected
        if (isOtherSelected)
            UpdateControls();
        if (UiListIsDoubleClick(notify))
            Send(CHILD_JOIN, CTL_BTN_CLICK);
    }
    void SelectBattleOfType(u32 type) {
        for (u32 cursor = 0; const MapParty* battle = PyCliNextMapParty(cursor);) {
            // Ends the search as soon as there is a valid selection, so the first suitable party
            // in map order wins, not the first in the sorted list.
            if (GetSelectedParty())
                return;
            if (FindBattleInfo(battle) && battle->battleType == type)
                UiListSelect(GetList(CHILD_LIST), m_selected, battle->id);
        }
    }

    // Lists the battles that are available here, sorted by their type.
    void UpdateList() {
        std::vector<const MapParty*> battles;
        for (u32 cursor = 0; const MapParty* battle = PyCliNextMapParty(cursor);) {
            const bool isAvailableHere = FindBattleInfo(battle) != nullptr;
            // UI_NO_ROW means "nothing selected" in m_selected, so a party with that id couldn't
            // be told apart from an empty selection.
            if (isAvailableHere && battle->id != UI_NO_ROW)
                battles.push_back(battle);
        }
        // Types 2, 7 and 0 have the orders 5, 1 and 2, and so are listed as 7, 0, 2. Battles of
        // equal order stay in map order.
        std::ranges::stable_sort(battles, {}, [](const MapParty* battle) { return FindBattleInfo(battle)->order; });
        std::vector<UiRow> rows;
        for (const MapParty* battle : battles)
            rows.push_back({.procedure = UiCtlInstance<CBattleEntry>, .id = battle->id, .param = battle});
        const HFrame list = GetList(CHILD_LIST);
        UiListSetRows(list, {});                  // recreates the entries, because their text may have changed
        UiListSetRows(list, rows);
        // The id is still meaningful after the rows were recreated, so the same battle can be
        // selected again.
        UiListSelect(list, m_selected, m_selected);
    }

    // Expects a party from GetSelectedParty, because the record of a match's tournament is
    // dereferenced without a check.
    bool CanJoin(const MapParty& party) const {
        switch (party.battleType) {
        case BATTLE_WITH_PASSWORD: return !StoredPassword().empty();
        case BATTLE_TOURNAMENT_MATCH: return MsCliGetTournament(party.tournament)->nameIndex != 1;
        default: return party.battleType != BATTLE_TOURNAMENT_CLOSED;
        }
    }
    void UpdateControls() {
        const MapParty* party = GetSelectedParty();
        const u32 type = party ? party->battleType : u32(BATTLE_NONE);
        // Read by OnCreate when the window is next opened. It becomes BATTLE_NONE when nothing is
        // selected.
        GmContextGet().guideBattleType = type;
        CtlBtnSetText(Child(CHILD_JOIN), TextEncodeId(party ? FindBattleInfo(party)->joinText : TEXT_CHOOSE));
        Enable(CHILD_JOIN, party && CanJoin(*party));
        // The test for a party is needed, since BATTLE_NONE is 11 and would pass the comparison.
        // Of the listed types, 6, 7 and 10 show the button.
        FrameShow(Child(CHILD_INFORMATION), party && type >= BATTLE_TOURNAMENT_ENTRY);
        for (u32 id : {CHILD_PASSWORD, CHILD_PASSWORD_LABEL})
            FrameShow(Child(id), type == BATTLE_WITH_PASSWORD);
        // Arrange reserves space for the password only while it is shown, so a change of
        // visibility needs a new layout.
        FrameInvalidateLayout(frame);
    }

    void JoinSelected() {
        const MapParty* party = GetSelectedParty();
        if (!party)
            return;
        // Tournament matches need a confirmation first; the answer arrives in OnChildNotify.
        if (party->battleType == BATTLE_TOURNAMENT_MATCH)
            AskToJoinMatch(party->tournament);
        else
            Join(party);
    }
    void OpenSelectedTournament() const {
        if (const MapParty* party = GetSelectedParty())
            NotifyWindows(UI_MSG_OPEN_TOURNAMENT, party->tournament);
    }
    void Join(const MapParty* party) {
        if (!party)
            return;
        // The stored password is passed on only for the type that asks for one.
        PyCliPartyBattleJoin(party->id, party->battleType == BATTLE_WITH_PASSWORD ? StoredPassword().c_str() : u"");
        // Checked because the window may already be gone after the request to join.
        if (IsAlive())
            FrameDestroy(frame);
    }
    void AskToJoinMatch(u32 tournament) {
        constexpr u32 question = 63142;
        // Keeps the tournament rather than the party, so that the answer and OnPartiesChanged can
        // find the match afresh.
        m_questionTournament = tournament;
        const char16_t* name = TextEncodeId(MsCliGetTournament(tournament)->nameText);
        // The two questions have consecutive ids: 63142 for guild halls and 63143 for other
        // outposts.
        UiAsk(frame, CHILD_QUESTION, TextEncodeIdArgs(question + m_outpostIndex, {{TextEncoded1, name}}),
              DLG_MSG_HAS_YES | DLG_MSG_HAS_NO | DLG_MSG_ICON_2 | FRAME_STYLE_MODAL);
    }

    // The list is above the buttons. Between them is the password, if the selected battle needs one.
    void Arrange(UiPlacer& placer) override {
        constexpr f32 gap = 5, buttonWidth = 100;
        placer.PlaceButtons({Child(CHILD_CANCEL), Child(CHILD_JOIN), Child(CHILD_INFORMATION)}, buttonWidth);
        placer.AddGap(MARGINS_BOTTOM, gap);
        if (FrameIsShown(Child(CHILD_PASSWORD)))
            PlacePassword(placer, gap);
        placer.Place(Child(CHILD_LIST), FILL);
    }
    // Places the password and its label in a row at the bottom.
    void PlacePassword(UiPlacer& placer, f32 gap) const {
        // Works on a copy, so that placing things side by side doesn't narrow the area left for
        // the list.
        UiPlacer row = placer;
        const FrameSize available = {row.remaining.Width(), row.remaining.Height()};
        const f32 height = FrameGetDesiredSize(Child(CHILD_PASSWORD), available).height;
        // Reduces the copy to a strip at the bottom. If the bottom is 30 and the field is 20 high,
        // the strip ends at 50, and with a gap of 5 the list starts at 55.
        row.remaining.top = row.remaining.bottom + height;
        placer.AddGap(MARGINS_BOTTOM, row.remaining.Height() + gap);
        row.Place(Child(CHILD_PASSWORD_LABEL), UiPlacer::ROW);
        row.AddGap(MARGINS_LEFT, gap);
        row.Place(Child(CHILD_PASSWORD), FILL);
    }

    // m_selected holds a party id, not a position in the list, so it survives sorting and
    // rebuilding.
    u32 m_outpostIndex = 0, m_selected = UI_NO_ROW;
    u32 m_questionTournament = 0;                 // the tournament of the match that the question is about
};

}  // namespace

intptr_t PtBattleGuideProc(const FrameMsg& msg, FrameArg a, FrameArg b) {
    return UiCtlInstance<CBattleGuide>(msg, a, b);
}
