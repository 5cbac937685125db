#pragma once
#include "Base/rtl/Types.h"

class ServerLink;

// What the game server tells of the land: where the player has been, what is marked there, and one quest.
void ServerQuestEnter(ServerLink& link);
bool ServerQuestAnswer(ServerLink& link, const u32* record);      // false: the message is somebody else's

// A book that every character carries, of which the first pages are written.
struct ServerItem ServerGetNotebook();
void ServerOpenNotebook(ServerLink& link, u32 item);
