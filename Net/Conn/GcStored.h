#pragma once
#include "Base/rtl/Types.h"

#include <span>
#include <vector>

// The file of the chat filter's words and of the announcements, which the auth server keeps up to date in the archive.

void GcChatFilterOpen();                                // with the network, so that it is loaded when the server asks
void GcChatFilterClose();
u32  GcChatFilterCrc();                                 // of the stored file, 0 without one
// A piece of a new file; an empty one ends it. held is kept by the connection over which it comes.
void GcChatFilterReceive(std::vector<u8>& held, std::span<const u8> piece);
