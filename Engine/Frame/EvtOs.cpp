#include "Base/Platform/OsInput.h"
#include "Base/rtl/Math.h"
#include "Engine/Frame/EvtInternal.h"
#include <bit>
#include <limits>

namespace {

// `s_input` is the current state of the devices, and the source of new events. `s_delivered` is what the program sees:
// the state as of the last delivered event. During a replay, `s_delivered` follows the recording.
struct Input {
    TBitArray keys;
    u32 modifiers = 0;
    u32 held = 0;                           // buttons
    u32 captured = 0;                       // buttons whose motion is reported as relative events
    f32 x = 0, y = 0;
    EvtScreenSize screen = {};
};
constinit Input s_input;
constinit Input s_delivered;
constinit u32 s_imeState = 0;
constinit u32 s_imeMode = 0;

template <typename T>
void Append(EvtQueue& queue, u32 type, const T& payload) {
    EvtQueueAppend(queue, type, sizeof payload, &payload);
}

f32 Fraction(s32 part, u32 whole) { return whole ? f32(part) / f32(whole) : 0; }

void UpdatePosition(const OsInputRecord& record) {
    s_input.x = Fraction(record.x, s_input.screen.width);
    s_input.y = s_input.screen.height ? 1 - Fraction(record.y, s_input.screen.height) : 0;
}

// The values of EvtTypeCursor. Hiding is counted, so the pointer has to be shown as often as it was hidden.
constexpr u32 HIDE_CURSOR = 0, SHOW_CURSOR = 1;

void AppendMouseEvent(EvtQueue& queue, u32 type, u32 button, u32 pressFlags = 0) {
    Append(queue, type, EvtMouse{button, u16(pressFlags), u16(pressFlags >> HostPressAgeShift), s_input.x, s_input.y,
                                 s_input.held, s_input.modifiers});
}

// Updates `modifiers` if the key is a modifier key. These are the first three keys, in the same order as their bits.
void SetModifier(u32 key, bool isDown) {
    static_assert(EvtModAlt == 1 << EvtKeyAlt && EvtModControl == 1 << EvtKeyControl &&
                  EvtModShift == 1 << EvtKeyShift);
    if (key > EvtKeyShift)
        return;
    if (isDown)
        s_input.modifiers |= 1 << key;
    else
        s_input.modifiers &= ~(1 << key);
}

void OnKeyDown(u32 key, u32 flags, EvtQueue& queue) {
    s_input.keys.Set(key);
    SetModifier(key, true);
    Append(queue, EvtTypeKeyDown, EvtKey{key, flags, s_input.modifiers});
}

void OnKeyUp(u32 key, u32 flags, EvtQueue& queue) {
    if (!s_input.keys.Get(key)) {
        // Print Screen is the only key for which the window system reports the release but not the press.
        if (key != EvtKeyPrintScreen)
            return;
        OnKeyDown(key, 0, queue);
    }
    if (key == EvtKeyShift && OsInputIsShiftDown(key))
        return;                             // there are two Shift keys, and the other one is still held
    s_input.keys.Set(key, false);
    SetModifier(key, false);
    Append(queue, EvtTypeKeyUp, EvtKey{key, flags, s_input.modifiers});
}

void ReleaseKeys(EvtQueue& queue) {
    for (u32 key = 0; key < EvtKeyCount; ++key)
        if (s_input.keys.Get(key))
            Append(queue, EvtTypeKeyUp, EvtKey{key, 0, 0});
    s_input.keys.Clear();
    s_input.modifiers = 0;
}

// Makes the next move cause an event, wherever the pointer is then: no position is equal to this one.
void ForgetPosition() { s_input.x = std::numeric_limits<f32>::infinity(); }

void OnMouseDown(const OsInputRecord& record, EvtQueue& queue) {
    u32 bit = 1 << record.value;
    if (s_input.held & bit)
        return;
    if (s_input.captured)
        ForgetPosition();                   // it is from before the capture, so report the next move in any case
    else
        UpdatePosition(record);
    s_input.held |= bit;
    AppendMouseEvent(queue, EvtTypeMouseDown, record.value, record.flags);
}

void OnMouseUp(const OsInputRecord& record, EvtQueue& queue) {
    u32 bit = 1 << record.value;
    if (!(s_input.held & bit))
        return;
    if (s_input.captured & bit) {
        s_input.captured &= ~bit;
        if (s_input.captured)
            Append(queue, EvtTypeCursor, SHOW_CURSOR);      // it was hidden for each captured button
        else
            EvtOsEndCapture(queue);
    } else {
        UpdatePosition(record);
    }
    s_input.held &= ~bit;
    AppendMouseEvent(queue, EvtTypeMouseUp, record.value);
}

// The pointer was hidden once for each captured button, so it has to be shown as many times. EvtOsEndCapture does this
// for the last button.
void ReleaseButtons(EvtQueue& queue) {
    for (s32 i = 1; i < std::popcount(s_input.captured); ++i)
        Append(queue, EvtTypeCursor, SHOW_CURSOR);
    if (s_input.captured)
        EvtOsEndCapture(queue);
    u32 held = std::exchange(s_input.held, 0);
    for (u32 button = 0; held; ++button, held >>= 1)
        if (held & 1)
            AppendMouseEvent(queue, EvtTypeMouseUp, button);
}

void OnMouseMove(const OsInputRecord& record, EvtQueue& queue) {
    if (s_input.captured) {
        Append(queue, EvtTypeMouseRelative,
               EvtMouse{EvtButtonNone, 0, 0, Fraction(record.x, s_input.screen.width),
                        -Fraction(record.y, s_input.screen.height), s_input.held, s_input.modifiers});
        return;
    }
    const f32 previousX = s_input.x, previousY = s_input.y;
    UpdatePosition(record);
    if (previousX != s_input.x || previousY != s_input.y)
        AppendMouseEvent(queue, EvtTypeMouseMove, EvtButtonNone);
}

}  // namespace

void EvtOsReset() {
    s_input = s_delivered = {};
    EvtSetImeState(0, 0);
}

void EvtOsPump(EvtQueue& input) {
    bool quit = false;
    while (!quit && OsInputPumpMessage(quit)) {
    }
    OsInputRecord record;
    while (OsInputGetRecord(&record)) {
        EvtOsTranslate(record, input);
        MemFree(record.extra);
    }
    if (quit)
        EvtQueueAppend(input, EvtTypeShutdown);
}

void EvtOsTranslate(const OsInputRecord& record, EvtQueue& input) {
    switch (record.type) {
    case OsInputChar:
    case OsInputImeChar:
        Append(input, record.type == OsInputChar ? EvtTypeChar : EvtTypeImeChar,
               EvtChar{u16(record.value), record.flags, s_input.modifiers});
        break;
    case OsInputNotice0: EvtQueueAppend(input, EvtTypeNotice0); break;
    case OsInputNotice1: EvtQueueAppend(input, EvtTypeNotice1); break;
    case OsInputImeChanged:
    case OsInputImeOpened: {
        auto* list = static_cast<const EvtImeList*>(record.extra);
        EvtQueueAppend(input, record.type == OsInputImeChanged ? EvtTypeImeListChanged : EvtTypeImeListOpened,
                       sizeof *list + list->size, list);
        break;
    }
    case OsInputImeClosed: EvtQueueAppend(input, EvtTypeImeListClosed); break;
    case OsInputImeState:
        Append(input, EvtTypeImeState, EvtImeState{u32(record.x), record.value, record.flags});
        break;
    case OsInputImeReading: {
        auto* reading = static_cast<const EvtImeReading*>(record.extra);
        EvtQueueAppend(input, EvtTypeImeReading, sizeof *reading + reading->size, reading);
        break;
    }
    case OsInputImeEnd: EvtQueueAppend(input, EvtTypeImeEnd); break;
    case OsInputImeWords:
        Append(input, EvtTypeImeNotice, EvtImeNotice{{u32(record.x), record.value, record.flags}});
        break;
    case OsInputComposition: {
        // `record.extra` contains a header and up to two strings, but not the total size of the strings.
        EvtImeComposition head = {};
        constexpr u32 headerSize = offsetof(EvtImeComposition, size);
        std::memcpy(&head, record.extra, headerSize);
        head.size = head.textSize + head.secondSize;
        EvtQueueAppend(input, EvtTypeImeComposition, sizeof head, &head, head.size,
                       static_cast<const u8*>(record.extra) + headerSize);
        break;
    }
    case OsInputKeyDown: OnKeyDown(record.value, record.flags, input); break;
    case OsInputKeyUp: OnKeyUp(record.value, record.flags, input); break;
    case OsInputFocusOut: EvtQueueAppend(input, EvtTypeFocusLost); break;
    case OsInputButtonDown: OnMouseDown(record, input); break;
    case OsInputMouseLeave: EvtQueueAppend(input, EvtTypeMouseLeave); break;
    case OsInputMouseMove: OnMouseMove(record, input); break;
    case OsInputButtonUp: OnMouseUp(record, input); break;
    case OsInputCaptureLost: ReleaseButtons(input); break;
    case OsInputWheel:
        if (!s_input.captured) {
            UpdatePosition(record);
            AppendMouseEvent(input, EvtTypeMouseWheel, record.value);
        }
        break;
    case OsInputMove: Append(input, EvtTypeWindowMove, Vec2i{record.x, record.y}); break;
    case OsInputActivateApp: Append(input, EvtTypeActivate, u32(record.value != 0)); break;
    case OsInputActivate:
        if (!record.value)
            ReleaseKeys(input);
        break;
    case OsInputFocusIn: EvtQueueAppend(input, EvtTypeFocusGained); break;
    case OsInputSize:
        s_input.screen = {u32(record.x), u32(record.y)};
        Append(input, EvtTypeScreenSize, s_input.screen);
        break;
    }
}

// Called for each event before its handlers. Updates the state that the program sees.
void EvtOsTrackDelivered(u32 type, const void* data) {
    switch (type) {
    case EvtTypeKeyDown:
    case EvtTypeKeyUp: {
        auto* key = static_cast<const EvtKey*>(data);
        if (key->key < EvtKeyCount)
            s_delivered.keys.Set(key->key, type == EvtTypeKeyDown);
        s_delivered.modifiers = key->modifiers;
        break;
    }
    case EvtTypeMouseDown:
    case EvtTypeMouseMove:
    case EvtTypeMouseUp:
    case EvtTypeMouseWheel: {
        auto* mouse = static_cast<const EvtMouse*>(data);
        s_delivered.x = mouse->x;
        s_delivered.y = mouse->y;
        s_delivered.held = mouse->held;
        break;
    }
    case EvtTypeImeState: {
        auto* state = static_cast<const EvtImeState*>(data);
        EvtSetImeState(state->state, state->mode);
        break;
    }
    case EvtTypeScreenSize:
        s_delivered.screen = *static_cast<const EvtScreenSize*>(data);
        break;
    }
}

void EvtOsBeginCapture(u32 button, EvtQueue& input) {
    ASSERT(s_delivered.held);
    const u32 bit = 1 << button;
    // If a button is pressed twice within one frame, the first press has captured it already.
    if (!(s_input.held & bit) || s_input.captured & bit || !OsInputBeginRelativeMouse())
        return;
    s_input.captured |= bit;
    Append(input, EvtTypeCursor, HIDE_CURSOR);
}

void EvtOsEndCapture(EvtQueue& input) {
    OsInputEndRelativeMouse();
    s_input.captured = 0;
    Append(input, EvtTypeCursor, SHOW_CURSOR);
}

bool EvtIsKeyDown(u32 key) {
    ASSERT(key < EvtKeyCount);
    // The extra mouse buttons are also keys, so that they can have commands.
    if (key == EvtKeyExtraButton + 3 || key == EvtKeyExtraButton + 4)
        return EvtIsButtonDown(key - EvtKeyExtraButton);
    return s_delivered.keys.Get(key);
}

bool EvtIsKeyToggled(u32 key) {
    ASSERT(key < EvtKeyCount);
    return OsInputIsCapsLockOn(key);
}

bool EvtIsButtonDown(u32 button) {
    ASSERT(button <= 4);
    return s_delivered.held & 1 << button;
}

EvtScreenSize EvtGetScreenSize() { return s_delivered.screen; }
u32 EvtGetImeState() { return s_imeState; }
u32 EvtGetImeMode() { return s_imeMode; }
void EvtSetImeState(u32 state, u32 mode) {
    s_imeState = state;
    s_imeMode = mode;
}
