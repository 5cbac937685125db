#pragma once
#include "Base/rtl/MapPoint.h"
#include "Engine/Agent/AgApi.h"
#include "Engine/Agent/AgMap.h"
#include "Engine/Agent/AgNotify.h"

#include <optional>

// A copy of an agent; each agent has two. A copy isn't updated in steps: its position and direction are calculated from
// its last change and the time that has passed since. It only schedules an update for when its walk or turn ends, when
// it reaches other cells of the agent map, and when it meets an obstacle or another agent.

struct AgSet;
struct MapObstacle;

enum AgFlag : u32 {
    AG_COLLIDES = 0x1,                  // is stopped or diverted by obstacles and other agents
    AG_NO_BODY = 0x2,                   // other agents ignore it
    AG_TURNS_WHILE_WALKING = 0x4,
    AG_NEVER_STOPS_EARLY = 0x8,         // goes around an obstacle even if that covers its destination
    AG_SERVER_FLAGS = 0xFFFF,           // set by the server; the following ones are internal
    AG_REMOVED = 0x10000,
    AG_POSITIONED = 0x20000,
    AG_ON_DETOUR = 0x40000,
};

constexpr u32 AG_NEVER = 0x1FFFFFFF;    // the delay of an event that never happens
constexpr u32 AG_KEEP_PLANE = 0xFFFF;
constexpr f32 AG_MIN_SPEED_FACTOR = 0.01f;

// An agent as the server describes it. If it stands, `walkEnd` is 0.
struct AgDescription {
    u32 agent, kindValue, kind, flags;
    MapPoint position;
    Vec2 facing;
    u32 facingMode;
    f32 baseSpeed, speedFactor, radius;
    u32 group;
    f32 groupRadius;
    u32 walkEnd, baseTime, detourCount;
    Vec2 velocity;
    MapPoint finalDestination;
    u32 followedAgent;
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
    bool IsServerCopy() const;
    bool IsWalking() const { return m_walkEnd != 0; }
    bool IsTurning() const { return m_turnEnd != 0; }

    MapPoint PositionAt(u32 time) const;
    f32  AngleAt(u32 time) const;
    Vec2 FacingAt(u32 time) const;
    MapPoint Position() const { return PositionAt(Now()); }
    Vec2 Facing() const { return FacingAt(Now()); }
    Vec2 Velocity() const { return m_velocity; }
    const MapPoint& FinalDestination() const { return m_finalDestination; }
    u32  Checksum() const;                                  // the server sends its own, to detect differences

    void WalkTo(const MapPoint& destination, u32 followedAgent, u32 plane = AG_KEEP_PLANE);
    void Stop();
    void StopTurn();
    void TurnTo(f32 angle, f32 rate);
    void SetPosition(const MapPoint& position);
    void SetFacing(Vec2 direction, u32 mode);
    void SetBaseSpeed(f32 speed);
    void SetSpeedFactor(f32 factor, u32 facingMode);        // applies from the next walk on
    void SetFlags(u32 flags);
    void SetGroup(u32 group);
    void SetKindValue(u32 kindValue) { m_kindValue = kindValue; }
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
    void UpdateBase();                                      // makes the current position and angle the base ones
    void CancelTurnForWalk(bool updateFacing);
    // Walks in a straight line to the destination or, for a detour, to a point next to an obstacle.
    void StartSegment(const MapPoint& point, bool isDetour, bool updateFacing);
    void StartDetour(const MapPoint& point) { StartSegment(point, true, false); }
    void StopAt(const MapPoint& point);
    void SetAngle(f32 angle);
    void Arrive();
    void EndTurn();
    void RefreshCollisions(u32 now, bool isTeleport);       // call this after a change of its position or path
    void Reschedule(u32 now);

    // Each of these looks ahead from `now` and the position at that time, and stores when it has to run again. It
    // returns true if the agent's cells or path have changed.
    bool UpdateCells(u32 now, const MapPoint& position);
    bool CheckObstacles(u32 now, const MapPoint& position);
    bool CheckContacts(u32 now, const MapPoint& position, bool recalculate, bool isTeleport);

    void RescheduleNeighbours(u32 now, const MapPoint& position, bool isTeleport);
    CAgent* FindOther(u32 otherId) const;                   // null if it doesn't exist, or is this agent itself

    // Returns true if `other` can stop or divert this agent.
    bool CanRunInto(const CAgent& other) const;
    bool ReactsTo(const CAgent& other) const;
    f32  GetContactDistanceSq(const CAgent& other) const;
    std::optional<MapPoint> FindDetour(u32 now, const MapPoint& position, Vec2 obstacleCentre,
                                       f32 contactDistanceSq) const;
    std::optional<MapObstacle> FindTouchedObstacle(u32 now, const MapPoint& position);
    bool AvoidObstacle(u32 now, const MapPoint& position, const MapObstacle& obstacle);
    void StopEarly(const MapPoint& position, u32 notice);
    const CAgent* FindContact(u32 now, const MapPoint& position, bool isTeleport, u32& delay) const;
    void ReactToContact(u32 now, const MapPoint& position, const CAgent& other);

    AgSet& m_set;
    u32 m_kindValue, m_flags;
    u32 m_cellTime = 0, m_obstacleTime = 0, m_contactTime = 0;      // when to check these again, 0 for never
    u32 m_walkEnd = 0, m_turnEnd = 0;
    u32 m_stopValue = 0, m_turnValue = 0;                   // returned when the walk or the turn has ended
    u32 m_baseTime;                                         // to which the base position and angle refer
    MapPoint m_basePosition;
    f32 m_baseAngle;                                        // infinite if only `m_facing` is up to date
    Vec2 m_facing;
    u32 m_facingMode;
    f32 m_baseSpeed, m_speedFactor;
    u32 m_detourCount = 0;                                  // during this walk
    MapPoint m_destination, m_finalDestination;             // differ during a detour
    u32 m_followedAgent = 0;
    Vec2 m_velocity;
    f32 m_turnRate = 0, m_turnTarget = 0;                   // an infinite target never ends the turn
    f32 m_radius, m_groupRadius;
    u32 m_group;
    AgCells m_bodyCells, m_reachCells;
};
