#include "Engine/Frame/FrInternal.h"

#include "Engine/Text/Text.h"

#include <algorithm>

namespace {

// The window whose close box, caption or borders are in use. There is only one, because there is only one mouse.
struct Tracking {
    CFrame* frame = nullptr;                // under the pointer
    u32 pressedCode = 0;                    // hit code where the button was pressed
    u32 hoveredCode = 0;                    // hit code under the pointer
    bool hasStarted = false;                // moving or resizing has begun
    Vec2 pressPoint;                        // where the button was pressed, in fractions of the screen
    Vec2 startCorner;                       // top-left corner at that time, relative to the parent's; y points down
    FrameSize startSize;                    // 0 on an axis on which the window determines its own size
    u32 cursorSlot = 0;
};
constinit Tracking s_tracking;

constexpr f32 DRAG_THRESHOLD = 4;           // UI units
constexpr f32 MIN_SIZE = 10;

bool IsBorder(u32 code) { return code >= FRAME_HIT_TOP_LEFT && code <= FRAME_HIT_LEFT; }

constexpr u32 Bit(s32 code) { return 1u << code; }
constexpr u32 LEFT_EDGE = Bit(FRAME_HIT_TOP_LEFT) | Bit(FRAME_HIT_BOTTOM_LEFT) | Bit(FRAME_HIT_LEFT);
constexpr u32 RIGHT_EDGE = Bit(FRAME_HIT_TOP_RIGHT) | Bit(FRAME_HIT_BOTTOM_RIGHT) | Bit(FRAME_HIT_RIGHT);
constexpr u32 TOP_EDGE = Bit(FRAME_HIT_TOP_LEFT) | Bit(FRAME_HIT_TOP_RIGHT) | Bit(FRAME_HIT_TOP);
constexpr u32 BOTTOM_EDGE = Bit(FRAME_HIT_BOTTOM_LEFT) | Bit(FRAME_HIT_BOTTOM_RIGHT) | Bit(FRAME_HIT_BOTTOM);

// Sets what is pressed and what is under the pointer, and notifies the window if that changes its appearance.
void SetHitCodes(u32 pressedCode, u32 hoveredCode, u32 modifiers) {
    Tracking& tracking = s_tracking;
    auto getChangedBits = [](u32 oldCode, u32 newCode) {
        return oldCode == newCode ? 0 : 1u << oldCode | 1u << newCode;
    };
    u32 changed = getChangedBits(tracking.pressedCode, pressedCode) | getChangedBits(tracking.hoveredCode, hoveredCode);
    if (!changed)
        return;
    tracking.pressedCode = pressedCode;
    tracking.hoveredCode = hoveredCode;
    FrameNonclientStateMsg msg{modifiers, changed, pressedCode, hoveredCode};
    if (tracking.frame)
        FrSend(*tracking.frame, FRAME_MSG_NONCLIENT_STATE, &msg);
}

void ChooseCursor(s32 code) {
    // The cursors with arrows are for the borders. All other areas have the normal pointer, slot 0.
    constexpr u8 slotsByCode[] = {0, 0, 0, 0, 5, 4, 5, 4, 3, 2, 3, 2, 0};
    u32 slot = u32(code) < std::size(slotsByCode) ? slotsByCode[code] : 0;
    if (slot == s_tracking.cursorSlot)
        return;
    s_tracking.cursorSlot = slot;
    FrCursorSetDefault(slot);
}

// Returns true once the pointer has moved far enough from the press to begin moving or resizing. `offset` receives how
// far it has moved, in UI units.
bool HasDragged(const EvtMouse& event, Vec2& offset) {
    FrameSize screen = FrameGetScreenSize();
    Vec2 pointer{std::clamp(event.x, 0.0f, 1.0f), std::clamp(event.y, 0.0f, 1.0f)};
    offset = (pointer - s_tracking.pressPoint) * Vec2{screen.width, screen.height};
    return s_tracking.hasStarted || Vec2LengthSq(offset) > DRAG_THRESHOLD * DRAG_THRESHOLD;
}

// Notifies the frame once when moving or resizing begins. Returns false if the frame was destroyed.
bool NotifyStart(u32 flag, u32 message) {
    if (s_tracking.hasStarted)
        return true;
    s_tracking.hasStarted = true;
    CFrame& frame = *s_tracking.frame;
    FrChangeFlags(frame, flag, 0);
    FrSend(frame, message);
    return s_tracking.frame == &frame;
}

void MoveWindow(const EvtMouse& event) {
    Vec2 offset;
    if (HasDragged(event, offset) && NotifyStart(FR_MOVING, FRAME_MSG_MOVE_BEGIN))
        FrPlaceFromTopLeft(*s_tracking.frame,
                           {s_tracking.startCorner.x + offset.x, s_tracking.startCorner.y - offset.y});
}

f32 Limit(f32 size, u16 minimum, u16 maximum) {
    size = std::max(size, f32(minimum));
    return maximum ? std::min(size, f32(maximum)) : size;
}

// Returns the window's size after the pressed border has been moved by `offset`, in which y points up. If the window
// determines its own size on an axis, that size stays 0.
FrameSize GetDraggedSize(u32 hitBit, Vec2 offset) {
    FrameSize size = s_tracking.startSize;
    if (hitBit & LEFT_EDGE)
        size.width = std::max(size.width - offset.x, MIN_SIZE);
    if (hitBit & RIGHT_EDGE)
        size.width = std::max(size.width + offset.x, MIN_SIZE);
    if (hitBit & TOP_EDGE)
        size.height = std::max(size.height + offset.y, MIN_SIZE);
    if (hitBit & BOTTOM_EDGE)
        size.height = std::max(size.height - offset.y, MIN_SIZE);
    const CFrame& frame = *s_tracking.frame;
    const FrameSize16 minimum = FrameGetDefSize(frame.id), maximum = frame.maxSize;
    if (size.width)
        size.width = Limit(size.width, minimum.width, maximum.width);
    if (size.height)
        size.height = Limit(size.height, minimum.height, maximum.height);
    return size;
}

// Moves the pressed border to the pointer. The opposite edges keep their positions.
void ResizeWindow(const EvtMouse& event) {
    const Tracking& tracking = s_tracking;
    Vec2 offset;
    if (!HasDragged(event, offset))
        return;
    const u32 hitBit = 1u << tracking.pressedCode;
    const FrameSize size = GetDraggedSize(hitBit, offset);
    // The top left corner, relative to that of the parent; y points down. If the left or top edge is dragged, the
    // corner moves by as much as the window shrinks.
    Vec2 corner = tracking.startCorner;
    if (hitBit & LEFT_EDGE)
        corner.x += tracking.startSize.width - size.width;
    if (hitBit & TOP_EDGE)
        corner.y += tracking.startSize.height - size.height;
    if (!NotifyStart(FR_SIZING, FRAME_MSG_SIZE_BEGIN))
        return;
    FrPlaceFromTopLeft(*tracking.frame, corner);
    FrSetSize(*tracking.frame, &size.width, &size.height);
}

void NotifyEnd(u32 flag, u32 message) {
    if (!std::exchange(s_tracking.hasStarted, false))
        return;
    FrChangeFlags(*s_tracking.frame, 0, flag);
    FrSend(*s_tracking.frame, message);
}

// Called when a frame's text has been decoded, which can take a while. The request is cancelled if the text changes or
// the frame is destroyed.
void OnTextDecoded(void* parameter, const char16_t* text) {
    auto* label = static_cast<FrameLabelText*>(parameter);
    label->decoded = text;
    if (CFrame* frame = FrFind(label->frame))
        FrContentInvalidate(*frame, ~0u);
}

void SetLabelText(HFrame id, FrameLabelText FrameTitles::*textMember, const char16_t* text) {
    ASSERT(text);
    CFrame& frame = FrGet(id);
    if (!frame.titles)
        frame.titles = std::make_unique<FrameTitles>();
    FrameLabelText& label = (*frame.titles).*textMember;
    TextCancelDecode(OnTextDecoded, &label);
    label.frame = id;
    label.encoded = text;
    label.decoded.clear();
    TextDecodeAsync(label.encoded.c_str(), OnTextDecoded, &label);
}

// Decodes the titles of a frame and its descendants again, in the current language.
void DecodeTitles(CFrame& frame) {
    for (const auto textMember : {&FrameTitles::title, &FrameTitles::hotkey}) {
        // A copy, because SetLabelText replaces the original.
        const std::u16string encoded = frame.titles ? ((*frame.titles).*textMember).encoded : u"";
        if (!encoded.empty())
            SetLabelText(frame.id, textMember, encoded.c_str());
    }
    for (CFrame& child : frame.children)
        DecodeTitles(child);
}

}  // namespace

void FrNonclientGetState(const CFrame& frame, u32& mode, u32& hover) {
    bool isTracked = s_tracking.frame == &frame;
    mode = isTracked ? s_tracking.pressedCode : 0;
    hover = isTracked ? s_tracking.hoveredCode : 0;
}

void FrNonclientSetFrame(CFrame* frame, u32 modifiers) {
    if (frame == s_tracking.frame)
        return;
    SetHitCodes(0, 0, modifiers);
    s_tracking.frame = frame && FrIsAlive(*frame) ? frame : nullptr;
    s_tracking.hasStarted = false;
}

void FrNonclientOnDestroyed(CFrame& frame) {
    if (s_tracking.frame == &frame) {
        s_tracking.frame = nullptr;
        s_tracking.pressedCode = s_tracking.hoveredCode = 0;
        s_tracking.hasStarted = false;
    }
    if (frame.titles) {
        TextCancelDecode(OnTextDecoded, &frame.titles->title);
        TextCancelDecode(OnTextDecoded, &frame.titles->hotkey);
        frame.titles.reset();
    }
}

// Returns the size of the tracked window before this border is dragged. A dimension is 0 if the border doesn't change
// it and the window determines it itself. The window then continues to do so.
static FrameSize GetStartSize(const CFrame& frame, s32 hit) {
    const FrameSize anchored = FrGetAnchoredRect(frame.anchors, frame.parent->clientRect.Size()).Size();
    FrameSize size = frame.frameRect.Size();
    if ((hit == FRAME_HIT_TOP || hit == FRAME_HIT_BOTTOM) && !anchored.width)
        size.width = 0;
    if ((hit == FRAME_HIT_LEFT || hit == FRAME_HIT_RIGHT) && !anchored.height)
        size.height = 0;
    return size;
}

// Begins to track a press on the close box, the caption or a border.
void FrNonclientOnMouseDown(const EvtMouse& event, s32 hit) {
    Tracking& tracking = s_tracking;
    if (!tracking.frame || !tracking.frame->parent)
        return;
    if (event.button != EvtButtonLeft || event.held != 1u << EvtButtonLeft)
        return;
    if (hit != FRAME_HIT_CLOSE && hit != FRAME_HIT_CAPTION && !IsBorder(u32(hit)))
        return;
    tracking.pressPoint = {event.x, event.y};
    tracking.hasStarted = false;
    const CFrame& frame = *tracking.frame;
    const FrameRect& parentRect = frame.parent->clientRect;
    tracking.startCorner = {frame.frameRect.left - parentRect.left, parentRect.top - frame.frameRect.top};
    tracking.startSize = GetStartSize(frame, hit);
    ChooseCursor(hit);
    SetHitCodes(u32(hit), u32(hit), event.modifiers);
}

void FrNonclientOnMouseMove(const EvtMouse& event, s32 hit) {
    if (!s_tracking.frame)
        return;
    u32 pressedCode = s_tracking.pressedCode;
    if (IsBorder(pressedCode)) {
        ResizeWindow(event);
    } else if (pressedCode == FRAME_HIT_CAPTION) {
        MoveWindow(event);
    } else {
        if (pressedCode != FRAME_HIT_CLOSE)
            ChooseCursor(hit);
        SetHitCodes(pressedCode, u32(hit), event.modifiers);
    }
}

void FrNonclientOnMouseUp(const EvtMouse& event, s32 hit) {
    CFrame* frame = s_tracking.frame;
    if (!frame || event.button != EvtButtonLeft)
        return;
    u32 pressedCode = s_tracking.pressedCode;
    if (IsBorder(pressedCode))
        NotifyEnd(FR_SIZING, FRAME_MSG_SIZE_END);
    else if (pressedCode == FRAME_HIT_CAPTION)
        NotifyEnd(FR_MOVING, FRAME_MSG_MOVE_END);
    else if (pressedCode == FRAME_HIT_CLOSE && hit == FRAME_HIT_CLOSE)
        FrameClose(frame->id);
    if (s_tracking.frame != frame)
        return;
    ChooseCursor(hit);
    SetHitCodes(0, u32(hit), event.modifiers);
}

void FrDecodeAllTitles() { DecodeTitles(FrRoot()); }

void FrameSetTitle(HFrame frame, const char16_t* encoded) { SetLabelText(frame, &FrameTitles::title, encoded); }
void FrameSetHotkeyText(HFrame frame, const char16_t* encoded) { SetLabelText(frame, &FrameTitles::hotkey, encoded); }

const char16_t* FrameGetTitle(HFrame id) {
    const CFrame& frame = FrGet(id);
    return frame.titles ? frame.titles->title.decoded.c_str() : u"";
}

const char16_t* FrameGetHotkeyText(HFrame id) {
    const CFrame& frame = FrGet(id);
    return frame.titles ? frame.titles->hotkey.decoded.c_str() : u"";
}
