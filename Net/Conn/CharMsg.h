#pragma once
#include "Net/Conn/GameMsg.h"

// What the client sends for the character client: each message by its code, called with its fields.

inline constexpr GameOut<14, MsgWord, u32, u32> CharMsgSend14;
inline constexpr GameOut<15, MsgWord, u32, u32> CharMsgSend15;
inline constexpr GameOut<16, MsgWord, MsgCutList<u32, 16>, MsgCutList<u32, 16>> CharMsgSend16;
inline constexpr GameOut<18, u32> CharMsgSend18;
inline constexpr GameOut<19, u32> CharMsgSend19;
inline constexpr GameOut<20> CharMsgSend20;
inline constexpr GameOut<22, u32, u8> CharMsgSend22;
inline constexpr GameOut<23, MsgWord, u32> CharMsgSend23;
inline constexpr GameOut<24, MsgWord, MsgWord> CharMsgSend24;
inline constexpr GameOut<25, MsgWord> CharMsgSend25;
inline constexpr GameOut<27, u32> CharMsgSend27;
inline constexpr GameOut<28, MsgWord, u32> CharMsgSend28;
inline constexpr GameOut<30, MsgWord, MsgPlace32> CharMsgSend30;
inline constexpr GameOut<31, MsgPlace32> CharMsgSend31;
inline constexpr GameOut<32, MsgWord, u32, u32, MsgWord> CharMsgSend32;
inline constexpr GameOut<33, MsgWord, u32, u32> CharMsgSend33;
inline constexpr GameOut<35, u16> CharMsgSend35;
inline constexpr GameOut<36, u16> CharMsgSend36;
inline constexpr GameOut<37, u8> CharMsgSend37;
inline constexpr GameOut<38, MsgWord, u32> CharMsgSend38;
inline constexpr GameOut<39, MsgWord, u32> CharMsgSend39;
inline constexpr GameOut<40, u8, MsgWord> CharMsgSend40;
inline constexpr GameOut<42, MsgWord, u32> CharMsgSend42;
inline constexpr GameOut<43, MsgWord, u32, u32> CharMsgSend43;
inline constexpr GameOut<44, MsgWord, u8> CharMsgSend44;
inline constexpr GameOut<45, MsgWord, u32, u32, u8> CharMsgSend45;
inline constexpr GameOut<46> CharMsgSend46;
inline constexpr GameOut<47, u32> CharMsgSend47;
inline constexpr GameOut<48, u32> CharMsgSend48;
inline constexpr GameOut<49, u32, MsgList<u32, 16>> CharMsgSend49;
inline constexpr GameOut<50, u32, u8> CharMsgSend50;
inline constexpr GameOut<52> CharMsgSend52;
inline constexpr GameOut<53, u32> CharMsgSend53;
inline constexpr GameOut<54, u32> CharMsgSend54;
inline constexpr GameOut<55, MsgWord, u32> CharMsgSend55;
inline constexpr GameOut<56, u8> CharMsgSend56;
inline constexpr GameOut<57, MsgWord> CharMsgSend57;
inline constexpr GameOut<58, u32, u8, MsgList<u32, 4>> CharMsgSend58;
inline constexpr GameOut<59, u32, u8, u32> CharMsgSend59;
inline constexpr GameOut<60, u32, MsgText<32>, MsgText<6>> CharMsgSend60;
inline constexpr GameOut<61, u32, MsgList<u32, 4>> CharMsgSend61;
inline constexpr GameOut<62, u32, u8, u8, u8, u8, u8, u16, u8> CharMsgSend62;
inline constexpr GameOut<63, MsgWord, u8> CharMsgSend63;
inline constexpr GameOut<64, u32, MsgList<u32, 4>> CharMsgSend64;
inline constexpr GameOut<65, u32> CharMsgSend65;
inline constexpr GameOut<66, u32> CharMsgSend66;
inline constexpr GameOut<67, MsgPlace32, MsgPlace32> CharMsgSend67;
inline constexpr GameOut<68, MsgPlace32> CharMsgSend68;
inline constexpr GameOut<69, MsgWord, u8> CharMsgSend69;
inline constexpr GameOut<70, MsgFloatBits, MsgFloatBits> CharMsgSend70;
inline constexpr GameOut<71, MsgWord, u8> CharMsgSend71;
inline constexpr GameOut<72, MsgWord> CharMsgSend72;
inline constexpr GameOut<73, u8> CharMsgSend73;
inline constexpr GameOut<74, u32> CharMsgSend74;
inline constexpr GameOut<75, MsgList<u8, 256>> CharMsgSend75;
inline constexpr GameOut<76, u32, u32, MsgWord, u8> CharMsgSend76;
inline constexpr GameOut<77, MsgPlace32> CharMsgSend77;
inline constexpr GameOut<78, MsgPlace32> CharMsgSend78;
inline constexpr GameOut<79, MsgWord> CharMsgSend79;
inline constexpr GameOut<80, u8, u32, MsgList<u32, 16>, u32, MsgList<u32, 16>> CharMsg80;
inline constexpr GameOut<81, u8> CharMsgSend81;
inline constexpr GameOut<82, u8, u8, u32, MsgList<u32, 16>, u32, MsgList<u32, 16>> CharMsgSend82;
inline constexpr GameOut<83, u8, u32, MsgList<u32, 16>, MsgList<u8, 16>, u32, MsgList<u32, 16>, MsgList<u8, 16>>
    CharMsg83;
inline constexpr GameOut<84, u8, MsgText<122>> CharMsgSend84;
inline constexpr GameOut<85, u8, u16, u8> CharMsgSend85;
inline constexpr GameOut<86, MsgWord, u8, u16, u8> CharMsgSend86;
inline constexpr GameOut<87, MsgWord, u8> CharMsgSend87;
inline constexpr GameOut<88, MsgWord, u32> CharMsgSend88;
inline constexpr GameOut<89, u32> CharMsgSend89;
inline constexpr GameOut<90, u32> CharMsgSend90;
inline constexpr GameOut<91, u16, u32> CharMsgSend91;
inline constexpr GameOut<92, u32, u32> CharMsgSend92;
inline constexpr GameOut<93, u32> CharMsgSend93;
inline constexpr GameOut<94> CharMsgSend94;
inline constexpr GameOut<95> CharMsgSend95;
inline constexpr GameOut<96, u32> CharMsgSend96;
inline constexpr GameOut<97, MsgWord, u32, u32, u32> CharMsgSend97;
inline constexpr GameOut<98, MsgWord, MsgCutList<u32, 8>> CharMsgSend98;
inline constexpr GameOut<99, MsgWord, u32, u32, u32, u32> CharMsgSend99;
inline constexpr GameOut<100, MsgWord, u32, u32, u32> CharMsgSend100;
inline constexpr GameOut<101, u8, u8> CharMsgSend101;
inline constexpr GameOut<102, MsgText<32>> CharMsgSend102;
inline constexpr GameOut<103, MsgText<32>, u8> CharMsgSend103;
inline constexpr GameOut<198, MsgText<32>, u8> CharMsgSend198;

// The first is sent without, the second with a byte for each value. This sends the one that fits: the bytes are
// optional, and a list of values without any counts as all 1.
void CharMsgSend80(u32 kind, u32 firstValue, std::span<const u32> first, u32 secondValue, std::span<const u32> second,
                   std::span<const u8> firstBytes = {}, std::span<const u8> secondBytes = {});
