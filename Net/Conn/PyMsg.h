#pragma once
#include "Net/Conn/GameMsg.h"

// Messages to the game server about the party. To send one, call it like a function, with its fields as arguments.

inline constexpr GameOut<REQUEST_LEAVE_BATTLE> PyMsgSendLeaveQueue;
inline constexpr GameOut<REQUEST_ENTER_BATTLE> PyMsgSendEnterBattle;
inline constexpr GameOut<REQUEST_ENTERABLE_MISSIONS> PyMsgSendListMaps;
inline constexpr GameOut<REQUEST_SET_READY, u8> PyMsgSendReady;
inline constexpr GameOut<REQUEST_ACCEPT_PARTY_INVITATION, u16> PyMsgSendAccept;
inline constexpr GameOut<REQUEST_CANCEL_PARTY_INVITATION, u16> PyMsgSendCancelInvitation;
inline constexpr GameOut<REQUEST_DECLINE_PARTY_INVITATION, u16> PyMsgSendDecline;
inline constexpr GameOut<REQUEST_ADD_HENCHMAN, u16> PyMsgSendAddHenchman;
inline constexpr GameOut<REQUEST_INVITE_PLAYER, u16> PyMsgSendInvite;
inline constexpr GameOut<REQUEST_INVITE_BY_NAME, MsgText<20>> PyMsgSendInviteByName;
inline constexpr GameOut<REQUEST_LEAVE_PARTY> PyMsgSendLeave;
inline constexpr GameOut<REQUEST_CANCEL_ENTRY> PyMsgSendCancelEnter;
// The text is the password, if the battle has one.
inline constexpr GameOut<REQUEST_JOIN_BATTLE, u8, MsgText<64>> PyMsgSendChallenge;
inline constexpr GameOut<171, u8> PyMsgSend171;
inline constexpr GameOut<REQUEST_ENTER_MISSION, u16, u32, u8> PyMsgSendEnterMap;
inline constexpr GameOut<REQUEST_GO_TO_DISTRICT> PyMsgSendGoToDistrict;    // the one that the server has offered
inline constexpr GameOut<REQUEST_REMOVE_HENCHMAN, u16> PyMsgSendRemoveHenchman;
inline constexpr GameOut<REQUEST_REMOVE_PLAYER, u16> PyMsgSendRemovePlayer;
// Search for players, or ask to join a search.
inline constexpr GameOut<REQUEST_ADVERTISE_PARTY, u8, MsgText<32>, u16> PyMsgSendSearch;
inline constexpr GameOut<REQUEST_REMOVE_ADVERT> PyMsgSendSearchEnd;
// Accept a request to join, or ask to join.
inline constexpr GameOut<REQUEST_ACCEPT_OR_ASK, u16> PyMsgSendSearchAccept;
// Decline a request to join, or cancel the player's own request.
inline constexpr GameOut<REQUEST_DECLINE_OR_WITHDRAW, u16> PyMsgSendSearchDecline;
inline constexpr GameOut<REQUEST_SET_SEARCH_TYPE, u8> PyMsgSendSearchChange;
inline constexpr GameOut<REQUEST_SET_PARTY_MODE, u8> PyMsgSendMode;
inline constexpr GameOut<REQUEST_TRAVEL_TO_HALL, MsgBlob<16>, u8> PyMsgSendTravelToGuild;
inline constexpr GameOut<REQUEST_TRAVEL, u16, u8, u16, u8, u8> PyMsgSendTravel;
inline constexpr GameOut<REQUEST_TRAVEL_BACK, u8> PyMsgSendTravelBack;
