/*
 * Provides a tournament's name and an encoded description of its round.
 */
#pragma once
#include "Base/rtl/Types.h"

u32 ConstTournamentGetName(u32 tournament);         // text id; tournament 0 to 31
struct TournamentRound { u32 kind, planned, current; };
const char16_t* ConstTournamentRoundText(const TournamentRound& round);
