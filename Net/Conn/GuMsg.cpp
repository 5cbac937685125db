#include "Net/Conn/GuMsg.h"

#include "Game/Client/GuCliServer.h"

static constexpr MsgSendEntry Send[] = {
    GuMsgSendDemote, GuMsgSendMakeLeader, GuMsgSendInvite, GuMsgSendAccept, GuMsgSendDecline, GuMsgSendRemoveGuest,
    GuMsgSendRemoveAlly, GuMsgSendRemoveMember, GuMsgSendLeave, GuMsgSendLeaveAlliance, GuMsgSendPromote,
    GuMsgSendAnnouncement, GuMsgSendCancelInvitation,
};

// The handlers in GuCliServer.h explain what the messages mean.
static constexpr MsgRecvEntry Receive[] = {
    MsgIn<281, u16, MsgBlob<16>, u8, u32>::To<GuCliOnMsg281>,
    MsgIn<282, MsgBlob<16>>::To<GuCliOnMsg282>,
    MsgIn<283, u16, MsgBlob<16>, u8>::To<GuCliOnMsg283>,
    MsgIn<284>::To<GuCliOnMsg284>,
    MsgIn<285, u16, u8, u8, u32, MsgText<32>, MsgText<6>, u8, u8, u8, u8, u8, u16, u8>::To<GuCliOnMsg285>,
    MsgIn<286, u32, u8>::To<GuCliOnMsg286>,
    MsgIn<287>::To<GuCliOnMsg287>,
    MsgIn<288, u8>::To<GuCliOnMsg288>,
    MsgIn<289, u16, u32>::To<GuCliOnMsg289>,
    MsgIn<290, u32, MsgText<64>>::To<GuCliOnMsg290>,
    MsgIn<291, u16, MsgBlob<16>, MsgText<32>, MsgText<6>, u8, u8, u8, u8, u8, u8, u16, u8, u8, u32,
          u8>::To<GuCliOnMsg291>,
    MsgIn<292, u16, MsgBlob<16>, MsgText<32>, MsgText<6>, u8, u8, u8, u8, u8, u8, u8, u16, u8, u8, u32, u32, u32, u32,
          u8>::To<GuCliOnMsg292>,
    MsgIn<293, u16, u8, u32>::To<GuCliOnMsg293>,
    MsgIn<294, MsgBlob<16>, MsgText<32>, MsgText<6>, MsgText<20>, u32, u32, u8>::To<GuCliOnMsg294>,
    MsgIn<295, MsgBlob<16>, u8>::To<GuCliOnMsg295>,
    MsgIn<296, u16, u32>::To<GuCliOnMsg296>,
    MsgIn<297, u16, u8>::To<GuCliOnMsg297>,
    MsgIn<298, MsgText<20>, MsgText<20>, MsgText<20>, MsgText<64>, u32, u32, u32, u32, u8>::To<GuCliOnMsg298>,
    MsgIn<299, MsgText<20>>::To<GuCliOnMsg299>,
    MsgIn<300, MsgText<20>>::To<GuCliOnMsg300>,
    MsgIn<301, MsgText<20>>::To<GuCliOnMsg301>,
    MsgIn<302, u32, MsgText<64>>::To<GuCliOnMsg302>,
    MsgIn<303, u32, u32>::To<GuCliOnMsg303>,
    MsgIn<304, u8>::To<GuCliOnMsg304>,
    MsgIn<305, u16>::To<GuCliOnMsg305>,
    MsgIn<306, MsgText<256>, MsgText<20>>::To<GuCliOnMsg306>,
    MsgIn<307, u16, u32>::To<GuCliOnMsg307>,
    MsgIn<308>::To<GuCliOnMsg308>,
    MsgIn<309, u32, u8>::To<GuCliOnMsg309>,
    MsgIn<310, u32>::To<GuCliOnMsg310>,
    MsgIn<311>::To<GuCliOnMsg311>,
};

const MsgTables GuMsgTables = {Send, Receive};
