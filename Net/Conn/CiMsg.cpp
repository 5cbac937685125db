#include "Net/Conn/CiMsg.h"

static constexpr MsgSendEntry Send[] = {
    CiMsgSend104,
};

static constexpr MsgRecvEntry Receive[] = {
    MsgIn<256>(),
    MsgIn<257, u8, u8>(),
    MsgIn<258, u8>(),
    MsgIn<259, u8>(),
    MsgIn<260, u32, u16, MsgText<80>>(),
    MsgIn<261>(),
    MsgIn<262, MsgList<u8, 1024>>(),
    MsgIn<263>(),
};

const MsgTables CiMsgTables = {Send, Receive};
