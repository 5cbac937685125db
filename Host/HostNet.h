#pragma once
#include "Base/rtl/Types.h"

// TCP sockets and host-name look-ups. Their results arrive in a queue.
//
// Every connect call leads to exactly one Connect message, followed by Write if it succeeded. After Read, call receive
// until it would block: only new bytes cause another message. Write arrives again after a send that was only partly
// accepted. Close arrives once, after the last Read: the peer closed the connection, or there was an error or a
// shutdown on this side. Messages that were queued before a socket was closed still arrive, so ignore messages whose
// tag no longer belongs to an open socket.

struct HostNetQueue;
struct HostSocket;

struct HostAddress { u16 family, port; u32 ip; u8 zero[16]; };    // 24 bytes; port and ip in network byte order
enum : u32 { HostNetConnect = 1, HostNetRead = 2, HostNetWrite = 3, HostNetClose = 4, HostNetLookup = 5 };
struct HostNetMessage { u32 kind, tag, value, count; const u32* ips; };           // ips: valid until the next wait
HostNetQueue* HostNetQueueCreate();
void HostNetQueueDestroy(HostNetQueue* queue);        // its sockets and look-ups remain valid, but send no messages
void HostNetQueueWait(HostNetQueue* queue, HostNetMessage& out);               // blocks
void HostNetQueuePost(HostNetQueue* queue, u32 kind, u32 tag, u32 value);      // any thread; `kind` from 0x100 on

enum : s32 { HostNetWouldBlock = -1, HostNetFailed = -2 };
HostSocket* HostSocketCreate(u32 sendBuffer, u32 receiveBuffer, bool blocking);    // IPv4 TCP; sizes 0 = default
void HostSocketWatch(HostSocket* socket, HostNetQueue* queue, u32 tag);        // before the connect call
// Returns 0 if connected, otherwise HostNetWouldBlock or HostNetFailed. Gives up after about 15 s.
s32  HostSocketConnect(HostSocket* socket, const HostAddress& peer);
// Returns the number of bytes accepted, HostNetWouldBlock or HostNetFailed.
s32  HostSocketSend(HostSocket* socket, const void* data, u32 size);
// Returns the number of bytes received, 0 if the peer has closed the connection, HostNetWouldBlock or HostNetFailed.
// `capacity` must not be 0.
s32  HostSocketReceive(HostSocket* socket, void* data, u32 capacity);
bool HostSocketGetPeer(HostSocket* socket, HostAddress& out);                  // false: not connected, or an error
void HostSocketSetNoDelay(HostSocket* socket, bool enabled);
void HostSocketShutdown(HostSocket* socket);          // both directions; ends a blocking receive on another thread
void HostSocketClose(HostSocket* socket);

// Returns the look-up's id, or 0 if it can't be started. The result arrives as a Lookup message, whose value is 0 if
// the host was found, and 1 otherwise.
u32  HostLookupStart(HostNetQueue* queue, const char* host, u32 tag);
void HostLookupCancel(u32 lookup);                    // its message won't arrive
u32  HostLookupSync(const char* host, u32* ips, u32 capacity);                 // blocks; number of addresses
u32  HostNetLocalAddresses(u32* ips, u32 capacity);   // of all active interfaces except loopback
