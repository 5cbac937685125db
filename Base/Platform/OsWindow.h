#pragma once
#include "Base/Platform/OsInput.h"
#include "Host/HostFont.h"

#include <string_view>
#include <vector>

// Windows drawn in software, for everything shown without the game's renderer. They belong to the thread that creates
// them and handles their messages.

enum : u32 { OsTextCentre = 1, OsTextRight = 2, OsTextMiddle = 4, OsTextBottom = 8,     // default: left and top
             OsTextFit = 0x10 };              // cut at the rectangle's width, between words if the language has spaces
struct OsText { u32 font, rgb; HostRect rect; u32 flags; const char16_t* text; };

class COsWindow {
public:
    // The window is shown immediately, in the middle of the screen. The size is that of the client area, rounded up to
    // multiples of 4.
    COsWindow(const char16_t* title, u32 width, u32 height, bool canClose);
    virtual ~COsWindow();
    COsWindow(const COsWindow&) = delete;
    COsWindow& operator=(const COsWindow&) = delete;

    virtual void Idle() {}                            // called when no message is waiting
    virtual void Input(const OsInputRecord&) {}
    // Draws into an image with 3 bytes for each pixel (blue, green, red), beginning with the top row. `width` is in
    // pixels. Each unit of the client area is `scale` pixels wide and high. DrawText draws into the same image, but
    // takes coordinates in units.
    virtual void Paint(u8* pixels, u32 width, f64 scale) {}

    void Close();                                     // the object stays valid, but has no window
    bool IsOpen() const { return m_window != nullptr; }
    void SetTimer(u32 ms);
    void KillTimer() { SetTimer(0); }
    void BeginDraw();                                 // paints the window and shows the result immediately

    u32  CreateFont(s32 height, bool bold, bool underline);    // returns the font's index
    // Draws one line; only valid while painting. Returns the start of the next line.
    const char16_t* DrawText(const OsText& text);
    u32  GetFontHeight(u32 font) const;
    u32  GetTextWidth(u32 font, std::u16string_view text) const;
    u32  GetCjkFontClass(u32 font) const;         // 1 small, 2 medium, 3 large; 0 if the system's language is unknown

private:
    static bool OnMessage(const HostMessage& message, void* user);

    HostWindow*            m_window = nullptr;
    u32                    m_width, m_height;
    f64                    m_scale = 1;
    std::vector<u8>        m_pixels;
    std::vector<HostFont*> m_fonts;
    bool                   m_isPainting = false;
};

// Handles one message or, if there is none, calls Idle for all windows. Returns false if no COsWindow is open.
bool OsWindowPumpMessage(bool wait);
HostWindow* OsWindowGetCurrent();                     // of the last COsWindow created; null if it is closed

void OsWindowCentre(HostWindow* window);              // on its screen; if it is larger, its upper left part is visible
void OsWindowMinimise(HostWindow* window);
void OsWindowRestore(HostWindow* window);
