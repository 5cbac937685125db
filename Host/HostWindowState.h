#pragma once
#include "Host/HostIme.h"
#include "Host/HostInput.h"
#include "Host/HostWindow.h"

#include <SDL.h>

#include <optional>
#include <string>

// State shared by HostWindow, HostInput and HostIme. It belongs to the thread that owns the windows.

enum class HostTyping { Nothing, Plain, Text };    // only Text uses an input method

struct HostWindow {
    SDL_Window*    sdl = nullptr;
    std::string    className;
    std::u16string title;             // this and the class name are also read by the thread that answers other starts
    u32            style = 0;
    HostWindowProc proc = nullptr;
    void*          user = nullptr;

    HostRect client = {};             // as reported to the program
    HostRect seen = {};               // as last reported by the window system
    HostRect windowed = {};           // the client area before full screen
    bool     moved = false;           // `seen` has changed
    bool placed = false;    // the program moved or resized it, and it hasn't settled since
    bool     appeared = false;        // it was shown, and hasn't settled yet
    u64      settled = 0;             // until then, changes may be echoes of what the program set
    bool     shown = false, minimised = false;
    bool fullScreen = false;    // its image has a different size
    bool fills = false;         // the desktop knows that it fills the screen
    bool returns = false;       // it left full screen, and hasn't settled yet
    bool isTiled = false;    // the desktop has just tiled it: the program's next size is outdated
    s32      frameTop = 0;      // the title bar's height as of the last message of a move
    bool     sized = false;     // its first size has been reported
    u64      scaleDue = 0;
    u64 titleDue = 0;    // it has no title until then
    f64 enlarged = 1;    // pixels for each pixel of the client area, in both directions
    u64 doublesUntil = 0;    // it has just moved to a monitor with another scale
    bool     pressed = false;   // a button was pressed since it last lost the keyboard focus

    u32 timer = 0;
    u64 timerDue = 0;

    HostCursor* cursor = nullptr;
    HostTyping  typing = HostTyping::Nothing;
};

// A key press on the X server: its key code, and the modifiers and layout at that time.
struct HostServerKey { u8 key = 0; u32 state = 0; };

u64 HostNowMs();

// Queues a message of the window system. The text, if any, is copied.
void HostMessageQueue(HostWindow* window, u32 kind, s32 x = 0, s32 y = 0, u32 value = 0, u32 flags = 0,
                      const char16_t* text = nullptr);

HostWindow* HostWindowFocus();                              // the one with the keyboard focus
HostWindow* HostWindowThatFills();                          // the one that fills the screen, or null
HostWindow* HostWindowDrawn();                              // the visible one drawn by the GPU, or null
void HostWindowsForgetCursor(HostCursor* cursor);
SDL_Rect HostWindowToDesktop(HostWindow* window, const HostRect& area);    // from the client area to SDL's units
f64 HostWindowPixels(HostWindow* window);    // pixels per SDL unit
void HostWindowSetSize(HostWindow* window, const HostRect& client);        // the client area's, which SDL's may not be

// HostInput
void HostKeyEvent(const SDL_KeyboardEvent& event, HostWindow* window);
void HostKeysFollow();                                      // called whenever events are read
void HostKeyOfServer(const std::optional<HostServerKey>& pressOrNone);    // belongs to the next key event
void HostKeyModifiers(u32 serverModifiers);                 // sets the modifiers, where key presses don't report them
void HostKeyUnplaced(const std::string& text, HostWindow* window);    // text from a key that SDL has no event for
void HostKeyTyped(const char* text, HostWindow* window);          // text that the window system made from a key
SDL_Scancode HostKeyScancode(u32 virtualKey);
SDL_Scancode HostKeyOfPlace(u32 serverKey);                 // by the key codes of the X server and Wayland
void HostKeysReset();                                       // after a change of the layout, or when video has ended
void HostCursorEnter(HostWindow* window);                   // the pointer is over this window, or null
bool HostPointerIsRelative();
SDL_Point HostPointerMotion(s32 x, s32 y);                  // converts SDL's motion in relative mode
void HostPointerPressed(s32 x, s32 y);                      // where the pointer comes back to, in SDL's units
SDL_Point HostPointerReturn();                              // where the pointer returns after relative mode
bool HostPointerWasAstray(s32 x, s32 y);                    // until this motion: it had not come back
void HostPointerUpdate();                                   // the geometry of the window that holds the pointer changed
void HostPointerForget(HostWindow* window);                 // it is being destroyed
void HostInputBegin();                                      // after video has started
void HostInputEnd();                                        // before video ends

// HostIme
void HostImeBegin();                                              // after video has started
void HostImeFocus(HostWindow* window);                            // the keyboard focus moved to this window, or to none
void HostImeForget(HostWindow* window);
bool HostImeIsComposing();
void HostImeEditing(HostWindow* window, const char* text, s32 start, s32 length);
bool HostImeCommit(HostWindow* window, const char* text);       // true: it came from an input method, and is dealt with
