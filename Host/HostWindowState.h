#pragma once
#include "Host/HostIme.h"
#include "Host/HostInput.h"
#include "Host/HostWindow.h"

#include <SDL.h>

#include <optional>
#include <string>

// State shared by HostWindow, HostInput and HostIme. It belongs to the thread that owns the windows.
//
// SDL measures positions and sizes in units of the desktop, which may be larger than a pixel.

enum class HostTyping { Nothing, Plain, Text };    // only Text uses an input method

// After a change by the program, a window needs a moment to settle: the window system may still report older values.
// When the window has settled, the reported values are compared with `client`.
struct HostWindow {
    SDL_Window*    sdl = nullptr;
    std::string    className;
    std::u16string title;                 // like the class name, also read by the thread of HostShellListen
    u32            style = 0;
    HostWindowProc proc = nullptr;
    void*          user = nullptr;

    HostRect client = {};                 // as reported to the program
    HostRect systemClient = {};           // as last reported by the window system
    HostRect windowedClient = {};         // the client area before full screen
    bool     needsSettling = false;       // `systemClient` may differ from `client`
    bool     isSetByProgram = false;      // the program has moved or resized it since it last settled
    bool     hasAppeared = false;         // it was shown and hasn't settled since
    u64      settleTime = 0;              // when it has settled
    bool     isShown = false, isMinimised = false;
    bool     isFullScreen = false;        // set by HostWindowSetFullScreen
    bool     fillsScreen = false;         // the desktop shows it in full screen, because of `isFullScreen` or the style
    bool     hasLeftFullScreen = false;   // and hasn't settled since
    bool     isTiled = false;             // the desktop has just tiled it: ignore the size that the program sets next
    s32      titleBarHeight = 0;          // when it last settled
    bool     hasReportedSize = false;     // the first size message was sent
    u64      nextScaleCheck = 0;
    u64      titleDue = 0;                // when to set the title again, which is empty until then; 0 if it is set
    f64      enlargement = 1;             // pixels for each pixel of the client area, in both directions
    u64      mayDoubleUntil = 0;          // the window has just moved to a monitor with another scale
    bool     wasClicked = false;          // since it last lost the keyboard focus

    u32 timer = 0;
    u64 timerDue = 0;

    HostCursor* cursor = nullptr;
    HostTyping  typing = HostTyping::Nothing;
};

// A key press on the X server: its key code, and the modifiers and layout at that time.
struct HostServerKey { u8 key = 0; u32 state = 0; };

u64 HostNowMs();

// Queues a message from the window system. The text, if any, is copied.
void HostMessageQueue(HostWindow* window, u32 kind, s32 x = 0, s32 y = 0, u32 value = 0, u32 flags = 0,
                      const char16_t* text = nullptr);

HostWindow* HostWindowFindFullScreen();                     // the visible one that fills the screen, or null
HostWindow* HostWindowFindGame();                           // the visible one drawn by the GPU, or null
void HostWindowsRemoveCursor(HostCursor* cursor);           // from all windows that use it
SDL_Rect HostWindowToSdlRect(HostWindow* window, const HostRect& area);      // from client pixels to SDL's units
f64 HostWindowPixelsPerUnit(HostWindow* window);
void HostWindowRequestSize(HostWindow* window, const HostRect& client);      // sets the size in the window system

// HostInput

void HostKeyOnEvent(const SDL_KeyboardEvent& event, HostWindow* window);
void HostKeysCheckHeld();                                   // releases keys whose release was missed; called regularly
// Stores the X server's report of the key press whose SDL event follows, or nothing if there was no report.
void HostKeySetServerKey(const std::optional<HostServerKey>& pressOrNone);
void HostKeySetModifiers(u32 serverModifiers);              // on Wayland, where key presses don't report them
void HostKeyTypeUnknown(const std::string& text, HostWindow* window);        // for a key without an SDL event
void HostKeyOnText(const char* text, HostWindow* window);   // text that the window system made from a key press
SDL_Scancode HostKeyScancode(u32 virtualKey);
SDL_Scancode HostKeyScancodeFromServer(u32 serverKey);      // from a key code of the X server or Wayland
void HostKeysReset();                                       // after a change of the layout, or after video has ended
void HostCursorOnEnter(HostWindow* window);                 // the pointer is over this window, or over none
void HostPointerUpdateClip();                               // when its window may have another geometry
void HostPointerOnDestroy(HostWindow* window);
void HostInputBegin();                                      // after SDL's video has started
void HostInputEnd();                                        // before SDL's video ends

// In relative mode, the pointer is hidden and only its motion is reported. Afterwards it returns to where it was.
bool HostPointerIsRelative();
SDL_Point HostPointerConvertMotion(s32 x, s32 y);           // returns the motion; SDL may have reported a position
void HostPointerOnPress(s32 x, s32 y);                      // sets where the pointer returns to, in SDL's units
SDL_Point HostPointerGetReturnPoint();
// Call this for each motion outside relative mode. Returns true if the player's first motion after relative mode shows
// that the pointer isn't back at the return point.
bool HostPointerFailedToReturn(s32 x, s32 y);

// HostIme

void HostImeBegin();                                        // after SDL's video has started
void HostImeOnFocus(HostWindow* window);                    // the keyboard focus moved to this window, or to none
void HostImeOnDestroy(HostWindow* window);
bool HostImeIsComposing();
void HostImeOnEditing(HostWindow* window, const char* text, s32 start, s32 length);    // in characters
// Handles text that an input method has committed. Returns false if the text comes from somewhere else.
bool HostImeOnCommit(HostWindow* window, const char* text);
