#pragma once
#include "Base/rtl/Types.h"

#include <functional>

class ServerLink;
struct ServerVisit;

// The player's character carries out the player's latest order, such as attacking a foe. The character does one thing
// at a time: walk, attack or use a skill. ServerVisit contains the order and the current action.
//
// - A new order replaces the previous one. An attack or a skill that has begun is completed first.
// - A skill interrupts a walk. After that, the character continues with the order.
// - During an attack or a skill, the next skill waits, unless it is instant. If the player chooses several, only the
//   last one is used.
// - An attack skill is part of an order to attack its target, and replaces the next strike.
// - Walking with the keys, clicking on the ground, following an agent and cancelling end everything immediately.

// Replaces the player's order. `order` is called to begin it, and again after each attack and skill, until
// ServerEndOrder is called.
void ServerGiveOrder(ServerLink& link, std::function<void()> order);
// Call this when the order is carried out, or has become impossible.
void ServerEndOrder(ServerLink& link);
// Runs `step` after a delay, unless the character begins something else in the meantime.
void ServerContinueOrder(ServerLink& link, u32 ms, std::function<void()> step);
// Returns true during an attack that hasn't hit yet, or a skill that hasn't taken effect yet.
bool ServerIsActing(const ServerVisit& visit);
// Call this when an attack has hit, or a skill has taken effect. The character continues with the waiting skill or the
// order.
void ServerOnActionDone(ServerLink& link);
// Ends the order, the attack, the skill in use and the waiting one.
void ServerCancelActions(ServerLink& link);
