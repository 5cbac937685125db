#pragma once
#include "Net/Conn/GcGame.h"
#include "Net/Msg/MsgTable.h"

// The game server's protocol. Its messages belong to the modules that keep the client's state. Each has its tables in a
// file of its own here (CharMsg, ItMsg, ...), and hears a message once its handler stands in the receiving table.

extern const MsgTables AcctMsgTables, AgMsgTables, CharMsgTables, CiMsgTables, CommMsgTables, GdMsgTables, GuMsgTables,
    ItMsgTables, MsMsgTables, PyMsgTables, TrdMsgTables, GcGameTables;
std::span<const MsgTables* const> GameMsgAllTables();

// A message to the game server, sent by calling it with its fields.
template <u32 Code, typename... T>
using GameOut = MsgOutOver<GcGetGameConnection, Code, T...>;

// For handlers: what breaks a rule is logged and dropped, and never ends the program.
//     if (!quest)
//         return GameMsgRefuse(__func__, id, "Not in the log");
void GameMsgRefuse(const char* operation, u32 id, const char* reason);
