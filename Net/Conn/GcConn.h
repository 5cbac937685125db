#pragma once
#include "Host/HostNet.h"

struct W9xSocketRecord;
enum class GcServer : u32;

// Net/Conn holds the client's two connections: to the auth server, which knows accounts and characters, and to the game
// server of the map that one plays on. Screens ask through GcRequests.h and hear the answers as the events of
// GcEvent.h; each question is a request in the queue of GcRequest.h, which waits for its connection and its answer.
// What the game server says goes through the tables in the files named ...Msg to the modules that keep the client's
// state.
//
// Here are the network's start and end, and the links to both servers. They are made on the socket and look-up threads;
// whatever happens to them is told in the event context that started the network. Times are milliseconds.

void GcNetStart();
void GcNetStop();
void GcSetAuthServer(const char16_t* address);          // the only one from now on; a text that is none changes nothing

// Which group of auth servers is used. preferred comes first, if it is one of them. True when the group has changed.
constexpr u32 GcSelectionCurrent = 1;
bool GcConnSelectServer(u32 selection, const HostAddress& preferred);
// header is what the server gets to read first.
void GcConnConnectTo(GcServer server, const HostAddress& address, const void* header, u32 size);
void GcConnCloseKind(GcServer server);
void GcConnDoubtAddresses();                            // the auth servers are looked up anew before the next request
s32  GcConnGetStatus();                                 // -1 under way, else why there is no auth server

// What happens to a link: either ConnectFailed, or Connected and in the end Closed and Freed.
struct GcLinkEvent {
    enum Code { ConnectFailed, Connected, Data, Closed, Freed } code;
    u32 linkId = 0;
    W9xSocketRecord* socket = nullptr;                  // none in a replay
    HostAddress address = {};                           // Connected
    u8  secret[20] = {};                                // Connected: random, for the key exchange
    const void* data = nullptr;                         // Data
    u32 size = 0;
};
// connection is a word of the link's owner. False drops the link.
using GcLinkCallback = bool (*)(const GcLinkEvent& event, void*& connection);
