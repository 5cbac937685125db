#include "Engine/Frame/FrInternal.h"

#include "Base/rtl/Time.h"

#include <cmath>
#include <cstring>
#include <limits>

namespace {

struct Drag {
    CFrame* source = nullptr;               // null: none is under way
    u32 button = 0;
    u32 flags = 0;
    u32 kind = 0;
    void* payload = nullptr;
    std::vector<std::max_align_t> copy;     // of the payload
};

struct Click {                              // the last press
    HFrame frame = 0;                       // what it met
    u64 subject = 0;
    u32 ms = 0;                             // when it was made, which may be long before it is heard
    u32 countedMs = 0;                      // the same of the last one in its quick row that counted
};

struct Mouse {
    TList<FrameMousePress, &FrameMousePress::pressLink> presses;
    EvtMouse last = {EvtButtonNone, 0, 0, std::numeric_limits<f32>::infinity(), 0, 0, 0};
    bool outside = true;                    // the pointer has left the window
    bool findAgain = true;                  // what lies under the pointer may have changed
    u32 captured = 0;                       // bit n: button n is to tell motions until its release
    CFrame* pointed = nullptr;              // under the pointer with whatever part
    CFrame* over = nullptr;                 // under the pointer with its client area
    CFrame* dropTarget = nullptr;
    CFrame* popup = nullptr;
    HFrame hovered = 0;                     // under the pointer, whether it is enabled or not
    Click click;
    Drag drag;
    s32 answer = 0;                         // of the drop target, non-zero accepts
};
Mouse& State() {
    static Mouse mouse;
    return mouse;
}

constexpr s32 NOT_ASKED = -1;

constexpr u32 SEEING_MS = 225;              // the least that one needs; a brisk hand's next press comes later

// An event names the upper left corner of a pixel. What the pixel shows is decided in its middle.
Vec2 ScreenPoint(const EvtMouse& event) {
    FrameSize screen = FrameGetScreenSize(), pixel = FrScreenPixel();
    return {event.x * screen.width + pixel.width / 2, event.y * screen.height - pixel.height / 2};
}

Vec2 LocalPoint(const CFrame& frame, const EvtMouse& event) {
    Vec2 local = ScreenPoint(event) - frame.clientRect.Corner();
    if (!(frame.style & FRAME_STYLE_VIEW))
        return local;
    f32 width = frame.clientRect.Width(), height = frame.clientRect.Height();
    return {width ? local.x / width * 2 - 1 : 0, height ? local.y / height * 2 - 1 : 0};
}

// From the topmost frame down. The frames that are asked may change the order, so it is read anew for each.
CFrame* HitTest(u32 mask, const EvtMouse& event, s32& code) {
    code = FRAME_HIT_NOTHING;
    if (State().outside || std::isinf(event.x) || std::isinf(event.y))
        return nullptr;
    Vec2 point = ScreenPoint(event);
    const std::vector<CFrame*>& order = FrDrawOrder();
    for (size_t i = order.size(); i-- > 0;) {
        if (i >= order.size())
            continue;
        CFrame& frame = *order[i];
        if (!FrAlive(frame))
            continue;
        u32 style = frame.style;
        if ((frame.mouseFlags & mask) == mask) {
            code = FrHitTest(frame, point);
            if (code != FRAME_HIT_NOTHING && FrAlive(frame))
                return &frame;
            code = FRAME_HIT_NOTHING;
        }
        if (style & FRAME_STYLE_MODAL)
            break;
    }
    return nullptr;
}

CFrame* EnabledOrNone(CFrame* frame) { return frame && FrAlive(*frame) && FrIsEnabledInTree(*frame) ? frame : nullptr; }

intptr_t SendMouse(CFrame& frame, u32 message, const EvtMouse& event, bool inside) {
    Vec2 at = LocalPoint(frame, event);
    FrameMouseMsg msg{event.button, event.doubleClick & 1u, at.x, at.y, inside, frame.heldButtons, event.modifiers};
    return FrSend(frame, message, &msg);
}

// Passes a state that one frame has from its holder to another frame. False when somebody else decided meanwhile.
bool PassOn(CFrame* Mouse::*holder, CFrame* to, u32 flag, u32 message) {
    Mouse& mouse = State();
    if (CFrame* old = std::exchange(mouse.*holder, nullptr)) {
        FrFlagsChange(*old, 0, flag);
        FrSend(*old, message, 0);
    }
    if (mouse.*holder || (to && !FrAlive(*to)))
        return false;
    mouse.*holder = to;
    if (to) {
        FrFlagsChange(*to, flag, 0);
        FrSend(*to, message, 1);
    }
    return true;
}

void SetOver(CFrame* frame) {
    Mouse& mouse = State();
    if (mouse.over == frame)
        return;
    HFrame previous = mouse.over ? mouse.over->id : 0;
    if (!PassOn(&Mouse::over, frame, FR_MOUSE_OVER, FRAME_MSG_MOUSE_OVER))
        return;
    FrameMouseOverMsg msg{mouse.over ? mouse.over->id : 0, FrFind(previous) ? previous : 0};
    FrBroadcast(FRAME_MSG_MOUSE_OVER_CHANGED, &msg);
    FrCursorChoose(mouse.over);
}

void SetPointed(CFrame* frame, u32 modifiers) {
    State().pointed = frame;
    FrNonclientSetFrame(frame, modifiers);
}

void SetDropTarget(CFrame* frame) {
    if (State().dropTarget != frame)
        PassOn(&Mouse::dropTarget, frame, FR_DROP_TARGET, FRAME_MSG_DROP_TARGET);
}

void SendDrag(CFrame& frame, u32 message, const Drag& drag, const EvtMouse& event) {
    Mouse& mouse = State();
    Vec2 at = LocalPoint(frame, event);
    FrameDragMsg msg{at.x, at.y, drag.kind, drag.payload, &mouse.answer, mouse.answer, event.modifiers,
                     event.doubleClick & 1u};
    FrSend(frame, message, &msg);
}

// The drag is over before its source hears of it, so that what the source does then begins from a clean state.
void FinishDrag(const EvtMouse& event) {
    Mouse& mouse = State();
    Drag drag = std::exchange(mouse.drag, {});
    FrCursorDetach();
    if (FrAlive(*drag.source))
        SendDrag(*drag.source, FRAME_MSG_DRAG_END, drag, event);
    if (!mouse.drag.source)
        SetDropTarget(nullptr);
    mouse.findAgain = true;
}

void CancelDrag() {
    if (!State().drag.source)
        return;
    State().answer = 0;
    FinishDrag(State().last);
}

void DragStep(const EvtMouse& event) {
    Mouse& mouse = State();
    ASSERT(mouse.drag.source);
    if (!event.held)
        SetOver(mouse.drag.source);         // whose pointer it is, also after another button was pressed elsewhere
    s32 code;
    CFrame* found = HitTest(FRAME_MOUSE_DROP, event, code);
    FrTipSetCurrent(found);
    SetDropTarget(EnabledOrNone(found));
    mouse.answer = 0;
    if (mouse.dropTarget && mouse.drag.source)
        SendDrag(*mouse.dropTarget, FRAME_MSG_DRAG_OVER, mouse.drag, event);
    if (mouse.drag.source)
        SendDrag(*mouse.drag.source, FRAME_MSG_DRAG_MOVE, mouse.drag, event);
}

// An ordinary drag ends with the release of its button, a sticky one with its next press.
bool DragEnds(const EvtMouse& event) {
    const Drag& drag = State().drag;
    bool down = event.held & 1u << drag.button;
    return drag.source && down == bool(drag.flags & FRAME_DRAG_STICKY);
}

void Drop(const EvtMouse& event) {
    Mouse& mouse = State();
    mouse.answer = 0;
    if (mouse.dropTarget)
        SendDrag(*mouse.dropTarget, FRAME_MSG_DRAG_OVER, mouse.drag, event);
    if (mouse.answer && mouse.dropTarget && mouse.drag.source)
        SendDrag(*mouse.dropTarget, FRAME_MSG_DROP, mouse.drag, event);
    if (mouse.drag.source)
        FinishDrag(event);
}

// Each frame that holds a press of a held button, once.
std::vector<HFrame> PressHolders(u32 held) {
    std::vector<HFrame> frames;
    for (const FrameMousePress& press : State().presses)
        if (held & 1u << press.button && std::find(frames.begin(), frames.end(), press.frame->id) == frames.end())
            frames.push_back(press.frame->id);
    return frames;
}

void Release(FrameMousePress& press, const EvtMouse& event, bool inside) {
    CFrame& frame = *press.frame;
    ASSERT(frame.heldButtons & 1u << press.button);
    frame.heldButtons &= ~(1u << press.button);
    EvtMouse release = event;
    release.button = press.button;
    delete &press;
    if (FrAlive(frame))
        SendMouse(frame, FRAME_MSG_MOUSE_UP, release, inside);
}

// A frame that is disabled or destroyed lets go of everything.
void LetGo(CFrame& frame) {
    Mouse& mouse = State();
    while (FrameMousePress* press = frame.presses.Head())
        Release(*press, mouse.last, false);
    if (mouse.drag.source == &frame)
        CancelDrag();
    if (mouse.dropTarget == &frame)
        SetDropTarget(nullptr);
    if (mouse.over == &frame)
        SetOver(nullptr);
    if (mouse.pointed == &frame)
        SetPointed(nullptr, mouse.last.modifiers);
}

void Press(CFrame& frame, const EvtMouse& event) {
    auto* press = new FrameMousePress{event.button, &frame};
    State().presses.AddTail(press);
    frame.presses.AddTail(press);
    frame.heldButtons |= 1u << event.button;
    Vec2 at = LocalPoint(frame, event);
    FrameMouseMsg msg{event.button, event.doubleClick & 1u, at.x, at.y, 1, frame.heldButtons, event.modifiers};
    FrSend(frame, FRAME_MSG_MOUSE_DOWN, &msg);
    if (FrAlive(frame))
        FrNotifyParent(frame, FRAME_NOTIFY_MOUSE_DOWN, &msg);
}

bool IsButton(const CFrame* frame) { return frame && frame->pressRule == FRAME_DOUBLE_CLICKS_IGNORE; }

void Move(const EvtMouse& event, bool isMove) {
    Mouse& mouse = State();
    mouse.findAgain = false;
    if (mouse.drag.source) {
        DragStep(event);
        return;
    }
    s32 code;
    CFrame* found = HitTest(FRAME_MOUSE_HOVER, event, code);
    FrTipSetCurrent(found);
    const HFrame before = std::exchange(mouse.hovered, found ? found->id : 0);
    if (!isMove && IsButton(found) && found->id != before)
        found->shownMs = TimeGetMs();       // it has come there by itself
    found = EnabledOrNone(found);
    if (event.held) {
        for (HFrame id : PressHolders(event.held))
            if (CFrame* frame = FrFind(id))
                SendMouse(*frame, FRAME_MSG_MOUSE_MOVE, event, frame == found);
    } else {
        SetPointed(found, event.modifiers);
        SetOver(code == FRAME_HIT_CLIENT && mouse.pointed ? mouse.pointed : nullptr);
        if (mouse.over)
            SendMouse(*mouse.over, FRAME_MSG_MOUSE_MOVE, event, true);
    }
    if (mouse.pointed)
        FrNonclientMove(event, found == mouse.pointed ? code : FRAME_HIT_NOTHING);
}

u32 WhenPressed(const EvtMouse& event) { return TimeGetMs() - event.msAgo; }

// Whether a press is meant for what it meets. Many people double-click everything.
bool IsMeant(EvtMouse& event, const CFrame* found) {
    constexpr HFrame world = ~0u;           // with its names, which move under a double click
    Click& click = State().click;
    const u32 ms = WhenPressed(event);
    const HFrame met = !found ? 0 : found->mouseFlags & FRAME_MOUSE_WORLD ? world : found->id;
    const Click last = std::exchange(click, {met, found ? found->pressSubject : 0, ms, ms});
    const bool isQuick = s32(ms - last.ms) < s32(FrDoubleMs);
    if (IsButton(found) && isQuick && met == last.frame && s32(ms - last.countedMs) < s32(2 * FrDoubleMs)) {
        click.countedMs = last.countedMs;
        return false;
    }
    if (event.doubleClick && (met != last.frame || click.subject != last.subject)) {
        event.doubleClick = 0;
        if (isQuick)
            return false;
    }
    return !IsButton(found) || FrIsShownFor(SEEING_MS + event.msAgo, found);
}

// Who began on a name that stands before the world goes on in the world, which turns the camera with the second button,
// and runs with both.
void TakeOverPresses(CFrame& world) {
    CFrame& name = *State().over;
    while (FrameMousePress* press = name.presses.Head()) {
        press->frame = &world;
        world.presses.AddTail(press);
        world.heldButtons |= 1u << press->button;
    }
    name.heldButtons = 0;
    SetOver(&world);
}

bool IsExtraButton(u32 button) { return button == 3 || button == 4; }
EvtKey ExtraButtonKey(const EvtMouse& event) { return {event.button + EvtKeyExtraButton, 0, event.modifiers}; }

// Who runs or turns with a thumb button points and clicks meanwhile, as with any other key.
EvtMouse WithoutExtraButtons(EvtMouse event) {
    constexpr u32 extra = 1 << 3 | 1 << 4;
    event.held &= ~extra;
    return event;
}

// What a press outside of it closes.
void ClosePopup(const CFrame* found) {
    CFrame* popup = State().popup;
    if (popup && !(found && (FrContains(*popup, found) || found == popup->parent)))
        FrDestroy(*popup);
}

}  // namespace

void FrMouseOnMove(const EvtMouse& moved) {
    Mouse& mouse = State();
    const EvtMouse event = WithoutExtraButtons(moved);
    mouse.outside = false;
    const EvtMouse before = std::exchange(mouse.last, event);   // a drag that begins with this move looks there
    FrCursorMoved({event.x, event.y});
    Move(event, true);
    // The pointer is held only once the press has been heard. What it went until then, with slow pictures, counts too.
    if (event.held & mouse.captured) {
        EvtMouse motion = event;
        motion.x -= before.x;
        motion.y -= before.y;
        FrMouseOnRelative(motion);
    }
}

void FrMouseOnDown(const EvtMouse& down) {
    Mouse& mouse = State();
    EvtMouse event = WithoutExtraButtons(down);
    if (IsExtraButton(event.button)) {
        FrKeyOnDown(ExtraButtonKey(event));
        return;
    }
    mouse.outside = false;
    if (std::isfinite(event.x) && (event.x != mouse.last.x || event.y != mouse.last.y)) {
        EvtMouse move = event;                  // nobody has told where the pointer was before its first move
        move.held &= ~(1u << event.button);
        FrMouseOnMove(move);
    }
    if (DragEnds(event)) {
        mouse.click = {.ms = WhenPressed(event)};  // a double click is over with its first half
        Drop(event);
        return;
    }
    mouse.last.held = event.held;           // the hover may change again before the pointer moves
    s32 code;
    CFrame* found = HitTest(1u << event.button, event, code);
    if (!IsMeant(event, found))
        return;
    if (found && FrAlive(*found))
        FrActivate(*found);
    ClosePopup(found && FrAlive(*found) ? found : nullptr);
    if (event.held == 1u << event.button) {
        SetPointed(EnabledOrNone(found), event.modifiers);
        SetOver(code == FRAME_HIT_CLIENT ? mouse.pointed : nullptr);
    } else if (mouse.over && EnabledOrNone(found) && !(mouse.over->mouseFlags & 1u << event.button) &&
               mouse.over->mouseFlags & found->mouseFlags & FRAME_MOUSE_WORLD) {
        TakeOverPresses(*found);
    }
    if (mouse.over)
        Press(*mouse.over, event);
    if (mouse.pointed)
        FrNonclientDown(event, code);
}

void FrMouseOnUp(const EvtMouse& up) {
    Mouse& mouse = State();
    const EvtMouse event = WithoutExtraButtons(up);
    mouse.answer = 0;
    mouse.last.held = event.held;
    mouse.captured &= event.held;
    if (IsExtraButton(event.button)) {
        FrKeyOnUp(ExtraButtonKey(event));
        return;
    }
    if (DragEnds(event))
        Drop(event);
    s32 code;
    CFrame* found = HitTest(1u << event.button, event, code);
    if (mouse.pointed)
        FrNonclientUp(event, found == mouse.pointed ? code : FRAME_HIT_NOTHING);
    for (;;) {
        FrameMousePress* press = mouse.presses.Head();
        while (press && press->button != event.button)
            press = mouse.presses.Next(press);
        if (!press)
            break;
        Release(*press, event, press->frame == found);
    }
}

void FrMouseOnWheel(const EvtMouse& event) {
    State().outside = false;
    s32 code;
    CFrame* found = HitTest(FRAME_MOUSE_WHEEL, event, code);
    const CFrame* window = HitTest(FRAME_MOUSE_HOVER, event, code);
    while (window && !(window->style & FRAME_STYLE_WINDOW))
        window = window->parent;
    // What a window covers doesn't hear the wheel through it.
    const bool isCovered = found && window && !FrContains(*window, found) && FrDrawLevel(*window) > FrDrawLevel(*found);
    if (EnabledOrNone(found) && !isCovered)
        SendMouse(*found, FRAME_MSG_MOUSE_WHEEL, event, true);
}

void FrMouseOnRelative(const EvtMouse& event) {
    ASSERT(event.held);
    FrameSize screen = FrameGetScreenSize();
    Vec2 motion{event.x * screen.width, event.y * screen.height};
    for (HFrame id : PressHolders(event.held))
        if (CFrame* frame = FrFind(id)) {
            FrameMouseMsg msg{event.button, event.doubleClick & 1u, motion.x, motion.y, 1, frame->heldButtons,
                              event.modifiers};
            FrSend(*frame, FRAME_MSG_MOUSE_RELATIVE, &msg);
        }
}

void FrMouseOnLeave() {
    State().outside = State().findAgain = true;
    SetOver(nullptr);
    SetDropTarget(nullptr);
}

void FrMouseAskHover() { State().findAgain = true; }

void FrMouseRefresh() {
    if (State().findAgain)
        Move(EvtMouse(State().last), false);
}

bool FrMouseEscape() {
    Mouse& mouse = State();
    if (mouse.drag.source)
        CancelDrag();
    else if (mouse.popup)
        FrDestroy(*mouse.popup);
    else
        return false;
    return true;
}

void FrMouseCreated(CFrame& frame) {
    Mouse& mouse = State();
    mouse.findAgain = true;
    if (!(frame.style & FRAME_STYLE_POPUP))
        return;
    if (mouse.popup && !FrContains(*mouse.popup, &frame))
        FrDestroy(*mouse.popup);
    if (FrAlive(frame))
        mouse.popup = &frame;
}

void FrMouseFlagsChanged(CFrame& frame, u32 changed) {
    if (changed & FR_HIDE_MASK)
        State().findAgain = true;
    if (changed & frame.flags & FR_DISABLED)
        LetGo(frame);
}

void FrMouseDestroyed(CFrame& frame) {
    Mouse& mouse = State();
    mouse.findAgain = true;
    LetGo(frame);
    if (mouse.popup == &frame) {
        CFrame* outer = frame.parent;
        while (outer && !(FrAlive(*outer) && outer->style & FRAME_STYLE_POPUP))
            outer = outer->parent;
        mouse.popup = outer;
    }
}

void FrMouseShutdown() {
    ASSERT(State().presses.IsEmpty());
    State() = {};
}

u32 FrameSetMouseFlags(HFrame id, u32 set, u32 clear) {
    CFrame& frame = FrGet(id);
    return frame.mouseFlags = set | (frame.mouseFlags & ~clear);
}

void FrameSetDoubleClicks(HFrame id, FrameDoubleClicks rule, u64 subject) {
    CFrame& frame = FrGet(id);
    frame.pressRule = rule;
    if (std::exchange(frame.pressSubject, subject) != subject)
        frame.shownMs = TimeGetMs();
}

HFrame FrameGetUnderPointer() {
    s32 code;
    const CFrame* found = HitTest(FRAME_MOUSE_HOVER, State().last, code);
    return found ? found->id : 0;
}
HFrame FrameGetMouseOver() { return State().over ? State().over->id : 0; }

void FrameCaptureMouseButton(u32 button) {
    State().captured |= 1u << button;
    EvtCaptureMouseButton(button);
}

void FrameDragBegin(HFrame id, u32 button, u32 flags, u32 kind, const void* payload, size_t size) {
    CFrame& frame = FrGet(id);
    Drag drag{&frame, button, flags, kind, const_cast<void*>(payload)};
    if (size) {
        drag.copy.resize((size + sizeof(std::max_align_t) - 1) / sizeof(std::max_align_t));
        std::memcpy(drag.copy.data(), payload, size);
        drag.payload = drag.copy.data();
    }
    CancelDrag();
    if (!FrAlive(frame))
        return;
    Mouse& mouse = State();
    mouse.drag = std::move(drag);
    mouse.answer = NOT_ASKED;
    SetOver(&frame);
    if (mouse.drag.source)
        DragStep(EvtMouse(mouse.last));
}

void FrameDragCancel() { CancelDrag(); }
