#pragma once
#include "Practice/ServerAgents.h"

class ServerLink;

// The wisp on the meadow, which isn't alone on the mission: once one is hurt all follow the player for a while, strike
// back and can kill. Badly hurt it takes another form until it gets up again. It leaves something where it falls.

void ServerFightOnMapEntered(ServerLink& link);
bool ServerIsLivingFoe(const ServerVisit& visit, u32 agent); // that lives
u32  ServerFindFoe(const ServerVisit& visit, u32 wanted);    // that one if it lives, else one that strikes back; or 0
bool ServerCanFight(const ServerVisit& visit);               // the player lives, and hasn't left the foes
void ServerAttackFoe(ServerLink& link, u32 foe);             // the player stands beside it, and goes on until it falls
void ServerGiveSword(ServerLink& link, u32 agent);           // all who come along but the hero: with a sword
void ServerStrikeFoe(ServerLink& link, u32 agent, u32 foe);  // once; somebody else does
// It gets up again after a while. The skill, if any, is shown with the number.
void ServerHurtFoe(ServerLink& link, u32 foe, s32 points, u32 by = SERVER_PLAYER_AGENT, u32 skill = 0);
s32  ServerRollDamage(ServerLink& link, u32 agent);         // of a blow with what is in the hand
void ServerHealPlayer(ServerLink& link, s32 points);
