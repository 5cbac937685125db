#pragma once
#include "Base/Platform/MainCli.h"
#include "Base/rtl/Time.h"

// The user interface as a whole. The start opens the window; false: it failed and the program is ending.
bool UiStart(const MainCliStartRecord& record);
void UiCreateRoot();                              // the frame that holds everything the player sees
void UiStop();                                    // undoes what the start did, if anything

// When the player was last told how long this session is: ticks, which go on evenly when the clock is set.
struct UiContext {
    u32 playStart = TimeGetMs(), lastNotice = playStart;
    u32 loginShown = playStart;                     // since then nobody has played
};
UiContext& UiContextGet();
