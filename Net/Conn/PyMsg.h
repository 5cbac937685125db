#pragma once
#include "Net/Conn/GameMsg.h"

// What the client sends for the party: each message by its code, called with its fields.

inline constexpr GameOut<158> PyMsgSend158;
inline constexpr GameOut<159> PyMsgSend159;
inline constexpr GameOut<160> PyMsgSend160;
inline constexpr GameOut<161, u8> PyMsgSend161;
inline constexpr GameOut<162, u16> PyMsgSend162;
inline constexpr GameOut<163, u16> PyMsgSend163;
inline constexpr GameOut<164, u16> PyMsgSend164;
inline constexpr GameOut<165, u16> PyMsgSend165;
inline constexpr GameOut<166, u16> PyMsgSend166;
inline constexpr GameOut<167, MsgText<20>> PyMsgSend167;
inline constexpr GameOut<168> PyMsgSend168;
inline constexpr GameOut<169> PyMsgSend169;
inline constexpr GameOut<170, u8, MsgText<64>> PyMsgSend170;
inline constexpr GameOut<171, u8> PyMsgSend171;
inline constexpr GameOut<172, u16, u32, u8> PyMsgSend172;
inline constexpr GameOut<173> PyMsgSend173;
inline constexpr GameOut<174, u16> PyMsgSend174;
inline constexpr GameOut<175, u16> PyMsgSend175;
inline constexpr GameOut<176, u8, MsgText<32>, u16> PyMsgSend176;
inline constexpr GameOut<177> PyMsgSend177;
inline constexpr GameOut<178, u16> PyMsgSend178;
inline constexpr GameOut<179, u16> PyMsgSend179;
inline constexpr GameOut<180, u8> PyMsgSend180;
inline constexpr GameOut<181, u8> PyMsgSend181;
inline constexpr GameOut<182, MsgBlob<16>, u8> PyMsgSend182;
inline constexpr GameOut<183, u16, u8, u16, u8, u8> PyMsgSend183;
inline constexpr GameOut<184, u8> PyMsgSend184;
