#include "Net/Conn/TrdMsg.h"

static constexpr MsgSendEntry Send[] = {
    TrdMsgSend0, TrdMsgSend1, TrdMsgSend2, TrdMsgSend3, TrdMsgSend4, TrdMsgSend5, TrdMsgSend6, TrdMsgSend7,
};

static constexpr MsgRecvEntry Receive[] = {
    MsgIn<0, u32>(),
    MsgIn<1, u8>(),
    MsgIn<2, u8, u32>(),
    MsgIn<3, u32>(),
    MsgIn<4, u32, u8>(),
    MsgIn<5, u32>(),
    MsgIn<6>(),
    MsgIn<7>(),
    MsgIn<8>(),
    MsgIn<9>(),
};

const MsgTables TrdMsgTables = {Send, Receive};
