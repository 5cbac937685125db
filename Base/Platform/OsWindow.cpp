#include "Base/Platform/OsWindow.h"

#include "Base/Platform/OsLocale.h"

namespace {

constexpr u8 FACE[3] = {200, 208, 212};               // the background: blue, green, red

std::vector<COsWindow*>& Windows() {
    static std::vector<COsWindow*>& windows = *new std::vector<COsWindow*>;
    return windows;
}
HostWindow* s_current;

// Languages that are written without spaces between the words, on a system of that language.
bool CutsInsideWords() {
    static constexpr struct { u32 codePage, language; } pairs[] = {{5, 8}, {2, 1}, {3, 6}, {4, 7}};
    for (const auto& pair : pairs)
        if (pair.codePage == OsGetCodePageId() && pair.language == OsGetUserLanguage())
            return true;
    return false;
}

// The place of something on a screen: in the middle, but never with its upper left corner outside.
s32 Middle(s32 from, s32 to, s32 size) {
    return from + std::max((to - from - size) / 2, 0);
}

}  // namespace

COsWindow::COsWindow(const char16_t* title, u32 width, u32 height, bool canClose)
    : m_width((width + 3) & ~3u), m_height((height + 3) & ~3u) {
    HostMonitor monitor = {};
    HostMonitorGet(nullptr, monitor);
    HostRect client = {Middle(monitor.bounds.left, monitor.bounds.right, s32(m_width)),
                       Middle(monitor.bounds.top, monitor.bounds.bottom, s32(m_height)), 0, 0};
    client.right = client.left + s32(m_width);
    client.bottom = client.top + s32(m_height);
    u32 style = HostStyleFrame | HostStyleMinimise | HostStyleArrow | (canClose ? u32(HostStyleClose) : 0);
    Windows().push_back(this);
    m_window = HostWindowCreate({"Quillmark_Dialog_Class", title, client, style, OnMessage, this});
    if (m_window) {
        s_current = m_window;
        HostWindowShow(m_window, HostShow::Show);
    }
}

COsWindow::~COsWindow() {
    ASSERT(!m_painting);
    Close();
    for (HostFont* font : m_fonts)
        HostFontDestroy(font);
    std::erase(Windows(), this);
}

void COsWindow::Close() {
    if (m_window)
        HostWindowDestroy(m_window);
}

void COsWindow::SetTimer(u32 ms) {
    if (m_window)
        HostWindowSetTimer(m_window, ms);
}

void COsWindow::BeginDraw() {
    if (m_painting || !m_window)
        return;
    m_painting = true;
    m_scale = HostWindowGetScale(m_window);
    const u32 width = u32(std::lround(m_width * m_scale)), height = u32(std::lround(m_height * m_scale));
    m_pixels.resize(size_t(width) * height * 3);
    for (size_t i = 0; i < m_pixels.size(); ++i)
        m_pixels[i] = FACE[i % 3];
    Paint(m_pixels.data(), width, m_scale);
    if (m_window)
        HostWindowPaint(m_window, m_pixels.data(), width, height);
    m_painting = false;
}

bool COsWindow::OnMessage(const HostMessage& message, void* user) {
    auto* self = static_cast<COsWindow*>(user);
    switch (message.kind) {
    case HostMsgDestroy:
        if (s_current == message.window)
            s_current = nullptr;
        self->m_window = nullptr;
        return false;
    case HostMsgPaint:
        self->BeginDraw();
        return true;
    case HostMsgCommand:
        return true;                                  // such a window has no full screen and no menu
    }
    OsInputRecord record = {};
    if (OsInputTranslate(message, &record))
        self->Input(record);
    return false;
}

u32 COsWindow::CreateFont(s32 height, bool bold, bool underline) {
    m_fonts.push_back(HostFontCreate("MS Shell Dlg", height, bold, underline));
    return u32(m_fonts.size() - 1);
}

const char16_t* COsWindow::DrawText(const OsText& text) {
    if (!m_painting || text.font >= m_fonts.size())
        return text.text;
    HostFont* font = m_fonts[text.font];
    std::u16string_view line = text.text;
    line = line.substr(0, line.find(u'\n'));
    const HostRect& rect = text.rect;
    s32 width = rect.Width(), height = rect.Height();
    if (text.flags & OsTextFit) {
        size_t fits = std::max<size_t>(HostFontFit(font, line.data(), u32(line.size()), u32(std::max(width, 0))), 1);
        if (fits < line.size()) {
            size_t space = line.rfind(u' ', fits);
            if (!CutsInsideWords() && space != line.npos && space > 0)
                fits = space;
            line = line.substr(0, fits);
        }
    }

    s32 x = rect.left, y = rect.top, free = width - s32(GetTextWidth(text.font, line)),
        below = height - s32(GetFontHeight(text.font));
    if (text.flags & OsTextRight)
        x += free;
    else if (text.flags & OsTextCentre)
        x += free / 2;
    if (text.flags & OsTextBottom)
        y += below;
    else if (text.flags & OsTextMiddle)
        y += std::max(below, 0) / 2;
    const u32 columns = u32(std::lround(m_width * m_scale)), rows = u32(std::lround(m_height * m_scale));
    HostSurface surface = {m_pixels.data(), columns, rows, columns * 3, 3, m_scale};
    HostFontDraw(surface, font, x, y, text.flags & OsTextFit ? nullptr : &rect, text.rgb, line.data(),
                 u32(line.size()));

    const char16_t* next = line.data() + line.size();
    while (*next == u' ')
        ++next;
    return *next == u'\n' ? next + 1 : next;
}

u32 COsWindow::GetFontHeight(u32 font) const {
    return font < m_fonts.size() ? HostFontHeight(m_fonts[font]) : 0;
}

u32 COsWindow::GetTextWidth(u32 font, std::u16string_view text) const {
    return font < m_fonts.size() ? HostFontWidth(m_fonts[font], text.data(), u32(text.size())) : 0;
}

u32 COsWindow::GetCjkFontClass(u32 font) const {
    if (!OsGetCodePageId() || !OsGetUserLanguage())
        return 0;
    u32 height = GetFontHeight(font);
    return height <= 11 ? 1 : height <= 17 ? 2 : 3;
}

bool OsWindowPumpMessage(bool wait) {
    auto isOpen = [](const COsWindow* window) { return window->IsOpen(); };
    if (std::none_of(Windows().begin(), Windows().end(), isOpen))
        return false;
    if (!HostMessagePeek()) {
        // An idle window may close itself or others.
        for (COsWindow* window : std::vector(Windows()))
            if (std::find(Windows().begin(), Windows().end(), window) != Windows().end() && window->IsOpen())
                window->Idle();
        if (!wait || std::none_of(Windows().begin(), Windows().end(), isOpen))
            return true;
    }
    HostMessage message = {};
    if (HostMessageGet(message)) {
        HostMessageDispatch(message);
    } else {
        for (COsWindow* window : Windows())           // the session or the program ends
            window->Close();
    }
    return true;
}

HostWindow* OsWindowGetCurrent() {
    return s_current;
}

void OsWindowCentre(HostWindow* window) {
    HostMonitor monitor = {};
    HostRect client = {}, insets = {};
    if (!HostMonitorGet(window, monitor))
        return;
    HostWindowGetClient(window, client, insets);
    s32 width = client.Width(), height = client.Height();
    s32 left = Middle(monitor.bounds.left, monitor.bounds.right, width + insets.left + insets.right) + insets.left;
    s32 top = Middle(monitor.bounds.top, monitor.bounds.bottom, height + insets.top + insets.bottom) + insets.top;
    HostWindowSetClient(window, {left, top, left + width, top + height});
}

void OsWindowMinimise(HostWindow* window) {
    if (window && !(HostWindowGetState(window) & HostStateMinimised))
        HostWindowShow(window, HostShow::Minimise);
}

void OsWindowRestore(HostWindow* window) {
    if (window)
        HostWindowShow(window, HostShow::Restore);
}
