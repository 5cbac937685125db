#pragma once
#include "Net/Conn/GameMsg.h"

// Messages to the game server about the guild. To send one, call it like a function, with its fields as arguments.

inline constexpr GameOut<REQUEST_DEMOTE_GUILD_MEMBER, u32, MsgText<20>> GuMsgSendDemote;
inline constexpr GameOut<REQUEST_HAND_OVER_GUILD, u32, MsgText<20>> GuMsgSendMakeLeader;
// Invite a guild to the alliance, or a player to the guild or as a guest.
inline constexpr GameOut<REQUEST_INVITE_TO_GUILD, u32, MsgText<32>, u8> GuMsgSendInvite;
inline constexpr GameOut<REQUEST_ACCEPT_GUILD_INVITATION, u32, MsgBlob<16>, u8> GuMsgSendAccept;
inline constexpr GameOut<REQUEST_DECLINE_GUILD_INVITATION, u32, MsgBlob<16>, u8> GuMsgSendDecline;
inline constexpr GameOut<REQUEST_REMOVE_GUEST, u32, MsgText<20>> GuMsgSendRemoveGuest;
inline constexpr GameOut<REQUEST_REMOVE_ALLY, u32, u16> GuMsgSendRemoveAlly;
inline constexpr GameOut<REQUEST_REMOVE_GUILD_MEMBER, u32, MsgText<20>> GuMsgSendRemoveMember;
inline constexpr GameOut<REQUEST_LEAVE_GUILD, u32> GuMsgSendLeave;
inline constexpr GameOut<REQUEST_LEAVE_ALLIANCE, u32> GuMsgSendLeaveAlliance;
inline constexpr GameOut<REQUEST_PROMOTE_GUILD_MEMBER, u32, MsgText<20>> GuMsgSendPromote;
inline constexpr GameOut<REQUEST_SET_GUILD_MESSAGE, u32, MsgText<256>> GuMsgSendAnnouncement;
inline constexpr GameOut<REQUEST_CANCEL_GUILD_INVITATION, u32, u8, MsgText<32>> GuMsgSendCancelInvitation;
