#pragma once
#include "Base/Platform/OsInput.h"
#include "Host/HostFont.h"

#include <string_view>
#include <vector>

// Windows drawn by software, for what talks to the user before, beside or without the game. They belong to the thread
// that makes them and pumps their messages.

enum : u32 { OsTextCentre = 1, OsTextRight = 2, OsTextMiddle = 4, OsTextBottom = 8,     // else left and top
             OsTextFit = 0x10 };              // cut at the rectangle's width, between words where the language has them
struct OsText { u32 font, rgb; HostRect rect; u32 flags; const char16_t* text; };

class COsWindow {
public:
    // Shown at once, in the middle of the screen. The size is that of the client area, rounded up to multiples of 4.
    COsWindow(const char16_t* title, u32 width, u32 height, bool canClose);
    virtual ~COsWindow();
    COsWindow(const COsWindow&) = delete;
    COsWindow& operator=(const COsWindow&) = delete;

    virtual void Idle() {}                            // no message waits
    virtual void Input(const OsInputRecord&) {}
    // Blue, green, red; top row first; DrawText draws into the same. There are `scale` pixels for each of the client
    // area's units, in which everything else counts.
    virtual void Paint(u8* pixels, u32 width, f64 scale) {}

    void Close();                                     // the object stays, without a window
    bool IsOpen() const { return m_window != nullptr; }
    void SetTimer(u32 ms);
    void KillTimer() { SetTimer(0); }
    void BeginDraw();                                 // paints now

    u32  CreateFont(s32 height, bool bold, bool underline);    // its index
    // Draws one line, and only during a paint. Returns where the next one begins.
    const char16_t* DrawText(const OsText& text);
    u32  GetFontHeight(u32 font) const;
    u32  GetTextWidth(u32 font, std::u16string_view text) const;
    u32  GetCjkFontClass(u32 font) const;         // 1 small, 2 middle, 3 large; 0 when the system's language is unknown

private:
    static bool OnMessage(const HostMessage& message, void* user);

    HostWindow*            m_window = nullptr;
    u32                    m_width, m_height;
    f64                    m_scale = 1;
    std::vector<u8>        m_pixels;
    std::vector<HostFont*> m_fonts;
    bool                   m_painting = false;
};

// Handles one message, or lets all windows idle when none waits. False: no COsWindow is open any more.
bool OsWindowPumpMessage(bool wait);
HostWindow* OsWindowGetCurrent();                     // of the COsWindow made last, null when it was closed

void OsWindowCentre(HostWindow* window);              // on its screen; a larger one shows its upper left part
void OsWindowMinimise(HostWindow* window);
void OsWindowRestore(HostWindow* window);
