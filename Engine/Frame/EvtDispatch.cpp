#include "Engine/Frame/EvtInternal.h"

void EvtSetHandler(u32 type, EvtHandler handler, s32 priority) {
    ASSERT(type < EvtHandlerTypes && handler);
    EvtHandlerList& list = EvtCurrent().handlers[type];
    // The new handler goes after those with the same or a higher priority.
    EvtHandlerNode* next = list.Head();
    while (next && (!next->handler || next->priority >= priority))
        next = list.Next(next);
    auto* node = new EvtHandlerNode{handler, priority};
    list.InsertNode(node, ListInsert::Before, next);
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

// Handlers may be added and removed while they run, so a cursor in the list marks the position after the running
// handler. If a handler causes another event of the same type, the inner dispatch ends at the cursor of the outer one.
// The handlers after that cursor never get the inner event. Otherwise, they would get it before the outer event that
// caused it.
void EvtDispatch(EvtHandlerList* lists, u32 origin, u32 type, u32 size, const void* data, void* extra) {
    ASSERT(type <= EvtTypeTimer);
    EvtHandlerList& list = lists[type];
    bool stop = false;
    EvtDispatchInfo info{origin, type, size, &stop, extra};
    EvtHandlerNode cursor;    // removes itself from the list when it is destroyed
    list.AddHead(&cursor);
    while (!stop) {
        EvtHandlerNode* node = list.Next(&cursor);
        if (!node)
            break;
        list.InsertNode(&cursor, ListInsert::After, node);      // moves the cursor past the handler that runs next
        if (!node->handler)    // the cursor of the outer dispatch
            break;
        node->handler(info, data);
    }
}

void EvtSetTimer(EvtHandler procedure, uintptr_t parameter, f32 seconds) {
    ASSERT(procedure);
    EvtContext& context = EvtCurrent();
    // Delays of more than half the clock's range would seem to be in the past.
    f32 ms = std::clamp(seconds * 1000, -1.0e9f, 1.0e9f);
    auto* timer = new EvtTimer{procedure, parameter, context.clock, context.clock + u32(s32(ms)), ++context.timerOrder};
    context.timers.Push(timer);
    if (!(context.flags & (EvtContextMain | EvtContextReplay)))
        EvtScheduleAt(&context, context.runStartMs + (context.timers.Top()->dueTime - context.clock));
}

void EvtKillTimer(EvtHandler procedure, uintptr_t parameter) {
    EvtTimerQueue& timers = EvtCurrent().timers;
    EvtTimer* first = nullptr;
    for (u32 i = 0; i < timers.Count(); ++i)
        if (timers[i]->procedure == procedure && timers[i]->parameter == parameter &&
            (!first || TimeBefore(timers[i]->order, first->order)))
            first = timers[i];
    delete first;
}

void EvtTimersRun(EvtTimerQueue& timers, u32 clock) {
    while (EvtTimer* timer = timers.Top()) {
        if (TimeBefore(clock, timer->dueTime))
            break;
        EvtTimerMsg msg{timer->parameter, f32(s32(clock - timer->setTime)) * 0.001f};
        EvtHandler procedure = timer->procedure;
        delete timer;    // removes it from the queue, so that the procedure can set it again
        procedure({0, EvtTypeTimer, sizeof msg, nullptr, nullptr}, &msg);
    }
}

bool EvtTimersNextDue(const EvtTimerQueue& timers, u32& due) {
    if (timers.IsEmpty())
        return false;
    due = timers.Top()->dueTime;
    return true;
}
