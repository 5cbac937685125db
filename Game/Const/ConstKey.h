#pragma once
#include "Base/rtl/Types.h"

// Names of keys and of the commands that can be bound to them, and the default bindings. Codes below 117 are keys;
// codes from 128 on are commands.

constexpr u32 ConstKeyCount = 117;
constexpr u32 ConstKeyFirstCommand = 128;
constexpr u32 ConstKeyLastCommand = 297;

// Names are encoded strings. Keys are usually named after their character in the user's keyboard layout.
const char16_t* ConstKeyGetName(u32 code);
const char16_t* ConstKeyGetCommandName(u32 code);       // the full name, for the list of bindings
const u32* ConstKeyGetDefaultBindings();                // the code that is bound to each key
