#pragma once
#include "Engine/Agent/AgTimer.h"
#include "Engine/Agent/AgTrack.h"
#include "Engine/Agent/CAgent.h"

#include <map>
#include <memory>

// The server copies or the client copies of all agents, and the clock that they follow.
struct AgSet {
    bool    isServer;
    AgMap   map;
    AgTimer timer;
};

// Both copies of an agent, and the record kept by the module that registered its kind.
struct AgSlot {
    std::unique_ptr<CAgent> server, client;
    AgRecord  record = {};
    AgHistory history;
};

struct AgContext {
    AgSet server{true, {}, {}}, client{false, {}, {}};
    std::map<u32, AgSlot> agents;
    Rect  bounds;                                   // the map's, with a margin
    s32   clientLagMs = 0;                          // time by which the client's clock is behind the server's
    u32   silentMs = 0;                             // since the server's last tick
    bool  isSyncChecked = true;
    AgTrack track;

    static AgContext& Get();

    AgSlot* Find(u32 agent);                        // null if it doesn't exist or has been removed
    bool IsInside(const MapPoint& point) const;
    bool Create(const AgDescription& description);  // adds both copies; false if no module handles this kind
    void Post(u32 type, u32 agent, u32 value);      // queues a notification for `Deliver`
    void Deliver();

private:
    struct Notice {
        AgHandler handler;
        AgNotification body;
    };
    std::vector<Notice> m_notices;
};
