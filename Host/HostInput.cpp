#include "Host/HostInput.h"

#include "Host/HostDesktop.h"
#include "Host/HostInternal.h"

#include <SDL.h>
#include <X11/XKBlib.h>
#include <X11/Xlib.h>
#include <X11/keysym.h>
#include <xkbcommon/xkbcommon-compose.h>
#include <xkbcommon/xkbcommon.h>

#include <clocale>
#include <cmath>
#include <csignal>
#include <cwctype>
#include <dlfcn.h>

namespace {

struct Key {
    SDL_Scancode scancode;
    u32          virtualKey;
    u8           serverKey;               // the X server's key code
};

constexpr Key KEYS[] = {
    {SDL_SCANCODE_ESCAPE, HostVkEscape, 9}, {SDL_SCANCODE_1, '1', 10}, {SDL_SCANCODE_2, '2', 11},
    {SDL_SCANCODE_3, '3', 12}, {SDL_SCANCODE_4, '4', 13}, {SDL_SCANCODE_5, '5', 14}, {SDL_SCANCODE_6, '6', 15},
    {SDL_SCANCODE_7, '7', 16}, {SDL_SCANCODE_8, '8', 17}, {SDL_SCANCODE_9, '9', 18}, {SDL_SCANCODE_0, '0', 19},
    {SDL_SCANCODE_MINUS, 0xBD, 20}, {SDL_SCANCODE_EQUALS, 0xBB, 21}, {SDL_SCANCODE_BACKSPACE, HostVkBackspace, 22},
    {SDL_SCANCODE_TAB, HostVkTab, 23}, {SDL_SCANCODE_Q, 'Q', 24}, {SDL_SCANCODE_W, 'W', 25}, {SDL_SCANCODE_E, 'E', 26},
    {SDL_SCANCODE_R, 'R', 27}, {SDL_SCANCODE_T, 'T', 28}, {SDL_SCANCODE_Y, 'Y', 29}, {SDL_SCANCODE_U, 'U', 30},
    {SDL_SCANCODE_I, 'I', 31}, {SDL_SCANCODE_O, 'O', 32}, {SDL_SCANCODE_P, 'P', 33},
    {SDL_SCANCODE_LEFTBRACKET, 0xDB, 34}, {SDL_SCANCODE_RIGHTBRACKET, 0xDD, 35}, {SDL_SCANCODE_RETURN, HostVkEnter, 36},
    {SDL_SCANCODE_LCTRL, HostVkCtrl, 37}, {SDL_SCANCODE_A, 'A', 38}, {SDL_SCANCODE_S, 'S', 39},
    {SDL_SCANCODE_D, 'D', 40}, {SDL_SCANCODE_F, 'F', 41}, {SDL_SCANCODE_G, 'G', 42}, {SDL_SCANCODE_H, 'H', 43},
    {SDL_SCANCODE_J, 'J', 44}, {SDL_SCANCODE_K, 'K', 45}, {SDL_SCANCODE_L, 'L', 46}, {SDL_SCANCODE_SEMICOLON, 0xBA, 47},
    {SDL_SCANCODE_APOSTROPHE, 0xDE, 48}, {SDL_SCANCODE_GRAVE, 0xC0, 49}, {SDL_SCANCODE_LSHIFT, HostVkShift, 50},
    {SDL_SCANCODE_BACKSLASH, 0xDC, 51}, {SDL_SCANCODE_Z, 'Z', 52}, {SDL_SCANCODE_X, 'X', 53}, {SDL_SCANCODE_C, 'C', 54},
    {SDL_SCANCODE_V, 'V', 55}, {SDL_SCANCODE_B, 'B', 56}, {SDL_SCANCODE_N, 'N', 57}, {SDL_SCANCODE_M, 'M', 58},
    {SDL_SCANCODE_COMMA, 0xBC, 59}, {SDL_SCANCODE_PERIOD, 0xBE, 60}, {SDL_SCANCODE_SLASH, 0xBF, 61},
    {SDL_SCANCODE_RSHIFT, HostVkShift, 62}, {SDL_SCANCODE_KP_MULTIPLY, 0x6A, 63}, {SDL_SCANCODE_LALT, HostVkAlt, 64},
    {SDL_SCANCODE_SPACE, HostVkSpace, 65}, {SDL_SCANCODE_CAPSLOCK, HostVkCapsLock, 66}, {SDL_SCANCODE_F1, 0x70, 67},
    {SDL_SCANCODE_F2, 0x71, 68}, {SDL_SCANCODE_F3, 0x72, 69}, {SDL_SCANCODE_F4, 0x73, 70}, {SDL_SCANCODE_F5, 0x74, 71},
    {SDL_SCANCODE_F6, 0x75, 72}, {SDL_SCANCODE_F7, 0x76, 73}, {SDL_SCANCODE_F8, 0x77, 74}, {SDL_SCANCODE_F9, 0x78, 75},
    {SDL_SCANCODE_F10, 0x79, 76}, {SDL_SCANCODE_NUMLOCKCLEAR, 0x80000090, 77}, {SDL_SCANCODE_KP_7, 0x67, 79},
    {SDL_SCANCODE_KP_8, 0x68, 80}, {SDL_SCANCODE_KP_9, 0x69, 81}, {SDL_SCANCODE_KP_MINUS, 0x6D, 82},
    {SDL_SCANCODE_KP_4, 0x64, 83}, {SDL_SCANCODE_KP_5, 0x65, 84}, {SDL_SCANCODE_KP_6, 0x66, 85},
    {SDL_SCANCODE_KP_PLUS, 0x6B, 86}, {SDL_SCANCODE_KP_1, 0x61, 87}, {SDL_SCANCODE_KP_2, 0x62, 88},
    {SDL_SCANCODE_KP_3, 0x63, 89}, {SDL_SCANCODE_KP_0, 0x60, 90}, {SDL_SCANCODE_KP_PERIOD, 0x6E, 91},
    {SDL_SCANCODE_F11, 0x7A, 95}, {SDL_SCANCODE_F12, 0x7B, 96}, {SDL_SCANCODE_INTERNATIONAL2, 0x15, 101},
    {SDL_SCANCODE_KP_ENTER, 0x8000000D, 104}, {SDL_SCANCODE_RCTRL, 0x80000011, 105},
    {SDL_SCANCODE_KP_DIVIDE, 0x6F, 106}, {SDL_SCANCODE_PRINTSCREEN, HostVkPrintScreen, 107},
    {SDL_SCANCODE_RALT, 0x80000012, 108}, {SDL_SCANCODE_HOME, HostVkHome, 110}, {SDL_SCANCODE_UP, HostVkUp, 111},
    {SDL_SCANCODE_PAGEUP, HostVkPageUp, 112}, {SDL_SCANCODE_LEFT, HostVkLeft, 113},
    {SDL_SCANCODE_RIGHT, HostVkRight, 114}, {SDL_SCANCODE_END, HostVkEnd, 115}, {SDL_SCANCODE_DOWN, HostVkDown, 116},
    {SDL_SCANCODE_PAGEDOWN, HostVkPageDown, 117}, {SDL_SCANCODE_INSERT, HostVkInsert, 118},
    {SDL_SCANCODE_DELETE, HostVkDelete, 119}, {SDL_SCANCODE_LANG1, 0x15, 130}, {SDL_SCANCODE_LANG2, 0x19, 131},
    {SDL_SCANCODE_LANG5, 0x19, 0},
    // Keys that a US keyboard doesn't have: beside the left Shift, beside the right one, beside Backspace and on the
    // keypad. They only type.
    {SDL_SCANCODE_NONUSBACKSLASH, HostVkUnknown, 94}, {SDL_SCANCODE_INTERNATIONAL1, HostVkUnknown, 97},
    {SDL_SCANCODE_INTERNATIONAL3, HostVkUnknown, 132}, {SDL_SCANCODE_KP_EQUALS, HostVkUnknown, 125},
    // The desktop's own.
    {SDL_SCANCODE_LGUI, HostVkUnknown, 133}, {SDL_SCANCODE_RGUI, HostVkUnknown, 134},
};
constexpr u32 KEY_COUNT = u32(std::size(KEYS));

struct Modifier { u32 server, sdl, virtualKey; };
constexpr Modifier MODIFIERS[] = {
    {ShiftMask, KMOD_SHIFT, HostVkShift}, {ControlMask, KMOD_CTRL, HostVkCtrl}, {Mod1Mask, KMOD_ALT, HostVkAlt}};

// What Shift makes of the keys of a US keyboard, for when no system tells.
constexpr char US_PLAIN[] = "1234567890-=[]\\;'`,./";
constexpr char US_SHIFT[] = "!@#$%^&*()_+{}|:\"~<>?";

constexpr u32 REPORT_KEYS[] = {'D', 'L', HostVkAlt, HostVkShift, HostVkCtrl};

std::atomic<bool> s_held[KEY_COUNT];                  // by the events of the program's windows
std::atomic<u32>  s_reportKeys;                       // bits: asked for by signal and not read yet

const Key* FindScancode(SDL_Scancode scancode) {
    for (const Key& key : KEYS)
        if (key.scancode == scancode)
            return &key;
    return nullptr;
}

// The key that the layout has made of another one: Caps Lock may be a second Ctrl.
const Key* FindMeant(SDL_Keycode code) {
    return code & SDLK_SCANCODE_MASK ? FindScancode(SDL_Scancode(code & ~SDLK_SCANCODE_MASK)) : nullptr;
}

const Key* FindVirtualKey(u32 virtualKey) {
    for (const Key& key : KEYS)
        if (key.virtualKey == virtualKey && virtualKey != HostVkUnknown)
            return &key;
    return nullptr;
}

// The X server's keyboard, read through a connection of its own, so that it answers while no window exists and while
// the thread of the windows hangs. Also makes characters of keys when no input method may see them.
class KeyServer {
public:
    bool IsDown(u8 serverKey) { return AreDown({&serverKey, 1}); }

    // One question for all of them: a distant server takes as long to answer as a picture.
    bool AreDown(std::span<const u8> serverKeys) {
        std::lock_guard guard(m_lock);
        char keys[32] = {};
        if (!Open())
            return false;
        m_queryKeymap(m_display, keys);
        return std::ranges::all_of(serverKeys, [&](u8 key) { return keys[key / 8] >> (key % 8) & 1; });
    }

    bool IsCapsLocked() {
        std::lock_guard guard(m_lock);
        return Now().locked_mods & LockMask;
    }

    // The modifiers and the layout for a press that came without them: a dead key, or what follows one.
    u32 State(u32 sdlModifiers) {
        constexpr u8 rightAlt = 108;
        std::lock_guard guard(m_lock);
        const XkbStateRec state = Now();
        const bool isAlt = Look({rightAlt, u32(XkbBuildCoreState(0, state.group))}) == XK_Alt_R;    // not AltGr
        const u32 held = (sdlModifiers & KMOD_SHIFT ? ShiftMask : 0) | (sdlModifiers & KMOD_CTRL ? ControlMask : 0) |
                         (sdlModifiers & KMOD_LALT ? Mod1Mask : 0) |
                         (sdlModifiers & KMOD_RALT ? isAlt ? Mod1Mask : Mod5Mask : 0);
        return XkbBuildCoreState(held | state.locked_mods, state.group);
    }

    bool IsThere() {
        std::lock_guard guard(m_lock);
        return Open();
    }

    // The character that the present layout has on the key alone, or 0.
    u32 CharOf(u8 serverKey) {
        std::lock_guard guard(m_lock);
        return xkb_keysym_to_utf32(u32(Look({serverKey, u32(XkbBuildCoreState(0, Now().group))})));
    }

    // The character that the key types; dead keys and the compose key join with what follows.
    std::string Type(const HostServerKey& press) {
        std::lock_guard guard(m_lock);
        u32 used = 0;
        KeySym symbol = Look(press, &used);
        if (press.state & ~used & LockMask)           // Caps Lock doesn't choose among the key's characters
            symbol = xkb_keysym_to_upper(u32(symbol));
        if (m_compose && xkb_compose_state_feed(m_compose, u32(symbol)) == XKB_COMPOSE_FEED_ACCEPTED) {
            xkb_compose_status status = xkb_compose_state_get_status(m_compose);
            if (status == XKB_COMPOSE_COMPOSING || status == XKB_COMPOSE_CANCELLED)
                return {};
            if (status == XKB_COMPOSE_COMPOSED) {
                char text[64] = {};
                xkb_compose_state_get_utf8(m_compose, text, sizeof(text));
                return text;
            }
        }
        char text[8] = {};
        if (xkb_keysym_to_utf8(u32(symbol), text, sizeof(text)) <= 0 || u8(text[0]) < ' ' || text[0] == 127)
            return {};
        return text;
    }

    // The next question sees the present layout.
    void Close() {
        std::lock_guard guard(m_lock);
        if (m_display)
            m_closeDisplay(m_display);
        m_display = nullptr;
        m_refused = false;
    }

private:
    bool Open() {
        if (m_display)
            return true;
        // The same choice as for the windows: X11 unless the environment wants another driver.
        const char* driver =
            SDL_WasInit(SDL_INIT_VIDEO) ? SDL_GetCurrentVideoDriver() : std::getenv("SDL_VIDEODRIVER");
        const char* display = std::getenv("DISPLAY");
        if (m_refused || !display || !*display || (driver && *driver && !std::strstr(driver, "x11")))
            return false;
        m_refused = !Load() || !(m_display = m_openDisplay(nullptr));
        return m_display != nullptr;
    }

    XkbStateRec Now() {
        XkbStateRec state = {};
        if (!Open() || m_getState(m_display, XkbUseCoreKbd, &state) != Success)
            state = {};
        return state;
    }

    // What the key means with its modifiers, of which it may use some.
    KeySym Look(const HostServerKey& press, u32* used = nullptr) {
        u32 ignored = 0;
        KeySym symbol = NoSymbol;
        return Open() && m_lookup(m_display, press.key, press.state, used ? used : &ignored, &symbol) ? symbol
                                                                                                      : NoSymbol;
    }

    bool Load() {
        if (m_openDisplay)
            return true;
        void* library = dlopen("libX11.so.6", RTLD_NOW);
        if (!library)
            return false;
        m_closeDisplay = reinterpret_cast<decltype(&XCloseDisplay)>(dlsym(library, "XCloseDisplay"));
        m_queryKeymap = reinterpret_cast<decltype(&XQueryKeymap)>(dlsym(library, "XQueryKeymap"));
        m_getState = reinterpret_cast<decltype(&XkbGetState)>(dlsym(library, "XkbGetState"));
        m_lookup = reinterpret_cast<decltype(&XkbLookupKeySym)>(dlsym(library, "XkbLookupKeySym"));
        auto open = reinterpret_cast<decltype(&XOpenDisplay)>(dlsym(library, "XOpenDisplay"));
        if (!m_closeDisplay || !m_queryKeymap || !m_getState || !m_lookup)
            return false;
        LoadCompose();
        m_openDisplay = open;
        return open != nullptr;
    }

    void LoadCompose() {
        const char* locale = std::getenv("LC_ALL");
        for (const char* name : {"LC_CTYPE", "LANG"})
            if (!locale || !*locale)
                locale = std::getenv(name);
        xkb_context* context = xkb_context_new(XKB_CONTEXT_NO_FLAGS);
        if (!context)
            return;
        xkb_compose_table* table = nullptr;
        for (const char* name : {locale && *locale ? locale : "C", "en_US.UTF-8"})    // which most locales share
            if (!table)
                table = xkb_compose_table_new_from_locale(context, name, XKB_COMPOSE_COMPILE_NO_FLAGS);
        if (table)
            m_compose = xkb_compose_state_new(table, XKB_COMPOSE_STATE_NO_FLAGS);
        xkb_compose_table_unref(table);
        xkb_context_unref(context);
    }

    std::mutex                    m_lock;
    Display*                      m_display = nullptr;
    bool                          m_refused = false;
    xkb_compose_state*            m_compose = nullptr;
    decltype(&XOpenDisplay)       m_openDisplay = nullptr;
    decltype(&XCloseDisplay)      m_closeDisplay = nullptr;
    decltype(&XQueryKeymap)       m_queryKeymap = nullptr;
    decltype(&XkbGetState)        m_getState = nullptr;
    decltype(&XkbLookupKeySym)    m_lookup = nullptr;
};

// The owner's own.
struct State {
    bool           video = false;
    u32            modifiers = 0;                     // SDL's, as of the last key event
    std::optional<HostServerKey> serverKey;           // of the key press that comes next
    bool           typing = false;                    // the last event was a key that may type a character
    bool           repeated = false;
    u8             heldOnServer[KEY_COUNT] = {};      // the X server's codes; 0 for what only a program calls held
    u64            heldDue = 0;                       // ms: when the server is asked for them again,
    u32            heldMissed = 0;                    // and how often in a row one was up
    std::optional<u32> serverModifiers;               // that hold now, of a Wayland desktop
    HostWindow*    over = nullptr;                    // the pointer is in it
    bool           isFollowed = false;                // relative, by the places where it goes
    HostMotion     tells = HostMotion::Ways;          // while it is relative
    SDL_Point      told = {};                         // the last place in the window
    SDL_Point      corner = {};                       // the window's, on the desktop
    s32            pressX = 0, pressY = 0;            // where a button last went down
    bool           isBack = false;                    // after a turn, and hasn't moved since
    HostWindow*    clip = nullptr;
    std::u16string clipboard;                         // what the program put there last
    u64            clipboardPause = 0;                // until then no other program is asked for its text
    std::vector<HostCursor*> cursors;
};

State& S() {
    static State& state = *new State;                 // lives until the process ends
    return state;
}

// Either key of its kind, by the events.
bool IsHeld(u32 modifier) {
    for (u32 i = 0; i < KEY_COUNT; ++i)
        if (s_held[i] && (KEYS[i].virtualKey & 0xFF) == modifier)
            return true;
    return false;
}

KeyServer& Server() {
    static KeyServer& server = *new KeyServer;
    return server;
}

char16_t ToUpper(char16_t c) {
    static locale_t locale = newlocale(LC_CTYPE_MASK, "C.UTF-8", nullptr);
    return locale ? char16_t(towupper_l(c, locale)) : c;
}

char16_t ToLower(char16_t c) {
    return c >= 'A' && c <= 'Z' ? char16_t(c + 32) : c;
}

// What the present layout has on the key alone. Under X11 SDL doesn't hear of a change between the keyboard's layouts.
SDL_Keycode CodeOf(const Key& key) {
    return HostOnX11() && Server().IsThere() ? SDL_Keycode(Server().CharOf(key.serverKey))
                                             : SDL_GetKeyFromScancode(key.scancode);
}

// The key's character without Shift; 0 when it types none.
char16_t PlainChar(const Key& key) {
    static constexpr struct { u32 virtualKey; char16_t c; } marks[] = {
        {0xC0, '`'},  {0xBD, '-'}, {0xBB, '='},  {0xDB, '['}, {0xDD, ']'},
        {0xDC, '\\'}, {0xBA, ';'}, {0xDE, '\''}, {0xBC, ','}, {0xBE, '.'},
        {0xBF, '/'},  {0x6A, '*'}, {0x6B, '+'},  {0x6D, '-'}, {0x6F, '/'}};
    if (S().video) {
        const SDL_Keycode code = CodeOf(key);
        if (code >= ' ' && code < 0x10000 && code != SDLK_DELETE)
            return char16_t(code);
    } else if ((key.virtualKey >= 'A' && key.virtualKey <= 'Z') || (key.virtualKey >= '0' && key.virtualKey <= '9')) {
        return ToLower(char16_t(key.virtualKey));
    }
    for (const auto& mark : marks)
        if (mark.virtualKey == key.virtualKey && (!S().video || mark.virtualKey < 0x70))
            return mark.c;
    return key.virtualKey == HostVkSpace ? u' ' : u'\0';
}

// The letter or digit that shortcuts go by, upper case; 0 none. Where the layout has another script, or signs in place
// of digits, it is an English keyboard's.
char16_t ShortcutOf(const Key& key) {
    const auto isOne = [](u32 c) { return (c >= 'A' && c <= 'Z') || (c >= '0' && c <= '9'); };
    const char16_t c = ToUpper(PlainChar(key));
    return isOne(c) ? c : isOne(key.virtualKey) ? char16_t(key.virtualKey) : u'\0';
}

// The character of a key with Shift and Caps Lock, where neither the window system nor the X server tells it.
std::u16string TypeAlone(const Key& key, u32 modifiers) {
    char16_t c = ToLower(PlainChar(key));
    if (!c)
        return {};
    bool shift = modifiers & KMOD_SHIFT;
    if (ToUpper(c) != c)
        return {shift != bool(modifiers & KMOD_CAPS) ? ToUpper(c) : c};
    if (const char* mark = c < 128 && shift ? std::strchr(US_PLAIN, c) : nullptr)
        return {char16_t(US_SHIFT[mark - US_PLAIN])};
    return {c};
}

void QueueTyped(HostWindow* window, std::u16string_view text, u32 flags) {
    for (char16_t unit : text)
        HostMessageQueue(window, HostMsgChar, 0, 0, unit, flags);
}

// The characters that belong to a key press, except those that the window system sends by itself.
void TypeKey(const Key& key, const std::optional<HostServerKey>& serverKey, HostWindow* window, u32 modifiers,
             u32 flags) {
    constexpr u32 keypadEnter = 0x8000000D;
    u32 repeated = flags & HostKeyRepeated;
    if (modifiers & (KMOD_CTRL | KMOD_GUI))
        return;
    if (flags & HostKeyAlt) {
        if (const char16_t c = ShortcutOf(key))
            HostMessageQueue(window, HostMsgSysChar, 0, 0, ToLower(c), repeated);
        return;
    }
    switch (key.virtualKey) {
    case HostVkTab:
    case HostVkEnter:
    case HostVkEscape:
    case HostVkBackspace:
    case keypadEnter:
        HostMessageQueue(window, HostMsgChar, 0, 0, key.virtualKey & 0xFF, repeated);
        return;
    }
    if (SDL_GetEventState(SDL_TEXTINPUT) == SDL_ENABLE)
        return;
    QueueTyped(window, serverKey ? HostTextFromUtf8(Server().Type(*serverKey).c_str()) : TypeAlone(key, modifiers),
               repeated);
}

// They stand as the second half of a pair, without a first one.
bool HasBytesOfNoText(std::u16string_view text) {
    const auto isHalf = [](char16_t c, u32 which) { return (c & 0xFC00) == which; };
    for (size_t i = 0; i < text.size(); ++i)
        if (isHalf(text[i], 0xDC00) && !(i && isHalf(text[i - 1], 0xD800)))
            return true;
    return false;
}

void OnReportSignal(int) {
    s_reportKeys = (1 << std::size(REPORT_KEYS)) - 1;
}

}  // namespace

struct HostCursor {
    u32              width, height;
    s32              hotX, hotY;
    std::vector<u32> pixels;
    SDL_Cursor*      made = nullptr;                  // lives as long as SDL's video
};

namespace {

SDL_Cursor* MakeCursor(HostCursor* cursor) {
    if (cursor->made)
        return cursor->made;
    SDL_Surface* surface =
        SDL_CreateRGBSurfaceWithFormatFrom(cursor->pixels.data(), s32(cursor->width), s32(cursor->height), 32,
                                           s32(cursor->width * 4), SDL_PIXELFORMAT_ARGB8888);
    if (surface)
        cursor->made = SDL_CreateColorCursor(surface, cursor->hotX, cursor->hotY);
    SDL_FreeSurface(surface);
    return cursor->made;
}

void ShowCursor() {
    State& s = S();
    if (!s.video)
        return;
    SDL_Cursor* cursor = SDL_GetDefaultCursor();
    bool visible = true;
    if (s.over) {
        if (s.over->cursor)
            cursor = MakeCursor(s.over->cursor);
        else
            visible = s.over->style & HostStyleArrow;
    }
    if (cursor)
        SDL_SetCursor(cursor);
    SDL_ShowCursor(visible ? SDL_ENABLE : SDL_DISABLE);
}

}  // namespace

u32 HostClipboardGet(char16_t* out, u32 n) {
    constexpr u32 longMs = 500, pauseMs = 1000;
    State& s = S();
    std::u16string text;
    if (!s.video) {
        text = s.clipboard;
    } else if (const u64 begin = HostNowMs(); begin >= s.clipboardPause) {
        text = HostTextFromUtf8(HostDesktopNow().ClipboardText().c_str());
        // A program that hangs would hold up each repetition of a held key anew.
        if (const u64 now = HostNowMs(); text.empty() && now - begin >= longMs)
            s.clipboardPause = now + pauseMs;
    }
    if (n)
        HostTextCopy(out, n, text);
    return u32(text.size());
}

bool HostClipboardSet(const char16_t* text) {
    S().clipboard = text;
    S().clipboardPause = 0;
    return !S().video || SDL_SetClipboardText(HostTextToUtf8(text).c_str()) == 0;
}

void HostInputBegin() {
    State& s = S();
    s.video = true;
    // The system forgot the text with the program's last window.
    if (!s.clipboard.empty() && HostDesktopNow().ClipboardText().empty())
        SDL_SetClipboardText(HostTextToUtf8(s.clipboard.c_str()).c_str());
}

void HostInputEnd() {
    State& s = S();
    if (!s.clipboard.empty() && HostTextFromUtf8(HostDesktopNow().ClipboardText().c_str()) != s.clipboard)
        s.clipboard.clear();                          // another program's text has replaced it
    for (HostCursor* cursor : s.cursors) {
        if (cursor->made)
            SDL_FreeCursor(cursor->made);
        cursor->made = nullptr;
    }
    s.video = false;
    s.over = s.clip = nullptr;
    HostKeysReset();
}

HostCursor* HostCursorCreate(u32 width, u32 height, const u32* argb, s32 hotX, s32 hotY) {
    auto cursor = std::make_unique<HostCursor>();
    *cursor = {width, height, hotX, hotY, {argb, argb + size_t(width) * height}};
    for (u32& pixel : cursor->pixels)
        pixel = pixel >> 31 ? pixel | 0xFF000000 : 0;
    S().cursors.push_back(cursor.get());
    return cursor.release();
}

void HostCursorDestroy(HostCursor* cursor) {
    if (!cursor)
        return;
    State& s = S();
    std::erase(s.cursors, cursor);
    HostWindowsForgetCursor(cursor);
    ShowCursor();
    if (cursor->made)
        SDL_FreeCursor(cursor->made);
    delete cursor;
}

void HostWindowSetCursor(HostWindow* window, HostCursor* cursorOrNull) {
    window->cursor = cursorOrNull;
    if (window == S().over)
        ShowCursor();
}

void HostCursorEnter(HostWindow* window) {
    S().over = window;
    ShowCursor();
}

void HostPointerClip(HostWindow* windowOrNull) {
    State& s = S();
    if (s.clip && s.clip != windowOrNull)
        SDL_SetWindowMouseRect(s.clip->sdl, nullptr);
    s.clip = windowOrNull;
    HostPointerUpdate();
}

// A rectangle holds the pointer. SDL's grab would do so, too, but then the window manager can't switch to another
// window.
void HostPointerUpdate() {
    HostWindow* window = S().clip;
    if (!window || !HostDesktopNow().HoldsPointer())
        return;
    const SDL_Rect rect = HostWindowToDesktop(window, {0, 0, window->client.Width(), window->client.Height()});
    SDL_SetWindowMouseRect(window->sdl, &rect);
}

void HostPointerForget(HostWindow* window) {
    State& s = S();
    if (s.clip == window)
        HostPointerClip(nullptr);
    if (s.over == window)
        HostCursorEnter(nullptr);
}

void HostPointerPressed(s32 x, s32 y) {
    S().pressX = x;
    S().pressY = y;
}

bool HostPointerBeginRelative() {
    State& s = S();
    if (!s.video)
        return false;
    if (HostPointerIsRelative())
        return true;
    s.tells = HostDesktopNow().MouseTells();
    s.isFollowed = s.tells == HostMotion::Places;
    if (s.isFollowed)
        return true;
    SDL_GetMouseState(&s.told.x, &s.told.y);
    SDL_GetWindowPosition(SDL_GetMouseFocus(), &s.corner.x, &s.corner.y);
    const bool isRelative = SDL_SetRelativeMouseMode(SDL_TRUE) == 0;
    SDL_PumpEvents();                                 // Wayland hears of it now, before the pointer has gone on
    return isRelative;
}

// The way that the pointer went, where SDL may have taken a place for it. The first one shows that: it lies nearer to
// the pointer than to the desktop's corner.
SDL_Point HostPointerMotion(s32 x, s32 y) {
    State& s = S();
    const SDL_Point place = {x - s.corner.x, y - s.corner.y}, way = {place.x - s.told.x, place.y - s.told.y};
    if (s.tells == HostMotion::Either)
        s.tells = std::hypot(way.x, way.y) < std::hypot(x, y) ? HostMotion::Places : HostMotion::Ways;
    if (s.isFollowed || s.tells == HostMotion::Ways)
        return {x, y};
    s.told = place;
    return way;
}

SDL_Point HostPointerReturn() {
    const State& s = S();
    return s.tells == HostMotion::Ways ? SDL_Point{s.pressX, s.pressY} : s.told;    // a hand from afar is there
}

// At a scale of 150 or 200 % GNOME leaves it where it is when a program for X11 puts it back. Only its next motion tells.
bool HostPointerWasAstray(s32 x, s32 y) {
    constexpr f64 most = 50;                          // that a hand moves it at once, from rest
    State& s = S();
    const f64 way = std::hypot(x - s.pressX, y - s.pressY);
    const bool isOwnMove = !way || (x == s.told.x && y == s.told.y);
    HostMonitor monitor = {};
    return !isOwnMove && std::exchange(s.isBack, false) && way > most && HostOnX11() &&
           HostMonitorGet(HostWindowFocus(), monitor) && monitor.scale > 1;
}

bool HostPointerIsRelative() {
    return S().isFollowed || SDL_GetRelativeMouseMode();
}

void HostPointerEndRelative() {
    State& s = S();
    s.isFollowed = false;
    if (!s.video || !SDL_GetRelativeMouseMode())
        return;
    // The motion has carried it on for SDL, which would tell the next press there. Wayland's has stayed where it was.
    // SDL goes there before it holds the mouse for a button that is still down: beside the window its release would be
    // lost.
    SDL_Rect window = {};
    SDL_GetWindowSize(SDL_GetMouseFocus(), &window.w, &window.h);
    if (SDL_PointInRect(&s.told, &window))
        SDL_WarpMouseInWindow(nullptr, s.told.x, s.told.y);
    SDL_SetRelativeMouseMode(SDL_FALSE);
    // SDL doesn't move a pointer that a rectangle holds.
    if (s.clip)
        SDL_SetWindowMouseRect(s.clip->sdl, nullptr);
    const SDL_Point back = HostPointerReturn();
    SDL_WarpMouseInWindow(nullptr, back.x, back.y);
    s.isBack = s.tells == HostMotion::Ways;
    HostPointerUpdate();
    SDL_PumpEvents();                                 // and now, before the next turn begins
}

void HostKeyEvent(const SDL_KeyboardEvent& event, HostWindow* window) {
    State& s = S();
    static constexpr Key other = {SDL_SCANCODE_UNKNOWN, HostVkUnknown, 0};
    const Key* place = FindScancode(event.keysym.scancode);
    const Key* meant = FindMeant(event.keysym.sym);
    const Key* known = meant ? meant : place;
    Key key = known ? *known : other;
    // Layouts may have Escape, Tab, Enter or Backspace on another key. Their virtual keys are their characters.
    const SDL_Keycode code = place ? CodeOf(*place) : 0;
    if (code > 0 && code < ' ' && u32(code) != (key.virtualKey & 0xFF))
        key.virtualKey = u32(code);
    bool down = event.type == SDL_KEYDOWN;
    if (known)
        s_held[known - KEYS] = down;
    s.modifiers = event.keysym.mod;
    std::optional<HostServerKey> serverKey = std::exchange(s.serverKey, {});
    if (down && !serverKey && HostOnX11() && Server().IsThere())
        serverKey = {key.serverKey, Server().State(s.modifiers)};
    if (known && !event.repeat)
        s.heldOnServer[known - KEYS] = serverKey && Server().IsDown(serverKey->key) ? serverKey->key : 0;
    u32 sticking = 0;                                 // modifiers whose keys aren't held
    if (const std::optional<u32> state = serverKey ? serverKey->state : s.serverModifiers; down && state) {
        for (const Modifier& modifier : MODIFIERS)
            if (*state & modifier.server && !IsHeld(modifier.virtualKey))
                sticking |= modifier.sdl;
        // Whether the right Alt key is AltGr depends on the layout.
        s.modifiers = (s.modifiers & ~KMOD_RALT) | (*state & Mod1Mask ? KMOD_LALT : 0) | sticking;
    }
    s.typing = down;
    s.repeated = event.repeat;
    if (!window || (event.repeat && key.virtualKey == HostVkPrintScreen))    // one picture
        return;
    if (down && key.virtualKey == HostVkSpace && s.modifiers & KMOD_GUI)     // takes another of the keyboard's layouts
        return;
    const bool isAlt = s.modifiers & KMOD_ALT && !(s.modifiers & KMOD_CTRL);
    u32 flags = (event.repeat ? u32(HostKeyRepeated) : 0) | (down && isAlt ? u32(HostKeyAlt) : 0);
    for (const Modifier& modifier : MODIFIERS)
        if (sticking & modifier.sdl)
            HostMessageQueue(window, HostMsgKeyDown, 0, 0, modifier.virtualKey);
    HostMessageQueue(window, down ? HostMsgKeyDown : HostMsgKeyUp, 0, 0, key.virtualKey, flags);
    if (down)
        TypeKey(key, serverKey, window, s.modifiers, flags);
    for (const Modifier& modifier : MODIFIERS)
        if (sticking & modifier.sdl)
            HostMessageQueue(window, HostMsgKeyUp, 0, 0, modifier.virtualKey);
}

// Desktops take the keyboard for their menus and overviews. Of a key that is let go there no event comes: only the
// server's answer changes. With Alt+Tab it does so for a moment, too, though the key is held all the time.
void HostKeysFollow() {
    constexpr u64 pauseMs = 100;
    constexpr u32 enough = 3;
    State& s = S();
    if (HostNowMs() < s.heldDue)
        return;
    s.heldDue = HostNowMs() + pauseMs;
    std::vector<u8> held;
    std::ranges::copy_if(s.heldOnServer, std::back_inserter(held), [](u8 serverKey) { return serverKey != 0; });
    s.heldMissed = held.empty() || Server().AreDown(held) ? 0 : s.heldMissed + 1;
    if (s.heldMissed >= enough)
        HostWindowsCompareKeys();
}

void HostKeyOfServer(const std::optional<HostServerKey>& pressOrNone) {
    S().serverKey = pressOrNone;
}

void HostKeyModifiers(u32 serverModifiers) {
    S().serverModifiers = serverModifiers;
}

void HostKeyUnplaced(const std::string& text, HostWindow* window) {
    HostMessageQueue(window, HostMsgKeyDown, 0, 0, HostVkUnknown);
    QueueTyped(window, HostTextFromUtf8(text.c_str()), 0);
    HostMessageQueue(window, HostMsgKeyUp, 0, 0, HostVkUnknown);
}

void HostKeyTyped(const char* text, HostWindow* window) {
    State& s = S();
    std::u16string typed = HostTextFromUtf8(text);
    if (HasBytesOfNoText(typed))
        return;                                       // Wayland: SDL repeats a held dead key as some of its memory
    if (!s.typing) {
        QueueTyped(window, typed, HostCharComposed);  // no key belongs to it
        return;
    }
    if (s.modifiers & (KMOD_CTRL | KMOD_GUI | KMOD_LALT))
        return;
    QueueTyped(window, typed, s.repeated ? u32(HostKeyRepeated) : 0);
}

void HostKeysReset() {
    Server().Close();
    if (S().video)
        return;
    S().serverModifiers.reset();
    std::ranges::fill(S().heldOnServer, 0);
    for (std::atomic<bool>& held : s_held)
        held = false;
}

SDL_Scancode HostKeyScancode(u32 virtualKey) {
    const Key* key = FindVirtualKey(virtualKey);
    return key ? key->scancode : SDL_SCANCODE_UNKNOWN;
}

SDL_Scancode HostKeyOfPlace(u32 serverKey) {
    for (const Key& key : KEYS)
        if (key.serverKey == serverKey)
            return key.scancode;
    return SDL_SCANCODE_UNKNOWN;
}

bool HostKeyIsDown(u32 virtualKey) {
    static const bool listening = [] {
        struct sigaction action = {};
        action.sa_handler = OnReportSignal;
        action.sa_flags = SA_RESTART;
        return sigaction(SIGUSR1, &action, nullptr) == 0;
    }();
    (void)listening;
    for (u32 i = 0; i < std::size(REPORT_KEYS); ++i)
        if (REPORT_KEYS[i] == virtualKey && s_reportKeys.fetch_and(~(1u << i)) >> i & 1)
            return true;
    for (u32 i = 0; i < KEY_COUNT; ++i) {
        bool either = virtualKey == HostVkCtrl || virtualKey == HostVkAlt;
        if ((either ? KEYS[i].virtualKey & 0xFF : KEYS[i].virtualKey) != virtualKey)
            continue;
        if (s_held[i] || Server().IsDown(KEYS[i].serverKey))
            return true;
    }
    return false;
}

bool HostShiftIsHeld() {
    return IsHeld(HostVkShift);
}

bool HostKeyIsToggled(u32 virtualKey) {
    if (virtualKey != HostVkCapsLock)
        return false;
    return S().video && !HostOnX11() ? S().modifiers & KMOD_CAPS : Server().IsCapsLocked();
}

char16_t HostKeyToChar(u32 virtualKey) {
    const Key* key = FindVirtualKey(virtualKey);
    return key ? ToUpper(PlainChar(*key)) : u'\0';
}

char16_t HostKeyToShortcut(u32 virtualKey) {
    const Key* key = FindVirtualKey(virtualKey);
    return key ? ShortcutOf(*key) : u'\0';
}

void HostKeyPress(u32 virtualKey) {
    if (HostWindow* window = HostWindowFocus())
        HostMessageQueue(window, HostMsgKeyDown, 0, 0, virtualKey);
}
