#pragma once
#include "Base/rtl/PriQ.h"

// For the modules that keep a record of each agent of a kind: they are told when one appears, and what happens to it.

enum AgNotice : u32 {
    AG_NOTICE_CREATED,
    AG_NOTICE_REMOVED,                  // the last one; the agent ends when the handler returns
    AG_NOTICE_EVENT,                    // value: as the server sent it
    AG_NOTICE_GROUP,                    // value: the new group
    AG_NOTICE_STOPPED,                  // these four bring the value of the order that ended, or 0
    AG_NOTICE_ARRIVED,
    AG_NOTICE_TURN_STOPPED,
    AG_NOTICE_TURNED,
};
struct AgNotification {
    u32   type;
    u32   agent;
    u32   kind;
    void* record;
    u32   value;
};
using AgHandler = void (*)(const AgNotification& notification);

struct AgRecord {
    AgHandler handler;
    void*     record;
};
// The kind word tells which character, gadget or item it is. Without a handler the agent is refused.
using AgCreator = AgRecord (*)(u32 agent, u32 kindWord);
void AgRegisterKind(u32 kind, AgCreator creator);       // before the first agent

// Something that runs at its time on the server's clock. It leaves its queue when it is destroyed.
class AgTimerNode {
public:
    explicit AgTimerNode(u32 order = 0) : m_order(order) {}
    virtual ~AgTimerNode() = default;
    virtual void Update(u32 now) = 0;
    virtual void Rebase(u32 /*difference*/) {}  // the clock was set: all times that it keeps move along

    bool IsQueued() const { return m_queue.IsQueued(); }

private:
    friend class AgTimer;
    CPriQNode m_queue;
    u32 m_due = 0;
    const u32 m_order;                  // of nodes due at the same time
};
void AgTimerSchedule(AgTimerNode& node, u32 time);      // now at the earliest
void AgTimerUnschedule(AgTimerNode& node);
