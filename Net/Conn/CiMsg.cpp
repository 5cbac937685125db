#include "Net/Conn/CiMsg.h"

#include "Game/Client/CiCli.h"

static constexpr MsgSendEntry Send[] = {
    CiMsgSend104,
};

static constexpr MsgRecvEntry Receive[] = {
    MsgIn<MSG_NO_VOTES_TO_SKIP>::To<CiCliOnNoVotes>,
    MsgIn<MSG_VOTES_TO_SKIP, u8, u8>::To<CiCliOnVotes>,
    MsgIn<MSG_VOTES_SHOWN, u8>::To<CiCliOnShowVotes>,
    MsgIn<MSG_CINEMATIC_STARTED, u8>::To<CiCliOnBegin>,
    MsgIn<MSG_CINEMATIC_SCRIPT_BEGIN, u32, u16, MsgText<80>>(),
    MsgIn<MSG_CINEMATIC_ENDED>::To<CiCliOnEnd>,
    MsgIn<MSG_CINEMATIC_SCRIPT_DATA, MsgList<u8, 1024>>(),
    MsgIn<MSG_CINEMATIC_SCRIPT_END>::To<CiCliOnScriptComplete>,
};

const MsgTables CiMsgTables = {Send, Receive};
