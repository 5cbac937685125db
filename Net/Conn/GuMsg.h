#pragma once
#include "Net/Conn/GameMsg.h"

// What the client sends for the guild: each message by its code, called with its fields.

inline constexpr GameOut<185, u32, MsgText<20>> GuMsgSendDemote;
inline constexpr GameOut<186, u32, MsgText<20>> GuMsgSendMakeLeader;
inline constexpr GameOut<187, u32, MsgText<32>, u8> GuMsgSendInvite;    // invite a guild or a guest
inline constexpr GameOut<188, u32, MsgBlob<16>, u8> GuMsgSendAccept;    // accept an invitation
inline constexpr GameOut<189, u32, MsgBlob<16>, u8> GuMsgSendDecline;
inline constexpr GameOut<190, u32, MsgText<20>> GuMsgSendRemoveGuest;    // send a guest away
inline constexpr GameOut<191, u32, u16> GuMsgSendRemoveAlly;        // send a guild out of the alliance
inline constexpr GameOut<192, u32, MsgText<20>> GuMsgSendRemoveMember;    // send a member away
inline constexpr GameOut<193, u32> GuMsgSendLeave;
inline constexpr GameOut<194, u32> GuMsgSendLeaveAlliance;
inline constexpr GameOut<195, u32, MsgText<20>> GuMsgSendPromote;
inline constexpr GameOut<196, u32, MsgText<256>> GuMsgSendAnnouncement;
inline constexpr GameOut<197, u32, u8, MsgText<32>> GuMsgSendCancelInvitation;
