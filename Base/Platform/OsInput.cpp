#include "Base/Platform/OsInput.h"

#include "Base/rtl/Mem.h"
#include "Host/HostInput.h"

#include <string>
#include <vector>

namespace {

enum : u32 { KEY_ALT = 0, KEY_CTRL = 1, KEY_SHIFT = 2, KEY_CAPS_LOCK = 5, KEY_PRINT_SCREEN = 0x10, KEY_ENTER = 0x14,
             KEY_SPACE = 0x15, KEY_RIGHT = 0x1E, KEY_F4 = 0x23 };

struct Key { u32 virtualKey, index; };

// Maps virtual keys to key indices. Letters, digits and the keys F1 to F12 are calculated. If two keys share an index,
// the first one determines its character.
constexpr Key NAMED_KEYS[] = {
    {0x12, KEY_ALT}, {0x11, KEY_CTRL}, {0x10, KEY_SHIFT}, {0x80000012, 0x72}, {0x80000011, 0x73},
    {0xDE, 3}, {0xDC, 4}, {0x14, KEY_CAPS_LOCK}, {0xBC, 6}, {0xBD, 7}, {0xBB, 8},
    {0x1B, 9}, {0xDB, 0x0A}, {0x80000090, 0x0B}, {0xBE, 0x0C}, {0xDD, 0x0D}, {0xBA, 0x0E}, {0xBF, 0x0F}, {0xC0, 0x11},
    {0x08, 0x12}, {0x8000002E, 0x13}, {0x0D, KEY_ENTER}, {0x20, KEY_SPACE}, {0x09, 0x16},
    {0x80000023, 0x17}, {0x80000024, 0x18}, {0x8000002D, 0x19}, {0x80000022, 0x1A}, {0x80000021, 0x1B},
    {0x80000028, 0x1C}, {0x80000025, 0x1D}, {0x80000027, KEY_RIGHT}, {0x80000026, 0x1F},
    // The numeric keypad, then the same keys without Num Lock.
    {0x60, 0x5F}, {0x61, 0x60}, {0x62, 0x61}, {0x63, 0x62}, {0x64, 0x63},
    {0x65, 0x64}, {0x66, 0x65}, {0x67, 0x66}, {0x68, 0x67}, {0x69, 0x68},
    {0x2D, 0x5F}, {0x23, 0x60}, {0x28, 0x61}, {0x22, 0x62}, {0x25, 0x63},
    {0x0C, 0x64}, {0x27, 0x65}, {0x24, 0x66}, {0x26, 0x67}, {0x21, 0x68},
    {0x6B, 0x5B}, {0x6E, 0x5C}, {0x2E, 0x5C}, {0x6F, 0x5D}, {0x800000BF, 0x5D},
    {0x6A, 0x5E}, {0x6D, 0x6A}, {0x8000000D, 0x69},
    {0x15, 0x70}, {0x19, 0x71},
};

// The keys F1 to F12, as virtual keys and as indices.
constexpr u32 VIRTUAL_KEY_F1 = 0x70, VIRTUAL_KEY_F12 = 0x7B, KEY_F1 = 0x20, KEY_F12 = 0x2B;

bool IsLetterOrDigit(u32 key) { return (key >= '0' && key <= '9') || (key >= 'A' && key <= 'Z'); }

u32 VirtualKeyToIndex(u32 virtualKey) {
    if (virtualKey == HostVkPrintScreen)
        return KEY_PRINT_SCREEN;
    if (IsLetterOrDigit(virtualKey))
        return virtualKey;
    if (virtualKey >= VIRTUAL_KEY_F1 && virtualKey <= VIRTUAL_KEY_F12)
        return virtualKey - VIRTUAL_KEY_F1 + KEY_F1;
    for (const Key& key : NAMED_KEYS)
        if (key.virtualKey == virtualKey)
            return key.index;
    return OsInputUnknownKey;
}

u32 IndexToVirtualKey(u32 index) {
    if (IsLetterOrDigit(index))
        return index;
    if (index >= KEY_F1 && index <= KEY_F12)
        return index - KEY_F1 + VIRTUAL_KEY_F1;
    for (const Key& key : NAMED_KEYS)
        if (key.index == index)
            return key.virtualKey;
    return 0;
}

struct QueuedMessage {
    HostMessage    message;
    std::u16string text;
    u32            arrival;               // State::compactCount when the message arrived
};

constexpr size_t NO_CLOSE = size_t(-1);

OsInputMethod s_method = {
    .filterMessage = [](const HostMessage&) { return false; },
    .translateMessage = [](const HostMessage&, OsInputRecord*) { return false; },
    .translatePosted = [](const HostMessage&, OsInputRecord*) { return false; },
    .onSetFocus = [] {},
    .onKillFocus = [] {},
    .peekMessage = HostMessagePeek,
    .getMessage = [](HostMessage& message, bool&) { return HostMessageGet(message); },
    .sendPageDown = [] {},
    .sendPageUp = [] {},
    .setText = [](const char16_t*, u32) {},
    .setCursorState = [](u32, u32, u32) { return 0u; },
    .setCompositionRect = [](u32, u32, u32, u32) { return 0u; },
};

struct State {
    std::vector<QueuedMessage> queue;
    size_t readCount = 0;                 // messages at the start of the queue that have been read
    size_t closeIndex = NO_CLOSE;         // of the last close message
    u32  compactCount = 0;                // calls of OsInputCompactQueue
    u32  heldButtons = 0;                 // bit n: button n
    bool isRelative = false;              // mouse moves report the motion
};

State& GetState() {
    static State& state = *new State;     // exists until the process ends
    return state;
}

// Takes a message out of the queue, together with its extra data, so that OsInputCompactQueue won't free that data.
// Moving the text can change its address, so the caller has to point `message.text` at the `text` of the result.
QueuedMessage TakeMessage(QueuedMessage& queued) {
    QueuedMessage taken = std::move(queued);
    queued.message.extra = nullptr;
    return taken;
}

void FreeExtra(const HostMessage& message) {
    if (message.kind >= OsInputMsgImeFirst && message.kind <= OsInputMsgImeLast)
        MemFree(message.extra);
}

// TranslateKey and TranslateChar fill in the record of a key or character message. They return false if the message is
// ignored.
bool TranslateKey(const HostMessage& message, OsInputRecord* record) {
    bool isDown = message.kind == HostMsgKeyDown;
    u32 index = VirtualKeyToIndex(message.value);
    // The window handles Alt+Enter and Alt+F4 itself.
    if (isDown && message.flags & HostKeyAlt && (index == KEY_ENTER || index == KEY_F4))
        return false;
    record->type = isDown ? OsInputKeyDown : OsInputKeyUp;
    record->value = index;
    const bool wasDown = !isDown || (message.flags & HostKeyRepeated);
    record->flags = wasDown ? OsInputWasDown : 0;
    return true;
}

bool TranslateChar(const HostMessage& message, OsInputRecord* record, u32 type) {
    if (message.value < ' ' || message.value == 127)
        return false;
    record->type = type;
    record->value = message.value;
    record->flags = message.flags & HostKeyRepeated ? OsInputWasDown : 0;
    return true;
}

// Records whether a mouse button is held. The window captures the mouse while at least one button is held.
void SetButtonHeld(HostWindow* window, u32 button, bool isDown) {
    u32& heldButtons = GetState().heldButtons;
    u32 previousButtons = heldButtons;
    heldButtons = isDown ? heldButtons | 1u << button : heldButtons & ~(1u << button);
    if (!previousButtons && heldButtons)
        HostWindowCapture(window);
    else if (previousButtons && !heldButtons)
        HostWindowCapture(nullptr);
}

}  // namespace

void OsInputSetMethod(const OsInputMethod& method) { s_method = method; }

bool OsInputOnWindowMessage(const HostMessage& message) {
    if (s_method.filterMessage(message))
        return true;
    if (message.kind == HostMsgClose)
        GetState().closeIndex = GetState().queue.size();
    OsInputPostRecord(message);
    return false;
}

void OsInputPostRecord(const HostMessage& message) {
    State& state = GetState();
    state.queue.push_back({message, message.text ? message.text : u"", state.compactCount});
}

bool OsInputGetRecord(OsInputRecord* record) {
    ASSERT(record);
    State& state = GetState();
    while (state.readCount < state.queue.size()) {
        const size_t index = state.readCount++;
        // Translating a message may add others, which moves the queue in memory. So take this one out first.
        QueuedMessage next = TakeMessage(state.queue[index]);
        if (next.message.text)
            next.message.text = next.text.c_str();        // the text has moved with the message
        if (state.closeIndex == index)
            state.closeIndex = NO_CLOSE;
        if (OsInputTranslate(next.message, record))
            return true;
    }
    state.queue.clear();
    state.readCount = 0;
    state.closeIndex = NO_CLOSE;
    return false;
}

bool OsInputTranslate(const HostMessage& message, OsInputRecord* record) {
    ASSERT(record);
    record->extra = nullptr;
    // Both functions fill in the record and return true.
    auto fillPosition = [&](u32 type) {
        record->type = type;
        record->x = message.x;
        record->y = message.y;
        return true;
    };
    auto fillValue = [&](u32 type) {
        record->type = type;
        record->value = message.value;
        return true;
    };
    switch (message.kind) {
    case HostMsgMove: return fillPosition(OsInputMove);
    case HostMsgSize: return fillPosition(OsInputSize);
    case HostMsgActivate: return fillValue(OsInputActivate);
    case HostMsgActivateApp: return fillValue(OsInputActivateApp);
    case HostMsgFocusIn:
        s_method.onSetFocus();
        return fillValue(OsInputFocusIn);
    case HostMsgFocusOut:
        s_method.onKillFocus();
        return fillValue(OsInputFocusOut);
    case HostMsgClose:
        HostWindowDestroy(message.window);
        return false;
    case HostMsgKeyDown:
    case HostMsgKeyUp:
        return TranslateKey(message, record);
    case HostMsgChar: return TranslateChar(message, record, OsInputChar);
    case OsInputMsgImeChar: return TranslateChar(message, record, OsInputImeChar);
    case HostMsgTimer: return fillValue(OsInputTimer);
    case HostMsgMouseMove:
        // Ignore moves from before relative mode was switched on or off: their coordinates have another meaning.
        if (bool(message.flags & HostMouseRelative) != GetState().isRelative)
            return false;
        return fillPosition(OsInputMouseMove);
    case HostMsgButtonDown:
    case HostMsgButtonUp: {
        bool isDown = message.kind == HostMsgButtonDown;
        SetButtonHeld(message.window, message.value, isDown);
        record->value = message.value;
        record->flags = isDown ? message.flags : 0;
        return fillPosition(isDown ? OsInputButtonDown : OsInputButtonUp);
    }
    case HostMsgWheel:
        record->value = message.value;
        return fillPosition(OsInputWheel);
    case HostMsgCaptureLost:
        if (!GetState().heldButtons)
            return false;
        GetState().heldButtons = 0;
        return fillValue(OsInputCaptureLost);
    case HostMsgMouseLeave:
        *record = {};
        return fillValue(OsInputMouseLeave);
    case HostMsgLanguage:
    case HostMsgImeText:
    case HostMsgImeEnd:
    case OsInputMsgImeState:
        return s_method.translateMessage(message, record);
    case OsInputMsgDriverFailed: return fillValue(OsInputNotice0);
    case OsInputMsgDeviceReset: return fillValue(OsInputNotice1);
    }
    return message.kind >= OsInputMsgImeFirst && message.kind <= OsInputMsgImeLast &&
           s_method.translatePosted(message, record);
}

// Called after messages were removed from the start of the queue. If the close message was one of them, it can't be
// read any more, so this function closes the window.
static void UpdateCloseMessage(HostWindow* window, size_t removedCount) {
    State& state = GetState();
    if (state.closeIndex == NO_CLOSE)
        return;
    if (state.closeIndex >= removedCount) {
        state.closeIndex -= removedCount;
        return;
    }
    state.closeIndex = NO_CLOSE;
    HostWindowDestroy(window);
}

// Removes the messages that have been read, and those that were already in the queue two calls ago: otherwise the queue
// would grow without end if nobody reads it.
void OsInputCompactQueue(HostWindow* window) {
    State& state = GetState();
    const auto isOld = [&](const QueuedMessage& queued) { return state.compactCount - queued.arrival >= 2; };
    size_t removedCount = state.readCount;
    while (removedCount < state.queue.size() && isOld(state.queue[removedCount]))
        ++removedCount;
    for (size_t i = 0; i < removedCount; ++i)
        FreeExtra(state.queue[i].message);
    state.queue.erase(state.queue.begin(), state.queue.begin() + std::ptrdiff_t(removedCount));
    state.readCount = 0;
    ++state.compactCount;
    UpdateCloseMessage(window, removedCount);
}

bool OsInputPumpMessage(bool& quit) {
    if (!s_method.peekMessage())
        return false;
    HostMessage message = {};
    bool consumed = false;
    if (!s_method.getMessage(message, consumed))
        quit = true;
    else if (!consumed)
        HostMessageDispatch(message);
    return true;
}

bool OsInputIsKeyDown(u32 keyIndex) {
    ASSERT(keyIndex == KEY_ALT || keyIndex == KEY_CTRL || keyIndex == KEY_SHIFT || keyIndex == KEY_SPACE ||
           keyIndex == KEY_RIGHT);
    return HostKeyIsDown(IndexToVirtualKey(keyIndex));
}

bool OsInputIsShiftDown(u32 keyIndex) {
    ASSERT(keyIndex == KEY_SHIFT);
    return HostShiftIsHeld();
}

bool OsInputIsCapsLockOn(u32 keyIndex) {
    ASSERT(keyIndex == KEY_CAPS_LOCK);
    return HostKeyIsToggled(HostVkCapsLock);
}

char16_t OsInputKeyToChar(u32 keyIndex) {
    u32 virtualKey = IndexToVirtualKey(keyIndex);
    return virtualKey ? HostKeyToChar(virtualKey) : u'\0';
}

bool OsInputBeginRelativeMouse() {
    GetState().isRelative = HostPointerBeginRelative();
    return GetState().isRelative;
}

void OsInputEndRelativeMouse() {
    GetState().isRelative = false;
    HostPointerEndRelative();
}

void OsInputSendPageDown() {
    s_method.sendPageDown();
}

void OsInputSendPageUp() {
    s_method.sendPageUp();
}

void OsInputSetEditText(const char16_t* text, u32 count) {
    s_method.setText(text, count);
}

u32 OsInputSetCursorState(u32 a, u32 b, u32 c) {
    return s_method.setCursorState(a, b, c);
}

u32 OsInputSetCompositionRect(u32 left, u32 top, u32 right, u32 bottom) {
    return s_method.setCompositionRect(left, top, right, bottom);
}
