#pragma once
#include "Base/Platform/MainCli.h"
#include "Base/rtl/Time.h"

// The user interface as a whole. UiStart opens the window and returns false if it failed and the program is exiting.
bool UiStart(const MainCliStartRecord& record);
void UiCreateRoot();                              // the frame that contains everything the player sees
void UiStop();                                    // undoes UiStart

// When the player started to play and last got a notice about the playing time. All times are in milliseconds from
// TimeGetMs, which doesn't depend on the system's clock.
struct UiContext {
    u32 playStart = TimeGetMs(), lastNotice = playStart;
    u32 loginShownTime = playStart;                     // the player hasn't played since then
};
UiContext& UiContextGet();
