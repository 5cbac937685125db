#pragma once
#include "Base/rtl/Array.h"
#include "Base/rtl/Hash.h"
#include "Base/rtl/List.h"
#include "Engine/Frame/FrContent.h"
#include "Engine/Frame/FrInput.h"
#include "Engine/Frame/FrText.h"
#include "Engine/Frame/FrTip.h"
#include "Engine/Graphics/GrMat.h"
#include "Engine/Graphics/GrModel.h"

#include <memory>
#include <span>
#include <string>
#include <vector>

// The frame record and the internal interfaces of the frame engine.
//
// Any message may destroy any frame, including the one that it was sent to. The record of a destroyed frame stays in
// memory until the next time tick, when no code of the engine is running. After sending a message, check FrIsAlive
// before using the frame again. A module that stores a frame between events must remove it in its ...OnDestroyed.

enum : u32 {                                // CFrame::flags
    FR_CONTENT_OFFSET = 0x1,
    FR_CLIPPED_OUT = 0x2,                   // hidden: outside the area that clips it
    FR_CREATED = 0x4,
    FR_DESTROYING = 0x8,
    FR_DISABLED = 0x10,
    FR_FOCUS = 0x20,
    FR_MOUSE_OVER = 0x40,
    FR_DROP_TARGET = 0x80,
    FR_HIDDEN = 0x200,
    FR_CUSTOM_ALPHA = 0x400,
    FR_PLACED = 0x800,                      // placed by the layout pass since the last reset
    FR_NO_SELF_DRAW = 0x1000,               // the frame doesn't get FRAME_MSG_SELF_DRAW
    FR_LAYOUT_DIRTY = 0x2000,               // send FRAME_MSG_CLIENT_SIZE even if the size stays the same
    FR_INTERFACE = 0x4000,                  // not drawn while the interface is hidden
    FR_MOVING = 0x8000,
    FR_SIZING = 0x10000,
    FR_TRANSPARENT = 0x20000,
    FR_ROTATED = 0x40000,                   // the content is rotated
    FR_HIDE_MASK = FR_CLIPPED_OUT | FR_HIDDEN | FR_TRANSPARENT,
    FR_INITIAL_FLAGS = FR_INTERFACE | 0x100,    // 0x100 has no meaning
};

struct CFrame;

struct FrameProcEntry {
    FrameProc proc;
    void* instance;
    u32 flags;
};
constexpr u32 FrameProcLive = 0x80000000;   // the procedure has got FRAME_MSG_CREATE, but not FRAME_MSG_DESTROY

struct FrameMsgReg {                        // a frame that is registered for a broadcast
    CFrame* frame;
    u32 message;
    TLink nodeLink;
    TLink frameLink;
};

struct FrameChildKey {
    const CFrame* parent;
    u64 id;                                 // child id, or the hash of the name
    bool operator==(const FrameChildKey&) const = default;
};

struct FrameMousePress {
    u32 button;
    CFrame* frame;
    TLink pressLink;                        // in the order of the presses
    TLink frameLink;
};

struct FrameHotkey {
    u32 keyCode;
    u32 flags;
    CFrame* frame;
    TLink frameLink;
    TLink codeLink;
};

struct FrameKeyHolder {                     // a frame that got a key-down event and will get the key-up event
    u32 code;
    u32 flags;
    CFrame* frame;
    TLink keyLink;
    TLink frameLink;
};

struct FrameTimerNode {
    u32 id;
    f32 period;
    f32 elapsed;
    u32 startTick;                          // when the timer was set; it starts to run in the next tick
    TLink link;
};

struct FramePlacementRule {
    u32 childId;
    u32 flags;
    s32 reference;                          // child id, or -1 for the child of the previous rule
    FrameSize size, maxSize;
};

struct FrameCursorImage {
    FrameHotspot hotspot;
    HandlePtr<HGrMaterial> material;        // created when the software cursor needs it
    HandlePtr<HGrTexture> texture;
    bool isPending = false;                 // not sent to the device yet
};

struct FrameTipBlock {
    u32 style = 0;
    FrameProc procedure = nullptr;          // null: no tooltip
    const void* parameter = nullptr;        // the copied data, or the caller's pointer
    std::vector<std::max_align_t> data;
    u32 ownerAnchor = FRAME_TIP_RIGHT | FRAME_TIP_TOP;
    u32 alignment = FRAME_TIP_LEFT | FRAME_TIP_BOTTOM;
    Vec2 offset;
};

// A title or hotkey label: the encoded string and, once it is decoded, the displayed one.
struct FrameLabelText {
    HFrame frame = 0;
    std::u16string encoded;
    std::u16string decoded;
};
struct FrameTitles {
    FrameLabelText title;
    FrameLabelText hotkey;
};

// The models of a frame's ten layers in one array, so that drawing accesses little memory.
class FrameLayerModels {
public:
    u32 FilledLayers() const { return m_filledLayers; } // bit n: layer n has models
    std::span<const HGrModel> All() const { return m_models; }
    std::span<const HGrModel> Layer(u32 layer) const {
        u32 begin = layer ? m_ends[layer - 1] : 0;
        return std::span(m_models).subspan(begin, m_ends[layer] - begin);
    }
    void Add(u32 layer, u32 count, const HGrModel* models);
    void Remove(u32 layer);

private:
    void ShiftEnds(u32 layer, s32 by);

    std::vector<HGrModel> m_models;
    u16 m_ends[FrameLayers] = {};
    u32 m_filledLayers = 0;
};

struct FrameModalOverlay {
    f32 age = 0;
    HGrModel model = nullptr;
    TLink link;
};

struct CFrame {
    HFrame id = 0;
    u32 childId = 0;
    u32 flags = FR_INITIAL_FLAGS;
    u32 style = 0;
    bool isDead = false;
    bool isLeavingTree = false;             // set late during destruction; the frame can't be moved or destroyed again

    // These are read for each drawn frame, even if it hasn't changed. Keep them together to share cache lines.
    u32 drawLevel = 0;                      // frames with higher values are drawn later
    CFrame* parent = nullptr;
    FrameRect innerClip;                    // visibleRect in whole pixels; clips layers 4 to 8 and the children
    FrameLayerModels models;
    std::unique_ptr<FrameModalOverlay> overlay;

    FrameArg userData;

    // Messages. The entries don't move, so the address of a procedure's `instance` stays valid.
    TArray<FrameProcEntry*> chain{8};
    TList<FrameMsgReg, &FrameMsgReg::frameLink> registrations;

    // Tree
    FrameChildKey idKey = {};
    FrameChildKey nameKey = {};
    std::u16string name;                    // for the log
    THashLink idLink;
    THashLink nameLink;
    TLink createdLink;
    TLink priorityLink;
    TLink windowLink;                       // of top-level windows; the active one is last
    s32 priority = 0;
    TList<CFrame, &CFrame::createdLink> children;           // in the order of creation
    TList<CFrame, &CFrame::priorityLink> priorityChildren;  // in drawing order

    // Rectangles, in screen coordinates
    TLink layoutLink;
    FrameAnchors anchors;
    FrameRect clientRect;
    FrameRect visibleRect;                  // where children are visible
    FrameRect outerClip;                    // what clipped the frame itself at its last layout
    FrameRect frameRect;
    u32 layoutPass = 0;                     // of the last layout
    u32 layoutCount = 0;                    // number of layouts in that pass
    FrameSize16 maxSize;
    FrameSize16 defSize;
    s16 contentOffsetX = 0, contentOffsetY = 0;    // offset of the children
    f32 overhang = 0;                       // see FrameSetOverhang
    s32 controlIndex = -1;                  // index of the form's control that places the frame
    u32 formHash = ~0u;                     // hash of the form applied to the frame
    std::vector<FramePlacementRule> rules;
    std::unique_ptr<FrameTitles> titles;

    // Content
    u32 dirtyLayers = ~0u;
    u32 buildPass = 0;                      // of the last rebuild
    u32 buildCount = 0;                     // number of rebuilds in that pass
    TLink buildLink;
    f32 alpha = 1;
    struct {
        f32 duration = 0, elapsed = 0;
        f32 start = 0, end = 0;
        u32 flags = 0;
    } fade;
    TLink fadeLink;                         // linked while fading, or to be destroyed at the next tick

    // Input
    u32 heldButtons = 0;
    u32 mouseFlags = FRAME_MOUSE_DEFAULT;
    FrameDoubleClicks doubleClicks = FRAME_DOUBLE_CLICKS_ACCEPT;
    u64 clickSubject = 0;
    u32 shownSinceMs = 0;                   // when it was shown, or its clickSubject changed
    TList<FrameMousePress, &FrameMousePress::frameLink> presses;
    TList<FrameKeyHolder, &FrameKeyHolder::frameLink> heldKeys;
    TList<FrameHotkey, &FrameHotkey::frameLink> hotkeys;
    std::unique_ptr<FrameCursorImage> cursor;

    // Other modules
    u32 textStyle = 0;
    TLink timerLink;
    TList<FrameTimerNode, &FrameTimerNode::link> timers;
    std::unique_ptr<FrameTipBlock> tooltip;
};

inline bool FrIsAlive(const CFrame& frame) { return !frame.isDead; }

// Returns the record of an existing frame. Other ids are a bug in the caller.
CFrame& FrGet(HFrame frame);
CFrame* FrFind(HFrame frame);               // null if it was destroyed
CFrame& FrGetOrRoot(HFrame frame);
CFrame& FrRoot();
bool FrIsSystemRunning();
void FrChangeFlags(CFrame& frame, u32 set, u32 clear);
inline void FrSetFlag(CFrame& frame, u32 flag, bool on) { FrChangeFlags(frame, on ? flag : 0, on ? 0 : flag); }
void FrDestroy(CFrame& frame);

// FrMsg
void FrMsgAssignId(CFrame& frame);
void FrMsgInstallChain(CFrame& frame, FrameProc procedure, FrameArg param);
void FrMsgDestroyChain(CFrame& frame);
void FrMsgOnDestroyed(CFrame& frame);       // the id isn't reused until the next tick
void FrMsgFreeDestroyed();
void FrMsgShutdown();
intptr_t FrSend(CFrame& frame, u32 message, FrameArg a = {}, FrameArg b = {});
void FrBroadcast(u32 message, FrameArg a = {}, FrameArg b = {});
intptr_t FrNotifyParent(CFrame& frame, u32 code, FrameArg a = {}, FrameArg b = {});

// FrRelation
void FrRelationAdd(CFrame& frame, CFrame* parent, const char16_t* name);
void FrRelationRemove(CFrame& frame);
void FrAddWindow(CFrame& frame);
void FrRemoveWindow(CFrame& frame);
void FrActivate(CFrame& frame);
bool FrIsEnabledInTree(const CFrame& frame);
bool FrIsVisible(const CFrame& frame);
bool FrContains(const CFrame& frame, const CFrame* other);
CFrame* FrFindChildByName(const CFrame& parent, u32 nameHash);
CFrame* FrFindChildById(const CFrame& parent, u32 childId);
using FrameWindowList = TList<CFrame, &CFrame::windowLink>;
FrameWindowList& FrGetWindows();

// FrRect
void FrQueueLayout(CFrame& frame);
void FrInvalidateLayout(CFrame& frame);
void FrUpdateSize(CFrame& frame);
void FrResetLayout(CFrame& frame);
void FrRunLayoutPass();
void FrSetScreenPixels(u32 width, u32 height);
FrameSize FrGetScreenPixelSize();                       // exact, unlike FrameGetPixelSize on small screens
FrameRect FrGetScreenRect();
FrameRect FrGetOuterClip(const CFrame& frame);          // the area that clips the frame itself, in whole pixels
FrameRect FrGetAnchoredRect(const FrameAnchors& anchors, FrameSize parent);
FrameSize FrGetDesiredSize(CFrame& frame, FrameSize maximum);
void FrPlaceFromTopLeft(CFrame& frame, Vec2 fromTopLeft);
void FrPlaceFromBottomLeft(CFrame& frame, Vec2 position, FrameSize size);
void FrSetSize(CFrame& frame, const f32* width, const f32* height);
s32  FrHitTest(CFrame& frame, Vec2 screenPoint);
void FrSetDrawingTransform(const CFrame& frame, bool useInnerClip);

// FrForm
struct FrameControlSize { s32 width, height; };
FrameControlSize FrGetControlSize(const CFrame& frame, s32 parentWidth, s32 parentHeight);
Vec2 FrGetControlPosition(const CFrame& frame, const CFrame& parent, FrameSize size);    // from the top left, downwards
FrameSize16 FrGetControlDefSize(const CFrame& frame);
FrameSize16 FrGetFormDefSize(const CFrame& frame);
void FrReportMissingControl(const CFrame& frame);       // logs that the parent's form has no line for this frame

// FrPlace
void FrApplyRules(CFrame& container);
FrameSize FrMeasureRules(CFrame& container, FrameSize available);

// FrNonclient
void FrNonclientOnMouseDown(const EvtMouse& event, s32 hit);
void FrNonclientOnMouseMove(const EvtMouse& event, s32 hit);
void FrNonclientOnMouseUp(const EvtMouse& event, s32 hit);
void FrNonclientSetFrame(CFrame* frame, u32 modifiers);
void FrNonclientGetState(const CFrame& frame, u32& mode, u32& hover);
void FrNonclientOnDestroyed(CFrame& frame);
void FrDecodeAllTitles();

// FrContent
void FrContentOnCreated(CFrame& frame);
void FrContentOnDestroyed(CFrame& frame);
void FrContentOnFlagsChanged(CFrame& frame, u32 changed);
void FrContentOnPlaced(CFrame& frame, bool resized);
void FrContentInvalidate(CFrame& frame, u32 mask);
void FrContentUpdate(f32 seconds);
// The frame takes over the caller's references to the models.
void FrContentAddModels(CFrame& frame, u32 count, const HGrModel* models, u32 layer);

// FrCache
void FrOrderInvalidate();
void FrDrawListInvalidate();
const std::vector<CFrame*>& FrGetDrawOrder();
u32  FrGetDrawLevel(const CFrame& frame);
void FrCacheOnFlagsChanged(u32 changed);
void FrCacheDraw(f32 seconds);
// Removes the model from the draw list and closes its handle.
void FrReleaseModel(HGrModel model);
void FrCacheShutdown();

// FrMouse
void FrMouseShutdown();
void FrMouseOnCreated(CFrame& frame);
void FrMouseOnFlagsChanged(CFrame& frame, u32 changed);
void FrMouseOnDestroyed(CFrame& frame);
void FrMouseInvalidateHover();              // the frame under the pointer may have changed
void FrMouseUpdateHover();                  // finds that frame again if necessary
bool FrMouseOnEscape();                     // returns true if Escape cancelled a drag or closed a popup
void FrMouseOnDown(const EvtMouse& event);
void FrMouseOnLeave();
void FrMouseOnMove(const EvtMouse& event);
void FrMouseOnRelative(const EvtMouse& event);
void FrMouseOnUp(const EvtMouse& event);
void FrMouseOnWheel(const EvtMouse& event);

constexpr u32 FrDoubleClickMs = 325;        // maximum time between the two presses of a double click or double Enter

// FrKey
void FrKeyOnCreated(CFrame& frame);
void FrKeyOnFlagsChanged(CFrame& frame, u32 changed);
void FrKeyOnDestroyed(CFrame& frame);
void FrKeyShutdown();
void FrKeyOnDown(const EvtKey& event);
void FrKeyOnUp(const EvtKey& event);
void FrKeyOnChar(const EvtChar& event);
void FrKeyOnImeChar(const EvtChar& event);
void FrKeyOnIme(u32 type, const void* data);
u32  FrKeyGetImeMode();
bool FrWasShownFor(u32 ms, const CFrame* frame);        // including all its parents

// FrCursor
void FrCursorInit();
void FrCursorOnDestroyed(CFrame& frame);
void FrCursorShowFor(CFrame* frame);
void FrCursorSetDefault(u32 slot);
void FrCursorOnPointerMoved(Vec2 pointer);
void FrCursorOnScreenChanged();
void FrCursorUpdate();
void FrCursorDraw();
void FrCursorDetach();
bool FrCursorIsAttached(const CFrame& frame);

// FrTimer
void FrTimersUpdate(f32 seconds);
void FrTimersOnDestroyed(CFrame& frame);

// FrTip
void FrTipSetOwner(CFrame* owner);          // the frame under the pointer, or null
void FrTipOnDestroyed(CFrame& frame);
bool FrIsTip(const CFrame& frame);

// FrFont, FrText
void FrTextOnDestroyed(CFrame& frame);

// FrModel: small models for the content of frames. The caller owns the returned reference.
HGrModel FrModelCreateQuad(const FrameRect& rect, Vec2 topLeft, Vec2 bottomRight, HGrMaterial material);
HGrModel FrModelCreateTextureQuad(const FrameRect& rect, const char16_t* name, const ImgSize& size, Vec2 origin,
                                  FrameSize extent, u32 stageOp, u32 textureFlags);
HGrModel FrModelCreateNineSlice(const FrameRect& rect, const FrameRect& borders, const char16_t* name,
                                const ImgSize& size, u32 stageOp, u32 textureFlags);
HGrModel FrModelCreateOutline(const FrameRect& rect, GrColor color, u32 pattern);
void FrModelFreeTextures();

constexpr u32 FrMaterialFlags = GR_MATERIAL_FLAT;      // used for all materials of the interface
