#include "Base/Platform/EdError.h"
#include "Base/Platform/ExeIo.h"
#include "Base/Platform/ExeTime.h"
#include "Base/Platform/ExeTimer.h"
#include "Base/rtl/Str.h"
#include "Base/rtl/Time.h"
#include "Engine/Frame/EvtInternal.h"
#include "Host/HostClock.h"
#include "Host/HostFault.h"

namespace {

bool ContextBefore(const EvtContext& a, const EvtContext& b) {
    return a.due == b.due ? TimeBefore(a.sequence, b.sequence) : TimeBefore(a.due, b.due);
}

// The lock is never held while a context runs. A queue's or a context's signal lock may be taken inside it, never the
// other way round.
struct Scheduler {
    std::mutex lock;
    TPriQ<EvtContext, &EvtContext::scheduled, ContextBefore> queue;
    u32 contexts = 0;
    std::atomic<bool> quitting = false;
    void (*destroyHook)() = nullptr;
};
constinit Scheduler s_scheduler;
constinit std::atomic<u32> s_sequence = 0;
constinit std::atomic<u32> s_frameInterval = 0;         // ms, 0: no pacing

constexpr u32 RECORDING_LIMIT = 5242880;
constexpr u32 LONGEST_SLEEP = 16;         // ms; other contexts are posted to meanwhile

// The scheduler's lock is held.
void Reschedule(EvtContext& context, u32 realMs) {
    context.due = realMs;
    context.sequence = ++s_sequence;
    if (context.scheduled.IsQueued())
        s_scheduler.queue.Update(&context);
}

void RescheduleAll(u32 realMs) {
    // A new key can move a context within the heap, so take them all out first.
    std::vector<EvtContext*> contexts;
    while (EvtContext* context = s_scheduler.queue.Pop())
        contexts.push_back(context);
    for (EvtContext* context : contexts) {
        Reschedule(*context, realMs);
        s_scheduler.queue.Push(context);
    }
}

bool SignalIsMissing(const EvtContext& context) {
    std::lock_guard guard(context.signalLock);
    return context.awaitedSignal && !context.signals.Get(context.awaitedSignal);
}

u32 NextDue(const EvtContext& context) {
    u32 due;
    if (context.flags & EvtContextMain)
        return context.runTime + s_frameInterval;
    if (s_scheduler.quitting)
        return context.runTime;
    if (context.flags & EvtContextReplayWaits)
        return context.runTime + context.waitLimit;
    if (SignalIsMissing(context))
        return context.runTime + EvtMaxWaitMs;
    if (!EvtQueueIsEmpty(context.replay))
        return context.runTime;
    if (context.player)
        return context.runTime + EvtMaxWaitMs;
    if (!EvtQueueIsEmpty(context.input))
        return context.runTime;
    if (EvtTimersNextDue(context.timers, due)) {
        s32 wait = std::max(s32(due - context.clock), 0);
        if (u32(wait) < context.waitLimit)
            return context.runTime + u32(wait);
    }
    return context.runTime + context.waitLimit;
}

void DeliverStart(EvtContext& context) {
    u64 time = ExeTimeGetFileTime();
    EvtStart start{{u32(time), u32(time >> 32)}, context.runTime, 0};
    EvtDeliver(context, EvtTypeStart, sizeof start, &start, false, false);
}

// One frame of a live context.
void RunLive(EvtContext& context, u32 elapsed) {
    bool live = !(context.flags & EvtContextReplay);
    if (!live) {
        if (context.flags & EvtContextEndWithReplay) {
            EvtDeliver(context, EvtTypeShutdown, 0, nullptr, false, false);
            return;
        }
        if (!(context.flags & EvtContextStarted))
            DeliverStart(context);
        if (!(context.flags & EvtContextReplayEnded))
            EvtDeliver(context, EvtTypeReplayEnd, 0, nullptr, false, false);
    }
    if (!(context.flags & EvtContextStarted)) {
        EvtDeliverQueue(context, false);
        return;
    }
    EvtDeliver(context, EvtTypeTick, sizeof elapsed, &elapsed, false, live);
    EvtDeliverQueue(context, false);
    if (context.flags & EvtContextEnded)
        return;
    EvtDeliver(context, EvtTypeDraw, sizeof elapsed, &elapsed, false, live);
    EvtDrawCheck check = context.drawCheck;
    EvtDeliver(context, EvtTypeDrawCheck, sizeof check, &check, false, live);
}

void RunChildren(EvtContext& context) {
    for (EvtContext& child : context.children) {
        PropSetThreadTable(child.table);
        EvtDeliverQueue(child, true);
    }
    PropSetThreadTable(context.table);
}

// False when the context has ended and is gone.
bool Run(EvtContext& context, u32 now) {
    if (s32(now - context.minuteStart) > 60000) {
        context.lastMinuteCost = context.minuteCost;
        context.minuteCost = 0;
        context.minuteStart = now;
    }
    u64 began = HostClockCounter();
    u32 elapsed = u32(std::clamp(s32(now - context.runTime), 0, s32(EvtMaxWaitMs)));
    context.runTime = now;
    PropSetThreadTable(context.table);
    if (context.flags & EvtContextMain)
        EvtOsPump(context.input);

    if (s_scheduler.quitting) {
        EvtDeliver(context, EvtTypeShutdown, 0, nullptr, false, !(context.flags & EvtContextReplay));
    } else if (context.player || !EvtQueueIsEmpty(context.replay)) {
        EvtReplayFrame(context);
        if (context.player && !context.player->Refill(EvtQueueBytes(context.replay)))
            context.player.reset();
    } else {
        RunLive(context, elapsed);
    }
    if (context.streamWriter)
        EvtRecorderFlush(context.streamRecorder, *context.streamWriter);
    RunChildren(context);

    if (context.flags & EvtContextEnded) {
        PropTableDestroy(context.table);
        return false;
    }
    context.minuteCost += HostClockCounter() - began;
    return true;
}

struct GuardedRun {
    EvtContext* context;
    u32 now;
    bool alive;
};

// The crash report tells where the player was.
s32 NoteGameContext(HostFault&) {
    PropTable* table = PropGetThreadTable();
    auto* context = table ? static_cast<EvtContext*>(table->slots[PropEvents]) : nullptr;
    if (context && context->flags & EvtContextMain) {
        u32 seconds = (context->runTime - context->startTime) / 1000;
        char text[128];
        StrPrintf(text, sizeof text, "MapId: %u\r\nFlags: 0x%x\r\nElapsedTime: %02u:%02u:%02u\r\n", context->mapId,
                  context->flags.load(), seconds / 3600, seconds / 60 % 60, seconds % 60);
        EdErrorAddNote("Game Context", text);
    }
    return 0;
}

bool RunGuarded(EvtContext& context, u32 now) {
    GuardedRun run{&context, now, false};
    auto body = [](void* argument) {
        auto* run = static_cast<GuardedRun*>(argument);
        run->alive = Run(*run->context, run->now);
    };
    HostGuardedCall(body, &run, NoteGameContext);
    return run.alive;
}

// A table gets its context in the order of the slots, so that the modules behind find it. Only EvtContextInit makes
// tables with one.
constinit thread_local bool s_wantsContext = false;

void* EvtContextCreate() {
    if (!std::exchange(s_wantsContext, false))
        return nullptr;
    std::lock_guard guard(s_scheduler.lock);
    if (!s_scheduler.contexts++) {
        TimeUseSimulatedClock();
        ExePollAdd(EvtSchedulerRun);
    }
    return new EvtContext;
}

void EvtContextDestroy(void* slot) {
    auto* context = static_cast<EvtContext*>(slot);
    if (!context)
        return;
    if (context->flags & EvtContextMain) {
        if (auto hook = std::exchange(s_scheduler.destroyHook, nullptr))
            hook();
        // The end of the main context ends all others.
        std::lock_guard guard(s_scheduler.lock);
        if (!s_scheduler.quitting) {
            s_scheduler.quitting = true;
            RescheduleAll(context->runTime);
        }
    }
    while (EvtContext* child = context->children.Head())
        PropTableDestroy(child->table);
    if (context->flags & EvtContextMain && context->recordPath[0])
        EvtRecorderWriteFile(context->fileRecorder, context->recordPath);
    context->player.reset();
    context->streamWriter.reset();
    while (EvtTimer* timer = context->timers.Top())
        delete timer;
    EvtHandlersClear(context->handlers);

    std::lock_guard guard(s_scheduler.lock);
    delete context;
    ASSERT(s_scheduler.contexts > 0);
    if (!--s_scheduler.contexts) {
        s_scheduler.quitting = false;
        ExePollRemove(EvtSchedulerRun);
        TimeUseRealClock();
        ExeQuit();
    }
}

const bool s_registered = [] {
    PropRegisterCreator(PropEvents, EvtContextCreate);
    PropRegisterDestroyer(PropEvents, EvtContextDestroy);
    return true;
}();

}  // namespace

EvtContext* EvtGetContext() {
    PropTable* table = PropGetThreadTable();
    ASSERT(table);
    return static_cast<EvtContext*>(table->slots[PropEvents]);
}

EvtContext& EvtCurrent() {
    EvtContext* context = EvtGetContext();
    ASSERT(context);
    return *context;
}

EvtContext* EvtContextInit(const EvtContextSetup& setup) {
    PropTable* previous = PropGetThreadTable();
    s_wantsContext = true;
    PropTable* table = PropTableCreate(setup.flags & EvtContextMain ? u32(PropInteractive) : 0);
    PropSetThreadTable(table);
    EvtContext& context = EvtCurrent();
    u32 now = TimeGetRealMs();
    if (setup.flags & EvtContextMain)
        EvtOsReset();
    context.table = table;
    context.flags = setup.flags;
    context.waitLimit = EvtMaxWaitMs;
    context.runTime = context.startTime = context.minuteStart = now;
    context.mapId = setup.mapId;
    EvtQueueSetLive(context.input, !(setup.flags & EvtContextReplay));
    {
        std::lock_guard guard(s_scheduler.lock);
        Reschedule(context, now);
    }
    if (setup.recordPath) {
        StrCopyW(context.recordPath, setup.recordPath, std::size(context.recordPath));
        context.fileRecorder.limit = RECORDING_LIMIT;
    }
    if (setup.player) {
        context.player.reset(setup.player);
        setup.player->Attach(&context);
    }
    if (setup.streamWriter) {
        context.streamWriter.reset(setup.streamWriter);
        setup.streamWriter->Attach(&context);
    }
    if (setup.initialised) {
        EvtSetHandler(EvtTypeInitialised, setup.initialised, 0);
        EvtDeliver(context, EvtTypeInitialised, sizeof setup.argument, &setup.argument, false,
                   !(setup.flags & EvtContextReplay));
    }
    if (setup.mainProcedure)
        EvtSetHandler(EvtTypeStart, setup.mainProcedure, 0);
    if (!(setup.flags & EvtContextReplay)) {
        u64 time = ExeTimeGetFileTime();
        EvtStart start{{u32(time), u32(time >> 32)}, now, setup.startSize};
        EvtQueueAppend(context.input, EvtTypeStart, sizeof start, &start, setup.startSize, setup.startRecord);
    }
    PropSetThreadTable(previous);
    return &context;
}

bool EvtScheduleContext(EvtContext* context) {
    ASSERT(context);
    {
        std::lock_guard guard(s_scheduler.lock);
        if (s_scheduler.quitting)
            return false;
        s_scheduler.queue.Push(context);
    }
    ExePollWake();
    return true;
}

static void RunMain(const EvtContextSetup& setup) {
    ASSERT(!PropGetThreadTable() && setup.mainProcedure);
    EvtContext* context = EvtContextInit(setup);
    if (!EvtScheduleContext(context))
        PropTableDestroy(context->table);
}

void EvtRunThread(EvtHandler mainProcedure, u32 startSize, const void* startRecord, const char16_t* recordPath) {
    RunMain({.flags = EvtContextMain, .mainProcedure = mainProcedure, .startSize = startSize,
             .startRecord = startRecord, .recordPath = recordPath});
}

void EvtRunPlayback(EvtHandler mainProcedure, const char16_t* recordingPath) {
    RunMain({.flags = EvtContextMain | EvtContextReplay | EvtContextEndWithReplay, .mainProcedure = mainProcedure,
             .player = new EvtFile(recordingPath)});
}

void EvtDeliver(EvtContext& context, u32 type, u32 size, const void* data, bool fromRecording, bool live) {
    const u32 origin = fromRecording * EvtFromRecording | live * EvtLive;
    void* extra = nullptr;
    EvtOsTrackDelivered(type, data);
    switch (type) {
    case EvtTypeTick:
        context.clock = TimeAdvanceSimulated(*static_cast<const u32*>(data));
        break;
    case EvtTypeDraw:
        EvtTimersRun(context.timers, context.clock);
        context.waitLimit = EvtMaxWaitMs;
        context.drawCheck = {};
        extra = &context.drawCheck;
        break;
    case EvtTypeStart: {
        auto* start = static_cast<const EvtStart*>(data);
        TimeSetSimulated(start->clock, start->FileTime());
        context.clock = context.startClock = start->clock;
        context.flags |= EvtContextStarted;
        break;
    }
    case EvtTypeShutdown:
        context.flags |= EvtContextEnded;
        break;
    case EvtTypeReplayEnd:
        context.flags |= EvtContextReplayEnded;
        break;
    case EvtTypeDrawCheck: {
        const EvtDrawCheck both[2] = {*static_cast<const EvtDrawCheck*>(data), context.drawCheck};
        if (both[0].a != both[1].a || both[0].b != both[1].b)
            EvtDispatch(context.handlers, origin, EvtTypeReplayMismatch, sizeof both, both, nullptr);
        break;
    }
    }

    if (context.recordPath[0] && !EvtRecorderAppend(context.fileRecorder, type, size, data, live)) {
        EvtRecorderClear(context.fileRecorder);
        context.recordPath[0] = 0;
    }
    if (context.streamWriter)
        EvtRecorderAppend(context.streamRecorder, type, size, data, live);
    for (EvtContext& child : context.children)
        EvtQueueAppend(child.input, type, size, data, 0, nullptr, live);
    if (type >= EvtTypeSignal)
        return;

    context.flags &= ~(EvtContextEventFromRecording | EvtContextEventLive);
    context.flags |= fromRecording * EvtContextEventFromRecording | live * EvtContextEventLive;
    EvtDispatch(context.handlers, origin, type, size, data, extra);
}

void EvtDeliverQueue(EvtContext& context, bool fromRecording) {
    EvtQueueReader reader(context.input);
    u32 type, size;
    bool live;
    while (const void* data = reader.EvtQueueReaderNext(type, size, live))
        EvtDeliver(context, type, size, data, fromRecording, live);
}

bool EvtPost(EvtContext* context, u32 key, u32 code, const void* data, u32 size) {
    EvtPiece piece{data, size};
    return EvtPostGather(context, key, code, {&piece, 1});
}

bool EvtPostGather(EvtContext* context, u32 key, u32 code, std::span<const EvtPiece> pieces) {
    ASSERT(context);
    if (context->flags & EvtContextRefusePosts)
        return false;
    if (context->flags & EvtContextReplay && !key)
        return true;
    if (!EvtQueueAppendGather(context->input, key, code, pieces))
        return false;
    if (!(context->flags & EvtContextMain))
        EvtWakeNow(context);
    return true;
}

bool EvtPostRecords(EvtContext* context, const void* data, u32& size) {
    ASSERT(context && data);
    if (context->flags & EvtContextRefusePosts)
        return false;
    bool taken = EvtQueueAppendRecords(context->replay, data, size);
    EvtWakeNow(context);
    return taken;
}

void EvtSignal(EvtContext* context, u32 signal) {
    ASSERT(context);
    if (!(context->flags & EvtContextReplay)) {
        EvtQueueAppend(context->input, EvtTypeSignal, sizeof signal, &signal);
        return;
    }
    bool awaited;
    {
        std::lock_guard guard(context->signalLock);
        context->signals.Set(signal);
        awaited = context->awaitedSignal == signal;
    }
    if (awaited)
        EvtWakeNow(context);
}

bool EvtIsPlayback() { return EvtCurrent().flags & EvtContextReplay; }
void EvtSetMapId(u32 mapId) { EvtCurrent().mapId = mapId; }
void EvtSetFastReplay(EvtContext& context) { context.flags |= EvtContextFastReplay; }
void EvtSetFrameRate(u32 fps) { s_frameInterval = fps ? (fps + 999) / fps : 0; }
void EvtSetDestroyHook(void (*hook)()) { s_scheduler.destroyHook = hook; }

void EvtCaptureMouseButton(u32 button) {
    EvtContext& context = EvtCurrent();
    if (!(context.flags & EvtContextReplay))
        EvtOsBeginCapture(button, context.input);
}

void EvtCloseContext() {
    EvtContext& context = EvtCurrent();
    EvtQueueAppend(context.input, EvtTypeShutdown);
    EvtScheduleAt(&context, context.runTime);
}

void EvtRequestQuit() {
    PropTable* table = PropGetThreadTable();
    if (table && table->slots[PropEvents] && EvtIsPlayback())
        return;
    {
        std::lock_guard guard(s_scheduler.lock);
        if (!s_scheduler.contexts) {
            ExeQuit();
            return;
        }
        s_scheduler.quitting = true;
        RescheduleAll(TimeGetRealMs());
    }
    ExePollWake();
}

bool EvtIsQuitting() { return s_scheduler.quitting; }

void EvtWakeNow(EvtContext* context) { EvtScheduleAt(context, TimeGetRealMs()); }

void EvtScheduleAt(EvtContext* context, u32 realMs) {
    ASSERT(context);
    {
        std::lock_guard guard(s_scheduler.lock);
        if (!TimeBefore(realMs, context->due))
            return;
        Reschedule(*context, realMs);
    }
    ExePollWake();
}

void EvtRescheduleAll(u32 realMs) {
    {
        std::lock_guard guard(s_scheduler.lock);
        RescheduleAll(realMs);
    }
    ExePollWake();
}

u32 EvtSchedulerRun(u32 pollMs, u32 worker) {
    ASSERT(worker);
    u32 pass = ++s_sequence;
    u32 wait = ExePollIdle;
    bool ownsMain = false;
    bool hasNext = false;
    u32 nextDue = 0;                        // of the context that is due first

    std::unique_lock lock(s_scheduler.lock);
    while (EvtContext* context = s_scheduler.queue.Top()) {
        u32 now;
        if (context->flags & EvtContextMain) {
            if (context->worker && context->worker != worker) {
                wait = 1;
                break;
            }
            context->worker = worker;
            ownsMain = true;
            now = pollMs;
        } else {
            now = TimeGetRealMs();
        }
        // What was scheduled after the pass began waits for the next one.
        if (!TimeBefore(context->sequence, pass) || TimeBefore(now, context->due)) {
            wait = TimeBefore(now, context->due) ? context->due - now : 0;
            hasNext = true;
            nextDue = context->due;
            break;
        }
        s_scheduler.queue.Pop();
        lock.unlock();
        bool alive = RunGuarded(*context, now);
        lock.lock();
        if (alive) {
            u32 due = NextDue(*context);
            context->due = due;
            context->sequence = ++s_sequence;
            s_scheduler.queue.Push(context);
        }
    }
    lock.unlock();
    PropSetThreadTable(nullptr);
    if (!ownsMain)
        return wait;
    // Only this worker may run the main context, so it keeps the poll to itself until the next frame is due. The frames
    // that have just run took their time.
    if (s32 left = s32(nextDue - TimeGetRealMs()); hasNext && left > 0)
        ExeSleep(std::min(u32(left), LONGEST_SLEEP));
    return 0;
}
