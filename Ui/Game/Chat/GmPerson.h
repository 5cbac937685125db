#pragma once
#include "Base/rtl/Types.h"

// Posts a line in the chat when a friend or a member of the guild logs in or out. The friend list and the guild may
// both report the same player under different names, which are combined into one line. `key` is the name of the
// player's current character; if it is empty, `name` is used.

void GmPersonFriendOnline(const char16_t* name, const char16_t* key);
void GmPersonFriendOffline(const char16_t* name, const char16_t* key);
void GmPersonGuildOnline(const char16_t* name, const char16_t* key);
void GmPersonGuildOffline(const char16_t* name, const char16_t* key);
void GmPersonTick(f32 seconds);                     // posts notices that have waited long enough for a second report
void GmPersonClear();
