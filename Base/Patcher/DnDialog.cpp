/*
 * Keeps a window's controls in one list, draws them in software and turns mouse and keyboard input
 * into hover, focus, press and finally Activate. The list order matters: Paint draws from first to
 * last, and HitTest searches from last to first, so the topmost control gets the mouse. Hover,
 * focus and press are bits in the controls themselves. Changes set m_dirty, and Idle then starts a
 * new drawing. The error and choice dialogs build on this: they run a modal loop until Activate
 * sets their isDone or the window closes.
 */
#include "Base/Patcher/DnDialog.h"
#include "Base/Patcher/DnTrack.h"
#include "Base/Platform/OsPath.h"
#include "Base/Platform/OsStr.h"
#include "Base/rtl/Char.h"
#include "Base/rtl/Log.h"
#include "Base/rtl/Str.h"
#include "Engine/Frame/EvtOs.h"
#include "Game/Const/ConstTxtEmb.h"
#include "Host/HostDialog.h"
#include "Host/HostThread.h"

#include <algorithm>
#include <cmath>

namespace {

constexpr u32 HOVER_MS = 500;                     // until the control under the pointer gets the focus
constexpr u32 TEXT_TITLE = 27, TEXT_OK = 13;      // built-in strings

// Each size of DnDialog::m_fonts has these variants.
enum FontVariant : u32 { FONT_NORMAL, FONT_BOLD, FONT_UNDERLINED, FONT_VARIANT_COUNT };

HostRect Shrink(const HostRect& r, s32 border) {
    return {r.left + border, r.top + border, r.right - border, r.bottom - border};
}
HostRect LeftPart(const HostRect& r, u32 width) { return {r.left, r.top, r.left + s32(width), r.bottom}; }
// The right and bottom edges don't belong to the rectangle, so a point on the border of two
// adjoining controls hits just one of them.
bool Contains(const HostRect& r, s32 x, s32 y) { return x >= r.left && x < r.right && y >= r.top && y < r.bottom; }

class ErrorDialog final : public DnDialog {
public:
    explicit ErrorDialog(const char16_t* text) : DnDialog(DnGetText(TEXT_TITLE).c_str()) {
        std::vector<DnControl> controls;
        DnAddBackground(controls);
        controls.push_back({DnControl::Fill, {28, 154, 484, 290}, DN_ERROR});
        controls.push_back({DnControl::Frame, {28, 154, 484, 290}});
        controls.push_back({DnControl::Text, {36, 162, 476, 290}, DN_WHITE, text, DN_TEXT_WRAP | DN_TEXT_BOLD});
        controls.push_back({DnControl::Button, {388, 300, 468, 324}, DN_FACE, DnGetText(TEXT_OK), 0, 1});
        AddControls(std::move(controls));
    }
    // The id doesn't matter, because OK is the only control here that can be pressed.
    void Activate(u32) override { isDone = true; }
    bool isDone = false;
};

class ChoiceDialog final : public DnDialog {
public:
    ChoiceDialog(const char16_t* installedPath, bool uninstall) : DnDialog(DnGetText(TEXT_TITLE).c_str()) {
        enum : u32 { INSTALLED_AT = 0, WHAT_NOW = 1, RUN = 3, REINSTALL = 4, UNINSTALL = 5 };    // built-in strings
        constexpr DnColor linkColor = {255, 255, 255}, focusColor = {128, 220, 255};
        std::vector<DnControl> controls;
        DnAddBackground(controls);
        controls.push_back({DnControl::Text, {54, 180, 502, 204}, DN_WHITE, DnGetText(INSTALLED_AT)});
        controls.push_back({DnControl::Fill, {54, 204, 466, 228}, DN_FACE});
        controls.push_back({DnControl::Frame, {54, 204, 466, 228}});
        controls.push_back(
            {DnControl::Text, {62, 204, 462, 228}, DN_BLACK, OsPathForDisplay(installedPath), DN_TEXT_MIDDLE});
        controls.push_back({DnControl::Text, {54, 236, 502, 258}, DN_WHITE, DnGetText(WHAT_NOW)});

        // A link for each choice
        const struct { u32 text; DnChoice choice; } links[] = {
            {RUN, DnChoice::Run}, {REINSTALL, DnChoice::Reinstall}, {UNINSTALL, DnChoice::Uninstall},
        };
        s32 top = 262;
        for (const auto& link : links) {
            // Skipping a link also skips the step of `top`, so no gap remains. With `uninstall`,
            // the two links are at 262 and 286, otherwise the three are at 262, 286 and 310.
            if (uninstall && link.choice == DnChoice::Run)
                continue;
            controls.push_back({.kind = DnControl::Link, .rect = {62, top, 502, top + 20}, .color = linkColor,
                                .text = DnGetText(link.text), .id = ChoiceToId(link.choice),
                                .secondColor = focusColor});
            top += 24;
        }
        AddControls(std::move(controls));
    }
    // Reverses ChoiceToId. If the window is closed without a choice, this isn't called and
    // `choice` stays Closed.
    void Activate(u32 id) override {
        choice = DnChoice(id - 1);
        isDone = true;
    }
    DnChoice choice = DnChoice::Closed;
    bool isDone = false;

private:
    static u32 ChoiceToId(DnChoice choice) { return u32(choice) + 1; }      // 0 isn't a valid id
};

}  // namespace

DnDialog::DnDialog(const char16_t* title, u32 width, u32 height, bool canClose)
    : COsWindow(title, width, height, canClose), m_width(width), m_height(height) {
    u32 i = 0;
    // SelectFont computes indexes from this order: three variants for each size, from the smallest
    // size to the largest. Changing the sizes or variants here means changing them there as well.
    for (s32 size : {-15, -18, -22}) {
        for (u32 variant = 0; variant < FONT_VARIANT_COUNT; ++variant) {
            const bool isBold = variant == FONT_BOLD, isUnderlined = variant == FONT_UNDERLINED;
            m_fonts[i++] = CreateFont(size, isBold, isUnderlined);
        }
    }
    const u32 logoFont = CreateFont(-40, false, false);
    m_fonts.back() = logoFont;
}

// Adds to the controls that are already there. The kind decides what a control can do, so callers
// needn't set these bits for buttons and links. The list may move in memory, so pointers from
// FindControl or HitTest must not be kept across this call.
void DnDialog::AddControls(std::vector<DnControl> controls) {
    for (DnControl& control : controls) {
        if (control.kind == DnControl::Button)
            control.bits |= DN_CAN_PRESS | DN_CAN_FOCUS;
        if (control.kind == DnControl::Link)
            control.bits |= DN_CAN_PRESS | DN_CAN_FOCUS | DN_CAN_HOVER;
        m_controls.push_back(std::move(control));
    }
    // On a fresh dialog this focuses the first control that can have the focus. A later addition
    // leaves an existing focus alone.
    if (!FindControl(DN_FOCUSED))
        MoveFocus(false);
    m_dirty = true;
}

// Focus, hover and press go away with the controls, so the next AddControls picks a new focus.
void DnDialog::ClearControls() {
    m_controls.clear();
    m_dirty = true;
}

// The id must exist. If several controls share it, the first one is returned.
DnControl& DnDialog::GetControl(u32 id) {
    auto found = std::find_if(m_controls.begin(), m_controls.end(), [id](const DnControl& c) { return c.id == id; });
    ASSERT(found != m_controls.end());
    return *found;
}

void DnDialog::SetText(u32 id, std::u16string text) {
    GetControl(id).text = std::move(text);
    m_dirty = true;
}

void DnDialog::SetValue(u32 id, u32 value) {
    GetControl(id).value = value;
    m_dirty = true;
}

void DnDialog::SetRect(u32 id, const HostRect& rect) {
    GetControl(id).rect = rect;
    m_dirty = true;
}

// `done` is a reference because Activate changes it while a message is being handled; a copy would
// never end the loop. Closing the window ends it too. The pause keeps the loop from using a whole
// processor core.
void DnDialog::RunModal(const bool& done) {
    while (!done && IsOpen() && OsWindowPumpMessage(false))
        HostSleep(10);
    Close();
}

void DnDialog::Idle() {
    if (!m_dirty)
        return;
    // Cleared before drawing starts, so that a change made during the drawing sets it again and
    // isn't lost.
    m_dirty = false;
    BeginDraw();
}

// Considers controls of any kind, including the background, so a result doesn't mean that the
// control can be pressed. Callers check its bits.
DnControl* DnDialog::HitTest(s32 x, s32 y) {
    auto found = std::find_if(m_controls.rbegin(), m_controls.rend(),
                              [&](const DnControl& c) { return Contains(c.rect, x, y); });
    return found == m_controls.rend() ? nullptr : &*found;
}

// Finds the first control that has all of `bits`, not just some: DN_FOCUSED | DN_CAN_PRESS doesn't
// match a focused control that can't be pressed.
DnControl* DnDialog::FindControl(u32 bits) {
    auto found = std::find_if(m_controls.begin(), m_controls.end(),
                              [bits](const DnControl& c) { return (c.bits & bits) == bits; });
    return found == m_controls.end() ? nullptr : &*found;
}

// Gives `bits` to one control and takes them from the others, so at most one has the focus, for
// example. Null takes them from every control. The window is redrawn only if a bit has really
// changed, which matters because each mouse move can lead here.
void DnDialog::SetExclusiveBits(DnControl* control, u32 bits) {
    for (DnControl& other : m_controls) {
        const u32 newBits = &other == control ? other.bits | bits : other.bits & ~bits;
        m_dirty = m_dirty || newBits != other.bits;
        other.bits = newBits;
    }
}

// Called when the mouse moves over a control, or outside all controls (null). Underlines the control if it supports
// that. If the pointer stays there, the control also gets the focus.
void DnDialog::Hover(DnControl* control) {
    // A control without hover support, such as the background, counts as outside: the underline
    // goes away and the timer stops.
    if (control && !(control->bits & DN_CAN_HOVER))
        control = nullptr;
    if (control && control->bits & DN_HOVERED)
        return;                                             // the timer is already running
    SetExclusiveBits(control, DN_HOVERED);
    if (control)
        SetTimer(HOVER_MS);
    else
        KillTimer();
}

// Called when the mouse button or a key is pressed on a control, or outside all controls (null).
void DnDialog::Press(DnControl* control) {
    // A press cancels the pending change of focus. It doesn't give the pressed control the focus.
    KillTimer();
    if (control && control->bits & DN_CAN_PRESS)
        SetExclusiveBits(control, DN_PRESSED);
}

// Called when the mouse button or the key is released. Activates the control if it is the one that was pressed.
void DnDialog::Release(DnControl* control) {
    // The id is saved first because the next line clears the bit that it depends on. Activate
    // comes last because it may replace the controls, after which `control` would point to nothing
    // valid. Releasing the mouse elsewhere gives 0, so the press is cancelled.
    const u32 id = control && control->bits & DN_PRESSED ? control->id : 0;
    SetExclusiveBits(nullptr, DN_PRESSED);
    if (id)
        Activate(id);
}

void DnDialog::MoveFocus(bool backwards) {
    if (FindControl(DN_PRESSED))
        return;                                             // a pressed control keeps the focus until it is released
    const size_t count = m_controls.size();
    const DnControl* focused = FindControl(DN_FOCUSED);
    // With 5 controls and no focus, going backwards starts at 0 and steps to (0 + 4) % 5 = 4;
    // going forwards starts at 4 and steps to 0. With no controls, the loop below doesn't run and
    // the wrapped index isn't used.
    size_t index = backwards ? 0 : count - 1;               // the next one is the last or the first control
    if (focused)
        index = size_t(focused - m_controls.data());
    // One full turn is enough. If no control can have the focus, nothing changes; if only the
    // focused one can, the search ends there again.
    for (size_t tries = 0; tries < count; ++tries) {
        index = backwards ? (index + count - 1) % count : (index + 1) % count;
        if (m_controls[index].bits & DN_CAN_FOCUS)
            return SetExclusiveBits(&m_controls[index], DN_FOCUSED);
    }
}

void DnDialog::PressKey(u32 key) {
    constexpr bool forwards = false, backwards = true;
    switch (key) {
    case EvtKeyEnter:
    case EvtKeySpace: {
        DnControl* control = FindControl(DN_FOCUSED | DN_CAN_PRESS);
        // Enter falls back to the default button when the focused control can't be pressed or
        // there is none. Space doesn't.
        if (!control && key == EvtKeyEnter)
            control = FindControl(DN_DEFAULT | DN_CAN_PRESS);
        return Press(control);
    }
    case EvtKeyTab: return MoveFocus(OsInputIsShiftDown(EvtKeyShift));
    case EvtKeyDown:
    case EvtKeyRight: return MoveFocus(forwards);
    case EvtKeyLeft:
    case EvtKeyUp: return MoveFocus(backwards);
    }
}

void DnDialog::Input(const OsInputRecord& record) {
    switch (record.type) {
    case OsInputKeyDown: PressKey(record.value); break;
    case OsInputKeyUp:
        // Unlike the mouse, a key has no position, so the pressed control itself is released and
        // therefore activated. Activation waits for the key to come up, so holding the key down
        // doesn't repeat it.
        if (record.value == EvtKeyEnter || record.value == EvtKeySpace)
            Release(FindControl(DN_PRESSED));
        break;
    case OsInputButtonDown: Press(HitTest(record.x, record.y)); break;
    case OsInputButtonUp: Release(HitTest(record.x, record.y)); break;
    case OsInputMouseMove: Hover(HitTest(record.x, record.y)); break;
    case OsInputTimer:
        // The timer is meant to fire once per hover. The hovered control is looked up again
        // because it may have been removed since the timer was set.
        KillTimer();
        if (DnControl* hovered = FindControl(DN_HOVERED))
            SetExclusiveBits(hovered, DN_FOCUSED);
        break;
    }
}

// `width` is the length of a row in pixels, and `scale` converts dialog coordinates to pixels. The
// buffer is borrowed for this call, so the pointer is reset at the end.
void DnDialog::Paint(u8* pixels, u32 width, f64 scale) {
    m_pixels = pixels;
    m_stride = width;
    m_scale = scale;
    for (const DnControl& control : m_controls)
        Draw(control);
    m_pixels = nullptr;
}

// Returns how much lighter a pixel of a bevelled rectangle is. A positive bevel looks raised and lit from the top left:
// the left and top edges are lighter, the others darker. A negative one looks pressed: all edges are darker.
static s32 GetShade(const HostRect& rect, s32 x, s32 y, s32 bevel, s32 edgeSize) {
    // Right and bottom are tested first, so the top right and bottom left corners are dark. With a
    // bevel of 64, the top left corner gets 64 and the top right one -64.
    if (x >= rect.right - edgeSize || y >= rect.bottom - edgeSize)
        return -std::abs(bevel);
    if (x < rect.left + edgeSize || y < rect.top + edgeSize)
        return bevel;
    return 0;
}

void DnDialog::Blend(const HostRect& area, DnColor color, s32 bevel, s32 edgeSize) {
    // Edges are rounded, not sizes, so adjoining rectangles still meet at any scale. At 1.5, a
    // shared edge at 5 becomes 8 for both, without a gap or an overlap.
    const auto toPixels = [this](s32 coordinate) { return s32(std::lround(coordinate * m_scale)); };
    const HostRect rect = {toPixels(area.left), toPixels(area.top), toPixels(area.right), toPixels(area.bottom)};
    // Clipping keeps the writes inside the window. The shade is still computed from the whole
    // `rect`, so a cut side doesn't get a bevel.
    const HostRect visible = {std::max(rect.left, 0), std::max(rect.top, 0),
                              std::min(rect.right, toPixels(s32(m_width))),
                              std::min(rect.bottom, toPixels(s32(m_height)))};
    const s32 edgePixels = toPixels(edgeSize);
    for (s32 y = visible.top; y < visible.bottom; ++y)
        for (s32 x = visible.left; x < visible.right; ++x) {
            const s32 shade = GetShade(rect, x, y, bevel, edgePixels);
            u8* pixel = m_pixels + (size_t(y) * m_stride + size_t(x)) * 3;
            const u8 channels[] = {color.b, color.g, color.r};
            for (u32 c = 0; c < 3; ++c) {
                // The sum is signed and can leave the range of a byte: 200 + 64 is limited to 255
                // instead of wrapping to 8.
                const u32 newValue = u32(std::clamp(channels[c] + shade, 0, 255));
                // Mixes by alpha, and 128 rounds to the nearest value. A pixel of 100 under 200
                // with alpha 96 gives (15900 + 19200 + 128) / 255 = 138; without the 128 it would
                // be 137. Alpha 255 replaces the pixel.
                pixel[c] = u8((pixel[c] * (255u - color.a) + newValue * color.a + 128) / 255);
            }
        }
}

// The vertical sides leave out the corners, which the horizontal ones already cover. Otherwise a
// translucent colour, like that of the focus frame, would be blended twice there.
void DnDialog::BlendFrame(const HostRect& r, DnColor color, s32 thickness) {
    Blend({r.left, r.top, r.right, r.top + thickness}, color);
    Blend({r.left, r.bottom - thickness, r.right, r.bottom}, color);
    Blend({r.left, r.top + thickness, r.left + thickness, r.bottom - thickness}, color);
    Blend({r.right - thickness, r.top + thickness, r.right, r.bottom - thickness}, color);
}

// Returns the font for text with these DnTextFlags.
u32 DnDialog::SelectFont(u32 flags) const {
    if (flags & DN_TEXT_LOGO)
        return m_fonts.back();
    u32 size = 0, variant = FONT_NORMAL;                    // as in `m_fonts`
    if (flags & DN_TEXT_22)
        size = 2;
    else if (flags & DN_TEXT_18)
        size = 1;
    // There is no font that is both bold and underlined, so the underline wins. DN_TEXT_18 |
    // DN_TEXT_BOLD gives 1 * 3 + 1 = 4, the bold font of size -18.
    if (flags & DN_TEXT_UNDERLINE)
        variant = FONT_UNDERLINED;
    else if (flags & DN_TEXT_BOLD)
        variant = FONT_BOLD;
    return m_fonts[size * FONT_VARIANT_COUNT + variant];
}

// Draws text: with DN_TEXT_WRAP as many lines as fit into the rectangle, otherwise one.
void DnDialog::DrawLines(const HostRect& rect, DnColor color, u32 flags, const char16_t* text) {
    const u32 font = SelectFont(flags);
    const u32 rgb = u32(color.r) << 16 | u32(color.g) << 8 | color.b;
    const u32 alignment = flags & (OsTextCentre | OsTextRight | OsTextMiddle | OsTextBottom);
    const bool isWrapped = flags & DN_TEXT_WRAP;
    HostRect line = rect;
    // A line is drawn if its top is inside the rectangle, so the last one may have less room than
    // its full height.
    while (text && *text && line.top < rect.bottom) {
        // DrawText returns the rest of the text, which didn't fit into this line.
        text = DrawText({font, rgb, line, alignment | (isWrapped ? u32(OsTextFit) : 0), text});
        if (!isWrapped)
            break;
        line.top += s32(GetFontHeight(font));
    }
}

void DnDialog::DrawButton(const DnControl& button) {
    const HostRect& rect = button.rect;
    const bool isDefault = button.bits & DN_DEFAULT, isPressed = button.bits & DN_PRESSED;
    // The black frame of a default button covers the outermost unit, so a raised bevel needs a
    // width of 2 to leave 1 visible.
    const s32 edgeSize = isDefault && !isPressed ? 2 : 1;
    Blend(rect, button.color, isPressed ? -64 : 64, edgeSize);
    if (isDefault)
        BlendFrame(rect, DN_BLACK, 1);
    HostRect text = Shrink(rect, 1);
    if (isPressed)                                          // the text moves with the button
        text = {text.left + 1, text.top + 1, text.right + 1, text.bottom + 1};
    DrawLines(text, button.secondColor, DN_TEXT_CENTRE | DN_TEXT_MIDDLE, button.text.c_str());
    // The focus frame lies 4 units inside each edge, so a button of 8 units or less would have no
    // room for it.
    if (button.bits & DN_FOCUSED && rect.Width() > 8 && rect.Height() > 8)
        BlendFrame(Shrink(rect, 4), {0, 0, 0, 96}, 1);
}

void DnDialog::Draw(const DnControl& control) {
    const HostRect& rect = control.rect;
    const u32 bits = control.bits;
    switch (control.kind) {
    case DnControl::Button: DrawButton(control); break;
    case DnControl::Fill: Blend(rect, control.color); break;
    case DnControl::Frame: BlendFrame(rect, control.color, 2); break;
    case DnControl::Stripes: {
        constexpr u8 rows[] = {115, 115, 125, 125};
        for (s32 y = rect.top; y < rect.bottom; ++y) {
            // The pattern follows the window's coordinates, not the rectangle's, so adjoining
            // striped areas line up.
            const u8 grey = rows[y % 4];
            Blend({rect.left, y, rect.right, y + 1}, {grey, grey, grey});
        }
        break;
    }
    case DnControl::FractionBar: {
        const u32 fraction = std::min(control.value, DnProgress::FULL);
        // Rounded down, so the bar looks full only when the value reaches FULL. The product is
        // computed in 32 bits, which limits how wide the bar may be.
        const u32 filledWidth = u32(rect.Width()) * fraction / DnProgress::FULL;
        Blend(rect, DN_WOOD);
        Blend(LeftPart(rect, filledWidth), control.color);
        break;
    }
    case DnControl::PercentBar: {
        const HostRect inner = Shrink(rect, 2);
        const u32 percent = std::min(control.value, 100u);
        // For an inner width of 452, 15 percent gives (6780 + 50) / 100 = 68 instead of 67.
        const u32 filledWidth = (u32(inner.Width()) * percent + 50) / 100;     // rounded
        BlendFrame(rect, control.color, 2);
        Blend(inner, DN_WOOD);
        Blend(LeftPart(inner, filledWidth), control.color);
        // Drawn last, so that the number stays readable over both parts of the bar.
        DrawLines(rect, control.secondColor, DN_TEXT_CENTRE | DN_TEXT_MIDDLE | DN_TEXT_BOLD,
                  StrFormatW(u"%u%%", percent).c_str());
        break;
    }
    case DnControl::Text: DrawLines(rect, control.color, control.textFlags, control.text.c_str()); break;
    case DnControl::Link:
        // Focus changes the colour and hover the underline, so both can be seen at once, even on
        // different links.
        DrawLines(rect, bits & DN_FOCUSED ? control.secondColor : control.color,
                  control.textFlags | (bits & DN_HOVERED ? u32(DN_TEXT_UNDERLINE) : 0), control.text.c_str());
        break;
    }
}

std::u16string DnToWide(const char* text) {
    // The first call measures the text, and the second fills the buffer. Its result becomes the
    // final length, which drops the spare character.
    std::u16string wide(OsStrToWide(nullptr, text, 0) + 1, 0);
    wide.resize(OsStrToWide(wide.data(), text, u32(wide.size())));
    return wide;
}

std::u16string DnGetText(u32 id) {
    return DnToWide(ConstTxtEmbGetText(id));
}

// Call this before adding other controls: it covers the whole dialog area, so anything added
// earlier would be hidden and get no mouse input.
void DnAddBackground(std::vector<DnControl>& controls) {
    controls.push_back({DnControl::Stripes, {0, 0, DnDialog::WIDTH, DnDialog::HEIGHT}});
    constexpr s32 lineWidth = 44;
    const auto [left, top, right, bottom] = DN_LOGO;
    const s32 middle = (top + bottom) / 2;
    controls.push_back({DnControl::Fill, {left, top, right, bottom}, DN_WOOD});
    // The two short lines lie at half height, 20 units from either side of the logo, and leave the
    // middle for the name.
    for (const s32 x : {left + 20, right - 20 - lineWidth})
        controls.push_back({DnControl::Fill, {x, middle, x + lineWidth, middle + 1}, DN_GOLD});
    std::u16string spacedName;                              // capital letters, with spaces between them
    // A title of "Setup" becomes "S E T U P", without a space at either end.
    for (const char16_t letter : DnGetText(TEXT_TITLE)) {
        if (!spacedName.empty())
            spacedName += u' ';
        spacedName += char16_t(CharToUpperAscii(letter));
    }
    controls.push_back({DnControl::Text, {left, top, right, bottom}, DN_GOLD, spacedName,
                        DN_TEXT_CENTRE | DN_TEXT_MIDDLE | DN_TEXT_LOGO});
}

void DnErrorDialog(const char16_t* text) {
    if (!HostDialogMayShow()) {
        HostMessageBox(text, DnGetText(TEXT_TITLE).c_str(), true, false);
        return;
    }
    ErrorDialog dialog(text);
    dialog.RunModal(dialog.isDone);
}

DnChoice DnChoiceDialog(const char16_t* installedPath, bool uninstall) {
    // Without a display nobody can choose. A request to uninstall is already clear and goes ahead;
    // otherwise the reason is logged and the result is the same as for a closed window.
    if (!HostDialogMayShow()) {
        if (uninstall)
            return DnChoice::Uninstall;
        LogPrintfW(LOG_ERROR,
                   u"The program is installed as %s. Without a display, you can't choose what to do with this copy",
                   OsPathForDisplay(installedPath).c_str());
        return DnChoice::Closed;
    }
    ChoiceDialog dialog(installedPath, uninstall);
    dialog.RunModal(dialog.isDone);
    return dialog.choice;
}
