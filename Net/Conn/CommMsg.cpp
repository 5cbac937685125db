#include "Net/Conn/CommMsg.h"

static constexpr MsgSendEntry Send[] = {
    CommMsgSendChat,
};

static constexpr MsgRecvEntry Receive[] = {
    MsgIn<265, u32>(),
};

const MsgTables CommMsgTables = {Send, Receive};
