#include "Net/Conn/GcRequest.h"

#include "Engine/Frame/Evt.h"
#include "Net/Conn/GcAccount.h"
#include "Net/Conn/GcAuthMsg.h"
#include "Net/Conn/GcGame.h"
#include "Net/Conn/GcPortal.h"

#include <algorithm>

static constinit TList<GcRequest, &GcRequest::queue> s_queue;
static constinit TList<GcRequest, &GcRequest::queue> s_late;        // cancelled, but the server may still do them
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
    constexpr u32 keepsOrder = GcRequestLogsIn | GcRequestMap;      // what follows depends on its answer
    if (!request || (request->id & keepsOrder && u16(request->id) != GcTypeDistrictCounts))
        return;
    request->isOverdue = true;
    GcPumpRequests();
}

bool GcRequest::Step() {
    while (!result && state != State::Replied) {
        if (state == State::Start) {
            if (!Start())
                return false;
            state = State::Connecting;
            continue;
        }
        u32 currentLink;
        const s32 status = GcGetServerStatus(server, &currentLink);
        if (state == State::Connecting) {
            if (status == -1)
                return false;
            result = u32(status);
            if (!result) {
                linkId = currentLink;
                constexpr f32 patience = 10;        // seconds
                Send();
                state = State::Sent;
                EvtSetTimer(OnOverdue, serial, patience);
            }
        } else if (status) {
            result = status == -1 ? u32(GcResultLinkLost) : u32(status);
        } else {
            if (currentLink == linkId)
                return false;
            result = GcResultLinkLost;
        }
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

void GcRequest::SendAtOnce() {
    if (!result && state < State::Sent && !GcGetServerStatus(server, &linkId))
        Send();
}

static void Remove(GcRequest* request) {
    if (request->IsCancelled() && request->Waits() && request->CountsLate())
        s_late.AddTail(request);
    else
        delete request;
}

void GcPumpRequests() {
    const auto endOne = [] {
        auto at = std::ranges::find_if(s_queue, &GcRequest::IsCancelled);   // waits for nothing before it
        if (at == s_queue.end())
            at = s_queue.begin();
        for (; at != s_queue.end(); ++at) {
            if (at->Step())
                return Remove(&*at), true;
            if (!at->isOverdue)
                break;
        }
        return false;
    };
    while (endOne()) {}
}

// What the player has set, where his character is now and whom he has listed: kept, whatever he does next.
static void SendWhatLasts(GcRequest& request) {
    constexpr u16 lasting[] = {GcTypePreferences, GcTypeCreate, GcTypeFriend};
    if (std::ranges::count(lasting, u16(request.id)))
        request.SendAtOnce();
}

void GcCancelRequestsMatching(u32 mask) {
    constexpr u32 bits = 0xFFFF0000;
    for (GcRequest& request : s_queue)
        if (mask & bits & request.id || u16(mask) == u16(request.id)) {
            SendWhatLasts(request);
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

// The numbers start anew, so that a replay meets the answers of its recording.
void GcRequestStart() {
    s_context = EvtGetContext();
    s_lastSerial = 0;
}

void GcRequestStop() {
    std::ranges::for_each(s_queue, SendWhatLasts);
    s_queue.DeleteAll();
    s_late.DeleteAll();
    s_context = nullptr;
}

GcRequest* GcFindRequest(u32 serial) {
    for (GcRequest& request : s_queue)
        if (request.serial == serial)
            return &request;
    return nullptr;
}

bool GcRequestReplied(u32 serial, u32 result) {
    GcRequest* request = GcFindWaiting<GcRequest>(serial);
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
    const auto late = std::ranges::find(s_late, serial, &GcRequest::serial);
    if (late == s_late.end())
        return;
    const std::unique_ptr<GcRequest> request(&*late);
    if (!result)
        request->SucceedLate();
}

static void OnText(u32 serial, const char16_t* text) {
    if (GcRequest* request = GcFindWaiting<GcRequest>(serial))
        request->OnText(text);
}

static void OnServerAddress(u32 serial, u32 value, const HostAddress& address, u32 result) {
    if (GcRequest* request = GcFindWaiting<GcRequest>(serial)) {
        request->OnServerAddress(address, value);
        request->Finish(result);
    }
}

static constexpr MsgRecvEntry Receive[] = {
    MsgIn<3, u32, u32>::To<OnResult>,
    MsgIn<4, u32, MsgText<2048>>::To<OnText>,
    MsgIn<8, u32, u32, MsgBlobOf<HostAddress>, u32>::To<OnServerAddress>,
};
const MsgTables GcRequestTables = {{}, Receive};

void GcPostLoggedIn() { GcPost(GcEventLoggedIn, GcIsLoggedIn()); }

void GcPost(GcEvent code, const void* data, u32 size) {
    if (s_context)
        EvtPost(s_context, 0, code, data, size);
}
