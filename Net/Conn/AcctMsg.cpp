#include "Net/Conn/GameMsg.h"

static constexpr MsgRecvEntry Receive[] = {
    MsgIn<16, u16, u16, u16>(),
    MsgIn<17, u8>(),
    MsgIn<18, u16>(),
    MsgIn<19, u16>(),
    MsgIn<20, u8>(),
    MsgIn<21, u8, u32, u32>(),
    MsgIn<22, u8, u32>(),
    MsgIn<23, MsgText<122>>(),
    MsgIn<24, u8, u8, u32, u32, u8>(),
    MsgIn<25, MsgList<u32, 8>>(),
    MsgIn<26, u16, u8, MsgRows<64, u32>>(),
    MsgIn<27, u16, MsgRows<64, u32>>(),
    MsgIn<28>(),
    MsgIn<29, u16, u8>(),
    MsgIn<30, MsgList<u32, 128>>(),
};

const MsgTables AcctMsgTables = {{}, Receive};
