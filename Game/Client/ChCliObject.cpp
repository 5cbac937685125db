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

constexpr f32 SLOWEST = 0.33f;                      // around corners and against the direction it looks to
constexpr u32 MAX_POINTS = 9;
constexpr u32 NO_WEAPON = 46;

f32 AngleOf(Vec2 direction) { return std::atan2(direction.y, direction.x); }
Vec2 DirectionTo(const MapPoint& from, const MapPoint& to) { return Vec2Normalize(to.Flat() - from.Flat()); }

// What is left of a way when the points at its beginning, where the character stands already, are gone.
std::span<const MapPoint> SkipReached(std::span<const MapPoint> way, const MapPoint& position) {
    while (!way.empty() && way[0].plane == position.plane && MapGetWalkDistance(position, way[0], 1, true) <= 1)
        way = way.subspan(1);
    return way;
}

}  // namespace

const bool CharacterObject::s_isRegistered = (AgRegisterKind(AG_CHARACTER, Create), true);

CharacterObject::CharacterObject(u32 agent, u32 character)
    : AgTimerNode(agent), agent(agent), character(character), weaponType(NO_WEAPON) {
    const auto& vitals = CharCliContext::Get().vitals;
    if (const auto found = vitals.find(agent); found != vitals.end())
        m_combatFlags = found->second.combatFlags;
}

AgRecord CharacterObject::Create(u32 agent, u32 character) {
    CharCliContext& context = CharCliContext::Get();
    const u32 number = character % CHAR_DEFINITION_NUMBERS, kind = character - number;
    const bool isKnown = kind == CHAR_DEFINITION_NPC      ? context.npcs.contains(number)
                         : kind == CHAR_DEFINITION_PLAYER ? number && number < CHAR_MAX_PLAYER
                                                          : false;
    if (!isKnown)
        return {};
    auto* object = new CharacterObject(agent, character);
    context.objects.AddTail(object);
    return {OnNotification, object};
}

CharacterObject* CharacterObject::Find(u32 agent) {
    u32 kind;
    void* record;
    return AgGetInfo(agent, &kind, &record) && kind == AG_CHARACTER ? static_cast<CharacterObject*>(record) : nullptr;
}

CharacterObject* CharacterObject::Own() {
    CharacterObject* own = CharCliContext::Get().own;
    return own && !own->IsDead() ? own : nullptr;
}

bool CharacterObject::IsPlayer() const { return character >= CHAR_DEFINITION_PLAYER; }
u32 CharacterObject::Number() const { return character % CHAR_DEFINITION_NUMBERS; }
bool CharacterObject::IsOwn() const { return CharCliContext::Get().own == this; }

bool CharacterObject::IsCounted() const {
    return IsPlayer() || CharCliGetDefinition(character).flags & (CHAR_HIREABLE | CHAR_ALLIED) ||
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
    case AG_NOTICE_STOPPED:
        object.ForgetWay();
        return object.ArmFacing();
    case AG_NOTICE_ARRIVED: return object.OnArrived(notification.value);
    }
}

void CharacterObject::OnCreated() {
    m_wanted = AgGetDirection(agent);
    m_group = AgGetGroup(agent);
    if (!IsPlayer())
        return AgentViewCreateChar(agent, character);
    if (Number() == CharCliContext::Get().ownPlayer)
        BecomeOwn();
    AgentViewCreatePlayerChar(agent, character, Number());
}

bool CharacterObject::BecomeOwn() {
    CharCliContext& context = CharCliContext::Get();
    if (!IsPlayer() || m_group != context.ownGroup) {
        GameMsgRefuse("CharacterObject", agent, "Not the player's own character");
        return false;
    }
    context.ownPlayer = Number();
    context.own = this;
    return true;
}

void CharacterObject::OnRemoved() {
    CharCliContext& context = CharCliContext::Get();
    if (IsOwn()) {
        context.own = nullptr;
        context.reportedPosition = {};
    }
    // The looks of companions stay for the next time that they are there.
    if (!IsPlayer() && !CharCliIsKnownCharacter(agent) &&
        (!(CharCliGetDefinition(character).flags & CHAR_HIREABLE) || MsCliGetInstanceType() != MS_OUTPOST))
        context.looks.erase(agent);
    if (IsPlayer() && m_group != context.ownGroup)
        AgentViewResetCharData(agent);
    AgentViewDestroyChar(agent);
    delete this;
}

// The server says who the player is, and that his world is complete.
void CharacterObject::OnEvent(u32 value) {
    constexpr u32 isYou = 0x1, isReady = 0x2;
    if (value & isYou && !BecomeOwn())
        return;
    if (value & isReady) {
        CharCliContext& context = CharCliContext::Get();
        context.objectives.Clear();
        context.reportedPosition = {};
        const u32 appearance = IsPlayer() ? CharCliGetPlayerDefinition(Number()).appearance : 0;
        TextSetGender(CharCliUnpackAppearance(CHAR_SEX, appearance));
        NotifyWindows(UI_MSG_AGENT_INIT_REPORTING);
    }
    if (value & isYou)
        NotifyWindows(UI_MSG_OWN_PLAYER, Number());
    AgentViewSetFocusAgent(agent);
}

void CharacterObject::ForgetWay() {
    std::ranges::fill(m_way, MapPoint());
    m_order = 0;
    m_lastFacing = {};                          // the server may turn him before he goes on
}

void CharacterObject::OnArrived(u32 order) {
    if (order != m_order || !m_way[0].IsSet()) {
        ForgetWay();
        return ArmFacing();
    }
    f32 speed = m_speed;
    if (m_lastFacing != Vec2())
        speed *= std::clamp(Vec2Dot(DirectionTo(AgGetPosition(agent), m_way[0]), m_lastFacing), SLOWEST, 1.0f);
    Start(std::to_array(m_way), speed);
}

// Walks to the first point, and remembers those that follow.
void CharacterObject::Start(std::span<const MapPoint> way, f32 speed) {
    AgMoveTo(agent, way[0], speed, m_walkFacing, ++m_order);
    for (u32 i = 0; i < WAYPOINTS; ++i)
        m_way[i] = i + 1 < way.size() ? way[i + 1] : MapPoint();
}

bool CharacterObject::WalkDirection(Vec2 direction, Vec2 way, u32 facing) {
    constexpr f32 sameDirection = 0.0003f;
    constexpr f32 speeds[] = {1, 1, 1, 1, 0.66f, 0.66f, 0.66f, 0.75f, 0.75f};
    ASSERT(facing < std::size(speeds));
    if (!CanMove()) {
        AgClearPending(agent);
    } else {
        const MapPoint position = AgGetPosition(agent);
        MapPoint points[MAX_POINTS];
        const auto left = SkipReached({points, MapWalkDirection(position, way, false, points)}, position);
        if (left.empty())
            return false;
        if (Vec2LengthSq(direction - m_lastFacing) >= sameDirection || facing != m_facing) {
            m_lastFacing = direction;
            m_facing = facing;
            AgSetFacing(agent, direction, facing);
        }
        m_speed = speeds[facing];
        m_walkFacing = AG_FACING_UNCHANGED;
        const f32 ahead = Vec2Dot(DirectionTo(position, left[0]), m_lastFacing) + 0.01f;
        Start(left, std::clamp(ahead, SLOWEST, 1.0f) * m_speed);
    }
    CharCliContext::Get().reportedPosition = {};
    return true;
}

bool CharacterObject::WalkToPoint(const MapPoint& point) {
    constexpr f32 furthest = 10'000;
    const MapPoint position = AgGetPosition(agent);
    if (point.Flat() != position.Flat())
        SetWantedDirection(DirectionTo(position, point));
    m_walkTime = AgGetTime();
    ArmRepeat();
    if (!CanMove()) {
        AgClearPending(agent);
    } else if (MapGetWalkDistance(position, point, 1, true) > 1) {
        MapPoint points[MAX_POINTS];
        const auto left = SkipReached({points, MapFindPath(position, point, furthest, points)}, position);
        if (left.empty())
            return false;
        m_lastFacing = {};
        m_facing = m_walkFacing = AG_FACING_FORWARD;
        m_speed = 1;
        Start(left, 1);
    }
    CharCliContext::Get().reportedPosition = {};
    return true;
}

void CharacterObject::GiveUpWalk() {
    AgClearPending(agent);
    ForgetWay();
    m_walkTime = AgGetTime();
    ArmRepeat();
}

void CharacterObject::CancelMovement() {
    GiveUpWalk();
    if (IsOwn())
        NotifyWindows(UI_MSG_MOVEMENT_CANCELLED);
}

void CharacterObject::Turn(f32 rate) {
    ASSERT(rate >= -1 && rate <= 1);
    if (m_isHalted || IsDead())
        return StopTurning();
    m_turnRequest = rate;
    if (rate == 0) {
        AgStopRotation(agent, 0);
        return SendTurn(AngleOf(AgGetDirection(agent)), 1);
    }
    const f32 endless = std::copysign(std::numeric_limits<f32>::infinity(), rate);
    AgRotateTo(agent, 0, endless, std::fabs(rate) * AG_TURN_SPEED);
    SendTurn(endless, std::fabs(rate));
}

void CharacterObject::StopTurning() {
    m_turnRequest = 0;
    if (IsOwn())
        AgStopRotation(agent, 0);
}

void CharacterObject::SendTurn(f32 angle, f32 rate) {
    const SentTurn turn{angle, rate};
    if (AgGetVelocity(agent) != Vec2() || turn == m_sentTurn)
        return;
    m_sentTurn = turn;
    CharMsgSend70(angle, rate);
}

void CharacterObject::TurnTowards(u32 other) {
    if (!AgExists(other) || (!IsPlayer() && CharCliGetDefinition(character).flags & CHAR_CANNOT_TURN))
        return;
    const Vec2 way = AgGetPosition2d(other) - AgGetPosition2d(agent);
    if (way != Vec2())
        AgRotateTo(agent, 0, AngleOf(way), AG_TURN_SPEED);
}

void CharacterObject::SetWantedDirection(Vec2 direction) {
    m_wanted = direction;
    ArmFacing();
}

void CharacterObject::SetAutoFacing(bool on) {
    m_turnsByItself = on;
    if (on && !AgentViewIsCinematic())
        ArmFacing();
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
        m_isHalted ? StopTurning() : OnFree();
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
    const bool revived = m_combatFlags & ~flags & COMBAT_DEAD;
    m_combatFlags = flags;
    if (newFlags & COMBAT_DEAD)
        StopTurning();
    if (newFlags & (COMBAT_DEAD | COMBAT_IMMOBILE))
        AgStop(agent, 0);
    if (revived)
        OnFree();
}

// The server may have heard of the turn that was broken off, but not of its end.
void CharacterObject::OnFree() {
    if (std::isinf(m_sentTurn.angle))
        SendTurn(AngleOf(AgGetDirection(agent)), 1);
    ArmFacing();
}

void CharacterObject::ArmFacing() {
    constexpr u32 delayMs = 250;
    if (!IsOwn() || m_isHalted || IsDead() || m_facingDue)
        return;
    m_facingDue = AgGetTime() + delayMs;
    Schedule();
}

void CharacterObject::ArmRepeat() {
    constexpr u32 delayMs = 100;
    if (!IsOwn() || IsDead() || m_repeatDue)
        return;
    m_repeatDue = AgGetTime() + delayMs;
    Schedule();
}

void CharacterObject::Schedule() {
    if (m_facingDue && (!m_repeatDue || TimeBefore(*m_facingDue, *m_repeatDue)))
        AgTimerSchedule(*this, *m_facingDue);
    else if (m_repeatDue)
        AgTimerSchedule(*this, *m_repeatDue);
}

void CharacterObject::Update(u32 now) {
    AgTimerUnschedule(*this);
    const auto isDue = [now](std::optional<u32>& due) { return due && !TimeBefore(now, *due) && (due.reset(), true); };
    if (isDue(m_facingDue))
        StepFacing();
    if (isDue(m_repeatDue))
        StepRepeat();
    Schedule();
}

void CharacterObject::Rebase(u32 difference) {
    for (std::optional<u32>* due : {&m_facingDue, &m_repeatDue, &m_activeTime}) {
        if (*due)
            **due += difference;
    }
    m_walkTime += difference;
}

// Turns to where the player looks, as soon as the character stands.
void CharacterObject::StepFacing() {
    if (!IsOwn() || m_wanted == Vec2() || !m_turnsByItself)
        return;
    if (IsDead() || m_isHalted || m_turnRequest != 0 || AgGetVelocity(agent) != Vec2())
        return ArmFacing();
    const f32 angle = AngleOf(m_wanted);
    const f32 distance = std::fabs(std::remainder(angle - AngleOf(AgGetDirection(agent)), TURN));
    const f32 rate = std::min(1.0f, distance * 0.95492964f);
    if (rate < 0.1f)
        return;
    AgRotateTo(agent, 0, angle, rate * AG_TURN_SPEED);
    m_sentTurn = {angle, rate};
    CharMsgSend70(angle, rate);
}

// For a while after a walk was ordered the character looks to where it goes.
void CharacterObject::StepRepeat() {
    constexpr u32 whileMs = 2000;
    if (!IsOwn())
        return;
    if (const Vec2 velocity = AgGetVelocity(agent); !IsDead() && m_walkFacing == 1 && velocity != Vec2()) {
        SetWantedDirection(velocity);
        m_walkTime = AgGetTime();
    }
    if (AgGetTime() - m_walkTime < whileMs)
        ArmRepeat();
}

void CharCliTurn(f32 rate) {
    if (CharacterObject* own = CharCliContext::Get().own)
        own->Turn(rate);
}
void CharCliSetWantedDirection(Vec2 direction) {
    if (CharacterObject* own = CharacterObject::Own())
        own->SetWantedDirection(direction);
}
void CharCliSetAutoFacing(bool on) {
    if (CharacterObject* own = CharacterObject::Own())
        own->SetAutoFacing(on);
}
Vec2 CharCliGetOwnObjectPair() {
    const CharacterObject* own = CharCliContext::Get().own;
    return own ? own->WantedDirection() : Vec2();
}
bool CharCliOwnObjectFlag1() {
    const CharacterObject* own = CharCliContext::Get().own;
    return own && own->IsHalted();
}
bool CharCliCanWalk() {
    const CharacterObject* own = CharacterObject::Own();
    return own && own->CanMove();
}
bool CharCliOwnObjectIsRecent() {
    const CharacterObject* own = CharCliContext::Get().own;
    return own && own->WasActiveRecently();
}
