#pragma once
#include "Engine/Frame/Frame.h"

#include <vector>

// The actions that the player can perform on an agent. Agents without a model have none.

enum GmCoreAction : u32 {
    GM_ACTION_ATTACK, GM_ACTION_MOVE_TO, GM_ACTION_TALK, GM_ACTION_PICK_UP, GM_ACTION_TRADE, GM_ACTION_USE,
    GM_ACTION_NONE,
};
GmCoreAction GmCoreActionDefault(u32 agent);
std::vector<GmCoreAction> GmCoreActionList(u32 agent);      // the default one first
// While GM_KEY_SHOW_TARGETS is held, also announces the target to the party, unless `neverCalls` is set.
void GmCoreActionPerform(GmCoreAction action, u32 agent, bool neverCalls);
void GmCoreActionCall(u32 agent);                           // announces the target to the party
bool GmCoreActionCanAttack();

// A small button that opens a menu of these actions.
intptr_t GmCoreActionProc(const FrameMsg& msg, FrameArg a, FrameArg b);
constexpr u32 GM_CORE_ACTION_SET_AGENT = 64;                // a: the agent, 0: none
