#pragma once
#include "Base/rtl/List.h"
#include "Net/Conn/GcEvent.h"

#include <span>

// The queue of requests to the servers. The first request waits for a connection, sends its message, waits for the
// answer and posts its result. Then the next one starts. A request without an answer delays the others by ten seconds
// at most. Everything here belongs to the event context that has started the network.

// A request's id contains its type in the low 16 bits, and these flags.
constexpr u32 GcRequestBit = 0x80000000;            // always set
constexpr u32 GcRequestMap = 0x40000000;            // enters a map or joins its game server
constexpr u32 GcRequestLeaveGame = 0x20000000;      // only in masks: also leaves the game server
constexpr u32 GcRequestLogsIn = 0x10000000;         // can change who is logged in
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

// The auth server's data about an account that logs in. The data is only valid during the call.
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
    explicit GcRequest(u32 type, GcServer server = GcServer::Auth);     // adds the request to the end of the queue
    virtual ~GcRequest() = default;

    bool Advance();                         // continues as far as possible; returns true when the request is complete
    void Finish(u32 outcome);               // called when the answer has arrived
    void Cancel() { result = GcResultCancelled; }
    bool IsCancelled() const { return result == GcResultCancelled; }
    void SendImmediately();                 // sends the message before its turn, if there is a connection
    bool IsAwaitingAnswer() const { return state == State::Sent; }

    virtual void OnText(const char16_t* text) {}
    virtual void OnServerAddress(const HostAddress& address, u32 value) {}
    virtual void OnLoginReply(const GcLoginReply& reply) {}
    // The server may carry out a request although the client has cancelled it. OnLateSuccess is called in that case if
    // AcceptsLateAnswer returns true.
    virtual bool AcceptsLateAnswer() const { return false; }
    virtual void OnLateSuccess() {}

    TLink queueLink;
    const u32 serial;                       // identifies the request in messages; never 0
    u32 id;
    bool isOverdue = false;                 // has waited so long for its answer that the next requests can start

protected:
    virtual bool Start();                   // returns false to try again later
    virtual void Send() = 0;
    virtual void Complete() = 0;            // posts the result

    u32 result = 0;

private:
    bool Continue();
    bool SendWhenConnected();
    bool CheckLostLink();

    enum class State { Start, Connecting, Sent, Replied };
    State state = State::Start;
    const GcServer server;
    u32 linkId = 0;                         // the link that it was sent over
};

void GcRequestStart();                                  // results are posted to the calling event context
void GcRequestStop();                                   // deletes all requests; some of them are still sent
void GcPumpRequests();                                  // continues all requests as far as possible
void GcCancelRequestsMatching(u32 mask);                // by their flags or their type; they end at the next pump
void GcCancelRequest(u16 type);
bool GcHasRequest(u16 type);                            // ignores cancelled ones

GcRequest* GcFindRequest(u32 serial);                   // null if there is none
bool GcRequestReplied(u32 serial, u32 result);          // true if the request was waiting and the result is 0
// Returns the request with this number if it is waiting for its answer and belongs to class T.
template <typename T>
T* GcFindAwaitingAnswer(u32 serial) {
    GcRequest* request = GcFindRequest(serial);
    return request && request->IsAwaitingAnswer() ? dynamic_cast<T*>(request) : nullptr;
}

s32  GcGetServerStatus(GcServer server, u32* linkId);   // 0: ready, -1: connecting, otherwise the error
void GcPostLoggedIn();
void GcPostBytes(u32 event, const void* data, u32 size);    // use GcPost instead

// Posts an event to the user interface. A smaller `size` leaves out the end of the data.
template <typename Data>
void GcPost(GcEvent<Data> event, const std::type_identity_t<Data>& data, u32 size = sizeof(Data)) {
    GcPostBytes(event, &data, size);
}
inline void GcPost(GcEvent<> event) { GcPostBytes(event, nullptr, 0); }
