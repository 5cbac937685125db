#include "Engine/Frame/FrInternal.h"

#include "Base/rtl/Log.h"
#include "Engine/Graphics/GrTrans.h"

#include <cmath>

namespace {

struct Screen {
    FrameSize size;                         // UI units
    f32 pixelSize = 1;
    u32 width = 0, height = 0;              // pixels
    TList<CFrame, &CFrame::layoutLink> queue;
    u32 pass = 0;
};
Screen& State() {
    static Screen screen;
    return screen;
}

// What counts as no change.
constexpr f32 TOLERANCE = 0.1f;
bool Same(f32 a, f32 b) { return std::fabs(a - b) < TOLERANCE; }
bool Same(const FrameRect& a, const FrameRect& b) {
    return Same(a.left, b.left) && Same(a.bottom, b.bottom) && Same(a.right, b.right) && Same(a.top, b.top);
}
bool Same(FrameSize a, FrameSize b) { return Same(a.width, b.width) && Same(a.height, b.height); }

FrameRect Overlap(const FrameRect& a, const FrameRect& b) {
    FrameRect both{std::max(a.left, b.left), std::max(a.bottom, b.bottom), std::min(a.right, b.right),
                   std::min(a.top, b.top)};
    both.left = std::min(both.left, both.right);
    both.bottom = std::min(both.bottom, both.top);
    return both;
}
bool IsEmpty(const FrameRect& rect) { return rect.left >= rect.right || rect.bottom >= rect.top; }

// One axis of an anchored rectangle. `near` and `far` are the edge flags of the axis.
struct Edges { f32 low, high; };
Edges Evaluate(u32 flags, u32 near, u32 far, f32 nearValue, f32 farValue, f32 parent) {
    Edges edges;
    if (flags & near && flags & far)
        edges = {nearValue, parent - farValue};
    else if (flags & near)
        edges = {nearValue, farValue};
    else if (flags & far)
        edges = {parent - nearValue, parent - farValue};
    else
        edges = {parent / 2 - nearValue, parent / 2 + farValue};
    edges.high = std::max(edges.low, edges.high);
    return edges;
}

void Anchor(u32 flags, u32 near, u32 far, f32 at, f32 size, f32 parent, f32& nearValue, f32& farValue) {
    if (flags & near && flags & far) {
        nearValue = at;
        farValue = parent - at - size;
    } else if (flags & near) {
        nearValue = at;
        farValue = at + size;
    } else if (flags & far) {
        nearValue = parent - at;
        farValue = parent - at - size;
    } else {
        nearValue = parent / 2 - at;
        farValue = at + size - parent / 2;
    }
}

void Resize(u32 flags, u32 near, u32 far, f32 size, f32& nearValue, f32& farValue) {
    if (size < 0)
        size = 1;
    if (flags & near && flags & far)
        return;
    if (flags & near) {
        farValue = nearValue + size;
    } else if (flags & far) {
        nearValue = farValue + size;
    } else {
        f32 centre = (farValue - nearValue) / 2;
        nearValue = size / 2 - centre;
        farValue = centre + size / 2;
    }
}

constexpr FrameAnchors LeftBottom(Vec2 position, FrameSize size) {
    return {FRAME_EDGE_LEFT | FRAME_EDGE_BOTTOM, position.x, position.y, position.x + size.width,
            position.y + size.height};
}

void SetAnchors(CFrame& frame, const FrameAnchors& anchors) {
    frame.anchors = anchors;
    FrQueueLayout(frame);
}

// A position by form counts from the parent's left bottom corner until the form answers.
FrameRect AnchoredIn(const CFrame& frame, FrameSize parent) { return FrAnchoredRect(frame.anchors, parent); }

// Where the frame wants to be. Procedures are asked, so the frame may be gone afterwards.
FrameRect ComputeRect(CFrame& frame) {
    const Screen& screen = State();
    if (!frame.parent)
        return FrScreenRect();
    const CFrame& parent = *frame.parent;
    if (frame.style & FRAME_STYLE_FILL)
        return parent.clientRect;

    FrameSize parentSize = parent.clientRect.Size();
    FrameRect anchored = AnchoredIn(frame, parentSize);
    f32 width = anchored.Width(), height = anchored.Height();
    if (!width || !height) {
        FrameControlSize control =
            FrControlSize(frame, s32(std::lround(parentSize.width)), s32(std::lround(parentSize.height)));
        width = width ? width : f32(control.width);
        height = height ? height : f32(control.height);
    }
    if (!width || !height) {
        FrameSize wanted =
            FrDesiredSize(frame, {width ? width : screen.size.width,
                                  height ? height : screen.size.height - frame.overhang});
        if (!FrAlive(frame))
            return {};
        width = width ? width : wanted.width;
        height = height ? height : wanted.height;
    }
    FrameSize16 least = FrameGetDefSize(frame.id);
    width = std::max(width, f32(least.width));
    height = std::max(height, f32(least.height));

    Vec2 at;
    if (frame.anchors.flags & FRAME_PLACE_BY_FORM) {
        if (frame.control >= 0) {
            Vec2 fromTop = FrControlPosition(frame, parent, {width, height});
            at = {fromTop.x, parentSize.height - fromTop.y - height};
        } else if (!frame.name.empty() && FrIsVisible(frame)) {
            FrReportUnplaced(frame);
        }
    } else {
        at = anchored.Corner();
        if (frame.anchors.flags & FRAME_EDGE_TOP && !anchored.Height())
            at.y = anchored.bottom - height;        // hangs below its line
    }
    constexpr u32 dialog = FRAME_STYLE_MODAL | FRAME_STYLE_WINDOW;
    if ((frame.style & dialog) == dialog)
        at = {screen.size.width / 2 - width / 2, screen.size.height / 2 - height / 2};
    else
        at += Vec2{parent.clientRect.left + parent.offsetX, parent.clientRect.bottom + parent.offsetY};
    return {at.x, at.y, at.x + width, at.y + height};
}

// A hundredth of a pixel counts as none.
FrameRect SnapOutwards(const FrameRect& rect) {
    f32 p = State().pixelSize;
    return {std::floor(rect.left / p + 0.01f) * p, std::floor(rect.bottom / p + 0.01f) * p,
            std::ceil(rect.right / p - 0.01f) * p, std::ceil(rect.top / p - 0.01f) * p};
}

// It is moved onto the screen, and cut off when it is larger.
void KeepOnScreen(FrameRect& rect, f32 overhang) {
    FrameRect screen = FrScreenRect();
    screen.top -= overhang;
    f32 dx = rect.left < 0 ? -rect.left : rect.right > screen.right ? screen.right - rect.right : 0;
    f32 dy = rect.bottom < 0 ? -rect.bottom : rect.top > screen.top ? screen.top - rect.top : 0;
    rect = Overlap({rect.left + dx, rect.bottom + dy, rect.right + dx, rect.top + dy}, screen);
}

FrameRect VisibleRect(const CFrame& frame) {
    if (!frame.parent)
        return FrScreenRect();
    if (frame.style & FRAME_STYLE_VIEW || frame.flags & FR_CONTENT_OFFSET)
        return Overlap(frame.clientRect, frame.parent->visibleRect);
    return frame.style & FRAME_STYLE_WINDOW ? FrScreenRect() : frame.parent->visibleRect;
}

void Apply(CFrame& frame, FrameRect rect) {
    ASSERT(rect.left <= rect.right && rect.bottom <= rect.top);
    if (frame.style & FRAME_STYLE_WINDOW || frame.anchors.flags & FRAME_KEEP_ON_SCREEN)
        KeepOnScreen(rect, frame.overhang);
    bool moved = !Same(rect, frame.frameRect);
    bool resized = moved && !Same(rect.Size(), frame.frameRect.Size());
    if (moved) {
        frame.frameRect = rect;
        FrMouseAskHover();
    }

    FrameRect clipArea = FrClipArea(frame);
    bool clipMoved = !Same(clipArea, frame.clipArea);
    frame.clipArea = clipArea;
    bool clippedOut = IsEmpty(Overlap(frame.frameRect, clipArea));
    FrSetFlag(frame, FR_CLIPPED_OUT, clippedOut);
    if (!FrAlive(frame))
        return;

    FrameRect insets = FrameGetInsets(frame.id);
    if (!FrAlive(frame))
        return;
    FrameRect client{frame.frameRect.left + insets.left, frame.frameRect.bottom + insets.bottom,
                     frame.frameRect.right - insets.right, frame.frameRect.top - insets.top};
    client.left = std::min(client.left, client.right);
    client.bottom = std::min(client.bottom, client.top);
    bool clientMoved = !Same(client, frame.clientRect);
    bool clientResized = clientMoved && !Same(client.Size(), frame.clientRect.Size());
    if (clientMoved)
        frame.clientRect = client;
    FrameRect visible = VisibleRect(frame);
    bool visibleMoved = !Same(visible, frame.visibleRect);
    if (visibleMoved) {
        frame.visibleRect = visible;
        frame.ownArea = SnapOutwards(visible);
        FrDrawListInvalidate();             // which viewports are worth setting may be another matter now
    }

    if (resized || clientMoved || visibleMoved || clipMoved)
        FrContentPlaced(frame, resized || clientResized);
    if (clientMoved || visibleMoved || !(frame.flags & FR_PLACED))
        for (CFrame& child : frame.children)
            FrQueueLayout(child);

    if (clientResized || frame.flags & FR_LAYOUT_DIRTY) {
        FrFlagsChange(frame, 0, FR_LAYOUT_DIRTY);
        Vec2 corner = frame.clientRect.Corner();
        FrameClientSizeMsg msg{frame.clientRect.Width(), frame.clientRect.Height(),
                               {frame.frameRect.left - corner.x, frame.frameRect.bottom - corner.y,
                                frame.frameRect.right - corner.x, frame.frameRect.top - corner.y}};
        FrSend(frame, FRAME_MSG_CLIENT_SIZE, &msg);
        if (!FrAlive(frame))
            return;
    }
    if ((!moved && frame.flags & FR_PLACED) || !frame.parent)
        return;
    const FrameRect& around = frame.parent->clientRect;
    FramePlacedMsg msg{frame.frameRect.left - around.left, frame.frameRect.bottom - around.bottom,
                       frame.frameRect.Width(), frame.frameRect.Height(), around.Width(), around.Height()};
    FrSend(frame, FRAME_MSG_PLACED, &msg);
}

}  // namespace

FrameRect FrScreenRect() { return {0, 0, State().size.width, State().size.height}; }

FrameRect FrClipArea(const CFrame& frame) {
    if (!frame.parent || frame.style & FRAME_STYLE_WINDOW)
        return FrScreenRect();
    return frame.parent->ownArea;
}

FrameRect FrAnchoredRect(const FrameAnchors& a, FrameSize parent) {
    Edges x = Evaluate(a.flags, FRAME_EDGE_LEFT, FRAME_EDGE_RIGHT, a.xNear, a.xFar, parent.width);
    Edges y = Evaluate(a.flags, FRAME_EDGE_BOTTOM, FRAME_EDGE_TOP, a.yNear, a.yFar, parent.height);
    return {x.low, y.low, x.high, y.high};
}

void FrQueueLayout(CFrame& frame) {
    if (FrAlive(frame))
        State().queue.AddTail(&frame);
}

void FrInvalidateLayout(CFrame& frame) {
    FrFlagsChange(frame, FR_LAYOUT_DIRTY, 0);
    FrQueueLayout(frame);
}

void FrLayoutReset(CFrame& frame) {
    FrFlagsChange(frame, 0, FR_PLACED);
    frame.frameRect = frame.clientRect = frame.visibleRect = frame.ownArea = {};
    FrQueueLayout(frame);
    for (CFrame& child : frame.children)
        FrLayoutReset(child);
}

void FrLayoutPass() {
    constexpr u32 mostLayouts = 100;
    auto& queue = State().queue;
    u32 pass = ++State().pass;
    TList<CFrame, &CFrame::layoutLink> later;
    while (CFrame* frame = queue.Head()) {
        frame->layoutLink.Unlink();
        // It comes back when its parent is placed.
        if (frame->parent && !(frame->parent->flags & FR_PLACED))
            continue;
        if (std::exchange(frame->layoutPass, pass) != pass)
            frame->layouts = 0;
        if (frame->layouts++ >= mostLayouts) {
            LogPrintfOnce(LOG_ERROR, __FILE_NAME__, __LINE__, "Frame: the layout of frame %u doesn't settle",
                          frame->id);
            later.AddTail(frame);
            continue;
        }
        FrameRect rect = ComputeRect(*frame);
        if (FrAlive(*frame))
            Apply(*frame, rect);
        if (FrAlive(*frame))
            FrRulesApply(*frame);
        if (FrAlive(*frame))
            FrFlagsChange(*frame, FR_PLACED, 0);
    }
    queue = std::move(later);
}

void FrUpdateSize(CFrame& frame) {
    if (CFrame* parent = frame.parent) {
        if (frame.style & FRAME_STYLE_SIZE_PARENTS)
            FrUpdateSize(*parent);
        if (FrAlive(*parent) && frame.style & FRAME_STYLE_SIZE_PARENT)
            FrInvalidateLayout(*parent);
        if (!FrAlive(frame))
            return;
    }
    FrNotifyParent(frame, FRAME_NOTIFY_SIZE);
    if (!FrAlive(frame) || !frame.parent)
        return;
    FrameRect anchored = AnchoredIn(frame, frame.parent->clientRect.Size());
    FrameControlSize control = FrControlSize(frame, s32(std::lround(frame.parent->clientRect.Width())),
                                             s32(std::lround(frame.parent->clientRect.Height())));
    if ((!anchored.Width() && !control.width) || (!anchored.Height() && !control.height))
        FrQueueLayout(frame);
}

void FrSetScreenPixels(u32 width, u32 height) {
    constexpr f32 minWidth = 792, leastHeight = 536, fullDiagonal = 1280;
    Screen& screen = State();
    f32 w = f32(width), h = f32(height), scale = FontGetScale();
    screen.size = {w, h};
    if (w < minWidth || h < leastHeight) {
        if (f32 k = std::min(w / minWidth, h / leastHeight); k > 0)
            screen.size = {w / k, h / k};
    } else if (w * w + h * h < fullDiagonal * fullDiagonal) {
        scale *= 0.9f;
    }
    screen.pixelSize = 1 / scale;
    screen.size = {screen.size.width * screen.pixelSize, screen.size.height * screen.pixelSize};
    if (width != screen.width || height != screen.height) {
        screen.width = width;
        screen.height = height;
        FrBroadcast(FRAME_MSG_SCREEN_SIZE);
    }
}

FrameSize FrScreenPixel() {
    const Screen& screen = State();
    return {screen.size.width / f32(screen.width), screen.size.height / f32(screen.height)};
}

FrameSize FrDesiredSize(CFrame& frame, FrameSize maximum) {
    constexpr f32 unlimited = 100000;
    FrameSize16 least = FrameGetDefSize(frame.id);
    FrameSize available{maximum.width > 0 ? std::max(maximum.width, f32(least.width)) : unlimited,
                        maximum.height > 0 ? std::max(maximum.height, f32(least.height)) : unlimited};
    FrameRect insets = FrameGetInsets(frame.id);
    if (!FrAlive(frame))
        return {};
    available.width = std::max(available.width - insets.left - insets.right, 0.0f);
    available.height = std::max(available.height - insets.bottom - insets.top, 0.0f);

    FrameSize size;
    FrameMeasureMsg msg{available.width, available.height, &size};
    FrSend(frame, FRAME_MSG_MEASURE, &msg);
    if (!FrAlive(frame))
        return {};
    FrameSize16 form = FrFormDefSize(frame);
    if (!size.width)
        size.width = std::min(f32(form.width), available.width);
    if (!size.height)
        size.height = std::min(f32(form.height), available.height);
    if ((!size.width || !size.height) && !frame.rules.empty()) {
        FrameSize ruled = FrRulesMeasure(frame, available);
        if (!FrAlive(frame))
            return {};
        size.width = size.width ? size.width : ruled.width;
        size.height = size.height ? size.height : ruled.height;
    }
    return {size.width + insets.left + insets.right, size.height + insets.bottom + insets.top};
}

s32 FrHitTest(CFrame& frame, Vec2 point) {
    if (!FrClipArea(frame).Contains(point))
        return FRAME_HIT_NOTHING;
    s32 code = frame.frameRect.Contains(point) ? FRAME_HIT_CLIENT : FRAME_HIT_NOTHING;
    FrameHitTestMsg msg{point.x - frame.frameRect.left, point.y - frame.frameRect.bottom, frame.frameRect.Width(),
                        frame.frameRect.Height(), &code};
    FrSend(frame, FRAME_MSG_HIT_FRAME, &msg);
    if (code != FRAME_HIT_CLIENT || !FrAlive(frame))
        return code;
    msg = {point.x - frame.clientRect.left, point.y - frame.clientRect.bottom, frame.clientRect.Width(),
           frame.clientRect.Height(), &code};
    FrSend(frame, FRAME_MSG_HIT_CLIENT, &msg);
    return code;
}

// Models lie in local coordinates; their frame's corner stands on a whole pixel.
void FrDrawingTransform(const CFrame& frame, bool ownArea) {
    FrameRect area = ownArea ? frame.ownArea : FrClipArea(frame);
    if (IsEmpty(area))
        return;
    Vec2 corner = FrameSnapPointToPixel(frame.clientRect.Corner());
    GrTransIdentity(GR_TRANS_PROJECTION);
    GrTransOrtho(GR_TRANS_PROJECTION, {area.left, area.bottom, area.right, area.top}, 1);
    GrTransIdentity(GR_TRANS_VIEW);
    GrTransTranslate(GR_TRANS_VIEW, {corner.x, corner.y, 0});
    if (frame.flags & FR_TURNED)
        GrTransMultiply(GR_TRANS_VIEW, {0, -1, 0, frame.clientRect.Width()}, {1, 0, 0, 0}, {0, 0, 1, 0});
}

void FrPlaceTopLeft(CFrame& frame, Vec2 fromTopLeft) {
    FrameSize size = AnchoredIn(frame, frame.parent->clientRect.Size()).Size();
    const FrameSize16 least = FrameGetDefSize(frame.id);        // it is that large whatever was set; 0 is its own size
    size = {size.width ? std::max(size.width, f32(least.width)) : 0,
            size.height ? std::max(size.height, f32(least.height)) : 0};
    SetAnchors(frame, {FRAME_EDGE_LEFT | FRAME_EDGE_TOP, fromTopLeft.x, fromTopLeft.y + size.height,
                       fromTopLeft.x + size.width, fromTopLeft.y});
}

void FrPlaceLeftBottom(CFrame& frame, Vec2 position, FrameSize size) { SetAnchors(frame, LeftBottom(position, size)); }

void FrSetSize(CFrame& frame, const f32* width, const f32* height) {
    FrameAnchors& a = frame.anchors;
    if (width)
        Resize(a.flags, FRAME_EDGE_LEFT, FRAME_EDGE_RIGHT, *width, a.xNear, a.xFar);
    if (height)
        Resize(a.flags, FRAME_EDGE_BOTTOM, FRAME_EDGE_TOP, *height, a.yNear, a.yFar);
    FrQueueLayout(frame);
}

void FrameSetAnchoredRect(HFrame id, Vec2 position, FrameSize size, u32 flags) {
    CFrame& frame = FrGet(id);
    if (!frame.parent)
        return;
    FrameSize parent = frame.parent->clientRect.Size();
    FrameAnchors a{flags};
    Anchor(flags, FRAME_EDGE_LEFT, FRAME_EDGE_RIGHT, position.x, size.width, parent.width, a.xNear, a.xFar);
    Anchor(flags, FRAME_EDGE_BOTTOM, FRAME_EDGE_TOP, position.y, size.height, parent.height, a.yNear, a.yFar);
    SetAnchors(frame, a);
}

void FrameSetRect(HFrame frame, Vec2 position, FrameSize size) {
    FrameSetAnchoredRect(frame, position, size, FRAME_EDGE_LEFT | FRAME_EDGE_BOTTOM);
}

void FrameMoveTo(HFrame id, Vec2 position) {
    CFrame& frame = FrGet(id);
    if (frame.parent)
        FrPlaceLeftBottom(frame, position, AnchoredIn(frame, frame.parent->clientRect.Size()).Size());
}

void FrameSetWidth(HFrame frame, f32 width) { FrSetSize(FrGet(frame), &width, nullptr); }
void FrameSetHeight(HFrame frame, f32 height) { FrSetSize(FrGet(frame), nullptr, &height); }
void FrameSetSize(HFrame frame, FrameSize size) { FrSetSize(FrGet(frame), &size.width, &size.height); }
void FrameSetAnchors(HFrame frame, const FrameAnchors& anchors) { SetAnchors(FrGet(frame), anchors); }
FrameAnchors FrameGetAnchors(HFrame frame) { return FrGet(frame).anchors; }

void FrameSetDefSize(HFrame id, FrameSize16 size) {
    CFrame& frame = FrGet(id);
    if (frame.defSize == size)
        return;
    frame.defSize = size;
    FrQueueLayout(frame);
}

FrameSize16 FrameGetDefSize(HFrame id) {
    const CFrame& frame = FrGet(id);
    if (frame.defSize.width && frame.defSize.height)
        return frame.defSize;
    FrameSize16 control = FrControlDefSize(frame);
    return {frame.defSize.width ? frame.defSize.width : control.width,
            frame.defSize.height ? frame.defSize.height : control.height};
}

void FrameSetOverhang(HFrame id, f32 height) {
    CFrame& frame = FrGet(id);
    frame.overhang = height;
    FrQueueLayout(frame);
}

void FrameSetMaxSize(HFrame id, FrameSize16 size) {
    CFrame& frame = FrGet(id);
    if (frame.maxSize == size)
        return;
    frame.maxSize = size;
    FrQueueLayout(frame);
}

void FrameSetContentOffset(HFrame id, Vec2 offset) {
    CFrame& frame = FrGet(id);
    auto whole = [](f32 v) { return s16(std::clamp(std::nearbyint(v), -32768.0f, 32767.0f)); };
    s16 x = whole(offset.x), y = whole(offset.y);
    if (frame.flags & FR_CONTENT_OFFSET && x == frame.offsetX && y == frame.offsetY)
        return;
    frame.offsetX = x;
    frame.offsetY = y;
    if (!(frame.flags & FR_CONTENT_OFFSET)) {
        FrFlagsChange(frame, FR_CONTENT_OFFSET, 0);
        FrQueueLayout(frame);
    }
    for (CFrame& child : frame.children)
        FrQueueLayout(child);
}

FrameRect FrameGetInsets(HFrame id) {
    FrameRect insets;
    FrSend(FrGet(id), FRAME_MSG_GET_INSETS, 0, &insets);
    return insets;
}

FrameSize FrameGetDesiredSize(HFrame frame, FrameSize maximum) { return FrDesiredSize(FrGet(frame), maximum); }

FrameGeometry FrameGetGeometry(HFrame id) {
    const CFrame& frame = FrGetOrRoot(id);
    if (!frame.parent)
        return {{}, frame.frameRect.Size(), FrameGetScreenSize(), frame.anchors.flags};
    return {frame.frameRect.Corner() - frame.parent->clientRect.Corner(), frame.frameRect.Size(),
            frame.parent->clientRect.Size(), frame.anchors.flags};
}

FrameGeometry FrameFindGeometry(HFrame id, const FrameAnchors& anchors) {
    CFrame& frame = FrGet(id);
    const FrameAnchors own = std::exchange(frame.anchors, anchors);
    FrameRect rect = ComputeRect(frame);
    frame.anchors = own;
    KeepOnScreen(rect, frame.overhang);
    const FrameRect& around = frame.parent->clientRect;
    return {rect.Corner() - around.Corner(), rect.Size(), around.Size(), anchors.flags};
}

FrameRect FrameGetVisibleRect(HFrame frame) { return FrGetOrRoot(frame).visibleRect; }
FrameSize FrameGetScreenSize() { return State().size; }
f32 FrameGetPixelSize() { return State().pixelSize; }

f32 FrameSnapToPixel(f32 value) {
    f32 p = State().pixelSize;
    return std::ceil(value / p - 0.01f) * p;
}

// Halves are rounded up, or equal distances between frames would differ by up to 2 pixels.
Vec2 FrameSnapPointToPixel(Vec2 point) {
    f32 p = State().pixelSize;
    auto nearest = [p](f32 v) { return std::floor(v / p + 0.51f) * p; };
    return {nearest(point.x), nearest(point.y)};
}

Vec2 FrameMapPoint(HFrame source, Vec2 point, HFrame target) {
    const CFrame& from = FrGetOrRoot(source);
    const CFrame& to = FrGetOrRoot(target);
    ASSERT(&from != &to);
    return point + from.clientRect.Corner() - to.clientRect.Corner();
}

Vec2 FrameNormalizedToLocal(HFrame frame, Vec2 point) {
    FrameSize size = FrGet(frame).clientRect.Size();
    return {(point.x + 1) / 2 * size.width, (point.y + 1) / 2 * size.height};
}

void FrameSetPerspective(HFrame frame, u32 mode, f32 fieldOfView, f32 farDistance) {
    constexpr f32 referenceAspect = 1.3333334f;
    ASSERT(farDistance > 0);
    FrameRect area = FrGet(frame).visibleRect;
    if (IsEmpty(area))
        return;
    f32 aspect = area.Width() / area.Height();
    if (mode)
        fieldOfView = GrTransConvertFov(fieldOfView, referenceAspect, aspect);
    GrTransIdentity(GR_TRANS_PROJECTION);
    GrTransPerspective(GR_TRANS_PROJECTION, fieldOfView, aspect, farDistance);
}

void FrameUpdateSize(HFrame frame) { FrUpdateSize(FrGet(frame)); }
void FrameInvalidateLayout(HFrame frame) { FrInvalidateLayout(FrGet(frame)); }
