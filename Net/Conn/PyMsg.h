#pragma once
#include "Net/Conn/GameMsg.h"

// What the client sends for the party: each message by its code, called with its fields.

inline constexpr GameOut<158> PyMsgSend158;                         // leave the battle's queue
inline constexpr GameOut<159> PyMsgSend159;                         // enter the battle
inline constexpr GameOut<160> PyMsgSend160;                         // which maps can be entered?
inline constexpr GameOut<161, u8> PyMsgSend161;                     // ready, or not
inline constexpr GameOut<162, u16> PyMsgSend162;                    // accept a party's invitation
inline constexpr GameOut<163, u16> PyMsgSend163;                    // take one's own back
inline constexpr GameOut<164, u16> PyMsgSend164;                    // decline it
inline constexpr GameOut<165, u16> PyMsgSend165;                    // add a henchman
inline constexpr GameOut<166, u16> PyMsgSend166;                    // invite a player
inline constexpr GameOut<167, MsgText<20>> PyMsgSend167;            // invite somebody by name
inline constexpr GameOut<168> PyMsgSend168;                         // leave the party
inline constexpr GameOut<169> PyMsgSend169;                         // don't enter after all
inline constexpr GameOut<170, u8, MsgText<64>> PyMsgSend170;        // challenge a party of the map
inline constexpr GameOut<171, u8> PyMsgSend171;
inline constexpr GameOut<172, u16, u32, u8> PyMsgSend172;           // enter a map
inline constexpr GameOut<173> PyMsgSend173;                         // go to the district that was offered
inline constexpr GameOut<174, u16> PyMsgSend174;                    // send a henchman away
inline constexpr GameOut<175, u16> PyMsgSend175;                    // send a player away
inline constexpr GameOut<176, u8, MsgText<32>, u16> PyMsgSend176;       // look for players, or ask to join those who do
inline constexpr GameOut<177> PyMsgSend177;                         // no longer
inline constexpr GameOut<178, u16> PyMsgSend178;                    // accept whoever asks
inline constexpr GameOut<179, u16> PyMsgSend179;                    // decline
inline constexpr GameOut<180, u8> PyMsgSend180;                     // look for something else
inline constexpr GameOut<181, u8> PyMsgSend181;                     // the party's mode
inline constexpr GameOut<182, MsgBlob<16>, u8> PyMsgSend182;        // travel to a guild's hall
inline constexpr GameOut<183, u16, u8, u16, u8, u8> PyMsgSend183;       // travel to a map
inline constexpr GameOut<184, u8> PyMsgSend184;                     // travel back
