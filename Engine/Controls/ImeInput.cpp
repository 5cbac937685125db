#include "Engine/Controls/ImeInput.h"

#include "Base/rtl/Mem.h"
#include "Host/HostIme.h"
#include "Host/HostInput.h"

#include <string_view>

namespace {

struct State {
    HostWindow* window = nullptr;
    u32         fullScreen = 0;
    u32         cursor[3] = {};
};
State s_state;

// The record takes over a block with the text behind its header.
void FillComposition(OsInputRecord* record, std::u16string_view text, s32 caret, s32 selected) {
    ImeComposition header = {u32(caret), u32(selected), {}, 0, u32(text.size() * sizeof(char16_t)), 0};
    u8* block = static_cast<u8*>(MemAlloc(sizeof(header) + header.textSize));
    MemCopy(block, &header, sizeof(header));
    MemCopy(block + sizeof(header), text.data(), header.textSize);
    record->type = OsInputComposition;
    record->extra = block;
}

}  // namespace

void ImeInputInit() {
    s_state = {};
    OsInputSetMethod({ImeFilterMessage, ImeTranslateMessage, ImeTranslatePosted, ImeOnSetFocus, ImeOnKillFocus,
                      ImePeekMessage, ImeGetMessage, ImeSendPageDown, ImeSendPageUp, ImeSetText, ImeSetCursorState,
                      ImeSetCompositionRect});
}

void ImeInputAttachWindow(HostWindow* window) {
    s_state.window = window;
}

void ImeInputDetachWindow(HostWindow* window) {
    if (s_state.window == window)
        s_state = {};
}

void ImeInputSetFullScreen(u32 fullScreen) {
    s_state.fullScreen = fullScreen;
}

void ImeInputEnable(HostWindow* window, bool isPlain) {
    HostImeEnable(window, true, isPlain);
}

void ImeInputDisable(HostWindow* window) {
    HostImeEnable(window, false);
}

void ImeInputCloseCandidates(u32) {}
void ImeInputSelectCandidate(u32, u32) {}
void ImeInputSelectCandidatePage(u32, u32) {}

void ImeInputCancelComposition() {
    HostImeCancel();
}

void ImeInputCompleteComposition() {
    HostImeComplete();
}

bool ImeFilterMessage(const HostMessage& message) {
    if (message.kind != HostMsgChar || !(message.flags & HostCharComposed))
        return false;
    HostMessage posted = message;
    posted.kind = OsInputMsgImeChar;
    OsInputPostRecord(posted);
    return true;
}

bool ImeTranslateMessage(const HostMessage& message, OsInputRecord* record) {
    ASSERT(record);
    if (message.kind == HostMsgImeText) {
        FillComposition(record, message.text, message.x, message.y);
        return true;
    }
    if (message.kind == HostMsgImeEnd) {
        FillComposition(record, {}, 0, 0);
        return true;
    }
    return false;
}

bool ImeTranslatePosted(const HostMessage& message, OsInputRecord* record) {
    ASSERT(record);
    auto fill = [&](u32 type) {
        record->type = type;
        record->extra = message.extra;
        return message.extra != nullptr;
    };
    switch (message.kind) {
    case 0x8004:
        if (!message.extra)
            return false;
        *record = *static_cast<OsInputRecord*>(message.extra);
        MemFree(message.extra);
        return true;
    case 0x8005: return fill(OsInputComposition);
    case 0x8006: return fill(OsInputImeOpened);
    case 0x8007: return fill(OsInputImeChanged);
    case 0x8009: return fill(OsInputImeReading);
    case 0x8008:
    case 0x800A:
        record->type = message.kind == 0x8008 ? OsInputImeClosed : OsInputImeNotice;
        record->value = record->flags = 0;
        return true;
    }
    return false;
}

// The desktop knows by itself where the keyboard is.
void ImeOnSetFocus() {}
void ImeOnKillFocus() {}

bool ImePeekMessage() {
    return HostMessagePeek();
}

bool ImeGetMessage(HostMessage& message, bool& consumed) {
    consumed = false;
    return HostMessageGet(message);
}

void ImeSendPageDown() {
    HostKeyPress(HostVkPageDown);
}

void ImeSendPageUp() {
    HostKeyPress(HostVkPageUp);
}

void ImeSetText(const char16_t*, u32) {}

u32 ImeSetCursorState(u32 a, u32 b, u32 c) {
    s_state.cursor[0] = a;
    s_state.cursor[1] = b;
    s_state.cursor[2] = c;
    return c;
}

u32 ImeSetCompositionRect(u32 left, u32 top, u32 right, u32 bottom) {
    HostImeSetRect({s32(left), s32(top), s32(right), s32(bottom)});
    return 0;
}
