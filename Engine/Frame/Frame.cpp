#include "Engine/Frame/FrInternal.h"

#include "Base/Platform/OsPath.h"
#include "Base/rtl/Str.h"
#include "Engine/Frame/Evt.h"
#include "Engine/Frame/EvtGr.h"
#include "Engine/Graphics/GrDev.h"
#include "Engine/Graphics/GrImage.h"
#include "Engine/Graphics/GrMat.h"

#include <cmath>

namespace {

// Smooths the frame times, which vary with the scheduler. The results add up to the raw times.
struct Smoother {
    f32 average = 0.03f;
    f32 carry = 0;

    f32 Next(f32 raw) {
        if (raw >= 0.25f)    // a pause: don't spread it over the next frames
            return raw + std::exchange(carry, 0.0f);
        average += (raw - average) * 0.125f;
        f32 result = average + carry * 0.125f;
        carry += raw - result;
        return result;
    }
};

// During a replay, each drawn frame can be saved as an image.
struct Capture {
    static constexpr ImgSize SIZE = {640, 480};
    ImgMipChain screen = nullptr;
    ImgMipChain image = nullptr;
    u32 frameCount = 0;
};

struct System {
    bool isRunning = false;
    CFrame* root = nullptr;
    bool hasScreen = false;
    bool wasResized = false;
    f32 undrawnSeconds = 0;                 // while there was no screen
    FrameTickMsg tick = {};
    Smoother smoother;
    s32 textSize = 0;
    bool textSizeAuto = false;
    Capture capture;
};
System s_system;

constexpr EvtScreenSize FALLBACK_SCREEN = {1024, 768};

void OnTick(const EvtDispatchInfo& info, const void* data) {
    ASSERT(info.size == sizeof(u32));
    f32 raw = f32(*static_cast<const u32*>(data)) * 0.001f;
    s_system.tick = {s_system.smoother.Next(raw), raw};
    if (s_system.tick.smoothed <= 0)
        return;
    FrMsgFreeDestroyed();
    FrameTickMsg msg = s_system.tick;
    FrBroadcast(FRAME_MSG_TICK, &msg);
}

void SaveFrameImage() {
    Capture& capture = s_system.capture;
    if (!capture.screen)
        return;
    u32 number = capture.frameCount++;      // a frame that can't be saved leaves a gap
    if (!GrDevSaveScreenshot(nullptr, IMG_ARGB_8888, Capture::SIZE, capture.screen))
        return;
    GrImageBlt(capture.image, nullptr, IMG_RGB_888, capture.screen, nullptr, IMG_ARGB_8888, Capture::SIZE, 1, 0);
    GrImageSaveFile(StrFormatW(u"capture/%08u.bmp", number).c_str(), capture.image, nullptr, IMG_RGB_888,
                    Capture::SIZE, 1);
}

// Returns the time by which the drawn content advances: at most a second, even if there was no screen for longer.
f32 TakeDrawSeconds() {
    f32 seconds = s_system.tick.smoothed;
    if (s_system.undrawnSeconds) {          // this is the first frame after the screen was missing
        seconds = s_system.undrawnSeconds;
        s_system.undrawnSeconds = 0;
    }
    ASSERT(seconds >= 0);
    return std::min(seconds, 1.0f);
}

// Draws the screen once, after everything that can change it: timers, layout, and the frames' own updates.
void OnDraw(const EvtDispatchInfo& info, const void*) {
    if (s_system.tick.smoothed <= 0)
        return;
    auto* check = static_cast<EvtDrawCheck*>(info.extra);
    ASSERT(check);
    FramePreDrawMsg preDraw{s_system.tick.smoothed, s_system.tick.raw, check};
    FrBroadcast(FRAME_MSG_PRE_DRAW, &preDraw);
    FrTimersUpdate(s_system.tick.raw);
    if (!s_system.hasScreen) {
        s_system.undrawnSeconds += s_system.tick.smoothed;
        return;
    }
    const f32 seconds = TakeDrawSeconds();

    FrRunLayoutPass();
    FrMouseUpdateHover();
    GrDevValidate(nullptr);
    f32 drawSeconds = seconds;              // a copy, which the receivers could change
    FrBroadcast(FRAME_MSG_DRAW, &drawSeconds);
    FrContentUpdate(seconds);
    FrCursorUpdate();
    if (std::exchange(s_system.wasResized, false))
        GrDevClear(nullptr, DDI_CLEAR_DEPTH, 0);
    FrCacheDraw(seconds);
    FrCursorDraw();
    SaveFrameImage();
    FrBroadcast(FRAME_MSG_DRAW_END);
    GrDevBeginFrame(nullptr);               // presents this frame, and begins the next one
}

void OnScreenSize(const EvtDispatchInfo& info, const void* data) {
    ASSERT(info.size == sizeof(EvtScreenSize));
    auto* size = static_cast<const EvtScreenSize*>(data);
    bool hasScreen = size->width && size->height;
    if (!hasScreen && s_system.hasScreen)
        s_system.undrawnSeconds = 0;
    s_system.hasScreen = hasScreen;
    if (!hasScreen)
        return;
    FrSetScreenPixels(size->width, size->height);
    FrResetLayout(FrRoot());
    FrCursorOnScreenChanged();
    s_system.wasResized = true;
}

void OnPosted(const EvtDispatchInfo&, const void* data) {
    auto* posted = static_cast<const EvtPosted*>(data);
    FrameAppEventMsg msg{posted->code, posted->key, posted->size, posted->Data()};
    FrBroadcast(FRAME_MSG_APP_EVENT, &msg);
}

// Lets an input method show its own windows on top of the game in full-screen mode. This needs a lockable back buffer,
// which can't have antialiasing.
void ShowInputWindows() {
    if (GrDevGetProfileSetting(nullptr, GR_PROFILE_FULL_SCREEN, GR_SETTING_LOCKABLE))
        return;
    GrDevSetProfileSetting(nullptr, GR_PROFILE_FULL_SCREEN, GR_SETTING_LOCKABLE, 1);
    GrDevSetProfileSetting(nullptr, GR_PROFILE_FULL_SCREEN, GR_SETTING_ANTIALIAS, 0);
}

void OnImeState(const EvtDispatchInfo& info, const void* data) {
    auto* state = static_cast<const EvtImeState*>(data);
    constexpr u32 modeWithWindows = 3;
    const bool hasOwnWindows = state->mode == modeWithWindows && !state->hidesWindows;
    if (hasOwnWindows)
        ShowInputWindows();
    FrameInputModeMsg msg{FrKeyGetImeMode(), state->mode};
    FrKeyOnIme(info.type, data);            // stores the new mode
    if (msg.oldMode != msg.newMode)
        FrBroadcast(FRAME_MSG_INPUT_MODE, &msg);
}

void OnIme(const EvtDispatchInfo& info, const void* data) { FrKeyOnIme(info.type, data); }

// Passes the event's record to the procedure.
template <typename T, void (*Procedure)(const T&)>
void CallWith(const EvtDispatchInfo&, const void* data) {
    Procedure(*static_cast<const T*>(data));
}

constexpr struct { u32 type; EvtHandler handler; } HANDLERS[] = {
    {EvtTypeTick, OnTick},
    {EvtTypeDraw, OnDraw},
    {EvtTypeChar, CallWith<EvtChar, FrKeyOnChar>},
    {EvtTypeCursor, [](const EvtDispatchInfo&, const void* data) { FrameShowCursor(*static_cast<const u32*>(data)); }},
    {EvtTypeImeListClosed, OnIme},
    {EvtTypeImeListChanged, OnIme},
    {EvtTypeImeListOpened, OnIme},
    {EvtTypeImeChar, CallWith<EvtChar, FrKeyOnImeChar>},
    {EvtTypeImeState, OnImeState},
    {EvtTypeImeReading, OnIme},
    {EvtTypeImeEnd, OnIme},
    {EvtTypeImeNotice, OnIme},
    {EvtTypeImeComposition, OnIme},
    {EvtTypeKeyDown, CallWith<EvtKey, FrKeyOnDown>},
    {EvtTypeKeyUp, CallWith<EvtKey, FrKeyOnUp>},
    {EvtTypeMouseDown, CallWith<EvtMouse, FrMouseOnDown>},
    {EvtTypeMouseLeave, [](const EvtDispatchInfo&, const void*) { FrMouseOnLeave(); }},
    // A window that loses the focus also loses the mouse. Releases that arrive later have no position, so they must
    // count neither as clicks nor as drops.
    {EvtTypeFocusLost, [](const EvtDispatchInfo&, const void*) { FrMouseOnLeave(); }},
    {EvtTypeMouseMove, CallWith<EvtMouse, FrMouseOnMove>},
    {EvtTypeMouseRelative, CallWith<EvtMouse, FrMouseOnRelative>},
    {EvtTypeMouseUp, CallWith<EvtMouse, FrMouseOnUp>},
    {EvtTypeMouseWheel, CallWith<EvtMouse, FrMouseOnWheel>},
    {EvtTypePosted, OnPosted},
    {EvtTypeScreenSize, OnScreenSize},
};

// Prepares a replay. If there is a folder named "capture", each drawn frame is saved there as an image.
void StartCapture() {
    FrameShowCursor(false);
    std::vector<PathFindEntry> folders;
    PathFindFiles(folders, u"capture", PathFindFolder);
    if (folders.empty())
        return;
    GrDevSetProfileSetting(nullptr, GR_PROFILE_HIDDEN, GR_SETTING_WIDTH, Capture::SIZE.width);
    GrDevSetProfileSetting(nullptr, GR_PROFILE_HIDDEN, GR_SETTING_HEIGHT, Capture::SIZE.height);
    GrDevSetProfile(nullptr, GR_PROFILE_HIDDEN);
    s_system.capture.screen = GrImageAlloc(IMG_ARGB_8888, Capture::SIZE, 1, nullptr);
    s_system.capture.image = GrImageAlloc(IMG_RGB_888, Capture::SIZE, 1, nullptr);
}

CFrame& CreateFrame(CFrame* parent, u32 style, u32 childId, FrameProc procedure, FrameArg param, const char16_t* name) {
    auto& frame = *new CFrame;
    frame.childId = childId;
    frame.style = style;
    frame.textStyle = parent ? parent->textStyle : 0;
    if (!parent)
        s_system.root = &frame;
    FrMsgAssignId(frame);
    FrRelationAdd(frame, parent, name);
    FrQueueLayout(frame);
    FrCursorInit();                         // does nothing after the first frame
    FrOrderInvalidate();
    FrMsgInstallChain(frame, procedure, param);
    return frame;
}

// Returns the text size that suits the display: one step larger for each of the sizes below.
s32 FrameAutoTextSize() {
    u32 profile = GrDevGetProfile(nullptr);
    u32 width = GrDevGetProfileSetting(nullptr, profile, GR_SETTING_WIDTH);
    u32 height = GrDevGetProfileSetting(nullptr, profile, GR_SETTING_HEIGHT);
    constexpr EvtScreenSize steps[] = {{1024, 768}, {1280, 1024}, {1600, 1200}};
    s32 size = -1;
    for (const EvtScreenSize& step : steps)
        size += width >= step.width && height >= step.height;
    return size;
}

void ApplyTextSize(s32 size) {
    FontSetSize(size);
    s_system.textSize = size;
}

void UpdateScreenSize() {
    EvtScreenSize size = EvtGetScreenSize();
    if (size.width && size.height)
        FrSetScreenPixels(size.width, size.height);
}

}  // namespace

CFrame& FrGet(HFrame id) {
    CFrame* frame = FrFind(id);
    ASSERT(id && frame);
    return *frame;
}
CFrame& FrGetOrRoot(HFrame id) { return id ? FrGet(id) : FrRoot(); }
CFrame& FrRoot() {
    ASSERT(s_system.root);
    return *s_system.root;
}
bool FrIsSystemRunning() { return s_system.isRunning; }

void FrChangeFlags(CFrame& frame, u32 set, u32 clear) {
    u32 flags = (frame.flags & ~clear) | set;
    u32 changed = flags ^ frame.flags;
    if (!changed)
        return;
    frame.flags = flags;
    FrCacheOnFlagsChanged(changed);
    FrContentOnFlagsChanged(frame, changed);
    FrKeyOnFlagsChanged(frame, changed);
    FrMouseOnFlagsChanged(frame, changed);
}

// Called after a frame has been destroyed. Updates the parent if its size or layout depends on that frame.
static void UpdateParent(const CFrame& destroyedFrame) {
    CFrame* parent = destroyedFrame.parent;
    if (!parent || parent->flags & FR_DESTROYING)
        return;
    if (destroyedFrame.style & FRAME_STYLE_RESIZE_PARENT)
        FrUpdateSize(*parent);
    if (destroyedFrame.style & FRAME_STYLE_RELAYOUT_PARENT && FrIsAlive(*parent))
        FrInvalidateLayout(*parent);
}

// Destroys the frame after its children. Each message may have destroyed the frame already, so check after each one.
// The frame goes through three states:
//   FR_DESTROYING   the parent has been notified, and the children are being destroyed
//   isLeavingTree   the frame has left its parent, and its procedures get FRAME_MSG_DESTROY
//   isDead          the frame can't be found any more
void FrDestroy(CFrame& frame) {
    if (!FrIsAlive(frame) || frame.isLeavingTree)
        return;
    if (!(frame.flags & FR_DESTROYING)) {
        FrChangeFlags(frame, FR_DESTROYING, 0);
        FrNotifyParent(frame, FRAME_NOTIFY_DESTROYING);
        if (!FrIsAlive(frame) || frame.isLeavingTree)
            return;
    }
    while (CFrame* child = frame.children.Tail()) {
        FrDestroy(*child);
        if (!FrIsAlive(frame) || frame.isLeavingTree)
            return;
    }
    frame.isLeavingTree = true;
    FrRelationRemove(frame);
    FrRemoveWindow(frame);
    FrMsgDestroyChain(frame);
    // Procedures that handled the message may have created new children.
    while (CFrame* child = frame.children.Tail())
        FrDestroy(*child);

    // From here on, the frame can't be found. So message handlers can't give it back what the following calls take
    // away, such as the focus.
    frame.isDead = true;
    FrKeyOnDestroyed(frame);
    FrMouseOnDestroyed(frame);
    FrTextOnDestroyed(frame);
    FrTipOnDestroyed(frame);
    FrTimersOnDestroyed(frame);
    FrNonclientOnDestroyed(frame);
    FrCursorOnDestroyed(frame);
    FrContentOnDestroyed(frame);
    frame.layoutLink.Unlink();
    FrOrderInvalidate();
    FrMsgOnDestroyed(frame);
    UpdateParent(frame);
}

void FrameSystemInit(HGrDevice device) {
    ASSERT(!s_system.isRunning && device);
    if (EvtIsPlayback())
        StartCapture();
    EvtGrSetDevice(device);
    for (const auto& entry : HANDLERS)
        EvtSetHandler(entry.type, entry.handler, 0);
    EvtScreenSize size = EvtGetScreenSize();
    s_system.hasScreen = size.width && size.height;
    if (!s_system.hasScreen)
        size = FALLBACK_SCREEN;
    FrSetScreenPixels(size.width, size.height);
    CFrame& root = CreateFrame(nullptr, 0, 0, nullptr, {}, nullptr);
    FrChangeFlags(root, FR_CREATED, 0);
    s_system.isRunning = true;
}

void FrameSystemShutdown() {
    if (!s_system.isRunning)
        return;
    FrDestroy(*s_system.root);
    FrCacheShutdown();
    FrMouseShutdown();
    FrKeyShutdown();
    FrMsgShutdown();
    FrModelFreeTextures();
    FontShutdown();
    if (s_system.capture.screen) {
        GrImageFree(s_system.capture.screen);
        GrImageFree(s_system.capture.image);
    }
    s_system = {};
}

HFrame FrameCreate(HFrame parent, u32 style, u32 childId, FrameProc procedure, FrameArg param, const char16_t* name) {
    CFrame& frame = CreateFrame(&FrGetOrRoot(parent), style, childId, procedure, param, name);
    if (FrIsAlive(frame))
        FrChangeFlags(frame, FR_CREATED, 0);
    if (FrIsAlive(frame))
        FrNotifyParent(frame, FRAME_NOTIFY_CREATED);
    if (FrIsAlive(frame))
        FrSend(frame, FRAME_MSG_CREATED);
    return frame.id;
}

bool FrameClose(HFrame id) {
    CFrame& frame = FrGet(id);
    u32 refused = 0;
    FrSend(frame, FRAME_MSG_QUERY_CLOSE, 0, &refused);
    if (!FrIsAlive(frame))
        return true;
    if (refused)
        return false;
    FrNotifyParent(frame, FRAME_NOTIFY_CLOSE, 0, &refused);
    if (!FrIsAlive(frame))
        return true;
    if (refused)
        return false;
    FrDestroy(frame);
    return true;
}

void FrameDestroy(HFrame id) {
    if (CFrame* frame = id ? FrFind(id) : nullptr) {
        ASSERT(frame->flags & FR_CREATED);
        FrDestroy(*frame);
    }
}

void FrameDestroyChildren(HFrame id) {
    ASSERT(id);
    CFrame* frame = FrFind(id);
    while (frame && FrIsAlive(*frame) && !frame->children.IsEmpty())
        FrDestroy(*frame->children.Tail());
}

bool FrameIsDestroying(HFrame frame) { return FrGet(frame).flags & FR_DESTROYING; }
bool FrameIsValid(HFrame frame) { return FrFind(frame); }

// The children of a window look different while it is disabled.
static void InvalidateDescendants(CFrame& frame) {
    for (CFrame& child : frame.children)
        if (!(child.style & FRAME_STYLE_WINDOW)) {
            FrContentInvalidate(child, ~0u);
            InvalidateDescendants(child);
        }
}

void FrameEnable(HFrame id, bool enable) {
    CFrame& frame = FrGet(id);
    if (enable == !(frame.flags & FR_DISABLED))
        return;
    FrSetFlag(frame, FR_DISABLED, !enable);
    InvalidateDescendants(frame);
    if (FrIsAlive(frame))
        FrSend(frame, FRAME_MSG_ENABLE, enable);
}

void FrameShow(HFrame id, bool show) {
    CFrame& frame = FrGet(id);
    if (show == !(frame.flags & FR_HIDDEN))
        return;
    FrSetFlag(frame, FR_HIDDEN, !show);
    if (FrIsAlive(frame))
        FrSend(frame, FRAME_MSG_SHOW, show);
}

bool FrameIsEnabled(HFrame frame) { return !(FrGet(frame).flags & FR_DISABLED); }
bool FrameIsShown(HFrame frame) { return !(FrGet(frame).flags & FR_HIDDEN); }
bool FrameHasFocus(HFrame frame) { return FrGet(frame).flags & FR_FOCUS; }
bool FrameIsMouseOver(HFrame frame) { return FrGet(frame).flags & FR_MOUSE_OVER; }
u32 FrameTestStyle(HFrame frame, u32 mask) { return FrGet(frame).style & mask; }
void FrameSetUserData(HFrame frame, FrameArg data) { FrGet(frame).userData = data; }
FrameArg FrameGetUserData(HFrame frame) { return FrGet(frame).userData; }

void FrameSetHideWithUi(HFrame id, bool hide) {
    FrSetFlag(FrGet(id), FR_INTERFACE, hide);
}

void FrameSetCacheNotify(HFrame id, bool notify) {
    FrSetFlag(FrGet(id), FR_NO_SELF_DRAW, !notify);
}

void FrameSetLanguage(u32 language, u32 flags) {
    if (!(flags & FrameLanguageTextOnly)) {
        FontSetLanguage(language);
        UpdateScreenSize();
        FrResetLayout(FrRoot());
    }
    FrDecodeAllTitles();
    FrameLanguageMsg msg{language, u32((flags & FrameLanguageFlag) != 0)};
    FrBroadcast(FRAME_MSG_LANGUAGE, &msg);
}

void FrameSetTextSize(s32 size) {
    ASSERT(FrameTextSizeAuto <= size && size <= 2);
    s_system.textSizeAuto = size == FrameTextSizeAuto;
    ApplyTextSize(s_system.textSizeAuto ? FrameAutoTextSize() : size);
    UpdateScreenSize();
    FrResetLayout(FrRoot());
}

s32 FrameGetTextSize() {
    if (s_system.textSizeAuto && FrameAutoTextSize() != s_system.textSize)
        FrameSetTextSize(FrameTextSizeAuto);
    return s_system.textSize;
}

bool FrameIsTextSizeAuto() { return s_system.textSizeAuto; }
f32 FrameGetFontScale() { return FontGetScale(); }

intptr_t FrameDrawPartProc(const FrameMsg& msg, FrameArg a, FrameArg b) {
    if (msg.message != FRAME_MSG_DRAW_PART)
        return FrameDefaultProc(msg, a, b);
    constexpr GrColor colors[FrameLayers] = {0xFF000000, 0xFF202020, 0xFF808080, 0xFFFFFFFF, 0xFF808080,
                                             0xFF808080, 0xFFFFFFFF, 0xFFFFFFFF, 0x20000000, 0x20000000};
    auto& part = a.Ref<const FrameDrawPartMsg>();
    ASSERT(u32(part.layer) < FrameLayers);
    HandlePtr<HGrMaterial> material(GrMaterialCreateSolid(colors[part.layer], FrMaterialFlags, 0));
    FrameAddImageQuad(msg.frame, part.rect, material.get(), {1, 1}, {0, 0}, u32(part.layer));
    return 0;
}
