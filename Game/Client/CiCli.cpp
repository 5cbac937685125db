#include "Game/Client/CiCli.h"

#include "Base/Patcher/DnRequest.h"
#include "Engine/Agent/AgApi.h"
#include "Engine/Agent/AgNotify.h"
#include "Engine/AgentView/AvApi.h"
#include "Engine/Map/Map.h"
#include "Game/Client/ClientContext.h"
#include "Game/Client/NotifyWindows.h"
#include "Net/Conn/CiMsg.h"

namespace {

struct Cinematic {
    bool isRunning = false, hasScript = false, showsVotes = false;
    CameraView view;                                // as it was at the beginning
};
Cinematic& Context() { return ClientContext<Cinematic, PropCinematicClient>::Get(); }

const bool s_isRegistered = [] {
    AgRegisterKind(AG_CINEMATIC, [](u32, u32) { return AgRecord{[](const AgNotification&) {}, nullptr}; });
    return true;
}();

void Begin(bool hasScript) {
    CiCliOnEnd();
    Cinematic& cinematic = Context();
    NotifyWindows(UI_MSG_GET_CAMERA_VIEW, cinematic.view);
    cinematic.isRunning = true;
    cinematic.hasScript = hasScript;
    DnSetSuspended(true);
    if (MapContextExists())
        MapEnterCinematicMode();
    AgentViewBeginCinematic();
    NotifyWindows(UI_MSG_CINEMATIC_BEGAN, u32(hasScript));
}

bool Stop() {
    if (!std::exchange(Context().isRunning, false))
        return false;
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
    if (Context().hasScript)
        CiCliOnEnd();
}

void CiCliReset() {
    Stop();
    Context() = {};
}

CinematicCamera CiCliGetCinematicCamera() {
    const CameraView& view = Context().view;
    return {view.eye, view.target, view.fieldOfView, true, false};
}

void CiCliOnNoVotes() { NotifyWindows(UI_MSG_CINEMATIC_VOTES, CinematicVotesMsg{0, 0}); }
void CiCliOnShowVotes(u32 on) { Context().showsVotes = on; }
void CiCliOnScriptComplete() { Begin(true); }

void CiCliOnVotes(u32 votes, u32 players) {
    if (Context().isRunning && Context().showsVotes)
        NotifyWindows(UI_MSG_CINEMATIC_VOTES, CinematicVotesMsg{votes, players});
}

void CiCliOnBegin(u32 cannotSkip) {
    Begin(false);
    if (cannotSkip)
        NotifyWindows(UI_MSG_CINEMATIC_NO_SKIP);
}

void CiCliOnEnd() {
    if (Stop())
        NotifyWindows(UI_MSG_CINEMATIC_ENDED);
}
