#pragma once
#include "Base/rtl/List.h"
#include "Net/Conn/GcEvent.h"

#include <string_view>

// The queue of requests to the servers. The one at its head runs: it waits for a connection, sends its message, waits for
// the answer and posts its result. Everything here belongs to the event context in which the network was started.

enum : u32 {
    GcRequestBit = 0x80000000,
    GcRequestMap = 0x40000000,          // entering a map and its game server
    GcRequestLeaveGame = 0x20000000,    // only in masks
    GcRequestLogsIn = 0x10000000,       // its end changes who is logged in
};
constexpr u32 GcRequestAll = ~0u;

enum class GcServer : u32 { Game = 0, Auth = 3 };

class GcRequest {
public:
    enum class State { Start, Connecting, Sent, Replied };

    GcRequest(u32 id, GcServer server);     // at the end of the queue
    virtual ~GcRequest();

    u32 Type() const { return id & 0xFFFF; }
    void Finish(u32 result);                // the answer is there

    TLink queue;
    u32 id;
    const GcServer server;
    State state = State::Start;
    u32 result = 0;
    u32 linkId = 0;                         // over which it was sent
    const u32 serial;                       // its number on the wire, never 0

protected:
    virtual bool Start();                   // false: ask again later
    virtual void Send() = 0;
    virtual void Complete() = 0;            // consumes the result
    virtual void OnText(const char16_t* text) {}
    virtual void OnServerAddress(const HostAddress& address, u32 value) {}
};

void GcPumpRequests();                                  // as far as it goes now
void GcCancelRequestsMatching(u32 mask);                // they end at the next pump
void GcCancelRequest(u16 type);
void GcDeleteRequests();                                // without an answer, when the network stops

// The request with this number if it waits for an answer, else null.
GcRequest* GcFindWaiting(u32 serial);
GcRequest* GcFindRequest(u32 serial);
bool GcRequestReplied(u32 serial, u32 result);          // true: it waited, and the result is 0

s32  GcGetServerStatus(GcServer server, u32* linkId);   // 0 ready, -1 under way, else why there is no connection
void GcPostLoggedIn();

// To the screens.
void GcPost(GcEvent code, const void* data, u32 size);
template <typename T>
void GcPost(GcEvent code, const T& data) { GcPost(code, &data, sizeof data); }
