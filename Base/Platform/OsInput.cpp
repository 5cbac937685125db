#include "Base/Platform/OsInput.h"

#include "Base/rtl/Mem.h"
#include "Host/HostInput.h"

#include <string>

namespace {

enum : u32 { KEY_ALT = 0, KEY_CTRL = 1, KEY_SHIFT = 2, KEY_CAPS_LOCK = 5, KEY_PRINT_SCREEN = 0x10, KEY_ENTER = 0x14,
             KEY_SPACE = 0x15, KEY_RIGHT = 0x1E, KEY_F4 = 0x23 };

struct Key { u32 virtualKey, index; };

// Virtual keys and their indices. Letters and digits follow by rule. Where two keys share an index, the first is the
// one whose character names it.
constexpr Key NAMED_KEYS[] = {
    {0x12, KEY_ALT}, {0x11, KEY_CTRL}, {0x10, KEY_SHIFT}, {0x80000012, 0x72}, {0x80000011, 0x73},
    {0xDE, 3}, {0xDC, 4}, {0x14, KEY_CAPS_LOCK}, {0xBC, 6}, {0xBD, 7}, {0xBB, 8},
    {0x1B, 9}, {0xDB, 0x0A}, {0x80000090, 0x0B}, {0xBE, 0x0C}, {0xDD, 0x0D}, {0xBA, 0x0E}, {0xBF, 0x0F}, {0xC0, 0x11},
    {0x08, 0x12}, {0x8000002E, 0x13}, {0x0D, KEY_ENTER}, {0x20, KEY_SPACE}, {0x09, 0x16},
    {0x80000023, 0x17}, {0x80000024, 0x18}, {0x8000002D, 0x19}, {0x80000022, 0x1A}, {0x80000021, 0x1B},
    {0x80000028, 0x1C}, {0x80000025, 0x1D}, {0x80000027, KEY_RIGHT}, {0x80000026, 0x1F},
    // The numeric pad, and what its keys are without Num Lock.
    {0x60, 0x5F}, {0x61, 0x60}, {0x62, 0x61}, {0x63, 0x62}, {0x64, 0x63},
    {0x65, 0x64}, {0x66, 0x65}, {0x67, 0x66}, {0x68, 0x67}, {0x69, 0x68},
    {0x2D, 0x5F}, {0x23, 0x60}, {0x28, 0x61}, {0x22, 0x62}, {0x25, 0x63},
    {0x0C, 0x64}, {0x27, 0x65}, {0x24, 0x66}, {0x26, 0x67}, {0x21, 0x68},
    {0x6B, 0x5B}, {0x6E, 0x5C}, {0x2E, 0x5C}, {0x6F, 0x5D}, {0x800000BF, 0x5D},
    {0x6A, 0x5E}, {0x6D, 0x6A}, {0x8000000D, 0x69},
    {0x15, 0x70}, {0x19, 0x71},
};

u32 IndexOf(u32 virtualKey) {
    if (virtualKey == HostVkPrintScreen)
        return KEY_PRINT_SCREEN;
    if ((virtualKey >= '0' && virtualKey <= '9') || (virtualKey >= 'A' && virtualKey <= 'Z'))
        return virtualKey;
    if (virtualKey >= 0x70 && virtualKey <= 0x7B)
        return virtualKey - 0x50;                     // F1 to F12
    for (const Key& key : NAMED_KEYS)
        if (key.virtualKey == virtualKey)
            return key.index;
    return OsInputUnknownKey;
}

u32 VirtualKeyOf(u32 index) {
    if ((index >= '0' && index <= '9') || (index >= 'A' && index <= 'Z'))
        return index;
    if (index >= 0x20 && index <= 0x2B)
        return index + 0x50;
    for (const Key& key : NAMED_KEYS)
        if (key.index == index)
            return key.virtualKey;
    return 0;
}

struct Captured {
    HostMessage    message;
    std::u16string text;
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
    std::vector<Captured> queue;
    size_t read = 0;
    size_t close = NO_CLOSE;              // the last close message
    size_t marks[2] = {};                 // the queue's ends at the last two compactions
    u32    nextMark = 0;

    u32  heldButtons = 0;                 // bit n: button n
    bool relative = false;
};

State& S() {
    static State& state = *new State;     // lives until the process ends
    return state;
}

void FreeExtra(const HostMessage& message) {
    if (message.kind >= OsInputMsgImeFirst && message.kind <= OsInputMsgImeLast)
        MemFree(message.extra);
}

bool TranslateKey(const HostMessage& message, OsInputRecord* record) {
    bool down = message.kind == HostMsgKeyDown;
    u32 index = IndexOf(message.value);
    // Alt+Enter and Alt+F4 are the window's.
    if (down && message.flags & HostKeyAlt && (index == KEY_ENTER || index == KEY_F4))
        return false;
    record->type = down ? OsInputKeyDown : OsInputKeyUp;
    record->value = index;
    record->flags = !down || message.flags & HostKeyRepeated ? OsInputRepeat : 0;
    return true;
}

bool TranslateChar(const HostMessage& message, OsInputRecord* record, u32 type) {
    if (message.value < ' ' || message.value == 127)
        return false;
    record->type = type;
    record->value = message.value;
    record->flags = message.flags & HostKeyRepeated ? OsInputRepeat : 0;
    return true;
}

// The window keeps the mouse while any button is held.
void Hold(HostWindow* window, u32 button, bool down) {
    u32& held = S().heldButtons;
    u32 before = held;
    held = down ? held | 1u << button : held & ~(1u << button);
    if (!before && held)
        HostWindowCapture(window);
    else if (before && !held)
        HostWindowCapture(nullptr);
}

}  // namespace

void OsInputSetMethod(const OsInputMethod& method) { s_method = method; }

bool OsInputOnWindowMessage(const HostMessage& message) {
    if (s_method.filterMessage(message))
        return true;
    if (message.kind == HostMsgClose)
        S().close = S().queue.size();
    OsInputPostRecord(message);
    return false;
}

void OsInputPostRecord(const HostMessage& message) {
    S().queue.push_back({message, message.text ? message.text : u""});
}

bool OsInputGetRecord(OsInputRecord* record) {
    ASSERT(record);
    State& s = S();
    while (s.read < s.queue.size()) {
        // Translating may bring new messages, and with them move the queue.
        Captured next = std::move(s.queue[s.read++]);
        if (next.message.text)
            next.message.text = next.text.c_str();
        next.message.extra = std::exchange(s.queue[s.read - 1].message.extra, nullptr);
        if (s.close == s.read - 1)
            s.close = NO_CLOSE;
        if (OsInputTranslate(next.message, record))
            return true;
    }
    s.queue.clear();
    s.read = s.marks[0] = s.marks[1] = 0;
    s.close = NO_CLOSE;
    return false;
}

bool OsInputTranslate(const HostMessage& message, OsInputRecord* record) {
    ASSERT(record);
    record->extra = nullptr;
    auto place = [&](u32 type) {
        record->type = type;
        record->x = message.x;
        record->y = message.y;
        return true;
    };
    auto state = [&](u32 type) {
        record->type = type;
        record->value = message.value;
        return true;
    };
    switch (message.kind) {
    case HostMsgMove: return place(OsInputMove);
    case HostMsgSize: return place(OsInputSize);
    case HostMsgActivate: return state(OsInputActivate);
    case HostMsgActivateApp: return state(OsInputActivateApp);
    case HostMsgFocusIn:
        s_method.onSetFocus();
        return state(OsInputFocusIn);
    case HostMsgFocusOut:
        s_method.onKillFocus();
        return state(OsInputFocusOut);
    case HostMsgClose:
        HostWindowDestroy(message.window);
        return false;
    case HostMsgKeyDown:
    case HostMsgKeyUp:
        return TranslateKey(message, record);
    case HostMsgChar: return TranslateChar(message, record, OsInputChar);
    case OsInputMsgImeChar: return TranslateChar(message, record, OsInputImeChar);
    case HostMsgTimer: return state(OsInputTimer);
    case HostMsgMouseMove:
        // Moves from before the mode changed mean something else.
        return bool(message.flags & HostMouseRelative) == S().relative && place(OsInputMouseMove);
    case HostMsgButtonDown:
    case HostMsgButtonUp: {
        bool down = message.kind == HostMsgButtonDown;
        Hold(message.window, message.value, down);
        record->value = message.value;
        record->flags = down ? message.flags : 0;
        return place(down ? OsInputButtonDown : OsInputButtonUp);
    }
    case HostMsgWheel:
        record->value = message.value;
        return place(OsInputWheel);
    case HostMsgCaptureLost:
        return std::exchange(S().heldButtons, 0) && state(OsInputCaptureLost);
    case HostMsgMouseLeave:
        *record = {};
        return state(OsInputMouseLeave);
    case HostMsgLanguage:
    case HostMsgImeText:
    case HostMsgImeEnd:
    case OsInputMsgImeState:
        return s_method.translateMessage(message, record);
    case OsInputMsgNotice0: return state(OsInputNotice0);
    case OsInputMsgNotice1: return state(OsInputNotice1);
    }
    return message.kind >= OsInputMsgImeFirst && message.kind <= OsInputMsgImeLast &&
           s_method.translatePosted(message, record);
}

void OsInputCompactQueue(HostWindow* window) {
    State& s = S();
    size_t& mark = s.marks[s.nextMark];
    s.nextMark ^= 1;
    size_t dropped = std::max(s.read, mark);
    mark = s.queue.size();
    for (size_t i = 0; i < dropped; ++i)
        FreeExtra(s.queue[i].message);
    s.queue.erase(s.queue.begin(), s.queue.begin() + std::ptrdiff_t(dropped));
    s.read = 0;
    for (size_t& end : s.marks)
        end -= std::min(end, dropped);
    bool closes = s.close != NO_CLOSE && s.close < dropped;
    if (s.close != NO_CLOSE)
        s.close = closes ? NO_CLOSE : s.close - dropped;
    if (closes)
        HostWindowDestroy(window);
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
    return HostKeyIsDown(VirtualKeyOf(keyIndex));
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
    u32 virtualKey = VirtualKeyOf(keyIndex);
    return virtualKey ? HostKeyToChar(virtualKey) : u'\0';
}

bool OsInputBeginRelativeMouse() {
    return S().relative = HostPointerBeginRelative();
}

void OsInputEndRelativeMouse() {
    S().relative = false;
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
