#pragma once
#include "Host/HostTypes.h"

// Windows, their messages and the monitors they lie on.

struct HostMessage { HostWindow* window; u32 kind; s32 x, y; u32 value, flags; const char16_t* text; void* extra; };
using HostWindowProc = bool (*)(const HostMessage& message, void* user);     // true: no default handling
enum : u32 { HostStyleFrame = 1, HostStyleClose = 2, HostStyleMinimise = 4, HostStyleResize = 8, HostStyleTop = 0x10,
             HostStyleGpu = 0x20, HostStyleArrow = 0x40 };
struct HostWindowDesc { const char* className; const char16_t* title; HostRect client; u32 style; HostWindowProc proc; void* user; };
HostWindow* HostWindowCreate(const HostWindowDesc& desc);         // hidden
void HostWindowDestroy(HostWindow* window);
HostWindow* HostWindowFind(const char* className);    // among this process's windows
HostWindow* HostWindowActive();
void HostWindowSetTitle(HostWindow* window, const char16_t* title);
void HostWindowSetStyle(HostWindow* window, u32 style);
void HostWindowSetClient(HostWindow* window, const HostRect& client);        // desktop pixels
void HostWindowGetClient(HostWindow* window, HostRect& client, HostRect& insets);
bool HostWindowSetFullScreen(HostWindow* window, u32 width, u32 height);     // 0, 0 leaves it
enum class HostShow { Hide, Show, Minimise, Restore, Raise };
void HostWindowShow(HostWindow* window, HostShow how);
u32  HostWindowGetState(HostWindow* window);          // 1 visible, 2 minimised, 4 active, 8 always on top
void HostWindowSetTimer(HostWindow* window, u32 ms);  // 0 stops it
void HostWindowCapture(HostWindow* windowOrNull);     // mouse capture
void HostWindowPaint(HostWindow* window, const u8* pixels, u32 width, u32 height);    // 24 bits: blue, green, red; top row first
bool HostMessagePeek();                               // whether a message waits
bool HostMessageGet(HostMessage& out);                // waits; false: quit
void HostMessageDispatch(const HostMessage& message); // window procedure, then default handling
void HostMessagePost(const HostMessage& message);
void HostMessageQuit();
struct HostMonitor { HostRect bounds, work; u32 id, refresh; };
bool HostMonitorGet(HostWindow* windowOrNull, HostMonitor& out);  // null: the primary one
bool HostDisplayPresent();
