#pragma once
#include "Engine/Frame/Frame.h"

// The frame that holds everything the player sees: the caption buttons of a borderless window, the screens of a run
// and the questions that any of them can ask.
intptr_t UiRootProc(const FrameMsg& msg, FrameArg a, FrameArg b);

enum UiRootChild : u32 {
    UI_ROOT_GAME = 2,
    UI_ROOT_EXIT = 3,
    UI_ROOT_RESTORE = 4,
    UI_ROOT_MINIMISE = 5,
    UI_ROOT_RATING = 6,
    UI_ROOT_URL_QUESTION = 8,
    UI_ROOT_DISTRICT_QUESTION = 9,
};

void UiRootShowUi();                              // if the player has hidden it: something waits for his answer

constexpr u32 UI_MSG_EXIT_DIALOG = 0x1000016A, UI_MSG_OPTIONS = 0x1000016B;          // open or close them
