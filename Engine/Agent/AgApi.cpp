#include "Engine/Agent/AgApi.h"

#include "Engine/Agent/AgContext.h"
#include "Engine/Map/MapQuery.h"
#include "Game/Client/ClientContext.h"


static constinit AgCreator s_creators[AG_KINDS] = {};

static void Deliver() { AgContext::Get().Deliver(); }

// The player's view of an agent that must be there.
static CAgent& Client(u32 agent) {
    AgSlot* slot = AgContext::Get().Find(agent);
    ASSERT(slot);
    return *slot->client;
}

void AgRegisterKind(u32 kind, AgCreator creator) {
    ASSERT(kind > 0 && kind < AG_KINDS);
    s_creators[kind] = creator;
}

AgContext& AgContext::Get() { return ClientContext<AgContext, PropAgents>::Get(); }

AgSlot* AgContext::Find(u32 agent) {
    const auto found = agents.find(agent);
    return found == agents.end() || !found->second.client || found->second.server->IsRemoved() ? nullptr
                                                                                               : &found->second;
}

bool AgContext::IsInside(const MapPoint& point) const {
    return point.x >= bounds.left && point.x <= bounds.right && point.y >= bounds.top && point.y <= bounds.bottom;
}

bool AgContext::Create(const AgDescription& description) {
    const u32 id = description.agent;
    const AgCreator creator = description.kind < AG_KINDS ? s_creators[description.kind] : nullptr;
    const AgRecord record = creator ? creator(id, description.kindWord) : AgRecord();
    if (!record.handler)
        return false;
    AgSlot& slot = agents[id];
    slot.record = record;
    slot.server = std::make_unique<CAgent>(server, description);
    Post(AG_NOTICE_CREATED, id, 0);

    AgDescription seen = description;               // whose times are on the server's clock
    const u32 difference = client.timer.Now() - server.timer.Now();
    seen.baseTime += difference;
    if (seen.walkEnd)
        seen.walkEnd = seen.walkEnd + difference ? seen.walkEnd + difference : 1;
    slot.client = std::make_unique<CAgent>(client, seen);
    return true;
}

void AgContext::Post(u32 type, u32 agent, u32 value) {
    const auto found = agents.find(agent);
    if (found == agents.end() || !found->second.server || found->second.server->IsRemoved())
        return;
    const AgSlot& slot = found->second;
    m_notices.push_back({slot.record.handler, {type, agent, slot.server->kind, slot.record.record, value}});
}

// What a handler causes is delivered too; what that causes in turn waits for the next time.
void AgContext::Deliver() {
    for (u32 round = 0; round < 2 && !m_notices.empty(); ++round) {
        for (const Notice& notice : std::exchange(m_notices, {})) {
            // A handler may have ended the agents of later notices.
            const auto found = agents.find(notice.body.agent);
            if (found == agents.end() || found->second.record.record != notice.body.record)
                continue;
            notice.handler(notice.body);
            if (notice.body.type == AG_NOTICE_REMOVED) {
                track.Forget(notice.body.agent);
                agents.erase(notice.body.agent);
                if (agents.empty())
                    track = {};
            }
        }
    }
}

bool AgExists(u32 agent) { return AgContext::Get().Find(agent); }

bool AgGetInfo(u32 agent, u32* kind, void** record) {
    const auto& agents = AgContext::Get().agents;
    const auto found = agents.find(agent);
    const bool exists = found != agents.end() && found->second.server;
    *kind = exists ? found->second.server->kind : 0;
    if (record)
        *record = exists ? found->second.record.record : nullptr;
    return exists;
}

MapPoint AgGetPosition(u32 agent) { return Client(agent).Position(); }
Vec2 AgGetPosition2d(u32 agent) { return Client(agent).Position().Flat(); }
Vec2 AgGetDirection(u32 agent) { return Client(agent).Facing(); }
Vec2 AgGetVelocity(u32 agent) { return Client(agent).Velocity(); }
u32 AgGetGroup(u32 agent) { return Client(agent).Group(); }
u32 AgGetTime() { return AgContext::Get().server.timer.Now(); }
u32 AgGetSilence() { return AgContext::Get().silentMs; }

void AgMoveTo(u32 agent, const MapPoint& destination, f32 speedFactor, u32 facing, u32 notificationValue) {
    ASSERT(destination.IsSet() && speedFactor >= AG_MIN_SPEED_FACTOR && speedFactor <= 1);
    const Rect& bounds = AgContext::Get().bounds;
    CAgent& client = Client(agent);
    AgContext::Get().track.MarkUnconfirmed(agent);
    client.SetSpeedFactor(speedFactor, facing % AG_FACINGS);
    client.SetStopValue(notificationValue);
    client.WalkTo({std::clamp(destination.x, bounds.left, bounds.right),
                   std::clamp(destination.y, bounds.top, bounds.bottom), destination.plane}, 0);
}

void AgStop(u32 agent, u32 notificationValue) {
    CAgent& client = Client(agent);
    client.SetStopValue(notificationValue);
    client.Stop();
}

void AgSetFacing(u32 agent, Vec2 direction, u32 facing) {
    ASSERT(facing < AG_FACINGS);
    CAgent& client = Client(agent);
    AgContext::Get().track.MarkUnconfirmed(agent);
    client.SetFacing(direction, facing);
}

void AgRotateTo(u32 agent, u32 notificationValue, f32 angle, f32 radiansPerSecond) {
    constexpr f32 slowest = 0.03141593f, fastest = 62.831856f, half = 3.1415930f;
    ASSERT(radiansPerSecond > 0 && (std::isinf(angle) || std::fabs(angle) <= half));
    const f32 rate = std::clamp(radiansPerSecond, slowest, fastest);
    CAgent& client = Client(agent);
    client.SetTurnValue(notificationValue);
    client.TurnTo(angle, rate);
    // Whoever turns to his target does so on the server, too, which doesn't say it.
    if (CAgent& server = *AgContext::Get().Find(agent)->server; !std::isinf(angle) && !server.IsWalking())
        server.TurnTo(angle, rate);
}

void AgStopRotation(u32 agent, u32 notificationValue) {
    CAgent& client = Client(agent);
    client.SetTurnValue(notificationValue);
    client.StopTurn();
}

void AgMarkPending(u32 agent) {
    ASSERT(AgExists(agent));
    AgContext::Get().track.MarkUnconfirmed(agent);
}
void AgClearPending(u32 agent) { AgContext::Get().track.ClearUnconfirmed(agent); }
void AgResyncAll() { AgContext::Get().track.ResyncAll(); }
void AgSuppressSyncCheck() { AgContext::Get().isSyncChecked = false; }

void AgSetMapBounds(const Rect& map) {
    constexpr f32 border = 1024;
    AgContext& context = AgContext::Get();
    context.bounds = {map.left - border, map.top - border, map.right + border, map.bottom + border};
    const auto cell = [](f32 x) { return s32(std::floor(x / AG_CELL)); };
    const Rect& bounds = context.bounds;
    const AgCells grid{cell(bounds.left), cell(bounds.top), cell(bounds.right) + 1, cell(bounds.bottom) + 1};
    context.server.map.SetGrid(grid);
    context.client.map.SetGrid(grid);
}

void AgTick(s32 elapsedMs) {
    ASSERT(elapsedMs >= 0);
    AgContext& context = AgContext::Get();
    const u32 ms = context.track.Follow(u32(elapsedMs));
    context.track.Reconcile();
    context.client.timer.Run(ms, ::Deliver);
}

void AgRemoveAll(bool deliver) {
    AgContext& context = AgContext::Get();
    for (auto at = context.agents.rbegin(); at != context.agents.rend(); ++at) {
        at->second.server->Remove();
        at->second.client->Remove();
    }
    if (deliver)
        context.Deliver();
}

void AgTimerSchedule(AgTimerNode& node, u32 time) { AgContext::Get().server.timer.Schedule(node, time); }
void AgTimerUnschedule(AgTimerNode& node) { AgTimer::Unschedule(node); }
