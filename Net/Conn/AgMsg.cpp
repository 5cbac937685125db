/*
 * Ties the agent messages of the game connection to code in both directions: two reports go out,
 * and the incoming rows hand clock, movement and state changes to the Ag functions. Both tables
 * are constant and leave the file together as one pair.
 */
#include "Net/Conn/AgMsg.h"

#include "Engine/Agent/AgServer.h"

// These are the same objects that callers invoke to send, so the header alone ties each one to its
// message number.
static constexpr MsgSendEntry Send[] = {
    AgMsgSendSilence, AgMsgSendSilenceEnds,
};

// A follow message has the fields of a walk message plus one more u32 at the end.
static constexpr MsgRecvEntry Receive[] = {
    MsgIn<MSG_TICK, u32>::To<AgOnTick>,
    MsgIn<MSG_TIME, u32>::To<AgOnSetTime>,
    MsgIn<MSG_AGENT, u32, u32, u8, u8, MsgPoint, MsgPair, u8, f32, f32, MsgFloatBits, u32, MsgFloatBits, u32, u32, u32,
          u32, MsgPair, MsgPoint, u32, MsgPoint>::To<AgOnCreate>,
    MsgIn<MSG_AGENT_REMOVED, u32>::To<AgOnRemove>,
    MsgIn<MSG_AGENT_EVENT, u32, u32>::To<AgOnEvent>,
    MsgIn<MSG_AGENT_CHECKSUM, u32, u32>::To<AgOnCheck>,
    MsgIn<MSG_AGENT_IDENTITY, u32, u32>::To<AgOnKindValue>,
    MsgIn<MSG_AGENT_FACING, u32, MsgPair, u8>::To<AgOnFacing>,
    MsgIn<MSG_AGENT_FLAGS, u32, u8>::To<AgOnFlags>,
    MsgIn<MSG_AGENT_BASE_SPEED, u32, f32>::To<AgOnBaseSpeed>,
    MsgIn<MSG_AGENT_STOPPED, u32>::To<AgOnStop>,
    MsgIn<MSG_AGENT_WALK, u32, MsgPoint, u16>::To<AgOnWalk>,
    MsgIn<MSG_AGENT_FOLLOW, u32, MsgPoint, u16, u32>::To<AgOnFollow>,
    MsgIn<MSG_AGENT_SPEED_FACTOR, u32, f32, u8>::To<AgOnSpeedFactor>,
    MsgIn<MSG_AGENT_POSITION, u32, MsgPoint>::To<AgOnPosition>,
    MsgIn<MSG_AGENT_STOPPED_TURNING, u32>::To<AgOnStopTurn>,
    MsgIn<MSG_AGENT_TURN, u32, MsgFloatBits, MsgFloatBits>::To<AgOnTurn>,
    MsgIn<MSG_AGENT_GROUP, u32, u32>::To<AgOnGroup>,
};

const MsgTables AgMsgTables = {Send, Receive};
