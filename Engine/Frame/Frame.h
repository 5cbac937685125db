#pragma once
#include "Engine/Graphics/GrTypes.h"

#include <concepts>

// The user interface is a tree of frames. Outside the frame engine a frame is a number, which none of the next 4,095
// frames gets, and everything it does is done by its chain of procedures, which hear numbered messages. A dead or zero
// frame given to an operation ends the program, unless the operation says otherwise. Only the main event context's
// thread calls any of this.
//
// Evt.h brings everything that happens, input included, one event at a time; FrInput.h leads it to the frame under the
// pointer or with the focus. What a frame asks for is done once for each picture, in this order: timers, places and
// sizes, what the program does at every picture, then the content of frames that changed (FrContent.h, FrText.h), and
// the drawing. So a size that is asked for is not there at once, and ten changes cost no more than one.
//
// Lengths are UI units, which grow with the text size that the player chose: FrameGetPixelSize tells how many of them a
// pixel is. Times are seconds, colours 0xAARRGGBB, opacities 0 to 1.

using HFrame = u32;                         // 0: no frame; the root where a parent or container is expected

// An untyped argument: a number, or the address of the record that belongs to the message.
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
    constexpr explicit operator bool() const { return m_word != 0; }
    constexpr bool operator==(const FrameArg&) const = default;

private:
    uintptr_t m_word = 0;
};

struct FrameMsg {
    HFrame frame;                           // 0 for messages to a procedure as such
    u32 message;
    void** instance;                        // the procedure's own word for this frame
    u32 style;
    u32 procFlags;
    u32 position;                           // of the procedure in the chain, 0 is the base-most

    template <typename T>
    T* Instance() const { return static_cast<T*>(*instance); }
};
using FrameProc = intptr_t (*)(const FrameMsg& msg, FrameArg a, FrameArg b);

// UI units: the origin is the lower-left corner, y goes up. A frame's local coordinates start at the lower-left corner
// of its client rectangle.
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
    FRAME_MSG_QUERY_BASE = 4,               // a: FrameProcQuery; to the procedure alone, before the frame exists
    FRAME_MSG_PROC_FIRST_USE = 5,           // to the procedure alone
    FRAME_MSG_PROC_RELEASE = 6,             // to the procedure alone, when the last frame is gone
    FRAME_MSG_QUERY_CLOSE = 7,              // b: u32, non-zero refuses
    FRAME_MSG_CONTENT_BUILT = 8,            // a: FrameContentMsg; add the content of these layers now
    FRAME_MSG_CREATE = 9,                   // a: FrameArg, the create parameter; base first
    FRAME_MSG_CREATED = 10,
    FRAME_MSG_DESTROY = 11,                 // newest first
    FRAME_MSG_ENABLE = 12,                  // a: 1 enabled, 0 disabled
    FRAME_MSG_GET_INSETS = 13,              // b: FrameRect of the four insets
    FRAME_MSG_HIT_CLIENT = 14,              // a: FrameHitTestMsg
    FRAME_MSG_HIT_FRAME = 15,               // a: FrameHitTestMsg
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
    FRAME_MSG_DRAG_OVER = 34,               // a: FrameDragMsg; accept through its answer
    FRAME_MSG_NONCLIENT_STATE = 35,         // a: FrameNonclientStateMsg
    FRAME_MSG_MOUSE_MOVE = 36,              // a: FrameMouseMsg
    FRAME_MSG_MOUSE_RELATIVE = 37,          // a: FrameMouseMsg
    FRAME_MSG_MOUSE_UP = 38,                // a: FrameMouseMsg
    FRAME_MSG_MOUSE_WHEEL = 39,             // a: FrameMouseMsg
    FRAME_MSG_CHILD_NOTIFY = 40,            // a: FrameNotify; to the parent, the result is the answer
    FRAME_MSG_NOTIFY_SELF = 41,             // a: FrameNotify, b: intptr_t; non-zero answers and stops the notification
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
    // From here to 63 the engine broadcasts to the frames that registered.
    FRAME_MSG_PRE_DRAW = 54,                // a: FramePreDrawMsg
    FRAME_MSG_TICK = 55,                    // a: FrameTickMsg
    FRAME_MSG_INPUT_MODE = 56,              // a: FrameInputModeMsg
    FRAME_MSG_KEY_MAP = 57,
    FRAME_MSG_LANGUAGE = 58,                // a: FrameLanguageMsg
    FRAME_MSG_MOUSE_OVER_CHANGED = 59,      // a: FrameMouseOverMsg
    FRAME_MSG_APP_EVENT = 60,               // a: FrameAppEventMsg
    FRAME_MSG_DRAW = 61,                    // a: f32, seconds since the last drawn frame, at most 1
    FRAME_MSG_DRAW_END = 62,
    FRAME_MSG_SCREEN_SIZE = 63,
    FRAME_MSG_USER = 64,                    // and above: the program's own, which the engine never reads
    FRAME_MSG_GAME_EVENT = 0x10000000,
    FRAME_MSG_UI_NOTICE = 0x20000000,
};

struct FrameProcQuery {
    HFrame parent;
    u32* style;                             // bits may be set before the frame exists
    FrameArg param;
    FrameProc baseProc;                     // the answer; null: the procedure has no base
    u32 baseFlags;
    FrameArg baseParam;                     // preset to param
};
enum : u32 {
    FRAME_NOTIFY_CLOSE = 1,                 // b: u32, non-zero refuses
    FRAME_NOTIFY_CREATED = 2,
    FRAME_NOTIFY_DESTROYING = 3,
    FRAME_NOTIFY_SIZE = 4,
    FRAME_NOTIFY_MOUSE_DOWN = 5,            // a: FrameMouseMsg
    FRAME_NOTIFY_USER = 6,                  // and above: the program's own
};
struct FrameNotify {
    HFrame frame;
    u32 childId;
    u32 code;
    FrameArg a, b;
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
    FrameRect frame;                        // larger by the non-client area
    u32 mode, hover;                        // non-client state, hit codes
};
enum : s32 {                                // hit codes
    FRAME_HIT_NOTHING = 0, FRAME_HIT_CLIENT = 1, FRAME_HIT_CLOSE = 2, FRAME_HIT_OTHER = 3,
    FRAME_HIT_TOP_LEFT = 4, FRAME_HIT_TOP_RIGHT = 5, FRAME_HIT_BOTTOM_RIGHT = 6, FRAME_HIT_BOTTOM_LEFT = 7,
    FRAME_HIT_TOP = 8, FRAME_HIT_RIGHT = 9, FRAME_HIT_BOTTOM = 10, FRAME_HIT_LEFT = 11, FRAME_HIT_CAPTION = 12,
};
struct FrameHitTestMsg {
    f32 x, y;
    f32 width, height;
    s32* result;                            // a hit code; the procedure may change it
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
    FrameRect frame;                        // relative to the client corner
    FrameSize Size() const { return {width, height}; }
};
struct FrameMeasureMsg {
    f32 width, height;                      // available
    FrameSize* size;                        // the answer, preset to 0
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
    const char16_t* text;                   // valid during the message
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

enum : u32 {                                // style, given at creation
    FRAME_STYLE_HIDDEN = 0x1,
    FRAME_STYLE_DISABLED = 0x2,
    FRAME_STYLE_POPUP = 0x8,                // a click outside closes it
    FRAME_STYLE_MODAL = 0x10,               // nothing below it gets input
    FRAME_STYLE_WINDOW = 0x20,              // top-level: stays on the screen, can be activated
    FRAME_STYLE_VIEW = 0x40,                // draws itself; mouse positions from -1 to 1, children are clipped
    FRAME_STYLE_FILL = 0x80,                // takes the parent's whole client area
    FRAME_STYLE_SIZE_PARENT = 0x100,        // a new size lays the parent out again
    FRAME_STYLE_SIZE_PARENTS = 0x200,       // a new size is a new size of the parent too
};

// The system
void FrameSystemInit(HGrDevice device);
void FrameSystemShutdown();

// Creation and end
HFrame FrameCreate(HFrame parent, u32 style, u32 childId, FrameProc procedure, FrameArg param = {},
                   const char16_t* name = nullptr);
bool FrameClose(HFrame frame);              // false when the frame or its parent refused
void FrameDestroy(HFrame frame);            // a dead frame and 0 are let pass
void FrameDestroyChildren(HFrame frame);    // a dead frame is let pass
bool FrameIsDestroying(HFrame frame);
bool FrameIsValid(HFrame frame);

// State
void FrameEnable(HFrame frame, bool enable);
void FrameShow(HFrame frame, bool show);
bool FrameIsEnabled(HFrame frame);
bool FrameIsShown(HFrame frame);
bool FrameIsEnabledInTree(HFrame frame);    // up to its top-level window
bool FrameIsVisible(HFrame frame);          // up to the root
u32  FrameTestStyle(HFrame frame, u32 mask);
void FrameSetUserData(HFrame frame, FrameArg data);
FrameArg FrameGetUserData(HFrame frame);
void FrameActivate(HFrame frame);           // the top-level window that holds it

enum : u32 { FrameLanguageTextOnly = 1, FrameLanguageFlag = 2 };
void FrameSetLanguage(u32 language, u32 flags);
constexpr s32 FrameTextSizeAuto = -2;       // follow the display's size
void FrameSetTextSize(s32 size);            // -1 to 2
s32  FrameGetTextSize();
bool FrameIsTextSizeAuto();
f32  FrameGetFontScale();

// Procedures and messages
intptr_t FrameDefaultProc(const FrameMsg& msg, FrameArg a, FrameArg b);     // what a procedure doesn't consume
intptr_t FrameDrawPartProc(const FrameMsg& msg, FrameArg a, FrameArg b);    // draws every part as a plain rectangle
u32  FrameAddProc(HFrame frame, FrameProc procedure, u32 flags = 0);        // its index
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
HFrame FrameGetChild(HFrame parent, u32 childId);           // the one created first, or 0
HFrame FrameGetParent(HFrame frame);
HFrame FrameGetRelative(HFrame frame, u32 relation, HFrame reference = 0);
bool   FrameContains(HFrame frame, HFrame other);
enum : u32 { FRAME_BEHIND = 0, FRAME_BEFORE = 1 };
void   FrameSetSiblingPosition(HFrame frame, u32 mode, HFrame siblingOrNone);   // none: first (0), last (1)
void   FrameSetPriority(HFrame frame, s32 priority);        // higher is drawn later

// Places and sizes. A request is carried out by the next layout pass.
enum : u32 {
    FRAME_PLACE_BY_FORM = 0x1, FRAME_EDGE_LEFT = 0x2, FRAME_EDGE_BOTTOM = 0x4, FRAME_EDGE_RIGHT = 0x8,
    FRAME_EDGE_TOP = 0x10,
    FRAME_PLACE_ON_SCREEN = 0x20,           // wherever the edges lead; a top-level window always is
};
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
void FrameSetDefSize(HFrame frame, FrameSize16 size);       // at least
FrameSize16 FrameGetDefSize(HFrame frame);
void FrameSetMaxSize(HFrame frame, FrameSize16 size);       // when the user resizes it; 0: no limit
void FrameSetOverhang(HFrame frame, f32 height);            // what a top-level window draws above itself stays visible
void FrameSetContentOffset(HFrame frame, FramePoint offset);
FrameRect FrameGetInsets(HFrame frame);
FrameSize FrameGetDesiredSize(HFrame frame, FrameSize maximum);
FrameGeometry FrameGetGeometry(HFrame frame);               // 0: the root
FrameGeometry FrameFindGeometry(HFrame frame, const FrameAnchors& anchors);     // as it would be with these
FrameRect FrameGetVisibleRect(HFrame frame);
FrameSize FrameGetScreenSize();
f32  FrameGetPixelSize();                                   // UI units for one pixel
f32  FrameSnapToPixel(f32 value);
FramePoint FrameSnapPointToPixel(FramePoint point);
FramePoint FrameMapPoint(HFrame source, FramePoint point, HFrame target);
FramePoint FrameNormalizedToLocal(HFrame frame, FramePoint point);
// mode 0 takes the angle as it is, another one as that of a 4:3 screen
void FrameSetPerspective(HFrame frame, u32 mode, f32 fieldOfView, f32 farDistance);
void FrameUpdateSize(HFrame frame);                         // what its size depends on has changed
void FrameInvalidateLayout(HFrame frame);

// Titles, as coded text
void FrameSetTitle(HFrame frame, const char16_t* coded);
void FrameSetHotkeyText(HFrame frame, const char16_t* coded);
const char16_t* FrameGetTitle(HFrame frame);                // decoded, empty until it is
const char16_t* FrameGetHotkeyText(HFrame frame);

// Forms: designs of windows, read from a file or defined in memory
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
void FrameLoadForms(const char16_t* fileName);
// Places the children that the frame has by now, each by the form's line with its name, and goes on doing so when the
// frame's size changes. Those that come later need another call. Frame 0 is the root; a form that isn't there places
// nothing, and the log tells. With a child only that one is placed, and the others stay with the forms they have.
void FrameApplyForm(HFrame frame, const char16_t* formName, HFrame onlyChild = 0);
bool FrameHasForm(const char16_t* formName);      // whether there is one of this name
void FrameDefineForm(HFrame frame, const char16_t* formName, s32 width, s32 height, u32 count,
                     const FrameControl* controls);

// Placement rules: place one child relative to the container or to another child
enum : u32 {
    FRAME_RULE_ABOVE = 0x1, FRAME_RULE_RIGHT_OF = 0x2, FRAME_RULE_LEFT_OF = 0x4, FRAME_RULE_BELOW = 0x8,
    FRAME_RULE_PAST_BAND = 0x10, FRAME_RULE_GAP = 0x20,
    FRAME_RULE_BOTTOM = 0x40, FRAME_RULE_CENTRE = 0x80, FRAME_RULE_LEFT = 0x100, FRAME_RULE_RIGHT = 0x200,
    FRAME_RULE_TOP = 0x400, FRAME_RULE_CONTAINER = 0x800,
    FRAME_RULE_FILL_WIDTH = 0x10000, FRAME_RULE_FILL_HEIGHT = 0x20000,
    FRAME_RULE_NO_HEIGHT = 0x40000, FRAME_RULE_NO_WIDTH = 0x80000,
    FRAME_RULE_AS_REFERENCE = 0x100000, FRAME_RULE_AT_MOST_REFERENCE = 0x200000,
    FRAME_RULE_AT_LEAST_REFERENCE = 0x400000,
    FRAME_RULE_MAXIMUM = 0x800000, FRAME_RULE_MINIMUM = 0x1000000, FRAME_RULE_MARGIN = 0x2000000,
    FRAME_RULE_SKIP_HIDDEN = 0x4000000,
};
// sizeA is the child's size, its margin or its least size, as the flags say; sizeB its largest one.
void FrameAddPlacementRule(HFrame container, u32 childId, u32 flags, s32 reference = -1, FrameSize sizeA = {},
                           FrameSize sizeB = {});

// Timers fire once. One that is set again begins anew.
void FrameSetTimer(HFrame frame, u32 id, f32 seconds);
void FrameKillTimer(HFrame frame, u32 id);
