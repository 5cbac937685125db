#pragma once
#include "Base/rtl/Types.h"

#include <functional>

class ServerLink;
struct ServerVisit;

// What the player's character does. It carries out the player's latest order, such as attacking a foe, and does one
// thing at a time: it walks, attacks or uses a skill. Its state is in ServerVisit.
//
// - A new order replaces the previous one. An attack or a skill that has begun is completed first.
// - A skill interrupts a walk. After that, the character continues with the order.
// - During an attack or a skill, the skill that the player has chosen last waits.
// - Walking with the keys, clicking on the ground, following an agent and cancelling end everything immediately.

// Replaces the player's order. `order` is called to begin it, and again after each attack and skill, until
// ServerEndOrder is called.
void ServerGiveOrder(ServerLink& link, std::function<void()> order);
// Called when the order is carried out, or has become impossible.
void ServerEndOrder(ServerLink& link);
// Runs the next step of what the character does after a delay, unless it begins something else in the meantime.
void ServerContinueOrder(ServerLink& link, u32 ms, std::function<void()> step);
// Returns true during an attack that hasn't hit yet, or a skill that hasn't taken effect yet.
bool ServerIsActing(const ServerVisit& visit);
// Called when an attack has hit, or a skill has taken effect. The character continues with the waiting skill or the
// order.
void ServerOnActionDone(ServerLink& link);
// Ends the order, the attack, the skill in use and the waiting one.
void ServerCancelActions(ServerLink& link);
