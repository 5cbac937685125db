#pragma once
#include "Host/HostIme.h"
#include "Host/HostInput.h"
#include "Host/HostWindow.h"

#include <SDL.h>

#include <optional>
#include <string>

// What HostWindow, HostInput and HostIme share. Everything here belongs to the thread that owns the windows.

enum class HostTyping { Nothing, Plain, Text };    // only the last with an input method

struct HostWindow {
    SDL_Window*    sdl = nullptr;
    std::string    className;
    std::u16string title;             // with the class also read by the thread that answers other starts of the program
    u32            style = 0;
    HostWindowProc proc = nullptr;
    void*          user = nullptr;

    HostRect client = {};             // as the program was told
    HostRect seen = {};               // as the window system last told
    HostRect windowed = {};           // client before full screen
    bool     moved = false;           // seen is new
    bool placed = false;    // the program moved or sized it, and it hasn't settled with its frame since
    bool     appeared = false;        // it was shown, and hasn't settled yet
    u64      settled = 0;             // until then changes may be the echo of what the program set
    bool     shown = false, minimised = false;
    bool fullScreen = false;    // its picture has a size of its own
    bool fills = false;         // the desktop was told that it fills the screen
    bool returns = false;       // from there, and hasn't settled yet
    bool isTiled = false;    // the desktop has just given it its size: the program's next wish is older
    s32      frameTop = 0;      // the title bar's height as of the last message of a move
    bool     sized = false;     // the first showing has told the size
    u64      scaleDue = 0;
    u64 titleDue = 0;    // it has none until then
    f64 enlarged = 1;    // pixels for each of the client area's, in both directions
    u64 doublesUntil = 0;    // it has just come to a monitor of another scale
    bool     pressed = false;   // a button went down since the window last lost the keyboard: it may have the mouse

    u32 timer = 0;
    u64 timerDue = 0;

    HostCursor* cursor = nullptr;
    HostTyping  typing = HostTyping::Nothing;
};

// A key press as the X server tells it: its code for the key, and the modifiers and the layout at that moment.
struct HostServerKey { u8 key = 0; u32 state = 0; };

u64 HostNowMs();

// Puts a message of the window system behind those that wait. The text, if any, is copied.
void HostMessageQueue(HostWindow* window, u32 kind, s32 x = 0, s32 y = 0, u32 value = 0, u32 flags = 0,
                      const char16_t* text = nullptr);

HostWindow* HostWindowFocus();                              // has the keyboard
HostWindow* HostWindowThatFills();                          // the screen, or null
HostWindow* HostWindowDrawn();                              // shown, and drawn by the GPU; or null
void HostWindowsForgetCursor(HostCursor* cursor);
SDL_Rect HostWindowToDesktop(HostWindow* window, const HostRect& area);    // from the client area to SDL's units
f64 HostWindowPixels(HostWindow* window);    // that are drawn for each of SDL's units
void HostWindowSetSize(HostWindow* window, const HostRect& client);        // the client area's, which SDL's may not be

// HostInput
void HostKeyEvent(const SDL_KeyboardEvent& event, HostWindow* window);
void HostKeysFollow();                                      // with each look at the window system's events
void HostKeyOfServer(const std::optional<HostServerKey>& pressOrNone);    // belongs to the next key event
void HostKeyModifiers(u32 serverModifiers);                 // that hold from now on, where no press tells them
void HostKeyUnplaced(const std::string& text, HostWindow* window);    // typed by a key that SDL has no event for
void HostKeyTyped(const char* text, HostWindow* window);          // text that the window system made of a key
SDL_Scancode HostKeyScancode(u32 virtualKey);
SDL_Scancode HostKeyOfPlace(u32 serverKey);                 // by the X server's and Wayland's code
void HostKeysReset();                                       // another layout, or video has ended
void HostCursorEnter(HostWindow* window);                   // the pointer is over this window, or over none
bool HostPointerIsRelative();
SDL_Point HostPointerMotion(s32 x, s32 y);                  // of what SDL tells while it is
void HostPointerPressed(s32 x, s32 y);                      // where the pointer comes back to, in SDL's units
SDL_Point HostPointerReturn();                              // after it was relative
bool HostPointerWasAstray(s32 x, s32 y);                    // until this motion: it had not come back
void HostPointerUpdate();                                   // the geometry of the window that holds the pointer changed
void HostPointerForget(HostWindow* window);                 // it is destroyed
void HostInputBegin();                                      // video has started
void HostInputEnd();                                        // video ends

// HostIme
void HostImeBegin();                                              // video has started
void HostImeFocus(HostWindow* window);                            // the keyboard went to this window, or to none
void HostImeForget(HostWindow* window);
bool HostImeIsComposing();
void HostImeEditing(HostWindow* window, const char* text, s32 start, s32 length);
bool HostImeCommit(HostWindow* window, const char* text);       // true: it came from an input method, and is dealt with
