#pragma once
#include "Practice/ServerAgents.h"

class ServerLink;

// The foes: a wisp on the meadow, and several on the mission. If one of them is damaged, all of them follow and attack
// the player until the player dies or gets too far away. A foe that has lost half its health looks different until it
// revives. Foes drop loot when they die.

void ServerFightOnMapEntered(ServerLink& link);
bool ServerIsLivingFoe(const ServerVisit& visit, u32 agent);
// Returns `preferred` if it is a living foe, or else a foe that is fighting, or 0.
u32  ServerFindFoe(const ServerVisit& visit, u32 preferred);
// Returns false if the player is dead or too far from the foes.
bool ServerCanFight(const ServerVisit& visit);
// Orders the player's character to attack the foe until it is dead.
void ServerAttackFoe(ServerLink& link, u32 foe);
// Cancels the player's current attack, unless it has already hit.
void ServerCancelAttack(ServerLink& link);
// Puts a sword into the hand of a companion. The hero has weapons of their own.
void ServerGiveSword(ServerLink& link, u32 agent);
// Makes a companion attack the foe once.
void ServerAttackFoeOnce(ServerLink& link, u32 agent, u32 foe);
// Damages a foe. If this kills the foe, it revives after a while. The client shows the damage as a number, next to the
// name of `skill` if that isn't 0.
void ServerDamageFoe(ServerLink& link, u32 foe, s32 points, u32 attacker = SERVER_PLAYER_AGENT, u32 skill = 0);
// Returns the random damage of one hit with the agent's weapon.
s32  ServerRollDamage(ServerLink& link, u32 agent);
void ServerHealPlayer(ServerLink& link, s32 points);
