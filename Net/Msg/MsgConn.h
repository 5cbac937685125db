#pragma once
#include "Base/rtl/Types.h"
#include "Net/Msg/MsgCode.h"

struct W9xSocketRecord;

// An encrypted connection that carries messages. All calls must come from the event context that owns it. A new
// connection starts the key exchange. Messages that are sent before the server has answered are lost.

struct MsgConn;

// Called when the key exchange has ended. `result` is 0, or the server's reason for refusing the connection. Returns
// false to close the connection.
using MsgConnReadyCallback = bool (*)(void* user, u32 result);

constexpr u32 MsgKeySize = 20;

// Creates a connection and starts the key exchange from `secret`, which must be random. Returns null if the protocol
// isn't registered or the settings contain no valid key exchange. Without a socket, everything works as usual, but the
// output is discarded.
MsgConn* MsgConnCreate(W9xSocketRecord* socket, u32 protocolId, MsgConnReadyCallback onReady,
                       const u8 (&secret)[MsgKeySize]);
void MsgConnDestroy(MsgConn* connection);           // the socket remains open

// Sends a message. The record contains the code and the fields, which all take up their maximum size. MsgTable.h has
// typed messages. If MsgOmitClientFlag is added to `size`, the code of this message is sent without MsgFromClient.
constexpr u32 MsgOmitClientFlag = 0x80000000;
void MsgConnSend(MsgConn* connection, u32 size, const void* record);
// Sends a message from a list of arguments: the code, then a value or an address for each field. A list of rows is
// passed as the number of rows, followed by the arguments of each row. MsgOmitClientFlag can be added to `count`.
void MsgConnSendArgs(MsgConn* connection, const MsgArg* args, u32 count);
void MsgConnFlush(MsgConn* connection);

// Decrypts and decodes what the server has sent. `user` is passed to every handler. Returns false if the connection has
// to be closed.
bool MsgConnReceive(MsgConn* connection, const void* data, u32 size, void* user);

// With Nagle's algorithm, the system delays small packets to combine them.
void MsgConnSetNagle(MsgConn* connection, bool isEnabled);
// Lets the batch send this connection's output at most `maxFlushes` times in `windowMs`.
void MsgConnSetThrottle(MsgConn* connection, u32 windowMs, u32 maxFlushes);

// Sends the output of several connections together, once per frame.
struct MsgSendBatch;
MsgSendBatch* MsgSendBatchCreate(u32 intervalMs);
void MsgSendBatchDestroy(MsgSendBatch* batch);
f32  MsgSendBatchGetDelay(const MsgSendBatch* batch);  // seconds until the next flush; infinite if nothing is queued
void MsgSendBatchFlush(MsgSendBatch* batch);
void MsgConnSetBatch(MsgConn* connection, MsgSendBatch* batch);
