#include "Engine/Frame/FrInternal.h"

#include "Engine/Text/Text.h"

#include <algorithm>

namespace {

// One mouse, so one window whose close box, caption or borders are in use.
struct Tracking {
    CFrame* frame = nullptr;                // under the pointer
    u32 mode = 0;                           // hit code whose press is followed
    u32 hover = 0;                          // hit code under the pointer
    bool started = false;                   // the pointer has left the spot of the press
    Vec2 mouse;                             // at the press, as fractions of the screen
    Vec2 corner;                            // the window's top-left corner then, from the parent's, downwards
    FrameSize size;                         // 0 on an axis that the window measures itself
    u32 cursor = 0;
};
constinit Tracking s_tracking;

constexpr f32 DRAG_THRESHOLD = 4;
constexpr f32 LEAST_SIZE = 10;

bool IsBorder(u32 code) { return code >= FRAME_HIT_TOP_LEFT && code <= FRAME_HIT_LEFT; }

constexpr u32 Bit(s32 code) { return 1u << code; }
constexpr u32 LEFT_EDGE = Bit(FRAME_HIT_TOP_LEFT) | Bit(FRAME_HIT_BOTTOM_LEFT) | Bit(FRAME_HIT_LEFT);
constexpr u32 RIGHT_EDGE = Bit(FRAME_HIT_TOP_RIGHT) | Bit(FRAME_HIT_BOTTOM_RIGHT) | Bit(FRAME_HIT_RIGHT);
constexpr u32 TOP_EDGE = Bit(FRAME_HIT_TOP_LEFT) | Bit(FRAME_HIT_TOP_RIGHT) | Bit(FRAME_HIT_TOP);
constexpr u32 BOTTOM_EDGE = Bit(FRAME_HIT_BOTTOM_LEFT) | Bit(FRAME_HIT_BOTTOM_RIGHT) | Bit(FRAME_HIT_BOTTOM);

void SetState(u32 mode, u32 hover, u32 modifiers) {
    Tracking& t = s_tracking;
    auto bits = [](u32 from, u32 to) { return from == to ? 0 : 1u << from | 1u << to; };
    u32 changed = bits(t.mode, mode) | bits(t.hover, hover);
    if (!changed)
        return;
    t.mode = mode;
    t.hover = hover;
    FrameNonclientStateMsg msg{modifiers, changed, mode, hover};
    if (t.frame)
        FrSend(*t.frame, FRAME_MSG_NONCLIENT_STATE, &msg);
}

void ChooseCursor(s32 code) {
    constexpr u8 slots[] = {0, 0, 0, 0, 5, 4, 5, 4, 3, 2, 3, 2, 0};
    u32 slot = u32(code) < std::size(slots) ? slots[code] : 0;
    if (slot == s_tracking.cursor)
        return;
    s_tracking.cursor = slot;
    FrCursorSetDefault(slot);
}

// The pointer's way since the press in UI units, or nothing until it has gone far enough to mean it. The first step
// beyond that tells the frame.
bool Travelled(const EvtMouse& event, Vec2& way) {
    FrameSize screen = FrameGetScreenSize();
    Vec2 now{std::clamp(event.x, 0.0f, 1.0f), std::clamp(event.y, 0.0f, 1.0f)};
    way = (now - s_tracking.mouse) * Vec2{screen.width, screen.height};
    return s_tracking.started || Vec2LengthSq(way) > DRAG_THRESHOLD * DRAG_THRESHOLD;
}

// False when the frame did not survive the news.
bool Start(u32 flag, u32 message) {
    if (std::exchange(s_tracking.started, true))
        return true;
    CFrame& frame = *s_tracking.frame;
    FrFlagsChange(frame, flag, 0);
    FrSend(frame, message);
    return s_tracking.frame == &frame;
}

void Move(const EvtMouse& event) {
    Vec2 way;
    if (Travelled(event, way) && Start(FR_MOVING, FRAME_MSG_MOVE_BEGIN))
        FrPlaceTopLeft(*s_tracking.frame, {s_tracking.corner.x + way.x, s_tracking.corner.y - way.y});
}

f32 Limit(f32 size, u16 least, u16 most) {
    size = std::max(size, f32(least));
    return most ? std::min(size, f32(most)) : size;
}

void Resize(const EvtMouse& event) {
    Tracking& t = s_tracking;
    Vec2 way;
    if (!Travelled(event, way))
        return;
    u32 edge = 1u << t.mode;
    FrameSize size = t.size;
    if (edge & (LEFT_EDGE | RIGHT_EDGE))
        size.width = std::max(edge & LEFT_EDGE ? size.width - way.x : size.width + way.x, LEAST_SIZE);
    if (edge & (TOP_EDGE | BOTTOM_EDGE))
        size.height = std::max(edge & TOP_EDGE ? size.height + way.y : size.height - way.y, LEAST_SIZE);
    FrameSize16 least = FrameGetDefSize(t.frame->id), most = t.frame->maxSize;
    if (size.width)
        size.width = Limit(size.width, least.width, most.width);
    if (size.height)
        size.height = Limit(size.height, least.height, most.height);
    // The edges that are not held stay where they are.
    Vec2 corner = t.corner;
    if (edge & LEFT_EDGE)
        corner.x -= size.width - t.size.width;
    if (edge & TOP_EDGE)
        corner.y += t.size.height - size.height;
    if (!Start(FR_SIZING, FRAME_MSG_SIZE_BEGIN))
        return;
    FrPlaceTopLeft(*t.frame, corner);
    FrSetSize(*t.frame, &size.width, &size.height);
}

void Finish(u32 flag, u32 message) {
    if (!std::exchange(s_tracking.started, false))
        return;
    FrFlagsChange(*s_tracking.frame, 0, flag);
    FrSend(*s_tracking.frame, message);
}

// A decode may end long after it began; destroying the frame and setting another text cancel it.
void Decoded(void* parameter, const char16_t* text) {
    auto* coded = static_cast<FrameCodedText*>(parameter);
    coded->decoded = text;
    if (CFrame* frame = FrFind(coded->frame))
        FrContentInvalidate(*frame, ~0u);
}

void SetCoded(HFrame id, FrameCodedText FrameTitles::*which, const char16_t* text) {
    ASSERT(text);
    CFrame& frame = FrGet(id);
    if (!frame.titles)
        frame.titles = std::make_unique<FrameTitles>();
    FrameCodedText& coded = (*frame.titles).*which;
    TextCancelDecode(Decoded, &coded);
    coded.frame = id;
    coded.coded = text;
    coded.decoded.clear();
    TextDecodeAsync(coded.coded.c_str(), Decoded, &coded);
}

void DecodeTitlesOf(CFrame& frame) {
    for (const auto which : {&FrameTitles::title, &FrameTitles::hotkey})
        if (frame.titles && !((*frame.titles).*which).coded.empty())
            SetCoded(frame.id, which, std::u16string(((*frame.titles).*which).coded).c_str());
    for (CFrame& child : frame.children)
        DecodeTitlesOf(child);
}

}  // namespace

void FrNonclientState(const CFrame& frame, u32& mode, u32& hover) {
    bool hot = s_tracking.frame == &frame;
    mode = hot ? s_tracking.mode : 0;
    hover = hot ? s_tracking.hover : 0;
}

void FrNonclientSetFrame(CFrame* frame, u32 modifiers) {
    if (frame == s_tracking.frame)
        return;
    SetState(0, 0, modifiers);
    s_tracking.frame = frame && FrAlive(*frame) ? frame : nullptr;
    s_tracking.started = false;
}

void FrNonclientDestroyed(CFrame& frame) {
    if (s_tracking.frame == &frame) {
        s_tracking.frame = nullptr;
        s_tracking.mode = s_tracking.hover = 0;
        s_tracking.started = false;
    }
    if (frame.titles) {
        TextCancelDecode(Decoded, &frame.titles->title);
        TextCancelDecode(Decoded, &frame.titles->hotkey);
        frame.titles.reset();
    }
}

void FrNonclientDown(const EvtMouse& event, s32 hit) {
    Tracking& t = s_tracking;
    if (!t.frame || !t.frame->parent || event.button != EvtButtonLeft || event.held != 1u << EvtButtonLeft)
        return;
    if (hit != FRAME_HIT_CLOSE && hit != FRAME_HIT_CAPTION && !IsBorder(u32(hit)))
        return;
    t.mouse = {event.x, event.y};
    t.started = false;
    const CFrame& frame = *t.frame;
    const FrameRect& around = frame.parent->clientRect;
    t.corner = {frame.frameRect.left - around.left, around.top - frame.frameRect.top};
    t.size = frame.frameRect.Size();
    const FrameSize anchored = FrAnchoredRect(frame.anchors, around.Size()).Size();
    if ((hit == FRAME_HIT_TOP || hit == FRAME_HIT_BOTTOM) && !anchored.width)
        t.size.width = 0;
    if ((hit == FRAME_HIT_LEFT || hit == FRAME_HIT_RIGHT) && !anchored.height)
        t.size.height = 0;
    ChooseCursor(hit);
    SetState(u32(hit), u32(hit), event.modifiers);
}

void FrNonclientMove(const EvtMouse& event, s32 hit) {
    if (!s_tracking.frame)
        return;
    u32 mode = s_tracking.mode;
    if (IsBorder(mode)) {
        Resize(event);
    } else if (mode == FRAME_HIT_CAPTION) {
        Move(event);
    } else {
        if (mode != FRAME_HIT_CLOSE)
            ChooseCursor(hit);
        SetState(mode, u32(hit), event.modifiers);
    }
}

void FrNonclientUp(const EvtMouse& event, s32 hit) {
    CFrame* frame = s_tracking.frame;
    if (!frame || event.button != EvtButtonLeft)
        return;
    u32 mode = s_tracking.mode;
    if (IsBorder(mode))
        Finish(FR_SIZING, FRAME_MSG_SIZE_END);
    else if (mode == FRAME_HIT_CAPTION)
        Finish(FR_MOVING, FRAME_MSG_MOVE_END);
    else if (mode == FRAME_HIT_CLOSE && hit == FRAME_HIT_CLOSE)
        FrameClose(frame->id);
    if (s_tracking.frame != frame)
        return;
    ChooseCursor(hit);
    SetState(0, u32(hit), event.modifiers);
}

void FrTitlesDecodeAgain() { DecodeTitlesOf(FrRoot()); }

void FrameSetTitle(HFrame frame, const char16_t* coded) { SetCoded(frame, &FrameTitles::title, coded); }
void FrameSetHotkeyText(HFrame frame, const char16_t* coded) { SetCoded(frame, &FrameTitles::hotkey, coded); }

const char16_t* FrameGetTitle(HFrame id) {
    const CFrame& frame = FrGet(id);
    return frame.titles ? frame.titles->title.decoded.c_str() : u"";
}

const char16_t* FrameGetHotkeyText(HFrame id) {
    const CFrame& frame = FrGet(id);
    return frame.titles ? frame.titles->hotkey.decoded.c_str() : u"";
}
