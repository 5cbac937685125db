#include "Net/Conn/TrdMsg.h"

#include "Game/Client/TrdCli.h"

static constexpr MsgSendEntry Send[] = {
    TrdMsgSendBegin, TrdMsgSendEnd, TrdMsgSendAddItem, TrdMsgSendSubmit, TrdMsgSendDisagree, TrdMsgSendRemoveItem,
    TrdMsgSendTakeBack, TrdMsgSendAgree,
};

static constexpr MsgRecvEntry Receive[] = {
    MsgIn<0, u32>::To<TrdCliOnEnded>,
    MsgIn<1, u8>::To<TrdCliOnAnswer>,
    MsgIn<2, u8, u32>::To<TrdCliOnBegun>,
    MsgIn<3, u32>::To<TrdCliOnPartnerGold>,
    MsgIn<4, u32, u8>::To<TrdCliOnPartnerItem>,
    MsgIn<5, u32>::To<TrdCliOnPartnerStatus>,
    MsgIn<6>::To<TrdCliOnPartnerChanges>,
    MsgIn<7>::To<TrdCliOnLocked>,
    MsgIn<8>::To<TrdCliOnNotice>,
    MsgIn<9>::To<TrdCliOnCompleted>,
};

const MsgTables TrdMsgTables = {Send, Receive};
