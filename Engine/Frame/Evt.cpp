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
    return a.dueMs == b.dueMs ? TimeBefore(a.sequence, b.sequence) : TimeBefore(a.dueMs, b.dueMs);
}

// The lock isn't held while a context runs. Code that holds it may also lock a queue or a context's signals, but never
// the other way round.
struct Scheduler {
    std::mutex lock;
    TPriQ<EvtContext, &EvtContext::scheduled, ContextBefore> queue;
    u32 contexts = 0;
    std::atomic<bool> quitting = false;
    void (*destroyHook)() = nullptr;
};
constinit Scheduler s_scheduler;
constinit std::atomic<u32> s_sequence = 0;
constinit std::atomic<u32> s_frameInterval = 0;         // ms between two runs of the main context; 0: no limit

constexpr u32 RECORDING_LIMIT = 5242880;    // bytes
constexpr u32 MAX_SLEEP_MS = 16;            // events for other contexts may have to wait that long

// The caller holds the scheduler's lock.
void Reschedule(EvtContext& context, u32 realMs) {
    context.dueMs = realMs;
    context.sequence = ++s_sequence;
    if (context.scheduled.IsQueued())
        s_scheduler.queue.Update(&context);
}

void RescheduleAll(u32 realMs) {
    // A new due time can move a context within the heap, so take them all out first.
    std::vector<EvtContext*> contexts;
    while (EvtContext* context = s_scheduler.queue.Pop())
        contexts.push_back(context);
    for (EvtContext* context : contexts) {
        Reschedule(*context, realMs);
        s_scheduler.queue.Push(context);
    }
}

bool IsAwaitingSignal(const EvtContext& context) {
    std::lock_guard guard(context.signalLock);
    return context.awaitedSignal && !context.signals.Get(context.awaitedSignal);
}

// Returns the real time at which the context has to run again, even if no events arrive. Events wake it earlier.
u32 GetNextRunMs(const EvtContext& context) {
    u32 timerDue;
    if (context.flags & EvtContextMain)
        return context.runStartMs + s_frameInterval;
    if (s_scheduler.quitting)
        return context.runStartMs;
    if (context.flags & EvtContextReplayWaits)
        return context.runStartMs + context.maxWaitMs;      // until the real time reaches the recorded one
    if (IsAwaitingSignal(context))
        return context.runStartMs + EvtMaxWaitMs;           // EvtSignal wakes the context
    if (!EvtQueueIsEmpty(context.replay))
        return context.runStartMs;
    if (context.player)
        return context.runStartMs + EvtMaxWaitMs;           // the player wakes the context when it adds recorded events
    if (!EvtQueueIsEmpty(context.input))
        return context.runStartMs;
    if (EvtTimersNextDue(context.timers, timerDue)) {
        s32 waitMs = std::max(s32(timerDue - context.clock), 0);
        if (u32(waitMs) < context.maxWaitMs)
            return context.runStartMs + u32(waitMs);
    }
    return context.runStartMs + context.maxWaitMs;
}

void DeliverStart(EvtContext& context) {
    u64 fileTime = ExeTimeGetFileTime();
    EvtStart start{{u32(fileTime), u32(fileTime >> 32)}, context.runStartMs, 0};
    EvtDeliver(context, EvtTypeStart, sizeof start, &start, 0);
}

// Runs one frame with new events. A context continues here after its replay.
void RunLive(EvtContext& context, u32 elapsedMs) {
    bool isLive = !(context.flags & EvtContextReplay);
    if (!isLive) {
        if (context.flags & EvtContextEndWithReplay) {
            EvtDeliver(context, EvtTypeShutdown, 0, nullptr, 0);
            return;
        }
        if (!(context.flags & EvtContextStarted))
            DeliverStart(context);
        if (!(context.flags & EvtContextReplayEnded))
            EvtDeliver(context, EvtTypeReplayEnd, 0, nullptr, 0);
    }
    if (!(context.flags & EvtContextStarted)) {
        EvtDeliverQueue(context, false);        // begins with the start event
        return;
    }
    const u32 origin = isLive ? u32(EvtLive) : 0;
    EvtDeliver(context, EvtTypeTick, sizeof elapsedMs, &elapsedMs, origin);
    EvtDeliverQueue(context, false);
    if (context.flags & EvtContextEnded)
        return;
    EvtDeliver(context, EvtTypeDraw, sizeof elapsedMs, &elapsedMs, origin);
    EvtDrawCheck check = context.drawCheck;
    EvtDeliver(context, EvtTypeDrawCheck, sizeof check, &check, origin);
}

void RunChildren(EvtContext& context) {
    for (EvtContext& child : context.children) {
        PropSetThreadTable(child.table);
        EvtDeliverQueue(child, true);
    }
    PropSetThreadTable(context.table);
}

// Runs a context once: delivers its events and, if it isn't ended by one of them, a draw event. Returns false if the
// context has ended and was destroyed.
bool Run(EvtContext& context, u32 nowMs) {
    // Measure the time that the runs take, separately for each minute.
    if (s32(nowMs - context.minuteStartMs) > 60000) {
        context.costLastMinute = context.costThisMinute;
        context.costThisMinute = 0;
        context.minuteStartMs = nowMs;
    }
    u64 startCounter = HostClockCounter();
    u32 elapsedMs = u32(std::clamp(s32(nowMs - context.runStartMs), 0, s32(EvtMaxWaitMs)));
    context.runStartMs = nowMs;
    PropSetThreadTable(context.table);
    if (context.flags & EvtContextMain)
        EvtOsPump(context.input);

    // A replay continues until its player has no more records.
    if (s_scheduler.quitting) {
        EvtDeliver(context, EvtTypeShutdown, 0, nullptr, context.flags & EvtContextReplay ? 0 : u32(EvtLive));
    } else if (context.player || !EvtQueueIsEmpty(context.replay)) {
        EvtReplayFrame(context);
        if (context.player && !context.player->Refill(EvtQueueBytes(context.replay)))
            context.player.reset();
    } else {
        RunLive(context, elapsedMs);
    }
    if (context.streamWriter)
        EvtRecorderFlush(context.streamRecorder, *context.streamWriter);
    RunChildren(context);

    if (context.flags & EvtContextEnded) {
        PropTableDestroy(context.table);
        return false;
    }
    context.costThisMinute += HostClockCounter() - startCounter;
    return true;
}

struct GuardedRun {
    EvtContext* context;
    u32 nowMs;
    bool isAlive;
};

// Adds the player's map and the elapsed time to the crash report.
s32 AddGameContextNote(HostFault&) {
    PropTable* table = PropGetThreadTable();
    auto* context = table ? static_cast<EvtContext*>(table->slots[PropEvents]) : nullptr;
    if (context && context->flags & EvtContextMain) {
        u32 seconds = (context->runStartMs - context->createdMs) / 1000;
        char text[128];
        StrPrintf(text, sizeof text, "MapId: %u\r\nFlags: 0x%x\r\nElapsedTime: %02u:%02u:%02u\r\n", context->mapId,
                  context->flags.load(), seconds / 3600, seconds / 60 % 60, seconds % 60);
        EdErrorAddNote("Game Context", text);
    }
    return 0;
}

bool RunGuarded(EvtContext& context, u32 nowMs) {
    GuardedRun run{&context, nowMs, false};
    auto body = [](void* argument) {
        auto* run = static_cast<GuardedRun*>(argument);
        run->isAlive = Run(*run->context, run->nowMs);
    };
    HostGuardedCall(body, &run, AddGameContextNote);
    return run.isAlive;
}

// EvtContextInit sets this before it creates a property table, so that the table gets a context. The table creates the
// context itself, because the slots that it fills next need it.
constinit thread_local bool s_tableNeedsContext = false;

void* EvtContextCreate() {
    if (!std::exchange(s_tableNeedsContext, false))
        return nullptr;
    std::lock_guard guard(s_scheduler.lock);
    if (!s_scheduler.contexts++) {
        TimeUseSimulatedClock();
        ExePollAdd(EvtSchedulerRun);
    }
    return new EvtContext;
}

// Called when a property table is destroyed. Not every table has a context.
void EvtContextDestroy(void* slot) {
    auto* context = static_cast<EvtContext*>(slot);
    if (!context)
        return;
    if (context->flags & EvtContextMain) {
        if (auto hook = std::exchange(s_scheduler.destroyHook, nullptr))
            hook();
        // When the main context ends, all others end, too.
        std::lock_guard guard(s_scheduler.lock);
        if (!s_scheduler.quitting) {
            s_scheduler.quitting = true;
            RescheduleAll(context->runStartMs);
        }
    }
    // Destroying a child's table also destroys the child, which leaves the list. A deleted timer leaves the queue.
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

// PropTableCreate creates the context as a part of its table. The context is the current one until this function
// returns, because its procedures may already run.
EvtContext* EvtContextInit(const EvtContextSetup& setup) {
    PropTable* previous = PropGetThreadTable();
    s_tableNeedsContext = true;
    PropTable* table = PropTableCreate(setup.flags & EvtContextMain ? u32(PropInteractive) : 0);
    PropSetThreadTable(table);
    EvtContext& context = EvtCurrent();
    u32 nowMs = TimeGetRealMs();
    if (setup.flags & EvtContextMain)
        EvtOsReset();
    context.table = table;
    context.flags = setup.flags;
    context.maxWaitMs = EvtMaxWaitMs;
    context.runStartMs = context.createdMs = context.minuteStartMs = nowMs;
    context.mapId = setup.mapId;
    EvtQueueSetLive(context.input, !(setup.flags & EvtContextReplay));
    {
        std::lock_guard guard(s_scheduler.lock);
        Reschedule(context, nowMs);
    }
    if (setup.recordPath) {
        StrCopyW(context.recordPath, setup.recordPath, std::size(context.recordPath));
        context.fileRecorder.sizeLimit = RECORDING_LIMIT;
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
        EvtDeliver(context, EvtTypeInitialised, sizeof setup.argument, &setup.argument,
                   setup.flags & EvtContextReplay ? 0 : u32(EvtLive));
    }
    if (setup.mainProcedure)
        EvtSetHandler(EvtTypeStart, setup.mainProcedure, 0);
    if (!(setup.flags & EvtContextReplay)) {    // a recording has its own start event
        u64 fileTime = ExeTimeGetFileTime();
        EvtStart start{{u32(fileTime), u32(fileTime >> 32)}, nowMs, setup.startSize};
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

// Handles one event of a context: updates the context's own state, records the event, passes it to the child contexts,
// and finally calls the handlers.
void EvtDeliver(EvtContext& context, u32 type, u32 size, const void* data, u32 origin) {
    const bool fromRecording = origin & EvtFromRecording, live = origin & EvtLive;
    void* extra = nullptr;
    EvtOsTrackDelivered(type, data);
    switch (type) {
    case EvtTypeTick:
        context.clock = TimeAdvanceSimulated(*static_cast<const u32*>(data));
        break;
    case EvtTypeDraw:
        EvtTimersRun(context.timers, context.clock);
        context.maxWaitMs = EvtMaxWaitMs;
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
        // Recorded, then current. They are the same unless this is a replay.
        const EvtDrawCheck checks[2] = {*static_cast<const EvtDrawCheck*>(data), context.drawCheck};
        if (checks[0].a != checks[1].a || checks[0].b != checks[1].b)
            EvtDispatch(context.handlers, origin, EvtTypeReplayMismatch, sizeof checks, checks, nullptr);
        break;
    }
    }

    // A recording that becomes too large is discarded.
    if (context.recordPath[0] && !EvtRecorderAppend(context.fileRecorder, type, size, data, live)) {
        EvtRecorderClear(context.fileRecorder);
        context.recordPath[0] = 0;
    }
    if (context.streamWriter)
        EvtRecorderAppend(context.streamRecorder, type, size, data, live);
    for (EvtContext& child : context.children)
        EvtQueueAppend(child.input, type, size, data, 0, nullptr, live);
    if (type >= EvtTypeSignal)    // these are only recorded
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
        EvtDeliver(context, type, size, data, fromRecording * EvtFromRecording | live * EvtLive);
}

bool EvtPost(EvtContext* context, u32 key, u32 code, const void* data, u32 size) {
    EvtPiece piece{data, size};
    return EvtPostGather(context, key, code, {&piece, 1});
}

bool EvtPostGather(EvtContext* context, u32 key, u32 code, std::span<const EvtPiece> pieces) {
    ASSERT(context);
    if (context->flags & EvtContextRefusePosts)
        return false;
    if (context->flags & EvtContextReplay && !key)    // the recording has this post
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
    bool isAccepted = EvtQueueAppendRecords(context->replay, data, size);
    EvtWakeNow(context);
    return isAccepted;
}

void EvtSignal(EvtContext* context, u32 signal) {
    ASSERT(context);
    if (!(context->flags & EvtContextReplay)) {     // only record it, for a later replay
        EvtQueueAppend(context->input, EvtTypeSignal, sizeof signal, &signal);
        return;
    }
    bool isAwaited;
    {
        std::lock_guard guard(context->signalLock);
        context->signals.Set(signal);
        isAwaited = context->awaitedSignal == signal;
    }
    if (isAwaited)
        EvtWakeNow(context);
}

bool EvtIsPlayback() { return EvtCurrent().flags & EvtContextReplay; }
void EvtSetMapId(u32 mapId) { EvtCurrent().mapId = mapId; }
void EvtSetFastReplay(EvtContext& context) { context.flags |= EvtContextFastReplay; }
void EvtSetFrameRate(u32 rate) { s_frameInterval = rate ? (rate + 999) / rate : 0; }
void EvtSetDestroyHook(void (*hook)()) { s_scheduler.destroyHook = hook; }

void EvtCaptureMouseButton(u32 button) {
    EvtContext& context = EvtCurrent();
    if (!(context.flags & EvtContextReplay))
        EvtOsBeginCapture(button, context.input);
}

void EvtCloseContext() {
    EvtContext& context = EvtCurrent();
    EvtQueueAppend(context.input, EvtTypeShutdown);
    EvtScheduleAt(&context, context.runStartMs);
}

void EvtRequestQuit() {
    PropTable* table = PropGetThreadTable();
    if (table && table->slots[PropEvents] && EvtIsPlayback())
        return;                             // a replay continues until the recording ends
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
        if (!TimeBefore(realMs, context->dueMs))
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

// Runs all contexts that are due, in the order of their due times. Other threads may do the same at the same time, so
// each context is out of the queue while it runs.
u32 EvtSchedulerRun(u32 pollMs, u32 worker) {
    ASSERT(worker);
    u32 pass = ++s_sequence;
    u32 waitMs = ExePollIdle;
    bool runsMain = false;
    bool hasNext = false;
    u32 nextDueMs = 0;                      // of the context that is due first

    std::unique_lock lock(s_scheduler.lock);
    while (EvtContext* context = s_scheduler.queue.Top()) {
        u32 nowMs;
        // The first worker that finds the main context is the only one that runs it from then on.
        if (context->flags & EvtContextMain) {
            if (context->worker && context->worker != worker) {
                waitMs = 1;
                break;
            }
            context->worker = worker;
            runsMain = true;
            nowMs = pollMs;
        } else {
            nowMs = TimeGetRealMs();
        }
        // Contexts that were scheduled after this pass began wait for the next one.
        if (!TimeBefore(context->sequence, pass) || TimeBefore(nowMs, context->dueMs)) {
            waitMs = TimeBefore(nowMs, context->dueMs) ? context->dueMs - nowMs : 0;
            hasNext = true;
            nextDueMs = context->dueMs;
            break;
        }
        s_scheduler.queue.Pop();
        lock.unlock();
        bool isAlive = RunGuarded(*context, nowMs);
        lock.lock();
        if (isAlive) {
            u32 nextRunMs = GetNextRunMs(*context);
            context->dueMs = nextRunMs;
            context->sequence = ++s_sequence;
            s_scheduler.queue.Push(context);
        }
    }
    lock.unlock();
    PropSetThreadTable(nullptr);
    if (!runsMain)
        return waitMs;
    // Only this worker may run the main context, so it sleeps here until the next frame is due, and no other worker
    // polls. Running the contexts took some time, so use the current time.
    const s32 remainingMs = s32(nextDueMs - TimeGetRealMs());
    if (hasNext && remainingMs > 0)
        ExeSleep(std::min(u32(remainingMs), MAX_SLEEP_MS));
    return 0;
}
