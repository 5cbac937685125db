/*
 * Ties each incoming gadget or prop message to its field types and its client function. Speech
 * pieces are collected in s_text until GdMsgTakeText hands them over.
 */
#include "Net/Conn/GdMsg.h"

#include "Game/Client/ChCliServer.h"
#include "Game/Client/GdCli.h"

static std::u16string s_text;
static constexpr size_t MAX_TEXT = 16384;       // far more than is ever shown

static void GdMsgAddText(const char16_t* text) {
    // The size is checked before appending, so the last piece is added whole: at 16383 characters,
    // a piece of 121 still gives 16504. Later pieces are dropped.
    if (s_text.size() < MAX_TEXT)
        s_text += text;
}

// Leaves the buffer empty, so the next speech starts afresh. Without new pieces, a second call
// returns an empty string.
std::u16string GdMsgTakeText() { return std::exchange(s_text, {}); }

static constexpr MsgRecvEntry Receive[] = {
    MsgIn<MSG_GADGET_DEFINITION, MsgWord, u32, u32, u8, MsgText<32>>::To<GdCliOnDefinition>,
    MsgIn<MSG_GADGET_DEFINITION_REMOVED, MsgWord>::To<GdCliOnDefinitionRemoved>,
    MsgIn<MSG_GADGET_NOTICE, u32, MsgText<122>>::To<GdCliOnNotice>,
    MsgIn<MSG_GADGET_ANSWER, u8, MsgText<122>, u32, u16>::To<CharCliOnMsg126>,
    MsgIn<MSG_GADGET_SPEECH, MsgText<122>>::To<GdMsgAddText>,
    MsgIn<MSG_GADGET_SPEAKER, u32>::To<GdCliOnTalk>,
    MsgIn<MSG_GADGET_LAUNCHED, u32>::To<GdCliOnLaunch>,
    MsgIn<MSG_GADGET_SWITCHED, u16, u8, u32>::To<GdCliOnSwitch>,
    MsgIn<MSG_GADGET_DISABLED, u16, u8>::To<GdCliOnDisabled>,
    MsgIn<MSG_GADGET_OWNER, u16, u32>::To<GdCliOnOwner>,
    MsgIn<MSG_GADGET_PROJECTILE_RESULT, u16, u32, u32>::To<GdCliOnProjectileHit>,
    MsgIn<MSG_PROP_PATHS, u32, u8>::To<GdCliOnPropPaths>,
    MsgIn<MSG_GADGET_NAME, u32, MsgText<32>>::To<GdCliOnName>,
    MsgIn<MSG_PROP_ANIMATION, u32, u32>::To<GdCliOnPropSequence>,
    MsgIn<MSG_PROP_COLOR, u32, u32>::To<GdCliOnPropColor>,
};

// The first list is empty because no gadget messages are sent from here.
const MsgTables GdMsgTables = {{}, Receive};
