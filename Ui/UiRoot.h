#pragma once
#include "Engine/Frame/FrEvent.h"

// The frame that contains everything the player sees: the caption buttons of a borderless window, the screens, and
// questions that can appear on any screen.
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

void UiRootShowUi();                              // shows a hidden interface, because a question needs an answer

// These open or close the exit dialog and the options.
constexpr FrameEvent<> UI_MSG_EXIT_DIALOG = 0x1000016A;
constexpr FrameEvent<> UI_MSG_OPTIONS = 0x1000016B;
