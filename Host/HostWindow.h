#pragma once
#include "Host/HostTypes.h"

// Windows, their messages and the monitors. The thread that creates the first window owns all of them until the last
// one is destroyed: it creates windows and reads messages. HostMessagePost, HostWindowShow and HostWindowDestroy can be
// called from any thread.

enum : u32 {                              // HostMessage::kind and its fields
    HostMsgCreate = 1,                    // sent within HostWindowCreate
    HostMsgDestroy = 2,                   // sent within HostWindowDestroy
    HostMsgMove = 3,                      // x, y: origin of the client area on the desktop
    HostMsgSize = 5,                      // x, y: size of the client area; value: HostSize...
    HostMsgActivate = 6,                  // value 1 or 0
    HostMsgFocusIn = 7,
    HostMsgFocusOut = 8,
    HostMsgPaint = 0xF,
    HostMsgClose = 0x10,
    HostMsgActivateApp = 0x1C,            // value 1 or 0
    HostMsgLanguage = 0x51,               // the keyboard layout has changed
    HostMsgDisplayChange = 0x7E,
    HostMsgKeyDown = 0x100,               // value: virtual key; flags: HostKeyRepeated, HostKeyAlt
    HostMsgKeyUp = 0x101,
    HostMsgChar = 0x102,                  // value: one UTF-16 unit; flags: HostKeyRepeated, HostCharComposed
    HostMsgSysChar = 0x106,               // a letter or digit pressed with Alt
    HostMsgImeEnd = 0x10E,                // the composition was committed or cancelled
    HostMsgImeText = 0x10F,               // text: the composition; x: caret; y: length of the selected part
    HostMsgCommand = 0x112,               // value: HostCommand...
    HostMsgTimer = 0x113,
    HostMsgMouseMove = 0x200,             // x, y in client pixels; flags: HostMouseRelative
    HostMsgButtonDown = 0x201,            // x, y; value: 0 left, 1 middle, 2 right, 3 and 4 extra; flags: HostPress...
    HostMsgButtonUp = 0x202,
    HostMsgWheel = 0x20A,                 // x, y; value: HostWheelNotch for each notch away from the user, signed
    HostMsgCaptureLost = 0x215,
    HostMsgMouseLeave = 0x2A3,
    HostMsgUser = 0x8000,                 // from here on, defined by the program
};
enum : u32 { HostSizeNormal = 0, HostSizeMinimised = 1, HostSizeMaximised = 2 };
enum : u32 { HostKeyRepeated = 1, HostKeyAlt = 2, HostCharComposed = 4, HostMouseRelative = 8 };
enum : u32 { HostPressDouble = 1, HostPressAgain = 2 };     // the 2nd, 4th... or the 3rd, 5th... of a series of clicks
constexpr u32 HostPressAgeShift = 16;                       // the bits from here on: how many ms ago the press was made
enum : u32 {
    HostCommandMaximise = 0xF030,
    HostCommandKeyMenu = 0xF100,          // x is the key, 13 for Alt+Enter
};
constexpr s32 HostWheelNotch = 120;

// The text is valid until the next call that reads a message.
struct HostMessage { HostWindow* window; u32 kind; s32 x, y; u32 value, flags; const char16_t* text; void* extra; };
using HostWindowProc = bool (*)(const HostMessage& message, void* user);     // true: skip the default handling

enum : u32 { HostStyleFrame = 1, HostStyleClose = 2, HostStyleMinimise = 4, HostStyleResize = 8, HostStyleTop = 0x10,
             HostStyleGpu = 0x20, HostStyleArrow = 0x40 };
struct HostWindowDesc {
    const char* className;
    const char16_t* title;
    HostRect client;
    u32 style;
    HostWindowProc proc;
    void* user;
};
HostWindow* HostWindowCreate(const HostWindowDesc& desc);   // initially hidden; null without a display
void HostWindowDestroy(HostWindow* window);
HostWindow* HostWindowFind(const char* className);          // among this process's windows
HostWindow* HostWindowActive();                             // the one with the keyboard focus, or null
void HostWindowSetTitle(HostWindow* window, const char16_t* title);

// Sets the frame, the close button and the arrow cursor. A window without a frame covers its whole monitor, including
// panels. This takes effect when the program next reads messages.
void HostWindowSetStyle(HostWindow* window, u32 style);

// Changes made by the program are reported immediately, within the call. On Wayland, windows can't be positioned, and
// the origin is always 0.
void HostWindowSetClient(HostWindow* window, const HostRect& client);        // desktop pixels
void HostWindowGetClient(HostWindow* window, HostRect& client, HostRect& insets);    // `insets`: the frame's width

// Covers the monitor without changing its mode. The client area is reported with the given size, and pointer positions
// are converted to it. 0, 0 leaves full screen. Takes effect when messages are next read.
void HostWindowSetFullScreen(HostWindow* window, u32 width, u32 height);

enum class HostShow { Hide, Show, Minimise, Restore, Raise };
void HostWindowShow(HostWindow* window, HostShow how);
enum : u32 { HostStateVisible = 1, HostStateMinimised = 2, HostStateActive = 4, HostStateTop = 8 };
u32  HostWindowGetState(HostWindow* window);
void HostWindowSetTimer(HostWindow* window, u32 ms);        // 0 stops it
void HostWindowCapture(HostWindow* windowOrNull);           // mouse capture

// Returns the number of pixels for each unit of the window's width and height. It is more than 1 if the desktop scales
// programs up. Only sizes use this unit; positions and the bounds of monitors are always in pixels. For
// HostWindowPaint, multiply the window's size by this number to get the size of the image. With HostStyleGpu, the image
// is drawn with one pixel per unit and then stretched, at most to twice its size.
f64  HostWindowGetScale(HostWindow* window);
// The image has 24 bits per pixel: blue, green, red; top row first.
void HostWindowPaint(HostWindow* window, const u8* pixels, u32 width, u32 height);

bool HostMessagePeek();                                     // whether a message is waiting
bool HostMessageGet(HostMessage& out);                      // waits for one; false: quit
void HostMessageDispatch(const HostMessage& message);       // calls the window procedure, then the default handling
void HostMessagePost(const HostMessage& message);
void HostMessageQuit();

struct HostMonitor { HostRect bounds, work; u32 id, refresh; f64 scale; };   // `scale`: how other programs are scaled
bool HostMonitorGet(HostWindow* windowOrNull, HostMonitor& out);             // null: the primary one
bool HostDisplayPresent();
