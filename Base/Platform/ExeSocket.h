#pragma once
#include "Host/HostNet.h"

// TCP connections whose owners never block: they queue bytes, and are told everything else on the socket thread,
// one notification at a time.

struct W9xSocketRecord;

enum class ExeSocketCode : u32 {
    Failed = 0,             // the connection was not made, or given up; there is no socket
    Connected = 1,          // answer false to shut it down again
    Closed = 2,             // by the peer, by an error or by this side, behind the last data; now destroy it
    Data = 4,               // answer false to shut it down
};

// What comes with a notification; only the fields of its code are set.
struct ExeSocketEvent {
    void* parameter = nullptr;          // Failed, Connected: the caller's own word
    HostAddress peer = {};              // Connected
    u32 firstByte = 0;                  // Failed, Connected: of the initial data
    const u8* data = nullptr;           // Data
    u32 size = 0;
    u32 consumed = 0;                   // Data: set by the owner; the rest is kept and comes again with the next bytes
};

// user is a word of the socket's own, null at first.
using ExeSocketNotifyProc = bool (*)(W9xSocketRecord* socket, ExeSocketCode code, ExeSocketEvent& event, void*& user);

constexpr u32 ExeSocketReceiveCapacity = 2920;    // a message that never fits is a protocol error: the socket is closed

struct ExeSocketOptions { u32 sendBuffer = 0, receiveBuffer = 0; };     // 0: the system's own sizes
// Every connect ends in exactly one Connected or Failed, also one that fails at once. id is set before that and is
// never 0, except while the program exits: then nothing follows. The initial data are the first bytes that the peer
// receives.
void ExeSocketConnect(u32& id, const HostAddress& peer, ExeSocketNotifyProc notify, void* parameter,
                      const void* data = nullptr, u32 size = 0, const ExeSocketOptions& options = {});
void ExeSocketClose(ExeSocketNotifyProc notify, u32 id);    // gives up a pending connect; id 0: all with this procedure

// For a connected socket, on any thread until it is destroyed.
bool ExeSocketSend(W9xSocketRecord* socket, const void* data, u32 size);      // sent or queued; false when it is closed
void ExeSocketShutdown(W9xSocketRecord* socket);               // Closed follows
void ExeSocketSetNagle(W9xSocketRecord* socket, bool on);
void ExeSocketDestroy(W9xSocketRecord* socket);                // after Closed, also from inside it

void ExeSocketStop();       // the program's exit: ends the socket thread
