#pragma once
#include "Base/rtl/Types.h"

// TCP sockets and host-name look-ups. Their results arrive in a queue.
//
// Every connect call leads to exactly one Connect message, followed by Write if it succeeded. After Read, call receive
// until it would block: only new bytes cause another message. Write arrives again after a send that was only partly
// accepted. Close arrives once, after the last Read: the peer closed the connection, or there was an error or a
// shutdown on this side. Messages that were queued before a socket was closed still arrive; their tags are then
// unknown.

struct HostNetQueue;
struct HostSocket;

struct HostAddress { u16 family, port; u32 ip; u8 zero[16]; };    // 24 bytes; port and ip in network order
enum : u32 { HostNetConnect = 1, HostNetRead = 2, HostNetWrite = 3, HostNetClose = 4, HostNetLookup = 5 };
struct HostNetMessage { u32 kind, tag, value, count; const u32* ips; };           // ips: valid until the next wait
HostNetQueue* HostNetQueueCreate();
void HostNetQueueDestroy(HostNetQueue* queue);        // sockets and look-ups may outlive it, but fall silent
void HostNetQueueWait(HostNetQueue* queue, HostNetMessage& out);               // blocks
void HostNetQueuePost(HostNetQueue* queue, u32 kind, u32 tag, u32 value);      // any thread; own kinds from 0x100

enum : s32 { HostNetWouldBlock = -1, HostNetFailed = -2 };
HostSocket* HostSocketCreate(u32 sendBuffer, u32 receiveBuffer, bool blocking);    // IPv4 TCP; sizes 0 = default
void HostSocketWatch(HostSocket* socket, HostNetQueue* queue, u32 tag);        // before the connect call
s32  HostSocketConnect(HostSocket* socket, const HostAddress& peer);           // 0 connected, or a code above; about 15 s at most
s32  HostSocketSend(HostSocket* socket, const void* data, u32 size);           // bytes taken, or a code
s32  HostSocketReceive(HostSocket* socket, void* data, u32 room);              // bytes, 0 peer closed, or a code; room not 0
bool HostSocketGetPeer(HostSocket* socket, HostAddress& out);                  // false: not connected, or a pending error
void HostSocketSetNoDelay(HostSocket* socket, bool on);
void HostSocketShutdown(HostSocket* socket);          // both directions; ends a blocking receive on another thread
void HostSocketClose(HostSocket* socket);

u32  HostLookupStart(HostNetQueue* queue, const char* host, u32 tag);          // look-up id, 0 refused; one Lookup message: value 0 found, 1 failed
void HostLookupCancel(u32 lookup);                    // its message won't arrive
u32  HostLookupSync(const char* host, u32* ips, u32 room);                     // blocks; the number of addresses
u32  HostNetLocalAddresses(u32* ips, u32 room);       // of all active interfaces except loopback
