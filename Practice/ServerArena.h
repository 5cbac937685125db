#pragma once
#include "Base/rtl/Types.h"

class ServerLink;

// What characters for the arenas wear, and their heroes: made to order and for nothing.
void ServerArenaOnMapEntered(ServerLink& link);                        // all upgrades are unlocked
bool ServerArenaHandleMessage(ServerLink& link, const u32* record);    // false: the message is somebody else's
