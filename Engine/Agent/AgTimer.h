#pragma once
#include "Engine/Agent/AgNotify.h"

// A clock, and the nodes to update at certain times. Nodes that are due at the same time run in the order of their
// `m_order`.
class AgTimer {
public:
    u32  Now() const { return m_now; }
    bool IsRunning() const { return m_isRunning; }

    // Advances the clock from node to node, and calls `deliverNotifications` before each of them.
    void Run(u32 ms, void (*deliverNotifications)());
    void Schedule(AgTimerNode& node, u32 time);
    static void Unschedule(AgTimerNode& node) { node.m_queue.Leave(); }
    void SetTime(u32 time);             // scheduled nodes keep their delays

private:
    static bool Before(const AgTimerNode& a, const AgTimerNode& b) {
        return a.m_due == b.m_due ? a.m_order < b.m_order : TimeBefore(a.m_due, b.m_due);
    }

    TPriQ<AgTimerNode, &AgTimerNode::m_queue, Before> m_queue;
    u32  m_now = 0;
    u32  m_runsAtSameTime = 0;          // nodes that have run since the clock last advanced
    bool m_isRunning = false;
};
