#pragma once
#include "Engine/Frame/Frame.h"

struct ObservableMatch;

// One match that can be watched, in the list and in full.

struct ObGroup {
    u32  id;                                      // groups are in the order of these
    const char16_t* title;                        // coded
    bool isOpen = true;
};
ObGroup ObMatchGetGroup(const ObservableMatch& match);
void ObMatchRememberGroup(u32 group, bool isOpen);

// Create parameter: ObservableMatch
intptr_t ObGameEntryProc(const FrameMsg& msg, FrameArg a, FrameArg b);

intptr_t ObGameCardProc(const FrameMsg& msg, FrameArg a, FrameArg b);
constexpr u32 OB_CARD_SET = 65;                                   // a: game, 0: none
