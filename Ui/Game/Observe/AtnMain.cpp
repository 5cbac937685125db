#include "Engine/Agent/AgApi.h"
#include "Game/Client/ChCliPlayer.h"
#include "Ui/Game/Observe/Atn.h"
#include "Ui/Game/Observe/AtnPages.h"
#include "Ui/UiPage.h"

#include <map>

namespace {

std::map<u32, u32> s_shownRounds;                 // by tournament

// Returns the round that was last shown, or else that of the player's entry, or else the first.
u32 GetDefaultRound(const MsCliTournamentRecord& tournament) {
    const u32 lastShown = s_shownRounds[tournament.id];
    if (lastShown && lastShown <= tournament.roundCount)
        return lastShown;
    return std::max(MsCliGetTournamentEntryRound(tournament.id), 1u);
}

class CTournaments : public CUiPage {
public:
    static constexpr auto Messages() {
        return UiMessages{
            On<&CTournaments::ShowSingleTournament>(ATN_MSG_OPEN),
            On<&CTournaments::OnTournamentsChanged>(UI_MSG_TOURNAMENTS_CHANGED),
            On<&CTournaments::OnQueryIsOpen>(UI_MSG_TOURNAMENTS_IS_OPEN),
        };
    }

    void OnCreate(FrameArg agent) override {
        constexpr u32 title = 63120;
        FrameCreate(frame, 0, CHILD_LIST, AtnListPageProc);
        FrameCreate(frame, 0, CHILD_PARTIES, AtnViewPartiesProc);
        const bool hasAgent = agent && AgExists(agent.U32());
        FrameSetTitle(frame, hasAgent ? CharCliGetAgentName(agent.U32()) : TextEncodeId(title));
        NotifyWindows(UI_MSG_TOURNAMENTS_SHOWN, true);
        ShowTournament(0, 0);
    }
    void OnDestroy() override { NotifyWindows(UI_MSG_TOURNAMENTS_SHOWN, false); }
    void OnChildNotify(const FrameNotify& notify) override {
        if (notify.code == ATN_NOTIFY_CLOSE)
            FrameClose(frame);
        else if (notify.code == ATN_NOTIFY_OPEN)
            ShowTournament(notify.a.U32(), notify.b.U32());
    }
    // Requests the parties regularly, because results arrive while the round is being played.
    void OnTimer(const FrameTimerMsg&) override {
        if (!m_tournament)
            return;
        MsCliRequestTournamentParties(m_tournament, m_round);
        FrameSetTimer(frame, 0, 5);
    }

    void ShowSingleTournament(const u32& tournament) {
        ShowTournament(tournament, 0);
        m_isSingle = m_tournament != 0;
        Send(CHILD_PARTIES, ATN_SHOW_BACK_BUTTON, !m_isSingle);
    }
    void OnTournamentsChanged() {
        if (!m_tournament || MsCliGetTournament(m_tournament))
            return;
        if (m_isSingle)
            FrameClose(frame);
        else
            ShowTournament(0, 0);
    }
    void OnQueryIsOpen(bool& isOpen) { isOpen = true; }

private:
    enum : u32 { CHILD_PARTIES, CHILD_LIST };

    // Shows the parties of a tournament, or the list of tournaments if there is none with this id. Round 0 means the
    // default one.
    void ShowTournament(u32 id, u32 round) {
        const MsCliTournamentRecord* tournament = id ? MsCliGetTournament(id) : nullptr;
        m_tournament = 0;
        if (tournament) {
            m_tournament = id;
            m_round = round ? round : GetDefaultRound(*tournament);
            s_shownRounds[id] = m_round;
        }
        OnTimer({});                              // requests the parties now, and then regularly
        Send(CHILD_PARTIES, ATN_SET_TOURNAMENT, m_tournament, m_round);
        FrameShow(Child(CHILD_PARTIES), tournament);
        FrameShow(Child(CHILD_LIST), !tournament);
        FrameInvalidateLayout(frame);
    }
    void Arrange(UiPlacer& placer) override {
        placer.Place(Child(CHILD_LIST), FILL);
        placer.Place(Child(CHILD_PARTIES), FILL);
    }

    u32 m_tournament = 0, m_round = 0;            // whose parties are shown; tournament 0: the list is shown
    bool m_isSingle = false;                      // no other tournaments can be shown
};

}  // namespace

intptr_t AtnMainProc(const FrameMsg& msg, FrameArg a, FrameArg b) { return UiCtlInstance<CTournaments>(msg, a, b); }
void AtnContextReset() { s_shownRounds.clear(); }
