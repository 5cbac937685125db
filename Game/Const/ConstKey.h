#pragma once
#include "Base/rtl/Types.h"

// Names of keys and of the commands that can be bound to them, and the bindings of a new player. A code below 117 is a
// key; the codes from 128 on are commands.

constexpr u32 ConstKeyCount = 117;
constexpr u32 ConstKeyFirstCommand = 128;
constexpr u32 ConstKeyLastCommand = 297;

const char16_t* ConstKeyGetName(u32 code);              // coded; what the user's keyboard has on that key, if anything
const char16_t* ConstKeyGetCommandName(u32 code);       // coded, in full, for the list of bindings
const u32* ConstKeyGetDefaultBindings();                // a code for each key
