#include "Net/Conn/AgMsg.h"

static constexpr MsgSendEntry Send[] = {
    AgMsgSend12, AgMsgSend13,
};

static constexpr MsgRecvEntry Receive[] = {
    MsgIn<31, u32>(),
    MsgIn<32, u32>(),
    MsgIn<33, u32, u32, u8, u8, MsgPlace, MsgPair, u8, f32, f32, MsgFloatBits, u32, MsgFloatBits, u32, u32, u32, u32,
          MsgPair, MsgPlace, u32, MsgPlace>(),
    MsgIn<34, u32>(),
    MsgIn<35, u32, u32>(),
    MsgIn<36, u32, u32>(),
    MsgIn<37, u32, u32>(),
    MsgIn<38, u32, MsgPair, u8>(),
    MsgIn<39, u32, u8>(),
    MsgIn<40, u32, f32>(),
    MsgIn<41, u32>(),
    MsgIn<42, u32, MsgPlace, u16>(),
    MsgIn<43, u32, MsgPlace, u16, u32>(),
    MsgIn<44, u32, f32, u8>(),
    MsgIn<45, u32, MsgPlace>(),
    MsgIn<46, u32>(),
    MsgIn<47, u32, MsgFloatBits, MsgFloatBits>(),
    MsgIn<48, u32, u32>(),
};

const MsgTables AgMsgTables = {Send, Receive};
