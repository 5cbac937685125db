#pragma once
#include "Engine/Frame/Frame.h"

#include <vector>

// What the player can do with an agent of the world. One that has no figure offers nothing.

enum GmCoreAction : u32 {
    GM_ACTION_ATTACK, GM_ACTION_MOVE_TO, GM_ACTION_TALK, GM_ACTION_PICK_UP, GM_ACTION_TRADE, GM_ACTION_USE,
    GM_ACTION_NONE,
};
GmCoreAction GmCoreActionDefault(u32 agent);
std::vector<GmCoreAction> GmCoreActionList(u32 agent);      // the default one first
void GmCoreActionPerform(GmCoreAction action, u32 agent, bool neverCalls);  // else it calls while that key is held
void GmCoreActionCall(u32 agent);                           // tells the party of this target
bool GmCoreActionCanAttack();

// A small button with a menu of these actions.
intptr_t GmCoreActionProc(const FrameMsg& msg, FrameArg a, FrameArg b);
constexpr u32 GM_CORE_ACTION_SET_AGENT = 64;                // a: the agent, 0: none
