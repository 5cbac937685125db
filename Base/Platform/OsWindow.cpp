#include "Base/Platform/OsWindow.h"

#include "Base/Platform/OsLocale.h"

#include <algorithm>
#include <cmath>

namespace {

constexpr u8 BACKGROUND_COLOR[3] = {200, 208, 212};    // the background colour: blue, green, red

std::vector<COsWindow*>& GetWindows() {
    static std::vector<COsWindow*>& windows = *new std::vector<COsWindow*>;
    return windows;
}
HostWindow* s_currentWindow;

// Returns true if the user's language is written without spaces between the words. If the system's code page doesn't
// belong to that language, returns false.
bool CanBreakInsideWords() {
    // As returned by OsGetCodePageId and OsGetUserLanguage.
    static constexpr struct { u32 codePage, language; } pairs[] = {{5, 8}, {2, 1}, {3, 6}, {4, 7}};
    for (const auto& pair : pairs)
        if (pair.codePage == OsGetCodePageId() && pair.language == OsGetUserLanguage())
            return true;
    return false;
}

// Returns where an object of this size begins if it is centred between two positions. An object that is too large
// begins at the first one, so that its upper left corner stays on the screen.
s32 CentreBetween(s32 start, s32 end, s32 size) {
    return start + std::max((end - start - size) / 2, 0);
}

u32 RoundUpTo4(u32 size) { return (size + 3) & ~3u; }

}  // namespace

COsWindow::COsWindow(const char16_t* title, u32 width, u32 height, bool canClose)
    : m_width(RoundUpTo4(width)), m_height(RoundUpTo4(height)) {
    HostMonitor monitor = {};
    HostMonitorGet(nullptr, monitor);
    HostRect client = {CentreBetween(monitor.bounds.left, monitor.bounds.right, s32(m_width)),
                       CentreBetween(monitor.bounds.top, monitor.bounds.bottom, s32(m_height)), 0, 0};
    client.right = client.left + s32(m_width);
    client.bottom = client.top + s32(m_height);
    u32 style = HostStyleFrame | HostStyleMinimise | HostStyleArrow | (canClose ? u32(HostStyleClose) : 0);
    GetWindows().push_back(this);
    m_window = HostWindowCreate({"Quillmark_Dialog_Class", title, client, style, OnMessage, this});
    if (m_window) {
        s_currentWindow = m_window;
        HostWindowShow(m_window, HostShow::Show);
    }
}

COsWindow::~COsWindow() {
    ASSERT(!m_isPainting);
    Close();
    for (HostFont* font : m_fonts)
        HostFontDestroy(font);
    std::erase(GetWindows(), this);
}

void COsWindow::Close() {
    if (m_window)
        HostWindowDestroy(m_window);
}

void COsWindow::SetTimer(u32 ms) {
    if (m_window)
        HostWindowSetTimer(m_window, ms);
}

// Draws the whole window and shows it.
void COsWindow::BeginDraw() {
    if (m_isPainting || !m_window)
        return;
    m_isPainting = true;
    m_scale = HostWindowGetScale(m_window);
    const u32 width = u32(std::lround(m_width * m_scale)), height = u32(std::lround(m_height * m_scale));
    m_pixels.resize(size_t(width) * height * 3);
    for (size_t i = 0; i < m_pixels.size(); ++i)
        m_pixels[i] = BACKGROUND_COLOR[i % 3];
    Paint(m_pixels.data(), width, m_scale);
    if (m_window)                                     // Paint may have closed the window
        HostWindowPaint(m_window, m_pixels.data(), width, height);
    m_isPainting = false;
}

// Returns true to skip the default handling of a message.
bool COsWindow::OnMessage(const HostMessage& message, void* user) {
    auto* self = static_cast<COsWindow*>(user);
    switch (message.kind) {
    case HostMsgDestroy:
        if (s_currentWindow == message.window)
            s_currentWindow = nullptr;
        self->m_window = nullptr;
        return false;
    case HostMsgPaint:
        self->BeginDraw();
        return true;
    case HostMsgCommand:
        return true;                                  // these windows have neither a full-screen mode nor a menu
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

// Returns as much of the line as fits into this width, but at least one character. Cuts the line at a space, unless the
// language is written without spaces.
static std::u16string_view FitLine(HostFont* font, std::u16string_view line, s32 width) {
    const size_t fittingLength =
        std::max<size_t>(HostFontFit(font, line.data(), u32(line.size()), u32(std::max(width, 0))), 1);
    if (fittingLength >= line.size())
        return line;
    const size_t space = line.rfind(u' ', fittingLength);
    const bool hasSpace = space != line.npos && space > 0;
    return line.substr(0, hasSpace && !CanBreakInsideWords() ? space : fittingLength);
}

// Return the distance between the left or top edge of the rectangle and the start of the line.
static s32 GetOffsetX(u32 flags, s32 freeWidth) {
    if (flags & OsTextRight)
        return freeWidth;
    return flags & OsTextCentre ? freeWidth / 2 : 0;
}
static s32 GetOffsetY(u32 flags, s32 freeHeight) {
    if (flags & OsTextBottom)
        return freeHeight;
    return flags & OsTextMiddle ? std::max(freeHeight, 0) / 2 : 0;
}

// Draws the first line of a string, and returns the start of the next one.
const char16_t* COsWindow::DrawText(const OsText& text) {
    if (!m_isPainting || text.font >= m_fonts.size())
        return text.text;
    HostFont* font = m_fonts[text.font];
    const HostRect& rect = text.rect;
    std::u16string_view line = text.text;
    line = line.substr(0, line.find(u'\n'));
    const bool mustFit = text.flags & OsTextFit;
    if (mustFit)
        line = FitLine(font, line, rect.Width());

    const s32 freeWidth = rect.Width() - s32(GetTextWidth(text.font, line));
    const s32 freeHeight = rect.Height() - s32(GetFontHeight(text.font));
    const s32 x = rect.left + GetOffsetX(text.flags, freeWidth), y = rect.top + GetOffsetY(text.flags, freeHeight);
    const u32 columns = u32(std::lround(m_width * m_scale)), rows = u32(std::lround(m_height * m_scale));
    HostSurface surface = {m_pixels.data(), columns, rows, columns * 3, 3, m_scale};
    const HostRect* clipRect = mustFit ? nullptr : &rect;       // only a line that may be too long has to be clipped
    HostFontDraw(surface, font, x, y, clipRect, text.rgb, line.data(), u32(line.size()));

    // The next line begins after spaces and a line break.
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
    const u32 height = GetFontHeight(font);
    if (height <= 11)
        return 1;
    return height <= 17 ? 2 : 3;
}

// Calls Idle for all open windows. Idle may close its own window or others, so this iterates over a copy of the list,
// and checks whether each window still exists.
static void CallIdle() {
    const std::vector<COsWindow*> windows = GetWindows();
    for (COsWindow* window : windows) {
        const bool exists = std::find(GetWindows().begin(), GetWindows().end(), window) != GetWindows().end();
        if (exists && window->IsOpen())
            window->Idle();
    }
}

static bool IsAnyWindowOpen() {
    return std::ranges::any_of(GetWindows(), [](const COsWindow* window) { return window->IsOpen(); });
}

bool OsWindowPumpMessage(bool wait) {
    if (!IsAnyWindowOpen())
        return false;
    if (!HostMessagePeek()) {
        CallIdle();                                     // may close windows
        if (!wait || !IsAnyWindowOpen())
            return true;
    }
    HostMessage message = {};
    if (HostMessageGet(message)) {
        HostMessageDispatch(message);
    } else {
        for (COsWindow* window : GetWindows())        // the session or the program is ending
            window->Close();
    }
    return true;
}

HostWindow* OsWindowGetCurrent() {
    return s_currentWindow;
}

void OsWindowCentre(HostWindow* window) {
    HostMonitor monitor = {};
    HostRect client = {}, insets = {};
    if (!HostMonitorGet(window, monitor))
        return;
    HostWindowGetClient(window, client, insets);
    // Centre the window with its frame. The client area is inside the frame.
    const s32 width = client.Width(), height = client.Height();
    const s32 outerWidth = insets.left + width + insets.right, outerHeight = insets.top + height + insets.bottom;
    const s32 left = CentreBetween(monitor.bounds.left, monitor.bounds.right, outerWidth) + insets.left;
    const s32 top = CentreBetween(monitor.bounds.top, monitor.bounds.bottom, outerHeight) + insets.top;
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
