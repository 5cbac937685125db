/*
 * Switches the client into and out of a cinematic on messages from the server. The handlers go
 * through BeginCinematic and StopCinematic, which change the map, the agent view and background
 * downloads together, while isRunning records which state they are in. The windows hear of the
 * beginning or end only after that switch is complete.
 */
#include "Game/Client/CiCli.h"

#include "Base/Patcher/DnRequest.h"
#include "Engine/Agent/AgApi.h"
#include "Engine/Agent/AgNotify.h"
#include "Engine/AgentView/AvApi.h"
#include "Engine/Frame/FrEvent.h"
#include "Engine/Map/Map.h"
#include "Game/Client/ClientContext.h"
#include "Net/Conn/CiMsg.h"

namespace {

struct Cinematic {
    bool isRunning = false, hasScript = false, showsVotes = false;
    CameraView view;                                // the game's camera at the beginning
};
Cinematic& Context() { return ClientContext<Cinematic, PropCinematicClient>::Get(); }

// This module keeps no state for the agents of cinematics, and ignores their notifications.
const bool s_isRegistered = [] {
    AgRegisterKind(AG_CINEMATIC, [](u32, u32) { return AgRecord{[](const AgNotification&) {}, nullptr}; });
    return true;
}();

void BeginCinematic(bool hasScript) {
    // Ends a cinematic that is still running, so that each switch into cinematic mode is matched
    // by one StopCinematic.
    CiCliOnEnd();
    Cinematic& cinematic = Context();
    NotifyWindows(UI_MSG_GET_CAMERA_VIEW, cinematic.view);    // a window stores the current camera here
    cinematic.isRunning = true;
    cinematic.hasScript = hasScript;
    DnSetSuspended(true);    // interrupts background downloads
    if (MapContextExists())
        MapEnterCinematicMode();
    AgentViewBeginCinematic();
    NotifyWindows(UI_MSG_CINEMATIC_BEGAN, u32(hasScript));
}

// Returns false if no cinematic was running.
bool StopCinematic() {
    if (!Context().isRunning)
        return false;
    Context().isRunning = false;
    AgentViewEndCinematic();
    if (MapContextExists())
        MapLeaveCinematicMode();
    DnSetSuspended(false);
    return true;
}

}  // namespace

bool CiCliIsCinematicRunning() { return Context().isRunning; }

void CiCliRequestSkip() {
    if (Context().isRunning)
        CiMsgSend104();
}

void CiCliTick() {
    // hasScript stays set after the end, but further ticks have no effect, because StopCinematic
    // then returns false.
    if (Context().hasScript)
        CiCliOnEnd();
}

void CiCliReset() {
    // Must come before the state is cleared: without isRunning, StopCinematic would leave the map
    // and downloads as they are. The windows aren't notified.
    StopCinematic();
    Context() = {};
}

CinematicCamera CiCliGetCinematicCamera() {
    // Returns the stored view with hasEnded set, so the game's camera takes over without blending.
    const CameraView& view = Context().view;
    return {view.eye, view.target, view.fieldOfView, true, false};
}

void CiCliOnNoVotes() { NotifyWindows(UI_MSG_CINEMATIC_VOTES, CinematicVotesMsg{0, 0}); }
void CiCliOnShowVotes(u32 isShown) { Context().showsVotes = isShown; }
void CiCliOnScriptComplete() {
    BeginCinematic(true);
    CiCliRequestSkip();         // the server may wait for the votes of all players
}

void CiCliOnVotes(u32 votes, u32 players) {
    // showsVotes outlives a cinematic: only CiCliOnShowVotes and CiCliReset change it.
    if (Context().isRunning && Context().showsVotes)
        NotifyWindows(UI_MSG_CINEMATIC_VOTES, CinematicVotesMsg{votes, players});
}

void CiCliOnBegin(u32 cannotSkip) {
    BeginCinematic(false);
    if (cannotSkip)
        NotifyWindows(UI_MSG_CINEMATIC_NO_SKIP);
}

void CiCliOnEnd() {
    if (StopCinematic())
        NotifyWindows(UI_MSG_CINEMATIC_ENDED);
}
