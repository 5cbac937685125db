#pragma once
#include "Engine/Agent/AgNotify.h"

// A clock and what happens at which of its times. Nodes that are due together run in their own order.
class AgTimer {
public:
    u32  Now() const { return m_now; }
    bool IsRunning() const { return m_isRunning; }

    // Lets the time pass from one node to the next; before each of them the notifications are delivered.
    void Run(u32 ms, void (*deliver)());
    void Schedule(AgTimerNode& node, u32 time);
    static void Unschedule(AgTimerNode& node) { node.m_queue.Leave(); }
    void Rebase(u32 time);

private:
    static bool Before(const AgTimerNode& a, const AgTimerNode& b) {
        return a.m_due == b.m_due ? a.m_order < b.m_order : TimeBefore(a.m_due, b.m_due);
    }

    TPriQ<AgTimerNode, &AgTimerNode::m_queue, Before> m_queue;
    u32  m_now = 0;
    u32  m_atOnce = 0;                  // nodes that ran at this very time
    bool m_isRunning = false;
};
