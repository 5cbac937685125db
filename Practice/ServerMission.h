#pragma once
#include "Practice/ServerAgents.h"

// The camp in the Grey Reach, from which the party sets out on a mission on the same ground. It is won at the road's
// end; who also quiets the wisp has reached the second goal.

void ServerMissionOnMapEntered(ServerLink& link);
void ServerMissionOnFoeKilled(ServerLink& link);
bool ServerMissionHandleMessage(ServerLink& link, const u32* record);

// In ServerGame.cpp. Maps that aren't there lead to the meadow.
void ServerEnterMap(ServerLink& link, u32 map, bool isMission = false);
