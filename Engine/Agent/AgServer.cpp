#include "Engine/Agent/AgServer.h"

#include "Base/rtl/Log.h"
#include "Engine/Agent/AgContext.h"
#include "Net/Conn/GameMsg.h"

namespace {

constexpr u32 MAX_AGENT = 0x1000000;                // the windows use larger numbers for other things
constexpr f32 MAX_RADIUS = 10'000, MAX_SPEED = 100'000;

// Which copies of an agent a message changes. While the player controls an agent, some messages only change the server
// copy.
enum ChangedCopies { BOTH, BOTH_UNLESS_CONTROLLED, ONLY_SERVER };

#define REFUSE(reason) return GameMsgRefuse(__func__, agent, reason)

// Applies `change` to the server copy of an agent and, depending on `copies`, to its client copy. `operation` names the
// message in the log if the agent doesn't exist.
template <typename F>
void ChangeAgent(const char* operation, u32 agent, ChangedCopies copies, F&& change) {
    AgContext& context = AgContext::Get();
    AgSlot* slot = context.Find(agent);
    if (!slot)
        return GameMsgRefuse(operation, agent, "No such agent");
    change(*slot->server);
    if (copies == BOTH || (copies == BOTH_UNLESS_CONTROLLED && !context.track.IsControlledByPlayer(agent)))
        change(*slot->client);
    context.Deliver();
}

bool IsInside(const MapPoint& point) { return AgContext::Get().IsInside(point); }
bool IsFinite(Vec2 pair) { return std::isfinite(pair.x) && std::isfinite(pair.y); }
bool IsInRange(f32 value, f32 low, f32 high) { return value >= low && value <= high; }
void Deliver() { AgContext::Get().Deliver(); }

}  // namespace

void AgOnTick(u32 elapsedMs) {
    constexpr s32 maxClientLeadMs = 10'000, maxClientLagMs = 1'000;
    constexpr u32 maxSimulatedMs = 60'000;
    if (s32(elapsedMs) < 0)
        return GameMsgRefuse(__func__, elapsedMs, "Negative time");
    AgContext& context = AgContext::Get();
    if (elapsedMs > maxSimulatedMs)
        return AgOnSetTime(context.server.timer.Now() + elapsedMs);
    context.server.timer.Run(elapsedMs, Deliver);
    context.silentMs = 0;

    // Small differences between the clocks are evened out frame by frame. Large ones are corrected here, by changing
    // the client's clock. If it is ahead, it is simply set back. If it is behind, it runs forward, so that nothing that
    // is due in between is skipped.
    const auto getClientLag = [&] { return s32(context.server.timer.Now() - context.client.timer.Now()); };
    if (getClientLag() < -maxClientLeadMs)
        context.client.timer.SetTime(context.server.timer.Now());
    else if (getClientLag() > maxClientLagMs)
        context.client.timer.Run(u32(getClientLag()), Deliver);
    context.clientLagMs = getClientLag();
    context.Deliver();
}

void AgOnSetTime(u32 time) {
    AgContext& context = AgContext::Get();
    context.Deliver();
    context.clientLagMs = 0;
    context.silentMs = 0;
    context.client.timer.SetTime(time);
    context.server.timer.SetTime(time);
    // The recorded motions still have times of the old clock, so start new records.
    for (auto& [id, slot] : context.agents) {
        slot.history = {};
        context.track.OnMotionChanged(*slot.server);
    }
}

// The unnamed parameter is the time at which the agent's turn ends. It is of no use, because the message doesn't
// contain the direction that the agent turns to.
void AgOnCreate(u32 agent, u32 kindValue, u32 kind, u32 flags, MapPoint position, Vec2 facing, u32 facingMode,
                f32 baseSpeed, f32 speedFactor, f32 radius, u32 group, f32 groupRadius, u32 walkEnd, u32,
                u32 baseTime, u32 detourCount, Vec2 velocity, MapPoint finalDestination, u32 followedAgent,
                MapPoint destination) {
    AgContext& context = AgContext::Get();
    if (agent == 0 || agent >= MAX_AGENT)
        REFUSE("Invalid agent id");
    if (context.agents.contains(agent))
        REFUSE("The agent exists already");
    if (!IsInside(position) || (walkEnd && !(IsInside(destination) && IsInside(finalDestination))))
        REFUSE("The agent is outside the map");
    if (!IsFinite(facing) || !IsFinite(velocity) || !IsInRange(baseSpeed, 0, MAX_SPEED) ||
        !IsInRange(speedFactor, AG_MIN_SPEED_FACTOR, 1) || !IsInRange(radius, 0, MAX_RADIUS) ||
        !IsInRange(groupRadius, 0, radius))
        REFUSE("Invalid values");
    if (!context.Create({agent, kindValue, kind, flags, position, facing, facingMode % AG_FACING_COUNT, baseSpeed,
                         speedFactor, radius, group, groupRadius, walkEnd, baseTime, detourCount, velocity,
                         finalDestination, followedAgent, destination}))
        REFUSE("Unknown kind of agent");
    context.Deliver();
}

void AgOnRemove(u32 agent) {
    ChangeAgent(__func__, agent, BOTH, [](CAgent& copy) { copy.Remove(); });
}

void AgOnEvent(u32 agent, u32 value) {
    AgContext& context = AgContext::Get();
    if (agent == 0)
        return AgRemoveAll(true);
    context.Post(AG_NOTICE_EVENT, agent, value);
    context.Deliver();
}

void AgOnCheck(u32 agent, u32 serverChecksum) {
    AgContext& context = AgContext::Get();
    AgSlot* slot = context.Find(agent);
    if (!slot)
        REFUSE("No such agent");
    if (context.isSyncChecked && slot->server->Checksum() != serverChecksum)
        LogPrintf(LOG_ERROR, "Agent %u position out of sync with server", agent);
}

void AgOnKindValue(u32 agent, u32 kindValue) {
    ChangeAgent(__func__, agent, BOTH, [=](CAgent& copy) { copy.SetKindValue(kindValue); });
}

void AgOnFacing(u32 agent, Vec2 direction, u32 facingMode) {
    if (!IsFinite(direction))
        REFUSE("Invalid direction");
    ChangeAgent(__func__, agent, BOTH_UNLESS_CONTROLLED,
                [&](CAgent& copy) { copy.SetFacing(direction, facingMode % AG_FACING_COUNT); });
}

void AgOnFlags(u32 agent, u32 flags) {
    ChangeAgent(__func__, agent, BOTH, [=](CAgent& copy) { copy.SetFlags(flags); });
}

void AgOnBaseSpeed(u32 agent, f32 speed) {
    if (!IsInRange(speed, 0, MAX_SPEED))
        REFUSE("Invalid speed");
    ChangeAgent(__func__, agent, BOTH, [=](CAgent& copy) { copy.SetBaseSpeed(speed); });
}

void AgOnStop(u32 agent) {
    ChangeAgent(__func__, agent, BOTH, [](CAgent& copy) { copy.Stop(); });
}

void AgOnWalk(u32 agent, MapPoint destination, u32 plane) { AgOnFollow(agent, destination, plane, 0); }

void AgOnFollow(u32 agent, MapPoint destination, u32 plane, u32 followedAgent) {
    if (!IsInside(destination))
        REFUSE("The destination is outside the map");
    ChangeAgent(__func__, agent, ONLY_SERVER, [=](CAgent& copy) { copy.WalkTo(destination, followedAgent, plane); });
}

void AgOnSpeedFactor(u32 agent, f32 factor, u32 facingMode) {
    if (!IsInRange(factor, AG_MIN_SPEED_FACTOR, 1) || facingMode >= AG_FACING_COUNT)
        REFUSE("Invalid speed or facing");
    ChangeAgent(__func__, agent, ONLY_SERVER, [=](CAgent& copy) { copy.SetSpeedFactor(factor, facingMode); });
}

void AgOnPosition(u32 agent, MapPoint position) {
    if (!IsInside(position))
        REFUSE("The position is outside the map");
    AgContext::Get().track.ClearUnconfirmed(agent);
    ChangeAgent(__func__, agent, BOTH, [=](CAgent& copy) { copy.SetPosition(position); });
}

void AgOnStopTurn(u32 agent) {
    ChangeAgent(__func__, agent, BOTH_UNLESS_CONTROLLED, [](CAgent& copy) { copy.StopTurn(); });
}

void AgOnTurn(u32 agent, f32 angle, f32 rate) {
    if (std::isnan(angle) || !IsInRange(rate, 1e-6f, 1e6f))
        REFUSE("Invalid turn");
    ChangeAgent(__func__, agent, BOTH_UNLESS_CONTROLLED, [=](CAgent& copy) { copy.TurnTo(angle, rate); });
}

void AgOnGroup(u32 agent, u32 group) {
    ChangeAgent(__func__, agent, BOTH, [=](CAgent& copy) { copy.SetGroup(group); });
}
