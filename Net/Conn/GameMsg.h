#pragma once
#include "Net/Conn/GcGame.h"
#include "Net/Conn/MsgNames.h"
#include "Net/Msg/MsgTable.h"

// The protocol of the game server. Each module that keeps the client's state has a file for its messages here, such as
// CharMsg or ItMsg. The table of received messages in that file names the handler of each message.

extern const MsgTables AcctMsgTables, AgMsgTables, CharMsgTables, CiMsgTables, CommMsgTables, GdMsgTables, GuMsgTables,
    ItMsgTables, MsMsgTables, PyMsgTables, TrdMsgTables, GcGameTables;
std::span<const MsgTables* const> GameMsgAllTables();

// A message to the game server. To send one, call it like a function, with its fields as arguments.
template <u32 Code, typename... T>
using GameOut = MsgOutVia<GcGetGameConnection, Code, T...>;

// Handlers call this before they ignore an invalid message. It logs the reason.
//     if (!quest)
//         return GameMsgRefuse(__func__, id, "Not in the quest log");
void GameMsgRefuse(const char* operation, u32 id, const char* reason);
