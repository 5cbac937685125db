#pragma once
#include "Base/rtl/Types.h"

#include <map>

class ServerLink;

// A character's quests by their numbers. Those that are not there can still be taken.
enum class ServerQuestState : u8 { Taken, Done, Rewarded };
using ServerQuestStates = std::map<u32, ServerQuestState>;

// What the game server tells of the land: where the player has been and what is marked there; and two quests, one of
// them from the warden.
void ServerQuestOnMapEntered(ServerLink& link);
void ServerQuestOnFoeKilled(ServerLink& link);
bool ServerQuestHandleMessage(ServerLink& link, const u32* record);    // false: the message is somebody else's

// A book that every character carries, of which the first pages are written, and one whose pages are filled with finds.
struct ServerItem ServerGetNotebook();
ServerItem ServerGetAlbum();
void ServerOpenBook(ServerLink& link, u32 id, const ServerItem& book);
