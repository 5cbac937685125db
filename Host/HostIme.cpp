#include "Host/HostIme.h"

#include "Host/HostDesktop.h"
#include "Host/HostInternal.h"

#include <dlfcn.h>

#include <limits>

namespace {

// An input method that is told to stop may still commit its composition within this time.
constexpr u64 LATE_COMMIT_MS = 200;

struct State {
    HostWindow*    composingWindow = nullptr;
    std::string    composition;
    std::string    endedComposition;      // ended by the program; it may still be committed
    u64            lateCommitEnd = 0;
    SDL_Rect       caret = {};
    HostTyping     typing = HostTyping::Nothing;
};

State& GetState() {
    static State& state = *new State;     // never deleted
    return state;
}

HostTyping GetTyping(HostWindow* windowOrNull) {
    return windowOrNull ? windowOrNull->typing : HostTyping::Nothing;
}

// Starts text input of the type "hidden password", which input methods ignore.
void StartPasswordInput(void* sdl3, SDL_Window* window) {
    constexpr s64 hiddenPassword = 4;
    const auto createProperties = reinterpret_cast<u32 (*)()>(dlsym(sdl3, "SDL_CreateProperties"));
    const auto setNumber = reinterpret_cast<bool (*)(u32, const char*, s64)>(dlsym(sdl3, "SDL_SetNumberProperty"));
    const auto startTextInput =
        reinterpret_cast<bool (*)(SDL_Window*, u32)>(dlsym(sdl3, "SDL_StartTextInputWithProperties"));
    const auto destroyProperties = reinterpret_cast<void (*)(u32)>(dlsym(sdl3, "SDL_DestroyProperties"));
    const u32 properties = createProperties();
    setNumber(properties, "SDL.textinput.type", hiddenPassword);
    startTextInput(window, properties);
    destroyProperties(properties);
}

// Lets SDL convert keys to characters without an input method. Only needed on Wayland: elsewhere, HostInput converts
// them.
void EnableCharactersOnWayland(HostWindow* windowOrNull) {
    static void* const sdl3 = dlopen("libSDL3.so.0", RTLD_NOW | RTLD_NOLOAD);
    // If SDL 2 is a layer over SDL 3, it only converts keys during text input. So start text input of a type that input
    // methods ignore, unless nothing can be typed in the window.
    if (sdl3) {
        if (GetTyping(windowOrNull) == HostTyping::Nothing)
            return;
        StartPasswordInput(sdl3, windowOrNull->sdl);
    }
    SDL_EventState(SDL_TEXTINPUT, SDL_ENABLE);  // SDL_StopTextInput has disabled the characters
}

// Starts or stops SDL's text input, depending on what can be typed in the window: text with an input method, plain
// characters without one, or nothing.
void SetTextInput(HostWindow* windowOrNull) {
    GetState().typing = GetTyping(windowOrNull);
    if (GetState().typing == HostTyping::Text) {
        SDL_StartTextInput();
        SDL_SetTextInputRect(&GetState().caret);
        return;
    }
    SDL_StopTextInput();
    if (HostOnWayland())
        EnableCharactersOnWayland(windowOrNull);
}

// Called when a composition ends, no matter whether the player, the input method or the program ended it.
void OnCompositionEnd(HostWindow* window) {
    GetState().composingWindow = nullptr;
    GetState().composition.clear();
    HostMessageQueue(window, HostMsgImeEnd);
}

void QueueText(HostWindow* window, const char* text) {
    for (char16_t unit : HostTextFromUtf8(text))
        HostMessageQueue(window, HostMsgChar, 0, 0, unit, HostCharComposed);
}

// Ends the composition. If `shouldCommit` is set, the program receives the composed text. The input method discards the
// composition in any case.
void EndComposition(bool shouldCommit) {
    HostWindow* window = GetState().composingWindow;
    if (!window)
        return;
    // If the input method still commits this text, HostImeOnCommit ignores it.
    GetState().endedComposition = GetState().composition;
    GetState().lateCommitEnd = HostNowMs() + LATE_COMMIT_MS;
    OnCompositionEnd(window);
    if (shouldCommit)
        QueueText(window, GetState().endedComposition.c_str());
    SetTextInput(nullptr);                      // makes the input method discard the composition
    SetTextInput(window);
}

// Returns how many UTF-16 units the first `characters` characters of a UTF-8 string take.
s32 CountUnits(const char* text, s32 characters) {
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

void HostImeOnFocus(HostWindow* window) {
    if (GetState().composingWindow && GetState().composingWindow != window)
        EndComposition(false);
    // On Wayland, SDL starts text input whenever a window gets the focus. An input method would then receive the keys
    // that control the game.
    if (GetTyping(window) != GetState().typing || HostOnWayland())
        SetTextInput(window);
}

void HostImeOnDestroy(HostWindow* window) {
    if (GetState().composingWindow == window) {
        GetState().composingWindow = nullptr;
        GetState().composition.clear();
    }
}

bool HostImeIsComposing() {
    return GetState().composingWindow;
}

void HostImeOnEditing(HostWindow* window, const char* text, s32 start, s32 length) {
    if (!*text) {
        if (GetState().composingWindow)
            OnCompositionEnd(GetState().composingWindow);
        return;
    }
    GetState().composingWindow = window;
    GetState().composition = text;
    // Input methods pass a length of -1 if no part is selected. If they don't report the caret either, they pass a
    // start of 0, and the caret is shown at the end.
    if (length < 0 && start == 0)
        start = std::numeric_limits<s32>::max();
    const s32 caret = CountUnits(text, start);
    const s32 selectionEnd = length > 0 ? CountUnits(text, start + length) : caret;
    HostMessageQueue(window, HostMsgImeText, caret, selectionEnd - caret, 0, 0, HostTextFromUtf8(text).c_str());
}

// Called when the input method commits text. Returns true if the text has been dealt with: either it belongs to a
// composition, or the program has just ended that composition and the text is ignored. Returns false for text that was
// typed directly.
bool HostImeOnCommit(HostWindow* window, const char* text) {
    State& state = GetState();
    if (!state.endedComposition.empty() && HostNowMs() < state.lateCommitEnd && state.endedComposition == text) {
        state.endedComposition.clear();
        return true;
    }
    if (!state.composingWindow)
        return false;
    OnCompositionEnd(state.composingWindow);
    QueueText(window, text);
    return true;
}

void HostImeEnable(HostWindow* window, bool on, bool isPlain) {
    window->typing = !on ? HostTyping::Nothing : isPlain ? HostTyping::Plain : HostTyping::Text;
    if (window != HostWindowActive() || window->typing == GetState().typing)
        return;
    EndComposition(false);
    if (window->typing != GetState().typing)
        SetTextInput(window);
}

void HostImeSetRect(const HostRect& caret) {
    HostWindow* window = HostWindowActive();
    if (!window)
        return;
    GetState().caret = HostWindowToSdlRect(window, caret);
    if (GetState().typing == HostTyping::Text)
        SDL_SetTextInputRect(&GetState().caret);
}

void HostImeCancel() {
    EndComposition(false);
}

void HostImeComplete() {
    EndComposition(true);
}
