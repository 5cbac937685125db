/*
 * Keeps the player's latest order in the visit and calls it whenever the character is free. While
 * an attack or a skill is under way, a new order is only stored, and ServerOnActionDone begins it
 * later. Delayed steps are cancelled by raising `stepCount`, not by removing their tasks.
 */
#include "Practice/ServerOrder.h"
#include "Practice/ServerFight.h"
#include "Practice/ServerLink.h"
#include "Practice/ServerSkill.h"

static void CarryOutOrder(ServerLink& link) {
    ++link.visit.stepCount;                             // ends a walk for the previous order
    if (const std::function<void()> order = link.visit.order)       // a copy, because the order can end itself
        order();
}

void ServerGiveOrder(ServerLink& link, std::function<void()> order) {
    if (link.visit.health <= 0)
        return;                                         // the client didn't know yet that the player had died
    link.visit.isLedByClient = false;
    link.visit.order = std::move(order);
    if (!ServerIsActing(link.visit))
        CarryOutOrder(link);
}

void ServerEndOrder(ServerLink& link) {
    link.visit.order = {};
    ServerCancelAttackSkill(link);
}

void ServerContinueOrder(ServerLink& link, u32 ms, std::function<void()> step) {
    // The task remembers its own number: if this is step 5 and anything raises the count to 6,
    // step 5 does nothing when due.
    const u32 number = ++link.visit.stepCount;
    link.Schedule(ms, [=, &link] {
        if (link.visit.stepCount == number)
            step();
    });
}

bool ServerIsActing(const ServerVisit& visit) { return visit.isAttacking || visit.skillInUse; }

void ServerOnActionDone(ServerLink& link) {
    if (const auto skill = std::exchange(link.visit.waitingSkill, {}))
        ServerUseSkill(link, *skill);
    // Checked after the waiting skill, which may have begun a new action. The order then waits for
    // that one.
    if (!ServerIsActing(link.visit))
        CarryOutOrder(link);
}

void ServerCancelActions(ServerLink& link) {
    ++link.visit.stepCount;
    ServerEndOrder(link);
    ServerCancelAttack(link);
    ServerCancelSkills(link);
}
