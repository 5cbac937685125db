#pragma once
#include "Base/rtl/PriQ.h"

// For modules that keep a record of each agent of a certain kind, such as characters. They are notified when an agent
// is created, and of what happens to it.

enum AgNotice : u32 {
    AG_NOTICE_CREATED,
    AG_NOTICE_REMOVED,                  // the last one: the agent is destroyed when the handler returns
    AG_NOTICE_EVENT,                    // value: as received from the server
    AG_NOTICE_GROUP,                    // value: the new group
    AG_NOTICE_STOPPED,                  // value of this and the next three: that of the order that ended, or 0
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
// Creates the module's record for a new agent. `kindValue` identifies the character, gadget or item. To reject the
// agent, return a record without a handler.
using AgCreator = AgRecord (*)(u32 agent, u32 kindValue);
void AgRegisterKind(u32 kind, AgCreator creator);       // call this before the first agent is created

// An object that is updated at a scheduled time. It leaves its queue when it is destroyed.
class AgTimerNode {
public:
    explicit AgTimerNode(u32 order = 0) : m_order(order) {}
    virtual ~AgTimerNode() = default;
    virtual void Update(u32 now) = 0;
    virtual void Rebase(u32 /*difference*/) {}  // the clock was set: shift all stored times

    bool IsQueued() const { return m_queue.IsQueued(); }

private:
    friend class AgTimer;
    CPriQNode m_queue;
    u32 m_due = 0;
    const u32 m_order;                  // among nodes that are due at the same time
};
void AgTimerSchedule(AgTimerNode& node, u32 time);      // on the server's clock; a past time means now
void AgTimerUnschedule(AgTimerNode& node);
