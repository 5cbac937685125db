#pragma once
#include "Practice/ServerAgents.h"

class ServerLink;

// The wisp on the meadow: once it is hurt it follows the player for a while, strikes back and can kill. Badly hurt it
// takes another form until it gets up again. It leaves something where it falls.

void ServerFightEnter(ServerLink& link);
bool ServerCanFight(const ServerVisit& visit);              // it lives, and the player hasn't left it
void ServerFightFoe(ServerLink& link);                      // the player stands beside it, and goes on until it falls
void ServerArm(ServerLink& link, u32 agent);                // all who come along but the hero: with a sword
void ServerStrikeFoe(ServerLink& link, u32 agent);          // once; somebody else does
// It gets up again after a while. The skill, if any, is shown with the number.
void ServerHurtFoe(ServerLink& link, s32 points, u32 by = SERVER_OWN_AGENT, u32 skill = 0);
s32  ServerRollDamage(ServerLink& link, u32 agent);         // of a blow with what is in the hand
void ServerHealPlayer(ServerLink& link, s32 points);
