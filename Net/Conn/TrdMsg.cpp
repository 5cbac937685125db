/*
 * Lists the trade requests that can be sent, and connects each trade message from the server with
 * its field types and handler. The state of the trade is not kept here.
 */
#include "Net/Conn/TrdMsg.h"

#include "Game/Client/TrdCli.h"

static constexpr MsgSendEntry Send[] = {
    TrdMsgSendBegin, TrdMsgSendEnd, TrdMsgSendAddItem, TrdMsgSendSubmit, TrdMsgSendDisagree, TrdMsgSendRemoveItem,
    TrdMsgSendTakeBack, TrdMsgSendAgree,
};

// The last four messages have no fields; only their two-byte code arrives.
static constexpr MsgRecvEntry Receive[] = {
    MsgIn<MSG_TRADE_ENDED, u32>::To<TrdCliOnEnded>,
    MsgIn<MSG_TRADE_ANSWER, u8>::To<TrdCliOnAnswer>,
    MsgIn<MSG_TRADE_STARTED, u8, u32>::To<TrdCliOnBegun>,
    MsgIn<MSG_PARTNER_GOLD, u32>::To<TrdCliOnPartnerGold>,
    MsgIn<MSG_PARTNER_ITEM, u32, u8>::To<TrdCliOnPartnerItem>,
    MsgIn<MSG_PARTNER_STATE, u32>::To<TrdCliOnPartnerStatus>,
    MsgIn<MSG_PARTNER_OFFER_RETRACTED>::To<TrdCliOnPartnerChanges>,
    MsgIn<MSG_TRADE_LOCKED>::To<TrdCliOnLocked>,
    MsgIn<MSG_PARTNER_NOTICE>::To<TrdCliOnNotice>,
    MsgIn<MSG_TRADE_COMPLETED>::To<TrdCliOnCompleted>,
};

const MsgTables TrdMsgTables = {Send, Receive};
