#pragma once
#include "Engine/Frame/Frame.h"

// Added to the root. Opens the options window, and asks the player whether to leave the game.
intptr_t UiOptionsProc(const FrameMsg& msg, FrameArg a, FrameArg b);

// The pages of the options window
intptr_t DlgOptGeneralProc(const FrameMsg& msg, FrameArg a, FrameArg b);
intptr_t DlgOptSoundProc(const FrameMsg& msg, FrameArg a, FrameArg b);
intptr_t DlgOptGrProc(const FrameMsg& msg, FrameArg a, FrameArg b);
intptr_t DlgOptKeysProc(const FrameMsg& msg, FrameArg a, FrameArg b);         // only in the game
intptr_t DlgOptCustomizeProc(const FrameMsg& msg, FrameArg a, FrameArg b);    // only in the game: moves its windows
