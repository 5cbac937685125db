#include "Engine/Frame/FrInternal.h"

#include "Base/rtl/Pool.h"

#include <cmath>
#include <limits>

namespace {

struct Timers {
    TList<CFrame, &CFrame::timerLink> frames;       // with timers, in the order in which they last set one
    TPool<FrameTimerNode> nodes;
    u32 tick = 0;
    struct { HFrame frameId; u32 timerId; f32 lateSeconds; } fired = {};    // the timer whose message is being handled
};
Timers& State() {
    static Timers timers;
    return timers;
}

// A cursor marks the position of the current update in a frame's list. It never expires.
bool IsCursor(const FrameTimerNode& node) { return std::isinf(node.period); }

// Notifies the frame of its timers that have expired. Handlers may set and remove timers of the same frame.
void UpdateTimers(CFrame& frame, f32 seconds, u32 tick) {
    // Marks the position in the list. Because of its infinite period, it is never sent as a timer, even if a handler
    // starts another update.
    FrameTimerNode cursor{0, std::numeric_limits<f32>::infinity(), 0, 0};
    frame.timers.AddHead(&cursor);
    while (FrameTimerNode* node = frame.timers.Next(&cursor)) {
        frame.timers.InsertNode(&cursor, ListInsert::After, node);
        if (node->startTick == tick)        // starts to run in the next tick
            continue;
        node->elapsed += seconds;
        if (node->elapsed < node->period)
            continue;
        FrameTimerMsg msg{node->id, node->elapsed};
        State().fired = {frame.id, node->id, node->elapsed - node->period};
        State().nodes.Free(node);
        FrSend(frame, FRAME_MSG_TIMER, &msg);
        State().fired = {};
        if (!FrIsAlive(frame))              // then the cursor has been removed, too
            return;
    }
    cursor.link.Unlink();
    if (frame.timers.IsEmpty())
        frame.timerLink.Unlink();
}

}  // namespace

void FrTimersUpdate(f32 seconds) {
    Timers& state = State();
    u32 tick = ++state.tick;
    // Copy the list: frames that set a timer during this update move to its end. New timers start in the next tick.
    std::vector<HFrame> frames;
    for (const CFrame& frame : state.frames)
        frames.push_back(frame.id);
    for (HFrame id : frames)
        if (CFrame* frame = FrFind(id); frame && frame->timerLink.IsLinked())
            UpdateTimers(*frame, seconds, tick);
}

void FrTimersOnDestroyed(CFrame& frame) {
    while (FrameTimerNode* node = frame.timers.Head()) {
        node->link.Unlink();
        if (!IsCursor(*node))
            State().nodes.Free(node);
    }
    frame.timerLink.Unlink();
}

void FrameSetTimer(HFrame id, u32 timerId, f32 seconds) {
    ASSERT(seconds >= 0 && std::isfinite(seconds));
    FrameKillTimer(id, timerId);
    CFrame& frame = FrGet(id);
    Timers& state = State();
    // If a timer's handler sets it again, subtract the time by which it was late. So repeated timers don't depend on
    // the frame rate. A long delay isn't corrected.
    constexpr f32 maxCorrection = 0.25f;
    if (state.fired.frameId == id && state.fired.timerId == timerId && state.fired.lateSeconds < maxCorrection)
        seconds = std::max(seconds - state.fired.lateSeconds, 0.0f);
    FrameTimerNode* node = state.nodes.Alloc(timerId, seconds, 0.0f, state.tick);
    frame.timers.AddTail(node);
    state.frames.AddTail(&frame);
}

void FrameKillTimer(HFrame id, u32 timerId) {
    CFrame& frame = FrGet(id);
    for (FrameTimerNode& node : frame.timers)
        if (node.id == timerId && !IsCursor(node))
            State().nodes.Free(&node);
    if (frame.timers.IsEmpty())
        frame.timerLink.Unlink();
}
