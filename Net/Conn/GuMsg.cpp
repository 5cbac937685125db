#include "Net/Conn/GuMsg.h"

static constexpr MsgSendEntry Send[] = {
    GuMsgSend185, GuMsgSend186, GuMsgSend187, GuMsgSend188, GuMsgSend189, GuMsgSend190, GuMsgSend191, GuMsgSend192,
    GuMsgSend193, GuMsgSend194, GuMsgSend195, GuMsgSend196, GuMsgSend197,
};

static constexpr MsgRecvEntry Receive[] = {
    MsgIn<281, u16, MsgBlob<16>, u8, u32>(),
    MsgIn<282, MsgBlob<16>>(),
    MsgIn<283, u16, MsgBlob<16>, u8>(),
    MsgIn<284>(),
    MsgIn<285, u16, u8, u8, u32, MsgText<32>, MsgText<6>, u8, u8, u8, u8, u8, u16, u8>(),
    MsgIn<286, u32, u8>(),
    MsgIn<287>(),
    MsgIn<288, u8>(),
    MsgIn<289, u16, u32>(),
    MsgIn<290, u32, MsgText<64>>(),
    MsgIn<291, u16, MsgBlob<16>, MsgText<32>, MsgText<6>, u8, u8, u8, u8, u8, u8, u16, u8, u8, u32, u8>(),
    MsgIn<292, u16, MsgBlob<16>, MsgText<32>, MsgText<6>, u8, u8, u8, u8, u8, u8, u8, u16, u8, u8, u32, u32, u32, u32,
          u8>(),
    MsgIn<293, u16, u8, u32>(),
    MsgIn<294, MsgBlob<16>, MsgText<32>, MsgText<6>, MsgText<20>, u32, u32, u8>(),
    MsgIn<295, MsgBlob<16>, u8>(),
    MsgIn<296, u16, u32>(),
    MsgIn<297, u16, u8>(),
    MsgIn<298, MsgText<20>, MsgText<20>, MsgText<20>, MsgText<64>, u32, u32, u32, u32, u8>(),
    MsgIn<299, MsgText<20>>(),
    MsgIn<300, MsgText<20>>(),
    MsgIn<301, MsgText<20>>(),
    MsgIn<302, u32, MsgText<64>>(),
    MsgIn<303, u32, u32>(),
    MsgIn<304, u8>(),
    MsgIn<305, u16>(),
    MsgIn<306, MsgText<256>, MsgText<20>>(),
    MsgIn<307, u16, u32>(),
    MsgIn<308>(),
    MsgIn<309, u32, u8>(),
    MsgIn<310, u32>(),
    MsgIn<311>(),
};

const MsgTables GuMsgTables = {Send, Receive};
