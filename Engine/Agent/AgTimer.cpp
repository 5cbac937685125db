#include "Engine/Agent/AgTimer.h"

// The maximum number of nodes that run at the same time. Further ones have to wait for the next millisecond. Otherwise,
// a node that always schedules itself for the current time would stop the clock.
static constexpr u32 MAX_RUNS_AT_SAME_TIME = 3072;

// Runs everything that is due in the next `ms`, and advances the clock by that time.
void AgTimer::Run(u32 ms, void (*deliverNotifications)()) {
    ASSERT(!m_isRunning);
    m_isRunning = true;
    m_runsAtSameTime = 0;
    for (;;) {
        deliverNotifications();
        AgTimerNode* node = m_queue.Top();
        if (!node)
            break;
        const u32 delay = node->m_due - m_now;
        if (delay > ms)
            break;
        // Count the nodes that have run at the current time. `Schedule` uses the count to stop nodes that keep
        // scheduling each other for the same millisecond.
        if (delay > 0)
            m_runsAtSameTime = 0;
        else
            ++m_runsAtSameTime;
        m_now += delay;
        ms -= delay;
        node->Update(m_now);
    }
    m_now += ms;
    m_runsAtSameTime = 0;
    m_isRunning = false;
}

void AgTimer::Schedule(AgTimerNode& node, u32 time) {
    // If too many nodes have already run in this millisecond, this one has to wait for the next millisecond.
    const u32 earliest = m_now + (m_runsAtSameTime >= MAX_RUNS_AT_SAME_TIME);
    node.m_due = TimeBefore(time, earliest) ? earliest : time;
    if (node.m_queue.IsQueued())
        m_queue.Update(&node);
    else
        m_queue.Push(&node);
}

void AgTimer::SetTime(u32 time) {
    const u32 difference = time - m_now;
    for (u32 i = 0; i < m_queue.Count(); ++i) {
        m_queue[i]->m_due += difference;
        m_queue[i]->Rebase(difference);
    }
    m_now = time;
}
