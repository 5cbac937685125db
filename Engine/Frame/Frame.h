#pragma once
#include "Engine/Graphics/GrTypes.h"

#include <concepts>

// The user interface is a tree of frames. Code outside the frame engine refers to a frame by a number, which isn't
// reused for the next 4,095 frames. A frame's behaviour is a chain of procedures, which get numbered messages. Passing
// 0 or a destroyed frame to a function ends the program, unless a comment says otherwise. These functions may only be
// called on the thread of the main event context.
//
// Evt.h delivers everything that happens, including input, one event at a time. FrInput.h passes input to the frame
// under the pointer or with the focus. Most requests of frames are carried out once per drawn frame, in this order:
// timers, positions and sizes, the program's own updates, the content of changed frames (FrContent.h, FrText.h), and
// drawing. So a new size doesn't take effect immediately, and ten changes cost no more than one.
//
// Lengths are in UI units, which grow with the text size that the player chose: FrameGetPixelSize returns the size of a
// pixel. Times are in seconds, colours are 0xAARRGGBB, and opacities range from 0 to 1.

using HFrame = u32;                         // 0: no frame, or the root where a parent or container is expected

// An untyped argument: a number, or the address of the record that the message passes.
class FrameArg {
public:
    constexpr FrameArg() = default;
    template <typename T>
        requires std::integral<T> || std::is_enum_v<T>
    constexpr FrameArg(T number) : m_word(static_cast<uintptr_t>(number)) {}
    FrameArg(const void* pointer) : m_word(reinterpret_cast<uintptr_t>(pointer)) {}
    constexpr FrameArg(std::nullptr_t) {}

    template <typename T = void>
    T* Ptr() const { return reinterpret_cast<T*>(m_word); }
    template <typename T>
    T& Ref() const { return *reinterpret_cast<T*>(m_word); }
    constexpr u32 U32() const { return static_cast<u32>(m_word); }
    constexpr s32 S32() const { return static_cast<s32>(m_word); }
    constexpr uintptr_t Word() const { return m_word; }
    // Converts the argument to a number or pointer. If T is a reference, returns the record that it points to.
    template <typename T>
    T As() const {
        if constexpr (std::is_reference_v<T>)
            return Ref<std::remove_reference_t<T>>();
        else if constexpr (std::is_pointer_v<T>)
            return reinterpret_cast<T>(m_word);
        else
            return static_cast<T>(m_word);
    }
    constexpr explicit operator bool() const { return m_word != 0; }
    constexpr bool operator==(const FrameArg&) const = default;

private:
    uintptr_t m_word = 0;
};

struct FrameMsg {
    HFrame frame;                           // 0 for messages to a procedure itself
    u32 message;
    void** instance;                        // the procedure's own data for this frame
    u32 style;
    u32 procFlags;
    u32 position;                           // of the procedure in the chain; 0 is the base

    template <typename T>
    T* Instance() const { return static_cast<T*>(*instance); }
};
using FrameProc = intptr_t (*)(const FrameMsg& msg, FrameArg a, FrameArg b);

// UI units. The origin is the lower-left corner, and y points up. A frame's local coordinates start at the lower-left
// corner of its client rectangle.
using FramePoint = Vec2;
struct FrameSize {
    f32 width = 0, height = 0;
    bool operator==(const FrameSize&) const = default;
};
struct FrameRect {
    f32 left = 0, bottom = 0, right = 0, top = 0;
    f32 Width() const { return right - left; }
    f32 Height() const { return top - bottom; }
    FrameSize Size() const { return {Width(), Height()}; }
    FramePoint Corner() const { return {left, bottom}; }
    bool Contains(FramePoint p) const { return left <= p.x && p.x < right && bottom <= p.y && p.y < top; }
    bool operator==(const FrameRect&) const = default;
};

enum FrameMessage : u32 {
    FRAME_MSG_DRAW_PART = 1,                // a: FrameDrawPartMsg
    FRAME_MSG_ACTIVATE = 2,                 // a: 1 activated, 0 deactivated
    FRAME_MSG_CHAR = 3,                     // a: FrameKeyMsg
    FRAME_MSG_QUERY_BASE = 4,               // a: FrameProcQuery; to the procedure itself, before the frame exists
    FRAME_MSG_PROC_FIRST_USE = 5,           // to the procedure itself
    FRAME_MSG_PROC_RELEASE = 6,             // to the procedure itself, when its last frame is destroyed
    FRAME_MSG_QUERY_CLOSE = 7,              // b: u32, set to non-zero to refuse
    FRAME_MSG_CONTENT_BUILT = 8,            // a: FrameContentMsg; add the content of these layers now
    FRAME_MSG_CREATE = 9,                   // a: FrameArg, the create parameter; base procedure first
    FRAME_MSG_CREATED = 10,
    FRAME_MSG_DESTROY = 11,                 // last procedure first
    FRAME_MSG_ENABLE = 12,                  // a: 1 enabled, 0 disabled
    FRAME_MSG_GET_INSETS = 13,              // b: FrameRect, receives the four insets
    FRAME_MSG_HIT_CLIENT = 14,              // a: FrameHitTestMsg
    FRAME_MSG_HIT_FRAME = 15,               // a: FrameHitTestMsg; before FRAME_MSG_HIT_CLIENT
    FRAME_MSG_IME_LIST_CHANGED = 16,        // a: FrameImeListMsg
    FRAME_MSG_IME_LIST_CLOSED = 17,
    FRAME_MSG_IME_LIST_OPENED = 18,         // a: FrameImeListMsg
    FRAME_MSG_IME_STATE = 19,               // a: FrameImeStateMsg
    FRAME_MSG_IME_END = 20,
    FRAME_MSG_IME_READING = 21,             // a: FrameImeReadingMsg
    FRAME_MSG_IME_NOTICE = 22,              // a: EvtImeNotice
    FRAME_MSG_IME_COMPOSITION = 23,         // a: FrameImeCompositionMsg
    FRAME_MSG_KEY_DOWN = 24,                // a: FrameKeyMsg
    FRAME_MSG_FOCUS = 25,                   // a: 1 gained, 0 lost
    FRAME_MSG_KEY_UP = 26,                  // a: FrameKeyMsg
    FRAME_MSG_ALPHA = 27,                   // a: f32, the new opacity
    FRAME_MSG_MOUSE_DOWN = 28,              // a: FrameMouseMsg
    FRAME_MSG_MOUSE_OVER = 29,              // a: 1 entered, 0 left
    FRAME_MSG_DRAG_END = 30,                // a: FrameDragMsg
    FRAME_MSG_DRAG_MOVE = 31,               // a: FrameDragMsg
    FRAME_MSG_DROP = 32,                    // a: FrameDragMsg
    FRAME_MSG_DROP_TARGET = 33,             // a: 1 or 0
    FRAME_MSG_DRAG_OVER = 34,               // a: FrameDragMsg; can be accepted
    FRAME_MSG_NONCLIENT_STATE = 35,         // a: FrameNonclientStateMsg
    FRAME_MSG_MOUSE_MOVE = 36,              // a: FrameMouseMsg
    FRAME_MSG_MOUSE_RELATIVE = 37,          // a: FrameMouseMsg
    FRAME_MSG_MOUSE_UP = 38,                // a: FrameMouseMsg
    FRAME_MSG_MOUSE_WHEEL = 39,             // a: FrameMouseMsg
    FRAME_MSG_CHILD_NOTIFY = 40,            // a: FrameNotify; to the parent, whose result is returned
    FRAME_MSG_NOTIFY_SELF = 41,             // a: FrameNotify, b: intptr_t; a non-zero answer stops the notification
    FRAME_MSG_PLACED = 42,                  // a: FramePlacedMsg
    FRAME_MSG_SELF_DRAW = 43,               // a: FrameSelfDrawMsg
    FRAME_MSG_SHOW = 44,                    // a: 1 shown, 0 hidden
    FRAME_MSG_CLIENT_SIZE = 45,             // a: FrameClientSizeMsg
    FRAME_MSG_MEASURE = 46,                 // a: FrameMeasureMsg
    FRAME_MSG_FONT = 47,
    FRAME_MSG_TEXT = 48,                    // a: FrameTextMsg
    FRAME_MSG_TIMER = 49,                   // a: FrameTimerMsg
    FRAME_MSG_MOVE_BEGIN = 50,
    FRAME_MSG_MOVE_END = 51,
    FRAME_MSG_SIZE_BEGIN = 52,
    FRAME_MSG_SIZE_END = 53,
    // The engine broadcasts the messages from here to 63 to frames that registered for them.
    FRAME_MSG_PRE_DRAW = 54,                // a: FramePreDrawMsg
    FRAME_MSG_TICK = 55,                    // a: FrameTickMsg
    FRAME_MSG_INPUT_MODE = 56,              // a: FrameInputModeMsg
    FRAME_MSG_KEY_MAP = 57,
    FRAME_MSG_LANGUAGE = 58,                // a: FrameLanguageMsg
    FRAME_MSG_MOUSE_OVER_CHANGED = 59,      // a: FrameMouseOverMsg
    FRAME_MSG_APP_EVENT = 60,               // a: FrameAppEventMsg
    FRAME_MSG_DRAW = 61,                    // a: f32, seconds since the last frame, at most 1
    FRAME_MSG_DRAW_END = 62,
    FRAME_MSG_SCREEN_SIZE = 63,
    FRAME_MSG_USER = 64,                    // and above: defined by the program, and ignored by the engine
    FRAME_MSG_GAME_EVENT = 0x10000000,
    FRAME_MSG_UI_NOTICE = 0x20000000,
};

struct FrameProcQuery {
    HFrame parent;
    u32* style;                             // bits may be set before the frame exists
    FrameArg param;
    FrameProc baseProc;                     // the result; null: no base procedure
    u32 baseFlags;
    FrameArg baseParam;                     // initialised with param
};
enum : u32 {
    FRAME_NOTIFY_CLOSE = 1,                 // b: u32, set to non-zero to refuse
    FRAME_NOTIFY_CREATED = 2,
    FRAME_NOTIFY_DESTROYING = 3,
    FRAME_NOTIFY_SIZE = 4,
    FRAME_NOTIFY_MOUSE_DOWN = 5,            // a: FrameMouseMsg
    FRAME_NOTIFY_USER = 6,                  // and above: defined by the program
};
struct FrameNotify {
    HFrame frame;
    u32 childId;
    u32 code;
    FrameArg a, b;

    // Returns true if the child with this id has sent this notification.
    bool Is(u32 child, u32 notification) const { return childId == child && code == notification; }
};
struct FrameDrawPartMsg {
    s32 part;
    s32 state;
    FrameRect rect;
    s32 layer;
    s32 flag;
};
struct FrameContentMsg {
    u32 layers;                             // bit n: layer n is being built
    f32 width, height;                      // of the client rectangle
    FrameRect client;                       // from (0, 0)
    FrameRect frame;                        // including the non-client area
    u32 mode, hover;                        // non-client state, as hit codes
};
enum : s32 {                                // hit codes
    FRAME_HIT_NOTHING = 0, FRAME_HIT_CLIENT = 1, FRAME_HIT_CLOSE = 2, FRAME_HIT_OTHER = 3,
    FRAME_HIT_TOP_LEFT = 4, FRAME_HIT_TOP_RIGHT = 5, FRAME_HIT_BOTTOM_RIGHT = 6, FRAME_HIT_BOTTOM_LEFT = 7,
    FRAME_HIT_TOP = 8, FRAME_HIT_RIGHT = 9, FRAME_HIT_BOTTOM = 10, FRAME_HIT_LEFT = 11, FRAME_HIT_CAPTION = 12,
};
struct FrameHitTestMsg {
    f32 x, y;
    f32 width, height;
    s32* result;                            // a hit code, which the procedure may change
};
struct FrameNonclientStateMsg {
    u32 modifiers;
    u32 changed;                            // bits of the old and new hit codes that changed
    u32 mode, hover;
};
struct FramePlacedMsg {
    f32 x, y;                               // in the parent's client area
    f32 width, height;
    f32 parentWidth, parentHeight;
};
struct FrameClientSizeMsg {
    f32 width, height;
    FrameRect frame;                        // relative to the corner of the client area
    FrameSize Size() const { return {width, height}; }
};
struct FrameMeasureMsg {
    f32 width, height;                      // available
    FrameSize* size;                        // the result, initialised with 0
    FrameSize Available() const { return {width, height}; }
};
struct FrameSelfDrawMsg {
    f32 seconds;
    FrameRect viewport;                     // fractions of the screen
};
struct FrameTimerMsg {
    u32 id;
    f32 seconds;
};
struct FrameTextMsg {
    uintptr_t key;
    const char16_t* text;                   // only valid during the message
};
struct FrameTickMsg {
    f32 smoothed, raw;                      // seconds
};
struct EvtDrawCheck;
struct FramePreDrawMsg {
    f32 smoothed, raw;
    EvtDrawCheck* check;
};
struct FrameInputModeMsg {
    u32 oldMode, newMode;
};
struct FrameLanguageMsg {
    u32 language;
    u32 flag;
};
struct FrameMouseOverMsg {
    HFrame frame, previous;
};
struct FrameAppEventMsg {
    u32 code, key, size;
    const void* data;
};

enum : u32 {                                // styles that are set at creation
    FRAME_STYLE_HIDDEN = 0x1,
    FRAME_STYLE_DISABLED = 0x2,
    FRAME_STYLE_POPUP = 0x8,                // closed by a click outside
    FRAME_STYLE_MODAL = 0x10,               // the frames below it get no input
    FRAME_STYLE_WINDOW = 0x20,              // top-level: stays on the screen and can be activated
    FRAME_STYLE_VIEW = 0x40,                // draws itself; mouse positions are -1 to 1, and children are clipped
    FRAME_STYLE_FILL = 0x80,                // fills the parent's client area
    FRAME_STYLE_RELAYOUT_PARENT = 0x100,    // the parent is laid out again when the size changes
    FRAME_STYLE_RESIZE_PARENT = 0x200,      // the parent's size is updated, too, when the size changes
};

// The frame system
void FrameSystemInit(HGrDevice device);
void FrameSystemShutdown();

// Creation and destruction
HFrame FrameCreate(HFrame parent, u32 style, u32 childId, FrameProc procedure, FrameArg param = {},
                   const char16_t* name = nullptr);
bool FrameClose(HFrame frame);              // false if the frame or its parent refused
void FrameDestroy(HFrame frame);            // accepts 0 and frames that are already destroyed
void FrameDestroyChildren(HFrame frame);    // accepts frames that are already destroyed
bool FrameIsDestroying(HFrame frame);
bool FrameIsValid(HFrame frame);

// State
void FrameEnable(HFrame frame, bool enable);
void FrameShow(HFrame frame, bool show);
bool FrameIsEnabled(HFrame frame);
bool FrameIsShown(HFrame frame);
bool FrameIsEnabledInTree(HFrame frame);    // including its parents up to the top-level window
bool FrameIsVisible(HFrame frame);          // including all parents
u32  FrameTestStyle(HFrame frame, u32 mask);
void FrameSetUserData(HFrame frame, FrameArg data);
FrameArg FrameGetUserData(HFrame frame);
void FrameActivate(HFrame frame);           // its top-level window

enum : u32 { FrameLanguageTextOnly = 1, FrameLanguageFlag = 2 };
void FrameSetLanguage(u32 language, u32 flags);
constexpr s32 FrameTextSizeAuto = -2;       // depends on the size of the display
void FrameSetTextSize(s32 size);            // -1 to 2
s32  FrameGetTextSize();
bool FrameIsTextSizeAuto();
f32  FrameGetFontScale();

// Procedures and messages
intptr_t FrameDefaultProc(const FrameMsg& msg, FrameArg a, FrameArg b);     // for messages that aren't handled
intptr_t FrameDrawPartProc(const FrameMsg& msg, FrameArg a, FrameArg b);    // draws every part as a plain rectangle
u32  FrameAddProc(HFrame frame, FrameProc procedure, u32 flags = 0);        // returns its index
void FrameSetProc(HFrame frame, u32 index, FrameProc procedureOrNull, u32 flags = 0);
void FramePopProc(HFrame frame, u32 index);
bool FrameHasProc(HFrame frame, FrameProc procedure);
void FrameSetProcFlags(HFrame frame, FrameProc procedure, u32 value, u32 mask);
intptr_t FrameSendMessage(HFrame frame, u32 message, FrameArg a = {}, FrameArg b = {});
void FrameBroadcastMessage(u32 message, FrameArg a = {}, FrameArg b = {});
void FrameRegisterMessage(HFrame frame, u32 message);
void FrameUnregisterMessage(HFrame frame, u32 message);
intptr_t FrameNotifyParent(HFrame frame, u32 code, FrameArg a = {}, FrameArg b = {});

// Tree
enum : u32 {
    FRAME_FIRST_BY_PRIORITY = 0, FRAME_FIRST = 1, FRAME_NEXT_BY_PRIORITY = 2, FRAME_LAST = 3,
    FRAME_PREV_BY_PRIORITY = 4, FRAME_NEXT = 5, FRAME_PREV = 6, FRAME_LAST_BY_PRIORITY = 7,
};
u32    FrameGetChildId(HFrame frame);
HFrame FrameGetChild(HFrame parent, u32 childId);           // the first one created, or 0
HFrame FrameGetParent(HFrame frame);
HFrame FrameGetRelative(HFrame frame, u32 relation, HFrame reference = 0);
bool   FrameContains(HFrame frame, HFrame other);
enum : u32 { FRAME_AFTER = 0, FRAME_BEFORE = 1 };
void   FrameSetSiblingPosition(HFrame frame, u32 mode, HFrame siblingOrNone);   // no sibling: first (0), last (1)
void   FrameSetPriority(HFrame frame, s32 priority);        // frames with higher priorities are drawn later

// Positions and sizes. Requests are carried out by the next layout pass.
enum : u32 {
    FRAME_PLACE_BY_FORM = 0x1, FRAME_EDGE_LEFT = 0x2, FRAME_EDGE_BOTTOM = 0x4, FRAME_EDGE_RIGHT = 0x8,
    FRAME_EDGE_TOP = 0x10,
    FRAME_KEEP_ON_SCREEN = 0x20,            // keeps the frame on the screen; always true for top-level windows
};
// The positions of the frame's edges on each axis. The near edges are the left and the bottom one. `flags` contains the
// edges of the parent from which the positions are measured. For the left and the right edge, this means:
//     FRAME_EDGE_LEFT     both are measured from the parent's left edge
//     FRAME_EDGE_RIGHT    both are measured from the parent's right edge
//     both flags          each is measured from the parent's edge on the same side
//     neither             both are measured outwards from the parent's centre
struct FrameAnchors {
    u32 flags = FRAME_PLACE_BY_FORM;
    f32 xNear = 0, yNear = 0, xFar = 0, yFar = 0;
    bool operator==(const FrameAnchors&) const = default;
};
struct FrameSize16 {
    u16 width = 0, height = 0;
    bool operator==(const FrameSize16&) const = default;
};
struct FrameGeometry {
    FramePoint position;                    // in the parent's client area
    FrameSize size;
    FrameSize parentSize;
    u32 anchorFlags;
};
void FrameSetAnchoredRect(HFrame frame, FramePoint position, FrameSize size, u32 anchorFlags);
void FrameSetRect(HFrame frame, FramePoint position, FrameSize size);
void FrameMoveTo(HFrame frame, FramePoint position);
void FrameSetWidth(HFrame frame, f32 width);
void FrameSetHeight(HFrame frame, f32 height);
void FrameSetSize(HFrame frame, FrameSize size);
void FrameSetAnchors(HFrame frame, const FrameAnchors& anchors);
FrameAnchors FrameGetAnchors(HFrame frame);
void FrameSetDefSize(HFrame frame, FrameSize16 size);       // the minimum size
FrameSize16 FrameGetDefSize(HFrame frame);
void FrameSetMaxSize(HFrame frame, FrameSize16 size);       // when the user resizes it; 0: no limit
void FrameSetOverhang(HFrame frame, f32 height);            // keeps what is drawn above the window on the screen
void FrameSetContentOffset(HFrame frame, FramePoint offset);
FrameRect FrameGetInsets(HFrame frame);
FrameSize FrameGetDesiredSize(HFrame frame, FrameSize maximum);
FrameGeometry FrameGetGeometry(HFrame frame);               // 0: the root
FrameGeometry FrameFindGeometry(HFrame frame, const FrameAnchors& anchors);     // with these anchors
FrameRect FrameGetVisibleRect(HFrame frame);
FrameSize FrameGetScreenSize();
f32  FrameGetPixelSize();                                   // UI units for one pixel, except on small screens
f32  FrameSnapToPixel(f32 value);
FramePoint FrameSnapPointToPixel(FramePoint point);
FramePoint FrameMapPoint(HFrame source, FramePoint point, HFrame target);
FramePoint FrameNormalizedToLocal(HFrame frame, FramePoint point);
// Mode 0 uses `fieldOfView` as it is. Other modes convert it from a 4:3 screen to the frame's aspect ratio.
void FrameSetPerspective(HFrame frame, u32 mode, f32 fieldOfView, f32 farDistance);
void FrameUpdateSize(HFrame frame);                         // after a change that affects its size
void FrameInvalidateLayout(HFrame frame);

// Titles, as encoded strings
void FrameSetTitle(HFrame frame, const char16_t* encoded);
void FrameSetHotkeyText(HFrame frame, const char16_t* encoded);
const char16_t* FrameGetTitle(HFrame frame);                // decoded; empty until then
const char16_t* FrameGetHotkeyText(HFrame frame);

// Forms: layouts of windows, loaded from a file or defined in code
struct FrameControl {
    s32 childId;
    s32 x, y;                               // from the form's top-left corner, downwards
    s32 width, height;
    s32 edges;                              // FrameFormEdge
    s32 defWidth, defHeight;
};
enum FrameFormEdge : u32 {
    FRAME_FORM_BOTTOM = 0x1, FRAME_FORM_LEFT = 0x2, FRAME_FORM_RIGHT = 0x4, FRAME_FORM_TOP = 0x8,
    FRAME_FORM_SCREEN = 0x10,
};
// Logs an error if the file can't be loaded.
void FrameLoadForms(const char16_t* fileName);
// Places the frame's children, now and whenever the size of the frame changes: each child gets the position and size
// of the form's control with its name. Call it again after adding children. Frame 0 is the root. If the form doesn't
// exist, this is logged and nothing is placed. If `onlyChild` isn't 0, only that child is placed, and the others stay
// as they are.
void FrameApplyForm(HFrame frame, const char16_t* formName, HFrame onlyChild = 0);
bool FrameHasForm(const char16_t* formName);
void FrameDefineForm(HFrame frame, const char16_t* formName, s32 width, s32 height, u32 count,
                     const FrameControl* controls);

// Placement rules, which place a child relative to the container or to another child, the reference
enum : u32 {
    // Where the child is, relative to the reference. With PAST_BAND, it is also past everything else in the reference's
    // row or column. With GAP, it keeps a distance of one line of text.
    FRAME_RULE_ABOVE = 0x1, FRAME_RULE_RIGHT_OF = 0x2, FRAME_RULE_LEFT_OF = 0x4, FRAME_RULE_BELOW = 0x8,
    FRAME_RULE_PAST_BAND = 0x10, FRAME_RULE_GAP = 0x20,
    // Aligns this edge with that of the reference or, with CONTAINER, of the container.
    FRAME_RULE_BOTTOM = 0x40, FRAME_RULE_CENTRE = 0x80, FRAME_RULE_LEFT = 0x100, FRAME_RULE_RIGHT = 0x200,
    FRAME_RULE_TOP = 0x400, FRAME_RULE_CONTAINER = 0x800,
    // Fill the available space. With NO_HEIGHT or NO_WIDTH, the child doesn't affect the size of its container.
    FRAME_RULE_FILL_WIDTH = 0x10000, FRAME_RULE_FILL_HEIGHT = 0x20000,
    FRAME_RULE_NO_HEIGHT = 0x40000, FRAME_RULE_NO_WIDTH = 0x80000,
    // The height of the reference is the child's height, maximum height or minimum height. If the reference is above or
    // below the child, this applies to their widths instead.
    FRAME_RULE_AS_REFERENCE = 0x100000, FRAME_RULE_AT_MOST_REFERENCE = 0x200000,
    FRAME_RULE_AT_LEAST_REFERENCE = 0x400000,
    FRAME_RULE_MAXIMUM = 0x800000, FRAME_RULE_MINIMUM = 0x1000000, FRAME_RULE_MARGIN = 0x2000000,
    FRAME_RULE_SKIP_HIDDEN = 0x4000000,     // a hidden child takes no space
};
// `size` is the child's size, margin, minimum or maximum, depending on the flags. If there are both a minimum and a
// maximum, the maximum is `maxSize`.
void FrameAddPlacementRule(HFrame container, u32 childId, u32 flags, s32 reference = -1, FrameSize size = {},
                           FrameSize maxSize = {});

// Timers fire once. Setting a timer again restarts it.
void FrameSetTimer(HFrame frame, u32 id, f32 seconds);
void FrameKillTimer(HFrame frame, u32 id);
