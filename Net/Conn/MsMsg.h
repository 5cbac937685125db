#pragma once
#include "Net/Conn/GameMsg.h"

// Messages to the game server about maps and missions. To send one, call it like a function, with its fields as
// arguments.

inline constexpr GameOut<141> MsMsgSendMapLoaded;                   // the client has loaded the map
inline constexpr GameOut<142> MsMsgSend142;
inline constexpr GameOut<143> MsMsgSend143;
// The player has finished creating a character.
inline constexpr GameOut<144, MsgText<20>, MsgBlobOf<std::array<u32, 2>>> MsMsgSendCreated;
inline constexpr GameOut<145> MsMsgSend145;
inline constexpr GameOut<146, u16, u8> MsMsgSendFeats;              // request a page of feats
inline constexpr GameOut<147, u32> MsMsgSendObserve;
inline constexpr GameOut<149> MsMsgSendListObservable;              // request the matches that can be observed
inline constexpr GameOut<150, MsgBlob<16>> MsMsgSend150;
inline constexpr GameOut<151, u8, u8> MsMsgSend151;
inline constexpr GameOut<152, MsgList<u8, 112>> MsMsgSend152;
inline constexpr GameOut<153, u16> MsMsgSend153;
inline constexpr GameOut<154, u8> MsMsgSendTextLanguage;
inline constexpr GameOut<155, u8> MsMsgSendAudioLanguage;
inline constexpr GameOut<156, u32, u16, u8> MsMsgSendTournamentRound;    // request the parties of a tournament's round
