#pragma once
#include "Host/HostNet.h"

// TCP connections whose owners never block. Sent bytes are queued. Everything else is reported on the socket thread,
// one notification at a time.

struct W9xSocketRecord;

enum class ExeSocketCode : u32 {
    Failed = 0,             // the connection attempt failed or was cancelled; there is no socket
    Connected = 1,          // return false to close it again
    Closed = 2,             // by the peer, by an error or by this side, after the last data; now destroy the socket
    Data = 4,               // return false to close it
};

// The data of a notification. Only the fields that are marked with the notification's code are set.
struct ExeSocketEvent {
    void* parameter = nullptr;          // Failed, Connected: as passed to ExeSocketConnect
    HostAddress peer = {};              // Connected
    u32 firstByte = 0;                  // Failed, Connected: first byte of the initial data
    const u8* data = nullptr;           // Data
    u32 size = 0;
    u32 consumed = 0;                   // Data: set by the owner; the other bytes are passed again with the next ones
};

// `user` belongs to the owner of the socket and is null at first.
using ExeSocketNotifyProc = bool (*)(W9xSocketRecord* socket, ExeSocketCode code, ExeSocketEvent& event, void*& user);

constexpr u32 ExeSocketReceiveCapacity = 2920;    // if a message doesn't fit, the socket is closed with an error

struct ExeSocketOptions { u32 sendBuffer = 0, receiveBuffer = 0; };     // 0: the system's default
// Every call leads to exactly one Connected or Failed, even if it fails immediately. `id` is set before that. While the
// program exits, `id` is 0 and there is no notification. The initial data are the first bytes sent to the peer.
void ExeSocketConnect(u32& id, const HostAddress& peer, ExeSocketNotifyProc notify, void* parameter,
                      const void* data = nullptr, u32 size = 0, const ExeSocketOptions& options = {});
void ExeSocketClose(ExeSocketNotifyProc notify, u32 id);    // cancels a pending attempt; id 0: all with this callback

// These work on connected sockets, from any thread, until the socket is destroyed.
bool ExeSocketSend(W9xSocketRecord* socket, const void* data, u32 size);      // sent or queued; false if closed
void ExeSocketShutdown(W9xSocketRecord* socket);               // Closed follows
void ExeSocketSetNagle(W9xSocketRecord* socket, bool on);
void ExeSocketDestroy(W9xSocketRecord* socket);                // after Closed, or while handling it

void ExeSocketStop();       // ends the socket thread when the program exits
