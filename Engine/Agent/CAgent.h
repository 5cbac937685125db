#pragma once
#include "Base/rtl/MapPoint.h"
#include "Engine/Agent/AgApi.h"
#include "Engine/Agent/AgMap.h"
#include "Engine/Agent/AgNotify.h"

#include <optional>

// One agent in one of the two sets. It isn't stepped: where it is and where it looks follow from its last change and
// the time. Only what can't be told ahead is an event that it waits for: the end of its way or its turn, other cells of
// the agent map, an obstacle, another agent.

struct AgSet;

enum AgFlag : u32 {
    AG_COLLIDES = 0x1,                  // obstacles and other agents stop it or turn it aside
    AG_NO_BODY = 0x2,                   // nobody runs into it
    AG_TURNS_WALKING = 0x4,
    AG_NEVER_SHORT = 0x8,               // goes around what stands at its very destination
    AG_SERVER_FLAGS = 0xFFFF,           // the others are the client's own
    AG_REMOVED = 0x10000,
    AG_POSITIONED = 0x20000,
    AG_ON_DETOUR = 0x40000,
};

constexpr u32 AG_NEVER = 0x1FFFFFFF;    // a delay
constexpr u32 AG_KEEP_PLANE = 0xFFFF;
constexpr f32 AG_MIN_SPEED_FACTOR = 0.01f;

// As the server describes it. A walk's end of 0 means that it stands.
struct AgDescription {
    u32 agent, kindWord, kind, flags;
    MapPoint position;
    Vec2 facing;
    u32 facingMode;
    f32 baseSpeed, speedFactor, radius;
    u32 group;
    f32 groupRadius;
    u32 walkEnd, baseTime, detours;
    Vec2 velocity;
    MapPoint finalDestination;
    u32 followed;
    MapPoint destination;
};

class CAgent final : public AgTimerNode {
public:
    CAgent(AgSet& set, const AgDescription& description);
    ~CAgent() override;

    const u32 id;
    const u32 kind;
    u32 Group() const { return m_group; }
    bool IsRemoved() const { return m_flags & AG_REMOVED; }
    bool IsServer() const;
    bool IsWalking() const { return m_walkEnd != 0; }
    bool IsTurning() const { return m_turnEnd != 0; }

    MapPoint PositionAt(u32 time) const;
    f32  AngleAt(u32 time) const;
    Vec2 FacingAt(u32 time) const;
    MapPoint Position() const { return PositionAt(Now()); }
    Vec2 Facing() const { return FacingAt(Now()); }
    Vec2 Velocity() const { return m_velocity; }
    const MapPoint& FinalDestination() const { return m_finalDestination; }
    u32  CheckWord() const;                                 // of its last change, which the server can compare

    void WalkTo(const MapPoint& destination, u32 followed, u32 plane = AG_KEEP_PLANE);
    void Stop();
    void StopTurn();
    void TurnTo(f32 angle, f32 rate);
    void SetPosition(const MapPoint& position);
    void SetFacing(Vec2 direction, u32 mode);
    void SetBaseSpeed(f32 speed);
    void SetSpeedFactor(f32 factor, u32 facingMode);        // for its next walk
    void SetFlags(u32 flags);
    void SetGroup(u32 group);
    void SetKindWord(u32 kindWord) { m_kindWord = kindWord; }
    void SetStopValue(u32 value) { m_stopValue = value; }
    void SetTurnValue(u32 value) { m_turnValue = value; }
    void Remove();
    void CopyFrom(const CAgent& source, bool withFacing);
    bool IsClear(u32 time, const MapPoint& from, const MapPoint& to) const;

    void Update(u32 now) override;
    void Rebase(u32 difference) override;

private:
    friend class AgTrack;

    u32  Now() const;
    void Notify(u32 type, u32& value);
    void BringToNow();
    void StartSegment(const MapPoint& point, bool isDetour, bool face);
    void StopAt(const MapPoint& point);
    void SetAngle(f32 angle);
    void Arrive();
    void EndTurn();
    void Changed(u32 now, bool isForced);                   // after a new position
    void Reschedule(u32 now);

    // Each looks ahead from a time and the position then, and remembers when it has to look again. True: something
    // has changed at once.
    bool UpdateCells(u32 now, const MapPoint& position);
    bool CheckObstacles(u32 now, const MapPoint& position);
    bool CheckContacts(u32 now, const MapPoint& position, bool all, bool isForced);
    void TellOthers(u32 now, const MapPoint& position, bool all, bool isForced);

    bool LooksOutFor(const CAgent& other) const;
    f32  ContactDistanceSq(const CAgent& other) const;
    std::optional<MapPoint> FindDetour(u32 now, const MapPoint& position, Vec2 centre, f32 reachSq) const;
    void StopShort(const MapPoint& position, u32 notice);

    AgSet& m_set;
    u32 m_kindWord, m_flags;
    u32 m_cellTime = 0, m_obstacleTime = 0, m_contactTime = 0;      // of the next event, 0: none
    u32 m_walkEnd = 0, m_turnEnd = 0;
    u32 m_stopValue = 0, m_turnValue = 0;
    u32 m_baseTime;                                         // at which these are right: position, angle
    MapPoint m_basePosition;
    f32 m_baseAngle;
    Vec2 m_facing;
    u32 m_facingMode;
    f32 m_baseSpeed, m_speedFactor;
    u32 m_detours = 0;                                      // of this walk
    MapPoint m_destination, m_finalDestination;             // differ on a detour
    u32 m_followed = 0;
    Vec2 m_velocity;
    f32 m_turnRate = 0, m_turnTarget = 0;
    f32 m_radius, m_groupRadius;
    u32 m_group;
    AgCells m_bodyCells, m_reachCells;
};
