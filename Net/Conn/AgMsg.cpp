#include "Net/Conn/AgMsg.h"

#include "Engine/Agent/AgServer.h"

static constexpr MsgSendEntry Send[] = {
    AgMsgSendSilence, AgMsgSendSilenceEnds,
};

static constexpr MsgRecvEntry Receive[] = {
    MsgIn<31, u32>::To<AgOnTick>,
    MsgIn<32, u32>::To<AgOnSetTime>,
    MsgIn<33, u32, u32, u8, u8, MsgPoint, MsgPair, u8, f32, f32, MsgFloatBits, u32, MsgFloatBits, u32, u32, u32, u32,
          MsgPair, MsgPoint, u32, MsgPoint>::To<AgOnCreate>,
    MsgIn<34, u32>::To<AgOnRemove>,
    MsgIn<35, u32, u32>::To<AgOnEvent>,
    MsgIn<36, u32, u32>::To<AgOnCheck>,
    MsgIn<37, u32, u32>::To<AgOnKindValue>,
    MsgIn<38, u32, MsgPair, u8>::To<AgOnFacing>,
    MsgIn<39, u32, u8>::To<AgOnFlags>,
    MsgIn<40, u32, f32>::To<AgOnBaseSpeed>,
    MsgIn<41, u32>::To<AgOnStop>,
    MsgIn<42, u32, MsgPoint, u16>::To<AgOnWalk>,
    MsgIn<43, u32, MsgPoint, u16, u32>::To<AgOnFollow>,
    MsgIn<44, u32, f32, u8>::To<AgOnSpeedFactor>,
    MsgIn<45, u32, MsgPoint>::To<AgOnPosition>,
    MsgIn<46, u32>::To<AgOnStopTurn>,
    MsgIn<47, u32, MsgFloatBits, MsgFloatBits>::To<AgOnTurn>,
    MsgIn<48, u32, u32>::To<AgOnGroup>,
};

const MsgTables AgMsgTables = {Send, Receive};
