#pragma once
#include "Base/rtl/Types.h"

class ServerLink;

// What characters for the arenas wear, and their heroes: made to order and for nothing.
void ServerArenaEnter(ServerLink& link);                        // all upgrades are unlocked
bool ServerArenaAnswer(ServerLink& link, const u32* record);    // false: the message is somebody else's
