/*
 * Runs one window whose state changes only in response to messages: Run creates the window and
 * device, then pumps messages until the window is destroyed. A captureless callback hands each
 * message to OnMessage, which logs it and passes it on to the key, text and cursor handlers. A
 * timer message drives Draw, which renders the page in software and uploads it as a texture only
 * when m_needsDrawing is set, then adds an animated triangle through the device. The back buffer
 * size in m_parameters is also the size of the page, so ResetDevice has to run whenever the client
 * area changes.
 */
#include "Host/Direct3D/Direct3D9.h"
#include "Host/Direct3D/HostD3d.h"
#include "Host/HostCanvas.h"
#include "Host/HostClock.h"
#include "Host/HostDialogLook.h"
#include "Host/HostIme.h"
#include "Host/HostInput.h"
#include "Tests/Host/MessageText.h"

#include <SDL.h>

#include <algorithm>
#include <cmath>
#include <cstdio>
#include <deque>
#include <utility>
#include <vector>

// A window for checking a desktop by hand. It lists and prints all messages, accepts typed and composed text, changes
// the cursor over its fields, and can take on all states of a game window.

namespace {

constexpr s32 MARGIN = 14, LINE = 18, FIELD_HEIGHT = 30, FIELDS_TOP = 196;
constexpr u32 FRAME_MS = 16;
constexpr u32 CURSOR_SIZE = 32;                       // the size of the client's cursors
constexpr u32 RESTORE_AFTER_MS = 2000;
// The names after F1 count up from HostVkF1, so they match key codes only because function keys
// have consecutive codes.
enum : u32 { F1 = HostVkF1, F2, F3, F4, F5, F6, F7, F8, F9, F10 };

// The order of the members has to match Format: position, colour, then one pair of texture
// coordinates. XYZRHW means that positions are already in screen pixels, so Direct3D applies no
// matrices to them.
struct Vertex {
    f32 x, y, z, rhw;
    D3DCOLOR color;
    f32 u, v;
    static constexpr DWORD Format = D3DFVF_XYZRHW | D3DFVF_DIFFUSE | D3DFVF_TEX1;
};

// The values are indices into the colours in CreateCursor, so both lists need the same order.
enum class Shape { Wedge, Ring, Cross };

HostCursor* CreateCursor(Shape shape) {
    static constexpr u32 colors[] = {0xFFE0B040, 0xFF40C0FF, 0xFFFF5050};
    constexpr s32 centre = CURSOR_SIZE / 2;
    // Pixels outside the shape stay 0, with a zero top byte, while the three colours have 0xFF
    // there.
    std::vector<u32> pixels(CURSOR_SIZE * CURSOR_SIZE);
    for (s32 y = 0; y < s32(CURSOR_SIZE); ++y) {
        for (s32 x = 0; x < s32(CURSOR_SIZE); ++x) {
            const s32 dx = x - centre, dy = y - centre, squaredDistance = dx * dx + dy * dy;
            bool isInside = false;
            switch (shape) {
            // A triangle with its tip in the top left corner, cut off after 16 columns: row 5
            // covers x from 0 to 5, row 20 covers 0 to 15.
            case Shape::Wedge: isInside = x <= y && y < 24 && x < 16; break;
            // Compares squares to avoid a root: the ring lies between the radii 10 and about 14.1.
            case Shape::Ring: isInside = squaredDistance > 100 && squaredDistance < 200; break;
            case Shape::Cross: isInside = std::abs(dx) < 2 || std::abs(dy) < 2; break;
            }
            if (isInside)
                pixels[size_t(y) * CURSOR_SIZE + size_t(x)] = colors[size_t(shape)];
        }
    }
    // The wedge points with its tip at (0, 0), the other shapes with their centre at (16, 16).
    const s32 hotspot = shape == Shape::Wedge ? 0 : centre;
    return HostCursorCreate(CURSOR_SIZE, CURSOR_SIZE, pixels.data(), hotspot, hotspot);
}

class DesktopWindow {
public:
    int Run();

private:
    // Either a custom cursor or the system's arrow: hasArrow turns on HostStyleArrow, and a null
    // cursor without it is the case of the field "none". Run creates the cursors and destroys
    // them.
    struct Field { const char16_t* name; HostCursor* cursor; bool hasArrow; };

    bool OnMessage(const HostMessage& message);
    void OnKey(const HostMessage& message);
    void OnChar(const HostMessage& message);
    void LogMessage(const HostMessage& message);
    void SetFullScreen(u32 width, u32 height);
    void UpdateCursor(s32 x, s32 y);

    bool CreateDevice();
    void ResetDevice();
    void Draw();
    HostCanvas DrawPage();
    // Both the drawing and the hit test use this, so they can't disagree. For a back buffer 1100
    // wide, each of five fields gets (550 - 28) / 5 = 104 pixels including a gap of 6: field 0
    // spans 14 to 112, field 1 starts at 118. m_fields must not be empty, because its size is the
    // divisor.
    HostRect GetFieldRect(u32 i) const {
        s32 width = (s32(m_parameters.BackBufferWidth) / 2 - 2 * MARGIN) / s32(m_fields.size());
        return {MARGIN + s32(i) * width, FIELDS_TOP, MARGIN + s32(i + 1) * width - 6, FIELDS_TOP + FIELD_HEIGHT};
    }

    HostWindow*           m_window = nullptr;
    IDirect3D9*           m_direct3d = nullptr;
    IDirect3DDevice9*     m_device = nullptr;
    IDirect3DTexture9*    m_texture = nullptr;
    // Kept after the device is created, because resets reuse it and the page's layout reads its
    // size.
    D3DPRESENT_PARAMETERS m_parameters = {};
    // Set by whatever changes the page's content. Rendering the page is costly compared with
    // drawing its texture, so frames without a change skip it.
    bool                  m_needsDrawing = true;

    HostFont* m_font = HostFontCreate(nullptr, LINE, false, false);
    HostFont* m_monospacedFont = HostFontCreate("Courier New", LINE - 2, false, false);
    std::vector<Field>       m_fields;
    std::deque<std::string>  m_log;
    std::u16string           m_text, m_composition;
    // Counted in UTF-16 units from the start of m_composition, not of m_text.
    s32  m_compositionCaret = 0;
    s32  m_pointerX = 0, m_pointerY = 0;
    bool m_isImeEnabled = true, m_isRelative = false, m_isClipped = false, m_isFullScreen = false;
    u32  m_frameCount = 0, m_framesPerSecond = 0;
    u32  m_countStartMs = 0;                          // when the current second of the frame rate began
    u32  m_restoreMs = 0;                             // when to restore the minimised window, or 0
};

void DesktopWindow::LogMessage(const HostMessage& message) {
    // Timer messages arrive for every frame. Logging them would push out all others and, through
    // m_needsDrawing, render the page each time.
    if (message.kind == HostMsgTimer || message.kind == HostMsgPaint)
        return;
    std::string line = MessageText(message);
    std::printf("%s\n", line.c_str());
    // Flushes each line so that redirected output isn't held back. As printing comes before the
    // list is thinned out, the output keeps every pointer move.
    std::fflush(stdout);
    // Only keep the last one of several pointer moves.
    if (message.kind == HostMsgMouseMove && !m_log.empty() && m_log.back().starts_with("mouse"))
        m_log.pop_back();
    m_log.push_back(line);
    // Limits the memory used in a long session; the page shows only the newest lines that fit.
    if (m_log.size() > 200)
        m_log.pop_front();
    m_needsDrawing = true;
}

// A width of 0 leaves full screen, whatever the height. m_isFullScreen has to change before
// ResetDevice, which derives the Windowed parameter from it.
void DesktopWindow::SetFullScreen(u32 width, u32 height) {
    HostWindowSetFullScreen(m_window, width, height);
    m_isFullScreen = width != 0;
    ResetDevice();
}

void DesktopWindow::UpdateCursor(s32 x, s32 y) {
    // Outside all fields, the pointer looks as it does over the first one, the arrow.
    const Field* hoveredField = &m_fields[0];
    for (u32 i = 0; i < m_fields.size(); ++i) {
        HostRect rect = GetFieldRect(i);
        if (x >= rect.left && x < rect.right && y >= rect.top && y < rect.bottom)
            hoveredField = &m_fields[i];
    }
    constexpr u32 style = HostStyleFrame | HostStyleClose | HostStyleMinimise | HostStyleResize;
    HostWindowSetStyle(m_window, style | (hoveredField->hasArrow ? u32(HostStyleArrow) : 0));
    HostWindowSetCursor(m_window, hoveredField->cursor);
}

void DesktopWindow::OnKey(const HostMessage& message) {
    // Most of these keys are toggles, so holding one down would switch its state back and forth.
    if (message.flags & HostKeyRepeated)
        return;
    HostMonitor monitor = {};
    HostRect client, insets;
    switch (message.value) {
    case F1:
        m_isImeEnabled = !m_isImeEnabled;
        HostImeEnable(m_window, m_isImeEnabled);
        break;
    case F2:
        // Calls HostPointerBeginRelative only if the mode is off, and stays off if that fails. The
        // end call below therefore runs both when the mode is switched off and after a failed
        // start.
        m_isRelative = !m_isRelative && HostPointerBeginRelative();
        if (!m_isRelative)
            HostPointerEndRelative();
        break;
    case F3:
        m_isClipped = !m_isClipped;
        HostPointerClip(m_isClipped ? m_window : nullptr);
        break;
    case F4:
        HostWindowShow(m_window, HostShow::Minimise);
        // The timer case in OnMessage compares the clock with this deadline, so the window comes
        // back without any input.
        m_restoreMs = HostClockMs() + RESTORE_AFTER_MS;
        break;
    case F5:
        HostMonitorGet(m_window, monitor);
        SetFullScreen(m_isFullScreen ? 0 : u32(monitor.bounds.Width()),
                      u32(monitor.bounds.Height()));
        break;
    case F6:
        SetFullScreen(m_isFullScreen ? 0 : 800, 600);
        break;
    case F7:
        HostClipboardSet(m_text.c_str());
        break;
    case F8:
        // The first call has no buffer and only asks for the length. The text gets room for one
        // more unit, and is then cut to the length that the second call returns.
        m_text.resize(HostClipboardGet(nullptr, 0) + 1);
        m_text.resize(HostClipboardGet(m_text.data(), u32(m_text.size())));
        break;
    case F9:
        // Exercises the branch at the end of Draw that resets a lost device.
        HostD3dFail("Present", D3DERR_DEVICELOST, 1);
        break;
    case F10:
        HostWindowGetClient(m_window, client, insets);
        // Any width other than 800 becomes 800, so a window 1100 wide goes to 800, then 1000, then
        // 800 again. The top left corner stays in place.
        client.right = client.left + (client.Width() == 800 ? 1000 : 800);
        client.bottom = client.top + 600;
        HostWindowSetClient(m_window, client);
        break;
    }
}

// Takes one UTF-16 unit per message. Control characters other than backspace and Enter are
// dropped.
void DesktopWindow::OnChar(const HostMessage& message) {
    if (message.value >= ' ') {
        m_text += char16_t(message.value);
    } else if (message.value == HostVkBackspace && !m_text.empty()) {
        // The mask keeps the top six bits, which are 0xDC00 for the second half of a surrogate
        // pair. U+1F600 is stored as D83D DE00, and DE00 & FC00 is DC00, so backspace removes both
        // units rather than leaving half a character.
        const bool isSurrogatePair = m_text.size() > 1 && (m_text.back() & 0xFC00) == 0xDC00;
        m_text.resize(m_text.size() - (isSurrogatePair ? 2 : 1));
    } else if (message.value == HostVkEnter) {
        m_text.clear();
    }
}

// Returns true for every command, even one that changes nothing here, and false for all other
// messages.
bool DesktopWindow::OnMessage(const HostMessage& message) {
    LogMessage(message);
    switch (message.kind) {
    case HostMsgSize:
        // Size messages can come while there is no device, before CreateDevice or after the
        // window's destruction. Other kinds of size change, such as minimising, don't reset it.
        if (message.value == HostSizeNormal && m_device)
            ResetDevice();
        break;
    case HostMsgMouseMove:
        // Relative messages carry motion instead of a position, so they must not overwrite the
        // last known one.
        if (!(message.flags & HostMouseRelative)) {
            m_pointerX = message.x;
            m_pointerY = message.y;
            UpdateCursor(m_pointerX, m_pointerY);
        }
        break;
    // With the pointer captured, the window also gets the release of a button that was pressed
    // inside and let go outside.
    case HostMsgButtonDown: HostWindowCapture(m_window); break;
    case HostMsgButtonUp: HostWindowCapture(nullptr); break;
    case HostMsgKeyDown: OnKey(message); break;
    case HostMsgChar: OnChar(message); break;
    case HostMsgImeText:
        m_composition = message.text;
        m_compositionCaret = message.x;
        break;
    case HostMsgImeEnd: m_composition.clear(); break;
    case HostMsgCommand:
        // Maximising and Alt+Enter act like F5. The key message goes straight to OnKey, so it
        // doesn't appear in the log.
        if (message.value == HostCommandMaximise || message.x == HostVkEnter)
            OnKey({m_window, HostMsgKeyDown, 0, 0, F5});
        return true;
    case HostMsgTimer:
        // Has to come before Draw, which does nothing while the window is minimised. The deadline
        // is cleared first, so the window is restored only once.
        if (m_restoreMs && HostClockMs() >= m_restoreMs) {
            m_restoreMs = 0;
            HostWindowShow(m_window, HostShow::Restore);
        }
        Draw();
        break;
    case HostMsgDestroy:
        // The texture belongs to the device, so it goes first. Clearing m_device makes later size
        // and timer messages harmless to Draw and ResetDevice, and HostMessageQuit ends the loop
        // in Run.
        if (m_texture)
            m_texture->Release();
        if (m_device)
            m_device->Release();
        m_device = nullptr;
        HostMessageQuit();
        break;
    }
    return false;
}

bool DesktopWindow::CreateDevice() {
    HostRect client, insets;
    HostWindowGetClient(m_window, client, insets);
    // The values follow the order of D3DPRESENT_PARAMETERS: one back buffer, no multisampling,
    // windowed, no depth buffer. D3DPRESENT_INTERVAL_ONE ties Present to the display's refresh.
    m_parameters = {u32(client.Width()), u32(client.Height()), D3DFMT_X8R8G8B8, 1, 0, 0, D3DSWAPEFFECT_DISCARD,
                    m_window, 1, 0, 0, 0, 0, D3DPRESENT_INTERVAL_ONE};
    m_direct3d = Direct3DCreate9(D3D_SDK_VERSION);
    return m_direct3d &&
           SUCCEEDED(m_direct3d->CreateDevice(0, D3DDEVTYPE_HAL, m_window, D3DCREATE_HARDWARE_VERTEXPROCESSING,
                                              &m_parameters, &m_device));
}

// Needs an existing device. A managed texture would survive the reset, but it has the size of the
// old back buffer, so it is released here and Draw creates one that fits.
void DesktopWindow::ResetDevice() {
    HostRect client, insets;
    HostWindowGetClient(m_window, client, insets);
    m_parameters.BackBufferWidth = u32(client.Width());
    m_parameters.BackBufferHeight = u32(client.Height());
    m_parameters.Windowed = !m_isFullScreen;
    if (m_texture)
        m_texture->Release();
    m_texture = nullptr;
    if (FAILED(m_device->Reset(&m_parameters)))
        std::printf("The device can't be reset.\n");
    m_needsDrawing = true;
}

// Lays out the page in back buffer pixels: state, fields and text entry in the left half, the log
// in the right half.
HostCanvas DesktopWindow::DrawPage() {
    s32 width = s32(m_parameters.BackBufferWidth), height = s32(m_parameters.BackBufferHeight), centre = width / 2;
    HostCanvas canvas(width, height, HostLookBack);
    auto drawLine = [&](s32 y, const std::string& text, u32 rgb = HostLookText) {
        canvas.Text({MARGIN, y, centre - MARGIN, y + LINE}, m_font, rgb, HostTextFromUtf8(text.c_str()));
    };
    HostMonitor monitor = {};
    HostMonitorGet(m_window, monitor);
    HostRect client, insets;
    HostWindowGetClient(m_window, client, insets);
    u32 state = HostWindowGetState(m_window);
    std::ostringstream clientText, monitorText, pointerText;
    clientText << "Client area " << width << " x " << height << " at " << client.left << ", " << client.top
               << "; frame " << insets.left << ", " << insets.top << ", " << insets.right << ", " << insets.bottom;
    monitorText << "Monitor " << monitor.id << ": " << monitor.bounds.Width() << " x " << monitor.bounds.Height()
                << " at " << monitor.bounds.left << ", " << monitor.bounds.top << ", " << monitor.refresh << " Hz";
    pointerText << "Pointer at " << m_pointerX << ", " << m_pointerY;
    if (m_isRelative)
        pointerText << ", reports only motion";
    else if (m_isClipped)
        pointerText << ", confined to the window";
    const bool isActive = state & HostStateActive;
    drawLine(MARGIN, isActive ? "Has the keyboard focus" : "Doesn't have the keyboard focus",
             isActive ? HostLookAccent : HostLookError);
    drawLine(MARGIN + LINE, clientText.str());
    drawLine(MARGIN + 2 * LINE, monitorText.str());
    drawLine(MARGIN + 3 * LINE, pointerText.str());
    drawLine(MARGIN + 4 * LINE, std::string(SDL_GetCurrentVideoDriver()) + ", " + std::to_string(m_framesPerSecond) +
                                    " frames per second");
    drawLine(MARGIN + 6 * LINE, "F1 input method   F2 relative motion   F3 confine pointer", HostLookDisabled);
    drawLine(MARGIN + 7 * LINE, "F4 minimise   F5 full screen   F6 full screen at 800 x 600", HostLookDisabled);
    drawLine(MARGIN + 8 * LINE, "F7 copy   F8 paste   F9 lose the device   F10 change the size", HostLookDisabled);

    for (u32 i = 0; i < m_fields.size(); ++i) {
        HostRect rect = GetFieldRect(i);
        canvas.Box(rect, HostLookRadius, HostLookButton, HostLookLine);
        canvas.Text(rect, m_font, HostLookText, m_fields[i].name, HostCanvas::Centre);
    }

    HostRect editRect = {MARGIN, FIELDS_TOP + FIELD_HEIGHT + MARGIN, centre - MARGIN,
                         FIELDS_TOP + 2 * FIELD_HEIGHT + MARGIN};
    canvas.Box(editRect, HostLookRadius, HostLookField, m_isImeEnabled ? HostLookAccent : HostLookLine);
    HostRect textRect = {editRect.left + 6, editRect.top + 2, editRect.right - 6, editRect.bottom - 2};
    auto measure = [&](std::u16string_view text) { return s32(HostFontWidth(m_font, text.data(), u32(text.size()))); };
    // If the text is too long, show only its end.
    u32 hiddenLength = 0;
    // Drops one unit at a time from the front until the rest and the composition fit. If the
    // composition alone is too wide, the loop ends with all of m_text hidden.
    while (measure(std::u16string_view(m_text).substr(hiddenLength)) + measure(m_composition) > textRect.Width() &&
           hiddenLength < m_text.size())
        ++hiddenLength;
    const std::u16string shownText = m_text.substr(hiddenLength);
    canvas.Text(textRect, m_font, HostLookText, shownText + m_composition);
    const s32 textEnd = textRect.left + measure(shownText);
    s32 caret = textEnd;
    if (!m_composition.empty()) {
        // The composition follows the typed text, so its caret is measured from textEnd. A caret
        // beyond the end is limited by substr.
        caret += measure(std::u16string_view(m_composition).substr(0, size_t(m_compositionCaret)));
        canvas.Fill({textEnd, textRect.bottom - 4, textEnd + measure(m_composition), textRect.bottom - 3},
                    HostLookAccent);
    }
    canvas.Fill({caret, textRect.top + 4, caret + 1, textRect.bottom - 4}, HostLookText);
    // Reported on every rendering, because the caret moves with the text and the input method can
    // place its candidates beside it. Page and client coordinates are the same while the back
    // buffer matches the client area.
    HostImeSetRect({caret, editRect.top, caret + 1, editRect.bottom});

    canvas.Box({centre, MARGIN, width - MARGIN, height - MARGIN}, HostLookRadius, HostLookField, HostLookLine);
    // A height of 640 gives (640 - 28 - 12) / 18 = 33 rows. Without the lower limit of 0, a very
    // low window would give a negative number, which turns into a huge size_t.
    const size_t rowCount = size_t(std::max((height - 2 * MARGIN - 12) / LINE, 0));
    // Taking the minimum first keeps the unsigned subtraction from wrapping: 5 lines in 33 rows
    // start at 0, 200 lines start at 167.
    const size_t firstLine = m_log.size() - std::min(m_log.size(), rowCount);
    for (size_t i = firstLine; i < m_log.size(); ++i) {
        s32 y = MARGIN + 6 + s32(i - firstLine) * LINE;
        canvas.Text({centre + 10, y, width - MARGIN - 6, y + LINE}, m_monospacedFont, HostLookText,
                    HostTextFromUtf8(m_log[i].c_str()));
    }
    return canvas;
}

void DesktopWindow::Draw() {
    if (HostWindowGetState(m_window) & HostStateMinimised || !m_device)
        return;
    u32 currentMs = HostClockMs();
    // The unsigned difference stays right when the millisecond clock wraps round. The page is
    // rendered again here even without messages, so that it shows the new rate.
    if (currentMs - m_countStartMs >= 1000) {
        m_framesPerSecond = std::exchange(m_frameCount, 0);
        m_countStartMs = currentMs;
        m_needsDrawing = true;
    }
    ++m_frameCount;
    f32 width = f32(m_parameters.BackBufferWidth), height = f32(m_parameters.BackBufferHeight);
    // True for the first frame and after each reset. If creation fails, the pointer stays null and
    // the next frame tries again.
    if (!m_texture) {
        m_device->CreateTexture(m_parameters.BackBufferWidth, m_parameters.BackBufferHeight, 1, 0, D3DFMT_X8R8G8B8,
                                D3DPOOL_MANAGED, &m_texture, nullptr);
        m_needsDrawing = true;
    }
    D3DLOCKED_RECT locked;
    if (m_needsDrawing && m_texture && SUCCEEDED(m_texture->LockRect(0, &locked, nullptr, 0))) {
        HostCanvas canvas = DrawPage();
        const u8* source = canvas.Pixels();
        for (u32 y = 0; y < canvas.Height(); ++y) {
            // A locked row can be longer than its pixels, so each target row starts at a multiple
            // of Pitch. The canvas has no such padding, so source simply runs on.
            u8* target = static_cast<u8*>(locked.pBits) + size_t(y) * size_t(locked.Pitch);
            // Three bytes become four, and the unused X byte is left alone. The bytes aren't
            // swapped, so the canvas has to store blue first, as X8R8G8B8 does in memory.
            for (u32 x = 0; x < canvas.Width(); ++x, source += 3, target += 4)
                std::copy_n(source, 3, target);
        }
        m_texture->UnlockRect(0);
        // Cleared only after a successful upload, so a failed lock is repeated in the next frame.
        m_needsDrawing = false;
    }
    m_device->BeginScene();
    m_device->SetRenderState(D3DRS_LIGHTING, 0);
    m_device->SetRenderState(D3DRS_CULLMODE, D3DCULL_NONE);
    m_device->SetFVF(Vertex::Format);
    // In Direct3D 9, the centres of pixels have whole numbers as coordinates.
    auto makeCorner = [&](f32 u, f32 v) { return Vertex{u * width - 0.5f, v * height - 0.5f, 0, 1, 0xFFFFFFFF, u, v}; };
    const Vertex page[] = {makeCorner(0, 0), makeCorner(1, 0), makeCorner(1, 1),
                           makeCorner(0, 0), makeCorner(1, 1), makeCorner(0, 1)};
    m_device->SetTexture(0, m_texture);
    m_device->DrawPrimitiveUP(D3DPT_TRIANGLELIST, 2, page, sizeof(Vertex));
    // A triangle that rotates evenly, so that late frames are visible.
    m_device->SetTexture(0, nullptr);
    Vertex triangle[3];
    // Fits the triangle between the text entry and the bottom margin: a height of 640 gives (640 -
    // 298) / 2 = 171. In a low window the radius is 0 and the triangle vanishes.
    f32 radius = std::max((height - f32(FIELDS_TOP + 2 * FIELD_HEIGHT + 3 * MARGIN)) / 2, 0.0f);
    for (u32 i = 0; i < 3; ++i) {
        constexpr f32 fullTurn = 6.2831853f;
        // Depends on the clock and not on a count of frames, so a late frame shows as a jump. One
        // turn takes 4 seconds: at 1000 ms, the first corner has moved by a quarter turn.
        const f32 angle = f32(currentMs % 4000) / 4000 * fullTurn + f32(i) * fullTurn / 3;
        // As y grows downwards, an angle of 0 is the lowest point, just above the margin. The
        // shift by 8 * i makes the corners blue, green and red.
        triangle[i] = {width / 4 + std::sin(angle) * radius,
                       height - f32(MARGIN) - radius + std::cos(angle) * radius,
                       0,
                       1,
                       0xFF000000 | 0xFFu << (8 * i),
                       0,
                       0};
    }
    m_device->DrawPrimitiveUP(D3DPT_TRIANGLELIST, 1, triangle, sizeof(Vertex));
    m_device->EndScene();
    // The reset also drops the texture, so the next frame creates it and renders the page again.
    if (m_device->Present(nullptr, nullptr, nullptr, nullptr) == D3DERR_DEVICELOST) {
        std::printf("The device was lost.\n");
        ResetDevice();
    }
}

int DesktopWindow::Run() {
    HostWindowProc proc = [](const HostMessage& message, void* user) {
        return static_cast<DesktopWindow*>(user)->OnMessage(message);
    };
    u32 style = HostStyleFrame | HostStyleClose | HostStyleMinimise | HostStyleResize | HostStyleGpu | HostStyleArrow;
    // Filled before the window exists, because its messages can reach UpdateCursor, which needs at
    // least one field.
    m_fields = {{u"arrow", nullptr, true},
                {u"none", nullptr, false},
                {u"wedge", CreateCursor(Shape::Wedge), false},
                {u"ring", CreateCursor(Shape::Ring), false},
                {u"cross", CreateCursor(Shape::Cross), false}};
    HostMonitor monitor = {};
    HostMonitorGet(nullptr, monitor);
    // Leaves some of the work area free on small monitors: a work area 1024 wide gives a window of
    // 984.
    s32 width = std::min(1100, monitor.work.Width() - 40),
        height = std::min(640, monitor.work.Height() - 60);
    s32 left = (monitor.work.left + monitor.work.right - width) / 2,
        top = (monitor.work.top + monitor.work.bottom - height) / 2;
    m_window = HostWindowCreate(
        {"Desktop", u"Tolvane: desktop events", {left, top, left + width, top + height}, style, proc, this});
    if (!m_window) {
        std::printf("There is no display.\n");
        return 1;
    }
    if (!CreateDevice()) {
        std::printf("The display doesn't support OpenGL 3.3.\n");
        HostWindowDestroy(m_window);
        return 1;
    }
    HostWindowShow(m_window, HostShow::Show);
    // Matches the initial value of m_isImeEnabled, which F1 toggles.
    HostImeEnable(m_window, true);
    HostWindowSetTimer(m_window, FRAME_MS);
    // Ends when HostMessageGet returns false, after the destroy message has called
    // HostMessageQuit.
    for (HostMessage message = {}; HostMessageGet(message);)
        HostMessageDispatch(message);
    HostWindowDestroy(HostWindowFind("Desktop"));     // still exists after Ctrl+C
    for (const Field& field : m_fields)
        HostCursorDestroy(field.cursor);
    // Comes after the window's destruction, because the destroy message releases the texture and
    // the device made from this object.
    m_direct3d->Release();
    HostFontDestroy(m_font);
    HostFontDestroy(m_monospacedFont);
    return 0;
}

}  // namespace

int main() {
    return DesktopWindow().Run();
}
