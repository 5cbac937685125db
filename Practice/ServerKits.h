#pragma once
#include "Base/rtl/Types.h"

class ServerLink;

// What can be done with an item: use it or a kit, win a part or materials, improve a weapon, learn from a primer, fill a
// book's pages.
bool ServerKitsAnswer(ServerLink& link, const u32* record);     // false: the message is somebody else's
