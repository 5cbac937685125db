#pragma once
#include "Base/rtl/Types.h"

#include <span>
#include <vector>

// The file with the chat filter's words and the announcements. It is stored in the archive, and the auth server keeps
// it up to date.

// Called when the network starts, so that the file is loaded before the server asks for its checksum.
void GcChatFilterOpen();
void GcChatFilterClose();
u32  GcChatFilterCrc();                                 // of the stored file, or 0 if there is none
// Receives a new file in pieces. An empty piece ends it. `received` collects the pieces and belongs to their
// connection.
void GcChatFilterReceive(std::vector<u8>& received, std::span<const u8> piece);
