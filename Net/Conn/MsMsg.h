#pragma once
#include "Net/Conn/GameMsg.h"

// Messages to the game server about maps and missions. To send one, call it like a function, with its fields as
// arguments.

inline constexpr GameOut<REQUEST_MAP_LOADED> MsMsgSendMapLoaded;
inline constexpr GameOut<142> MsMsgSend142;
inline constexpr GameOut<143> MsMsgSend143;
inline constexpr GameOut<REQUEST_CREATE_CHARACTER, MsgText<20>, MsgBlobOf<std::array<u32, 2>>> MsMsgSendCreated;
inline constexpr GameOut<145> MsMsgSend145;
inline constexpr GameOut<REQUEST_FEATS, u16, u8> MsMsgSendFeats;
inline constexpr GameOut<REQUEST_OBSERVE_MATCH, u32> MsMsgSendObserve;
inline constexpr GameOut<REQUEST_MATCHES> MsMsgSendListObservable;    // request the matches that can be observed
inline constexpr GameOut<150, MsgBlob<16>> MsMsgSend150;
inline constexpr GameOut<151, u8, u8> MsMsgSend151;
inline constexpr GameOut<152, MsgList<u8, 112>> MsMsgSend152;
inline constexpr GameOut<153, u16> MsMsgSend153;
inline constexpr GameOut<REQUEST_SET_TEXT_LANGUAGE, u8> MsMsgSendTextLanguage;
inline constexpr GameOut<REQUEST_SET_AUDIO_LANGUAGE, u8> MsMsgSendAudioLanguage;
// Request the parties of a tournament's round.
inline constexpr GameOut<REQUEST_TOURNAMENT_ROUND, u32, u16, u8> MsMsgSendTournamentRound;
