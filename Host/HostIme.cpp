#include "Host/HostIme.h"

#include "Host/HostDesktop.h"
#include "Host/HostInternal.h"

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
    bool           on = false;
};

State& Ime() {
    static State& state = *new State;     // lives until the process ends
    return state;
}

void SetTextInput(bool on) {
    if (on) {
        SDL_StartTextInput();
        SDL_SetTextInputRect(&Ime().caret);
    } else {
        SDL_StopTextInput();
        // There the system's own translation of keys stays available without an input method; elsewhere HostInput
        // makes the characters.
        if (HostOnWayland())
            SDL_EventState(SDL_TEXTINPUT, SDL_ENABLE);
    }
    Ime().on = on;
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
    SetTextInput(false);                        // makes the input method forget the composition
    SetTextInput(window->ime);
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
    SetTextInput(false);                        // SDL starts with text input on
}

void HostImeFocus(HostWindow* window) {
    bool on = window && window->ime;
    if (Ime().composing && Ime().composing != window)
        EndComposition(false);
    // There SDL starts text input with each focus: an input method would take the keys that one plays with.
    if (on != Ime().on || HostOnWayland())
        SetTextInput(on);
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

void HostImeEnable(HostWindow* window, bool on) {
    window->ime = on;
    if (window != HostWindowFocus() || on == Ime().on)
        return;
    if (!on)
        EndComposition(false);
    if (on != Ime().on)
        SetTextInput(on);
}

void HostImeSetRect(const HostRect& caret) {
    HostWindow* window = HostWindowFocus();
    if (!window)
        return;
    Ime().caret = HostWindowToDesktop(window, caret);
    if (Ime().on)
        SDL_SetTextInputRect(&Ime().caret);
}

void HostImeCancel() {
    EndComposition(false);
}

void HostImeComplete() {
    EndComposition(true);
}
