#include "Engine/Frame/FrInternal.h"

#include "Base/rtl/Log.h"
#include "Engine/Graphics/GrTrans.h"

#include <cmath>

namespace {

struct Screen {
    FrameSize size;                         // UI units
    f32 pixelSize = 1;
    u32 pixelWidth = 0, pixelHeight = 0;
    TList<CFrame, &CFrame::layoutLink> layoutQueue;
    u32 layoutPass = 0;
};
Screen& State() {
    static Screen screen;
    return screen;
}

// Smaller differences don't count as a change.
constexpr f32 TOLERANCE = 0.1f;
bool IsSame(f32 a, f32 b) { return std::fabs(a - b) < TOLERANCE; }
bool IsSame(const FrameRect& a, const FrameRect& b) {
    return IsSame(a.left, b.left) && IsSame(a.bottom, b.bottom) && IsSame(a.right, b.right) && IsSame(a.top, b.top);
}
bool IsSame(FrameSize a, FrameSize b) { return IsSame(a.width, b.width) && IsSame(a.height, b.height); }

FrameRect Overlap(const FrameRect& a, const FrameRect& b) {
    FrameRect overlap{std::max(a.left, b.left), std::max(a.bottom, b.bottom), std::min(a.right, b.right),
                      std::min(a.top, b.top)};
    overlap.left = std::min(overlap.left, overlap.right);
    overlap.bottom = std::min(overlap.bottom, overlap.top);
    return overlap;
}
bool IsEmpty(const FrameRect& rect) { return rect.left >= rect.right || rect.bottom >= rect.top; }

struct Edges { f32 low, high; };

// Returns the edges of an anchored rectangle on one axis. `near` and `far` are the edge flags of the axis. FrameAnchors
// explains what the two values mean.
Edges GetAnchoredEdges(u32 flags, u32 near, u32 far, f32 nearValue, f32 farValue, f32 parentLength) {
    Edges edges;
    if (flags & near && flags & far)            // each edge is measured from the parent's
        edges = {nearValue, parentLength - farValue};
    else if (flags & near)                      // both are measured from the parent's near edge
        edges = {nearValue, farValue};
    else if (flags & far)                       // both are measured from the parent's far edge
        edges = {parentLength - nearValue, parentLength - farValue};
    else                                        // both are measured outwards from the parent's centre
        edges = {parentLength / 2 - nearValue, parentLength / 2 + farValue};
    edges.high = std::max(edges.low, edges.high);
    return edges;
}

// The reverse of GetAnchoredEdges: calculates the anchor values of one axis for a position and a size.
void SetAnchorValues(u32 flags, u32 near, u32 far, f32 position, f32 size, f32 parentLength, f32& nearValue,
                     f32& farValue) {
    if (flags & near && flags & far) {
        nearValue = position;
        farValue = parentLength - position - size;
    } else if (flags & near) {
        nearValue = position;
        farValue = position + size;
    } else if (flags & far) {
        nearValue = parentLength - position;
        farValue = parentLength - position - size;
    } else {
        nearValue = parentLength / 2 - position;
        farValue = position + size - parentLength / 2;
    }
}

// Changes the anchor values of one axis so that the frame gets this size. If the frame is anchored to one edge of its
// parent, its own edge on that side stays where it is. If it is anchored to the centre, its own centre does. A frame
// that is anchored to both edges always follows its parent's size.
void ResizeAxis(u32 flags, u32 near, u32 far, f32 size, f32& nearValue, f32& farValue) {
    if (size < 0)
        size = 1;                           // the caller has subtracted more than there was
    if (flags & near && flags & far)
        return;
    if (flags & near) {                     // both values are measured from the parent's near edge
        farValue = nearValue + size;
    } else if (flags & far) {               // both are measured from the parent's far edge
        nearValue = farValue + size;
    } else {                                // both are measured outwards from the parent's centre
        const f32 centreOffset = (farValue - nearValue) / 2;    // from the parent's centre to the frame's
        nearValue = size / 2 - centreOffset;
        farValue = centreOffset + size / 2;
    }
}

constexpr FrameAnchors AnchorToBottomLeft(Vec2 position, FrameSize size) {
    return {FRAME_EDGE_LEFT | FRAME_EDGE_BOTTOM, position.x, position.y, position.x + size.width,
            position.y + size.height};
}

void SetAnchors(CFrame& frame, const FrameAnchors& anchors) {
    frame.anchors = anchors;
    FrQueueLayout(frame);
}

// A dimension of 0 isn't known yet. FillMissing takes it from the other size.
bool IsIncomplete(FrameSize size) { return !size.width || !size.height; }
FrameSize FillMissing(FrameSize size, FrameSize other) {
    return {size.width ? size.width : other.width, size.height ? size.height : other.height};
}

// Returns the size that the form gives to the frame, or 0.
FrameSize GetSizeByForm(const CFrame& frame) {
    const FrameSize parentSize = frame.parent->clientRect.Size();
    const FrameControlSize size =
        FrGetControlSize(frame, s32(std::lround(parentSize.width)), s32(std::lround(parentSize.height)));
    return {f32(size.width), f32(size.height)};
}

// Returns the frame's size. The anchors determine it or, if they don't, the form. If neither of them does, the frame's
// procedures are asked for the size. This sends messages, so the frame may be destroyed afterwards.
FrameSize ComputeSize(CFrame& frame, FrameSize anchoredSize) {
    FrameSize size = anchoredSize;
    if (IsIncomplete(size))
        size = FillMissing(size, GetSizeByForm(frame));
    if (IsIncomplete(size)) {
        const FrameSize screen = State().size;
        const FrameSize maximum = FillMissing(size, {screen.width, screen.height - frame.overhang});
        const FrameSize desired = FrGetDesiredSize(frame, maximum);
        if (!FrIsAlive(frame))
            return {};
        size = FillMissing(size, desired);
    }
    const FrameSize16 minimum = FrameGetDefSize(frame.id);
    return {std::max(size.width, f32(minimum.width)), std::max(size.height, f32(minimum.height))};
}

// Returns the position of the frame's lower left corner in its parent, based on its form or anchors.
Vec2 ComputePosition(const CFrame& frame, FrameSize size, const FrameRect& anchored, FrameSize parentSize) {
    if (!(frame.anchors.flags & FRAME_PLACE_BY_FORM)) {
        // A frame that is anchored to the top edge without a height grows downwards from there.
        const bool hangsFromTop = frame.anchors.flags & FRAME_EDGE_TOP && !anchored.Height();
        return {anchored.left, hangsFromTop ? anchored.bottom - size.height : anchored.bottom};
    }
    if (frame.controlIndex >= 0) {
        const Vec2 fromTop = FrGetControlPosition(frame, *frame.parent, size);
        return {fromTop.x, parentSize.height - fromTop.y - size.height};
    }
    if (!frame.name.empty() && FrIsVisible(frame))
        FrReportMissingControl(frame);
    return {};
}

// Returns the frame's new rectangle on the screen. Messages are sent, so the frame may be destroyed afterwards.
FrameRect ComputeRect(CFrame& frame) {
    if (!frame.parent)
        return FrGetScreenRect();
    const CFrame& parent = *frame.parent;
    if (frame.style & FRAME_STYLE_FILL)
        return parent.clientRect;

    const FrameSize parentSize = parent.clientRect.Size();
    const FrameRect anchored = FrGetAnchoredRect(frame.anchors, parentSize);
    const FrameSize size = ComputeSize(frame, anchored.Size());
    if (!FrIsAlive(frame))
        return {};
    Vec2 position = ComputePosition(frame, size, anchored, parentSize);
    constexpr u32 dialogStyle = FRAME_STYLE_MODAL | FRAME_STYLE_WINDOW;     // dialogs are always in the centre
    const FrameSize screen = State().size;
    if ((frame.style & dialogStyle) == dialogStyle)
        position = {screen.width / 2 - size.width / 2, screen.height / 2 - size.height / 2};
    else
        position += parent.clientRect.Corner() + Vec2{f32(parent.contentOffsetX), f32(parent.contentOffsetY)};
    return {position.x, position.y, position.x + size.width, position.y + size.height};
}

// Rounds outwards to whole pixels. Differences below a hundredth of a pixel are ignored.
FrameRect SnapOutwards(const FrameRect& rect) {
    f32 pixel = State().pixelSize;
    return {std::floor(rect.left / pixel + 0.01f) * pixel, std::floor(rect.bottom / pixel + 0.01f) * pixel,
            std::ceil(rect.right / pixel - 0.01f) * pixel, std::ceil(rect.top / pixel - 0.01f) * pixel};
}

// Moves the rectangle onto the screen. If it is larger than the screen, it is cut off.
void KeepOnScreen(FrameRect& rect, f32 overhang) {
    FrameRect screen = FrGetScreenRect();
    screen.top -= overhang;
    auto getOffset = [](f32 low, f32 high, f32 maximum) {
        if (low < 0)
            return -low;
        return high > maximum ? maximum - high : 0;
    };
    f32 dx = getOffset(rect.left, rect.right, screen.right), dy = getOffset(rect.bottom, rect.top, screen.top);
    rect = Overlap({rect.left + dx, rect.bottom + dy, rect.right + dx, rect.top + dy}, screen);
}

FrameRect GetVisibleRect(const CFrame& frame) {
    if (!frame.parent)
        return FrGetScreenRect();
    if (frame.style & FRAME_STYLE_VIEW || frame.flags & FR_CONTENT_OFFSET)
        return Overlap(frame.clientRect, frame.parent->visibleRect);
    return frame.style & FRAME_STYLE_WINDOW ? FrGetScreenRect() : frame.parent->visibleRect;
}

enum Change { UNCHANGED, MOVED, RESIZED };      // RESIZED: it may also have moved

// Stores the new rectangle unless it is nearly the same as the old one.
Change UpdateRect(FrameRect& rect, const FrameRect& newRect) {
    if (IsSame(newRect, rect))
        return UNCHANGED;
    const bool isResized = !IsSame(newRect.Size(), rect.Size());
    rect = newRect;
    return isResized ? RESIZED : MOVED;
}

// Updates the area that clips the frame itself. Returns true if it has changed. Sends messages if this makes the frame
// visible or invisible.
bool UpdateOuterClip(CFrame& frame) {
    const FrameRect clipArea = FrGetOuterClip(frame);
    const bool hasChanged = !IsSame(clipArea, frame.outerClip);
    frame.outerClip = clipArea;
    FrSetFlag(frame, FR_CLIPPED_OUT, IsEmpty(Overlap(frame.frameRect, clipArea)));
    return hasChanged;
}

// Returns the frame's area without its borders and caption.
FrameRect ComputeClientRect(const CFrame& frame) {
    const FrameRect insets = FrameGetInsets(frame.id);
    FrameRect client{frame.frameRect.left + insets.left, frame.frameRect.bottom + insets.bottom,
                     frame.frameRect.right - insets.right, frame.frameRect.top - insets.top};
    client.left = std::min(client.left, client.right);
    client.bottom = std::min(client.bottom, client.top);
    return client;
}

// Updates the area in which the children are visible. Returns true if it has changed.
bool UpdateVisibleRect(CFrame& frame) {
    if (UpdateRect(frame.visibleRect, GetVisibleRect(frame)) == UNCHANGED)
        return false;
    frame.innerClip = SnapOutwards(frame.visibleRect);
    FrDrawListInvalidate();                 // other viewports may be on the screen now
    return true;
}

void SendClientSize(CFrame& frame) {
    const Vec2 corner = frame.clientRect.Corner();
    FrameClientSizeMsg msg{frame.clientRect.Width(), frame.clientRect.Height(),
                           {frame.frameRect.left - corner.x, frame.frameRect.bottom - corner.y,
                            frame.frameRect.right - corner.x, frame.frameRect.top - corner.y}};
    FrSend(frame, FRAME_MSG_CLIENT_SIZE, &msg);
}

void SendPlaced(CFrame& frame) {
    const FrameRect& parentRect = frame.parent->clientRect;
    FramePlacedMsg msg{frame.frameRect.left - parentRect.left, frame.frameRect.bottom - parentRect.bottom,
                       frame.frameRect.Width(), frame.frameRect.Height(), parentRect.Width(), parentRect.Height()};
    FrSend(frame, FRAME_MSG_PLACED, &msg);
}

// The changes that a new rectangle causes in a frame.
struct RectChanges {
    Change frame = UNCHANGED;
    Change client = UNCHANGED;
    bool   hasNewOuterClip = false;
    bool   hasNewVisibleRect = false;

    bool IsResized() const { return frame == RESIZED || client == RESIZED; }
    bool AffectsChildren() const { return client != UNCHANGED || hasNewVisibleRect; }
    bool AffectsContent() const { return IsResized() || AffectsChildren() || hasNewOuterClip; }
};

// Updates all rectangles of the frame. This sends messages, so the frame may be destroyed afterwards.
RectChanges UpdateRects(CFrame& frame, const FrameRect& rect) {
    RectChanges changes;
    changes.frame = UpdateRect(frame.frameRect, rect);
    if (changes.frame != UNCHANGED)
        FrMouseInvalidateHover();
    changes.hasNewOuterClip = UpdateOuterClip(frame);
    if (!FrIsAlive(frame))
        return changes;
    const FrameRect clientRect = ComputeClientRect(frame);
    if (!FrIsAlive(frame))
        return changes;
    changes.client = UpdateRect(frame.clientRect, clientRect);
    changes.hasNewVisibleRect = UpdateVisibleRect(frame);
    return changes;
}

// Gives the frame its new rectangle, updates everything that depends on it, and notifies the frame. Its children are
// queued if they are affected.
void ApplyRect(CFrame& frame, FrameRect rect) {
    ASSERT(rect.left <= rect.right && rect.bottom <= rect.top);
    if (frame.style & FRAME_STYLE_WINDOW || frame.anchors.flags & FRAME_KEEP_ON_SCREEN)
        KeepOnScreen(rect, frame.overhang);
    const RectChanges changes = UpdateRects(frame, rect);
    if (!FrIsAlive(frame))
        return;
    if (changes.AffectsContent())
        FrContentOnPlaced(frame, changes.IsResized());
    if (changes.AffectsChildren() || !(frame.flags & FR_PLACED)) {
        for (CFrame& child : frame.children)
            FrQueueLayout(child);
    }
    if (changes.client == RESIZED || frame.flags & FR_LAYOUT_DIRTY) {
        FrChangeFlags(frame, 0, FR_LAYOUT_DIRTY);
        SendClientSize(frame);
        if (!FrIsAlive(frame))
            return;
    }
    const bool isNewlyPlaced = changes.frame != UNCHANGED || !(frame.flags & FR_PLACED);
    if (isNewlyPlaced && frame.parent)
        SendPlaced(frame);
}

}  // namespace

FrameRect FrGetScreenRect() { return {0, 0, State().size.width, State().size.height}; }

FrameRect FrGetOuterClip(const CFrame& frame) {
    if (!frame.parent || frame.style & FRAME_STYLE_WINDOW)
        return FrGetScreenRect();
    return frame.parent->innerClip;
}

FrameRect FrGetAnchoredRect(const FrameAnchors& anchors, FrameSize parent) {
    Edges horizontal =
        GetAnchoredEdges(anchors.flags, FRAME_EDGE_LEFT, FRAME_EDGE_RIGHT, anchors.xNear, anchors.xFar, parent.width);
    Edges vertical =
        GetAnchoredEdges(anchors.flags, FRAME_EDGE_BOTTOM, FRAME_EDGE_TOP, anchors.yNear, anchors.yFar, parent.height);
    return {horizontal.low, vertical.low, horizontal.high, vertical.high};
}

void FrQueueLayout(CFrame& frame) {
    if (FrIsAlive(frame))
        State().layoutQueue.AddTail(&frame);
}

void FrInvalidateLayout(CFrame& frame) {
    FrChangeFlags(frame, FR_LAYOUT_DIRTY, 0);
    FrQueueLayout(frame);
}

void FrResetLayout(CFrame& frame) {
    FrChangeFlags(frame, 0, FR_PLACED);
    frame.frameRect = frame.clientRect = frame.visibleRect = frame.innerClip = {};
    FrQueueLayout(frame);
    for (CFrame& child : frame.children)
        FrResetLayout(child);
}

// Lays out all queued frames, parents before their children. Message handlers can queue frames again, and two frames
// could keep queuing each other forever, so there is a limit for each frame.
void FrRunLayoutPass() {
    constexpr u32 maxLayouts = 100;
    auto& queue = State().layoutQueue;
    u32 pass = ++State().layoutPass;
    TList<CFrame, &CFrame::layoutLink> nextPass;
    while (CFrame* frame = queue.Head()) {
        frame->layoutLink.Unlink();
        // The frame is queued again when its parent is placed.
        if (frame->parent && !(frame->parent->flags & FR_PLACED))
            continue;
        if (frame->layoutPass != pass) {
            frame->layoutPass = pass;
            frame->layoutCount = 0;
        }
        if (frame->layoutCount++ >= maxLayouts) {
            LogPrintfOnce(LOG_ERROR, __FILE_NAME__, __LINE__, "Frame: the layout of frame %u doesn't settle",
                          frame->id);
            nextPass.AddTail(frame);
            continue;
        }
        FrameRect rect = ComputeRect(*frame);
        if (FrIsAlive(*frame))
            ApplyRect(*frame, rect);
        if (FrIsAlive(*frame))
            FrApplyRules(*frame);
        if (FrIsAlive(*frame))
            FrChangeFlags(*frame, FR_PLACED, 0);
    }
    queue = std::move(nextPass);
}

// Returns true if the anchors or the form determine both dimensions.
static bool HasFixedSize(const CFrame& frame) {
    const FrameSize anchoredSize = FrGetAnchoredRect(frame.anchors, frame.parent->clientRect.Size()).Size();
    return !IsIncomplete(FillMissing(anchoredSize, GetSizeByForm(frame)));
}

// Called when something has changed that the frame's size depends on. Notifies the parents that depend on that size.
void FrUpdateSize(CFrame& frame) {
    if (CFrame* parent = frame.parent) {
        if (frame.style & FRAME_STYLE_RESIZE_PARENT)
            FrUpdateSize(*parent);
        if (FrIsAlive(*parent) && frame.style & FRAME_STYLE_RELAYOUT_PARENT)
            FrInvalidateLayout(*parent);
        if (!FrIsAlive(frame))
            return;
    }
    FrNotifyParent(frame, FRAME_NOTIFY_SIZE);
    if (FrIsAlive(frame) && frame.parent && !HasFixedSize(frame))
        FrQueueLayout(frame);
}

// The windows need at least this many pixels. On smaller screens, the whole interface is shrunk.
constexpr f32 MIN_SCREEN_WIDTH = 792, MIN_SCREEN_HEIGHT = 536;

// Returns the scale of the interface: 1 is the normal size, and lower values make it fit on small screens.
static f32 GetZoom(f32 screenWidth, f32 screenHeight) {
    if (screenWidth >= MIN_SCREEN_WIDTH && screenHeight >= MIN_SCREEN_HEIGHT)
        return 1;
    const f32 zoom = std::min(screenWidth / MIN_SCREEN_WIDTH, screenHeight / MIN_SCREEN_HEIGHT);
    return zoom > 0 ? zoom : 1;             // 0: there is no screen
}

// Returns how many pixels a UI unit has before the interface is shrunk. It depends on the text size.
static f32 GetPixelsPerUnit(f32 screenWidth, f32 screenHeight) {
    constexpr f32 fullDiagonal = 1280, scaleOnSmallScreens = 0.9f;      // leaves more space on small screens
    const bool fitsWindows = screenWidth >= MIN_SCREEN_WIDTH && screenHeight >= MIN_SCREEN_HEIGHT;
    const bool isSmall = screenWidth * screenWidth + screenHeight * screenHeight < fullDiagonal * fullDiagonal;
    return fitsWindows && isSmall ? FontGetScale() * scaleOnSmallScreens : FontGetScale();
}

// Calculates the size of the screen in UI units. For example, if a unit is normally a pixel and the screen has 396 x
// 268 pixels, the interface is shrunk by a zoom of 0.5, and the screen has 792 x 536 units. `pixelSize` is still 1,
// because it doesn't include the zoom (see FrGetScreenPixelSize).
void FrSetScreenPixels(u32 width, u32 height) {
    Screen& screen = State();
    const f32 exactWidth = f32(width), exactHeight = f32(height);
    const f32 zoom = GetZoom(exactWidth, exactHeight);
    screen.pixelSize = 1 / GetPixelsPerUnit(exactWidth, exactHeight);
    // The size in pixels of a screen that shows just as much without shrinking the interface
    const f32 fullWidth = exactWidth / zoom, fullHeight = exactHeight / zoom;
    screen.size = {fullWidth * screen.pixelSize, fullHeight * screen.pixelSize};
    if (width != screen.pixelWidth || height != screen.pixelHeight) {
        screen.pixelWidth = width;
        screen.pixelHeight = height;
        FrBroadcast(FRAME_MSG_SCREEN_SIZE);
    }
}

FrameSize FrGetScreenPixelSize() {
    const Screen& screen = State();
    return {screen.size.width / f32(screen.pixelWidth), screen.size.height / f32(screen.pixelHeight)};
}

// Returns the space that the frame can use, including its borders. It is at least the frame's default size. A maximum
// of 0 means that the space is unlimited.
static FrameSize GetAvailableSize(const CFrame& frame, FrameSize maximum) {
    constexpr f32 unlimited = 100000;
    const FrameSize16 minimum = FrameGetDefSize(frame.id);
    return {maximum.width > 0 ? std::max(maximum.width, f32(minimum.width)) : unlimited,
            maximum.height > 0 ? std::max(maximum.height, f32(minimum.height)) : unlimited};
}

// Returns the size that the frame needs within the maximum, including its borders. On each axis, the first of these
// that isn't 0 is used: the size from its procedures, the size of its form, and the space that its placement rules
// need.
FrameSize FrGetDesiredSize(CFrame& frame, FrameSize maximum) {
    const FrameSize outer = GetAvailableSize(frame, maximum);
    const FrameRect insets = FrameGetInsets(frame.id);
    if (!FrIsAlive(frame))
        return {};
    const FrameSize available{std::max(outer.width - insets.left - insets.right, 0.0f),
                              std::max(outer.height - insets.bottom - insets.top, 0.0f)};

    FrameSize size;
    FrameMeasureMsg msg{available.width, available.height, &size};
    FrSend(frame, FRAME_MSG_MEASURE, &msg);
    if (!FrIsAlive(frame))
        return {};
    const FrameSize16 form = FrGetFormDefSize(frame);
    size =
        FillMissing(size, {std::min(f32(form.width), available.width), std::min(f32(form.height), available.height)});
    if (IsIncomplete(size) && !frame.rules.empty()) {
        const FrameSize measuredByRules = FrMeasureRules(frame, available);
        if (!FrIsAlive(frame))
            return {};
        size = FillMissing(size, measuredByRules);
    }
    return {size.width + insets.left + insets.right, size.height + insets.bottom + insets.top};
}

// Returns the hit code for a point on the screen. The frame's procedures can change it.
s32 FrHitTest(CFrame& frame, Vec2 point) {
    if (!FrGetOuterClip(frame).Contains(point))
        return FRAME_HIT_NOTHING;
    s32 code = frame.frameRect.Contains(point) ? FRAME_HIT_CLIENT : FRAME_HIT_NOTHING;
    FrameHitTestMsg msg{point.x - frame.frameRect.left, point.y - frame.frameRect.bottom, frame.frameRect.Width(),
                        frame.frameRect.Height(), &code};
    FrSend(frame, FRAME_MSG_HIT_FRAME, &msg);
    if (code != FRAME_HIT_CLIENT || !FrIsAlive(frame))
        return code;
    msg = {point.x - frame.clientRect.left, point.y - frame.clientRect.bottom, frame.clientRect.Width(),
           frame.clientRect.Height(), &code};
    FrSend(frame, FRAME_MSG_HIT_CLIENT, &msg);
    return code;
}

// Sets the transform for the frame's models. Their local coordinates begin at a whole pixel.
void FrSetDrawingTransform(const CFrame& frame, bool useInnerClip) {
    FrameRect area = useInnerClip ? frame.innerClip : FrGetOuterClip(frame);
    if (IsEmpty(area))
        return;
    Vec2 corner = FrameSnapPointToPixel(frame.clientRect.Corner());
    GrTransIdentity(GR_TRANS_PROJECTION);
    GrTransOrtho(GR_TRANS_PROJECTION, {area.left, area.bottom, area.right, area.top}, 1);
    GrTransIdentity(GR_TRANS_VIEW);
    GrTransTranslate(GR_TRANS_VIEW, {corner.x, corner.y, 0});
    if (frame.flags & FR_ROTATED) {
        // Rotate by 90 degrees to the left around the lower left corner, then move the content back into the frame:
        // x' = width - y, y' = x.
        GrTransMultiply(GR_TRANS_VIEW, {0, -1, 0, frame.clientRect.Width()}, {1, 0, 0, 0}, {0, 0, 1, 0});
    }
}

void FrPlaceFromTopLeft(CFrame& frame, Vec2 fromTopLeft) {
    // The anchors may have a size below the minimum. A size of 0 means that the frame determines its own.
    FrameSize size = FrGetAnchoredRect(frame.anchors, frame.parent->clientRect.Size()).Size();
    const FrameSize16 minimum = FrameGetDefSize(frame.id);
    size = {size.width ? std::max(size.width, f32(minimum.width)) : 0,
            size.height ? std::max(size.height, f32(minimum.height)) : 0};
    SetAnchors(frame, {FRAME_EDGE_LEFT | FRAME_EDGE_TOP, fromTopLeft.x, fromTopLeft.y + size.height,
                       fromTopLeft.x + size.width, fromTopLeft.y});
}

void FrPlaceFromBottomLeft(CFrame& frame, Vec2 position, FrameSize size) {
    SetAnchors(frame, AnchorToBottomLeft(position, size));
}

void FrSetSize(CFrame& frame, const f32* width, const f32* height) {
    FrameAnchors& anchors = frame.anchors;
    if (width)
        ResizeAxis(anchors.flags, FRAME_EDGE_LEFT, FRAME_EDGE_RIGHT, *width, anchors.xNear, anchors.xFar);
    if (height)
        ResizeAxis(anchors.flags, FRAME_EDGE_BOTTOM, FRAME_EDGE_TOP, *height, anchors.yNear, anchors.yFar);
    FrQueueLayout(frame);
}

void FrameSetAnchoredRect(HFrame id, Vec2 position, FrameSize size, u32 flags) {
    CFrame& frame = FrGet(id);
    if (!frame.parent)
        return;
    FrameSize parentSize = frame.parent->clientRect.Size();
    FrameAnchors anchors{flags};
    SetAnchorValues(flags, FRAME_EDGE_LEFT, FRAME_EDGE_RIGHT, position.x, size.width, parentSize.width, anchors.xNear,
                    anchors.xFar);
    SetAnchorValues(flags, FRAME_EDGE_BOTTOM, FRAME_EDGE_TOP, position.y, size.height, parentSize.height, anchors.yNear,
                    anchors.yFar);
    SetAnchors(frame, anchors);
}

void FrameSetRect(HFrame frame, Vec2 position, FrameSize size) {
    FrameSetAnchoredRect(frame, position, size, FRAME_EDGE_LEFT | FRAME_EDGE_BOTTOM);
}

void FrameMoveTo(HFrame id, Vec2 position) {
    CFrame& frame = FrGet(id);
    if (frame.parent)
        FrPlaceFromBottomLeft(frame, position,
                              FrGetAnchoredRect(frame.anchors, frame.parent->clientRect.Size()).Size());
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
    FrameSize16 control = FrGetControlDefSize(frame);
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
    auto toWholeUnits = [](f32 value) { return s16(std::clamp(std::nearbyint(value), -32768.0f, 32767.0f)); };
    s16 x = toWholeUnits(offset.x), y = toWholeUnits(offset.y);
    if (frame.flags & FR_CONTENT_OFFSET && x == frame.contentOffsetX && y == frame.contentOffsetY)
        return;
    frame.contentOffsetX = x;
    frame.contentOffsetY = y;
    if (!(frame.flags & FR_CONTENT_OFFSET)) {
        // From now on, the frame clips its children, so it needs a new layout itself.
        FrChangeFlags(frame, FR_CONTENT_OFFSET, 0);
        FrQueueLayout(frame);
    }
    for (CFrame& child : frame.children)    // they move by the offset
        FrQueueLayout(child);
}

FrameRect FrameGetInsets(HFrame id) {
    FrameRect insets;
    FrSend(FrGet(id), FRAME_MSG_GET_INSETS, 0, &insets);
    return insets;
}

FrameSize FrameGetDesiredSize(HFrame frame, FrameSize maximum) { return FrGetDesiredSize(FrGet(frame), maximum); }

FrameGeometry FrameGetGeometry(HFrame id) {
    const CFrame& frame = FrGetOrRoot(id);
    if (!frame.parent)
        return {{}, frame.frameRect.Size(), FrameGetScreenSize(), frame.anchors.flags};
    return {frame.frameRect.Corner() - frame.parent->clientRect.Corner(), frame.frameRect.Size(),
            frame.parent->clientRect.Size(), frame.anchors.flags};
}

FrameGeometry FrameFindGeometry(HFrame id, const FrameAnchors& anchors) {
    CFrame& frame = FrGet(id);
    // ComputeRect uses the anchors of the frame.
    const FrameAnchors previousAnchors = std::exchange(frame.anchors, anchors);
    FrameRect rect = ComputeRect(frame);
    frame.anchors = previousAnchors;
    KeepOnScreen(rect, frame.overhang);
    const FrameRect& parentRect = frame.parent->clientRect;
    return {rect.Corner() - parentRect.Corner(), rect.Size(), parentRect.Size(), anchors.flags};
}

FrameRect FrameGetVisibleRect(HFrame frame) { return FrGetOrRoot(frame).visibleRect; }
FrameSize FrameGetScreenSize() { return State().size; }
f32 FrameGetPixelSize() { return State().pixelSize; }

f32 FrameSnapToPixel(f32 value) {
    f32 pixelSize = State().pixelSize;
    return std::ceil(value / pixelSize - 0.01f) * pixelSize;
}

// Always rounds halves up. Otherwise, equal gaps between frames could differ by up to 2 pixels.
Vec2 FrameSnapPointToPixel(Vec2 point) {
    f32 pixelSize = State().pixelSize;
    auto roundToPixel = [pixelSize](f32 value) { return std::floor(value / pixelSize + 0.51f) * pixelSize; };
    return {roundToPixel(point.x), roundToPixel(point.y)};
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
    const f32 aspect = area.Width() / area.Height();
    const bool isAngleForReference = mode != 0;
    if (isAngleForReference)
        fieldOfView = GrTransConvertFov(fieldOfView, referenceAspect, aspect);
    GrTransIdentity(GR_TRANS_PROJECTION);
    GrTransPerspective(GR_TRANS_PROJECTION, fieldOfView, aspect, farDistance);
}

void FrameUpdateSize(HFrame frame) { FrUpdateSize(FrGet(frame)); }
void FrameInvalidateLayout(HFrame frame) { FrInvalidateLayout(FrGet(frame)); }
