#pragma once
#include "Base/rtl/Types.h"

// One line in the chat for somebody who comes or goes, though both the friend list and the guild report him, each
// under its own name for him. The key is the name of the character that he plays; empty: the other name.

void GmPersonFriendOnline(const char16_t* name, const char16_t* key);
void GmPersonFriendOffline(const char16_t* name, const char16_t* key);
void GmPersonGuildOnline(const char16_t* name, const char16_t* key);
void GmPersonGuildOffline(const char16_t* name, const char16_t* key);
void GmPersonTick(f32 seconds);                     // posts what has waited long enough for a second report
void GmPersonClear();
