#include "Net/Conn/CommMsg.h"

static constexpr MsgSendEntry Send[] = {
    CommMsgSendChat,
};

static constexpr MsgRecvEntry Receive[] = {
    MsgIn<MSG_CHAT_ACKNOWLEDGED, u32>(),
};

const MsgTables CommMsgTables = {Send, Receive};
