#pragma once
#include "Base/rtl/Types.h"
#include "Net/Msg/MsgCode.h"

struct W9xSocketRecord;

// An enciphered connection that carries described messages. All calls come from the event context that owns it.
//
// A new connection sends its half of the key exchange. What is sent before the server has answered is lost.

struct MsgConn;

// The key exchange has ended: 0, or the server's reason for a refusal. False ends the connection.
using MsgConnReady = bool (*)(void* user, u32 result);

constexpr u32 MsgKeySize = 20;

// secret is what the exchange starts from; it must be random. Null when the protocol is not registered or the settings
// hold no key exchange. Without a socket everything runs as always and the output is dropped.
MsgConn* MsgConnCreate(W9xSocketRecord* socket, u32 protocolId, MsgConnReady ready, const u8 (&secret)[MsgKeySize]);
void MsgConnDestroy(MsgConn* connection);           // the socket stays its owner's

// The record is the code and the fields, each with all its room; MsgTable.h has typed messages. With MsgBareCode in the
// size the next code goes out without the mark of the client.
constexpr u32 MsgBareCode = 0x80000000;
void MsgConnSend(MsgConn* connection, u32 size, const void* record);
// The same as a list: the code, then a value or an address for each field, and for rows one for each of their fields.
void MsgConnSendArgs(MsgConn* connection, const MsgArg* words, u32 count);
void MsgConnFlush(MsgConn* connection);

// user goes to every handler that runs. False: drop the link.
bool MsgConnReceive(MsgConn* connection, const void* data, u32 size, void* user);

void MsgConnSetNagle(MsgConn* connection, bool on);
void MsgConnSetThrottle(MsgConn* connection, u32 windowMs, u32 flushes);    // so many flushes of the batch in that time

// Sends what its connections have queued, once for each frame.
struct MsgSendBatch;
MsgSendBatch* MsgSendBatchCreate(u32 intervalMs);
void MsgSendBatchDestroy(MsgSendBatch* batch);
f32  MsgSendBatchGetDelay(const MsgSendBatch* batch);           // seconds until it is due; infinite with nothing queued
void MsgSendBatchFlush(MsgSendBatch* batch);
void MsgConnSetBatch(MsgConn* connection, MsgSendBatch* batch);
