#include "Host/HostIme.h"

#include "Host/HostDesktop.h"
#include "Host/HostInternal.h"

#include <dlfcn.h>

#include <limits>

namespace {

// An input method that is told to stop may still commit what it had; it comes within this time.
constexpr u64 LATE_COMMIT_MS = 200;

struct State {
    HostWindow*    composing = nullptr;
    std::string    text;                  // the composition
    std::string    ended;                 // a composition that the program ended
    u64            endedUntil = 0;
    SDL_Rect       caret = {};
    HostTyping     typing = HostTyping::Nothing;
};

State& Ime() {
    static State& state = *new State;     // lives until the process ends
    return state;
}

HostTyping TypingIn(HostWindow* windowOrNull) {
    return windowOrNull ? windowOrNull->typing : HostTyping::Nothing;
}

// Input methods keep away from a hidden password.
void TakePassword(void* sdl3, SDL_Window* window) {
    constexpr s64 hiddenPassword = 4;
    const auto create = reinterpret_cast<u32 (*)()>(dlsym(sdl3, "SDL_CreateProperties"));
    const auto set = reinterpret_cast<bool (*)(u32, const char*, s64)>(dlsym(sdl3, "SDL_SetNumberProperty"));
    const auto start = reinterpret_cast<bool (*)(SDL_Window*, u32)>(dlsym(sdl3, "SDL_StartTextInputWithProperties"));
    const auto destroy = reinterpret_cast<void (*)(u32)>(dlsym(sdl3, "SDL_DestroyProperties"));
    const u32 properties = create();
    set(properties, "SDL.textinput.type", hiddenPassword);
    start(window, properties);
    destroy(properties);
}

void SetTextInput(HostWindow* windowOrNull) {
    Ime().typing = TypingIn(windowOrNull);
    if (Ime().typing == HostTyping::Text) {
        SDL_StartTextInput();
        SDL_SetTextInputRect(&Ime().caret);
        return;
    }
    SDL_StopTextInput();
    if (!HostOnWayland())
        return;                                 // HostInput makes the characters
    // The system's own translation of keys goes on without an input method. But where SDL 2 is a layer over SDL 3, it
    // does so only while the window takes some text.
    static void* const sdl3 = dlopen("libSDL3.so.0", RTLD_NOW | RTLD_NOLOAD);
    if (sdl3 && Ime().typing == HostTyping::Nothing)
        return;
    if (sdl3)
        TakePassword(sdl3, windowOrNull->sdl);
    SDL_EventState(SDL_TEXTINPUT, SDL_ENABLE);
}

// Whoever ended it
void CompositionEnded(HostWindow* window) {
    Ime().composing = nullptr;
    Ime().text.clear();
    HostMessageQueue(window, HostMsgImeEnd);
}

void QueueText(HostWindow* window, const char* text) {
    for (char16_t unit : HostTextFromUtf8(text))
        HostMessageQueue(window, HostMsgChar, 0, 0, unit, HostCharComposed);
}

// By the program, which the input method is to notice
void EndComposition(bool commit) {
    HostWindow* window = Ime().composing;
    if (!window)
        return;
    Ime().ended = Ime().text;
    Ime().endedUntil = HostNowMs() + LATE_COMMIT_MS;
    CompositionEnded(window);
    if (commit)
        QueueText(window, Ime().ended.c_str());
    SetTextInput(nullptr);                      // makes the input method forget the composition
    SetTextInput(window);
}

// The number of UTF-16 units in the first characters of a text.
s32 UnitsOf(const char* text, s32 characters) {
    s32 units = 0;
    for (; *text && characters > 0; ++text) {
        u8 byte = u8(*text);
        if ((byte & 0xC0) == 0x80)
            continue;
        --characters;
        units += byte >= 0xF0 ? 2 : 1;
    }
    return units;
}

}  // namespace

void HostImeBegin() {
    SetTextInput(nullptr);                      // SDL starts with text input on
}

void HostImeFocus(HostWindow* window) {
    if (Ime().composing && Ime().composing != window)
        EndComposition(false);
    // There SDL starts text input with each focus: an input method would take the keys that one plays with.
    if (TypingIn(window) != Ime().typing || HostOnWayland())
        SetTextInput(window);
}

void HostImeForget(HostWindow* window) {
    if (Ime().composing == window) {
        Ime().composing = nullptr;
        Ime().text.clear();
    }
}

bool HostImeIsComposing() {
    return Ime().composing;
}

void HostImeEditing(HostWindow* window, const char* text, s32 start, s32 length) {
    if (!*text) {
        if (Ime().composing)
            CompositionEnded(Ime().composing);
        return;
    }
    Ime().composing = window;
    Ime().text = text;
    // Without a selected part input methods give a length of -1; those that don't tell the caret either give 0, -1.
    if (length < 0)
        start = start ? start : std::numeric_limits<s32>::max();
    s32 caret = UnitsOf(text, start), end = length > 0 ? UnitsOf(text, start + length) : caret;
    HostMessageQueue(window, HostMsgImeText, caret, end - caret, 0, 0, HostTextFromUtf8(text).c_str());
}

bool HostImeCommit(HostWindow* window, const char* text) {
    if (!Ime().ended.empty() && HostNowMs() < Ime().endedUntil && Ime().ended == text) {
        Ime().ended.clear();
        return true;
    }
    if (!Ime().composing)
        return false;
    CompositionEnded(Ime().composing);
    QueueText(window, text);
    return true;
}

void HostImeEnable(HostWindow* window, bool on, bool isPlain) {
    window->typing = !on ? HostTyping::Nothing : isPlain ? HostTyping::Plain : HostTyping::Text;
    if (window != HostWindowFocus() || window->typing == Ime().typing)
        return;
    EndComposition(false);
    if (window->typing != Ime().typing)
        SetTextInput(window);
}

void HostImeSetRect(const HostRect& caret) {
    HostWindow* window = HostWindowFocus();
    if (!window)
        return;
    Ime().caret = HostWindowToDesktop(window, caret);
    if (Ime().typing == HostTyping::Text)
        SDL_SetTextInputRect(&Ime().caret);
}

void HostImeCancel() {
    EndComposition(false);
}

void HostImeComplete() {
    EndComposition(true);
}
