#include "Engine/Frame/EvtInternal.h"

void EvtSetHandler(u32 type, EvtHandler handler, s32 priority) {
    ASSERT(type < EvtHandlerTypes && handler);
    EvtHandlerList& list = EvtCurrent().handlers[type];
    EvtHandlerNode* behind = list.Head();
    while (behind && (!behind->handler || behind->priority >= priority))
        behind = list.Next(behind);
    auto* node = new EvtHandlerNode{handler, priority};
    list.InsertNode(node, ListInsert::Before, behind);
}

void EvtRemoveHandler(u32 type, EvtHandler handler) {
    ASSERT(type < EvtHandlerTypes && handler);
    for (EvtHandlerNode& node : EvtCurrent().handlers[type])
        if (node.handler == handler) {
            delete &node;
            return;
        }
}

void EvtHandlersClear(EvtHandlerList* lists) {
    for (u32 type = 0; type <= EvtTypeTimer; ++type)
        lists[type].DeleteAll();
}

// Handlers may come and go meanwhile: a cursor in the list stands behind the handler that is running. When a handler
// sends the same type again, the inner dispatch ends at the outer one's cursor.
void EvtDispatch(EvtHandlerList* lists, u32 origin, u32 type, u32 size, const void* data, void* extra) {
    ASSERT(type <= EvtTypeTimer);
    EvtHandlerList& list = lists[type];
    bool stop = false;
    EvtDispatchInfo info{origin, type, size, &stop, extra};
    EvtHandlerNode cursor;
    list.AddHead(&cursor);
    while (!stop) {
        EvtHandlerNode* node = list.Next(&cursor);
        if (!node)
            break;
        list.InsertNode(&cursor, ListInsert::After, node);
        if (!node->handler)
            break;
        node->handler(info, data);
    }
}

void EvtSetTimer(EvtHandler procedure, uintptr_t parameter, f32 seconds) {
    ASSERT(procedure);
    EvtContext& context = EvtCurrent();
    // A delay beyond half the clock's range would count as past.
    f32 ms = std::clamp(seconds * 1000, -1.0e9f, 1.0e9f);
    auto* timer = new EvtTimer{procedure, parameter, context.clock, context.clock + u32(s32(ms)), ++context.timerOrder};
    context.timers.Push(timer);
    if (!(context.flags & (EvtContextMain | EvtContextReplay)))
        EvtScheduleAt(&context, context.runTime + (context.timers.Top()->due - context.clock));
}

void EvtKillTimer(EvtHandler procedure, uintptr_t parameter) {
    EvtTimerQueue& timers = EvtCurrent().timers;
    EvtTimer* found = nullptr;
    for (u32 i = 0; i < timers.Count(); ++i)
        if (timers[i]->procedure == procedure && timers[i]->parameter == parameter &&
            (!found || TimeBefore(timers[i]->order, found->order)))
            found = timers[i];
    delete found;
}

void EvtTimersRun(EvtTimerQueue& timers, u32 now) {
    while (EvtTimer* timer = timers.Top()) {
        if (TimeBefore(now, timer->due))
            break;
        EvtTimerMsg msg{timer->parameter, f32(s32(now - timer->set)) * 0.001f};
        EvtHandler procedure = timer->procedure;
        delete timer;
        procedure({0, EvtTypeTimer, sizeof msg, nullptr, nullptr}, &msg);
    }
}

bool EvtTimersNextDue(const EvtTimerQueue& timers, u32& due) {
    if (timers.IsEmpty())
        return false;
    due = timers.Top()->due;
    return true;
}
