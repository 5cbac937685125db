#include "Engine/Agent/AgTimer.h"

// So many nodes may run at one time before those that come after them have to wait for the next millisecond: a node
// that always schedules itself for now would stop the clock.
static constexpr u32 MAX_AT_ONCE = 3072;

void AgTimer::Run(u32 ms, void (*deliver)()) {
    ASSERT(!m_isRunning);
    m_isRunning = true;
    m_atOnce = 0;
    for (;;) {
        deliver();
        AgTimerNode* node = m_queue.Top();
        if (!node)
            break;
        const u32 delay = node->m_due - m_now;
        if (delay > ms)
            break;
        m_atOnce = delay ? 0 : m_atOnce + 1;
        m_now += delay;
        ms -= delay;
        node->Update(m_now);
    }
    m_now += ms;
    m_atOnce = 0;
    m_isRunning = false;
}

void AgTimer::Schedule(AgTimerNode& node, u32 time) {
    const u32 earliest = m_now + (m_atOnce >= MAX_AT_ONCE);
    node.m_due = TimeBefore(time, earliest) ? earliest : time;
    if (node.m_queue.IsQueued())
        m_queue.Update(&node);
    else
        m_queue.Push(&node);
}

void AgTimer::Rebase(u32 time) {
    const u32 difference = time - m_now;
    for (u32 i = 0; i < m_queue.Count(); ++i) {
        m_queue[i]->m_due += difference;
        m_queue[i]->Rebase(difference);
    }
    m_now = time;
}
