#include "Net/Conn/GdMsg.h"

#include "Game/Client/ChCliServer.h"
#include "Game/Client/GdCli.h"

static std::u16string s_text;
static constexpr size_t MAX_TEXT = 16384;       // far more than is ever shown

static void GdMsgAddText(const char16_t* text) {
    if (s_text.size() < MAX_TEXT)
        s_text += text;
}

std::u16string GdMsgTakeText() { return std::exchange(s_text, {}); }

static constexpr MsgRecvEntry Receive[] = {
    MsgIn<266, MsgWord, u32, u32, u8, MsgText<32>>::To<GdCliOnDefinition>,
    MsgIn<267, MsgWord>::To<GdCliOnDefinitionRemoved>,
    MsgIn<268, u32, MsgText<122>>::To<GdCliOnNotice>,
    MsgIn<269, u8, MsgText<122>, u32, u16>::To<CharCliOnMsg126>,
    MsgIn<270, MsgText<122>>::To<GdMsgAddText>,
    MsgIn<271, u32>::To<GdCliOnTalk>,
    MsgIn<272, u32>::To<GdCliOnLaunch>,
    MsgIn<273, u16, u8, u32>::To<GdCliOnSwitch>,
    MsgIn<274, u16, u8>::To<GdCliOnDisabled>,
    MsgIn<275, u16, u32>::To<GdCliOnOwner>,
    MsgIn<276, u16, u32, u32>::To<GdCliOnProjectileHit>,
    MsgIn<277, u32, u8>::To<GdCliOnPropPaths>,
    MsgIn<278, u32, MsgText<32>>::To<GdCliOnName>,
    MsgIn<279, u32, u32>::To<GdCliOnPropSequence>,
    MsgIn<280, u32, u32>::To<GdCliOnPropColor>,
};

const MsgTables GdMsgTables = {{}, Receive};
