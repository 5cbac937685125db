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

// A real window for trying a desktop by hand: it shows and prints every message that arrives, takes typed and composed
// text, changes the pointer over its fields and goes through the states of a game window.

namespace {

constexpr s32 MARGIN = 14, LINE = 18, FIELD_HEIGHT = 30, FIELDS_TOP = 196;
constexpr u32 FRAME_MS = 16;
constexpr u32 CURSOR_SIZE = 32;                       // as the client's own
constexpr u32 RESTORE_AFTER_MS = 2000;

struct Vertex {
    f32 x, y, z, rhw;
    D3DCOLOR colour;
    f32 u, v;
    static constexpr DWORD Format = D3DFVF_XYZRHW | D3DFVF_DIFFUSE | D3DFVF_TEX1;
};

// A pointer of each shape that the client may ask for.
HostCursor* MakeCursor(u32 shape) {
    std::vector<u32> pixels(CURSOR_SIZE * CURSOR_SIZE);
    for (s32 y = 0; y < s32(CURSOR_SIZE); ++y) {
        for (s32 x = 0; x < s32(CURSOR_SIZE); ++x) {
            s32 dx = x - 16, dy = y - 16, distance = dx * dx + dy * dy;
            bool inside = shape == 0 ? x <= y && y < 24 && x < 16                       // a wedge, hot at its tip
                        : shape == 1 ? distance > 100 && distance < 200                 // a ring
                                     : std::abs(dx) < 2 || std::abs(dy) < 2;            // a cross
            if (inside)
                pixels[size_t(y) * CURSOR_SIZE + size_t(x)] = shape == 0   ? 0xFFE0B040
                                                              : shape == 1 ? 0xFF40C0FF
                                                                           : 0xFFFF5050;
        }
    }
    s32 hot = shape == 0 ? 0 : 16;
    return HostCursorCreate(CURSOR_SIZE, CURSOR_SIZE, pixels.data(), hot, hot);
}

class DesktopWindow {
public:
    int Run();

private:
    struct Field { const char16_t* name; HostCursor* cursor; bool arrow; };

    bool OnMessage(const HostMessage& message);
    void OnKey(const HostMessage& message);
    void OnChar(const HostMessage& message);
    void Log(const HostMessage& message);
    void SetFullScreen(u32 width, u32 height);
    void ChangeCursor(s32 x, s32 y);

    bool MakeDevice();
    void ResetDevice();
    void Draw();
    HostCanvas Paint();
    HostRect FieldRect(u32 i) const {
        s32 width = (s32(m_setup.BackBufferWidth) / 2 - 2 * MARGIN) / s32(m_fields.size());
        return {MARGIN + s32(i) * width, FIELDS_TOP, MARGIN + s32(i + 1) * width - 6, FIELDS_TOP + FIELD_HEIGHT};
    }

    HostWindow*           m_window = nullptr;
    IDirect3D9*           m_direct3d = nullptr;
    IDirect3DDevice9*     m_device = nullptr;
    IDirect3DTexture9*    m_texture = nullptr;
    D3DPRESENT_PARAMETERS m_setup = {};
    bool                  m_changed = true;

    HostFont* m_font = HostFontCreate(nullptr, LINE, false, false);
    HostFont* m_fixed = HostFontCreate("Courier New", LINE - 2, false, false);
    std::vector<Field>       m_fields;
    std::deque<std::string>  m_log;
    std::u16string           m_text, m_composed;
    s32  m_caret = 0;
    s32  m_x = 0, m_y = 0;
    bool m_ime = true, m_relative = false, m_clipped = false, m_fullScreen = false;
    u32  m_frames = 0, m_fps = 0;
    u32  m_second = 0, m_restore = 0;
};

void DesktopWindow::Log(const HostMessage& message) {
    if (message.kind == HostMsgTimer || message.kind == HostMsgPaint)
        return;
    std::string line = MessageText(message);
    std::printf("%s\n", line.c_str());
    std::fflush(stdout);
    // One line for a whole way of the pointer.
    if (message.kind == HostMsgMouseMove && !m_log.empty() && m_log.back().starts_with("mouse"))
        m_log.pop_back();
    m_log.push_back(line);
    if (m_log.size() > 200)
        m_log.pop_front();
    m_changed = true;
}

void DesktopWindow::SetFullScreen(u32 width, u32 height) {
    HostWindowSetFullScreen(m_window, width, height);
    m_fullScreen = width != 0;
    ResetDevice();
}

void DesktopWindow::ChangeCursor(s32 x, s32 y) {
    const Field* over = &m_fields[0];
    for (u32 i = 0; i < m_fields.size(); ++i) {
        HostRect rect = FieldRect(i);
        if (x >= rect.left && x < rect.right && y >= rect.top && y < rect.bottom)
            over = &m_fields[i];
    }
    constexpr u32 style = HostStyleFrame | HostStyleClose | HostStyleMinimise | HostStyleResize;
    HostWindowSetStyle(m_window, style | (over->arrow ? u32(HostStyleArrow) : 0));
    HostWindowSetCursor(m_window, over->cursor);
}

void DesktopWindow::OnKey(const HostMessage& message) {
    if (message.flags & HostKeyRepeated)
        return;
    HostMonitor monitor = {};
    HostRect client, insets;
    switch (message.value) {
    case HostVkF1:
        m_ime = !m_ime;
        HostImeEnable(m_window, m_ime);
        break;
    case HostVkF1 + 1:
        m_relative = !m_relative && HostPointerBeginRelative();
        if (!m_relative)
            HostPointerEndRelative();
        break;
    case HostVkF1 + 2:
        m_clipped = !m_clipped;
        HostPointerClip(m_clipped ? m_window : nullptr);
        break;
    case HostVkF1 + 3:
        HostWindowShow(m_window, HostShow::Minimise);
        m_restore = HostClockMs() + RESTORE_AFTER_MS;
        break;
    case HostVkF1 + 4:
        HostMonitorGet(m_window, monitor);
        SetFullScreen(m_fullScreen ? 0 : u32(monitor.bounds.Width()),
                      u32(monitor.bounds.Height()));
        break;
    case HostVkF1 + 5:
        SetFullScreen(m_fullScreen ? 0 : 800, 600);
        break;
    case HostVkF1 + 6:
        HostClipboardSet(m_text.c_str());
        break;
    case HostVkF1 + 7:
        m_text.resize(HostClipboardGet(nullptr, 0) + 1);
        m_text.resize(HostClipboardGet(m_text.data(), u32(m_text.size())));
        break;
    case HostVkF1 + 8:
        HostD3dFail("Present", D3DERR_DEVICELOST, 1);
        break;
    case HostVkF1 + 9:
        HostWindowGetClient(m_window, client, insets);
        client.right = client.left + (client.Width() == 800 ? 1000 : 800);
        client.bottom = client.top + 600;
        HostWindowSetClient(m_window, client);
        break;
    }
}

void DesktopWindow::OnChar(const HostMessage& message) {
    if (message.value >= ' ')
        m_text += char16_t(message.value);
    else if (message.value == HostVkBackspace && !m_text.empty())
        m_text.resize(m_text.size() - (m_text.size() > 1 && (m_text.back() & 0xFC00) == 0xDC00 ? 2 : 1));
    else if (message.value == HostVkEnter)
        m_text.clear();
}

bool DesktopWindow::OnMessage(const HostMessage& message) {
    Log(message);
    switch (message.kind) {
    case HostMsgSize:
        if (message.value == HostSizeNormal && m_device)
            ResetDevice();
        break;
    case HostMsgMouseMove:
        if (!(message.flags & HostMouseRelative)) {
            m_x = message.x;
            m_y = message.y;
            ChangeCursor(m_x, m_y);
        }
        break;
    case HostMsgButtonDown: HostWindowCapture(m_window); break;
    case HostMsgButtonUp: HostWindowCapture(nullptr); break;
    case HostMsgKeyDown: OnKey(message); break;
    case HostMsgChar: OnChar(message); break;
    case HostMsgImeText:
        m_composed = message.text;
        m_caret = message.x;
        break;
    case HostMsgImeEnd: m_composed.clear(); break;
    case HostMsgCommand:
        if (message.value == HostCommandMaximise || message.x == HostVkEnter)
            OnKey({m_window, HostMsgKeyDown, 0, 0, HostVkF1 + 4});
        return true;
    case HostMsgTimer:
        if (m_restore && HostClockMs() >= m_restore) {
            m_restore = 0;
            HostWindowShow(m_window, HostShow::Restore);
        }
        Draw();
        break;
    case HostMsgDestroy:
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

bool DesktopWindow::MakeDevice() {
    HostRect client, insets;
    HostWindowGetClient(m_window, client, insets);
    m_setup = {u32(client.Width()), u32(client.Height()), D3DFMT_X8R8G8B8, 1, 0, 0, D3DSWAPEFFECT_DISCARD,
               m_window, 1, 0, 0, 0, 0, D3DPRESENT_INTERVAL_ONE};
    m_direct3d = Direct3DCreate9(D3D_SDK_VERSION);
    return m_direct3d && SUCCEEDED(m_direct3d->CreateDevice(0, D3DDEVTYPE_HAL, m_window,
                                                            D3DCREATE_HARDWARE_VERTEXPROCESSING, &m_setup, &m_device));
}

void DesktopWindow::ResetDevice() {
    HostRect client, insets;
    HostWindowGetClient(m_window, client, insets);
    m_setup.BackBufferWidth = u32(client.Width());
    m_setup.BackBufferHeight = u32(client.Height());
    m_setup.Windowed = !m_fullScreen;
    if (m_texture)
        m_texture->Release();
    m_texture = nullptr;
    if (FAILED(m_device->Reset(&m_setup)))
        std::printf("the device can't be reset\n");
    m_changed = true;
}

HostCanvas DesktopWindow::Paint() {
    s32 width = s32(m_setup.BackBufferWidth), height = s32(m_setup.BackBufferHeight), half = width / 2;
    HostCanvas canvas(width, height, HostLookBack);
    auto line = [&](s32 y, const std::string& text, u32 rgb = HostLookText) {
        canvas.Text({MARGIN, y, half - MARGIN, y + LINE}, m_font, rgb, HostTextFromUtf8(text.c_str()));
    };
    HostMonitor monitor = {};
    HostMonitorGet(m_window, monitor);
    HostRect client, insets;
    HostWindowGetClient(m_window, client, insets);
    u32 state = HostWindowGetState(m_window);
    std::ostringstream place, screen, pointer;
    place << "Client area " << width << " x " << height << " at " << client.left << ", " << client.top << "; frame "
          << insets.left << ", " << insets.top << ", " << insets.right << ", " << insets.bottom;
    screen << "Monitor " << monitor.id << ": " << monitor.bounds.Width() << " x "
           << monitor.bounds.Height() << " at " << monitor.bounds.left << ", " << monitor.bounds.top
           << ", " << monitor.refresh << " Hz";
    pointer << "Pointer " << m_x << ", " << m_y << (m_relative ? ", held for motion" : m_clipped ? ", held in the window" : "");
    line(MARGIN, state & HostStateActive ? "Has the keyboard" : "Without the keyboard",
         state & HostStateActive ? HostLookAccent : HostLookError);
    line(MARGIN + LINE, place.str());
    line(MARGIN + 2 * LINE, screen.str());
    line(MARGIN + 3 * LINE, pointer.str());
    line(MARGIN + 4 * LINE,
         std::string(SDL_GetCurrentVideoDriver()) + ", " + std::to_string(m_fps) + " pictures a second");
    line(MARGIN + 6 * LINE, "F1 input method   F2 motion   F3 hold pointer   F4 minimise", HostLookFaint);
    line(MARGIN + 7 * LINE, "F5 full screen   F6 the same at 800 x 600   F7 copy   F8 paste", HostLookFaint);
    line(MARGIN + 8 * LINE, "F9 lose the device   F10 another size", HostLookFaint);

    for (u32 i = 0; i < m_fields.size(); ++i) {
        HostRect rect = FieldRect(i);
        canvas.Box(rect, HostLookRadius, HostLookButton, HostLookLine);
        canvas.Text(rect, m_font, HostLookText, m_fields[i].name, HostCanvas::Centre);
    }

    HostRect edit = {MARGIN, FIELDS_TOP + FIELD_HEIGHT + MARGIN, half - MARGIN, FIELDS_TOP + 2 * FIELD_HEIGHT + MARGIN};
    canvas.Box(edit, HostLookRadius, HostLookField, m_ime ? HostLookAccent : HostLookLine);
    HostRect inside = {edit.left + 6, edit.top + 2, edit.right - 6, edit.bottom - 2};
    u32 skipped = 0;
    auto measure = [&](std::u16string_view text) { return s32(HostFontWidth(m_font, text.data(), u32(text.size()))); };
    while (measure(std::u16string_view(m_text).substr(skipped)) + measure(m_composed) > inside.Width() &&
           skipped < m_text.size())
        ++skipped;
    std::u16string shown = m_text.substr(skipped);
    s32 end = inside.left + measure(shown),
        caret = end + measure(std::u16string_view(m_composed).substr(0, size_t(m_caret)));
    canvas.Text(inside, m_font, HostLookText, shown + m_composed);
    if (!m_composed.empty())
        canvas.Fill({end, inside.bottom - 4, end + measure(m_composed), inside.bottom - 3}, HostLookAccent);
    else
        caret = end;
    canvas.Fill({caret, inside.top + 4, caret + 1, inside.bottom - 4}, HostLookText);
    HostImeSetRect({caret, edit.top, caret + 1, edit.bottom});

    canvas.Box({half, MARGIN, width - MARGIN, height - MARGIN}, HostLookRadius, HostLookField, HostLookLine);
    size_t rows = size_t(std::max((height - 2 * MARGIN - 12) / LINE, 0)),
           first = m_log.size() - std::min(m_log.size(), rows);
    for (size_t i = first; i < m_log.size(); ++i) {
        s32 y = MARGIN + 6 + s32(i - first) * LINE;
        canvas.Text({half + 10, y, width - MARGIN - 6, y + LINE}, m_fixed, HostLookText,
                    HostTextFromUtf8(m_log[i].c_str()));
    }
    return canvas;
}

void DesktopWindow::Draw() {
    if (HostWindowGetState(m_window) & HostStateMinimised || !m_device)
        return;
    u32 now = HostClockMs();
    if (now - m_second >= 1000) {
        m_fps = std::exchange(m_frames, 0);
        m_second = now;
        m_changed = true;
    }
    ++m_frames;
    f32 width = f32(m_setup.BackBufferWidth), height = f32(m_setup.BackBufferHeight);
    if (!m_texture) {
        m_device->CreateTexture(m_setup.BackBufferWidth, m_setup.BackBufferHeight, 1, 0, D3DFMT_X8R8G8B8,
                                D3DPOOL_MANAGED, &m_texture, nullptr);
        m_changed = true;
    }
    D3DLOCKED_RECT locked;
    if (m_changed && m_texture && SUCCEEDED(m_texture->LockRect(0, &locked, nullptr, 0))) {
        HostCanvas canvas = Paint();
        const u8* from = canvas.Pixels();
        for (u32 y = 0; y < canvas.Height(); ++y) {
            u8* to = static_cast<u8*>(locked.pBits) + size_t(y) * size_t(locked.Pitch);
            for (u32 x = 0; x < canvas.Width(); ++x, from += 3, to += 4)
                std::copy_n(from, 3, to);
        }
        m_texture->UnlockRect(0);
        m_changed = false;
    }
    m_device->BeginScene();
    m_device->SetRenderState(D3DRS_LIGHTING, 0);
    m_device->SetRenderState(D3DRS_CULLMODE, D3DCULL_NONE);
    m_device->SetFVF(Vertex::Format);
    // Pixels have their centres at whole numbers.
    auto corner = [&](f32 u, f32 v) { return Vertex{u * width - 0.5f, v * height - 0.5f, 0, 1, 0xFFFFFFFF, u, v}; };
    const Vertex page[] = {corner(0, 0), corner(1, 0), corner(1, 1), corner(0, 0), corner(1, 1), corner(0, 1)};
    m_device->SetTexture(0, m_texture);
    m_device->DrawPrimitiveUP(D3DPT_TRIANGLELIST, 2, page, sizeof(Vertex));
    // Turns evenly, so that a picture that comes late can be seen.
    m_device->SetTexture(0, nullptr);
    Vertex triangle[3];
    f32 radius = std::max((height - f32(FIELDS_TOP + 2 * FIELD_HEIGHT + 3 * MARGIN)) / 2, 0.0f);
    for (u32 i = 0; i < 3; ++i) {
        f32 angle = f32(now % 4000) / 4000 * 6.2831853f + f32(i) * 2.0943951f;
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
    if (m_device->Present(nullptr, nullptr, nullptr, nullptr) == D3DERR_DEVICELOST) {
        std::printf("device lost\n");
        ResetDevice();
    }
}

int DesktopWindow::Run() {
    HostWindowProc proc = [](const HostMessage& message, void* user) {
        return static_cast<DesktopWindow*>(user)->OnMessage(message);
    };
    u32 style = HostStyleFrame | HostStyleClose | HostStyleMinimise | HostStyleResize | HostStyleGpu | HostStyleArrow;
    m_fields = {{u"arrow", nullptr, true}, {u"none", nullptr, false}, {u"wedge", MakeCursor(0), false}, {u"ring", MakeCursor(1), false},
                {u"cross", MakeCursor(2), false}};
    HostMonitor monitor = {};
    HostMonitorGet(nullptr, monitor);
    s32 width = std::min(1100, monitor.work.Width() - 40),
        height = std::min(640, monitor.work.Height() - 60);
    s32 left = (monitor.work.left + monitor.work.right - width) / 2,
        top = (monitor.work.top + monitor.work.bottom - height) / 2;
    m_window = HostWindowCreate(
        {"Desktop", u"Tolvane: what the desktop sends", {left, top, left + width, top + height}, style, proc, this});
    if (!m_window) {
        std::printf("There is no display.\n");
        return 1;
    }
    if (!MakeDevice()) {
        std::printf("The display offers no OpenGL 3.3.\n");
        HostWindowDestroy(m_window);
        return 1;
    }
    HostWindowShow(m_window, HostShow::Show);
    HostImeEnable(m_window, true);
    HostWindowSetTimer(m_window, FRAME_MS);
    for (HostMessage message = {}; HostMessageGet(message);)
        HostMessageDispatch(message);
    HostWindowDestroy(HostWindowFind("Desktop"));     // still there after Ctrl+C
    for (const Field& field : m_fields)
        HostCursorDestroy(field.cursor);
    m_direct3d->Release();
    HostFontDestroy(m_font);
    HostFontDestroy(m_fixed);
    return 0;
}

}  // namespace

int main() {
    return DesktopWindow().Run();
}
