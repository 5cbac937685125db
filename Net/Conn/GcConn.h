#pragma once
#include "Host/HostNet.h"

struct W9xSocketRecord;
enum class GcServer : u32;

// Net/Conn contains the client's two connections: to the auth server, which manages accounts and characters, and to the
// game server that runs the current map. The windows of the user interface call the functions in GcRequests.h and
// receive the answers as the events in GcEvent.h. Each call adds a request to the queue in GcRequest.h, where it waits
// for its connection and its answer. The tables in the files named ...Msg pass messages from the game server to the
// modules that keep the client's state.
//
// This header starts and stops the network, and opens and closes the links to both servers. Other threads look up the
// servers and use the sockets, but the callbacks run in the event context that has started the network.

void GcNetStart();
void GcNetStop();
// Uses only this auth server from now on. Does nothing if the address is invalid.
void GcSetAuthServer(const char16_t* address);

// Selects a group of auth servers and connects to one of them, unless there is a connection already. `preferred` is the
// first choice if it belongs to the group. Returns true if the group has changed.
constexpr u32 GcSelectionCurrent = 1;                   // keeps the current group
bool GcConnSelectServer(u32 selection, const HostAddress& preferred);
// `header` is sent before anything else.
void GcConnConnectTo(GcServer server, const HostAddress& address, const void* header, u32 size);
void GcConnCloseKind(GcServer server);
void GcConnExpireAddresses();                           // the next request looks up the auth servers again
s32  GcConnGetStatus();                                 // -1: connecting, otherwise the error

// The beginning of the header that both servers expect.
struct GcHeaderStart {
    u8  zero = 0;
    u8  server;                                         // 4: auth server, 5: game server
    u16 size = 12;                                      // always 12, although the header of game servers is longer
    u32 build;                                          // of the client
    u32 one = 1;
};

// An event of a link. A link that can't connect only has the event ConnectFailed. Any other link begins with Connected
// and ends with Closed and then Freed.
struct GcLinkEvent {
    enum Code { ConnectFailed, Connected, Data, Closed, Freed } code;
    u32 linkId = 0;
    W9xSocketRecord* socket = nullptr;                  // null in a replay
    HostAddress address = {};                           // Connected
    u8  secret[20] = {};                                // Connected: random, for the key exchange
    const void* data = nullptr;                         // Data
    u32 size = 0;
};
// `connection` belongs to the callback, which can store any pointer there. Returns false to close the link.
using GcLinkCallback = bool (*)(const GcLinkEvent& event, void*& connection);
