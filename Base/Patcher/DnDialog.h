#pragma once
#include "Base/Platform/OsWindow.h"

#include <array>
#include <memory>
#include <string>

// Small windows drawn in software, for what talks to the player before or without the game: splash, repair, questions
// and alerts. What they show is a list of controls; later ones lie on top.

struct DnColor { u8 b, g, r, a = 255; };         // blue first, as in the pixels
constexpr DnColor DN_BLACK = {0, 0, 0}, DN_WHITE = {255, 255, 255}, DN_FACE = {200, 208, 212},
                  DN_GOLD = {120, 190, 226}, DN_BRONZE = {52, 96, 140}, DN_WOOD = {18, 23, 34},
                  DN_ERROR = {64, 64, 128, 240};

enum DnTextFlags : u32 {
    DN_TEXT_CENTRE = 0x1, DN_TEXT_RIGHT = 0x2, DN_TEXT_MIDDLE = 0x4, DN_TEXT_BOTTOM = 0x8, DN_TEXT_WRAP = 0x10,
    DN_TEXT_BOLD = 0x20, DN_TEXT_UNDERLINE = 0x40, DN_TEXT_18 = 0x80, DN_TEXT_22 = 0x100, DN_TEXT_LOGO = 0x200,     // else 15 pixels high
};

enum DnControlBits : u32 {
    DN_CAN_PRESS = 0x1, DN_CAN_HOVER = 0x8, DN_CAN_FOCUS = 0x10, DN_DEFAULT = 0x20, DN_PRESSED = 0x40,
    DN_FOCUSED = 0x80,
    DN_HOVERED = 0x100,
};

struct DnControl {
    enum Kind { Button, Fill, Frame, Stripes, FractionBar, PercentBar, Text, Link } kind;
    HostRect rect;
    DnColor  color = DN_BLACK;                    // of a text: the text's
    std::u16string text = {};
    u32      textFlags = 0;
    u32      id = 0;                              // 0: nothing happens when it is pressed
    DnColor  second = DN_BLACK;                   // of a button: its text; of a link: while it has the focus
    u32      value = 0;                           // of bars: 4,096 or 100 is full
    u32      bits = 0;                            // DnControlBits
};

class DnDialog : public COsWindow {
public:
    static constexpr u32 WIDTH = 512, HEIGHT = 360;
    DnDialog(const char16_t* title, u32 width = WIDTH, u32 height = HEIGHT, bool canClose = true);

    void AddControls(std::vector<DnControl> controls);            // the first that takes the focus gets it
    void ClearControls();
    void SetText(u32 id, std::u16string text);                    // of a control that exists
    void SetValue(u32 id, u32 value);
    void Redraw() { m_dirty = true; }

    // Until the window is closed or `done` is told true.
    void RunModal(const bool& done);

    void Idle() override;
    void Input(const OsInputRecord& record) override;
    void Paint(u8* pixels, u32 width, f64 scale) override;
    virtual void Notify(u32 code) {}
    virtual void Activate(u32 id) {}

protected:
    std::vector<DnControl> controls;

private:
    DnControl* HitTest(s32 x, s32 y);
    DnControl* Find(u32 bits);
    void SetBits(DnControl* only, u32 bits);                      // on that control, off all others
    void Press(DnControl* control);
    void MoveFocus(bool backwards);
    void Release(DnControl* control);
    void Draw(const DnControl& control);
    void DrawLines(const HostRect& rect, DnColor color, u32 flags, const char16_t* text);
    // Over the picture by the colour's alpha; the upper left edge lighter and the lower right one darker by `bevel`.
    void Blend(const HostRect& rect, DnColor color, s32 bevel = 0, s32 edge = 0);
    void BlendFrame(const HostRect& rect, DnColor color, s32 thickness);

    u8*  m_pixels = nullptr;                      // during a paint, as the next two
    u32  m_stride = 0;
    f64  m_scale = 1;
    u32  m_width, m_height;
    std::array<u32, 10> m_fonts;                  // three sizes, each plain, bold and underlined; the logo's
    bool m_dirty = true;
};

// A built-in text, from the 8-bit code page that it is kept in.
std::u16string DnGetText(u32 id);
std::u16string DnToWide(const char* text);

// The ground that all of these windows have, with the game's name at the top.
constexpr HostRect DN_LOGO = {28, 46, 484, 138};
void DnAddBackground(std::vector<DnControl>& out);

void DnErrorDialog(const char16_t* text);

// The program runs from another place than the one it is installed at.
enum class DnChoice { Run, Reinstall, Uninstall, Closed };
DnChoice DnChoiceDialog(const char16_t* installedPath, bool uninstall, const char16_t* arguments);
