#pragma once
#include "Base/rtl/Types.h"

class ServerLink;

// What can be done with an item: use it or a kit, win a part or materials, improve a weapon, learn from a primer, and
// fill the pages of a book.
bool ServerKitsHandleMessage(ServerLink& link, const u32* record);    // false: the message is somebody else's
