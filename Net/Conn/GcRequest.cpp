#include "Net/Conn/GcRequest.h"

#include "Engine/Frame/Evt.h"
#include "Net/Conn/GcAccount.h"
#include "Net/Conn/GcAuthMsg.h"
#include "Net/Conn/GcGame.h"
#include "Net/Conn/GcPortal.h"

#include <algorithm>

static constinit TList<GcRequest, &GcRequest::queueLink> s_queue;
static constinit TList<GcRequest, &GcRequest::queueLink> s_cancelled;     // that the server may still carry out
static u32 s_lastSerial;
static EvtContext* s_context;

static u32 NextSerial() {
    if (!++s_lastSerial)
        ++s_lastSerial;
    return s_lastSerial;
}

GcRequest::GcRequest(u32 type, GcServer server) : serial(NextSerial()), id(GcRequestBit | type), server(server) {
    s_queue.AddTail(this);
}

bool GcRequest::Start() {
    ASSERT(server == GcServer::Auth);
    GcConnSelectServer(GcSelectionCurrent, GcGetRememberedAuthAddress());
    return true;
}

static void OnOverdue(const EvtDispatchInfo&, const void* data) {
    GcRequest* request = GcFindRequest(u32(static_cast<const EvtTimerMsg*>(data)->parameter));
    constexpr u32 blocksOthers = GcRequestLogsIn | GcRequestMap;    // the next requests depend on the answer
    if (!request || (request->id & blocksOthers && u16(request->id) != GcTypeDistrictCounts))
        return;
    request->isOverdue = true;
    GcPumpRequests();
}

// The results of GcGetServerStatus. All others are errors.
static constexpr s32 SERVER_READY = 0, SERVER_CONNECTING = -1;

// Sends the request, or sets the result if there is no connection. Returns false if the connection is still being
// established.
bool GcRequest::SendWhenConnected() {
    constexpr f32 overdueSeconds = 10;
    u32 currentLink;
    const s32 status = GcGetServerStatus(server, &currentLink);
    if (status == SERVER_CONNECTING)
        return false;
    if (status != SERVER_READY) {
        result = u32(status);
        return true;
    }
    linkId = currentLink;
    Send();
    state = State::Sent;
    EvtSetTimer(OnOverdue, serial, overdueSeconds);
    return true;
}

// Returns false if the answer can still arrive. Otherwise sets the result.
bool GcRequest::CheckLostLink() {
    u32 currentLink;
    const s32 status = GcGetServerStatus(server, &currentLink);
    if (status == SERVER_READY && currentLink == linkId)
        return false;
    const bool hasNewLink = status == SERVER_READY || status == SERVER_CONNECTING;
    result = hasNewLink ? u32(GcResultLinkLost) : u32(status);
    return true;
}

// Goes on to the next state or sets the result. Returns false if the request has to wait for something.
bool GcRequest::Continue() {
    switch (state) {
    case State::Start:
        if (!Start())
            return false;
        state = State::Connecting;
        return true;
    case State::Connecting:
        return SendWhenConnected();
    case State::Sent:
        return CheckLostLink();
    case State::Replied:
        break;
    }
    return true;
}

bool GcRequest::Advance() {
    while (!result && state != State::Replied) {
        if (!Continue())
            return false;
    }
    Complete();
    constexpr u32 loggedOut = 14;
    if (result == loggedOut || id & GcRequestLogsIn)
        GcPostLoggedIn();
    return true;
}

void GcRequest::Finish(u32 outcome) {
    state = State::Replied;
    result = outcome;
}

void GcRequest::SendImmediately() {
    if (!result && state < State::Sent && !GcGetServerStatus(server, &linkId))
        Send();
}

static void RemoveFromQueue(GcRequest* request) {
    if (request->IsCancelled() && request->IsAwaitingAnswer() && request->AcceptsLateAnswer())
        s_cancelled.AddTail(request);
    else
        delete request;
}

// Advances the queued requests until one is complete. Returns false if none is.
static bool CompleteNextRequest() {
    // A cancelled request doesn't have to wait for its turn. It is always complete.
    const auto cancelled = std::ranges::find_if(s_queue, &GcRequest::IsCancelled);
    if (cancelled != s_queue.end()) {
        cancelled->Advance();
        RemoveFromQueue(&*cancelled);
        return true;
    }
    for (GcRequest& request : s_queue) {
        if (request.Advance()) {
            RemoveFromQueue(&request);
            return true;
        }
        // The next requests have to wait for this one, unless it is overdue.
        if (!request.isOverdue)
            break;
    }
    return false;
}

void GcPumpRequests() {
    while (CompleteNextRequest()) {}
}

// Called before a request is cancelled. Sends it anyway if the player's preferences, character or friends would be lost
// without it.
static void SendIfImportant(GcRequest& request) {
    constexpr u16 importantTypes[] = {GcTypePreferences, GcTypeCreate, GcTypeFriend};
    if (std::ranges::count(importantTypes, u16(request.id)))
        request.SendImmediately();
}

void GcCancelRequestsMatching(u32 mask) {
    constexpr u32 flags = 0xFFFF0000;
    for (GcRequest& request : s_queue)
        if (mask & flags & request.id || u16(mask) == u16(request.id)) {
            SendIfImportant(request);
            request.Cancel();
        }
    if (mask & GcRequestLeaveGame)
        GcLeaveGameServer();
}

void GcCancelRequest(u16 type) {
    if (type == GcTypeLogin)
        GcPortalCancel();
    GcCancelRequestsMatching(type);
    GcPumpRequests();
}

bool GcHasRequest(u16 type) {
    for (const GcRequest& request : s_queue)
        if (u16(request.id) == type && !request.IsCancelled())
            return true;
    return false;
}

void GcRequestStart() {
    s_context = EvtGetContext();
    s_lastSerial = 0;                               // a replay needs the same numbers as its recording
}

void GcRequestStop() {
    std::ranges::for_each(s_queue, SendIfImportant);
    s_queue.DeleteAll();
    s_cancelled.DeleteAll();
    s_context = nullptr;
}

GcRequest* GcFindRequest(u32 serial) {
    for (GcRequest& request : s_queue)
        if (request.serial == serial)
            return &request;
    return nullptr;
}

bool GcRequestReplied(u32 serial, u32 result) {
    GcRequest* request = GcFindAwaitingAnswer<GcRequest>(serial);
    if (request)
        request->Finish(result);
    return request && !result;
}

s32 GcGetServerStatus(GcServer server, u32* linkId) {
    if (server == GcServer::Auth)
        return GcGetAuthStatus(linkId);
    *linkId = 0;
    return s32(GcGetGameStatus());
}

static void OnResult(u32 serial, u32 result) {
    GcRequestReplied(serial, result);
    const auto cancelled = std::ranges::find(s_cancelled, serial, &GcRequest::serial);
    if (cancelled == s_cancelled.end())
        return;
    const std::unique_ptr<GcRequest> request(&*cancelled);
    if (!result)
        request->OnLateSuccess();
}

static void OnText(u32 serial, const char16_t* text) {
    if (GcRequest* request = GcFindAwaitingAnswer<GcRequest>(serial))
        request->OnText(text);
}

static void OnServerAddress(u32 serial, u32 value, const HostAddress& address, u32 result) {
    if (GcRequest* request = GcFindAwaitingAnswer<GcRequest>(serial)) {
        request->OnServerAddress(address, value);
        request->Finish(result);
    }
}

static constexpr MsgRecvEntry Receive[] = {
    MsgIn<AUTH_MSG_RESULT, u32, u32>::To<OnResult>,
    MsgIn<AUTH_MSG_TEXT, u32, MsgText<2048>>::To<OnText>,
    MsgIn<AUTH_MSG_SERVER_ADDRESS, u32, u32, MsgBlobOf<HostAddress>, u32>::To<OnServerAddress>,
};
const MsgTables GcRequestTables = {{}, Receive};

void GcPostLoggedIn() { GcPost(GcEventLoginChanged, GcIsLoggedIn()); }

void GcPostBytes(u32 event, const void* data, u32 size) {
    if (s_context)
        EvtPost(s_context, 0, event, data, size);
}
