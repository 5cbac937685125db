#pragma once
#include "Base/rtl/Handle.h"
#include "Net/Msg/MsgFormat.h"

#include <vector>

// The messages that two ends exchange, by code. Modules add their tables to a protocol while no connection uses it.

// A decoded message goes to its handler; false ends the connection. user is the connection's own word.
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

// Side 0 is the client's view: it sends small areas and receives large ones. Side 1 is the server's.
void MsgProtocolRegister(u32 protocolId, u32 side, const MsgTables& tables);
void MsgProtocolUnregister(u32 protocolId, u32 side);       // connections keep theirs to their end

class MsgProtocol;
MsgProtocol* MsgProtocolAcquire(u32 protocolId, u32 side, u32* largestRecord);     // null: not registered
void MsgProtocolRelease(MsgProtocol* protocol);
const MsgSendEntry& MsgProtocolGetSendEntry(const MsgProtocol& protocol, u32 code);    // the code must be registered
const MsgRecvEntry* MsgProtocolGetRecvEntry(const MsgProtocol& protocol, u32 code);    // or null
