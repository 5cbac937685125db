#pragma once
#include "Base/rtl/Types.h"

class ServerLink;

// Handles requests to do something with an item: use it, identify or salvage it with a kit, upgrade it, learn a skill
// from it, and add it to an album.
bool ServerKitsHandleMessage(ServerLink& link, const u32* record);      // returns false if it is for another module
