#pragma once
#include "Net/Conn/GameMsg.h"

// What the client sends for the missions: each message by its code, called with its fields.

inline constexpr GameOut<141> MsMsgSendMapLoads;                    // the map is being loaded
inline constexpr GameOut<142> MsMsgSend142;
inline constexpr GameOut<143> MsMsgSend143;
// The new character is complete
inline constexpr GameOut<144, MsgText<20>, MsgBlobOf<std::array<u32, 2>>> MsMsgSendCreated;
inline constexpr GameOut<145> MsMsgSend145;
inline constexpr GameOut<146, u16, u8> MsMsgSendFeats;              // a page of feats
inline constexpr GameOut<147, u32> MsMsgSendObserve;
inline constexpr GameOut<149> MsMsgSendListObservable;              // which matches can be observed?
inline constexpr GameOut<150, MsgBlob<16>> MsMsgSend150;
inline constexpr GameOut<151, u8, u8> MsMsgSend151;
inline constexpr GameOut<152, MsgList<u8, 112>> MsMsgSend152;
inline constexpr GameOut<153, u16> MsMsgSend153;
inline constexpr GameOut<154, u8> MsMsgSendTextLanguage;
inline constexpr GameOut<155, u8> MsMsgSendAudioLanguage;
inline constexpr GameOut<156, u32, u16, u8> MsMsgSendTournamentRound;    // the parties of a tournament's round
