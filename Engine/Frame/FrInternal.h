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
// memory until the next time tick, when no code of the engine is running. After sending a message, check FrAlive before
// using the frame again. A frame that is stored between events must be removed in FrXxxDestroyed.

enum : u32 {                                // CFrame::flags
    FR_CONTENT_OFFSET = 0x1,
    FR_CLIPPED_OUT = 0x2,
    FR_CREATED = 0x4,
    FR_DESTROYING = 0x8,
    FR_DISABLED = 0x10,
    FR_FOCUS = 0x20,
    FR_MOUSE_OVER = 0x40,
    FR_DROP_TARGET = 0x80,
    FR_HIDDEN = 0x200,
    FR_CUSTOM_ALPHA = 0x400,
    FR_PLACED = 0x800,                      // placed by the layout pass since the last reset
    FR_NO_SELF_DRAW = 0x1000,
    FR_LAYOUT_DIRTY = 0x2000,               // send message 45 even if the size stays the same
    FR_INTERFACE = 0x4000,                  // not drawn while the interface is hidden
    FR_MOVING = 0x8000,
    FR_SIZING = 0x10000,
    FR_TRANSPARENT = 0x20000,
    FR_TURNED = 0x40000,                    // the content is rotated
    FR_HIDE_MASK = FR_CLIPPED_OUT | FR_HIDDEN | FR_TRANSPARENT,
    FR_AT_CONSTRUCTION = FR_INTERFACE | 0x100,
};

struct CFrame;

struct FrameProcEntry {
    FrameProc proc;
    void* instance;
    u32 flags;
};
constexpr u32 FrameProcLive = 0x80000000;   // between messages 9 and 11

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
    u32 started;                            // the time tick before which it was started
    TLink link;
};

struct FramePlacementRule {
    u32 childId;
    u32 flags;
    s32 reference;                          // child id, or -1 for the child of the previous rule
    FrameSize sizeA, sizeB;
};

struct FrameCursorImage {
    FrameHotspot hotspot;
    HandlePtr<HGrMaterial> material;        // created when the software cursor needs it
    HandlePtr<HGrTexture> texture;
    bool pending = false;                   // not sent to the device yet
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

// A title or hotkey label: the coded text and, once it is decoded, the displayed one.
struct FrameCodedText {
    HFrame frame = 0;
    std::u16string coded;
    std::u16string decoded;
};
struct FrameTitles {
    FrameCodedText title;
    FrameCodedText hotkey;
};

// The models of a frame's ten layers in one array, so that drawing accesses little memory.
class FrameLayerModels {
public:
    u32 Filled() const { return m_filled; } // bit n: layer n has models
    std::span<const HGrModel> All() const { return m_models; }
    std::span<const HGrModel> Layer(u32 layer) const {
        u32 begin = layer ? m_ends[layer - 1] : 0;
        return std::span(m_models).subspan(begin, m_ends[layer] - begin);
    }
    void Add(u32 layer, u32 count, const HGrModel* models);
    void Remove(u32 layer);

private:
    void Grow(u32 layer, s32 by);

    std::vector<HGrModel> m_models;
    u16 m_ends[FrameLayers] = {};
    u32 m_filled = 0;
};

struct FrameModalOverlay {
    f32 age = 0;
    HGrModel model = nullptr;
    TLink link;
};

struct CFrame {
    HFrame id = 0;
    u32 childId = 0;
    u32 flags = FR_AT_CONSTRUCTION;
    u32 style = 0;
    bool dead = false;
    bool leavingTree = false;               // destruction is past the point where it could start again

    // Read for each drawn frame, even if it hasn't changed
    u32 drawLevel = 0;                      // frames with higher values are drawn later
    CFrame* parent = nullptr;
    FrameRect ownArea;                      // visibleRect in whole pixels
    FrameLayerModels models;
    std::unique_ptr<FrameModalOverlay> overlay;

    FrameArg userData;

    // Messages. The entries don't move, so the address of a procedure's instance word stays valid.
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
    FrameRect clipArea;                     // where the frame itself was visible at its last layout
    FrameRect frameRect;
    u32 layoutPass = 0;                     // of the last layout
    u32 layouts = 0;                        // number of layouts in that pass
    FrameSize16 maxSize;
    FrameSize16 defSize;
    s16 offsetX = 0, offsetY = 0;           // offset of the children
    f32 overhang = 0;                       // for top-level windows
    s32 control = -1;                       // index of the form's control that places the frame
    u32 form = ~0u;                         // hash of the form applied to the frame
    std::vector<FramePlacementRule> rules;
    std::unique_ptr<FrameTitles> titles;

    // Content
    u32 dirtyLayers = ~0u;
    u32 buildTick = 0;                      // of the last rebuild
    u32 builds = 0;                         // number of rebuilds in that tick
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
    FrameDoubleClicks pressRule = FRAME_DOUBLE_CLICKS_ACCEPT;
    u64 pressSubject = 0;
    u32 shownMs = 0;                        // when it became visible, or its subject changed
    TList<FrameMousePress, &FrameMousePress::frameLink> presses;
    TList<FrameKeyHolder, &FrameKeyHolder::frameLink> keys;
    TList<FrameHotkey, &FrameHotkey::frameLink> hotkeys;
    std::unique_ptr<FrameCursorImage> cursor;

    // Other modules
    u32 textStyle = 0;
    TLink timerLink;
    TList<FrameTimerNode, &FrameTimerNode::link> timers;
    std::unique_ptr<FrameTipBlock> tip;
};

inline bool FrAlive(const CFrame& frame) { return !frame.dead; }

// Returns the record of an existing frame. Other ids are a bug in the caller.
CFrame& FrGet(HFrame frame);
CFrame* FrFind(HFrame frame);               // null if it was destroyed
CFrame& FrGetOrRoot(HFrame frame);
CFrame& FrRoot();
bool FrSystemIsUp();
void FrFlagsChange(CFrame& frame, u32 set, u32 clear);
inline void FrSetFlag(CFrame& frame, u32 flag, bool on) { FrFlagsChange(frame, on ? flag : 0, on ? 0 : flag); }
void FrDestroy(CFrame& frame);

// FrMsg
void FrMsgConstruct(CFrame& frame);         // assigns its id
void FrMsgInstallChain(CFrame& frame, FrameProc procedure, FrameArg param);
void FrMsgDestroyChain(CFrame& frame);
void FrMsgDestroyed(CFrame& frame);         // the id isn't reused until the next tick
void FrMsgReleaseDead();
void FrMsgShutdown();
intptr_t FrSend(CFrame& frame, u32 message, FrameArg a = {}, FrameArg b = {});
void FrBroadcast(u32 message, FrameArg a = {}, FrameArg b = {});
intptr_t FrNotifyParent(CFrame& frame, u32 code, FrameArg a = {}, FrameArg b = {});

// FrRelation
void FrRelationConstruct(CFrame& frame, CFrame* parent, const char16_t* name);
void FrRelationDestroyed(CFrame& frame);
void FrWindowCreated(CFrame& frame);
void FrWindowDestroyed(CFrame& frame);
void FrActivate(CFrame& frame);
bool FrIsEnabledInTree(const CFrame& frame);
bool FrIsVisible(const CFrame& frame);
bool FrContains(const CFrame& frame, const CFrame* other);
CFrame* FrChildByName(const CFrame& parent, u32 nameHash);
CFrame* FrChildById(const CFrame& parent, u32 childId);
using FrameWindowList = TList<CFrame, &CFrame::windowLink>;
FrameWindowList& FrWindows();

// FrRect
struct FrameHit { s32 code; };
void FrQueueLayout(CFrame& frame);
void FrInvalidateLayout(CFrame& frame);
void FrUpdateSize(CFrame& frame);
void FrLayoutReset(CFrame& frame);
void FrLayoutPass();
void FrSetScreenPixels(u32 width, u32 height);
FrameSize FrScreenPixel();                              // the size of one pixel
FrameRect FrScreenRect();
FrameRect FrClipArea(const CFrame& frame);  // where the frame itself is visible, in whole pixels
FrameRect FrAnchoredRect(const FrameAnchors& anchors, FrameSize parent);
FrameSize FrDesiredSize(CFrame& frame, FrameSize maximum);
void FrPlaceTopLeft(CFrame& frame, Vec2 fromTopLeft);
void FrPlaceLeftBottom(CFrame& frame, Vec2 position, FrameSize size);
void FrSetSize(CFrame& frame, const f32* width, const f32* height);
s32  FrHitTest(CFrame& frame, Vec2 screenPoint);
void FrDrawingTransform(const CFrame& frame, bool ownArea);

// FrForm
struct FrameControlSize { s32 width, height; };
FrameControlSize FrControlSize(const CFrame& frame, s32 parentWidth, s32 parentHeight);
Vec2 FrControlPosition(const CFrame& frame, const CFrame& parent, FrameSize own);      // from the top left, downwards
FrameSize16 FrControlDefSize(const CFrame& frame);
FrameSize16 FrFormDefSize(const CFrame& frame);
void FrReportUnplaced(const CFrame& frame);             // the parent has a form, but it has no control with this name

// FrPlace
void FrRulesApply(CFrame& container);
FrameSize FrRulesMeasure(CFrame& container, FrameSize available);

// FrNonclient
void FrNonclientDown(const EvtMouse& event, s32 hit);
void FrNonclientMove(const EvtMouse& event, s32 hit);
void FrNonclientUp(const EvtMouse& event, s32 hit);
void FrNonclientSetFrame(CFrame* frame, u32 modifiers);
void FrNonclientState(const CFrame& frame, u32& mode, u32& hover);
void FrNonclientDestroyed(CFrame& frame);
void FrTitlesDecodeAgain();

// FrContent
void FrContentCreated(CFrame& frame);
void FrContentDestroyed(CFrame& frame);
void FrContentFlagsChanged(CFrame& frame, u32 changed);
void FrContentPlaced(CFrame& frame, bool resized);
void FrContentInvalidate(CFrame& frame, u32 mask);
void FrContentTick(f32 seconds);
// Takes ownership of the caller's references.
void FrContentAdd(CFrame& frame, u32 count, const HGrModel* models, u32 layer);

// FrCache
void FrOrderInvalidate();
void FrDrawListInvalidate();
const std::vector<CFrame*>& FrDrawOrder();
u32  FrDrawLevel(const CFrame& frame);
void FrCacheFlagsChanged(u32 changed);
void FrCacheDraw(f32 seconds);
// Models leave the draw list before their handles are closed.
void FrReleaseModel(HGrModel model);
void FrCacheShutdown();

// FrMouse
void FrMouseShutdown();
void FrMouseCreated(CFrame& frame);
void FrMouseFlagsChanged(CFrame& frame, u32 changed);
void FrMouseDestroyed(CFrame& frame);
void FrMouseAskHover();                     // finds the frame under the pointer again before the next draw
void FrMouseRefresh();
bool FrMouseEscape();                       // returns whether the key was handled
void FrMouseOnDown(const EvtMouse& event);
void FrMouseOnLeave();
void FrMouseOnMove(const EvtMouse& event);
void FrMouseOnRelative(const EvtMouse& event);
void FrMouseOnUp(const EvtMouse& event);
void FrMouseOnWheel(const EvtMouse& event);

constexpr u32 FrDoubleMs = 325;             // the longest time between two clicks or key presses of a double one

// FrKey
void FrKeyCreated(CFrame& frame);
void FrKeyFlagsChanged(CFrame& frame, u32 changed);
void FrKeyDestroyed(CFrame& frame);
void FrKeyShutdown();
void FrKeyOnDown(const EvtKey& event);
void FrKeyOnUp(const EvtKey& event);
void FrKeyOnChar(const EvtChar& event);
void FrKeyOnImeChar(const EvtChar& event);
void FrKeyOnIme(u32 type, const void* data);
u32  FrKeyImeMode();
bool FrIsShownFor(u32 ms, const CFrame* frame);         // including all its parents

// FrCursor
void FrCursorCreated();
void FrCursorDestroyed(CFrame& frame);
void FrCursorChoose(CFrame* frame);
void FrCursorSetDefault(u32 slot);
void FrCursorMoved(Vec2 pointer);
void FrCursorScreenChanged();
void FrCursorUpdate();
void FrCursorDraw();
void FrCursorDetach();
bool FrCursorIsAttached(const CFrame& frame);

// FrTimer
void FrTimersTick(f32 seconds);
void FrTimersDestroyed(CFrame& frame);

// FrTip
void FrTipSetCurrent(CFrame* owner);        // the frame under the pointer
void FrTipDestroyed(CFrame& frame);
bool FrIsTip(const CFrame& frame);

// FrFont, FrText
void FrTextsDestroyed(CFrame& frame);

// FrModel: small models for the content of frames. The caller owns the returned reference.
HGrModel FrModelQuad(const FrameRect& rect, Vec2 topLeft, Vec2 bottomRight, HGrMaterial material);
HGrModel FrModelTexture(const FrameRect& rect, const char16_t* name, const ImgSize& size, Vec2 origin,
                        FrameSize extent, u32 stageOp, u32 textureFlags);
HGrModel FrModelNineSlice(const FrameRect& rect, const FrameRect& borders, const char16_t* name, const ImgSize& size,
                          u32 stageOp, u32 textureFlags);
HGrModel FrModelOutline(const FrameRect& rect, GrColor color, u32 pattern);
void FrModelFreeTextures();

constexpr u32 FrMaterialFlags = GR_MATERIAL_FLAT;      // used for all materials of the interface
