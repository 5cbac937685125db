#include "Engine/Frame/FrInternal.h"

#include "Base/rtl/Time.h"
#include "Engine/Frame/Evt.h"

#include <algorithm>
#include <numeric>
#include <unordered_map>

namespace {

constexpr u32 IS_HOTKEY = 0x40;             // flag of hotkeys, but not of registrations that capture characters
constexpr u32 ALL_CHARACTERS = ~0u;         // key code of registrations that capture characters

using HotkeyList = TList<FrameHotkey, &FrameHotkey::codeLink>;

struct KeyState {
    bool isDown = false;
    TList<FrameKeyHolder, &FrameKeyHolder::keyLink> holders;
};

struct KeyMap {
    u32 codes[EvtKeyCount];
    KeyMap() { std::iota(std::begin(codes), std::end(codes), 0); }
};

struct Modal {
    CFrame* frame;
    HFrame savedFocus;                      // had the focus when the modal frame was created
};

struct Keyboard {
    CFrame* focus = nullptr;
    struct { HFrame frame = 0; u32 ms = 0; } lastEnter; // the frame that got the last Enter, and when
    std::unordered_map<u32, HotkeyList> hotkeys;        // by key code
    HotkeyList characterCaptures;
    KeyState keys[EvtKeyCount];
    KeyMap keyMap;
    std::vector<Modal> modals;
    u32 imeMode = 0;
};
Keyboard& State() {
    static Keyboard keyboard;
    return keyboard;
}

// A frame that could get a key, with the flags of its hotkey, if it has one for this key.
struct Target {
    CFrame* frame = nullptr;
    u32 flags = 0;
    u32 code = 0;
};

bool CanReceiveKeys(const CFrame* frame) {
    const Keyboard& keyboard = State();
    if (!frame || !FrIsVisible(*frame) || !FrIsEnabledInTree(*frame))
        return false;
    return frame == keyboard.focus || keyboard.modals.empty() || FrContains(*keyboard.modals.back().frame, frame);
}

// Returns true if the candidate takes priority over the current target. `key` is the key that was pressed, not the
// code that the key map gives for it. From the highest to the lowest priority, the key goes to:
//   a hotkey on a function key
//   a hotkey with FRAME_HOTKEY_FIRST
//   the frame with the focus
//   a hotkey for certain modifiers
//   a hotkey for any modifiers
// If two are equal, the frame that is drawn above the other one gets the key.
bool TakesPriority(const Target& candidate, const Target& current, u32 key) {
    const Keyboard& keyboard = State();
    u32 differentFlags = candidate.flags ^ current.flags;
    if (!CanReceiveKeys(candidate.frame))
        return false;
    if (!CanReceiveKeys(current.frame))
        return true;
    // On function keys, hotkeys take priority over the focus. Between two hotkeys, the following rules decide.
    if (key >= EvtKeyF1 && key <= EvtKeyF12 && differentFlags & IS_HOTKEY)
        return candidate.flags & IS_HOTKEY;
    if (differentFlags & FRAME_HOTKEY_FIRST)
        return candidate.flags & FRAME_HOTKEY_FIRST;
    if (current.frame == keyboard.focus)
        return false;
    if (candidate.frame == keyboard.focus)
        return true;
    if (differentFlags & FRAME_HOTKEY_ANY)
        return !(candidate.flags & FRAME_HOTKEY_ANY);
    return FrGetDrawLevel(*candidate.frame) > FrGetDrawLevel(*current.frame);
}

bool ModifiersMatch(u32 flags, u32 code, u32 modifiers) {
    if (flags & FRAME_HOTKEY_ANY)
        return true;
    bool alt = flags & FRAME_HOTKEY_ALT || code == EvtKeyAlt;
    bool control = flags & FRAME_HOTKEY_CONTROL || code == EvtKeyControl;
    bool shift = flags & FRAME_HOTKEY_SHIFT || code == EvtKeyShift;
    return modifiers == (alt * EvtModAlt | control * EvtModControl | shift * EvtModShift);
}

Target FindBestHotkey(u32 code, u32 key, u32 modifiers) {
    Target best;
    auto found = State().hotkeys.find(code);
    if (found == State().hotkeys.end())
        return best;
    for (const FrameHotkey& hotkey : found->second) {
        Target candidate{hotkey.frame, hotkey.flags, code};
        if (ModifiersMatch(hotkey.flags, code, modifiers) && TakesPriority(candidate, best, key))
            best = candidate;
    }
    return best;
}

void SendKey(CFrame& frame, u32 message, u32 code, u32 repeat, u32 modifiers) {
    FrameKeyMsg msg{code, repeat, modifiers};
    FrSend(frame, message, &msg);
}

void ReleaseKeys(CFrame& frame) {
    while (FrameKeyHolder* holder = frame.heldKeys.Head()) {
        u32 code = holder->code;
        delete holder;
        if (FrIsAlive(frame))
            SendKey(frame, FRAME_MSG_KEY_UP, code, 0, 0);
    }
}

// Returns false if the frame can't have the focus.
bool SetFocus(CFrame* frame) {
    Keyboard& keyboard = State();
    if (frame == keyboard.focus)
        return true;
    if (frame && (!FrIsAlive(*frame) || !FrIsVisible(*frame)))
        return false;
    if (CFrame* previous = std::exchange(keyboard.focus, nullptr)) {
        FrChangeFlags(*previous, 0, FR_FOCUS);
        FrSend(*previous, FRAME_MSG_FOCUS, 0);
    }
    // The frame that lost the focus may have set it to another one.
    if (keyboard.focus || !frame || !FrIsAlive(*frame))
        return true;
    keyboard.focus = frame;
    FrChangeFlags(*frame, FR_FOCUS, 0);
    FrSend(*frame, FRAME_MSG_FOCUS, 1);
    return true;
}

void RemoveCapture(CFrame& frame) {
    for (FrameHotkey& hotkey : frame.hotkeys)
        if (hotkey.keyCode == ALL_CHARACTERS)
            delete &hotkey;
}

// Returns the frame that gets the key: the focused one, unless a hotkey for the key or for its mapped code takes
// priority.
Target FindTarget(const EvtKey& event) {
    const Keyboard& keyboard = State();
    Target best{keyboard.focus, 0, event.key};
    const auto considerHotkeys = [&](u32 code) {
        const Target hotkey = FindBestHotkey(code, event.key, event.modifiers);
        if (TakesPriority(hotkey, best, event.key))
            best = hotkey;
    };
    considerHotkeys(event.key);
    const u32 mappedCode = keyboard.keyMap.codes[event.key];
    if (mappedCode != event.key)
        considerHotkeys(mappedCode);
    return best;
}

// Repeats go only to frames that also got the first key-down event, so a held Escape doesn't close two windows.
bool AcceptsRepeat(const KeyState& keyState, const Target& target) {
    auto isTarget = [&](const FrameKeyHolder& holder) { return holder.frame == target.frame; };
    const bool gotFirstEvent = std::any_of(keyState.holders.begin(), keyState.holders.end(), isTarget);
    const bool acceptsRepeats = target.frame == State().focus || target.flags & FRAME_HOTKEY_REPEAT;
    return gotFirstEvent && acceptsRepeats;
}

// Called for each Enter, because many people press it twice. If the first one closed a box, returns false for the
// second one, which mustn't reach the frame behind the box.
bool AcceptEnter(const CFrame& target) {
    const auto previous = std::exchange(State().lastEnter, {target.id, TimeGetMs()});
    const bool hasClosedFrame = previous.frame && !FrFind(previous.frame);
    return !hasClosedFrame || TimeGetMs() - previous.ms >= FrDoubleClickMs;
}

// Called when a modal frame is being destroyed. Returns the focus to the frame that had it before.
void RemoveModal(const CFrame& frame) {
    std::vector<Modal>& modals = State().modals;
    const auto found = std::ranges::find(modals, &frame, &Modal::frame);
    if (found == modals.end())              // the frame was destroyed before it became modal
        return;
    const HFrame savedFocus = found->savedFocus;
    const auto above = modals.erase(found);
    if (above != modals.end())
        above->savedFocus = savedFocus;     // the modal frames above keep the keyboard
    else if (CFrame* focus = FrFind(savedFocus))
        SetFocus(focus);
}

}  // namespace

void FrKeyOnDown(const EvtKey& event) {
    const bool isRepeat = event.flags;
    if (event.key == EvtKeyEscape && !isRepeat && FrMouseOnEscape())
        return;
    if (event.key >= EvtKeyCount)
        return;
    KeyState& keyState = State().keys[event.key];
    if (!isRepeat) {
        if (keyState.isDown)
            return;
        keyState.isDown = true;
    }

    const Target target = FindTarget(event);
    if (!CanReceiveKeys(target.frame))
        return;
    if (isRepeat) {
        if (!AcceptsRepeat(keyState, target))
            return;
    } else {
        const bool isEnter = event.key == EvtKeyEnter || event.key == EvtKeyKeypadEnter;
        if (isEnter && !AcceptEnter(*target.frame))
            return;
        auto* holder = new FrameKeyHolder{target.code, target.flags, target.frame};
        keyState.holders.AddTail(holder);
        target.frame->heldKeys.AddTail(holder);
    }
    SendKey(*target.frame, FRAME_MSG_KEY_DOWN, target.code, event.flags, event.modifiers);
}

void FrKeyOnUp(const EvtKey& event) {
    if (event.key >= EvtKeyCount)
        return;
    KeyState& keyState = State().keys[event.key];
    keyState.isDown = false;
    while (FrameKeyHolder* holder = keyState.holders.Head()) {
        CFrame& frame = *holder->frame;
        u32 code = holder->code;
        delete holder;
        SendKey(frame, FRAME_MSG_KEY_UP, code, event.flags, event.modifiers);
    }
}

void FrKeyOnChar(const EvtChar& event) {
    Keyboard& keyboard = State();
    // Frames that capture all characters take priority over the focused one.
    Target best;
    for (const FrameHotkey& capture : keyboard.characterCaptures) {
        Target candidate{capture.frame, capture.flags, ALL_CHARACTERS};
        if (TakesPriority(candidate, best, ALL_CHARACTERS))
            best = candidate;
    }
    const u32 character = u16(event.character);
    const bool isRepeat = event.flags;
    if (best.frame) {
        if (!isRepeat || best.flags & FRAME_HOTKEY_REPEAT)
            SendKey(*best.frame, FRAME_MSG_CHAR, character, event.flags, event.modifiers);
        return;
    }
    // The focused frame gets the character only if it also got the key.
    if (CanReceiveKeys(keyboard.focus) && !keyboard.focus->heldKeys.IsEmpty())
        SendKey(*keyboard.focus, FRAME_MSG_CHAR, character, event.flags, event.modifiers);
}

void FrKeyOnImeChar(const EvtChar& event) {
    if (CFrame* focus = State().focus; CanReceiveKeys(focus))
        SendKey(*focus, FRAME_MSG_CHAR, u16(event.character), event.flags, event.modifiers);
}

u32 FrKeyGetImeMode() { return State().imeMode; }

// The events' `words` are passed on unchanged. Those of a composition begin with the caret and the length of the
// selection, as in ImeComposition.
static void SendImeList(CFrame& frame, u32 message, const EvtImeList& list) {
    FrameImeListMsg msg{{}, list.Text()};
    std::ranges::copy(list.words, msg.words);
    msg.words[std::size(list.words)] = list.size;       // the last one
    FrSend(frame, message, &msg);
}

static void SendImeReading(CFrame& frame, const EvtImeReading& reading) {
    const bool hasReading = reading.words[1];
    if (!hasReading) {
        FrSend(frame, FRAME_MSG_IME_END);
        return;
    }
    FrameImeReadingMsg msg{{}, reading.Data()};
    std::ranges::copy(reading.words, msg.words);
    msg.words[std::size(reading.words)] = reading.size; // the last one
    FrSend(frame, FRAME_MSG_IME_READING, &msg);
}

static void SendImeComposition(CFrame& frame, const EvtImeComposition& composition) {
    const u32 length = composition.textSize / sizeof(char16_t);
    const bool hasSecondText = composition.secondCount;
    FrameImeCompositionMsg msg{.text = composition.Text(),
                               .length = length,
                               .second = hasSecondText ? composition.Text() + length : nullptr,
                               .secondCount = composition.secondCount};
    std::ranges::copy(composition.words, msg.words);
    FrSend(frame, FRAME_MSG_IME_COMPOSITION, &msg);
}

// Passes on the events of the input method to the frame with the focus.
void FrKeyOnIme(u32 type, const void* data) {
    CFrame* focus = State().focus;
    if (type == EvtTypeImeState)
        State().imeMode = static_cast<const EvtImeState*>(data)->mode;
    if (!CanReceiveKeys(focus))
        return;
    switch (type) {
    case EvtTypeImeListChanged:
        SendImeList(*focus, FRAME_MSG_IME_LIST_CHANGED, *static_cast<const EvtImeList*>(data));
        break;
    case EvtTypeImeListOpened:
        SendImeList(*focus, FRAME_MSG_IME_LIST_OPENED, *static_cast<const EvtImeList*>(data));
        break;
    case EvtTypeImeListClosed: FrSend(*focus, FRAME_MSG_IME_LIST_CLOSED); break;
    case EvtTypeImeState: {
        auto* state = static_cast<const EvtImeState*>(data);
        FrameImeStateMsg msg{state->state, state->mode};
        FrSend(*focus, FRAME_MSG_IME_STATE, &msg);
        break;
    }
    case EvtTypeImeReading: SendImeReading(*focus, *static_cast<const EvtImeReading*>(data)); break;
    case EvtTypeImeEnd: FrSend(*focus, FRAME_MSG_IME_END); break;
    case EvtTypeImeNotice: {
        EvtImeNotice msg = *static_cast<const EvtImeNotice*>(data);
        FrSend(*focus, FRAME_MSG_IME_NOTICE, &msg);
        break;
    }
    case EvtTypeImeComposition: SendImeComposition(*focus, *static_cast<const EvtImeComposition*>(data)); break;
    }
}

bool FrWasShownFor(u32 ms, const CFrame* frame) {
    while (frame && TimeGetMs() - frame->shownSinceMs >= ms)
        frame = frame->parent;
    return !frame;
}
bool FrameWasShownLongEnough(HFrame frame) { return FrWasShownFor(FrDoubleClickMs, &FrGet(frame)); }

void FrKeyOnCreated(CFrame& frame) {
    frame.shownSinceMs = TimeGetMs();
    if (!(frame.style & FRAME_STYLE_MODAL))
        return;
    Keyboard& keyboard = State();
    keyboard.modals.push_back({&frame, keyboard.focus ? keyboard.focus->id : 0});
    SetFocus(nullptr);
}

void FrKeyOnFlagsChanged(CFrame& frame, u32 changed) {
    if (changed & ~frame.flags & FR_HIDDEN)    // it has just been shown
        frame.shownSinceMs = TimeGetMs();
    if (changed & FR_HIDE_MASK && State().focus && !FrIsVisible(*State().focus))
        SetFocus(nullptr);
    if (changed & frame.flags & FR_DISABLED)
        ReleaseKeys(frame);
}

void FrKeyOnDestroyed(CFrame& frame) {
    Keyboard& keyboard = State();
    if (frame.style & FRAME_STYLE_MODAL)
        RemoveModal(frame);
    if (keyboard.focus == &frame)
        SetFocus(nullptr);
    for (Modal& modal : keyboard.modals)
        if (modal.savedFocus == frame.id)
            modal.savedFocus = 0;
    frame.hotkeys.DeleteAll();
    ReleaseKeys(frame);
}

void FrKeyShutdown() {
    Keyboard& keyboard = State();
    ASSERT(!keyboard.focus && keyboard.modals.empty());
    for (KeyState& key : keyboard.keys)
        key.isDown = false;
    keyboard.keyMap = {};
    keyboard.imeMode = 0;
    keyboard.lastEnter = {};
}

bool FrameSetFocus(HFrame frame) { return SetFocus(frame ? &FrGet(frame) : nullptr); }
HFrame FrameGetFocus() { return State().focus ? State().focus->id : 0; }

void FrameRegisterHotkey(HFrame id, u32 keyCode, u32 flags) {
    CFrame& frame = FrGet(id);
    flags |= IS_HOTKEY;
    for (FrameHotkey& hotkey : frame.hotkeys) {
        if (hotkey.keyCode != keyCode)
            continue;
        // A hotkey for any modifiers includes all others for the same key.
        if (hotkey.flags == flags || hotkey.flags & FRAME_HOTKEY_ANY)
            return;
        // TList allows elements to be deleted during the loop.
        if (flags & FRAME_HOTKEY_ANY)
            delete &hotkey;
    }
    auto* hotkey = new FrameHotkey{keyCode, flags, &frame};
    frame.hotkeys.AddTail(hotkey);
    State().hotkeys[keyCode].AddTail(hotkey);
}

void FrameUnregisterHotkey(HFrame id, u32 keyCode, u32 flags) {
    for (FrameHotkey& hotkey : FrGet(id).hotkeys)
        if (hotkey.keyCode == keyCode && hotkey.flags == (flags | IS_HOTKEY))
            delete &hotkey;
}

void FrameUnregisterHotkeys(HFrame frame) { FrGet(frame).hotkeys.DeleteAll(); }

void FrameCaptureKeys(HFrame id, u32 flags) {
    CFrame& frame = FrGet(id);
    RemoveCapture(frame);
    auto* capture = new FrameHotkey{ALL_CHARACTERS, flags, &frame};
    frame.hotkeys.AddTail(capture);
    State().characterCaptures.AddTail(capture);
}

void FrameReleaseKeys(HFrame frame) { RemoveCapture(FrGet(frame)); }

void FrameSetKeyMap(u32 count, const u32* codes) {
    ASSERT(count == EvtKeyCount && codes);
    std::copy_n(codes, count, State().keyMap.codes);
    FrBroadcast(FRAME_MSG_KEY_MAP);
}

void FrameGetKeyMap(u32 count, u32* codes) {
    ASSERT(count == EvtKeyCount && codes);
    std::copy_n(State().keyMap.codes, count, codes);
}

bool FrameKeyMapFind(u32 code, u32* iterator, u32* key) {
    ASSERT(iterator && key);
    while (*iterator < EvtKeyCount) {
        const u32 index = (*iterator)++;
        if (State().keyMap.codes[index] == code) {
            *key = index;
            return true;
        }
    }
    return false;
}
