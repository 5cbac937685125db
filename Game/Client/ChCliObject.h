#pragma once
#include "Base/rtl/List.h"
#include "Base/rtl/MapPoint.h"
#include "Engine/Agent/AgNotify.h"

#include <optional>
#include <span>

// The character client's record of a character agent. For the player's character, it also controls the movement: along
// the paths that the map finds, and turning to where the player looks.

enum CombatFlag : u32 { COMBAT_ACTIVE = 0x4, COMBAT_DEAD = 0x10, COMBAT_IMMOBILE = 0x100 };

class CharacterObject final : public AgTimerNode {
public:
    CharacterObject(u32 agent, u32 character);
    static CharacterObject* Find(u32 agent);            // null if it isn't a character
    static CharacterObject* Own();                      // null if it is dead

    const u32 agent;
    const u32 character;                                // its definition
    u32 costume = 0;                                    // the definition displayed instead, 0: none
    u32 hiddenComposites = 0;                           // one bit for each
    u32 equipment[9] = {};                              // items, by the server's slot numbers
    u32 weaponType;

    bool IsPlayer() const;
    u32  Number() const;                                // number of the player or character
    u32  ShownDefinition() const { return costume ? costume : character; }
    bool IsDead() const { return m_combatFlags & COMBAT_DEAD; }
    u32  CombatFlags() const { return m_combatFlags; }
    bool IsHalted() const { return m_isHalted; }
    bool CanMove() const { return !m_isHalted && !(m_combatFlags & COMBAT_IMMOBILE); }
    bool IsCounted() const;                             // for players who observe a match
    bool WasActiveRecently() const;
    Vec2 WantedDirection() const { return m_wanted; }

    void OnProperty(u32 kind, u32 other, u32 value);
    void SetEquipment(u32 slot, u32 item);
    void SetCombatFlags(u32 flags);
    void TurnTowards(u32 other);                        // the agent that it talks to

    // For the player's character. Return false if there is no path.
    bool WalkDirection(Vec2 direction, Vec2 way, u32 facing);
    bool WalkToPoint(const MapPoint& point);
    void CancelMovement();                              // because of another order
    void GiveUpWalk();
    void Turn(f32 rate);
    void SetWantedDirection(Vec2 direction);
    void SetAutoFacing(bool on);

    void Update(u32 now) override;
    void Rebase(u32 difference) override;

    TLink link;

private:
    static AgRecord Create(u32 agent, u32 character);
    static void OnNotification(const AgNotification& notification);
    static const bool s_isRegistered;

    void OnCreated();
    void OnRemoved();
    void OnEvent(u32 value);
    void OnArrived(u32 order);
    bool IsOwn() const;
    bool BecomeOwn();
    void Start(std::span<const MapPoint> way, f32 speed);
    void ForgetWay();
    void ArmFacing();
    void ArmRepeat();
    void Schedule();
    void StepFacing();
    void StepRepeat();
    void SendTurn(f32 angle, f32 rate);
    void StopTurning();
    void OnFree();

    static constexpr u32 WAYPOINTS = 8;
    Vec2 m_wanted;                                      // desired direction, or zero
    Vec2 m_lastFacing;
    u32 m_facing = 1, m_walkFacing = 1;                 // AgFacing
    bool m_isHalted = false, m_turnsByItself = false;
    u32 m_order = 0;                                    // number of its last walk
    f32 m_speed = 1;
    MapPoint m_way[WAYPOINTS];                          // the rest of its path
    f32 m_turnRequest = 0;
    struct SentTurn { f32 angle = 0, rate = 0; bool operator==(const SentTurn&) const = default; } m_sentTurn;
    u32 m_combatFlags = 0;
    u32 m_group = 0;
    std::optional<u32> m_facingDue, m_repeatDue;
    std::optional<u32> m_activeTime;                    // when it last attacked or used a skill on another character
    u32 m_walkTime = 0;
};
using CharacterObjects = TList<CharacterObject, &CharacterObject::link>;
