/*
 * Lists the guild requests that the client can send, and connects each guild message from the
 * server with its field types and the client function that receives them. The tables hold no guild
 * data themselves: the decoder reads a message by its entry here, and the handler gets the values.
 */
#include "Net/Conn/GuMsg.h"

#include "Game/Client/GuCliServer.h"

// Contains every sender that GuMsg.h defines, in the same order. A request added there needs an
// entry here too.
static constexpr MsgSendEntry Send[] = {
    GuMsgSendDemote, GuMsgSendMakeLeader, GuMsgSendInvite, GuMsgSendAccept, GuMsgSendDecline, GuMsgSendRemoveGuest,
    GuMsgSendRemoveAlly, GuMsgSendRemoveMember, GuMsgSendLeave, GuMsgSendLeaveAlliance, GuMsgSendPromote,
    GuMsgSendAnnouncement, GuMsgSendCancelInvitation,
};

// Messages carry no total length, so the field types alone tell the decoder where the next message
// begins: MSG_GUILD_LEVEL takes 2 bytes for its code, 2 for the u16 and 1 for the u8. A wrong size
// here would shift everything that follows. Swapping two fields of equal size would decode without
// an error but hand the wrong values to the handler. A message whose code is in no table closes
// the connection.
static constexpr MsgRecvEntry Receive[] = {
    MsgIn<MSG_ALLIED_GUILD, u16, MsgBlob<16>, u8, u32>::To<GuCliOnMsg281>,
    MsgIn<MSG_ALLIED_GUILD_LEFT, MsgBlob<16>>::To<GuCliOnMsg282>,
    MsgIn<MSG_OWN_GUILD, u16, MsgBlob<16>, u8>::To<GuCliOnMsg283>,
    MsgIn<MSG_NO_GUILD>::To<GuCliOnMsg284>,
    MsgIn<MSG_TOWN_OWNER, u16, u8, u8, u32, MsgText<32>, MsgText<6>, u8, u8, u8, u8, u8, u16, u8>::To<GuCliOnMsg285>,
    MsgIn<MSG_GUILD_INVITATION_COUNT, u32, u8>::To<GuCliOnMsg286>,
    MsgIn<MSG_GUILD_DATA_END>::To<GuCliOnMsg287>,
    MsgIn<MSG_OWN_GUILD_RANK, u8>::To<GuCliOnMsg288>,
    MsgIn<MSG_GUILD_TOURNAMENT_POINTS, u16, u32>::To<GuCliOnMsg289>,
    MsgIn<MSG_GUILD_HISTORY, u32, MsgText<64>>::To<GuCliOnMsg290>,
    MsgIn<MSG_GUILD_WITHOUT_RATING, u16, MsgBlob<16>, MsgText<32>, MsgText<6>, u8, u8, u8, u8, u8, u8, u16, u8, u8, u32,
          u8>::To<GuCliOnMsg291>,
    MsgIn<MSG_GUILD, u16, MsgBlob<16>, MsgText<32>, MsgText<6>, u8, u8, u8, u8, u8, u8, u8, u16, u8, u8, u32, u32, u32,
          u32, u8>::To<GuCliOnMsg292>,
    MsgIn<MSG_GUILD_FACTION, u16, u8, u32>::To<GuCliOnMsg293>,
    MsgIn<MSG_GUILD_INVITATION, MsgBlob<16>, MsgText<32>, MsgText<6>, MsgText<20>, u32, u32, u8>::To<GuCliOnMsg294>,
    MsgIn<MSG_GUILD_INVITATION_ENDED, MsgBlob<16>, u8>::To<GuCliOnMsg295>,
    MsgIn<MSG_GUILD_LADDER_RANK, u16, u32>::To<GuCliOnMsg296>,
    MsgIn<MSG_GUILD_LEVEL, u16, u8>::To<GuCliOnMsg297>,
    MsgIn<MSG_GUILD_MEMBER, MsgText<20>, MsgText<20>, MsgText<20>, MsgText<64>, u32, u32, u32, u32,
          u8>::To<GuCliOnMsg298>,
    MsgIn<MSG_GUILD_MEMBER_LEFT, MsgText<20>>::To<GuCliOnMsg299>,
    MsgIn<MSG_GUILD_MEMBER_CHANGE_BEGIN, MsgText<20>>::To<GuCliOnMsg300>,
    MsgIn<MSG_GUILD_MEMBER_CHANGE_END, MsgText<20>>::To<GuCliOnMsg301>,
    MsgIn<MSG_GUILD_MEMBER_TITLE, u32, MsgText<64>>::To<GuCliOnMsg302>,
    MsgIn<MSG_GUILD_MEMBER_ONLINE, u32, u32>::To<GuCliOnMsg303>,
    MsgIn<MSG_GUILD_MEMBER_RANK, u8>::To<GuCliOnMsg304>,
    MsgIn<MSG_HALL_OWNER, u16>::To<GuCliOnMsg305>,
    MsgIn<MSG_GUILD_MESSAGE, MsgText<256>, MsgText<20>>::To<GuCliOnMsg306>,
    MsgIn<MSG_GUILD_RATING, u16, u32>::To<GuCliOnMsg307>,
    MsgIn<MSG_GUILD_DATA_BEGIN>::To<GuCliOnMsg308>,
    MsgIn<MSG_GUILD_RESULT, u32, u8>::To<GuCliOnMsg309>,
    MsgIn<MSG_GUILD_HALL, u32>::To<GuCliOnMsg310>,
    MsgIn<MSG_REFRESH_GUILD_WINDOWS>::To<GuCliOnMsg311>,
};

const MsgTables GuMsgTables = {Send, Receive};
