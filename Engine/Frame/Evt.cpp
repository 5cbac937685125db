#include "Base/Platform/EdError.h"
#include "Base/Platform/ExeIo.h"
#include "Base/Platform/ExeTime.h"
#include "Base/Platform/ExeTimer.h"
#include "Base/rtl/Str.h"
#include "Base/rtl/Time.h"
#include "Engine/Frame/EvtInternal.h"
#include "Host/HostClock.h"
#include "Host/HostFault.h"

#include <optional>

namespace {

bool ContextBefore(const EvtContext& a, const EvtContext& b) {
    return a.dueMs == b.dueMs ? TimeBefore(a.sequence, b.sequence) : TimeBefore(a.dueMs, b.dueMs);
}

// No thread holds `lock` while it runs a context. Lock order: `lock` comes before the lock of a queue or of a context's
// signals.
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
    // A new due time can change a context's position in the queue, so take all contexts out first.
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
    if (context.flags & EvtContextMain)
        return context.runStartMs + s_frameInterval;
    if (s_scheduler.quitting)
        return context.runStartMs;

    // A replay continues immediately, unless it waits for the recorded time, for a signal or for more recorded events.
    if (context.flags & EvtContextReplayWaits)
        return context.runStartMs + context.maxWaitMs;      // until the real time reaches the recorded one
    if (IsAwaitingSignal(context))
        return context.runStartMs + EvtMaxWaitMs;           // EvtSignal wakes the context
    if (!EvtQueueIsEmpty(context.replay))
        return context.runStartMs;
    if (context.player)
        return context.runStartMs + EvtMaxWaitMs;           // `player` wakes the context when it adds recorded events

    // A context without a replay waits for new events and for its next timer.
    if (!EvtQueueIsEmpty(context.input))
        return context.runStartMs;
    u32 waitMs = context.maxWaitMs;
    u32 timerDue;
    if (EvtTimersNextDue(context.timers, timerDue)) {
        const s32 timerMs = std::max(s32(timerDue - context.clock), 0);
        waitMs = std::min(waitMs, u32(timerMs));
    }
    return context.runStartMs + waitMs;
}

EvtStart MakeStart(u32 clock, u32 recordSize) {
    const u64 fileTime = ExeTimeGetFileTime();
    return {{u32(fileTime), u32(fileTime >> 32)}, clock, recordSize};
}

// Called when the replay has no more events, so that the context continues with new ones. Only the first call has an
// effect.
void FinishReplay(EvtContext& context) {
    if (!(context.flags & EvtContextStarted)) {     // the recording had no start event
        const EvtStart start = MakeStart(context.runStartMs, 0);
        EvtDeliver(context, EvtTypeStart, sizeof start, &start, 0);
    }
    if (!(context.flags & EvtContextReplayEnded))
        EvtDeliver(context, EvtTypeReplayEnd, 0, nullptr, 0);
}

// Returns the origin of new events: EvtLive, or 0 in a context with a replay, where new events don't count as live even
// after the replay has ended.
u32 GetOriginOfNewEvents(u32 contextFlags) { return contextFlags & EvtContextReplay ? 0 : u32(EvtLive); }

// Runs one frame with new events. Called for contexts without a replay, and for those whose replay has ended.
void RunWithNewEvents(EvtContext& context, u32 elapsedMs) {
    const bool hadReplay = context.flags & EvtContextReplay;
    const u32 origin = GetOriginOfNewEvents(context.flags);
    if (hadReplay) {
        if (context.flags & EvtContextEndWithReplay) {
            EvtDeliver(context, EvtTypeShutdown, 0, nullptr, 0);
            return;
        }
        FinishReplay(context);
    }
    if (!(context.flags & EvtContextStarted)) {
        // This is the first run of a new context. Its queue begins with the start event.
        EvtDeliverQueue(context, EvtNewEvents);
        return;
    }
    EvtDeliver(context, EvtTypeTick, sizeof elapsedMs, &elapsedMs, origin);
    EvtDeliverQueue(context, EvtNewEvents);
    if (context.flags & EvtContextEnded)
        return;
    EvtDeliver(context, EvtTypeDraw, sizeof elapsedMs, &elapsedMs, origin);
    EvtDrawCheck check = context.drawCheck;
    EvtDeliver(context, EvtTypeDrawCheck, sizeof check, &check, origin);
}

void RunChildren(EvtContext& context) {
    for (EvtContext& child : context.children) {
        PropSetThreadTable(child.table);
        EvtDeliverQueue(child, EvtRecordedEvents);
    }
    PropSetThreadTable(context.table);
}

// Once a minute, starts a new measurement of the time that the context's runs take.
void StartMinuteIfDue(EvtContext& context, u32 nowMs) {
    constexpr s32 minuteMs = 60000;
    if (s32(nowMs - context.minuteStartMs) <= minuteMs)
        return;
    context.costLastMinute = context.costThisMinute;
    context.costThisMinute = 0;
    context.minuteStartMs = nowMs;
}

// Delivers the events of one run: a shutdown event, recorded events, or new ones.
void RunFrame(EvtContext& context, u32 elapsedMs) {
    const bool isReplaying = context.player || !EvtQueueIsEmpty(context.replay);
    if (s_scheduler.quitting) {
        EvtDeliver(context, EvtTypeShutdown, 0, nullptr, GetOriginOfNewEvents(context.flags));
    } else if (isReplaying) {
        EvtReplayFrame(context);
        // The replay continues until its EvtPlayer has no more records.
        if (context.player && !context.player->Refill(EvtQueueBytes(context.replay)))
            context.player.reset();
    } else {
        RunWithNewEvents(context, elapsedMs);
    }
}

// Runs a context once: delivers its events, then a draw event unless one of them has ended the context. Returns false
// if the context has ended and was destroyed.
bool Run(EvtContext& context, u32 nowMs) {
    StartMinuteIfDue(context, nowMs);
    const u64 startCounter = HostClockCounter();
    const u32 elapsedMs = u32(std::clamp(s32(nowMs - context.runStartMs), 0, s32(EvtMaxWaitMs)));
    context.runStartMs = nowMs;
    PropSetThreadTable(context.table);
    if (context.flags & EvtContextMain)
        EvtOsPump(context.input);
    RunFrame(context, elapsedMs);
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

// CreateContext sets this before it creates a property table, so that the table gets a context. The table calls
// EvtContextCreate while it fills its slots, because the slots after PropEvents need the context.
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

// When the main context ends, all others end, too.
void QuitAllContexts(const EvtContext& mainContext) {
    std::lock_guard guard(s_scheduler.lock);
    if (s_scheduler.quitting)
        return;
    s_scheduler.quitting = true;
    RescheduleAll(mainContext.runStartMs);
}

// Deletes a context, which also removes it from the scheduler's queue. The program ends with the last context.
void DeleteContext(EvtContext* context) {
    std::lock_guard guard(s_scheduler.lock);
    delete context;
    ASSERT(s_scheduler.contexts > 0);
    --s_scheduler.contexts;
    if (s_scheduler.contexts > 0)
        return;
    s_scheduler.quitting = false;
    ExePollRemove(EvtSchedulerRun);
    TimeUseRealClock();
    ExeQuit();
}

// Called when a property table is destroyed. Not every table has a context.
void EvtContextDestroy(void* slot) {
    auto* context = static_cast<EvtContext*>(slot);
    if (!context)
        return;
    if (context->flags & EvtContextMain) {
        if (auto hook = std::exchange(s_scheduler.destroyHook, nullptr))
            hook();
        QuitAllContexts(*context);
    }
    // Destroying a child's table also destroys the child, which removes itself from the list. A timer removes itself
    // from the queue when it is deleted.
    while (EvtContext* child = context->children.Head())
        PropTableDestroy(child->table);
    if (context->flags & EvtContextMain && context->recordPath[0])
        EvtRecorderWriteFile(context->fileRecorder, context->recordPath);
    context->player.reset();
    context->streamWriter.reset();
    while (EvtTimer* timer = context->timers.Top())
        delete timer;
    EvtHandlersClear(context->handlers);
    DeleteContext(context);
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

// Attaches the recording that the context replays, if any, and the file and the stream that the context is recorded to.
static void AttachRecordings(EvtContext& context, const EvtContextSetup& setup) {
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
}

// Queues the first event of a context. A recording has its own start event.
static void AppendStartEvent(EvtContext& context, const EvtContextSetup& setup) {
    if (setup.flags & EvtContextReplay)
        return;
    const EvtStart start = MakeStart(context.createdMs, setup.startSize);
    EvtQueueAppend(context.input, EvtTypeStart, sizeof start, &start, setup.startSize, setup.startRecord);
}

// Creates a context with its property table, and makes it the thread's current one.
static EvtContext& CreateContext(u32 flags) {
    s_tableNeedsContext = true;             // makes PropTableCreate call EvtContextCreate for a new context
    PropTable* table = PropTableCreate(flags & EvtContextMain ? u32(PropInteractive) : 0);
    PropSetThreadTable(table);
    EvtContext& context = EvtCurrent();
    context.table = table;
    context.flags = flags;
    return context;
}

// The new context stays the current one until this function returns, because its event handlers may already be called.
EvtContext* EvtContextInit(const EvtContextSetup& setup) {
    PropTable* previous = PropGetThreadTable();
    EvtContext& context = CreateContext(setup.flags);
    const u32 nowMs = TimeGetRealMs();
    if (setup.flags & EvtContextMain)
        EvtOsReset();
    context.maxWaitMs = EvtMaxWaitMs;
    context.runStartMs = context.createdMs = context.minuteStartMs = nowMs;
    context.mapId = setup.mapId;
    EvtQueueSetLive(context.input, !(setup.flags & EvtContextReplay));
    {
        std::lock_guard guard(s_scheduler.lock);
        Reschedule(context, nowMs);         // due as soon as EvtScheduleContext puts it in the queue
    }
    AttachRecordings(context, setup);
    if (setup.initialised) {
        EvtSetHandler(EvtTypeInitialised, setup.initialised, 0);
        EvtDeliver(context, EvtTypeInitialised, sizeof setup.argument, &setup.argument,
                   GetOriginOfNewEvents(setup.flags));
    }
    if (setup.mainProcedure)
        EvtSetHandler(EvtTypeStart, setup.mainProcedure, 0);
    AppendStartEvent(context, setup);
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

// Compares what was drawn with the recording. The two are the same unless a replay goes wrong.
static void CheckDraw(EvtContext& context, const EvtDrawCheck& recorded, u32 origin) {
    const EvtDrawCheck current = context.drawCheck;
    if (recorded.a == current.a && recorded.b == current.b)
        return;
    const EvtDrawCheck mismatch[] = {recorded, current};
    EvtDispatch(context.handlers, origin, EvtTypeReplayMismatch, sizeof mismatch, mismatch, nullptr);
}

// Updates the context's own state before the handlers get the event.
static void UpdateState(EvtContext& context, u32 type, const void* data, u32 origin) {
    switch (type) {
    case EvtTypeTick:
        context.clock = TimeAdvanceSimulated(*static_cast<const u32*>(data));
        break;
    case EvtTypeDraw:
        EvtTimersRun(context.timers, context.clock);
        context.maxWaitMs = EvtMaxWaitMs;   // a replay may have set a shorter time
        context.drawCheck = {};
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
    case EvtTypeDrawCheck:
        CheckDraw(context, *static_cast<const EvtDrawCheck*>(data), origin);
        break;
    }
}

// Adds an event to the context's recordings: the file and the stream, if it has them.
static void Record(EvtContext& context, u32 type, u32 size, const void* data, bool isLive) {
    // A file that becomes too large is discarded.
    if (context.recordPath[0] && !EvtRecorderAppend(context.fileRecorder, type, size, data, isLive)) {
        EvtRecorderClear(context.fileRecorder);
        context.recordPath[0] = 0;
    }
    if (context.streamWriter)
        EvtRecorderAppend(context.streamRecorder, type, size, data, isLive);
}

// Handles one event of a context: updates the context's own state, records the event, passes it to the child contexts,
// and finally calls the handlers.
void EvtDeliver(EvtContext& context, u32 type, u32 size, const void* data, u32 origin) {
    const bool isLive = origin & EvtLive;
    EvtOsTrackDelivered(type, data);
    UpdateState(context, type, data, origin);
    Record(context, type, size, data, isLive);
    for (EvtContext& child : context.children)
        EvtQueueAppend(child.input, type, size, data, 0, nullptr, isLive);
    if (type >= EvtTypeSignal)    // these are only recorded
        return;

    context.flags &= ~(EvtContextEventFromRecording | EvtContextEventLive);
    if (origin & EvtFromRecording)
        context.flags |= EvtContextEventFromRecording;
    if (isLive)
        context.flags |= EvtContextEventLive;
    void* extra = type == EvtTypeDraw ? &context.drawCheck : nullptr;
    EvtDispatch(context.handlers, origin, type, size, data, extra);
}

void EvtDeliverQueue(EvtContext& context, bool fromRecording) {
    EvtQueueReader reader(context.input);
    const u32 recordingFlag = fromRecording ? u32(EvtFromRecording) : 0;
    u32 type, size;
    bool isLive;
    while (const void* data = reader.EvtQueueReaderNext(type, size, isLive))
        EvtDeliver(context, type, size, data, recordingFlag | (isLive ? u32(EvtLive) : 0));
}

bool EvtPost(EvtContext* context, u32 key, u32 code, const void* data, u32 size) {
    EvtPiece piece{data, size};
    return EvtPostGather(context, key, code, {&piece, 1});
}

bool EvtPostGather(EvtContext* context, u32 key, u32 code, std::span<const EvtPiece> pieces) {
    ASSERT(context);
    if (context->flags & EvtContextRefusePosts)
        return false;
    // The key identifies a connection, or is 0. A replay drops new posts with key 0, because it uses those of the
    // recording instead. It accepts new posts from a connection.
    const bool isFromConnection = key != 0;
    if (context->flags & EvtContextReplay && !isFromConnection)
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
    if (!(context->flags & EvtContextReplay)) {
        // Only replays wait for signals. Record this one, so that a replay of the recording waits at the same place.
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
    const PropTable* table = PropGetThreadTable();
    const bool isRunningContext = table && table->slots[PropEvents];
    if (isRunningContext && EvtIsPlayback())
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

// A worker's pass over the queue of contexts.
struct SchedulerPass {
    u32 worker;
    u32 pollMs;                             // the worker's precise clock
    u32 sequence;                           // contexts that were scheduled later than this wait for the next pass
    u32 nowMs = 0;                          // the time for the context that was taken last
    bool runsMain = false;                  // this worker is the one that runs the main context
    u32 waitMs = ExePollIdle;               // until the next pass
    std::optional<u32> nextDueMs;           // of the first context that has to wait
};

// Takes the first context out of the queue if it is due. Otherwise, returns null and sets when the worker has to look
// again: after `waitMs` or, for the worker that runs the main context, at `nextDueMs`. The caller holds the scheduler's
// lock.
static EvtContext* TakeDueContext(SchedulerPass& pass) {
    EvtContext* context = s_scheduler.queue.Top();
    if (!context)
        return nullptr;
    const bool isMain = context->flags & EvtContextMain;
    if (isMain) {
        // The first worker that finds the main context is the only one that runs it from then on.
        if (context->worker && context->worker != pass.worker) {
            // Contexts behind the main one may be due, too. Look again soon, when its worker has taken it out.
            pass.waitMs = 1;
            return nullptr;
        }
        context->worker = pass.worker;
        pass.runsMain = true;
    }
    // The main context draws the frames, so it uses the precise clock.
    pass.nowMs = isMain ? pass.pollMs : TimeGetRealMs();
    const bool isDue = !TimeBefore(pass.nowMs, context->dueMs);
    const bool isForThisPass = TimeBefore(context->sequence, pass.sequence);
    if (isDue && isForThisPass) {
        s_scheduler.queue.Pop();
        return context;
    }
    pass.nextDueMs = context->dueMs;
    if (isDue)
        pass.waitMs = 0;                    // for the next pass, which begins immediately
    else
        pass.waitMs = context->dueMs - pass.nowMs;
    return nullptr;
}

static void SleepUntil(u32 realMs) {
    const s32 remainingMs = s32(realMs - TimeGetRealMs());
    if (remainingMs > 0)
        ExeSleep(std::min(u32(remainingMs), MAX_SLEEP_MS));
}

// Runs all contexts that are due, in the order of their due times. Other threads may do the same at the same time, so
// each context is out of the queue while it runs.
u32 EvtSchedulerRun(u32 pollMs, u32 worker) {
    ASSERT(worker);
    SchedulerPass pass{.worker = worker, .pollMs = pollMs, .sequence = ++s_sequence};
    std::unique_lock lock(s_scheduler.lock);
    while (EvtContext* context = TakeDueContext(pass)) {
        lock.unlock();
        const bool isAlive = RunGuarded(*context, pass.nowMs);
        lock.lock();
        if (isAlive) {
            const u32 nextRunMs = GetNextRunMs(*context);
            context->dueMs = nextRunMs;
            context->sequence = ++s_sequence;
            s_scheduler.queue.Push(context);
        }
    }
    lock.unlock();
    PropSetThreadTable(nullptr);
    if (!pass.runsMain)
        return pass.waitMs;
    // Only this worker may run the main context, so it sleeps here until the next frame is due. The other workers don't
    // need to poll for that.
    if (pass.nextDueMs)
        SleepUntil(*pass.nextDueMs);
    return 0;
}
