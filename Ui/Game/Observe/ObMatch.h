#pragma once
#include "Ui/Controls/UiCtlGroupedList.h"

struct ObservableMatch;

// One match that can be watched, in the list and in full.

UiListGroup ObMatchGetGroup(const ObservableMatch& match);
void ObMatchRememberGroup(const UiListGroup& group);              // whether it is open

// Create parameter: ObservableMatch
intptr_t ObGameEntryProc(const FrameMsg& msg, FrameArg a, FrameArg b);
bool ObGameEntryIsBehind(HFrame a, HFrame b);                     // the youngest match comes first

intptr_t ObGameCardProc(const FrameMsg& msg, FrameArg a, FrameArg b);
constexpr u32 OB_CARD_SET = 65;                                   // a: game, 0: none
