#pragma once
#include "Base/rtl/Types.h"

class ServerLink;

// PvP equipment, which players order for themselves and their heroes, free of charge.

void ServerArenaOnMapEntered(ServerLink& link);                        // unlocks all upgrades
bool ServerArenaHandleMessage(ServerLink& link, const u32* record);    // returns false if it is for another module
