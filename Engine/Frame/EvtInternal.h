#pragma once
#include "Base/Platform/Prop.h"
#include "Base/rtl/Array.h"
#include "Base/rtl/PriQ.h"
#include "Engine/Frame/Evt.h"
#include "Engine/Frame/EvtOs.h"
#include "Engine/Frame/EvtQueue.h"
#include "Engine/Frame/EvtRec.h"

#include <atomic>

// The parts of a context that the event modules share.

// A registered handler, or the position of a running dispatch.
struct EvtHandlerNode {
    EvtHandler handler = nullptr;           // null: the position of a dispatch
    s32 priority = 0;
    TLink link;
};
using EvtHandlerList = TList<EvtHandlerNode, &EvtHandlerNode::link>;

struct EvtTimer {
    EvtHandler procedure;
    uintptr_t parameter;
    u32 setTime;                            // context clock in ms
    u32 dueTime;
    u32 order;                              // timers for the same time run in the order in which they were set
    CPriQNode node;
};
inline bool EvtTimerBefore(const EvtTimer& a, const EvtTimer& b) {
    return a.dueTime == b.dueTime ? TimeBefore(a.order, b.order) : TimeBefore(a.dueTime, b.dueTime);
}
using EvtTimerQueue = TPriQ<EvtTimer, &EvtTimer::node, EvtTimerBefore>;

struct EvtContext {
    TLink childLink;
    TList<EvtContext, &EvtContext::childLink> children;
    std::atomic<u32> flags = 0;             // also read by threads that post
    PropTable* table = nullptr;
    EvtHandlerList handlers[EvtTypeTimer + 1];
    EvtQueue input;
    EvtQueue replay;
    EvtTimerQueue timers;
    u32 timerOrder = 0;

    CPriQNode scheduled;                    // these three are protected by the scheduler's lock
    u32 dueMs = 0;                          // real ms of the next run
    u32 sequence = 0;                       // contexts with the same due time run in this order

    EvtDrawCheck drawCheck = {};
    u32 maxWaitMs = 0;                      // until the next run, unless something is due earlier
    u32 runStartMs = 0;                     // real ms at the start of the last run
    u32 createdMs = 0;                      // real ms
    u32 clock = 0;                          // simulated ms
    u32 startClock = 0;
    u64 costThisMinute = 0;                 // time spent in runs, in units of the performance counter
    u64 costLastMinute = 0;
    u32 minuteStartMs = 0;
    u32 mapId = 0;
    std::unique_ptr<EvtPlayer> player;
    std::unique_ptr<EvtStreamWriter> streamWriter;
    EvtRecorder streamRecorder;

    mutable std::mutex signalLock;          // guards the next two
    TBitArray signals;                      // received during the replay
    u32 awaitedSignal = 0;                  // the replay waits for it; 0: none

    u32 worker = 0;                         // the only worker that may run this main context
    EvtRecorder fileRecorder;
    char16_t recordPath[260] = {};
};

constexpr u32 EvtMaxWaitMs = 600000;

EvtContext& EvtCurrent();                   // the calling thread must be running a context
// `origin` is a combination of EvtFromRecording and EvtLive.
void EvtDeliver(EvtContext& context, u32 type, u32 size, const void* data, u32 origin);
constexpr bool EvtNewEvents = false, EvtRecordedEvents = true;
void EvtDeliverQueue(EvtContext& context, bool fromRecording);
void EvtReplayFrame(EvtContext& context);
void EvtSetFastReplay(EvtContext& context);

// Handlers and timers
void EvtDispatch(EvtHandlerList* lists, u32 origin, u32 type, u32 size, const void* data, void* extra);
void EvtHandlersClear(EvtHandlerList* lists);
void EvtTimersRun(EvtTimerQueue& timers, u32 clock);
bool EvtTimersNextDue(const EvtTimerQueue& timers, u32& due);

// Window input
struct OsInputRecord;
void EvtOsReset();                          // clears all pressed keys and buttons, and the screen size
void EvtOsPump(EvtQueue& input);
void EvtOsTranslate(const OsInputRecord& record, EvtQueue& input);
void EvtOsTrackDelivered(u32 type, const void* data);
void EvtOsBeginCapture(u32 button, EvtQueue& input);
void EvtOsEndCapture(EvtQueue& input);
