#pragma once
#include "Base/rtl/Types.h"

#include <map>

class ServerLink;

// The states of a character's quests, by quest number. Quests without a state can still be accepted.
enum class ServerQuestState : u8 { Taken, Done, Rewarded };
using ServerQuestStates = std::map<u32, ServerQuestState>;

// These functions handle the explored area, the map markers, and two quests, one of which the warden gives.
void ServerQuestOnMapEntered(ServerLink& link);
void ServerQuestOnFoeKilled(ServerLink& link);
bool ServerQuestHandleMessage(ServerLink& link, const u32* record);     // returns false if it is for another module

// Two books: a notebook, which every character has and whose first pages are written, and an album for found items.
struct ServerItem ServerGetNotebook();
ServerItem ServerGetAlbum();
void ServerOpenBook(ServerLink& link, u32 id, const ServerItem& book);
