/*
 * Gathers the message tables of the game server's modules into one list, and logs an error with
 * operation, id and reason when a handler refuses a message.
 */
#include "Net/Conn/GameMsg.h"

#include "Base/rtl/Log.h"

std::span<const MsgTables* const> GameMsgAllTables() {
    static constexpr const MsgTables* tables[] = {
        &GcGameTables, &AcctMsgTables, &AgMsgTables, &CharMsgTables, &CiMsgTables, &CommMsgTables, &GdMsgTables,
        &GuMsgTables,  &ItMsgTables,   &MsMsgTables, &PyMsgTables,   &TrdMsgTables,
    };
    return tables;
}

void GameMsgRefuse(const char* operation, u32 id, const char* reason) {
    LogPrintf(LOG_ERROR, "%s (%u): %s", operation, id, reason);
}
