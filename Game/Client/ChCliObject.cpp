#include "Game/Client/ChCliObject.h"

#include "Engine/Agent/AgApi.h"
#include "Engine/AgentView/AvApi.h"
#include "Engine/Map/MapQuery.h"
#include "Engine/Text/Text.h"
#include "Game/Client/ChCliContext.h"
#include "Game/Client/ChCliMove.h"
#include "Game/Client/CharProperty.h"
#include "Item/ItCli.h"
#include "Net/Conn/CharMsg.h"

namespace {

constexpr f32 MIN_SPEED_FACTOR = 0.33f;             // while a character turns around a corner
constexpr u32 MAX_PATH_POINTS = 9;
constexpr u32 NO_WEAPON = 46;                       // the type of a missing item

f32 GetAngle(Vec2 direction) { return std::atan2(direction.y, direction.x); }
f32 GetAngleBetween(f32 a, f32 b) { return std::fabs(std::remainder(a - b, TURN)); }       // at most half a turn
Vec2 GetDirectionTo(const MapPoint& from, const MapPoint& to) { return Vec2Normalize(to.Flat() - from.Flat()); }

// Returns true if the point is so close that the character doesn't need to walk there.
bool HasReached(const MapPoint& position, const MapPoint& point) {
    constexpr f32 reachedDistance = 1;
    constexpr bool ignoresWalls = true;
    return MapGetWalkDistance(position, point, reachedDistance, ignoresWalls) <= reachedDistance;
}

// Returns the path without the leading points that the character has already reached.
std::span<const MapPoint> SkipReachedPoints(std::span<const MapPoint> path, const MapPoint& position) {
    while (!path.empty() && path[0].plane == position.plane && HasReached(position, path[0]))
        path = path.subspan(1);
    return path;
}

// A character slows down if its path leads away from where it faces. `cosine` is that of the angle between the two.
f32 GetTurnFactor(f32 cosine) { return std::clamp(cosine, MIN_SPEED_FACTOR, 1.0f); }

// Characters walk slower sideways and backwards.
f32 GetFacingSpeedFactor(u32 facingMode) {
    constexpr f32 speedFactors[] = {1, 1, 1, 1, 0.66f, 0.66f, 0.66f, 0.75f, 0.75f};     // indexed by AgFacing
    ASSERT(facingMode < std::size(speedFactors));
    return speedFactors[facingMode];
}

// Makes CharCliReportPosition send the position again the next time, even if it hasn't changed.
void ClearReportedPosition() { CharCliContext::Get().reportedPosition = {}; }

}  // namespace

const bool CharacterObject::s_isRegistered = (AgRegisterKind(AG_CHARACTER, Create), true);

CharacterObject::CharacterObject(u32 agent, u32 definition)
    : AgTimerNode(agent), agent(agent), definition(definition), weaponType(NO_WEAPON) {
    const auto& vitals = CharCliContext::Get().vitals;
    if (const auto found = vitals.find(agent); found != vitals.end())
        m_combatFlags = found->second.combatFlags;
}

// Returns an empty record if the server hasn't sent a valid definition. In that case, the agent isn't created.
AgRecord CharacterObject::Create(u32 agent, u32 definition) {
    CharCliContext& context = CharCliContext::Get();
    const u32 number = definition % CHAR_DEFINITION_NUMBERS, type = definition - number;
    const bool isValidNpc = type == CHAR_DEFINITION_NPC && context.npcs.contains(number);
    const bool isValidPlayer = type == CHAR_DEFINITION_PLAYER && number && number < CHAR_MAX_PLAYER;
    if (!isValidNpc && !isValidPlayer)
        return {};
    auto* object = new CharacterObject(agent, definition);
    context.objects.AddTail(object);
    return {OnNotification, object};
}

CharacterObject* CharacterObject::Find(u32 agent) {
    u32 kind;
    void* record;
    return AgGetInfo(agent, &kind, &record) && kind == AG_CHARACTER ? static_cast<CharacterObject*>(record) : nullptr;
}

CharacterObject* CharacterObject::Own() {
    CharacterObject* ownCharacter = CharCliContext::Get().ownCharacter;
    return ownCharacter && !ownCharacter->IsDead() ? ownCharacter : nullptr;
}

bool CharacterObject::IsPlayer() const { return definition >= CHAR_DEFINITION_PLAYER; }
u32 CharacterObject::Number() const { return definition % CHAR_DEFINITION_NUMBERS; }
bool CharacterObject::IsOwn() const { return CharCliContext::Get().ownCharacter == this; }

bool CharacterObject::IsTeamMember() const {
    return IsPlayer() || CharCliGetDefinition(definition).flags & (CHAR_HIREABLE | CHAR_ALLIED) ||
           (CharCliIsKnownCharacter(agent) && MsCliGetInstanceType() == MS_COMBAT);
}

bool CharacterObject::WasActiveRecently() const {
    constexpr u32 recentMs = 2500;
    return m_activeTime && AgGetTime() - *m_activeTime < recentMs;
}

void CharacterObject::OnNotification(const AgNotification& notification) {
    auto& object = *static_cast<CharacterObject*>(notification.record);
    switch (notification.type) {
    case AG_NOTICE_CREATED: return object.OnCreated();
    case AG_NOTICE_REMOVED: return object.OnRemoved();
    case AG_NOTICE_EVENT: return object.OnEvent(notification.value);
    case AG_NOTICE_GROUP:
        object.m_group = notification.value;
        return AgentViewCharSetAllegiance(object.agent, CharCliGetAgentRelation(object.agent));
    case AG_NOTICE_STOPPED: return object.OnStopped();
    case AG_NOTICE_ARRIVED: return object.OnArrived(notification.value);
    }
}

void CharacterObject::OnCreated() {
    m_wantedDirection = AgGetDirection(agent);
    m_group = AgGetGroup(agent);
    if (!IsPlayer())
        return AgentViewCreateChar(agent, definition);
    if (Number() == CharCliContext::Get().ownPlayer)
        SetAsOwnCharacter();
    AgentViewCreatePlayerChar(agent, definition, Number());
}

// Makes this the player's character, as the server has requested. Refuses and returns false if the character isn't
// controlled by a player, or isn't in the player's group.
bool CharacterObject::SetAsOwnCharacter() {
    CharCliContext& context = CharCliContext::Get();
    if (!IsPlayer() || m_group != context.ownGroup) {
        GameMsgRefuse("CharacterObject", agent, "This isn't the player's character");
        return false;
    }
    context.ownPlayer = Number();
    context.ownCharacter = this;
    return true;
}

void CharacterObject::OnRemoved() {
    CharCliContext& context = CharCliContext::Get();
    if (IsOwn()) {
        context.ownCharacter = nullptr;
        context.reportedPosition = {};
    }
    // Keep the appearance of characters that may appear again.
    const bool canBeHired =
        CharCliGetDefinition(definition).flags & CHAR_HIREABLE && MsCliGetInstanceType() == MS_OUTPOST;
    if (!IsPlayer() && !CharCliIsKnownCharacter(agent) && !canBeHired)
        context.overrides.erase(agent);
    // Players in the player's group may appear again. CharCliOnMsg62 resets their data when they leave the game.
    if (IsPlayer() && m_group != context.ownGroup)
        AgentViewResetCharData(agent);
    AgentViewDestroyChar(agent);
    delete this;
}

// The server uses these events to say which character is the player's, and when the world is complete.
void CharacterObject::OnEvent(u32 flags) {
    constexpr u32 isOwnCharacter = 0x1, isWorldReady = 0x2;
    if (flags & isOwnCharacter) {
        const bool isAccepted = SetAsOwnCharacter();
        if (!isAccepted)
            return;
    }
    if (flags & isWorldReady) {
        CharCliContext& context = CharCliContext::Get();
        context.objectives.Clear();
        context.reportedPosition = {};
        const u32 appearance = IsPlayer() ? CharCliGetPlayerDefinition(Number()).appearance : 0;
        TextSetGender(CharCliUnpackAppearance(CHAR_SEX, appearance));
        NotifyWindows(UI_MSG_AGENT_INIT_REPORTING);    // the world is complete
    }
    if (flags & isOwnCharacter)
        NotifyWindows(UI_MSG_OWN_PLAYER, Number());
    AgentViewSetFocusAgent(agent);                  // both events name the character that the camera follows
}

void CharacterObject::ClearPath() {
    std::ranges::fill(m_path, MapPoint());
    m_walkNumber = 0;
    m_facingDirection = {};                     // the server may turn the character before its next walk
}

void CharacterObject::OnStopped() {
    constexpr u32 maxWalkMs = 1000;             // if the walk takes longer, the character has left its target
    ClearPath();
    const u32 other = std::exchange(m_turnTarget, 0);
    const bool isRecent = AgGetTime() - m_turnTargetTime < maxWalkMs;
    // A character that is removed stops, too. One that has reached a corner of the server's path is already walking on.
    if (other && isRecent && AgExists(agent) && AgGetVelocity(agent) == Vec2())
        TurnTowards(other);
    ScheduleFacing();
}

// Continues to the next point of the path, if there is one. `walkNumber` is that of the AgMoveTo order that has ended.
void CharacterObject::OnArrived(u32 walkNumber) {
    // If another order has moved the character, it isn't on its path any more.
    const bool isOnPath = walkNumber == m_walkNumber;
    if (!isOnPath || !m_path[0].IsSet())
        return OnStopped();
    f32 speedFactor = m_speedFactor;
    if (m_facingDirection != Vec2()) {
        const Vec2 walkDirection = GetDirectionTo(AgGetPosition(agent), m_path[0]);
        speedFactor *= GetTurnFactor(Vec2Dot(walkDirection, m_facingDirection));
    }
    const auto remainingPath = std::to_array(m_path);           // a copy, because StartPath replaces m_path
    StartPath(remainingPath, speedFactor);
}

// Walks to the first point, and stores the remaining ones for OnArrived.
void CharacterObject::StartPath(std::span<const MapPoint> path, f32 speedFactor) {
    m_turnTarget = 0;
    AgMoveTo(agent, path[0], speedFactor, m_walkFacingMode, ++m_walkNumber);
    for (u32 i = 0; i < WAYPOINT_COUNT; ++i)
        m_path[i] = i + 1 < path.size() ? path[i + 1] : MapPoint();
}

// Turns the character while it walks in a direction, unless it already faces that way.
void CharacterObject::SetFacing(Vec2 direction, u32 facingMode) {
    constexpr f32 minChangeSq = 0.0003f;
    const bool hasTurned = Vec2LengthSq(direction - m_facingDirection) >= minChangeSq;
    if (!hasTurned && facingMode == m_facingMode)
        return;
    m_facingDirection = direction;
    m_facingMode = facingMode;
    AgSetFacing(agent, direction, facingMode);
}

// Walks up to `distance` in this direction. Returns false if there is no path. If the character can't move now, that
// isn't an error: the request still goes to the server, which decides.
bool CharacterObject::WalkDirection(Vec2 direction, f32 distance, u32 facingMode) {
    const f32 facingSpeedFactor = GetFacingSpeedFactor(facingMode);     // first, because it also checks the mode
    if (!CanMove()) {
        AgClearPending(agent);
        ClearReportedPosition();
        return true;
    }
    const MapPoint position = AgGetPosition(agent);
    MapPoint points[MAX_PATH_POINTS];
    constexpr bool isStraight = false;
    const u32 pointCount = MapWalkDirection(position, direction * distance, isStraight, points);
    const auto path = SkipReachedPoints({points, pointCount}, position);
    if (path.empty())
        return false;

    // Turn the character now. The walk itself mustn't turn it again, even if the path leads in another direction.
    SetFacing(direction, facingMode);
    m_walkFacingMode = AG_FACING_UNCHANGED;
    m_speedFactor = facingSpeedFactor;
    // The path can lead away from where the character faces, for example along a wall.
    constexpr f32 tolerance = 0.01f;                // so that slight turns don't slow the character down
    const f32 cosine = Vec2Dot(GetDirectionTo(position, path[0]), m_facingDirection);
    StartPath(path, GetTurnFactor(cosine + tolerance) * m_speedFactor);
    ClearReportedPosition();
    return true;
}

// Returns false if there is no path. If the character can't move now or is already there, the request still goes to the
// server, so that isn't an error.
bool CharacterObject::WalkToPoint(const MapPoint& point) {
    constexpr f32 maxPathLength = 10'000;
    const MapPoint position = AgGetPosition(agent);
    if (point.Flat() != position.Flat())
        SetWantedDirection(GetDirectionTo(position, point));
    m_walkTime = AgGetTime();
    ScheduleWalkCheck();
    const bool canMove = CanMove();
    if (!canMove)
        AgClearPending(agent);
    if (!canMove || HasReached(position, point)) {
        ClearReportedPosition();
        return true;
    }
    MapPoint points[MAX_PATH_POINTS];
    const u32 pointCount = MapFindPath(position, point, maxPathLength, points);
    const auto path = SkipReachedPoints({points, pointCount}, position);
    if (path.empty())
        return false;
    m_facingDirection = {};
    m_facingMode = m_walkFacingMode = AG_FACING_FORWARD;
    m_speedFactor = 1;
    StartPath(path, m_speedFactor);
    ClearReportedPosition();
    return true;
}

void CharacterObject::AbortWalk() {
    AgClearPending(agent);
    ClearPath();
    m_walkTime = AgGetTime();
    ScheduleWalkCheck();
}

void CharacterObject::CancelMovement() {
    AbortWalk();
    if (IsOwn())
        NotifyWindows(UI_MSG_MOVEMENT_CANCELLED);
}

// Keeps the player's character turning until the next call. `rate` is a fraction of the full speed, and its sign is the
// direction. A rate of 0 stops the turn.
void CharacterObject::Turn(f32 rate) {
    ASSERT(rate >= -1 && rate <= 1);
    if (m_isHalted || IsDead())
        return StopTurning();
    m_requestedTurnRate = rate;
    if (rate == 0) {
        AgStopRotation(agent, 0);
        // Tell the server to turn the character, at full speed, to the angle at which it has stopped here.
        constexpr f32 fullRate = 1;
        return SendTurn(GetAngle(AgGetDirection(agent)), fullRate);
    }
    const f32 endlessAngle = std::copysign(std::numeric_limits<f32>::infinity(), rate);
    AgRotateTo(agent, 0, endlessAngle, std::fabs(rate) * AG_TURN_SPEED);
    SendTurn(endlessAngle, std::fabs(rate));
}

void CharacterObject::StopTurning() {
    m_requestedTurnRate = 0;
    if (IsOwn())
        AgStopRotation(agent, 0);
}

// Only reports turns while the character stands still. While it walks, its path is reported instead.
void CharacterObject::SendTurn(f32 angle, f32 rate) {
    const SentTurn turn{angle, rate};
    if (AgGetVelocity(agent) != Vec2() || turn == m_sentTurn)
        return;
    m_sentTurn = turn;
    CharMsgSend70(angle, rate);
}

void CharacterObject::TurnTowards(u32 other) {
    if (!AgExists(other) || (!IsPlayer() && CharCliGetDefinition(definition).flags & CHAR_CANNOT_TURN))
        return;
    // The walk would end the turn, so the player's character turns after it. The server turns all others.
    if (IsOwn() && AgGetVelocity(agent) != Vec2()) {
        m_turnTarget = other;
        m_turnTargetTime = AgGetTime();
        return;
    }
    const Vec2 offset = AgGetPosition2d(other) - AgGetPosition2d(agent);
    if (offset != Vec2())
        AgRotateTo(agent, 0, GetAngle(offset), AG_TURN_SPEED);
}

void CharacterObject::SetWantedDirection(Vec2 direction) {
    m_wantedDirection = direction;
    ScheduleFacing();
}

void CharacterObject::SetAutoFacing(bool isEnabled) {
    m_hasAutoFacing = isEnabled;
    if (isEnabled && !AgentViewIsCinematic())
        ScheduleFacing();
}

void CharacterObject::OnProperty(u32 kind, u32 other, u32 value) {
    switch (kind) {
    case PROPERTY_ATTACK:
    case PROPERTY_SKILL_ACTIVATE:
        if (AgExists(other))
            m_activeTime = AgGetTime();
        break;
    case PROPERTY_HALT:
        m_isHalted = value;
        if (m_isHalted)
            StopTurning();
        else
            OnReleased();
        break;
    case PROPERTY_COMPOSITES: hiddenComposites = value; break;
    }
}

void CharacterObject::SetEquipment(u32 slot, u32 item) {
    equipment[slot] = item;
    if (slot == 0) {
        const ItemInfo* info = item ? ItCliFindItemInfo(item) : nullptr;
        weaponType = info ? info->type : NO_WEAPON;
    }
}

void CharacterObject::SetCombatFlags(u32 flags) {
    const u32 newFlags = flags & ~m_combatFlags;
    const bool isRevived = m_combatFlags & ~flags & COMBAT_DEAD;
    m_combatFlags = flags;
    if (newFlags & COMBAT_DEAD)
        StopTurning();
    if (newFlags & (COMBAT_DEAD | COMBAT_IMMOBILE))
        AgStop(agent, 0);
    if (isRevived)
        OnReleased();
}

// Called when the character can move again. If the server has only received the start of a turn that was interrupted,
// this sends where it ended.
void CharacterObject::OnReleased() {
    if (std::isinf(m_sentTurn.angle))
        SendTurn(GetAngle(AgGetDirection(agent)), 1);
    ScheduleFacing();
}

void CharacterObject::ScheduleFacing() {
    constexpr u32 delayMs = 250;
    if (!IsOwn() || m_isHalted || IsDead() || m_facingDue)
        return;
    m_facingDue = AgGetTime() + delayMs;
    Schedule();
}

void CharacterObject::ScheduleWalkCheck() {
    constexpr u32 delayMs = 100;
    if (!IsOwn() || IsDead() || m_walkCheckDue)
        return;
    m_walkCheckDue = AgGetTime() + delayMs;
    Schedule();
}

void CharacterObject::Schedule() {
    if (m_facingDue && (!m_walkCheckDue || TimeBefore(*m_facingDue, *m_walkCheckDue)))
        AgTimerSchedule(*this, *m_facingDue);
    else if (m_walkCheckDue)
        AgTimerSchedule(*this, *m_walkCheckDue);
}

void CharacterObject::Update(u32 now) {
    AgTimerUnschedule(*this);
    if (m_facingDue && !TimeBefore(now, *m_facingDue)) {
        m_facingDue.reset();
        UpdateFacing();
    }
    if (m_walkCheckDue && !TimeBefore(now, *m_walkCheckDue)) {
        m_walkCheckDue.reset();
        CheckWalk();
    }
    Schedule();
}

void CharacterObject::Rebase(u32 difference) {
    for (std::optional<u32>* time : {&m_facingDue, &m_walkCheckDue, &m_activeTime}) {
        if (*time)
            **time += difference;
    }
    m_walkTime += difference;
    m_turnTargetTime += difference;
}

// Turns the character to the wanted direction, or tries again later if it is still moving.
void CharacterObject::UpdateFacing() {
    constexpr f32 rateByAngle = 3 / PI, minRate = 0.1f;             // turns by less than 60 degrees are slower
    if (!IsOwn() || m_wantedDirection == Vec2() || !m_hasAutoFacing)
        return;
    if (IsDead() || m_isHalted || m_requestedTurnRate != 0 || AgGetVelocity(agent) != Vec2())
        return ScheduleFacing();
    const f32 angle = GetAngle(m_wantedDirection);
    const f32 remainingAngle = GetAngleBetween(angle, GetAngle(AgGetDirection(agent)));
    const f32 rate = std::min(1.0f, remainingAngle * rateByAngle);
    if (rate < minRate)
        return;
    AgRotateTo(agent, 0, angle, rate * AG_TURN_SPEED);
    // Unlike SendTurn, this also sends a turn that equals the last one: the character may have turned away since.
    m_sentTurn = {angle, rate};
    CharMsgSend70(angle, rate);
}

// While the character walks to a point, the wanted direction follows its path. The checks end 2 seconds after it has
// stopped.
void CharacterObject::CheckWalk() {
    constexpr u32 checkMs = 2000;
    if (!IsOwn())
        return;
    const Vec2 velocity = AgGetVelocity(agent);
    const bool isWalkingToPoint = m_walkFacingMode == AG_FACING_FORWARD;    // WalkDirection sets another mode
    if (!IsDead() && isWalkingToPoint && velocity != Vec2()) {
        SetWantedDirection(velocity);
        m_walkTime = AgGetTime();
    }
    if (AgGetTime() - m_walkTime < checkMs)
        ScheduleWalkCheck();
}

void CharCliTurn(f32 rate) {
    if (CharacterObject* ownCharacter = CharCliContext::Get().ownCharacter)
        ownCharacter->Turn(rate);
}
void CharCliSetWantedDirection(Vec2 direction) {
    if (CharacterObject* ownCharacter = CharacterObject::Own())
        ownCharacter->SetWantedDirection(direction);
}
void CharCliSetAutoFacing(bool isEnabled) {
    if (CharacterObject* ownCharacter = CharacterObject::Own())
        ownCharacter->SetAutoFacing(isEnabled);
}
Vec2 CharCliGetOwnObjectPair() {
    const CharacterObject* ownCharacter = CharCliContext::Get().ownCharacter;
    return ownCharacter ? ownCharacter->WantedDirection() : Vec2();
}
bool CharCliOwnObjectFlag1() {
    const CharacterObject* ownCharacter = CharCliContext::Get().ownCharacter;
    return ownCharacter && ownCharacter->IsHalted();
}
bool CharCliCanWalk() {
    const CharacterObject* ownCharacter = CharacterObject::Own();
    return ownCharacter && ownCharacter->CanMove();
}
bool CharCliOwnObjectIsRecent() {
    const CharacterObject* ownCharacter = CharCliContext::Get().ownCharacter;
    return ownCharacter && ownCharacter->WasActiveRecently();
}
