#pragma once
#include "Net/Conn/GameMsg.h"

// Messages to the game server about the guild. To send one, call it like a function, with its fields as arguments.

inline constexpr GameOut<185, u32, MsgText<20>> GuMsgSendDemote;
inline constexpr GameOut<186, u32, MsgText<20>> GuMsgSendMakeLeader;
inline constexpr GameOut<187, u32, MsgText<32>, u8> GuMsgSendInvite;    // to the alliance or the guild, or as a guest
inline constexpr GameOut<188, u32, MsgBlob<16>, u8> GuMsgSendAccept;    // accept an invitation
inline constexpr GameOut<189, u32, MsgBlob<16>, u8> GuMsgSendDecline;
inline constexpr GameOut<190, u32, MsgText<20>> GuMsgSendRemoveGuest;
inline constexpr GameOut<191, u32, u16> GuMsgSendRemoveAlly;        // remove a guild from the alliance
inline constexpr GameOut<192, u32, MsgText<20>> GuMsgSendRemoveMember;
inline constexpr GameOut<193, u32> GuMsgSendLeave;
inline constexpr GameOut<194, u32> GuMsgSendLeaveAlliance;
inline constexpr GameOut<195, u32, MsgText<20>> GuMsgSendPromote;
inline constexpr GameOut<196, u32, MsgText<256>> GuMsgSendAnnouncement;
inline constexpr GameOut<197, u32, u8, MsgText<32>> GuMsgSendCancelInvitation;
