#pragma once
#include "Base/rtl/MapPoint.h"

#include <vector>

class CAgent;
struct AgSlot;

// Keeps what the player sees close to what the server reports.
//
// An agent that follows the server alone has its reported ways written down; the player's view is compared with them
// and corrected. One that the player has ordered about leads: its own ways are written down, and the server's reports
// are compared with those, until it says something else.

struct AgHistoryNode {
    u32 time;
    MapPoint position;
    Vec2 velocity;
    f32 baseSpeed, speedFactor;
    u32 facingMode;
    u32 followed;
    Vec2 facing;
    bool IsStanding() const { return velocity == Vec2(); }
};
struct AgHistory {
    bool isUnconfirmed = false;
    std::vector<AgHistoryNode> nodes;               // the oldest first
    MapPoint target;                                // where the last one leads, and when it is there
    u32 stamp = 0;
};

class AgTrack {
public:
    // The client's clock follows the server's: it goes a little faster or slower, and stops when the server is silent.
    // The time to let pass of the time that has passed.
    u32  Follow(u32 elapsedMs);

    void Observe(const CAgent& agent);              // whenever its way changes
    void OnArrived(const CAgent& agent);
    void Reconcile();
    void ResyncAll();

    void MarkUnconfirmed(u32 agent);
    void ClearUnconfirmed(u32 agent);
    bool IsHeld(u32 agent) const;                   // the player's orders count, not the server's
    bool IsLed(const CAgent& agent) const;          // it is the player's view of one that goes where the server's went
    void Forget(u32 agent);

private:
    bool IsConfirmed(AgSlot& slot, const CAgent& agent) const;
    void Correct(AgSlot& slot, u32 now);
    bool CanCatchUp(const AgSlot& slot, const MapPoint& position, const MapPoint& right,
                    const MapPoint& destination) const;
    void Face(AgSlot& slot);

    u32 m_lastCommanded = 0;
    u32 m_remainder = 0;                            // 32nds of a millisecond
    u32 m_silentBefore = 0;
};
