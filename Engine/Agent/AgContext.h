#pragma once
#include "Engine/Agent/AgTimer.h"
#include "Engine/Agent/AgTrack.h"
#include "Engine/Agent/CAgent.h"

#include <map>
#include <memory>

struct AgSet {
    bool    isServer;
    AgMap   map;
    AgTimer timer;
};

// An agent in both sets, and the record that the module of its kind keeps of it.
struct AgSlot {
    std::unique_ptr<CAgent> server, client;
    AgRecord  record = {};
    AgHistory history;
};

struct AgContext {
    AgSet server{true, {}, {}}, client{false, {}, {}};
    std::map<u32, AgSlot> agents;
    Rect  bounds;                                   // of the map, with a border
    s32   lag = 0;                                  // of the client's clock behind the server's
    u32   silentMs = 0;                             // since the server's last tick
    bool  isSyncChecked = true;
    AgTrack track;

    static AgContext& Get();

    AgSlot* Find(u32 agent);                        // null also for one that is removed
    bool IsInside(const MapPoint& point) const;
    bool Create(const AgDescription& description);  // in both sets; false: nobody knows this kind
    void Post(u32 type, u32 agent, u32 value);      // delivered at a safe moment
    void Deliver();

private:
    struct Notice {
        AgHandler handler;
        AgNotification body;
    };
    std::vector<Notice> m_notices;
};
