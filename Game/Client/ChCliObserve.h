#pragma once
#include "Base/rtl/Array.h"

// For those who watch a match: who is in view, and how the scores went. And the morale of agents.

s32  CharCliGetMorale(u32 agent);                           // 100 is usual, 0: not known
void CharCliObserverRefresh();                              // tells the teams in view now

// Scores come in series of samples with three numbers each.
u32  CharCliNextScoreEntry(u32& cursor);                    // series with samples; 0 at the end
void CharCliGetScoreColumn(u32 series, u32 column, TArray<u32>& out);      // appends that number of each sample
