#pragma once
#include "Base/rtl/MapPoint.h"

#include <vector>

class CAgent;
struct AgSlot;

// Keeps the client copies of agents close to what the server reports.
//
// A client copy usually follows the server copy: the motion of the server copy is recorded, and the client copy is
// compared with it and corrected. After an order of the player, the client copy leads: its own motion is recorded, and
// the server's reports are compared with that until they contradict it.

struct AgHistoryNode {
    u32 time;
    MapPoint position;
    Vec2 velocity;
    f32 baseSpeed, speedFactor;
    u32 facingMode;
    u32 followedAgent;
    Vec2 facing;
    bool IsStanding() const { return velocity == Vec2(); }
};
// The recorded motion of an agent's leading copy, which the other copy is compared with.
struct AgHistory {
    bool isUnconfirmed = false;                     // the player's order leads, until the server contradicts it
    std::vector<AgHistoryNode> nodes;               // oldest first
    MapPoint target;                                // where the last node's path ends
    u32 targetTime = 0;                             // when the agent arrives there
};

class AgTrack {
public:
    // Adapts the client's clock to the server's: it runs a little faster or slower, and stops when the server is
    // silent. Returns how many ms to advance the clock for `elapsedMs` of real time.
    u32  SyncClock(u32 elapsedMs);

    void OnMotionChanged(const CAgent& agent);      // call this when an agent's path changes
    void OnArrived(const CAgent& agent);
    void Reconcile();
    void ResyncAll();

    void MarkUnconfirmed(u32 agent);
    void ClearUnconfirmed(u32 agent);
    bool IsControlledByPlayer(u32 agent) const;     // its orders apply, not the server's reports
    bool FollowsServer(const CAgent& agent) const;  // true for a client copy that follows its server copy
    void OnAgentRemoved(u32 agent);

private:
    bool ConfirmOrder(AgSlot& slot, const CAgent& serverCopy) const;
    static AgHistoryNode MakeNode(const CAgent& agent);
    void RecordMotion(AgSlot& slot, const CAgent& agent);
    void CorrectClientCopy(AgSlot& slot, u32 now);
    void FollowServerPath(CAgent& agent, const MapPoint& destination, f32 speedFactor, const AgHistoryNode& serverPath,
                          u32 now) const;
    void ApproachStandingCopy(CAgent& agent, const MapPoint& expectedPosition, bool hasToCatchUp, u32 now) const;
    void ReportSilence(u32 silentMs);
    bool CanCatchUp(const AgSlot& slot, const MapPoint& position, const MapPoint& expectedPosition,
                    const MapPoint& destination) const;
    void MatchServerFacing(AgSlot& slot);

    u32 m_lastCommanded = 0;                        // the agent that last got an order: the player's character
    u32 m_remainder = 0;                            // 32nds of a millisecond
    u32 m_previousSilentMs = 0;                     // the server's silence at the last `SyncClock`
};
