#pragma once
#include "Net/Conn/GameMsg.h"

// Messages to the game server about the party. To send one, call it like a function, with its fields as arguments.

inline constexpr GameOut<158> PyMsgSendLeaveQueue;
inline constexpr GameOut<159> PyMsgSendEnterBattle;
inline constexpr GameOut<160> PyMsgSendListMaps;                    // request the maps that can be entered
inline constexpr GameOut<161, u8> PyMsgSendReady;                   // whether the player is ready
inline constexpr GameOut<162, u16> PyMsgSendAccept;                 // accept an invitation from another party
inline constexpr GameOut<163, u16> PyMsgSendCancelInvitation;       // cancel an invitation from the player's party
inline constexpr GameOut<164, u16> PyMsgSendDecline;
inline constexpr GameOut<165, u16> PyMsgSendAddHenchman;
inline constexpr GameOut<166, u16> PyMsgSendInvite;
inline constexpr GameOut<167, MsgText<20>> PyMsgSendInviteByName;
inline constexpr GameOut<168> PyMsgSendLeave;
inline constexpr GameOut<169> PyMsgSendCancelEnter;                 // cancel entering the mission
inline constexpr GameOut<170, u8, MsgText<64>> PyMsgSendChallenge;  // challenge another party on the map
inline constexpr GameOut<171, u8> PyMsgSend171;
inline constexpr GameOut<172, u16, u32, u8> PyMsgSendEnterMap;
inline constexpr GameOut<173> PyMsgSendGoToDistrict;                // go to the district that the server has offered
inline constexpr GameOut<174, u16> PyMsgSendRemoveHenchman;
inline constexpr GameOut<175, u16> PyMsgSendRemovePlayer;
inline constexpr GameOut<176, u8, MsgText<32>, u16> PyMsgSendSearch;    // search for players, or ask to join a search
inline constexpr GameOut<177> PyMsgSendSearchEnd;                   // stop searching
inline constexpr GameOut<178, u16> PyMsgSendSearchAccept;           // accept a party or player that has asked to join
inline constexpr GameOut<179, u16> PyMsgSendSearchDecline;
inline constexpr GameOut<180, u8> PyMsgSendSearchChange;            // change what the search is for
inline constexpr GameOut<181, u8> PyMsgSendMode;
inline constexpr GameOut<182, MsgBlob<16>, u8> PyMsgSendTravelToGuild;
inline constexpr GameOut<183, u16, u8, u16, u8, u8> PyMsgSendTravel;
inline constexpr GameOut<184, u8> PyMsgSendTravelBack;
