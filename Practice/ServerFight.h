#pragma once
#include "Practice/ServerAgents.h"

class ServerLink;

// The wisp on the meadow: once it is hurt it follows the player for a while, strikes back and can kill. It leaves
// something where it falls.

void ServerFightEnter(ServerLink& link);
void ServerFightFoe(ServerLink& link);                      // the player stands beside it
void ServerHurtFoe(ServerLink& link, s32 points, u32 by = SERVER_OWN_AGENT);         // it gets up again after a while
s32  ServerRollDamage(ServerLink& link, u32 agent);         // of a blow by the player or the hero, with what he holds
void ServerHealPlayer(ServerLink& link, s32 points);
