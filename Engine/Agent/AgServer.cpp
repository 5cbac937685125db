#include "Engine/Agent/AgServer.h"

#include "Base/rtl/Log.h"
#include "Engine/Agent/AgContext.h"
#include "Net/Conn/GameMsg.h"


namespace {

constexpr u32 MAX_AGENT = 0x1000000;                // the windows keep other numbers above this one
constexpr f32 MAX_RADIUS = 10'000, MAX_SPEED = 100'000;

enum Sets { BOTH, UNLESS_HELD, SERVER };            // whose agent a message changes

#define REFUSE(reason) return GameMsgRefuse(__func__, agent, reason)

template <typename F>
void Change(const char* operation, u32 agent, Sets sets, F&& change) {
    AgContext& context = AgContext::Get();
    AgSlot* slot = context.Find(agent);
    if (!slot)
        return GameMsgRefuse(operation, agent, "No such agent");
    change(*slot->server);
    if (sets == BOTH || (sets == UNLESS_HELD && !context.track.IsHeld(agent)))
        change(*slot->client);
    context.Deliver();
}

bool IsInside(const MapPoint& point) { return AgContext::Get().IsInside(point); }
bool IsFinite(Vec2 pair) { return std::isfinite(pair.x) && std::isfinite(pair.y); }
bool IsIn(f32 value, f32 low, f32 high) { return value >= low && value <= high; }
void Deliver() { AgContext::Get().Deliver(); }

}  // namespace

void AgOnTick(u32 elapsedMs) {
    constexpr s32 farAhead = -10'000, farBehind = 1'000;
    constexpr u32 leap = 60'000;
    if (s32(elapsedMs) < 0)
        return GameMsgRefuse(__func__, elapsedMs, "Time doesn't go back");
    AgContext& context = AgContext::Get();
    if (elapsedMs > leap)                       // nobody has lived through it
        return AgOnSetTime(context.server.timer.Now() + elapsedMs);
    context.server.timer.Run(elapsedMs, Deliver);
    context.silentMs = 0;
    const auto lag = [&] { return s32(context.server.timer.Now() - context.client.timer.Now()); };
    if (lag() < farAhead)
        context.client.timer.Rebase(context.server.timer.Now());
    else if (lag() > farBehind)
        context.client.timer.Run(u32(lag()), Deliver);
    context.lag = lag();
    context.Deliver();
}

void AgOnSetTime(u32 time) {
    AgContext& context = AgContext::Get();
    context.Deliver();
    context.lag = 0;
    context.silentMs = 0;
    context.client.timer.Rebase(time);
    context.server.timer.Rebase(time);
    for (auto& [id, slot] : context.agents) {
        slot.history = {};
        context.track.Observe(*slot.server);
    }
}

// The end of its turn is of no use: nothing says where it turns to.
void AgOnCreate(u32 agent, u32 kindWord, u32 kind, u32 flags, MapPoint position, Vec2 facing, u32 facingMode,
                f32 baseSpeed, f32 speedFactor, f32 radius, u32 group, f32 groupRadius, u32 walkEnd, u32,
                u32 baseTime, u32 detours, Vec2 velocity, MapPoint finalDestination, u32 followed,
                MapPoint destination) {
    AgContext& context = AgContext::Get();
    if (agent == 0 || agent >= MAX_AGENT)
        REFUSE("No agent has this number");
    if (context.agents.contains(agent))
        REFUSE("It exists already");
    if (!IsInside(position) || (walkEnd && !(IsInside(destination) && IsInside(finalDestination))))
        REFUSE("It is outside the map");
    if (!IsFinite(facing) || !IsFinite(velocity) || !IsIn(baseSpeed, 0, MAX_SPEED) ||
        !IsIn(speedFactor, AG_MIN_SPEED_FACTOR, 1) || !IsIn(radius, 0, MAX_RADIUS) || !IsIn(groupRadius, 0, radius))
        REFUSE("Impossible values");
    if (!context.Create({agent, kindWord, kind, flags, position, facing, facingMode % AG_FACINGS,
                         baseSpeed, speedFactor, radius, group, groupRadius, walkEnd, baseTime, detours,
                         velocity, finalDestination, followed, destination}))
        REFUSE("Unknown kind");
    context.Deliver();
}

void AgOnRemove(u32 agent) {
    Change(__func__, agent, BOTH, [](CAgent& one) { one.Remove(); });
}

void AgOnEvent(u32 agent, u32 value) {
    AgContext& context = AgContext::Get();
    if (agent == 0)
        return AgRemoveAll(true);
    context.Post(AG_NOTICE_EVENT, agent, value);
    context.Deliver();
}

void AgOnCheck(u32 agent, u32 checkWord) {
    AgContext& context = AgContext::Get();
    AgSlot* slot = context.Find(agent);
    if (!slot)
        REFUSE("No such agent");
    if (context.isSyncChecked && slot->server->CheckWord() != checkWord)
        LogPrintf(LOG_ERROR, "Agent %u position out of sync with server", agent);
}

void AgOnKindWord(u32 agent, u32 kindWord) {
    Change(__func__, agent, BOTH, [=](CAgent& one) { one.SetKindWord(kindWord); });
}

void AgOnFacing(u32 agent, Vec2 direction, u32 facingMode) {
    if (!IsFinite(direction))
        REFUSE("No direction");
    Change(__func__, agent, UNLESS_HELD,
           [&](CAgent& one) { one.SetFacing(direction, facingMode % AG_FACINGS); });
}

void AgOnFlags(u32 agent, u32 flags) {
    Change(__func__, agent, BOTH, [=](CAgent& one) { one.SetFlags(flags); });
}

void AgOnBaseSpeed(u32 agent, f32 speed) {
    if (!IsIn(speed, 0, MAX_SPEED))
        REFUSE("Impossible speed");
    Change(__func__, agent, BOTH, [=](CAgent& one) { one.SetBaseSpeed(speed); });
}

void AgOnStop(u32 agent) {
    Change(__func__, agent, BOTH, [](CAgent& one) { one.Stop(); });
}

void AgOnWalk(u32 agent, MapPoint destination, u32 plane) { AgOnFollow(agent, destination, plane, 0); }

void AgOnFollow(u32 agent, MapPoint destination, u32 plane, u32 followed) {
    if (!IsInside(destination))
        REFUSE("The way leads off the map");
    Change(__func__, agent, SERVER, [=](CAgent& one) { one.WalkTo(destination, followed, plane); });
}

void AgOnSpeedFactor(u32 agent, f32 factor, u32 facingMode) {
    if (!IsIn(factor, AG_MIN_SPEED_FACTOR, 1) || facingMode >= AG_FACINGS)
        REFUSE("Impossible speed");
    Change(__func__, agent, SERVER, [=](CAgent& one) { one.SetSpeedFactor(factor, facingMode); });
}

void AgOnPosition(u32 agent, MapPoint position) {
    if (!IsInside(position))
        REFUSE("The place is outside the map");
    AgContext::Get().track.ClearUnconfirmed(agent);
    Change(__func__, agent, BOTH, [=](CAgent& one) { one.SetPosition(position); });
}

void AgOnStopTurn(u32 agent) {
    Change(__func__, agent, UNLESS_HELD, [](CAgent& one) { one.StopTurn(); });
}

void AgOnTurn(u32 agent, f32 angle, f32 rate) {
    if (std::isnan(angle) || !IsIn(rate, 1e-6f, 1e6f))
        REFUSE("Impossible turn");
    Change(__func__, agent, UNLESS_HELD, [=](CAgent& one) { one.TurnTo(angle, rate); });
}

void AgOnGroup(u32 agent, u32 group) {
    Change(__func__, agent, BOTH, [=](CAgent& one) { one.SetGroup(group); });
}
