/*
 * Chooses the texts for tournament names and for the progress of a round.
 */
#include "Game/Const/ConstTournament.h"

#include "Engine/Text/Text.h"

#include <iterator>

u32 ConstTournamentGetName(u32 tournament) {
    constexpr u32 tournamentCount = 32, firstText = 59135, secondText = 75506, laterTexts = 81892;
    ASSERT(tournament < tournamentCount);
    switch (tournament) {
    case 0: return firstText;
    case 1: return secondText;
    // The remaining names are consecutive: tournament 2 gets 81892 and tournament 31 gets 81921.
    default: return laterTexts + tournament - 2;
    }
}

const char16_t* ConstTournamentRoundText(const TournamentRound& round) {
    static constexpr u32 texts[] = {73504, 73499, 73500, 73501, 73497};
    // Kinds from 5 upwards share one fallback text.
    const u32 text = round.kind < std::size(texts) ? texts[round.kind] : 73496;
    return TextEncodeIdArgs(text, {{TextNum1, round.planned}, {TextNum2, round.current}});
}
