#include "Ui/Controls/UiFrameQueue.h"
#include "Base/Platform/Pr.h"
#include "Engine/Controls/CtlMsg.h"
#include "Engine/Frame/FrInput.h"
#include "Ui/UiCtlHelpers.h"

#include <map>

namespace {

// Returns the frame and, if the sender has passed a variable, stores it there, too.
intptr_t ReturnFrame(FrameArg result, HFrame frame) {
    if (result)
        result.Ref<HFrame>() = frame;
    return frame;
}

// Returns the distance between a child and the near edge (left or bottom) of its container. `edges` are the edges that
// the child is aligned to.
f32 GetOffset(f32 freeSpace, u32 edges, u32 nearEdge, u32 farEdge) {
    if (edges & nearEdge)
        return 0;
    return edges & farEdge ? freeSpace : freeSpace / 2;
}

// Aligns each child to the given edges of the container. If neither the left nor the right edge is given, the child is
// centred horizontally. The same applies vertically.
void PlaceChildren(HFrame container, u32 edges, FrameSize available) {
    CtlForEachChild(container, [&](HFrame child) {
        const FrameSize size = FrameGetDesiredSize(child, {available.width, 0});    // as high as the text needs
        const f32 x = GetOffset(available.width - size.width, edges, FRAME_EDGE_LEFT, FRAME_EDGE_RIGHT);
        const f32 y = GetOffset(available.height - size.height, edges, FRAME_EDGE_BOTTOM, FRAME_EDGE_TOP);
        FrameSetRect(child, {x, y}, size);
    });
}

// All queues of the screen. A child's user data is its arrival number, or UI_QUEUE_NOT_WAITING.
struct Queues {
    std::multimap<u32, HFrame, std::greater<>> byPriority;
    HFrame shownChild = 0;
    u32 nextArrival = 0;
};
Queues s_queues;

u32 GetArrival(HFrame child) { return FrameGetUserData(child).U32(); }
bool IsWaiting(HFrame child) { return GetArrival(child) != UI_QUEUE_NOT_WAITING; }

HFrame FindNextWaiting(HFrame queue, HFrame previous) {
    HFrame child = previous ? FrameGetRelative(queue, FRAME_NEXT, previous) : FrameGetRelative(queue, FRAME_FIRST);
    while (child && (!IsWaiting(child) || FrameIsDestroying(child)))
        child = FrameGetRelative(queue, FRAME_NEXT, child);
    return child;
}

// Ignores children that have been shown already, even if they are still fading out.
HFrame FindWaiting(HFrame queue, u32 id) {
    HFrame child = FindNextWaiting(queue, 0);
    while (child && FrameGetChildId(child) != id)
        child = FindNextWaiting(queue, child);
    return child;
}

// Returns the child to show next, or 0. Only the queues with the highest priority that has waiting children are
// considered. Of their first waiting children, the one that arrived first is next.
HFrame FindNext() {
    HFrame best = 0;
    u32 bestPriority = 0;
    for (const auto& [priority, queue] : s_queues.byPriority) {
        const bool isLowerPriority = best && priority != bestPriority;
        if (isLowerPriority)
            break;
        if (FrameIsDestroying(queue) || !FrameIsShown(queue))
            continue;
        HFrame first = FindNextWaiting(queue, 0);
        if (!first)
            continue;
        if (!best || GetArrival(first) < GetArrival(best)) {
            best = first;
            bestPriority = priority;
        }
    }
    return best;
}

void ShowNext() {
    const HFrame child = FindNext();
    s_queues.shownChild = child;
    if (!child)
        return;
    HFrame queue = FrameGetParent(child);
    FrameShow(child, true);
    FrameUpdateSize(queue);
    FrameInvalidateLayout(queue);
    NotifyWindows(UI_MSG_QUEUED_FRAME_SHOWN, true);
    // The handlers of the event may already have closed it.
    if (s_queues.shownChild == child)
        FrameSendMessage(child, UI_QUEUE_CHILD_SHOWN);
}

void HideChild(HFrame child) {
    FrameShow(child, false);
    NotifyWindows(UI_MSG_QUEUED_FRAME_SHOWN, false);
}

// Adds a child at the end of its queue, and shows it if no other one is visible.
void AddToQueue(HFrame child) {
    FrameSetUserData(child, s_queues.nextArrival);
    s_queues.nextArrival = (s_queues.nextArrival + 1) % UI_QUEUE_NOT_WAITING;
    FrameSetSiblingPosition(child, FRAME_BEFORE, 0);
    if (!s_queues.shownChild)
        ShowNext();
}

enum class Removal { Hide, KeepVisible };
// Called when a child no longer waits or is no longer needed. If it was the shown one, shows the next one.
void RemoveFromQueue(HFrame child, Removal removal) {
    FrameSetUserData(child, UI_QUEUE_NOT_WAITING);
    if (removal == Removal::Hide && FrameIsShown(child))
        HideChild(child);
    if (s_queues.shownChild == child)
        ShowNext();
}

// Creates a hidden child at the end of the queue. It is shown at once if no queue is showing a child. If this queue is
// showing one, notifies it that another child is waiting. Returns 0 if the new child no longer exists.
HFrame CreateChild(HFrame queue, UiContainerChild record) {
    record.style |= FRAME_STYLE_HIDDEN;
    const HFrame child = HFrame(FrameSendMessage(queue, UI_CONTAINER_ADD, &record));
    if (!FrameIsValid(child))
        return 0;
    // This can be the new child itself, if it joined the queue during its creation (UI_QUEUE_NOTIFY_JOIN).
    const HFrame shownChild = s_queues.shownChild;
    const bool wantsToWait = IsWaiting(child);        // false if it has set UI_QUEUE_NOT_WAITING
    if (wantsToWait)
        AddToQueue(child);
    const bool followsShownChild = shownChild && shownChild != child && FrameGetParent(shownChild) == queue;
    if (followsShownChild)
        FrameSendMessage(shownChild, UI_QUEUE_CHILD_FOLLOWED);
    return child;
}

// Removes a child that the queue's owner no longer needs. If it is shown, it may choose to stay visible.
void RemoveChild(HFrame child) {
    if (!FrameIsShown(child))
        return FrameDestroy(child);
    u32 shouldHide = 1;
    FrameSendMessage(child, UI_QUEUE_CHILD_QUERY_HIDE, {}, &shouldHide);
    if (FrameIsValid(child))
        RemoveFromQueue(child, shouldHide ? Removal::Hide : Removal::KeepVisible);
}

bool HasOtherChild(HFrame queue, HFrame child) {
    return FrameGetRelative(queue, FRAME_FIRST) != child || FrameGetRelative(queue, FRAME_LAST) != child;
}

void OnChildDestroying(const FrameMsg& msg, HFrame child) {
    RemoveFromQueue(child, Removal::Hide);
    const bool mayEnd = msg.style & UI_QUEUE_ENDS_EMPTY && !FrameIsDestroying(msg.frame);
    if (mayEnd && !HasOtherChild(msg.frame, child))
        FrameDestroy(msg.frame);
}

// Handles the notifications of a queue's children. For UI_QUEUE_NOTIFY_IS_SHOWN and UI_QUEUE_NOTIFY_IS_FOLLOWED, the
// result is the answer.
intptr_t OnChildNotify(const FrameMsg& msg, const FrameNotify& notify) {
    const HFrame child = notify.frame;
    switch (notify.code) {
    case FRAME_NOTIFY_DESTROYING: OnChildDestroying(msg, child); break;
    case UI_QUEUE_NOTIFY_DONE: RemoveFromQueue(child, Removal::Hide); break;
    case UI_QUEUE_NOTIFY_LEAVE: RemoveFromQueue(child, Removal::KeepVisible); break;
    case UI_QUEUE_NOTIFY_HIDE: HideChild(child); break;
    case UI_QUEUE_NOTIFY_JOIN:
        if (child != s_queues.shownChild && !IsWaiting(child))
            AddToQueue(child);
        break;
    case UI_QUEUE_NOTIFY_IS_SHOWN: return child == s_queues.shownChild;
    case UI_QUEUE_NOTIFY_IS_FOLLOWED: return FindNextWaiting(msg.frame, child) != 0;
    }
    return 0;
}

void AddQueue(HFrame queue, u32 priority) {
    if (s_queues.byPriority.empty())
        s_queues = {};                                // discards what earlier queues have left
    s_queues.byPriority.emplace(priority, queue);
}
void RemoveQueue(HFrame queue) {
    std::erase_if(s_queues.byPriority, [&](const auto& entry) { return entry.second == queue; });
    const HFrame shownChild = s_queues.shownChild;
    if (!shownChild)
        return;
    // If the shown child belongs to this queue, it is already gone, or will be destroyed with the queue.
    if (!FrameIsValid(shownChild) || FrameGetParent(shownChild) == queue)
        ShowNext();
}

}  // namespace

// A container's instance pointer stores which edges of the screen are nearest to it.
static u32 GetContainerEdges(const FrameMsg& msg) { return u32(uintptr_t(*msg.instance)); }
static void SetContainerEdges(const FrameMsg& msg, u32 edges) {
    if (edges == GetContainerEdges(msg))
        return;
    *msg.instance = reinterpret_cast<void*>(uintptr_t(edges));
    FrameInvalidateLayout(msg.frame);
}
static HFrame AddToContainer(HFrame container, const UiContainerChild& child) {
    FrameInvalidateLayout(container);
    return FrameCreate(container, child.style | UI_STYLE_RESIZE_PARENT, child.childId, child.procedure, child.param);
}

// Aligns the children to the edges of the screen that are nearest to the container (see PrComputeAnchorFlags).
intptr_t UiPlacementContainerProc(const FrameMsg& msg, FrameArg a, FrameArg b) {
    switch (msg.message) {
    case FRAME_MSG_CREATE: UiIgnoreMouse(msg.frame); break;
    case FRAME_MSG_PLACED: {
        const auto& placed = a.Ref<FramePlacedMsg>();
        SetContainerEdges(msg, PrComputeAnchorFlags(placed.x, placed.y, placed.width, placed.height,
                                                    placed.parentWidth, placed.parentHeight));
        break;
    }
    case FRAME_MSG_CLIENT_SIZE:
        PlaceChildren(msg.frame, GetContainerEdges(msg), a.Ref<FrameClientSizeMsg>().Size());
        break;
    case FRAME_MSG_MEASURE: *a.Ref<FrameMeasureMsg>().size = a.Ref<FrameMeasureMsg>().Available(); break;
    case UI_CONTAINER_ADD: return ReturnFrame(b, AddToContainer(msg.frame, a.Ref<const UiContainerChild>()));
    case UI_CONTAINER_REMOVE: FrameDestroy(FrameGetChild(msg.frame, a.U32())); break;
    case UI_CONTAINER_GET: return ReturnFrame(b, FrameGetChild(msg.frame, a.U32()));
    }
    return 0;
}

// A container that shows one child at a time. Of all queues on the screen, only one shows a child. Create parameter:
// the queue's priority.
intptr_t UiFrameQueueProc(const FrameMsg& msg, FrameArg a, FrameArg b) {
    if (UiCtlAnswerBase(msg, a, UiPlacementContainerProc))
        return 0;
    switch (msg.message) {
    case FRAME_MSG_CREATE: AddQueue(msg.frame, a.Ref<FrameArg>().U32()); break;
    case FRAME_MSG_DESTROY: RemoveQueue(msg.frame); break;
    case FRAME_MSG_CHILD_NOTIFY: return OnChildNotify(msg, a.Ref<FrameNotify>());
    case FRAME_MSG_SHOW:
        if (a && !s_queues.shownChild)
            ShowNext();
        break;
    case UI_QUEUE_CLEAR:
        // Prevents children from being shown while the ones before them are destroyed.
        CtlForEachChild(msg.frame, [](HFrame child) { FrameSetUserData(child, UI_QUEUE_NOT_WAITING); });
        FrameDestroyChildren(msg.frame);
        return 0;
    case UI_QUEUE_REMOVE:
        if (HFrame child = FindWaiting(msg.frame, a.U32()))
            RemoveChild(child);
        return 0;
    case UI_QUEUE_ADD: return ReturnFrame(b, CreateChild(msg.frame, a.Ref<const UiContainerChild>()));
    case UI_QUEUE_GET: return ReturnFrame(b, FindWaiting(msg.frame, a.U32()));
    }
    return FrameDefaultProc(msg, a, b);
}
