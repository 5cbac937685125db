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
    // Most children come with the priority of the last one.
    CFrame* before = siblings.Tail();
    while (before && before->priority > frame.priority)
        before = siblings.Prev(before);
    if (before)
        siblings.InsertNode(&frame, ListInsert::After, before);
    else
        siblings.AddHead(&frame);
}

// The tooltip stays above all windows, what follows the pointer right below it.
bool StaysOnTop(const CFrame& window) { return FrIsTip(window) || FrCursorIsAttached(window); }

void Raise(CFrame& window) {
    FrameWindowList& windows = State().windows;
    CFrame* place = windows.Tail();
    if (FrIsTip(window)) {
        if (place == &window)
            return;
    } else if (FrCursorIsAttached(window)) {
        CFrame* below = place ? windows.Prev(place) : nullptr;
        if (!below || below == &window)
            return;
        // The window just below the top one moves above it.
        windows.InsertNode(below, ListInsert::After, place);
        FrOrderInvalidate();
        return;
    } else {
        while (place && (place == &window || StaysOnTop(*place)))
            place = windows.Prev(place);
        if (!place)
            return;
    }
    windows.InsertNode(&window, ListInsert::After, place);
    FrOrderInvalidate();
}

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

FrameWindowList& FrWindows() { return State().windows; }

void FrRelationConstruct(CFrame& frame, CFrame* parent, const char16_t* name) {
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
    // Only the first child of a name can be found by it.
    if (name && !tree.byName.Find(frame.nameKey))
        tree.byName.Add(&frame);
}

void FrRelationDestroyed(CFrame& frame) {
    ASSERT(frame.children.IsEmpty() && frame.priorityChildren.IsEmpty());
    frame.idLink.Unlink();
    frame.nameLink.Unlink();
    frame.createdLink.Unlink();
    frame.priorityLink.Unlink();
}

// The new window is the active one at once. None of its procedures is live yet, so that nobody hears of it.
void FrWindowCreated(CFrame& frame) {
    State().windows.AddTail(&frame);
    Raise(frame);
    FrOrderInvalidate();
}

void FrWindowDestroyed(CFrame& frame) {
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
    for (const CFrame* at = &frame; at; at = at->parent) {
        if (at->flags & FR_DISABLED)
            return false;
        if (at->style & FRAME_STYLE_WINDOW)
            break;
    }
    return true;
}

bool FrIsVisible(const CFrame& frame) {
    for (const CFrame* at = &frame; at; at = at->parent)
        if (at->flags & FR_HIDE_MASK)
            return false;
    return true;
}

bool FrContains(const CFrame& frame, const CFrame* other) {
    while (other && other != &frame)
        other = other->parent;
    return other;
}

CFrame* FrChildByName(const CFrame& parent, u32 nameHash) { return State().byName.Find({&parent, nameHash}); }
CFrame* FrChildById(const CFrame& parent, u32 childId) { return State().byId.Find({&parent, childId}); }

bool FrameIsEnabledInTree(HFrame frame) { return FrIsEnabledInTree(FrGet(frame)); }
bool FrameIsVisible(HFrame frame) { return FrIsVisible(FrGet(frame)); }
u32 FrameGetChildId(HFrame frame) { return FrGet(frame).childId; }

HFrame FrameGetChild(HFrame parent, u32 childId) {
    CFrame* child = FrChildById(FrGetOrRoot(parent), childId);
    return child ? child->id : 0;
}

HFrame FrameGetParent(HFrame frame) {
    CFrame* parent = FrGet(frame).parent;
    return parent ? parent->id : 0;
}

HFrame FrameGetRelative(HFrame id, u32 relation, HFrame referenceId) {
    CFrame& frame = FrGetOrRoot(id);
    auto reference = [&] {
        CFrame& child = FrGet(referenceId);
        ASSERT(child.parent == &frame);
        return &child;
    };
    CFrame* found = nullptr;
    switch (relation) {
    case FRAME_FIRST_BY_PRIORITY: found = frame.priorityChildren.Head(); break;
    case FRAME_FIRST: found = frame.children.Head(); break;
    case FRAME_NEXT_BY_PRIORITY: found = frame.priorityChildren.Next(reference()); break;
    case FRAME_LAST: found = frame.children.Tail(); break;
    case FRAME_PREV_BY_PRIORITY: found = frame.priorityChildren.Prev(reference()); break;
    case FRAME_NEXT: found = frame.children.Next(reference()); break;
    case FRAME_PREV: found = frame.children.Prev(reference()); break;
    case FRAME_LAST_BY_PRIORITY: found = frame.priorityChildren.Tail(); break;
    default: FATAL("There is no such relation");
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
    if (frame.leavingTree || (sibling && sibling->leavingTree))
        return;
    if (mode == FRAME_BEHIND)
        frame.parent->children.InsertNode(&frame, ListInsert::After, sibling);
    else if (mode == FRAME_BEFORE)
        frame.parent->children.InsertNode(&frame, ListInsert::Before, sibling);
}

void FrameSetPriority(HFrame id, s32 priority) {
    CFrame& frame = FrGet(id);
    if (frame.priority == priority)
        return;
    frame.priority = priority;
    if (frame.parent && !frame.leavingTree)
        InsertByPriority(frame);
    FrOrderInvalidate();
}
