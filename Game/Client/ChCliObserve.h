#pragma once
#include "Base/rtl/Array.h"

// For observers of a match: the visible teams, and the history of the scores. Also the morale of agents.

s32  CharCliGetMorale(u32 agent);                           // 100 is normal, 0: not known
void CharCliObserverRefresh();                              // sends the visible teams again

// Scores are series of samples with three numbers each.
u32  CharCliNextScoreEntry(u32& cursor);                    // series that have samples; 0 at the end
void CharCliGetScoreColumn(u32 series, u32 column, TArray<u32>& out);      // appends one number of each sample
