/*
 * Creates, moves and removes agents, and queues the notifications about them until it's time to
 * call the handlers. Create builds both copies of an agent from a server description, but only for
 * kinds that AgRegisterKind has entered. Post fills the queue of the shared AgContext, and Deliver
 * empties it and erases an agent once its removal has been handled. AgTick drives all this in each
 * frame: it synchronizes the clock, reconciles the copies and runs the client's timer, which
 * receives DeliverNotifications as its callback.
 */
#include "Engine/Agent/AgApi.h"

#include "Engine/Agent/AgContext.h"
#include "Engine/Map/MapQuery.h"
#include "Game/Client/ClientContext.h"

// Initialized at compile time, so kinds can be registered even while other files' static objects
// are being constructed. Unregistered kinds stay null.
static constinit AgCreator s_creators[AG_KIND_COUNT] = {};

static void DeliverNotifications() { AgContext::Get().Deliver(); }

// Returns the client copy of an agent, which must exist.
static CAgent& GetClientCopy(u32 agent) {
    // Find also hides agents that are marked as removed but not yet erased, so an order to one of
    // those fails here too.
    AgSlot* slot = AgContext::Get().Find(agent);
    ASSERT(slot);
    return *slot->client;
}

void AgRegisterKind(u32 kind, AgCreator creator) {
    ASSERT(kind > 0 && kind < AG_KIND_COUNT);
    s_creators[kind] = creator;
}

AgContext& AgContext::Get() { return ClientContext<AgContext, PropAgents>::Get(); }

AgSlot* AgContext::Find(u32 agent) {
    // Create enters the slot first, then makes the server copy and the client copy. A client copy
    // therefore implies that both exist.
    const auto found = agents.find(agent);
    if (found == agents.end() || !found->second.client || found->second.server->IsRemoved())
        return nullptr;
    return &found->second;
}

bool AgContext::IsInside(const MapPoint& point) const {
    return point.x >= bounds.left && point.x <= bounds.right && point.y >= bounds.top && point.y <= bounds.bottom;
}

// Converts the times of a description from the server's clock to the client's.
static AgDescription ToClientClock(const AgDescription& description, u32 clockDifference) {
    AgDescription result = description;
    result.baseTime += clockDifference;
    if (result.walkEnd) {
        // Unsigned sums wrap as intended. With the server at 5000 and the client at 3000, the
        // difference acts as -2000: 4900 becomes 2900, and 2000 becomes 0, which needs the
        // correction below.
        result.walkEnd += clockDifference;
        if (!result.walkEnd)
            result.walkEnd = 1;         // 0 would mean that the agent stands
    }
    return result;
}

// Creates both copies of an agent: the one that follows the server's reports, and the one that the player sees. Returns
// false if its kind is unknown.
bool AgContext::Create(const AgDescription& description) {
    const u32 id = description.agent;
    // The kind is checked rather than asserted, and the table of agents is touched only after a
    // creator has returned a handler. A failure thus leaves no empty slot behind.
    const AgCreator creator = description.kind < AG_KIND_COUNT ? s_creators[description.kind] : nullptr;
    const AgRecord record = creator ? creator(id, description.kindValue) : AgRecord();
    if (!record.handler)
        return false;
    AgSlot& slot = agents[id];
    slot.record = record;
    slot.server = std::make_unique<CAgent>(server, description);
    const u32 clockDifference = client.timer.Now() - server.timer.Now();
    slot.client = std::make_unique<CAgent>(client, ToClientClock(description, clockDifference));
    Post(AG_NOTICE_CREATED, id, 0);
    return true;
}

void AgContext::Post(u32 type, u32 agent, u32 value) {
    const auto found = agents.find(agent);
    // Only the server copy is required, so this works while Create is still making the client
    // copy. Once the server copy is marked as removed, nothing more is queued for the agent.
    if (found == agents.end() || !found->second.server || found->second.server->IsRemoved())
        return;
    const AgSlot& slot = found->second;
    m_notices.push_back({slot.record.handler, {type, agent, slot.server->kind, slot.record.record, value}});
}

// Handlers can post further notifications. A second round delivers those. Notifications that are posted during the
// second round wait for the next call.
void AgContext::Deliver() {
    for (u32 round = 0; round < 2 && !m_notices.empty(); ++round) {
        // Takes the whole queue first. Handlers that call Post then append to a new queue instead
        // of the one that this loop is reading.
        for (const Notice& notice : std::exchange(m_notices, {})) {
            // The handler of an earlier notification may have destroyed the agent.
            const auto found = agents.find(notice.body.agent);
            // Comparing the records also drops notices meant for an earlier agent whose number has
            // been reused with another record.
            const bool isSameAgent = found != agents.end() && found->second.record.record == notice.body.record;
            if (!isSameAgent)
                continue;
            notice.handler(notice.body);
            // The agent is erased only after its handler has run, so the handler can still read
            // the kind and the record. `found` may be invalid by now, hence the erasure by number.
            if (notice.body.type == AG_NOTICE_REMOVED) {
                track.OnAgentRemoved(notice.body.agent);
                agents.erase(notice.body.agent);
                if (agents.empty())             // the client has left the map
                    track = {};
            }
        }
    }
}

bool AgExists(u32 agent) { return AgContext::Get().Find(agent); }

// Unlike AgExists, this still finds an agent that is marked as removed but not yet erased.
// `record` may be null, `kind` may not.
bool AgGetInfo(u32 agent, u32* kind, void** record) {
    const auto& agents = AgContext::Get().agents;
    const auto found = agents.find(agent);
    const bool exists = found != agents.end() && found->second.server;
    *kind = exists ? found->second.server->kind : 0;
    if (record)
        *record = exists ? found->second.record.record : nullptr;
    return exists;
}

MapPoint AgGetPosition(u32 agent) { return GetClientCopy(agent).Position(); }
Vec2 AgGetPosition2d(u32 agent) { return GetClientCopy(agent).Position().Flat(); }
Vec2 AgGetDirection(u32 agent) { return GetClientCopy(agent).Facing(); }
Vec2 AgGetVelocity(u32 agent) { return GetClientCopy(agent).Velocity(); }
u32 AgGetGroup(u32 agent) { return GetClientCopy(agent).Group(); }
u32 AgGetTime() { return AgContext::Get().server.timer.Now(); }
u32 AgGetServerSilenceMs() { return AgContext::Get().silentMs; }

void AgMoveTo(u32 agent, const MapPoint& destination, f32 speedFactor, u32 facing, u32 notificationValue) {
    ASSERT(destination.IsSet() && speedFactor >= AG_MIN_SPEED_FACTOR && speedFactor <= 1);
    const Rect& bounds = AgContext::Get().bounds;
    CAgent& client = GetClientCopy(agent);
    AgContext::Get().track.MarkUnconfirmed(agent);
    client.SetSpeedFactor(speedFactor, facing % AG_FACING_COUNT);
    client.SetStopValue(notificationValue);
    // Destinations beyond the bounds are moved to the edge: if the right bound is 6024, x = 7000
    // becomes 6024. The plane is kept.
    client.WalkTo({std::clamp(destination.x, bounds.left, bounds.right),
                   std::clamp(destination.y, bounds.top, bounds.bottom), destination.plane}, 0);
}

void AgStop(u32 agent, u32 notificationValue) {
    CAgent& client = GetClientCopy(agent);
    // Set before stopping, as the notification of the end passes this value back. `client` mustn't
    // be used after the delivery below, which can erase agents.
    client.SetStopValue(notificationValue);
    client.Stop();
    DeliverNotifications();                         // a later notification would end the path of the next order
}

void AgSetFacing(u32 agent, Vec2 direction, u32 facing) {
    ASSERT(facing < AG_FACING_COUNT);
    CAgent& client = GetClientCopy(agent);
    AgContext::Get().track.MarkUnconfirmed(agent);
    client.SetFacing(direction, facing);
}

// An infinite angle turns the agent until AgStopRotation is called.
void AgRotateTo(u32 agent, u32 notificationValue, f32 angle, f32 radiansPerSecond) {
    // The speed limits are one turn in 200 seconds and ten turns a second. halfTurn is slightly
    // more than pi, so a rounded half turn still passes the assertion.
    constexpr f32 minSpeed = 0.03141593f, maxSpeed = 62.831856f, halfTurn = 3.1415930f;
    const bool isEndless = std::isinf(angle);
    ASSERT(radiansPerSecond > 0 && (isEndless || std::fabs(angle) <= halfTurn));
    const f32 speed = std::clamp(radiansPerSecond, minSpeed, maxSpeed);
    CAgent& client = GetClientCopy(agent);
    client.SetTurnValue(notificationValue);
    client.TurnTo(angle, speed);
    // The server only reports endless turns. For other turns, turn the agent's server copy here as well.
    CAgent& server = *AgContext::Get().Find(agent)->server;
    if (!isEndless && !server.IsWalking())
        server.TurnTo(angle, speed);
}

void AgStopRotation(u32 agent, u32 notificationValue) {
    CAgent& client = GetClientCopy(agent);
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

void AgSetMapBounds(const Rect& mapRect) {
    constexpr f32 border = 1024;
    AgContext& context = AgContext::Get();
    context.bounds = {mapRect.left - border, mapRect.top - border, mapRect.right + border, mapRect.bottom + border};
    // Rounds down rather than towards zero, so that a coordinate just below 0 belongs to cell -1
    // and not to cell 0.
    const auto toCell = [](f32 x) { return s32(std::floor(x / AG_CELL_SIZE)); };
    const Rect& bounds = context.bounds;
    const AgCells grid{toCell(bounds.left), toCell(bounds.top), toCell(bounds.right) + 1, toCell(bounds.bottom) + 1};
    context.server.map.SetGrid(grid);
    context.client.map.SetGrid(grid);
}

void AgTick(s32 elapsedMs) {
    ASSERT(elapsedMs >= 0);
    AgContext& context = AgContext::Get();
    // The client's timer must run by the time that SyncClock returns, not by the frame's own.
    // Reconciling comes first, so that the timer continues from the corrected state.
    const u32 ms = context.track.SyncClock(u32(elapsedMs));
    context.track.Reconcile();
    context.client.timer.Run(ms, DeliverNotifications);
}

void AgRemoveAll(bool notifyNow) {
    AgContext& context = AgContext::Get();
    // Agents are only marked here. Deliver erases entries, so calling it inside this loop would
    // invalidate the iterator.
    for (auto entry = context.agents.rbegin(); entry != context.agents.rend(); ++entry) {
        entry->second.server->Remove();
        entry->second.client->Remove();
    }
    if (notifyNow)
        context.Deliver();
}

// `time` is on the server's clock, the same one that AgGetTime reads.
void AgTimerSchedule(AgTimerNode& node, u32 time) { AgContext::Get().server.timer.Schedule(node, time); }
void AgTimerUnschedule(AgTimerNode& node) { AgTimer::Unschedule(node); }
