#include "Ui/Controls/UiFrameQueue.h"
#include "Base/Platform/Pr.h"
#include "Engine/Controls/CtlMsg.h"
#include "Engine/Frame/FrInput.h"
#include "Ui/UiCtlHelpers.h"

#include <map>

namespace {

intptr_t AnswerFrame(FrameArg out, HFrame frame) {
    if (out)
        out.Ref<HFrame>() = frame;
    return frame;
}

void PlaceChildren(HFrame container, u32 edges, FrameSize room) {
    auto place = [&](f32 free, u32 nearEdge, u32 farEdge) {
        return edges & nearEdge ? 0 : edges & farEdge ? free : free / 2;
    };
    CtlForEachChild(container, [&](HFrame child) {
        const FrameSize size = FrameGetDesiredSize(child, {room.width, 0});     // no text is cut
        FrameSetRect(child, {place(room.width - size.width, FRAME_EDGE_LEFT, FRAME_EDGE_RIGHT),
                             place(room.height - size.height, FRAME_EDGE_BOTTOM, FRAME_EDGE_TOP)}, size);
    });
}

struct Queues {
    std::multimap<u32, HFrame, std::greater<>> byPriority;
    HFrame shown = 0;
    u32 arrivals = 0;
};
Queues s_queues;

u32 Arrival(HFrame child) { return FrameGetUserData(child).U32(); }
bool IsWaiting(HFrame child) { return Arrival(child) != UI_QUEUE_NOT_WAITING; }

HFrame NextWaiting(HFrame queue, HFrame after) {
    HFrame child = after ? FrameGetRelative(queue, FRAME_NEXT, after) : FrameGetRelative(queue, FRAME_FIRST);
    while (child && (!IsWaiting(child) || FrameIsDestroying(child)))
        child = FrameGetRelative(queue, FRAME_NEXT, child);
    return child;
}

// One that has had its turn no longer counts, though it may still fade.
HFrame FindWaiting(HFrame queue, u32 id) {
    HFrame child = NextWaiting(queue, 0);
    while (child && FrameGetChildId(child) != id)
        child = NextWaiting(queue, child);
    return child;
}

void ShowNext() {
    HFrame best = 0;
    u32 bestPriority = 0;
    for (const auto& [priority, queue] : s_queues.byPriority) {
        if (best && priority != bestPriority)
            break;
        HFrame first = FrameIsDestroying(queue) || !FrameIsShown(queue) ? 0 : NextWaiting(queue, 0);
        if (first && (!best || Arrival(first) < Arrival(best)))
            best = first, bestPriority = priority;
    }
    s_queues.shown = best;
    if (!best)
        return;
    HFrame queue = FrameGetParent(best);
    FrameShow(best, true);
    FrameUpdateSize(queue);
    FrameInvalidateLayout(queue);
    FrameBroadcastMessage(UI_MSG_QUEUED_FRAME_SHOWN, 1);
    if (s_queues.shown == best)
        FrameSendMessage(best, UI_QUEUE_CHILD_SHOWN);
}

void Hide(HFrame child) {
    FrameShow(child, false);
    FrameBroadcastMessage(UI_MSG_QUEUED_FRAME_SHOWN, 0);
}

void Join(HFrame child) {
    FrameSetUserData(child, s_queues.arrivals);
    s_queues.arrivals = (s_queues.arrivals + 1) % UI_QUEUE_NOT_WAITING;
    FrameSetSiblingPosition(child, FRAME_BEFORE, 0);
    if (!s_queues.shown)
        ShowNext();
}

void Leave(HFrame child, bool hide) {
    FrameSetUserData(child, UI_QUEUE_NOT_WAITING);
    if (hide && FrameIsShown(child))
        Hide(child);
    if (s_queues.shown == child)
        ShowNext();
}

HFrame Add(HFrame queue, UiContainerChild record) {
    record.style |= FRAME_STYLE_HIDDEN;
    const HFrame child = HFrame(FrameSendMessage(queue, UI_CONTAINER_ADD, &record));
    if (!FrameIsValid(child))
        return 0;
    const HFrame before = s_queues.shown;
    if (IsWaiting(child))
        Join(child);
    if (before && before != child && FrameGetParent(before) == queue)
        FrameSendMessage(before, UI_QUEUE_CHILD_FOLLOWED);
    return child;
}

void Remove(HFrame child) {
    if (!FrameIsShown(child))
        return FrameDestroy(child);
    u32 hide = 1;
    FrameSendMessage(child, UI_QUEUE_CHILD_QUERY_HIDE, {}, &hide);
    if (FrameIsValid(child))
        Leave(child, hide);
}

bool HasOtherChild(HFrame queue, HFrame child) {
    return FrameGetRelative(queue, FRAME_FIRST) != child || FrameGetRelative(queue, FRAME_LAST) != child;
}

intptr_t OnChildNotify(const FrameMsg& msg, const FrameNotify& notify) {
    const HFrame child = notify.frame;
    switch (notify.code) {
    case FRAME_NOTIFY_DESTROYING:
        Leave(child, true);
        if (msg.style & UI_QUEUE_ENDS_EMPTY && !FrameIsDestroying(msg.frame) && !HasOtherChild(msg.frame, child))
            FrameDestroy(msg.frame);
        break;
    case UI_QUEUE_NOTIFY_DONE: Leave(child, true); break;
    case UI_QUEUE_NOTIFY_LEAVE: Leave(child, false); break;
    case UI_QUEUE_NOTIFY_HIDE: Hide(child); break;
    case UI_QUEUE_NOTIFY_JOIN:
        if (child != s_queues.shown && !IsWaiting(child))
            Join(child);
        break;
    case UI_QUEUE_NOTIFY_IS_SHOWN: return child == s_queues.shown;
    case UI_QUEUE_NOTIFY_IS_FOLLOWED: return NextWaiting(msg.frame, child) != 0;
    }
    return 0;
}

}  // namespace

intptr_t UiPlacementContainerProc(const FrameMsg& msg, FrameArg a, FrameArg b) {
    switch (msg.message) {
    case FRAME_MSG_CREATE: FrameSetMouseFlags(msg.frame, 0, ~0u); break;
    case FRAME_MSG_PLACED: {
        const auto& p = a.Ref<FramePlacedMsg>();
        const uintptr_t edges = PrComputeAnchorFlags(p.x, p.y, p.width, p.height, p.parentWidth, p.parentHeight);
        if (std::exchange(*msg.instance, reinterpret_cast<void*>(edges)) != reinterpret_cast<void*>(edges))
            FrameInvalidateLayout(msg.frame);
        break;
    }
    case FRAME_MSG_CLIENT_SIZE:
        PlaceChildren(msg.frame, u32(uintptr_t(*msg.instance)), a.Ref<FrameClientSizeMsg>().Size());
        break;
    case FRAME_MSG_MEASURE: *a.Ref<FrameMeasureMsg>().size = a.Ref<FrameMeasureMsg>().Available(); break;
    case UI_CONTAINER_ADD: {
        const auto& child = a.Ref<const UiContainerChild>();
        FrameInvalidateLayout(msg.frame);
        return AnswerFrame(b, FrameCreate(msg.frame, child.style | UI_STYLE_SIZES, child.childId, child.procedure,
                                          child.param));
    }
    case UI_CONTAINER_REMOVE: FrameDestroy(FrameGetChild(msg.frame, a.U32())); break;
    case UI_CONTAINER_GET: return AnswerFrame(b, FrameGetChild(msg.frame, a.U32()));
    }
    return 0;
}

intptr_t UiFrameQueueProc(const FrameMsg& msg, FrameArg a, FrameArg b) {
    if (UiCtlAnswerBase(msg, a, UiPlacementContainerProc))
        return 0;
    switch (msg.message) {
    case FRAME_MSG_CREATE:
        if (s_queues.byPriority.empty())
            s_queues = {};
        s_queues.byPriority.emplace(a.Ref<FrameArg>().U32(), msg.frame);
        break;
    case FRAME_MSG_DESTROY:
        std::erase_if(s_queues.byPriority, [&](const auto& entry) { return entry.second == msg.frame; });
        if (s_queues.shown && (!FrameIsValid(s_queues.shown) || FrameGetParent(s_queues.shown) == msg.frame))
            ShowNext();
        break;
    case FRAME_MSG_CHILD_NOTIFY: return OnChildNotify(msg, a.Ref<FrameNotify>());
    case FRAME_MSG_SHOW:
        if (a && !s_queues.shown)
            ShowNext();
        break;
    case UI_QUEUE_CLEAR:
        // None of them is to come up while the one before it goes.
        CtlForEachChild(msg.frame, [](HFrame child) { FrameSetUserData(child, UI_QUEUE_NOT_WAITING); });
        FrameDestroyChildren(msg.frame);
        return 0;
    case UI_QUEUE_REMOVE:
        if (HFrame child = FindWaiting(msg.frame, a.U32()))
            Remove(child);
        return 0;
    case UI_QUEUE_ADD: return AnswerFrame(b, Add(msg.frame, a.Ref<const UiContainerChild>()));
    case UI_QUEUE_GET: return AnswerFrame(b, FindWaiting(msg.frame, a.U32()));
    }
    return FrameDefaultProc(msg, a, b);
}
