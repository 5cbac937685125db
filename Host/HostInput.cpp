#include "Host/HostInput.h"

#include "Host/HostDesktop.h"
#include "Host/HostInternal.h"

#include <SDL.h>
#include <X11/XKBlib.h>
#include <X11/Xlib.h>
#include <X11/keysym.h>
#include <xkbcommon/xkbcommon-compose.h>
#include <xkbcommon/xkbcommon.h>

#include <algorithm>
#include <clocale>
#include <cmath>
#include <csignal>
#include <cstring>
#include <cwctype>
#include <memory>
#include <mutex>
#include <span>
#include <vector>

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
    // Keys that a US keyboard doesn't have: next to the left Shift, the right Shift and Backspace, and the keypad's
    // "=". They only type characters.
    {SDL_SCANCODE_NONUSBACKSLASH, HostVkUnknown, 94}, {SDL_SCANCODE_INTERNATIONAL1, HostVkUnknown, 97},
    {SDL_SCANCODE_INTERNATIONAL3, HostVkUnknown, 132}, {SDL_SCANCODE_KP_EQUALS, HostVkUnknown, 125},
    // Keys that belong to the desktop.
    {SDL_SCANCODE_LGUI, HostVkUnknown, 133}, {SDL_SCANCODE_RGUI, HostVkUnknown, 134},
};
constexpr u32 KEY_COUNT = u32(std::size(KEYS));

// The bits of a modifier in the X server's and SDL's values, and its virtual key.
struct Modifier { u32 server, sdl, virtualKey; };
constexpr Modifier MODIFIERS[] = {
    {ShiftMask, KMOD_SHIFT, HostVkShift}, {ControlMask, KMOD_CTRL, HostVkCtrl}, {Mod1Mask, KMOD_ALT, HostVkAlt}};

// The characters of a US keyboard without and with Shift, for use without a window system.
constexpr char US_PLAIN[] = "1234567890-=[]\\;'`,./";
constexpr char US_SHIFT[] = "!@#$%^&*()_+{}|:\"~<>?";

// The keys for a deadlock report. SIGUSR1 makes HostKeyIsDown report them as pressed.
constexpr u32 REPORT_KEYS[] = {'D', 'L', HostVkAlt, HostVkShift, HostVkCtrl};

std::atomic<bool> s_held[KEY_COUNT];                  // according to the events of the program's windows
std::atomic<u32>  s_reportKeys;                       // bits for REPORT_KEYS: pressed by the signal and not queried yet

const Key* FindKey(SDL_Scancode scancode) {
    for (const Key& key : KEYS)
        if (key.scancode == scancode)
            return &key;
    return nullptr;
}

// Returns the key that a remapped key acts as, or null. For example, Caps Lock can act as a second Ctrl.
const Key* FindMappedKey(SDL_Keycode code) {
    return code & SDLK_SCANCODE_MASK ? FindKey(SDL_Scancode(code & ~SDLK_SCANCODE_MASK)) : nullptr;
}

const Key* FindVirtualKey(u32 virtualKey) {
    for (const Key& key : KEYS)
        if (key.virtualKey == virtualKey && virtualKey != HostVkUnknown)
            return &key;
    return nullptr;
}

// The X server's keyboard. It has a separate connection, so it can be read without a window, and even while the thread
// that owns the windows hangs. It also converts keys to characters when input methods must not see them.
class KeyServer {
public:
    bool IsDown(u8 serverKey) { return AreDown({&serverKey, 1}); }

    // Queries all keys together: a distant server may need a whole frame to answer.
    bool AreDown(std::span<const u8> serverKeys) {
        std::lock_guard guard(m_lock);
        char keymap[32] = {};
        if (!Open())
            return false;
        XQueryKeymap(m_display, keymap);
        return std::ranges::all_of(serverKeys, [&](u8 key) { return keymap[key / 8] >> (key % 8) & 1; });
    }

    bool IsCapsLocked() {
        std::lock_guard guard(m_lock);
        return ReadState().locked_mods & LockMask;
    }

    // Returns the modifiers and layout for a key press whose report from the X server is missing. SDL doesn't pass on
    // the reports of a dead key and the key after it, because they go to the input method.
    u32 MakeState(u32 sdlModifiers) {
        constexpr u8 rightAlt = 108;
        std::lock_guard guard(m_lock);
        const XkbStateRec serverState = ReadState();
        const KeySym rightAltSymbol = LookUp({rightAlt, u32(XkbBuildCoreState(0, serverState.group))});
        const u32 rightAltMask = rightAltSymbol == XK_Alt_R ? Mod1Mask : Mod5Mask;    // otherwise it is AltGr
        u32 held = 0;
        if (sdlModifiers & KMOD_SHIFT)
            held |= ShiftMask;
        if (sdlModifiers & KMOD_CTRL)
            held |= ControlMask;
        if (sdlModifiers & KMOD_LALT)
            held |= Mod1Mask;
        if (sdlModifiers & KMOD_RALT)
            held |= rightAltMask;
        return XkbBuildCoreState(held | serverState.locked_mods, serverState.group);
    }

    bool IsAvailable() {
        std::lock_guard guard(m_lock);
        return Open();
    }

    // Returns the character of the key without modifiers in the current layout, or 0.
    u32 GetChar(u8 serverKey) {
        std::lock_guard guard(m_lock);
        return xkb_keysym_to_utf32(u32(LookUp({serverKey, u32(XkbBuildCoreState(0, ReadState().group))})));
    }

    // Returns the text that the key types. Dead keys and the compose key are combined with the keys that follow.
    std::string GetTypedText(const HostServerKey& press) {
        std::lock_guard guard(m_lock);
        u32 usedModifiers = 0;
        KeySym symbol = LookUp(press, &usedModifiers);
        if (press.state & ~usedModifiers & LockMask)    // the layout ignores Caps Lock for this key
            symbol = xkb_keysym_to_upper(u32(symbol));
        if (const std::optional<std::string> composedText = Compose(symbol))
            return *composedText;
        char text[8] = {};
        if (xkb_keysym_to_utf8(u32(symbol), text, sizeof(text)) <= 0 || u8(text[0]) < ' ' || text[0] == 127)
            return {};
        return text;
    }

    // Closes the connection, so that the next query uses the current layout.
    void Close() {
        std::lock_guard guard(m_lock);
        if (m_display)
            XCloseDisplay(m_display);
        m_display = nullptr;
        m_isUnavailable = false;
    }

private:
    bool Open() {
        if (m_display)
            return true;
        // Only use the X server if the program's windows use it. They do unless the environment selects another driver.
        const char* driver =
            SDL_WasInit(SDL_INIT_VIDEO) ? SDL_GetCurrentVideoDriver() : std::getenv("SDL_VIDEODRIVER");
        const bool usesX11 = !driver || !*driver || std::strstr(driver, "x11");
        const char* display = std::getenv("DISPLAY");
        if (m_isUnavailable || !display || !*display || !usesX11)
            return false;
        m_display = XOpenDisplay(nullptr);
        m_isUnavailable = !m_display;
        if (m_display && !m_compose)
            LoadComposeTable();
        return m_display != nullptr;
    }

    XkbStateRec ReadState() {
        XkbStateRec state = {};
        if (!Open() || XkbGetState(m_display, XkbUseCoreKbd, &state) != Success)
            state = {};
        return state;
    }

    // Returns the symbol that the key produces with its modifiers. `usedModifiers` receives the modifiers that the
    // layout takes into account for this key.
    KeySym LookUp(const HostServerKey& press, u32* usedModifiers = nullptr) {
        u32 ignored = 0;
        KeySym symbol = NoSymbol;
        if (!Open() ||
            !XkbLookupKeySym(m_display, press.key, press.state, usedModifiers ? usedModifiers : &ignored, &symbol))
            return NoSymbol;
        return symbol;
    }

    // Passes a key press to the current compose sequence, which begins with a dead key or the compose key. Returns the
    // text of a complete sequence, an empty string if more keys are needed or the sequence is invalid, and nothing if
    // the key isn't part of a sequence.
    std::optional<std::string> Compose(KeySym symbol) {
        if (!m_compose || xkb_compose_state_feed(m_compose, u32(symbol)) != XKB_COMPOSE_FEED_ACCEPTED)
            return std::nullopt;
        const xkb_compose_status status = xkb_compose_state_get_status(m_compose);
        if (status == XKB_COMPOSE_COMPOSING || status == XKB_COMPOSE_CANCELLED)
            return std::string();
        if (status != XKB_COMPOSE_COMPOSED)
            return std::nullopt;
        char text[64] = {};
        xkb_compose_state_get_utf8(m_compose, text, sizeof(text));
        return std::string(text);
    }

    static const char* GetLocaleName() {
        for (const char* variable : {"LC_ALL", "LC_CTYPE", "LANG"}) {
            const char* locale = std::getenv(variable);
            if (locale && *locale)
                return locale;
        }
        return "C";
    }

    void LoadComposeTable() {
        xkb_context* context = xkb_context_new(XKB_CONTEXT_NO_FLAGS);
        if (!context)
            return;
        xkb_compose_table* table =
            xkb_compose_table_new_from_locale(context, GetLocaleName(), XKB_COMPOSE_COMPILE_NO_FLAGS);
        // If the locale has no table, use the one that most locales share.
        if (!table)
            table = xkb_compose_table_new_from_locale(context, "en_US.UTF-8", XKB_COMPOSE_COMPILE_NO_FLAGS);
        if (table)
            m_compose = xkb_compose_state_new(table, XKB_COMPOSE_STATE_NO_FLAGS);
        xkb_compose_table_unref(table);
        xkb_context_unref(context);
    }

    std::mutex         m_lock;
    Display*           m_display = nullptr;
    bool               m_isUnavailable = false;
    xkb_compose_state* m_compose = nullptr;
};

// Only used on the thread that owns the windows.
struct State {
    bool           hasVideo = false;
    u32            modifiers = 0;                     // SDL's, as of the last key event
    std::optional<HostServerKey> serverKey;           // reported by the X server for the next key event
    bool           wasKeyDown = false;                // the last key event was a press, which the next text belongs to
    bool           wasRepeated = false;
    u8             heldOnServer[KEY_COUNT] = {};      // the X server's codes of held keys; 0 for simulated presses
    u64            nextHeldCheck = 0;                 // when to compare them with the server's state again
    u32            failedChecks = 0;                  // in how many checks in a row one was up on the server
    std::optional<u32> serverModifiers;               // the current ones on Wayland
    HostWindow*    windowUnderPointer = nullptr;

    // Relative mode. Positions are in SDL's units.
    bool           isFollowingPointer = false;        // without SDL's relative mode: the pointer moves freely
    HostMotion     motionType = HostMotion::Relative;
    SDL_Point      lastPosition = {};                 // in the window
    SDL_Point      windowPosition = {};               // on the desktop
    SDL_Point      pressPosition = {};                // where a button was last pressed
    bool           hasJustReturned = false;           // after relative mode; the pointer hasn't moved since

    HostWindow*    clipWindow = nullptr;              // confines the pointer
    std::u16string clipboard;                         // what the program last copied
    u64            clipboardRetryTime = 0;            // don't ask other programs for text before this time
    std::vector<HostCursor*> cursors;
};

State& GetState() {
    static State& state = *new State;                 // never deleted
    return state;
}

// Returns true if either key of this modifier is down, according to the events.
bool IsHeld(u32 modifier) {
    for (u32 i = 0; i < KEY_COUNT; ++i)
        if (s_held[i] && (KEYS[i].virtualKey & 0xFF) == modifier)
            return true;
    return false;
}

KeyServer& GetKeyServer() {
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

// Returns the key's code without modifiers in the current layout. On X11, SDL doesn't notice when the user switches
// between layouts.
SDL_Keycode GetKeycode(const Key& key) {
    return HostOnX11() && GetKeyServer().IsAvailable() ? SDL_Keycode(GetKeyServer().GetChar(key.serverKey))
                                                       : SDL_GetKeyFromScancode(key.scancode);
}

bool IsUpperLetterOrDigit(u32 c) {
    return (c >= 'A' && c <= 'Z') || (c >= '0' && c <= '9');
}

// Returns the character that the key has on a US keyboard without Shift, or 0. Doesn't include the keypad.
char16_t GetUsChar(u32 virtualKey) {
    if (IsUpperLetterOrDigit(virtualKey))             // the virtual keys of letters and digits are their characters
        return ToLower(char16_t(virtualKey));
    switch (virtualKey) {
    case 0xC0: return '`';
    case 0xBD: return '-';
    case 0xBB: return '=';
    case 0xDB: return '[';
    case 0xDD: return ']';
    case 0xDC: return '\\';
    case 0xBA: return ';';
    case 0xDE: return '\'';
    case 0xBC: return ',';
    case 0xBE: return '.';
    case 0xBF: return '/';
    }
    return 0;
}

char16_t GetKeypadSymbol(u32 virtualKey) {
    switch (virtualKey) {
    case 0x6A: return '*';
    case 0x6B: return '+';
    case 0x6D: return '-';
    case 0x6F: return '/';
    }
    return 0;
}

// Returns the character that the key types in the current layout, or 0 if it types none or only a control character.
char16_t GetLayoutChar(const Key& key) {
    const SDL_Keycode keycode = GetKeycode(key);
    const bool isCharacter = keycode >= ' ' && keycode < 0x10000 && keycode != SDLK_DELETE;
    return isCharacter ? char16_t(keycode) : u'\0';
}

// Returns the key's character without Shift, or 0 if it doesn't type one.
char16_t GetPlainChar(const Key& key) {
    const char16_t typed = GetState().hasVideo ? GetLayoutChar(key) : GetUsChar(key.virtualKey);
    if (typed)
        return typed;
    if (key.virtualKey == HostVkSpace)
        return u' ';
    return GetKeypadSymbol(key.virtualKey);
}

// Returns the letter (in upper case) or digit of the key for shortcuts, or 0. If the layout has another script, or
// symbols instead of digits, returns the character that the key has on a US keyboard.
char16_t GetShortcutChar(const Key& key) {
    const char16_t c = ToUpper(GetPlainChar(key));
    if (IsUpperLetterOrDigit(c))
        return c;
    return IsUpperLetterOrDigit(key.virtualKey) ? char16_t(key.virtualKey) : u'\0';
}

// Returns the text that a key types. Used if neither the window system nor the X server provides it. Only takes Shift
// and Caps Lock into account.
std::u16string GetFallbackText(const Key& key, u32 modifiers) {
    const char16_t c = ToLower(GetPlainChar(key));
    if (!c)
        return {};
    const bool isShift = modifiers & KMOD_SHIFT;
    const bool isCapsLocked = modifiers & KMOD_CAPS;
    const bool isLetter = ToUpper(c) != c;
    if (isLetter)
        return {isShift != isCapsLocked ? ToUpper(c) : c};
    if (!isShift || c >= 128)
        return {c};
    const char* symbol = std::strchr(US_PLAIN, c);
    if (!symbol)
        return {c};
    return {char16_t(US_SHIFT[symbol - US_PLAIN])};
}

void QueueChars(HostWindow* window, std::u16string_view text, u32 flags) {
    for (char16_t unit : text)
        HostMessageQueue(window, HostMsgChar, 0, 0, unit, flags);
}

// Queues the characters of a key press, except those that the window system sends separately.
void TypeKey(const Key& key, const std::optional<HostServerKey>& serverKey, HostWindow* window, u32 modifiers,
             u32 flags) {
    constexpr u32 keypadEnter = 0x8000000D;
    u32 repeatedFlag = flags & HostKeyRepeated;
    if (modifiers & (KMOD_CTRL | KMOD_GUI))
        return;
    if (flags & HostKeyAlt) {
        if (const char16_t c = GetShortcutChar(key))
            HostMessageQueue(window, HostMsgSysChar, 0, 0, ToLower(c), repeatedFlag);
        return;
    }
    switch (key.virtualKey) {
    case HostVkTab:
    case HostVkEnter:
    case HostVkEscape:
    case HostVkBackspace:
    case keypadEnter:
        HostMessageQueue(window, HostMsgChar, 0, 0, key.virtualKey & 0xFF, repeatedFlag);
        return;
    }
    if (SDL_GetEventState(SDL_TEXTINPUT) == SDL_ENABLE)
        return;
    const std::u16string text =
        serverKey ? HostTextFromUtf8(GetKeyServer().GetTypedText(*serverKey).c_str()) : GetFallbackText(key, modifiers);
    QueueChars(window, text, repeatedFlag);
}

// HostTextFromUtf8 converts bytes that aren't UTF-8 to the second half of a surrogate pair, without the first half.
bool HasInvalidBytes(std::u16string_view text) {
    const auto isHalf = [](char16_t c, u32 firstValue) { return (c & 0xFC00) == firstValue; };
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
    SDL_Cursor*      sdl = nullptr;                   // exists as long as SDL's video
};

namespace {

SDL_Cursor* GetSdlCursor(HostCursor* cursor) {
    if (cursor->sdl)
        return cursor->sdl;
    SDL_Surface* surface =
        SDL_CreateRGBSurfaceWithFormatFrom(cursor->pixels.data(), s32(cursor->width), s32(cursor->height), 32,
                                           s32(cursor->width * 4), SDL_PIXELFORMAT_ARGB8888);
    if (surface)
        cursor->sdl = SDL_CreateColorCursor(surface, cursor->hotX, cursor->hotY);
    SDL_FreeSurface(surface);
    return cursor->sdl;
}

void UpdateCursor() {
    State& state = GetState();
    if (!state.hasVideo)
        return;
    SDL_Cursor* cursor = SDL_GetDefaultCursor();
    bool visible = true;
    if (state.windowUnderPointer) {
        if (state.windowUnderPointer->cursor)
            cursor = GetSdlCursor(state.windowUnderPointer->cursor);
        else
            visible = state.windowUnderPointer->style & HostStyleArrow;
    }
    if (cursor)
        SDL_SetCursor(cursor);
    SDL_ShowCursor(visible ? SDL_ENABLE : SDL_DISABLE);
}

}  // namespace

// Returns the text in the desktop's clipboard. If the program that owns it hangs, returns an empty string and doesn't
// ask again for a second: otherwise each repetition of a held key would block the client.
static std::u16string ReadDesktopClipboard() {
    constexpr u32 hangMs = 500, pauseMs = 1000;
    State& state = GetState();
    const u64 startTime = HostNowMs();
    if (startTime < state.clipboardRetryTime)
        return {};
    const std::u16string text = HostTextFromUtf8(HostDesktopGet().GetClipboardText().c_str());
    const u64 endTime = HostNowMs();
    if (text.empty() && endTime - startTime >= hangMs)
        state.clipboardRetryTime = endTime + pauseMs;
    return text;
}

u32 HostClipboardGet(char16_t* out, u32 n) {
    const std::u16string text = GetState().hasVideo ? ReadDesktopClipboard() : GetState().clipboard;
    if (n)
        HostTextCopy(out, n, text);
    return u32(text.size());
}

bool HostClipboardSet(const char16_t* text) {
    GetState().clipboard = text;
    GetState().clipboardRetryTime = 0;
    return !GetState().hasVideo || SDL_SetClipboardText(HostTextToUtf8(text).c_str()) == 0;
}

void HostInputBegin() {
    State& state = GetState();
    state.hasVideo = true;
    // Restore the text that the window system lost when the program's last window was closed.
    if (!state.clipboard.empty() && HostDesktopGet().GetClipboardText().empty())
        SDL_SetClipboardText(HostTextToUtf8(state.clipboard.c_str()).c_str());
}

void HostInputEnd() {
    State& state = GetState();
    if (!state.clipboard.empty() && HostTextFromUtf8(HostDesktopGet().GetClipboardText().c_str()) != state.clipboard)
        state.clipboard.clear();                      // another program's text has replaced it
    for (HostCursor* cursor : state.cursors) {
        if (cursor->sdl)
            SDL_FreeCursor(cursor->sdl);
        cursor->sdl = nullptr;
    }
    state.hasVideo = false;
    state.windowUnderPointer = state.clipWindow = nullptr;
    HostKeysReset();
}

HostCursor* HostCursorCreate(u32 width, u32 height, const u32* argb, s32 hotX, s32 hotY) {
    auto cursor = std::make_unique<HostCursor>();
    *cursor = {width, height, hotX, hotY, {argb, argb + size_t(width) * height}};
    for (u32& pixel : cursor->pixels)
        pixel = pixel >> 31 ? pixel | 0xFF000000 : 0;
    GetState().cursors.push_back(cursor.get());
    return cursor.release();
}

void HostCursorDestroy(HostCursor* cursor) {
    if (!cursor)
        return;
    State& state = GetState();
    std::erase(state.cursors, cursor);
    HostWindowsRemoveCursor(cursor);
    UpdateCursor();
    if (cursor->sdl)
        SDL_FreeCursor(cursor->sdl);
    delete cursor;
}

void HostWindowSetCursor(HostWindow* window, HostCursor* cursorOrNull) {
    window->cursor = cursorOrNull;
    if (window == GetState().windowUnderPointer)
        UpdateCursor();
}

void HostCursorOnEnter(HostWindow* window) {
    GetState().windowUnderPointer = window;
    UpdateCursor();
}

void HostPointerClip(HostWindow* windowOrNull) {
    State& state = GetState();
    if (state.clipWindow && state.clipWindow != windowOrNull)
        SDL_SetWindowMouseRect(state.clipWindow->sdl, nullptr);
    state.clipWindow = windowOrNull;
    HostPointerUpdateClip();
}

// Confines the pointer to the window by setting a rectangle. SDL's mouse grab would also keep the window manager from
// switching to another window.
void HostPointerUpdateClip() {
    HostWindow* window = GetState().clipWindow;
    if (!window || !HostDesktopGet().CanConfinePointer())
        return;
    const SDL_Rect rect = HostWindowToSdlRect(window, {0, 0, window->client.Width(), window->client.Height()});
    SDL_SetWindowMouseRect(window->sdl, &rect);
}

void HostPointerOnDestroy(HostWindow* window) {
    State& state = GetState();
    if (state.clipWindow == window)
        HostPointerClip(nullptr);
    if (state.windowUnderPointer == window)
        HostCursorOnEnter(nullptr);
}

void HostPointerOnPress(s32 x, s32 y) {
    GetState().pressPosition = {x, y};
}

bool HostPointerBeginRelative() {
    State& state = GetState();
    if (!state.hasVideo)
        return false;
    if (HostPointerIsRelative())
        return true;
    state.motionType = HostDesktopGet().GetMotionType();
    state.isFollowingPointer = state.motionType == HostMotion::Absolute;
    // Relative mode doesn't work for devices that report positions, so follow the normal pointer instead.
    if (state.isFollowingPointer)
        return true;
    // In relative mode, SDL may report positions. To convert them to motion, HostPointerConvertMotion needs the current
    // positions of the pointer and the window.
    SDL_GetMouseState(&state.lastPosition.x, &state.lastPosition.y);
    SDL_GetWindowPosition(SDL_GetMouseFocus(), &state.windowPosition.x, &state.windowPosition.y);
    const bool isRelative = SDL_SetRelativeMouseMode(SDL_TRUE) == 0;
    SDL_PumpEvents();                                 // sends the request to Wayland before the pointer moves on
    return isRelative;
}

// Guesses whether x, y is a motion (relative) or a position on the desktop (absolute). A position is usually closer to
// the pointer's last position than to 0, 0, and a motion is closer to 0, 0.
static HostMotion DetectMotionType(s32 x, s32 y, SDL_Point motionIfAbsolute) {
    const f64 distanceToLastPosition = std::hypot(motionIfAbsolute.x, motionIfAbsolute.y);
    const f64 distanceToCorner = std::hypot(x, y);
    return distanceToLastPosition < distanceToCorner ? HostMotion::Absolute : HostMotion::Relative;
}

// Returns the pointer's motion. In relative mode, SDL passes the motion for some devices, and the position on the
// desktop for others. If the type of the device doesn't show which of the two it is, the first event decides.
SDL_Point HostPointerConvertMotion(s32 reportedX, s32 reportedY) {
    State& state = GetState();
    if (state.isFollowingPointer || state.motionType == HostMotion::Relative)
        return {reportedX, reportedY};
    // Assume that SDL has reported a position on the desktop. Calculate the position in the window, and the motion
    // since the last one.
    const SDL_Point position = {reportedX - state.windowPosition.x, reportedY - state.windowPosition.y};
    const SDL_Point motion = {position.x - state.lastPosition.x, position.y - state.lastPosition.y};
    if (state.motionType == HostMotion::Either)
        state.motionType = DetectMotionType(reportedX, reportedY, motion);
    if (state.motionType == HostMotion::Relative)
        return {reportedX, reportedY};
    state.lastPosition = position;
    return motion;
}

SDL_Point HostPointerGetReturnPoint() {
    const State& state = GetState();
    if (state.motionType == HostMotion::Relative)
        return state.pressPosition;
    return state.lastPosition;                        // where the pointer of a remote user is
}

// Returns true if the pointer didn't return to its old position after relative mode. At a scale of 150 or 200%, GNOME
// doesn't let X11 programs move the pointer. Only its next motion, to `x`, `y`, reveals this.
bool HostPointerFailedToReturn(s32 x, s32 y) {
    constexpr f64 maxDistance = 50;                   // that a hand can move a resting pointer before the first event
    State& state = GetState();
    if (!state.hasJustReturned)
        return false;
    // When relative mode ends, the program itself moves the pointer to `lastPosition` and `pressPosition`. SDL reports
    // these moves even if the desktop has ignored them, so wait for the player's first motion.
    const auto isAt = [&](const SDL_Point& position) { return x == position.x && y == position.y; };
    const bool isOwnMove = isAt(state.pressPosition) || isAt(state.lastPosition);
    if (isOwnMove)
        return false;
    state.hasJustReturned = false;
    const f64 distance = std::hypot(x - state.pressPosition.x, y - state.pressPosition.y);
    HostMonitor monitor = {};
    return distance > maxDistance && HostOnX11() && HostMonitorGet(HostWindowActive(), monitor) && monitor.scale > 1;
}

bool HostPointerIsRelative() {
    return GetState().isFollowingPointer || SDL_GetRelativeMouseMode();
}

// In relative mode, SDL changes its own record of the pointer's position, and would report the next press there. On
// Wayland, the real pointer hasn't moved, so this sets SDL's position back to the real one. This has to happen before
// relative mode ends: at that moment, SDL captures the mouse if a button is still down. If SDL's position was outside
// the window then, the button's release would be lost.
static void RestoreSdlPosition() {
    const SDL_Point lastPosition = GetState().lastPosition;
    SDL_Rect window = {};
    SDL_GetWindowSize(SDL_GetMouseFocus(), &window.w, &window.h);
    if (SDL_PointInRect(&lastPosition, &window))
        SDL_WarpMouseInWindow(nullptr, lastPosition.x, lastPosition.y);
}

// Moves the real pointer to where it was before relative mode.
static void ReturnPointer() {
    State& state = GetState();
    // SDL doesn't move a confined pointer.
    if (state.clipWindow)
        SDL_SetWindowMouseRect(state.clipWindow->sdl, nullptr);
    const SDL_Point returnPoint = HostPointerGetReturnPoint();
    SDL_WarpMouseInWindow(nullptr, returnPoint.x, returnPoint.y);
    // The desktop may ignore this. HostPointerFailedToReturn checks that at the pointer's next motion.
    state.hasJustReturned = state.motionType == HostMotion::Relative;
    HostPointerUpdateClip();
}

void HostPointerEndRelative() {
    State& state = GetState();
    state.isFollowingPointer = false;
    if (!state.hasVideo || !SDL_GetRelativeMouseMode())
        return;
    RestoreSdlPosition();
    SDL_SetRelativeMouseMode(SDL_FALSE);
    ReturnPointer();
    SDL_PumpEvents();                                 // sends the requests before relative mode can begin again
}

// Looks up a pressed key in KEYS: first the key that the layout maps it to, then the pressed key itself. Returns null
// if neither is there.
static const Key* FindKnownKey(const SDL_Keysym& pressed) {
    const Key* mappedKey = FindMappedKey(pressed.sym);
    return mappedKey ? mappedKey : FindKey(pressed.scancode);
}

// Returns a copy of `knownKey`, a row in KEYS, with the virtual key that the current layout assigns to it. `knownKey`
// is null if the key isn't in the table.
static Key IdentifyKey(const Key* knownKey, SDL_Scancode scancode) {
    static constexpr Key unknownKey = {SDL_SCANCODE_UNKNOWN, HostVkUnknown, 0};
    Key key = knownKey ? *knownKey : unknownKey;
    // Layouts may have Escape, Tab, Enter or Backspace on another key. Their virtual keys are their characters.
    const Key* pressedKey = FindKey(scancode);
    const SDL_Keycode keycode = pressedKey ? GetKeycode(*pressedKey) : 0;
    if (keycode > 0 && keycode < ' ' && u32(keycode) != (key.virtualKey & 0xFF))
        key.virtualKey = u32(keycode);
    return key;
}

// Returns the key that the X server has reported for this event. If it hasn't reported anything about a press, assumes
// the key's usual code. Returns nothing without an X server.
static std::optional<HostServerKey> TakeServerKey(const Key& key, bool isDown) {
    State& state = GetState();
    const std::optional<HostServerKey> reportedKey = state.serverKey;
    state.serverKey.reset();
    if (isDown && !reportedKey && HostOnX11() && GetKeyServer().IsAvailable())
        return HostServerKey{key.serverKey, GetKeyServer().MakeState(state.modifiers)};
    return reportedKey;
}

// Returns SDL's bits of the sticky modifiers. With sticky keys, an accessibility feature of the desktop, the user
// presses and releases a modifier, and it then applies to the next key.
static u32 FindStickyModifiers(u32 serverModifiers) {
    u32 stickyModifiers = 0;
    for (const Modifier& modifier : MODIFIERS)
        if (serverModifiers & modifier.server && !IsHeld(modifier.virtualKey))
            stickyModifiers |= modifier.sdl;
    return stickyModifiers;
}

// Corrects SDL's modifiers for a key press with those of the window system. Returns the sticky ones.
static u32 CorrectModifiers(u32 serverModifiers) {
    State& state = GetState();
    const u32 stickyModifiers = FindStickyModifiers(serverModifiers);
    // Depending on the layout, the right Alt key can be AltGr, so only the server knows whether it counts as Alt.
    const u32 alt = serverModifiers & Mod1Mask ? KMOD_LALT : 0;
    state.modifiers = (state.modifiers & ~KMOD_RALT) | alt | stickyModifiers;
    return stickyModifiers;
}

static void QueueModifiers(HostWindow* window, u32 sdlModifiers, u32 messageKind) {
    for (const Modifier& modifier : MODIFIERS)
        if (sdlModifiers & modifier.sdl)
            HostMessageQueue(window, messageKind, 0, 0, modifier.virtualKey);
}

// Queues the messages of a key event, including the characters that the key types.
static void QueueKey(HostWindow* window, const SDL_KeyboardEvent& event, const Key& key,
                     const std::optional<HostServerKey>& serverKey, u32 stickyModifiers) {
    const u32 modifiers = GetState().modifiers;
    const bool isDown = event.type == SDL_KEYDOWN;
    const bool isAlt = modifiers & KMOD_ALT && !(modifiers & KMOD_CTRL);
    u32 flags = 0;
    if (event.repeat)
        flags |= HostKeyRepeated;
    if (isDown && isAlt)
        flags |= HostKeyAlt;
    // For the program, sticky modifiers are pressed before this key and released after it.
    QueueModifiers(window, stickyModifiers, HostMsgKeyDown);
    HostMessageQueue(window, isDown ? HostMsgKeyDown : HostMsgKeyUp, 0, 0, key.virtualKey, flags);
    if (isDown)
        TypeKey(key, serverKey, window, modifiers, flags);
    QueueModifiers(window, stickyModifiers, HostMsgKeyUp);
}

// Stores whether the key is held. If the X server also reports the key as pressed, stores the server's code for it,
// which HostKeysCheckHeld needs.
static void UpdateHeldKey(const Key& knownKey, const SDL_KeyboardEvent& event,
                          const std::optional<HostServerKey>& serverKey) {
    const size_t index = size_t(&knownKey - KEYS);
    s_held[index] = event.type == SDL_KEYDOWN;
    if (event.repeat)
        return;
    const bool isDownOnServer = serverKey && GetKeyServer().IsDown(serverKey->key);
    GetState().heldOnServer[index] = isDownOnServer ? serverKey->key : 0;
}

// Returns true if the program mustn't receive this key event.
static bool ShouldIgnoreKey(const SDL_KeyboardEvent& event, u32 virtualKey) {
    const bool isRepeatedScreenshot = event.repeat && virtualKey == HostVkPrintScreen;
    const bool switchesLayout =
        event.type == SDL_KEYDOWN && virtualKey == HostVkSpace && GetState().modifiers & KMOD_GUI;
    return isRepeatedScreenshot || switchesLayout;
}

void HostKeyOnEvent(const SDL_KeyboardEvent& event, HostWindow* window) {
    State& state = GetState();
    const bool isDown = event.type == SDL_KEYDOWN;
    const Key* knownKey = FindKnownKey(event.keysym);
    const Key key = IdentifyKey(knownKey, event.keysym.scancode);
    state.modifiers = event.keysym.mod;
    const std::optional<HostServerKey> serverKey = TakeServerKey(key, isDown);
    if (knownKey)                                     // there is no held state for other keys
        UpdateHeldKey(*knownKey, event, serverKey);

    // SDL only knows the modifiers that are held. The window system's modifiers include sticky ones.
    const std::optional<u32> serverModifiers = serverKey ? serverKey->state : state.serverModifiers;
    const u32 stickyModifiers = isDown && serverModifiers ? CorrectModifiers(*serverModifiers) : 0;
    state.wasKeyDown = isDown;
    state.wasRepeated = event.repeat;
    if (window && !ShouldIgnoreKey(event, key.virtualKey))
        QueueKey(window, event, key, serverKey, stickyModifiers);
}

// Releases keys whose release the program has missed. While the desktop shows a menu or an overview, the program gets
// no key events, and only the X server knows which keys are held. During Alt+Tab, the server briefly reports held keys
// as released, so several checks in a row have to find a key released.
void HostKeysCheckHeld() {
    constexpr u64 checkMs = 100;
    constexpr u32 neededChecks = 3;
    State& state = GetState();
    if (HostNowMs() < state.nextHeldCheck)
        return;
    state.nextHeldCheck = HostNowMs() + checkMs;
    std::vector<u8> held;
    std::ranges::copy_if(state.heldOnServer, std::back_inserter(held), [](u8 serverKey) { return serverKey != 0; });
    const bool areStillHeld = held.empty() || GetKeyServer().AreDown(held);
    state.failedChecks = areStillHeld ? 0 : state.failedChecks + 1;
    if (state.failedChecks >= neededChecks)
        HostX11SyncKeys();
}

void HostKeySetServerKey(const std::optional<HostServerKey>& pressOrNone) {
    GetState().serverKey = pressOrNone;
}

void HostKeySetModifiers(u32 serverModifiers) {
    GetState().serverModifiers = serverModifiers;
}

void HostKeyTypeUnknown(const std::string& text, HostWindow* window) {
    HostMessageQueue(window, HostMsgKeyDown, 0, 0, HostVkUnknown);
    QueueChars(window, HostTextFromUtf8(text.c_str()), 0);
    HostMessageQueue(window, HostMsgKeyUp, 0, 0, HostVkUnknown);
}

void HostKeyOnText(const char* text, HostWindow* window) {
    State& state = GetState();
    std::u16string typed = HostTextFromUtf8(text);
    // On Wayland, SDL repeats a held dead key with random memory as its text.
    if (HasInvalidBytes(typed))
        return;
    if (!state.wasKeyDown) {
        QueueChars(window, typed, HostCharComposed);  // the text doesn't come from a key press
        return;
    }
    if (state.modifiers & (KMOD_CTRL | KMOD_GUI | KMOD_LALT))
        return;
    QueueChars(window, typed, state.wasRepeated ? u32(HostKeyRepeated) : 0);
}

void HostKeysReset() {
    GetKeyServer().Close();
    if (GetState().hasVideo)
        return;
    GetState().serverModifiers.reset();
    std::ranges::fill(GetState().heldOnServer, 0);
    for (std::atomic<bool>& held : s_held)
        held = false;
}

SDL_Scancode HostKeyScancode(u32 virtualKey) {
    const Key* key = FindVirtualKey(virtualKey);
    return key ? key->scancode : SDL_SCANCODE_UNKNOWN;
}

SDL_Scancode HostKeyScancodeFromServer(u32 serverKey) {
    for (const Key& key : KEYS)
        if (key.serverKey == serverKey)
            return key.scancode;
    return SDL_SCANCODE_UNKNOWN;
}

// SIGUSR1 acts like pressing the keys for a deadlock report, see REPORT_KEYS.
static bool SetReportSignal() {
    struct sigaction action = {};
    action.sa_handler = OnReportSignal;
    action.sa_flags = SA_RESTART;
    return sigaction(SIGUSR1, &action, nullptr) == 0;
}

// Returns true if SIGUSR1 has simulated a press of this key that hasn't been reported yet. Each press is only reported
// once, because no event would release the key.
static bool TakeReportKey(u32 virtualKey) {
    for (u32 i = 0; i < std::size(REPORT_KEYS); ++i) {
        if (REPORT_KEYS[i] != virtualKey)
            continue;
        const u32 bit = 1u << i;
        const u32 pressedKeys = s_reportKeys.fetch_and(~bit);
        return pressedKeys & bit;
    }
    return false;
}

// HostVkCtrl and HostVkAlt stand for both the left and the right key. The right keys' codes only differ in higher bits.
static bool MatchesKey(const Key& key, u32 virtualKey) {
    const bool isEitherKey = virtualKey == HostVkCtrl || virtualKey == HostVkAlt;
    const u32 comparedKey = isEitherKey ? key.virtualKey & 0xFF : key.virtualKey;
    return comparedKey == virtualKey;
}

bool HostKeyIsDown(u32 virtualKey) {
    [[maybe_unused]] static const bool isSignalSet = SetReportSignal();
    if (TakeReportKey(virtualKey))
        return true;
    for (u32 i = 0; i < KEY_COUNT; ++i)
        if (MatchesKey(KEYS[i], virtualKey) && (s_held[i] || GetKeyServer().IsDown(KEYS[i].serverKey)))
            return true;
    return false;
}

bool HostShiftIsHeld() {
    return IsHeld(HostVkShift);
}

bool HostKeyIsToggled(u32 virtualKey) {
    if (virtualKey != HostVkCapsLock)
        return false;
    return GetState().hasVideo && !HostOnX11() ? GetState().modifiers & KMOD_CAPS : GetKeyServer().IsCapsLocked();
}

char16_t HostKeyToChar(u32 virtualKey) {
    const Key* key = FindVirtualKey(virtualKey);
    return key ? ToUpper(GetPlainChar(*key)) : u'\0';
}

char16_t HostKeyToShortcut(u32 virtualKey) {
    const Key* key = FindVirtualKey(virtualKey);
    return key ? GetShortcutChar(*key) : u'\0';
}

void HostKeyPress(u32 virtualKey) {
    if (HostWindow* window = HostWindowActive())
        HostMessageQueue(window, HostMsgKeyDown, 0, 0, virtualKey);
}
