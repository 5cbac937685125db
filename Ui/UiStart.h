#pragma once
#include "Base/Platform/MainCli.h"
#include "Base/rtl/Time.h"

// The user interface as a whole. UiStart opens the window and returns false if it failed and the program is exiting.
bool UiStart(const MainCliStartRecord& record);
void UiCreateRoot();                              // the frame that contains everything the player sees
void UiStop();                                    // undoes UiStart

// When the player last got a notice about the length of the session, in ticks, which don't depend on the system's
// clock.
struct UiContext {
    u32 playStart = TimeGetMs(), lastNotice = playStart;
    u32 loginShown = playStart;                     // nobody has played since then
};
UiContext& UiContextGet();
