#pragma once
#include "Net/Conn/GameMsg.h"

// What the client sends for the party: each message by its code, called with its fields.

inline constexpr GameOut<158> PyMsgSendLeaveQueue;
inline constexpr GameOut<159> PyMsgSendEnterBattle;
inline constexpr GameOut<160> PyMsgSendListMaps;                    // which maps can be entered?
inline constexpr GameOut<161, u8> PyMsgSendReady;                   // ready, or not
inline constexpr GameOut<162, u16> PyMsgSendAccept;                 // accept a party's invitation
inline constexpr GameOut<163, u16> PyMsgSendCancelInvitation;       // take one's own invitation back
inline constexpr GameOut<164, u16> PyMsgSendDecline;
inline constexpr GameOut<165, u16> PyMsgSendAddHenchman;
inline constexpr GameOut<166, u16> PyMsgSendInvite;
inline constexpr GameOut<167, MsgText<20>> PyMsgSendInviteByName;
inline constexpr GameOut<168> PyMsgSendLeave;
inline constexpr GameOut<169> PyMsgSendCancelEnter;                 // don't enter after all
inline constexpr GameOut<170, u8, MsgText<64>> PyMsgSendChallenge;  // challenge a party of the map
inline constexpr GameOut<171, u8> PyMsgSend171;
inline constexpr GameOut<172, u16, u32, u8> PyMsgSendEnterMap;
inline constexpr GameOut<173> PyMsgSendGoToDistrict;                // go to the district that was offered
inline constexpr GameOut<174, u16> PyMsgSendRemoveHenchman;
inline constexpr GameOut<175, u16> PyMsgSendRemovePlayer;
inline constexpr GameOut<176, u8, MsgText<32>, u16> PyMsgSendSearch;    // look for players, or ask to join those who do
inline constexpr GameOut<177> PyMsgSendSearchEnd;                   // look for players no longer
inline constexpr GameOut<178, u16> PyMsgSendSearchAccept;           // accept whoever asks
inline constexpr GameOut<179, u16> PyMsgSendSearchDecline;
inline constexpr GameOut<180, u8> PyMsgSendSearchChange;            // look for something else
inline constexpr GameOut<181, u8> PyMsgSendMode;
inline constexpr GameOut<182, MsgBlob<16>, u8> PyMsgSendTravelToGuild;
inline constexpr GameOut<183, u16, u8, u16, u8, u8> PyMsgSendTravel;
inline constexpr GameOut<184, u8> PyMsgSendTravelBack;
