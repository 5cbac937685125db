/*
 * Connects the desktop's input method to edit boxes. ImeInputInit registers the functions below
 * with OsInput, which then calls them for messages, focus and the caret. Composed characters are
 * taken out of the message stream and posted again under another kind. Composition messages turn
 * directly into records, while posted messages that carry a record are unpacked by
 * ImeTranslatePosted. Text travels in a heap block that belongs to the record, so whoever reads
 * the record frees it.
 */
#include "Engine/Controls/ImeInput.h"

#include "Base/rtl/Mem.h"
#include "Host/HostIme.h"
#include "Host/HostInput.h"

#include <string_view>

namespace {

// Posted messages that contain an input record, which ImeTranslatePosted restores. They are numbered from
// OsInputMsgImeFirst to OsInputMsgImeLast.
enum : u32 {
    MSG_RECORD = OsInputMsgImeFirst,            // extra: an OsInputRecord, the complete record
    MSG_COMPOSITION, MSG_LIST_OPENED, MSG_LIST_CHANGED, MSG_LIST_CLOSED, MSG_READING, MSG_INPUT_ENDED,
};

struct State {
    HostWindow* window = nullptr;
    u32         fullScreen = 0;
    u32         cursor[3] = {};
};
State s_state;

// The record owns a block that contains a header and the text.
void FillComposition(OsInputRecord* record, std::u16string_view text, s32 caret, s32 selected) {
    // The braces follow the field order of ImeComposition. Three UTF-16 units give a textSize of
    // 6. No terminator is added, so readers must rely on textSize.
    ImeComposition header = {u32(caret), u32(selected), {}, 0, u32(text.size() * sizeof(char16_t)), 0};
    // The view doesn't own its characters, so they are copied behind the header.
    u8* block = static_cast<u8*>(MemAlloc(sizeof(header) + header.textSize));
    MemCopy(block, &header, sizeof(header));
    MemCopy(block + sizeof(header), text.data(), header.textSize);
    record->type = OsInputComposition;
    record->extra = block;
}

}  // namespace

void ImeInputInit() {
    // Forgets an attached window too, so this has to run before ImeInputAttachWindow.
    s_state = {};
    OsInputSetMethod({ImeFilterMessage, ImeTranslateMessage, ImeTranslatePosted, ImeOnSetFocus, ImeOnKillFocus,
                      ImePeekMessage, ImeGetMessage, ImeSendPageDown, ImeSendPageUp, ImeSetText, ImeSetCursorState,
                      ImeSetCompositionRect});
}

void ImeInputAttachWindow(HostWindow* window) {
    s_state.window = window;
}

void ImeInputDetachWindow(HostWindow* window) {
    // Detaching a window that has already been replaced must not clear the state of its successor.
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
    // With the new kind, the message passes this filter when it comes round again, instead of
    // being posted forever.
    posted.kind = OsInputMsgImeChar;
    OsInputPostRecord(posted);
    return true;
}

bool ImeTranslateMessage(const HostMessage& message, OsInputRecord* record) {
    ASSERT(record);
    if (message.kind == HostMsgImeText) {
        const s32 caret = message.x, selected = message.y;      // this message has no position
        FillComposition(record, message.text, caret, selected);
        return true;
    }
    if (message.kind == HostMsgImeEnd) {
        // The end of a composition is reported as one without text. The block then holds just the
        // header, with a textSize of 0.
        FillComposition(record, {}, 0, 0);
        return true;
    }
    return false;
}

// Restores the record of a message that was posted. Returns false if the message doesn't contain one. If the record has
// an `extra` block, its reader frees that block.
bool ImeTranslatePosted(const HostMessage& message, OsInputRecord* record) {
    ASSERT(record);
    const auto fillRecord = [&](u32 type) {
        record->type = type;
        record->extra = message.extra;
        // The block now belongs to the record. Without a block there is nothing to read, so the
        // caller must ignore the record, although its type is already set.
        return message.extra != nullptr;
    };
    // These events carry no data, so a missing block is no failure here.
    const auto fillEmptyRecord = [&](u32 type) {
        record->type = type;
        record->value = record->flags = 0;
        return true;
    };
    switch (message.kind) {
    case MSG_RECORD:
        if (!message.extra)
            return false;
        *record = *static_cast<OsInputRecord*>(message.extra);
        // Frees just the container. The copied record may have its own `extra` block, which stays
        // allocated for the reader.
        MemFree(message.extra);
        return true;
    case MSG_COMPOSITION: return fillRecord(OsInputComposition);
    case MSG_LIST_OPENED: return fillRecord(OsInputImeOpened);
    case MSG_LIST_CHANGED: return fillRecord(OsInputImeChanged);
    case MSG_READING: return fillRecord(OsInputImeReading);
    case MSG_LIST_CLOSED: return fillEmptyRecord(OsInputImeClosed);
    case MSG_INPUT_ENDED: return fillEmptyRecord(OsInputImeEnd);
    }
    return false;
}

// The desktop itself knows which window has the keyboard focus.
void ImeOnSetFocus() {}
void ImeOnKillFocus() {}

bool ImePeekMessage() {
    return HostMessagePeek();
}

bool ImeGetMessage(HostMessage& message, bool& isConsumed) {
    isConsumed = false;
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
    // The casts bring back negative edges: 0xFFFFFFFF becomes -1, one pixel outside the window.
    HostImeSetRect({s32(left), s32(top), s32(right), s32(bottom)});
    return 0;
}
