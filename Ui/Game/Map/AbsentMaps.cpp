/*
 * Gives the linker weak definitions of several frame procedures, which hand every message to
 * FrameDefaultProc, and of a reset function that does nothing. A normal definition of the same
 * name elsewhere in the program replaces them.
 */
#include "Ui/Game/Book/Book.h"
#include "Ui/Game/Book/Credits.h"
#include "Ui/Game/Compass/Compass.h"
#include "Ui/Game/Map/GmMapWindow.h"
#include "Ui/Game/Map/GmMapWorld.h"
#include "Ui/Game/Observe/Atn.h"
#include "Ui/Game/Observe/Observe.h"
#include "Ui/Game/Observe/PtBattleGuide.h"
#include "Ui/Game/Quest/QuestLog.h"
#include "Ui/Game/Quest/Score.h"

// Stands in for windows that are still being built.

#define ABSENT(name) \
    [[gnu::weak]] intptr_t name(const FrameMsg& msg, FrameArg a, FrameArg b) { return FrameDefaultProc(msg, a, b); }

ABSENT(ObGameSelectProc)
ABSENT(ObAutoPanelProc)
ABSENT(PtObservedPartiesHudProc)
ABSENT(PtBattleGuideProc)
ABSENT(AtnMainProc)
[[gnu::weak]] void AtnContextReset() {}
