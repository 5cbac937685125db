#include "Net/Conn/GameMsg.h"

std::span<const MsgTables* const> GameMsgAllTables() {
    static constexpr const MsgTables* all[] = {
        &GcGameTables, &AcctMsgTables, &AgMsgTables, &CharMsgTables, &CiMsgTables, &CommMsgTables, &GdMsgTables,
        &GuMsgTables,  &ItMsgTables,   &MsMsgTables, &PyMsgTables,   &TrdMsgTables,
    };
    return all;
}
