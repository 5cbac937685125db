#pragma once
#include "Net/Conn/GameMsg.h"

// What the client sends for the guild: each message by its code, called with its fields.

inline constexpr GameOut<185, u32, MsgText<20>> GuMsgSend185;       // demote a member
inline constexpr GameOut<186, u32, MsgText<20>> GuMsgSend186;       // make somebody the leader
inline constexpr GameOut<187, u32, MsgText<32>, u8> GuMsgSend187;       // invite a guild or a guest
inline constexpr GameOut<188, u32, MsgBlob<16>, u8> GuMsgSend188;       // accept an invitation
inline constexpr GameOut<189, u32, MsgBlob<16>, u8> GuMsgSend189;       // decline it
inline constexpr GameOut<190, u32, MsgText<20>> GuMsgSend190;       // send a guest away
inline constexpr GameOut<191, u32, u16> GuMsgSend191;               // send a guild out of the alliance
inline constexpr GameOut<192, u32, MsgText<20>> GuMsgSend192;       // send a member away
inline constexpr GameOut<193, u32> GuMsgSend193;                    // leave the guild
inline constexpr GameOut<194, u32> GuMsgSend194;                    // leave the alliance
inline constexpr GameOut<195, u32, MsgText<20>> GuMsgSend195;       // promote a member
inline constexpr GameOut<196, u32, MsgText<256>> GuMsgSend196;      // the message of the day
inline constexpr GameOut<197, u32, u8, MsgText<32>> GuMsgSend197;       // take an invitation back
