#pragma once
#include "Base/rtl/List.h"
#include "Base/rtl/MapPoint.h"
#include "Engine/Agent/AgNotify.h"

#include <optional>
#include <span>

// The character client's record of a character agent. For the player's character, it also controls the
// movement: it walks along the paths that the map finds, and turns to where the player looks.

enum CombatFlag : u32 { COMBAT_ACTIVE = 0x4, COMBAT_DEAD = 0x10, COMBAT_IMMOBILE = 0x100 };

class CharacterObject final : public AgTimerNode {
public:
    CharacterObject(u32 agent, u32 definition);
    static CharacterObject* Find(u32 agent);            // null if the agent isn't a character
    static CharacterObject* Own();                      // null if the player's character is dead or missing

    const u32 agent;
    const u32 definition;                               // of the player or NPC, see ChCliPlayer.h
    u32 disguise = 0;                                   // the definition that it displays instead, or 0
    u32 hiddenComposites = 0;                           // one bit for each composite
    u32 equipment[9] = {};                              // items, indexed by the server's slot numbers
    u32 weaponType;

    bool IsPlayer() const;
    u32  Number() const;                                // of the player or NPC
    u32  ShownDefinition() const { return disguise ? disguise : definition; }
    bool IsDead() const { return m_combatFlags & COMBAT_DEAD; }
    u32  CombatFlags() const { return m_combatFlags; }
    bool IsHalted() const { return m_isHalted; }
    bool CanMove() const { return !m_isHalted && !(m_combatFlags & COMBAT_IMMOBILE); }
    // Returns true if the character belongs to one of the teams that observers of a match see.
    bool IsTeamMember() const;
    bool WasActiveRecently() const;
    Vec2 WantedDirection() const { return m_wantedDirection; }

    void OnProperty(u32 kind, u32 other, u32 value);
    void SetEquipment(u32 slot, u32 item);
    void SetCombatFlags(u32 flags);
    void TurnTowards(u32 other);                        // turns to its target, or to the agent that it talks to

    // For the player's character. The first two return false if there is no path.
    bool WalkDirection(Vec2 direction, f32 distance, u32 facingMode);
    bool WalkToPoint(const MapPoint& point);
    void CancelMovement();                              // because of another request; notifies the windows
    void AbortWalk();
    void Turn(f32 rate);
    void SetWantedDirection(Vec2 direction);
    void SetAutoFacing(bool isEnabled);

    void Update(u32 now) override;
    void Rebase(u32 difference) override;

    TLink link;

private:
    static AgRecord Create(u32 agent, u32 definition);
    static void OnNotification(const AgNotification& notification);
    static const bool s_isRegistered;

    void OnCreated();
    void OnRemoved();
    void OnEvent(u32 value);
    void OnArrived(u32 walkNumber);
    void OnStopped();
    bool IsOwn() const;
    bool SetAsOwnCharacter();
    void StartPath(std::span<const MapPoint> path, f32 speedFactor);
    void ClearPath();
    void ScheduleFacing();
    void ScheduleWalkCheck();
    void Schedule();
    void UpdateFacing();
    void SetFacing(Vec2 direction, u32 facingMode);
    void CheckWalk();
    void SendTurn(f32 angle, f32 rate);
    void StopTurning();
    void OnReleased();

    static constexpr u32 WAYPOINT_COUNT = 8;
    Vec2 m_wantedDirection;                             // where it turns to when it stands, or zero
    Vec2 m_facingDirection;                             // where it faces while it walks in a direction, or zero
    u32 m_facingMode = 1;                               // AgFacing: how it faces relative to its path
    u32 m_walkFacingMode = 1;                           // AgFacing for AgMoveTo; unchanged if it walks in a direction
    bool m_isHalted = false, m_hasAutoFacing = false;
    u32 m_walkNumber = 0;                               // of its latest walk
    f32 m_speedFactor = 1;                              // for m_facingMode; where the path turns, it is even slower
    MapPoint m_path[WAYPOINT_COUNT];                    // the remaining points of its path
    u32 m_turnTarget = 0;                               // the agent to turn to if the walk ends soon, or 0
    u32 m_turnTargetTime = 0;                           // when m_turnTarget was set
    f32 m_requestedTurnRate = 0;
    struct SentTurn { f32 angle = 0, rate = 0; bool operator==(const SentTurn&) const = default; } m_sentTurn;
    u32 m_combatFlags = 0;
    u32 m_group = 0;
    std::optional<u32> m_facingDue, m_walkCheckDue;
    std::optional<u32> m_activeTime;                    // when it last attacked or used a skill on another agent
    u32 m_walkTime = 0;                                 // when the player last made it walk
};
using CharacterObjects = TList<CharacterObject, &CharacterObject::link>;
