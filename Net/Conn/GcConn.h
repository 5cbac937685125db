#pragma once
#include "Host/HostNet.h"

struct W9xSocketRecord;
enum class GcServer : u32;

// The network's start and end, and the links to the auth server and a game server: raw connections, made on the socket
// and look-up threads, whose every step comes to the event context that started the network.

bool GcNetStart(u32 port);                              // false: the program must end
void GcNetStop();
void GcSetAuthServer(const char16_t* address);          // the only one from now on; a text that is none changes nothing

constexpr u32 GcSelectionCurrent = 1;
// Which group of auth servers is used. preferred, when it is one of them, comes first. True when the group has changed.
bool GcConnSelectServer(u32 selection, const HostAddress& preferred);
void GcConnConnectTo(GcServer server, const HostAddress& address, const void* header, u32 size);
void GcConnCloseKind(GcServer server);
s32  GcConnGetStatus();                                 // -1 under way, else why there is no auth server

// What happens to a link, in this order. connection is a word of the link's owner.
enum class GcLinkCode { ConnectFailed, Connected, Closed, Freed, Data };
struct GcLinkEvent {
    GcLinkCode code;
    u32 linkId;
    W9xSocketRecord* socket;                            // null in a replay
    HostAddress address;                                // Connected
    const u8 (*secret)[20];                             // Connected: for the key exchange
    const void* data;                                   // Data
    u32 size;
};
using GcLinkCallback = bool (*)(const GcLinkEvent& event, void*& connection);     // false: drop the link
