#pragma once
#include "Engine/Frame/Frame.h"

struct ObservableMatch;

// Two views of a match that can be watched: an entry in the list of matches, and a card with the details.

struct ObGroup {
    u32  id;                                      // also the order of the groups
    const char16_t* title;                        // encoded string
    bool isOpen = true;
};
ObGroup ObMatchGetGroup(const ObservableMatch& match);
void ObMatchSaveGroup(u32 group, bool isOpen);

// Create parameter: ObservableMatch
intptr_t ObGameEntryProc(const FrameMsg& msg, FrameArg a, FrameArg b);

intptr_t ObGameCardProc(const FrameMsg& msg, FrameArg a, FrameArg b);
constexpr u32 OB_CARD_SET = 65;                                   // a: game, 0: none
