#include "Ui/Game/Party/PtRoster.h"
#include "Engine/Controls/CtlTextMl.h"
#include "Game/Client/ChCliEvent.h"
#include "Game/Client/ChCliHero.h"
#include "Game/Client/ChCliPlayer.h"
#include "Game/Client/MsCli.h"
#include "Game/Const/ConstMission.h"
#include "Ui/Controls/UiRowList.h"
#include "Ui/Game/GmContext.h"
#include "Ui/Game/Party/PtEntry.h"
#include "Ui/Game/Party/PtUtil.h"
#include "Ui/UiPage.h"

namespace {

// Companions other than heroes and henchmen are listed in groups.
enum Group : u32 { PETS, OTHERS, MINIONS, SPIRITS, GROUP_COUNT };
constexpr u32 GROUP_TITLES[GROUP_COUNT] = {51862, 56559, 88052, 94075};

class CRoster : public CUiPage {
public:
    static constexpr auto Messages() {
        return UiMessages{
            On<&CRoster::GetSelection>(PT_ROSTER_GET_SELECTION),
            On<&CRoster::Fill>(PT_MEMBERSHIP_EVENTS, UI_MSG_PARTY_SET, UI_MSG_PARTY_AGENT_ADDED,
                               UI_MSG_PARTY_AGENT_REMOVED, UI_MSG_PET_ADDED, UI_MSG_PET_REMOVED, UI_MSG_PARTY_INVITED,
                               UI_MSG_PARTY_INVITED_BY, UI_MSG_PARTY_INVITATION_ENDED, UI_MSG_PARTY_LOCK_CHANGED,
                               UI_MSG_HERO_ADDED, UI_MSG_HERO_APPEARANCE, UI_MSG_HERO_ACTIVATED,
                               UI_MSG_HERO_DEACTIVATED),
        };
    }

    void OnCreate(FrameArg party) override {
        m_party = party.U32();
        if (HasStyle(PT_ROSTER_TEAM_NAME)) {
            const HFrame name = AddMarkup(NAME, PtUtilGetTeamName(m_party), CTL_TEXT_ML_SINGLE_LINE);
            FrameSetAlpha(name, HasStyle(PT_ROSTER_FAINT) ? 0.7f : 1);
        }
        FrameSetUserData(Add(LIST, CtlFrameListProc), m_party);
        Fill();
    }

    void GetSelection(PtSelection& selection) { selection = m_selection; }

    void OnEnable(bool enabled) override {
        EnableMouse(enabled);
        FrameSetMouseFlags(Child(LIST), enabled ? u32(FRAME_MOUSE_DEFAULT) : 0, ~0u);
        CtlForEachChild(Child(LIST), [=](HFrame row) { FrameEnable(row, enabled); });
    }

    void OnChildNotify(const FrameNotify& notify) override {
        u32 group;
        bool isOpen;
        if (!notify.Is(LIST, CTL_FRAME_LIST_NOTIFY_ITEM))
            return;
        if (UiListIsGroupToggled(notify, group, isOpen)) {
            m_isCollapsed[group] = !isOpen;
            Fill();
            return;
        }
        const auto& row = notify.a.Ref<const CtlItemNotify>();
        if (row.code == PT_ENTRY_NOTIFY_SELECT)
            Select(row.a.Ref<const PtSelection>());
    }

private:
    enum : u32 { NAME, LIST };

    // Returns true for the player's party, which is identified by PARTY_OWN or by its id.
    bool IsPlayersParty() const { return m_party == PARTY_OWN || m_party == PyCliGetOwnPartyId(); }

    bool CanAddHero() const {
        return IsPlayersParty() && MsCliGetInstanceType() == MS_OUTPOST && !(MsCliGetMapFlags() & MAP_NO_HEROES) &&
               !PyCliIsPartyLocked() && PtUtilGetPartySize(PARTY_OWN) < PtUtilGetMapPartyLimit() &&
               CharCliGetHeroCount() < std::min(u32(PtUtilGetHeroesByProfession().size()), GM_HERO_SLOTS);
    }

    bool IsMember(u32 agent) const {
        return PyCliFindHero(m_party, agent) || PyCliFindHenchman(m_party, agent) ||
               PyCliFindMemberByAgent(m_party, agent);
    }

    // Returns GROUP_COUNT if this roster doesn't show the agent in a group.
    Group GetGroup(u32 agent) const {
        constexpr u32 importantFlag = 0x400;
        const u32 flags = CharCliIsKnownCharacter(agent) ? CharCliGetKnownCharacterDefinition(agent).flags : 0;
        const bool isImportant = flags & importantFlag;
        if (IsMember(agent) || (HasStyle(PT_ROSTER_BRIEF) && !isImportant))
            return GROUP_COUNT;
        PetData pet;
        Group group = OTHERS;
        if (CharCliFindPet(agent, pet))
            group = PETS;
        else if (flags & CHAR_SPIRIT)
            group = SPIRITS;
        else if (flags & CHAR_MINION)
            group = MINIONS;
        // Minions and spirits have a roster of their own, which has no other groups.
        const bool belongsInMinionRoster = group == MINIONS || group == SPIRITS;
        const bool isMinionRoster = HasStyle(PT_ROSTER_MINIONS);
        return belongsInMinionRoster == isMinionRoster ? group : GROUP_COUNT;
    }

    struct RowList {
        std::vector<UiRow> rows;
        std::vector<PtSelection> selectables;       // for the rows that the player can select
        u32 style;                                  // of all entries

        void AddSelectable(FrameProc procedure, PtSelection::Kind kind, u32 id) {
            rows.push_back({procedure, id, true, style});
            selectables.push_back({kind, id});
        }
    };

    // Returns the style of the entries, which inherit some styles from the roster.
    u32 GetEntryStyle() const {
        constexpr u32 inherited =
            PT_ROSTER_BRIEF | PT_ROSTER_TEAM_COLOR | PT_ROSTER_FAINT | PT_ROSTER_INVITATIONS;
        const u32 style = FrameTestStyle(frame, inherited);
        return FrameIsEnabled(frame) ? style : style | FRAME_STYLE_DISABLED;
    }
    // Lists each player with their heroes, then the henchmen, the groups of companions and the invited parties. Some
    // styles only list one of these.
    void Fill() {
        const bool showsInvitations = IsPlayersParty() && MsCliGetInstanceType() == MS_OUTPOST;
        RowList list = {.style = GetEntryStyle()};
        if (HasStyle(PT_ROSTER_INVITATIONS)) {
            if (showsInvitations)
                AddParties(list, PtSelection::INVITED_BY, PyCliGetInvitingParties());
        } else if (HasStyle(PT_ROSTER_MINIONS)) {
            AddCompanions(list);
        } else {
            AddMembers(list);
            AddCompanions(list);
            if (showsInvitations)
                AddParties(list, PtSelection::INVITED, PyCliGetInvitedParties());
        }
        SetRows(list.rows, std::move(list.selectables));
    }

    static void AddParties(RowList& list, PtSelection::Kind kind, std::span<const u32> parties) {
        for (u32 party : parties)
            list.AddSelectable(PtPartyEntryProc, kind, party);
    }

    // Adds the players, each followed by their heroes, and then the henchmen.
    void AddMembers(RowList& list) const {
        for (const PartyPlayer& player : PyCliGetPlayers(m_party)) {
            list.AddSelectable(PtPlayerProc, PtSelection::PLAYER, player.player);
            for (const PartyHero& hero : PyCliGetHeroes(m_party))
                if (hero.owner == player.player)
                    list.AddSelectable(PtHeroProc, PtSelection::HERO, hero.agent);
            if (player.player == MsCliGetPlayerNumber() && CanAddHero())
                list.rows.push_back({PtHeroAddProc, 0});
        }
        for (const PartyHenchman& henchman : PyCliGetHenchmen(m_party))
            list.AddSelectable(PtHenchmanProc, PtSelection::HENCHMAN, henchman.agent);
    }

    // Adds the groups of companions, such as pets. Each group has a title that collapses it.
    void AddCompanions(RowList& list) const {
        std::vector<u32> groups[GROUP_COUNT + 1];       // the last one isn't shown
        for (u32 agent : PyCliGetPartyAgents(m_party))
            groups[GetGroup(agent)].push_back(agent);
        for (u32 group = 0; group < GROUP_COUNT; ++group) {
            const bool isOpen = !m_isCollapsed[group];
            if (!groups[group].empty())
                list.rows.push_back(UiGroupTitle(group, TextEncodeId(GROUP_TITLES[group]), isOpen));
            for (u32 agent : groups[group])
                list.rows.push_back({PtTeamAgentProc, agent, isOpen, list.style});
        }
    }

    // There is always a selected invitation, if there are any to answer. When it is removed, the next one is selected.
    void SetRows(std::span<const UiRow> rows, std::vector<PtSelection> selectables) {
        UiListSetRows(Child(LIST), rows);
        const size_t previousIndex = size_t(std::ranges::find(m_selectables, m_selection) - m_selectables.begin());
        m_selectables = std::move(selectables);
        if (std::ranges::count(m_selectables, m_selection))
            return;
        const bool selectsNext = HasStyle(PT_ROSTER_INVITATIONS) && !m_selectables.empty();
        Select(selectsNext ? m_selectables[std::min(previousIndex, m_selectables.size() - 1)] : PtSelection());
    }

    // Selects a row, or none, and notifies the parent.
    void Select(PtSelection selection) {
        const bool isNew = m_selection != selection;
        if (!isNew && !selection.id)
            return;
        m_selection = selection;
        if (isNew)
            ShowSelection();
        // Also notify the parent if the same row is selected again: the server may not have done what was requested.
        FrameNotifyParent(frame, PT_ROSTER_NOTIFY_SELECTION, &m_selection);
    }
    void ShowSelection() {
        CtlForEachChild(Child(LIST), [this](HFrame row) {
            if (!UiListIsGroupTitle(row))
                FrameSendMessage(row, PT_ENTRY_SET_SELECTION, &m_selection);
        });
    }

    void Arrange(UiPlacer& placer) override {
        const f32 width = placer.remaining.Width();
        if (placer.Place(Child(NAME), UiPlacer::STACK_WIDE).height > 0)
            placer.AddGap(MARGINS_TOP, 2);
        placer.Place(Child(LIST), UiPlacer::STACK_WIDE);
        placer.totalSize.width = width;
    }

    u32 m_party = PARTY_OWN;
    std::vector<PtSelection> m_selectables;         // the rows that can be selected, from the top
    PtSelection m_selection;
    bool m_isCollapsed[GROUP_COUNT] = {};
};

}  // namespace

intptr_t PtRosterProc(const FrameMsg& msg, FrameArg a, FrameArg b) { return UiCtlInstance<CRoster>(msg, a, b); }
