#pragma once
#include "Base/rtl/List.h"
#include "Net/Conn/GcEvent.h"

#include <span>

// The queue of requests to the servers. The one at its head runs: it waits for a connection, sends its message, waits
// for the answer and posts its result. One that gets no answer holds the others up for ten seconds only. Everything
// here belongs to the event context in which the network was started.

// A request's id: its type in the low 16 bits, and
constexpr u32 GcRequestBit = 0x80000000;            // always
constexpr u32 GcRequestMap = 0x40000000;            // it enters a map or its game server
constexpr u32 GcRequestLeaveGame = 0x20000000;      // only in masks: leave the game server too
constexpr u32 GcRequestLogsIn = 0x10000000;         // its end changes who is logged in
constexpr u32 GcRequestAll = ~0u;

enum GcRequestType : u16 {
    GcTypeLogin = 1, GcTypeAccountName = 2, GcTypeValidation = 3, GcTypeAccountText = 4, GcTypePassword = 5,
    GcTypePreferences = 7, GcTypeSetDetails = 9, GcTypeGetDetails = 10, GcTypeContent = 11, GcTypeDelete = 12,
    GcTypeDistrictCounts = 14, GcTypeEnterMap = 15, GcTypeGameServer = 16, GcTypePlay = 17, GcTypeCreate = 18,
    GcTypeRename = 19, GcTypeFriend = 22, GcTypeStoreOpen = 28, GcTypeStorePrices = 29, GcTypeStoreBilling = 30,
    GcTypeStoreLink = 31, GcTypeStorePay = 32, GcTypeStorePhonePay = 33, GcTypeStorePhoneOption = 34,
    GcTypeStoreQuote = 35, GcTypeStoreClose = 36, GcTypeOffer = 37, GcTypeMatrix = 38,
};

enum class GcServer : u32 { Game = 0, Auth = 3 };

// What the auth server says about an account that logs in. It lives as long as the call.
struct GcLoginReply {
    u32 region, valueB;
    u64 contentMask, featureMask;
    const u8 (&valueA)[16];
    const u8 (&gameToken)[16];
    u32 kind;
    std::span<const u8> products;           // pairs of u16: id, count
    u32 licence, renamesUsed;
};

class GcRequest {
public:
    explicit GcRequest(u32 type, GcServer server = GcServer::Auth);     // at the end of the queue
    virtual ~GcRequest() = default;

    bool Step();                            // as far as it goes now; true when it is complete
    void Finish(u32 outcome);               // the answer is there
    void Cancel() { result = GcResultCancelled; }
    bool IsCancelled() const { return result == GcResultCancelled; }
    void SendAtOnce();                      // out of turn, when its server can be reached; nobody waits for the answer
    bool Waits() const { return state == State::Sent; }

    virtual void OnText(const char16_t* text) {}
    virtual void OnServerAddress(const HostAddress& address, u32 value) {}
    virtual void OnLoginReply(const GcLoginReply& reply) {}
    virtual bool CountsLate() const { return false; }       // the server may have done it though nobody waits any more
    virtual void SucceedLate() {}

    TLink queue;
    const u32 serial;                       // its number on the wire, never 0
    u32 id;
    bool isOverdue = false;                 // it has waited so long for its answer that others go on

protected:
    virtual bool Start();                   // false: ask again later
    virtual void Send() = 0;
    virtual void Complete() = 0;            // posts the result

    u32 result = 0;

private:
    enum class State { Start, Connecting, Sent, Replied };
    State state = State::Start;
    const GcServer server;
    u32 linkId = 0;                         // over which it was sent
};

void GcRequestStart();                                  // results go to the calling event context
void GcRequestStop();                                   // deletes them; what is to last still goes out
void GcPumpRequests();                                  // as far as they go now
void GcCancelRequestsMatching(u32 mask);                // by their bits or their type; they end at the next pump
void GcCancelRequest(u16 type);
bool GcHasRequest(u16 type);                            // one that has not been cancelled

GcRequest* GcFindRequest(u32 serial);                   // or null
bool GcRequestReplied(u32 serial, u32 result);          // true: it waited for this, and the result is 0
// The request that waits for an answer, when it is of that class.
template <typename T>
T* GcFindWaiting(u32 serial) {
    GcRequest* request = GcFindRequest(serial);
    return request && request->Waits() ? dynamic_cast<T*>(request) : nullptr;
}

s32  GcGetServerStatus(GcServer server, u32* linkId);   // 0 ready, -1 under way, else why there is no connection
void GcPostLoggedIn();

// To the screens.
void GcPost(GcEvent code, const void* data, u32 size);
template <typename T>
void GcPost(GcEvent code, const T& data) { GcPost(code, &data, sizeof data); }
