#include "Net/Conn/CiMsg.h"

#include "Game/Client/CiCli.h"

static constexpr MsgSendEntry Send[] = {
    CiMsgSend104,
};

static constexpr MsgRecvEntry Receive[] = {
    MsgIn<256>::To<CiCliOnNoVotes>,
    MsgIn<257, u8, u8>::To<CiCliOnVotes>,
    MsgIn<258, u8>::To<CiCliOnShowVotes>,
    MsgIn<259, u8>::To<CiCliOnBegin>,
    MsgIn<260, u32, u16, MsgText<80>>(),        // a script begins; 262 has more of it
    MsgIn<261>::To<CiCliOnEnd>,
    MsgIn<262, MsgList<u8, 1024>>(),
    MsgIn<263>::To<CiCliOnScriptComplete>,
};

const MsgTables CiMsgTables = {Send, Receive};
