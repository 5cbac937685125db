#include "Engine/Frame/FrInternal.h"

#include "Base/rtl/Time.h"

#include <cmath>
#include <cstring>
#include <limits>

namespace {

struct Drag {
    CFrame* source = nullptr;               // null: nothing is dragged
    u32 button = 0;
    u32 flags = 0;
    u32 kind = 0;
    void* payload = nullptr;
    std::vector<std::max_align_t> payloadCopy;
};

struct Click {                              // the last press
    HFrame frame = 0;                       // that was hit
    u64 subject = 0;
    u32 pressedMs = 0;                      // when the button was pressed, which may be long before the event arrives
    u32 acceptedMs = 0;                     // pressedMs of the last press in a quick series that a button accepted
};

struct Mouse {
    TList<FrameMousePress, &FrameMousePress::pressLink> presses;
    EvtMouse lastEvent = {EvtButtonNone, 0, 0, std::numeric_limits<f32>::infinity(), 0, 0, 0};
    bool isOutside = true;                  // the pointer has left the window
    bool isHoverOutdated = true;            // the frame under the pointer may have changed
    u32 capturedButtons = 0;                // bit n: report motion as relative events until button n is released
    CFrame* pointedFrame = nullptr;         // enabled, under the pointer; stays the same while a button is held
    CFrame* mouseOver = nullptr;            // the same, but null if the pointer is on the frame's border or caption
    CFrame* dropTarget = nullptr;
    CFrame* popup = nullptr;
    HFrame hoveredId = 0;                   // always under the pointer, even if it is disabled or a button is held
    Click lastClick;
    Drag drag;
    s32 dropAnswer = 0;                     // of the drop target: 0 refuses the drop, other values accept it
};
Mouse& State() {
    static Mouse mouse;
    return mouse;
}

// Players need this long to notice a new button. An earlier press was meant for what was there before.
constexpr u32 NOTICE_MS = 225;

// Returns the centre of the event's pixel, which the renderer also uses to decide what the pixel shows. The event has
// the position of the pixel's upper left corner.
Vec2 GetScreenPoint(const EvtMouse& event) {
    FrameSize screen = FrameGetScreenSize(), pixel = FrGetScreenPixelSize();
    return {event.x * screen.width + pixel.width / 2, event.y * screen.height - pixel.height / 2};
}

Vec2 GetLocalPoint(const CFrame& frame, const EvtMouse& event) {
    Vec2 local = GetScreenPoint(event) - frame.clientRect.Corner();
    if (!(frame.style & FRAME_STYLE_VIEW))
        return local;
    f32 width = frame.clientRect.Width(), height = frame.clientRect.Height();
    return {width ? local.x / width * 2 - 1 : 0, height ? local.y / height * 2 - 1 : 0};
}

// Returns the topmost frame that accepts these events at this point, or null. `code` receives the hit code.
CFrame* FindFrameAt(u32 mouseFlags, const EvtMouse& event, s32& code) {
    code = FRAME_HIT_NOTHING;
    if (State().isOutside || std::isinf(event.x) || std::isinf(event.y))
        return nullptr;
    Vec2 point = GetScreenPoint(event);
    const std::vector<CFrame*>& order = FrGetDrawOrder();
    for (size_t i = order.size(); i-- > 0;) {
        if (i >= order.size())
            continue;               // a frame's procedure has changed the drawing order, which is shorter now
        CFrame& frame = *order[i];
        if (!FrIsAlive(frame))
            continue;
        u32 style = frame.style;    // the frame may be destroyed by the hit test
        if ((frame.mouseFlags & mouseFlags) == mouseFlags) {
            code = FrHitTest(frame, point);
            if (code != FRAME_HIT_NOTHING && FrIsAlive(frame))
                return &frame;
            code = FRAME_HIT_NOTHING;
        }
        if (style & FRAME_STYLE_MODAL)
            break;
    }
    return nullptr;
}

CFrame* GetIfEnabled(CFrame* frame) {
    return frame && FrIsAlive(*frame) && FrIsEnabledInTree(*frame) ? frame : nullptr;
}

intptr_t SendMouseMessage(CFrame& frame, u32 message, const EvtMouse& event, bool inside) {
    Vec2 localPoint = GetLocalPoint(frame, event);
    FrameMouseMsg msg{event.button, event.doubleClick & 1u, localPoint.x, localPoint.y, inside, frame.heldButtons,
                      event.modifiers};
    return FrSend(frame, message, &msg);
}

// Moves a state that only one frame can have (`mouseOver` or `dropTarget`) to another frame. Returns false if a message
// handler has given it to a third frame.
bool PassState(CFrame* Mouse::*holder, CFrame* newHolder, u32 flag, u32 message) {
    Mouse& mouse = State();
    if (CFrame* oldHolder = std::exchange(mouse.*holder, nullptr)) {
        FrChangeFlags(*oldHolder, 0, flag);
        FrSend(*oldHolder, message, 0);
    }
    if (mouse.*holder || (newHolder && !FrIsAlive(*newHolder)))
        return false;
    mouse.*holder = newHolder;
    if (newHolder) {
        FrChangeFlags(*newHolder, flag, 0);
        FrSend(*newHolder, message, 1);
    }
    return true;
}

void SetMouseOver(CFrame* frame) {
    Mouse& mouse = State();
    if (mouse.mouseOver == frame)
        return;
    HFrame previous = mouse.mouseOver ? mouse.mouseOver->id : 0;
    if (!PassState(&Mouse::mouseOver, frame, FR_MOUSE_OVER, FRAME_MSG_MOUSE_OVER))
        return;
    FrameMouseOverMsg msg{mouse.mouseOver ? mouse.mouseOver->id : 0, FrFind(previous) ? previous : 0};
    FrBroadcast(FRAME_MSG_MOUSE_OVER_CHANGED, &msg);
    FrCursorShowFor(mouse.mouseOver);
}

void SetPointedFrame(CFrame* frame, u32 modifiers) {
    State().pointedFrame = frame;
    FrNonclientSetFrame(frame, modifiers);
}

void SetDropTarget(CFrame* frame) {
    if (State().dropTarget != frame)
        PassState(&Mouse::dropTarget, frame, FR_DROP_TARGET, FRAME_MSG_DROP_TARGET);
}

void SendDragMessage(CFrame& frame, u32 message, const Drag& drag, const EvtMouse& event) {
    Mouse& mouse = State();
    Vec2 localPoint = GetLocalPoint(frame, event);
    FrameDragMsg msg{localPoint.x, localPoint.y, drag.kind, drag.payload, &mouse.dropAnswer, mouse.dropAnswer,
                     event.modifiers, event.doubleClick & 1u};
    FrSend(frame, message, &msg);
}

// The drag is cleared before its source is notified, so that the source can begin another one.
void FinishDrag(const EvtMouse& event) {
    Mouse& mouse = State();
    Drag drag = std::exchange(mouse.drag, {});
    FrCursorDetach();
    if (FrIsAlive(*drag.source))
        SendDragMessage(*drag.source, FRAME_MSG_DRAG_END, drag, event);
    if (!mouse.drag.source)
        SetDropTarget(nullptr);
    mouse.isHoverOutdated = true;
}

void CancelDrag() {
    if (!State().drag.source)
        return;
    State().dropAnswer = 0;
    FinishDrag(State().lastEvent);
}

// Finds the drop target under the pointer. Notifies it and the source of the drag.
void UpdateDrag(const EvtMouse& event) {
    Mouse& mouse = State();
    ASSERT(mouse.drag.source);
    // A sticky drag continues after its button is released, and its source remains `mouseOver`. If the player has
    // clicked another frame with another button, that frame is `mouseOver` now, so restore the source.
    if (!event.held)
        SetMouseOver(mouse.drag.source);
    s32 code;
    CFrame* hitFrame = FindFrameAt(FRAME_MOUSE_DROP, event, code);
    FrTipSetOwner(hitFrame);
    SetDropTarget(GetIfEnabled(hitFrame));
    mouse.dropAnswer = 0;                   // the target has to accept the drop each time
    // Message handlers can end the drag, so check that before each message.
    if (mouse.dropTarget && mouse.drag.source)
        SendDragMessage(*mouse.dropTarget, FRAME_MSG_DRAG_OVER, mouse.drag, event);
    if (mouse.drag.source)
        SendDragMessage(*mouse.drag.source, FRAME_MSG_DRAG_MOVE, mouse.drag, event);
}

// An ordinary drag ends with the release of its button, a sticky one with its next press.
bool IsDragEnding(const EvtMouse& event) {
    const Drag& drag = State().drag;
    bool isDown = event.held & 1u << drag.button;
    return drag.source && isDown == bool(drag.flags & FRAME_DRAG_STICKY);
}

// Drops the payload on the frame under the pointer if the frame accepts it, and ends the drag.
void Drop(const EvtMouse& event) {
    Mouse& mouse = State();
    mouse.dropAnswer = 0;
    if (mouse.dropTarget)
        SendDragMessage(*mouse.dropTarget, FRAME_MSG_DRAG_OVER, mouse.drag, event);
    if (mouse.dropAnswer && mouse.dropTarget && mouse.drag.source)
        SendDragMessage(*mouse.dropTarget, FRAME_MSG_DROP, mouse.drag, event);
    if (mouse.drag.source)
        FinishDrag(event);
}

// Returns the frames on which the held buttons were pressed, without duplicates.
std::vector<HFrame> GetPressedFrames(u32 held) {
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
    EvtMouse releaseEvent = event;
    releaseEvent.button = press.button;
    delete &press;
    if (FrIsAlive(frame))
        SendMouseMessage(frame, FRAME_MSG_MOUSE_UP, releaseEvent, inside);
}

// Releases all buttons that are held on the frame, as if the pointer had left it first. This isn't a click.
void CancelPresses(CFrame& frame) {
    while (FrameMousePress* press = frame.presses.Head())
        Release(*press, State().lastEvent, false);
}

// Ends everything that the mouse does with a frame that was disabled or destroyed.
void ReleaseFrame(CFrame& frame) {
    Mouse& mouse = State();
    CancelPresses(frame);
    if (mouse.drag.source == &frame)
        CancelDrag();
    if (mouse.dropTarget == &frame)
        SetDropTarget(nullptr);
    if (mouse.mouseOver == &frame)
        SetMouseOver(nullptr);
    if (mouse.pointedFrame == &frame)
        SetPointedFrame(nullptr, mouse.lastEvent.modifiers);
}

void Press(CFrame& frame, const EvtMouse& event) {
    auto* press = new FrameMousePress{event.button, &frame};
    State().presses.AddTail(press);
    frame.presses.AddTail(press);
    frame.heldButtons |= 1u << event.button;
    Vec2 localPoint = GetLocalPoint(frame, event);
    FrameMouseMsg msg{event.button, event.doubleClick & 1u, localPoint.x, localPoint.y, 1, frame.heldButtons,
                      event.modifiers};
    FrSend(frame, FRAME_MSG_MOUSE_DOWN, &msg);
    if (FrIsAlive(frame))
        FrNotifyParent(frame, FRAME_NOTIFY_MOUSE_DOWN, &msg);
}

bool IgnoresDoubleClicks(const CFrame* frame) { return frame && frame->doubleClicks == FRAME_DOUBLE_CLICKS_IGNORE; }

// Stores the frame under the pointer. If a button appears there while the pointer rests, it counts as just shown, even
// if it was visible somewhere else before: the player can't have noticed it yet (see AcceptPress).
void SetHoveredFrame(CFrame* frame, bool hasMoved) {
    const HFrame id = frame ? frame->id : 0;
    const bool hasChanged = id != State().hoveredId;
    State().hoveredId = id;
    if (!hasMoved && hasChanged && IgnoresDoubleClicks(frame))
        frame->shownSinceMs = TimeGetMs();
}

// While buttons are held, moves are sent to the frames on which they were pressed.
void SendMoveToPressedFrames(const EvtMouse& event, const CFrame* frameUnderPointer) {
    for (HFrame id : GetPressedFrames(event.held))
        if (CFrame* frame = FrFind(id))
            SendMouseMessage(*frame, FRAME_MSG_MOUSE_MOVE, event, frame == frameUnderPointer);
}

// Finds the frame under the pointer and notifies it or, while buttons are held, the frames on which they were pressed.
// `hasMoved` is false if only the frames have changed.
void UpdatePointer(const EvtMouse& event, bool hasMoved) {
    Mouse& mouse = State();
    mouse.isHoverOutdated = false;
    if (mouse.drag.source) {
        UpdateDrag(event);
        return;
    }
    s32 code;                               // the part of the frame that was hit
    CFrame* hitFrame = FindFrameAt(FRAME_MOUSE_HOVER, event, code);     // may be disabled
    FrTipSetOwner(hitFrame);
    SetHoveredFrame(hitFrame, hasMoved);
    // While no button is held, the enabled frame under the pointer becomes `pointedFrame` and, if the pointer is in its
    // client area, also `mouseOver`.
    CFrame* enabledFrame = GetIfEnabled(hitFrame);
    if (event.held) {
        SendMoveToPressedFrames(event, enabledFrame);
    } else {
        SetPointedFrame(enabledFrame, event.modifiers);
        SetMouseOver(code == FRAME_HIT_CLIENT ? mouse.pointedFrame : nullptr);
        if (mouse.mouseOver)
            SendMouseMessage(*mouse.mouseOver, FRAME_MSG_MOUSE_MOVE, event, true);
    }
    if (mouse.pointedFrame)
        FrNonclientOnMouseMove(event, enabledFrame == mouse.pointedFrame ? code : FRAME_HIT_NOTHING);
}

u32 GetPressTime(const EvtMouse& event) { return TimeGetMs() - event.msAgo; }

Click MakeClick(const EvtMouse& event, const CFrame* frame) {
    constexpr HFrame worldId = ~0u;         // also of the names in the world, which move during a double click
    const u32 pressedMs = GetPressTime(event);
    if (!frame)
        return {0, 0, pressedMs, pressedMs};
    const HFrame id = frame->mouseFlags & FRAME_MOUSE_WORLD ? worldId : frame->id;
    return {id, frame->clickSubject, pressedMs, pressedMs};
}

bool IsQuick(const Click& click, const Click& previous) {
    return s32(click.pressedMs - previous.pressedMs) < s32(FrDoubleClickMs);
}

// Returns true for the quick presses on a frame after the first one. In a long series of quick presses, some aren't
// counted as repeated, so that a button doesn't ignore them all.
bool IsRepeated(const Click& click, const Click& previous) {
    const bool wasJustAccepted = s32(click.pressedMs - previous.acceptedMs) < s32(2 * FrDoubleClickMs);
    return click.frame == previous.frame && IsQuick(click, previous) && wasJustAccepted;
}

// Returns true if the two presses hit different frames, or if the frame meant something else the first time (see
// FrameSetDoubleClicks).
bool HaveDifferentTargets(const Click& click, const Click& previous) {
    return click.frame != previous.frame || click.subject != previous.subject;
}

// Called for each press, which is stored for the next call. Many people double-click everything, so the second press
// can hit a frame that they didn't mean, for example if the first one has closed a window. Returns false if this is
// likely.
//
// The window system decides what a double click is (`event.doubleClick`), and may allow more time than IsQuick. If the
// two presses have different targets, a quick second one is ignored, and a slower one becomes a single click.
bool AcceptPress(EvtMouse& event, const CFrame* frame) {
    const Click previous = State().lastClick;
    Click& click = State().lastClick;
    click = MakeClick(event, frame);
    // The second press of a double click on the same on-screen button
    if (IgnoresDoubleClicks(frame) && IsRepeated(click, previous)) {
        click.acceptedMs = previous.acceptedMs;         // this press isn't accepted
        return false;
    }
    // For example, the first press has closed a window, and the second one hits the frame behind it.
    if (event.doubleClick && HaveDifferentTargets(click, previous)) {
        event.doubleClick = 0;
        if (IsQuick(click, previous))
            return false;
    }
    // The player can't have noticed a button that has just appeared.
    return !IgnoresDoubleClicks(frame) || FrWasShownFor(NOTICE_MS + event.msAgo, frame);
}

// Returns true if another button is already held on a name label in the 3D world, and `button` is one that only the
// world itself accepts.
bool IsMeantForWorld(CFrame* hitFrame, u32 button) {
    const CFrame* name = State().mouseOver;
    if (!name || !GetIfEnabled(hitFrame))
        return false;
    const bool areBothInWorld = name->mouseFlags & hitFrame->mouseFlags & FRAME_MOUSE_WORLD;
    return areBothInWorld && !(name->mouseFlags & 1u << button);
}

// Moves the presses on a name label to the world itself. This lets players turn the camera with the second button, or
// run with both buttons, even if the first press was on a name.
void MovePressesToWorld(CFrame& world) {
    CFrame& name = *State().mouseOver;
    while (FrameMousePress* press = name.presses.Head()) {
        press->frame = &world;
        world.presses.AddTail(press);
        world.heldButtons |= 1u << press->button;
    }
    name.heldButtons = 0;
    SetMouseOver(&world);
}

bool IsExtraButton(u32 button) { return button == 3 || button == 4; }
EvtKey GetExtraButtonKey(const EvtMouse& event) { return {event.button + EvtKeyExtraButton, 0, event.modifiers}; }

// The extra buttons are treated as keys, so that players can run or turn with them while they point and click.
EvtMouse WithoutExtraButtons(EvtMouse event) {
    constexpr u32 extraButtons = 1 << 3 | 1 << 4;
    event.held &= ~extraButtons;
    return event;
}

// Closes the open popup, unless the press hit the popup or its parent.
void ClosePopup(const CFrame* pressedFrame) {
    CFrame* popup = State().popup;
    if (popup && !(pressedFrame && (FrContains(*popup, pressedFrame) || pressedFrame == popup->parent)))
        FrDestroy(*popup);
}

// A press can be the first event after the pointer has moved. Sends the frames the missing move before the press.
void ReportMissedMove(const EvtMouse& press) {
    const EvtMouse& last = State().lastEvent;
    const bool hasMoved = press.x != last.x || press.y != last.y;
    if (!hasMoved || !std::isfinite(press.x))
        return;
    EvtMouse move = press;
    move.held &= ~(1u << press.button);
    FrMouseOnMove(move);
}

// Sets `mouseOver` to the frame that gets the press. The first button chooses the frame under the pointer. Further
// buttons go to the same frame, unless it is a name label in the 3D world and the press is meant for the world itself.
void ChoosePressedFrame(CFrame* hitFrame, s32 code, const EvtMouse& event) {
    const bool isFirstButton = event.held == 1u << event.button;
    if (isFirstButton) {
        SetPointedFrame(GetIfEnabled(hitFrame), event.modifiers);
        SetMouseOver(code == FRAME_HIT_CLIENT ? State().pointedFrame : nullptr);
    } else if (IsMeantForWorld(hitFrame, event.button)) {
        MovePressesToWorld(*hitFrame);
    }
}

}  // namespace

void FrMouseOnMove(const EvtMouse& rawEvent) {
    Mouse& mouse = State();
    const EvtMouse event = WithoutExtraButtons(rawEvent);
    mouse.isOutside = false;
    const EvtMouse previous = mouse.lastEvent;
    mouse.lastEvent = event;                // a drag that begins with this move needs it
    FrCursorOnPointerMoved({event.x, event.y});
    UpdatePointer(event, true);
    // Ordinary moves still arrive until the window system has locked the pointer for a captured button, which takes
    // longer at low frame rates. Report them as relative motion, too.
    if (event.held & mouse.capturedButtons) {
        EvtMouse motion = event;
        motion.x -= previous.x;
        motion.y -= previous.y;
        FrMouseOnRelative(motion);
    }
}

void FrMouseOnDown(const EvtMouse& rawEvent) {
    Mouse& mouse = State();
    EvtMouse event = WithoutExtraButtons(rawEvent);
    if (IsExtraButton(event.button)) {
        FrKeyOnDown(GetExtraButtonKey(event));
        return;
    }
    mouse.isOutside = false;
    ReportMissedMove(event);
    if (IsDragEnding(event)) {
        mouse.lastClick = {.pressedMs = GetPressTime(event)};  // if this is a double click, ignore its second press
        Drop(event);
        return;
    }
    mouse.lastEvent.held = event.held;      // the frame under the pointer may be updated before the pointer moves
    s32 code;
    CFrame* hitFrame = FindFrameAt(1u << event.button, event, code);
    if (!AcceptPress(event, hitFrame))
        return;
    if (hitFrame && FrIsAlive(*hitFrame))
        FrActivate(*hitFrame);
    ClosePopup(hitFrame && FrIsAlive(*hitFrame) ? hitFrame : nullptr);
    ChoosePressedFrame(hitFrame, code, event);
    if (mouse.mouseOver)
        Press(*mouse.mouseOver, event);
    if (mouse.pointedFrame)
        FrNonclientOnMouseDown(event, code);
}

static FrameMousePress* FindPress(u32 button) {
    auto& presses = State().presses;
    FrameMousePress* press = presses.Head();
    while (press && press->button != button)
        press = presses.Next(press);
    return press;
}

void FrMouseOnUp(const EvtMouse& rawEvent) {
    Mouse& mouse = State();
    const EvtMouse event = WithoutExtraButtons(rawEvent);
    mouse.lastEvent.held = event.held;
    mouse.capturedButtons &= event.held;
    if (IsExtraButton(event.button)) {
        FrKeyOnUp(GetExtraButtonKey(event));
        return;
    }
    if (IsDragEnding(event))
        Drop(event);
    s32 code;
    CFrame* hitFrame = FindFrameAt(1u << event.button, event, code);
    if (mouse.pointedFrame)
        FrNonclientOnMouseUp(event, hitFrame == mouse.pointedFrame ? code : FRAME_HIT_NOTHING);
    // Message handlers may change the list, so search it from the start for each press.
    while (FrameMousePress* press = FindPress(event.button))
        Release(*press, event, press->frame == hitFrame);
}

static const CFrame* FindWindowAt(const EvtMouse& event) {
    s32 code;
    const CFrame* frame = FindFrameAt(FRAME_MOUSE_HOVER, event, code);
    while (frame && !(frame->style & FRAME_STYLE_WINDOW))
        frame = frame->parent;
    return frame;
}

void FrMouseOnWheel(const EvtMouse& event) {
    State().isOutside = false;
    s32 code;
    CFrame* hitFrame = FindFrameAt(FRAME_MOUSE_WHEEL, event, code);
    const CFrame* window = FindWindowAt(event);
    // A window keeps the wheel from the frames that it covers.
    const bool isCovered =
        hitFrame && window && !FrContains(*window, hitFrame) && FrGetDrawLevel(*window) > FrGetDrawLevel(*hitFrame);
    if (GetIfEnabled(hitFrame) && !isCovered)
        SendMouseMessage(*hitFrame, FRAME_MSG_MOUSE_WHEEL, event, true);
}

void FrMouseOnRelative(const EvtMouse& event) {
    ASSERT(event.held);
    FrameSize screen = FrameGetScreenSize();
    Vec2 motion{event.x * screen.width, event.y * screen.height};
    for (HFrame id : GetPressedFrames(event.held))
        if (CFrame* frame = FrFind(id)) {
            FrameMouseMsg msg{event.button, event.doubleClick & 1u, motion.x, motion.y, 1, frame->heldButtons,
                              event.modifiers};
            FrSend(*frame, FRAME_MSG_MOUSE_RELATIVE, &msg);
        }
}

void FrMouseOnLeave() {
    State().isOutside = State().isHoverOutdated = true;
    SetMouseOver(nullptr);
    SetDropTarget(nullptr);
}

void FrMouseInvalidateHover() { State().isHoverOutdated = true; }

void FrMouseUpdateHover() {
    if (State().isHoverOutdated)
        UpdatePointer(EvtMouse(State().lastEvent), false);    // a copy, because handlers may change it
}

bool FrMouseOnEscape() {
    Mouse& mouse = State();
    if (mouse.drag.source)
        CancelDrag();
    else if (mouse.popup)
        FrDestroy(*mouse.popup);
    else
        return false;
    return true;
}

void FrMouseOnCreated(CFrame& frame) {
    Mouse& mouse = State();
    mouse.isHoverOutdated = true;
    if (!(frame.style & FRAME_STYLE_POPUP))
        return;
    if (mouse.popup && !FrContains(*mouse.popup, &frame))
        FrDestroy(*mouse.popup);
    if (FrIsAlive(frame))
        mouse.popup = &frame;
}

void FrMouseOnFlagsChanged(CFrame& frame, u32 changed) {
    if (changed & FR_HIDE_MASK)
        State().isHoverOutdated = true;
    if (changed & frame.flags & FR_DISABLED)
        ReleaseFrame(frame);
}

void FrMouseOnDestroyed(CFrame& frame) {
    Mouse& mouse = State();
    mouse.isHoverOutdated = true;
    ReleaseFrame(frame);
    if (mouse.popup == &frame) {
        // The popup that contains the destroyed one becomes the current popup again.
        CFrame* outer = frame.parent;
        while (outer && !(FrIsAlive(*outer) && outer->style & FRAME_STYLE_POPUP))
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
    frame.doubleClicks = rule;
    if (std::exchange(frame.clickSubject, subject) == subject)
        return;
    frame.shownSinceMs = TimeGetMs();
    CancelPresses(frame);                   // they were meant for the previous subject
}

HFrame FrameGetUnderPointer() {
    s32 code;
    const CFrame* hitFrame = FindFrameAt(FRAME_MOUSE_HOVER, State().lastEvent, code);
    return hitFrame ? hitFrame->id : 0;
}
HFrame FrameGetMouseOver() { return State().mouseOver ? State().mouseOver->id : 0; }

void FrameCaptureMouseButton(u32 button) {
    State().capturedButtons |= 1u << button;
    EvtCaptureMouseButton(button);
}

void FrameDragBegin(HFrame id, u32 button, u32 flags, u32 kind, const void* payload, size_t size) {
    CFrame& frame = FrGet(id);
    Drag drag{&frame, button, flags, kind, const_cast<void*>(payload)};
    if (size) {
        drag.payloadCopy.resize((size + sizeof(std::max_align_t) - 1) / sizeof(std::max_align_t));
        std::memcpy(drag.payloadCopy.data(), payload, size);
        drag.payload = drag.payloadCopy.data();
    }
    CancelDrag();                           // after copying the payload, which may belong to the current drag
    if (!FrIsAlive(frame))
        return;
    Mouse& mouse = State();
    mouse.drag = std::move(drag);
    SetMouseOver(&frame);
    if (mouse.drag.source)
        UpdateDrag(EvtMouse(mouse.lastEvent));    // a copy, because handlers may change it
}

void FrameDragCancel() { CancelDrag(); }
