#include "Engine/Frame/FrInternal.h"

namespace {

struct Tree {
    THash<CFrame, &CFrame::idKey, &CFrame::idLink> byId{1 << 16};
    THash<CFrame, &CFrame::nameKey, &CFrame::nameLink> byName{1 << 16};
    FrameWindowList windows;                // from the bottom one to the active one
};
Tree& State() {
    static Tree tree;
    return tree;
}

void InsertByPriority(CFrame& frame) {
    auto& siblings = frame.parent->priorityChildren;
    frame.priorityLink.Unlink();
    // Start at the end, because most new children have the same priority as the last one.
    CFrame* previous = siblings.Tail();
    while (previous && previous->priority > frame.priority)
        previous = siblings.Prev(previous);
    if (previous)
        siblings.InsertNode(&frame, ListInsert::After, previous);
    else
        siblings.AddHead(&frame);
}

// The tooltip stays above all windows, and the frame attached to the cursor just below it.
bool StaysOnTop(const CFrame& window) { return FrIsTip(window) || FrCursorIsAttached(window); }

void RaiseTip(CFrame& tip) {
    FrameWindowList& windows = State().windows;
    CFrame* top = windows.Tail();
    if (top == &tip)
        return;
    windows.InsertNode(&tip, ListInsert::After, top);
    FrOrderInvalidate();
}

// Called when the attached frame is activated. It belongs just below the tooltip, so this exchanges the top two
// windows, unless the attached frame is already the lower one of them. This assumes that there is a tooltip.
void RaiseAttached(const CFrame& attached) {
    FrameWindowList& windows = State().windows;
    CFrame* top = windows.Tail();
    CFrame* below = top ? windows.Prev(top) : nullptr;
    if (!below || below == &attached)
        return;
    windows.InsertNode(below, ListInsert::After, top);
    FrOrderInvalidate();
}

// Moves the window above the others, except those that stay on top.
void RaiseNormal(CFrame& window) {
    FrameWindowList& windows = State().windows;
    CFrame* highest = windows.Tail();       // of the other windows
    while (highest && (highest == &window || StaysOnTop(*highest)))
        highest = windows.Prev(highest);
    if (!highest)
        return;
    windows.InsertNode(&window, ListInsert::After, highest);
    FrOrderInvalidate();
}

void Raise(CFrame& window) {
    if (FrIsTip(window))
        RaiseTip(window);
    else if (FrCursorIsAttached(window))
        RaiseAttached(window);
    else
        RaiseNormal(window);
}

// Deactivates the active window and makes this one active, if it is open.
void ActivateWindow(CFrame* window) {
    FrameWindowList& windows = State().windows;
    if (CFrame* active = windows.Tail())
        FrSend(*active, FRAME_MSG_ACTIVATE, 0);
    if (!window || !window->windowLink.IsLinked())
        return;
    Raise(*window);
    FrSend(*window, FRAME_MSG_ACTIVATE, 1);
}

}  // namespace

FrameWindowList& FrGetWindows() { return State().windows; }

void FrRelationAdd(CFrame& frame, CFrame* parent, const char16_t* name) {
    Tree& tree = State();
    ASSERT(parent || tree.byId.IsEmpty());          // there is one root
    frame.parent = parent;
    frame.idKey = {parent, frame.childId};
    frame.nameKey = {parent, name ? StrHashIW(name) : 0};
    frame.name = name ? name : u"";
    if (parent) {
        parent->children.AddTail(&frame);
        InsertByPriority(frame);
    }
    tree.byId.Add(&frame);
    // If several children have the same name, only the first one can be found by it.
    if (name && !tree.byName.Find(frame.nameKey))
        tree.byName.Add(&frame);
}

void FrRelationRemove(CFrame& frame) {
    ASSERT(frame.children.IsEmpty() && frame.priorityChildren.IsEmpty());
    frame.idLink.Unlink();
    frame.nameLink.Unlink();
    frame.createdLink.Unlink();
    frame.priorityLink.Unlink();
}

// A new window is active immediately. It isn't notified, because its procedures haven't been created yet.
void FrAddWindow(CFrame& frame) {
    State().windows.AddTail(&frame);
    Raise(frame);
    FrOrderInvalidate();
}

void FrRemoveWindow(CFrame& frame) {
    if (!frame.windowLink.IsLinked())
        return;
    FrameWindowList& windows = State().windows;
    if (windows.Tail() == &frame)
        if (CFrame* below = windows.Prev(&frame))
            ActivateWindow(below);
    frame.windowLink.Unlink();
}

void FrActivate(CFrame& frame) {
    CFrame* window = &frame;
    while (window->parent && !(window->style & FRAME_STYLE_WINDOW))
        window = window->parent;
    ActivateWindow(window);
}

void FrameActivate(HFrame frame) { FrActivate(FrGet(frame)); }

bool FrIsEnabledInTree(const CFrame& frame) {
    for (const CFrame* ancestor = &frame; ancestor; ancestor = ancestor->parent) {
        if (ancestor->flags & FR_DISABLED)
            return false;
        if (ancestor->style & FRAME_STYLE_WINDOW)
            break;
    }
    return true;
}

bool FrIsVisible(const CFrame& frame) {
    for (const CFrame* ancestor = &frame; ancestor; ancestor = ancestor->parent)
        if (ancestor->flags & FR_HIDE_MASK)
            return false;
    return true;
}

bool FrContains(const CFrame& frame, const CFrame* other) {
    while (other && other != &frame)
        other = other->parent;
    return other;
}

CFrame* FrFindChildByName(const CFrame& parent, u32 nameHash) { return State().byName.Find({&parent, nameHash}); }
CFrame* FrFindChildById(const CFrame& parent, u32 childId) { return State().byId.Find({&parent, childId}); }

bool FrameIsEnabledInTree(HFrame frame) { return FrIsEnabledInTree(FrGet(frame)); }
bool FrameIsVisible(HFrame frame) { return FrIsVisible(FrGet(frame)); }
u32 FrameGetChildId(HFrame frame) { return FrGet(frame).childId; }

HFrame FrameGetChild(HFrame parent, u32 childId) {
    CFrame* child = FrFindChildById(FrGetOrRoot(parent), childId);
    return child ? child->id : 0;
}

HFrame FrameGetParent(HFrame frame) {
    CFrame* parent = FrGet(frame).parent;
    return parent ? parent->id : 0;
}

HFrame FrameGetRelative(HFrame id, u32 relation, HFrame referenceId) {
    CFrame& frame = FrGetOrRoot(id);
    auto getReference = [&] {
        CFrame& child = FrGet(referenceId);
        ASSERT(child.parent == &frame);
        return &child;
    };
    CFrame* found = nullptr;
    switch (relation) {
    case FRAME_FIRST_BY_PRIORITY: found = frame.priorityChildren.Head(); break;
    case FRAME_FIRST: found = frame.children.Head(); break;
    case FRAME_NEXT_BY_PRIORITY: found = frame.priorityChildren.Next(getReference()); break;
    case FRAME_LAST: found = frame.children.Tail(); break;
    case FRAME_PREV_BY_PRIORITY: found = frame.priorityChildren.Prev(getReference()); break;
    case FRAME_NEXT: found = frame.children.Next(getReference()); break;
    case FRAME_PREV: found = frame.children.Prev(getReference()); break;
    case FRAME_LAST_BY_PRIORITY: found = frame.priorityChildren.Tail(); break;
    default: FATAL("Unknown frame relation");
    }
    return found ? found->id : 0;
}

bool FrameContains(HFrame frame, HFrame other) {
    return frame && other && FrContains(FrGet(frame), &FrGet(other));
}

void FrameSetSiblingPosition(HFrame id, u32 mode, HFrame siblingId) {
    CFrame& frame = FrGet(id);
    CFrame* sibling = siblingId ? &FrGet(siblingId) : nullptr;
    ASSERT(frame.parent && sibling != &frame && (!sibling || sibling->parent == frame.parent));
    if (frame.isLeavingTree || (sibling && sibling->isLeavingTree))
        return;
    // Without a sibling, the frame becomes the first child (FRAME_AFTER) or the last one (FRAME_BEFORE).
    if (mode == FRAME_AFTER)
        frame.parent->children.InsertNode(&frame, ListInsert::After, sibling);
    else if (mode == FRAME_BEFORE)
        frame.parent->children.InsertNode(&frame, ListInsert::Before, sibling);
}

void FrameSetPriority(HFrame id, s32 priority) {
    CFrame& frame = FrGet(id);
    if (frame.priority == priority)
        return;
    frame.priority = priority;
    if (frame.parent && !frame.isLeavingTree)
        InsertByPriority(frame);
    FrOrderInvalidate();
}
