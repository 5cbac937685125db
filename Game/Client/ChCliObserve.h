#pragma once
#include "Base/rtl/Array.h"

// For players who observe a match: the teams in view, and the history of the scores. Also the morale of agents.

s32  CharCliGetMorale(u32 agent);                           // normally 100; 0 until it is received
void CharCliObserverRefresh();                              // sends UI_MSG_OBSERVED_TEAMS again

// Scores are series of samples with three numbers each.
u32  CharCliNextScoreEntry(u32& cursor);                    // returns series with samples, and 0 after the last
void CharCliGetScoreColumn(u32 series, u32 column, TArray<u32>& values);    // appends one number of each sample
