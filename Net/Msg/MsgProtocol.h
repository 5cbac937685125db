#pragma once
#include "Base/rtl/Handle.h"
#include "Net/Msg/MsgFormat.h"

#include <vector>

// A protocol is the set of messages that two ends exchange. Modules add their messages before a connection uses it.

// Handles a decoded message. `user` is what the connection's owner passes to MsgConnReceive. Returns false to close the
// connection.
using MsgHandler = bool (*)(const u32* record, void* user);

struct MsgSendEntry { MsgFormat format; };
struct MsgRecvEntry {
    MsgFormat format;
    MsgHandler handler = nullptr;
};

struct MsgTables {
    std::span<const MsgSendEntry> send;
    std::span<const MsgRecvEntry> receive;
};

enum : u32 { MsgProtocolGame = 0, MsgProtocolAuth = 3 };

// Adds messages to a protocol. Side 0 is the client, side 1 the server. Fields that the client sends can have up to 512
// bytes, and those from the server 4096.
void MsgProtocolRegister(u32 protocolId, u32 side, const MsgTables& tables);
void MsgProtocolUnregister(u32 protocolId, u32 side);       // existing connections continue to use it

class MsgProtocol;
MsgProtocol* MsgProtocolAcquire(u32 protocolId, u32 side, u32* maxRecordSize);         // null if it isn't registered
void MsgProtocolRelease(MsgProtocol* protocol);
const MsgSendEntry& MsgProtocolGetSendEntry(const MsgProtocol& protocol, u32 code);    // the code must be registered
const MsgRecvEntry* MsgProtocolGetRecvEntry(const MsgProtocol& protocol, u32 code);    // null if it isn't registered
