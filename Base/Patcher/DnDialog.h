#pragma once
#include "Base/Platform/OsWindow.h"

#include <array>
#include <memory>
#include <string>

// Small windows that are drawn in software, for everything that is shown before or without the game: splash screen,
// repair, questions and alerts. They show a list of controls; later ones are drawn on top.

struct DnColor { u8 b, g, r, a = 255; };         // blue first, as in the pixels
constexpr DnColor DN_BLACK = {0, 0, 0}, DN_WHITE = {255, 255, 255}, DN_FACE = {200, 208, 212},
                  DN_GOLD = {120, 190, 226}, DN_BRONZE = {52, 96, 140}, DN_WOOD = {18, 23, 34},
                  DN_ERROR = {64, 64, 128, 240};

enum DnTextFlags : u32 {
    DN_TEXT_CENTRE = 0x1, DN_TEXT_RIGHT = 0x2, DN_TEXT_MIDDLE = 0x4, DN_TEXT_BOTTOM = 0x8, DN_TEXT_WRAP = 0x10,
    DN_TEXT_BOLD = 0x20, DN_TEXT_UNDERLINE = 0x40,
    DN_TEXT_18 = 0x80, DN_TEXT_22 = 0x100, DN_TEXT_LOGO = 0x200,    // font sizes; without these, 15 pixels
};

enum DnControlBits : u32 {
    DN_CAN_PRESS = 0x1, DN_CAN_HOVER = 0x8, DN_CAN_FOCUS = 0x10, DN_DEFAULT = 0x20, DN_PRESSED = 0x40,
    DN_FOCUSED = 0x80,
    DN_HOVERED = 0x100,
};

struct DnControl {
    enum Kind { Button, Fill, Frame, Stripes, FractionBar, PercentBar, Text, Link } kind;
    HostRect rect;
    DnColor  color = DN_BLACK;                    // colour of the text or shape
    std::u16string text = {};
    u32      textFlags = 0;
    u32      id = 0;                              // 0: clicking it does nothing
    DnColor  secondColor = DN_BLACK;              // a button's text colour, or a link's colour while it is focused
    u32      value = 0;                           // of bars: 4,096 (FractionBar) or 100 (PercentBar) is full
    u32      bits = 0;                            // DnControlBits
};

class DnDialog : public COsWindow {
public:
    static constexpr u32 WIDTH = 512, HEIGHT = 360;
    DnDialog(const char16_t* title, u32 width = WIDTH, u32 height = HEIGHT, bool canClose = true);

    void AddControls(std::vector<DnControl> controls);            // the first one that accepts the focus gets it
    void ClearControls();
    void SetText(u32 id, std::u16string text);                    // of an existing control
    void SetValue(u32 id, u32 value);
    void SetRect(u32 id, const HostRect& rect);

    // Returns when the window is closed or `done` becomes true.
    void RunModal(const bool& done);

    void Idle() override;
    void Input(const OsInputRecord& record) override;
    void Paint(u8* pixels, u32 width, f64 scale) override;
    virtual void Notify(u32 code) {}
    virtual void Activate(u32 id) {}

protected:
    std::vector<DnControl> m_controls;

private:
    DnControl& GetControl(u32 id);
    DnControl* HitTest(s32 x, s32 y);
    DnControl* FindControl(u32 bits);
    void SetExclusiveBits(DnControl* control, u32 bits);          // clears the bits of all other controls
    void Hover(DnControl* control);
    void Press(DnControl* control);
    void PressKey(u32 key);
    void MoveFocus(bool backwards);
    void Release(DnControl* control);
    void Draw(const DnControl& control);
    void DrawButton(const DnControl& button);
    u32  SelectFont(u32 flags) const;
    void DrawLines(const HostRect& rect, DnColor color, u32 flags, const char16_t* text);
    // Blends a rectangle over the image, using the alpha of the colour. With `bevel`, the upper left edge is lighter
    // and the lower right one darker. If `bevel` is negative, as for a pressed button, all edges are darker.
    void Blend(const HostRect& rect, DnColor color, s32 bevel = 0, s32 edgeSize = 0);
    void BlendFrame(const HostRect& rect, DnColor color, s32 thickness);

    u8*  m_pixels = nullptr;                      // valid while painting, like the next two members
    u32  m_stride = 0;
    f64  m_scale = 1;
    u32  m_width, m_height;
    std::array<u32, 10> m_fonts;                  // three sizes, each normal, bold and underlined, then the logo's
    bool m_dirty = true;
};

// Returns a built-in text, converted from the 8-bit code page that it is stored in.
std::u16string DnGetText(u32 id);
std::u16string DnToWide(const char* text);

// Adds the background that all of these windows share, with the game's name at the top.
constexpr HostRect DN_LOGO = {28, 46, 484, 138};
void DnAddBackground(std::vector<DnControl>& controls);

void DnErrorDialog(const char16_t* text);

// Asks the player what to do when the program runs from a different location than the one where it is installed.
enum class DnChoice { Run, Reinstall, Uninstall, Closed };
DnChoice DnChoiceDialog(const char16_t* installedPath, bool uninstall);
