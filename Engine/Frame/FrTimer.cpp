#include "Engine/Frame/FrInternal.h"

#include "Base/rtl/Pool.h"

#include <cmath>
#include <limits>

namespace {

struct Timers {
    TList<CFrame, &CFrame::timerLink> frames;       // in the order in which they last started one
    TPool<FrameTimerNode> nodes;
    u32 tick = 0;
    struct { HFrame frame; u32 timer; f32 late; } due = {};     // whose message is under way
};
Timers& State() {
    static Timers timers;
    return timers;
}

// A cursor marks how far the tick has come in a frame's list; it never expires.
bool IsCursor(const FrameTimerNode& node) { return std::isinf(node.period); }

void Advance(CFrame& frame, f32 seconds, u32 tick) {
    FrameTimerNode cursor{0, std::numeric_limits<f32>::infinity(), 0, 0};
    frame.timers.AddHead(&cursor);
    while (FrameTimerNode* node = frame.timers.Next(&cursor)) {
        frame.timers.InsertNode(&cursor, ListInsert::After, node);
        if (node->started == tick)          // begins to run with the next tick
            continue;
        node->elapsed += seconds;
        if (node->elapsed < node->period)
            continue;
        FrameTimerMsg msg{node->id, node->elapsed};
        State().due = {frame.id, node->id, node->elapsed - node->period};
        State().nodes.Free(node);
        FrSend(frame, FRAME_MSG_TIMER, &msg);
        State().due = {};
        if (!FrAlive(frame))
            return;
    }
    cursor.link.Unlink();
    if (frame.timers.IsEmpty())
        frame.timerLink.Unlink();
}

}  // namespace

void FrTimersTick(f32 seconds) {
    Timers& state = State();
    u32 tick = ++state.tick;
    // Frames that start a timer meanwhile go to the end of the list; what they started waits for the next tick.
    std::vector<HFrame> frames;
    for (const CFrame& frame : state.frames)
        frames.push_back(frame.id);
    for (HFrame id : frames)
        if (CFrame* frame = FrFind(id); frame && frame->timerLink.IsLinked())
            Advance(*frame, seconds, tick);
}

void FrTimersDestroyed(CFrame& frame) {
    while (FrameTimerNode* node = frame.timers.Head()) {
        node->link.Unlink();
        if (!IsCursor(*node))
            State().nodes.Free(node);
    }
    frame.timerLink.Unlink();
}

void FrameSetTimer(HFrame id, u32 timer, f32 seconds) {
    ASSERT(seconds >= 0 && std::isfinite(seconds));
    FrameKillTimer(id, timer);
    CFrame& frame = FrGet(id);
    Timers& state = State();
    // One that sets itself again keeps its pace at any frame rate. After a long frame it only begins anew.
    constexpr f32 longFrame = 0.25f;
    if (state.due.frame == id && state.due.timer == timer && state.due.late < longFrame)
        seconds = std::max(seconds - state.due.late, 0.0f);
    FrameTimerNode* node = state.nodes.Alloc(timer, seconds, 0.0f, state.tick);
    frame.timers.AddTail(node);
    state.frames.AddTail(&frame);
}

void FrameKillTimer(HFrame id, u32 timer) {
    CFrame& frame = FrGet(id);
    for (FrameTimerNode& node : frame.timers)
        if (node.id == timer && !IsCursor(node))
            State().nodes.Free(&node);
    if (frame.timers.IsEmpty())
        frame.timerLink.Unlink();
}
